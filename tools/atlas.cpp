#include "tools/atlas.h"

#include <algorithm>
#include <array>

#include "engine/core/text.h"
#include "tools/vector_path.h"

using namespace engine;

namespace tools {

namespace {

constexpr int kPixelsPerUnit = 2;
constexpr int kAtlasWidth = 1024, kGap = 8;  // pixels
constexpr Colour kWhite, kLipColour{0.76f, 0.76f, 0.76f, 1};

struct AtlasImage {
    std::string name;
    std::shared_ptr<Texture> texture = nullptr;
    std::array<int, 4> border{};   // left, top, right and bottom edges that aren't stretched, in units
    glm::ivec2 position = {0, 0};  // in the atlas, in pixels
};

enum class Winding { Clockwise, Anticlockwise };

// Returns the SVG path of a rectangle with round corners. An anticlockwise rectangle cuts a hole into a
// clockwise one around it.
std::string RoundedRectangle(float x, float y, float width, float height, float radius,
                             Winding winding = Winding::Clockwise) {
    const float straightWidth = width - 2 * radius, straightHeight = height - 2 * radius;
    const char* path = winding == Winding::Clockwise
                           ? "M{0} {1}h{3}a{2} {2} 0 0 1 {2} {2}v{4}a{2} {2} 0 0 1 -{2} {2}h-{3}"
                             "a{2} {2} 0 0 1 -{2} -{2}v-{4}a{2} {2} 0 0 1 {2} -{2}z"
                           : "M{0} {1}a{2} {2} 0 0 0 -{2} {2}v{4}a{2} {2} 0 0 0 {2} {2}h{3}"
                             "a{2} {2} 0 0 0 {2} -{2}v-{4}a{2} {2} 0 0 0 -{2} -{2}z";
    return Format(path, x + radius, y, radius, straightWidth, straightHeight);
}

// Draws a plate with round corners, as buttons and panels have it, or only a part of it: its outline, its lip
// (a darker lower edge) or what lies outside its corners. Layouts stretch the plate between its borders, so
// it is only a little larger than its corners.
void DrawPlate(const JsonNode& source, AtlasImage& image) {
    const auto number = [&](const char* key) { return static_cast<float>(source.Number(key)); };
    constexpr float kStretchedLength = 8;   // units between two corners
    const float radius = number("radius");  // of the corners
    const float ring = number("ring");      // width of the outline; 0 for a filled plate
    const float lip = number("lip");        // height of the darker lower edge; below 0, of a light upper edge
    const float size = radius * 2 + kStretchedLength;
    const float faceTop = std::max(-lip, 0.0f), faceHeight = size - std::abs(lip);  // the face has no lip
    const std::string plate = RoundedRectangle(0, 0, size, size, radius);
    VectorCanvas canvas(glm::ivec2(static_cast<int>(size)), kPixelsPerUnit);
    if (source.Find("outside")) {  // only what the round corners leave free
        const std::string hole = RoundedRectangle(0, 0, size, size, radius, Winding::Anticlockwise);
        canvas.Draw(RoundedRectangle(0, 0, size, size, 0) + hole, kWhite);
    } else if (ring > 0) {  // only the outline
        const float innerSize = size - 2 * ring, innerRadius = std::max(radius - ring, 0.0f);
        const std::string hole =
            RoundedRectangle(ring, ring, innerSize, innerSize, innerRadius, Winding::Anticlockwise);
        canvas.Draw(plate + hole, kWhite);
    } else if (source.Find("mark")) {  // only the lip
        const std::string face =
            RoundedRectangle(0, faceTop, size, faceHeight, radius, Winding::Anticlockwise);
        canvas.Draw(plate + face, kWhite);
    } else {
        if (lip > 0)
            canvas.Draw(RoundedRectangle(0, size - 2 * radius, size, 2 * radius, radius), kLipColour);
        canvas.Draw(RoundedRectangle(0, faceTop, size, faceHeight, radius), kWhite);
    }
    image.texture = canvas.ToTexture();
    const int edge = static_cast<int>(radius), bottom = static_cast<int>(radius + std::max(lip, 0.0f));
    image.border = {edge, edge, edge, bottom};
}

// Draws a white icon. The text holds the path of its filled area, "~", and the path of its lines.
std::shared_ptr<Texture> DrawIcon(const std::string& text) {
    constexpr float kLineWidth = 4;
    VectorCanvas canvas({32, 32}, kPixelsPerUnit);
    const std::size_t separator = std::min(text.find('~'), text.size());
    if (separator > 0) canvas.Draw(text.substr(0, separator), kWhite, 0, true);
    if (separator + 1 < text.size()) canvas.Draw(text.substr(separator + 1), kWhite, kLineWidth);
    return canvas.ToTexture();
}

Colour ReadColour(const std::string& text) {
    const auto colour = text.starts_with('#') ? ParseColour(std::string_view(text).substr(1)) : std::nullopt;
    if (!colour) throw std::runtime_error('"' + text + "\" is no colour: write it like #f1b62d");
    return *colour;
}

// Draws an image from SVG paths, each with its own colours.
std::shared_ptr<Texture> DrawPaths(const JsonNode& source) {
    const JsonNode *size = source.Find("size"), *paths = source.Find("paths");
    if (!size || size->Numbers().size() != 2 || !paths)
        throw std::runtime_error("an image needs \"size\": [width, height] and \"paths\"");
    VectorCanvas canvas({size->Numbers()[0], size->Numbers()[1]}, kPixelsPerUnit);
    for (const JsonNode& path : paths->items) {
        const std::string fill = path.Text("fill"), line = path.Text("line"), commands = path.Text("d");
        if (!fill.empty()) canvas.Draw(commands, ReadColour(fill), 0, true);
        if (!line.empty())
            canvas.Draw(commands, ReadColour(line), static_cast<float>(path.Number("width", 4)));
    }
    return canvas.ToTexture();
}

void Draw(const JsonNode& source, AtlasImage& image) {
    if (source.kind == JsonNode::Kind::Text)
        image.texture = DrawIcon(source.text);
    else if (source.Find("radius"))
        DrawPlate(source, image);
    else
        image.texture = DrawPaths(source);
}

// Draws the images of all files. An image can be a copy of another one in the same file.
std::vector<AtlasImage> DrawAll(const std::vector<AtlasSource>& sources) {
    std::vector<AtlasImage> images;
    for (const AtlasSource& source : sources)
        for (const auto& [name, description] : source.images.members) {
            if (std::ranges::find(images, name, &AtlasImage::name) != images.end())
                throw SourceError(source.file, description.line,
                                  "there is already an image called " + name + ": choose another name");
            try {
                const std::string original = description.Text("as");
                const JsonNode* drawn = original.empty() ? &description : source.images.Find(original);
                if (!drawn) throw std::runtime_error("this file has no image called " + original);
                Draw(*drawn, images.emplace_back(AtlasImage{.name = name}));
            } catch (const std::exception& error) {
                throw SourceError(source.file, description.line, name + ": " + error.what());
            }
        }
    return images;
}

// Places the images in rows from the top, the highest first, and returns the height that they need.
int ArrangeInRows(std::vector<AtlasImage>& images) {
    std::ranges::sort(images, [](const AtlasImage& a, const AtlasImage& b) {
        const int heightA = a.texture->Size().y, heightB = b.texture->Size().y;
        return heightA != heightB ? heightA > heightB : a.name < b.name;
    });
    glm::ivec2 next(0, 0);
    int rowHeight = 0;
    for (AtlasImage& image : images) {
        const glm::ivec2 size = image.texture->Size();
        if (next.x + size.x > kAtlasWidth) {
            next = {0, next.y + rowHeight + kGap};
            rowHeight = 0;
        }
        image.position = next;
        next.x += size.x + kGap;
        rowHeight = std::max(rowHeight, size.y);
    }
    return next.y + rowHeight;
}

// Writes the JSON of an object with the Atlas component that the game reads.
std::string WriteLayout(const std::string& name, const std::vector<AtlasImage>& images) {
    std::string pieces;
    for (const AtlasImage& image : images) {
        const glm::ivec2 size = image.texture->Size();
        const auto& [left, top, right, bottom] = image.border;
        pieces += Format(
            "{0}{{\"name\":\"{1}\",\"corner\":[{2},{3}],\"size\":[{4},{5}],\"border\":[{6},{7},{8},{9}]}}",
            pieces.empty() ? "" : ",", image.name, image.position.x, image.position.y, size.x, size.y,
            left * kPixelsPerUnit, top * kPixelsPerUnit, right * kPixelsPerUnit, bottom * kPixelsPerUnit);
    }
    const std::string begin = Format(
        "{{\"name\":\"{0}\",\"Atlas\":{{\"material\":\"{0}_material\",\"pixelsPerUnit\":{1},\"pieces\":[",
        name, kPixelsPerUnit);
    return begin + pieces + "]}}";
}

}  // namespace

std::shared_ptr<Texture> DrawVectorImage(const JsonNode& image) {
    AtlasImage drawn;
    Draw(image, drawn);
    return drawn.texture;
}

std::vector<AtlasSource> ReadAtlas(const std::filesystem::path& folder) {
    std::vector<std::filesystem::path> files;
    for (const auto& file : std::filesystem::directory_iterator(folder)) files.push_back(file.path());
    std::ranges::sort(files);
    std::vector<AtlasSource> sources;
    for (const auto& file : files) {
        const std::string name = "atlas/" + (folder.filename() / file.filename()).string();
        sources.push_back({name, ParseSource(name, ReadFile(file))});
    }
    return sources;
}

PackedAtlas MakeAtlas(const std::string& name, const std::vector<AtlasSource>& sources) {
    std::vector<AtlasImage> images = DrawAll(sources);
    const int height = ArrangeInRows(images);
    PackedAtlas atlas;
    atlas.texture = std::make_shared<Texture>(glm::ivec2(kAtlasWidth, height));
    for (const AtlasImage& image : images)
        atlas.texture->WritePixels(image.position, image.texture->Size(), image.texture->Pixels());
    atlas.layout = WriteLayout(name, images);
    return atlas;
}

}  // namespace tools
