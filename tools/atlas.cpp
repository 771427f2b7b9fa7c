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

// Returns the SVG path of a rectangle with round corners. In the path, "h" and "v" draw the four sides, and
// "a" the arcs between them. An anticlockwise rectangle cuts a hole into a clockwise one around it.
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

// A plate with round corners, as buttons and panels have it. Layouts stretch it between its corners, so it is
// drawn only a little larger than these. Lengths are in units.
struct Plate {
    float cornerRadius;
    // A button has a darker strip along its lower edge, its lip, which makes it look thick. Below 0, the
    // strip is along the upper edge, where it looks like a reflection of light.
    float lipHeight;

    float Size() const {
        constexpr float kStretchedLength = 8;  // between two corners
        return cornerRadius * 2 + kStretchedLength;
    }

    // Returns the path of the whole plate.
    std::string Path(Winding winding = Winding::Clockwise) const {
        return RoundedRectangle(0, 0, Size(), Size(), cornerRadius, winding);
    }

    // Returns the path of the plate's face, which is the part without the lip.
    std::string FacePath(Winding winding = Winding::Clockwise) const {
        const float top = std::max(-lipHeight, 0.0f), height = Size() - std::abs(lipHeight);
        return RoundedRectangle(0, top, Size(), height, cornerRadius, winding);
    }
};

// Fills what lies between a plate's round corners and a square around it. Layouts lay it over a picture, so
// that the picture seems to have round corners.
void DrawCornerCover(const Plate& plate, VectorCanvas& canvas) {
    const std::string square = RoundedRectangle(0, 0, plate.Size(), plate.Size(), 0);
    canvas.Draw(square + plate.Path(Winding::Anticlockwise), kWhite);
}

void DrawPlateOutline(const Plate& plate, float lineWidth, VectorCanvas& canvas) {
    const float innerSize = plate.Size() - 2 * lineWidth;
    const float innerRadius = std::max(plate.cornerRadius - lineWidth, 0.0f);
    const std::string hole =
        RoundedRectangle(lineWidth, lineWidth, innerSize, innerSize, innerRadius, Winding::Anticlockwise);
    canvas.Draw(plate.Path() + hole, kWhite);
}

// Draws the plate's white face over its darker lip.
void DrawFilledPlate(const Plate& plate, VectorCanvas& canvas) {
    const float cornersHeight = 2 * plate.cornerRadius;  // height of an upper and a lower corner together
    if (plate.lipHeight > 0)
        canvas.Draw(RoundedRectangle(0, plate.Size() - cornersHeight, plate.Size(), cornersHeight,
                                     plate.cornerRadius),
                    kLipColour);
    canvas.Draw(plate.FacePath(), kWhite);
}

// Draws a plate, or only the part of it that the description asks for. tools/atlas.h explains the keys.
void DrawPlate(const JsonNode& source, AtlasImage& image) {
    const auto number = [&](const char* key) { return static_cast<float>(source.Number(key)); };
    const Plate plate{.cornerRadius = number("radius"), .lipHeight = number("lip")};
    const float outlineWidth = number("ring");
    const bool isCornerCover = source.Find("outside"), isOnlyLip = source.Find("mark");

    VectorCanvas canvas(glm::ivec2(static_cast<int>(plate.Size())), kPixelsPerUnit);
    if (isCornerCover)
        DrawCornerCover(plate, canvas);
    else if (outlineWidth > 0)
        DrawPlateOutline(plate, outlineWidth, canvas);
    else if (isOnlyLip)
        canvas.Draw(plate.Path() + plate.FacePath(Winding::Anticlockwise), kWhite);
    else
        DrawFilledPlate(plate, canvas);
    image.texture = canvas.ToTexture();

    // Layouts must not stretch the corners and the lip.
    const int edge = static_cast<int>(plate.cornerRadius);
    const int lowerEdge = static_cast<int>(plate.cornerRadius + std::max(plate.lipHeight, 0.0f));
    image.border = {edge, edge, edge, lowerEdge};
}

// Draws a white icon, which layouts tint. The text holds the SVG path of the area to fill, "~", and the path
// of the lines. Either of them may be missing.
std::shared_ptr<Texture> DrawIcon(const std::string& text) {
    constexpr int kIconSize = 32;  // units
    constexpr float kLineWidth = 4, kFilled = 0;
    VectorCanvas canvas({kIconSize, kIconSize}, kPixelsPerUnit);
    const std::size_t separator = std::min(text.find('~'), text.size());
    const bool hasArea = separator > 0, hasLines = separator + 1 < text.size();
    if (hasArea) canvas.Draw(text.substr(0, separator), kWhite, kFilled, true);
    if (hasLines) canvas.Draw(text.substr(separator + 1), kWhite, kLineWidth);
    return canvas.ToTexture();
}

Colour ReadColour(const std::string& text) {
    const auto colour = text.starts_with('#') ? ParseColour(std::string_view(text).substr(1)) : std::nullopt;
    if (!colour) throw std::runtime_error('"' + text + "\" is no colour: write it like #f1b62d");
    return *colour;
}

// Draws an image from SVG paths. Each path can be filled with one colour, and its line drawn in another one.
std::shared_ptr<Texture> DrawPaths(const JsonNode& source) {
    const JsonNode *size = source.Find("size"), *paths = source.Find("paths");
    if (!size || size->Numbers().size() != 2 || !paths)
        throw std::runtime_error("an image needs \"size\": [width, height] and \"paths\"");
    VectorCanvas canvas({size->Numbers()[0], size->Numbers()[1]}, kPixelsPerUnit);
    for (const JsonNode& path : paths->items) {
        constexpr float kDefaultLineWidth = 4, kFilled = 0;
        const std::string fillColour = path.Text("fill"), lineColour = path.Text("line");
        const std::string commands = path.Text("d");  // commands of the SVG path, like "M20 5 9 16"
        if (!fillColour.empty()) canvas.Draw(commands, ReadColour(fillColour), kFilled, true);
        if (!lineColour.empty())
            canvas.Draw(commands, ReadColour(lineColour),
                        static_cast<float>(path.Number("width", kDefaultLineWidth)));
    }
    return canvas.ToTexture();
}

// Draws an image from its description, which is a text for an icon, and an object for everything else.
void DrawImage(const JsonNode& source, AtlasImage& image) {
    if (source.kind == JsonNode::Kind::Text)
        image.texture = DrawIcon(source.text);
    else if (source.Find("radius"))
        DrawPlate(source, image);
    else
        image.texture = DrawPaths(source);
}

// Draws the images of all files. An image can be a copy of another one in the same file, whose name it gives
// under the key "as".
std::vector<AtlasImage> DrawAll(const std::vector<AtlasSource>& sources) {
    std::vector<AtlasImage> images;
    for (const AtlasSource& source : sources)
        for (const auto& [name, description] : source.images.members) {
            if (std::ranges::find(images, name, &AtlasImage::name) != images.end())
                throw SourceError(source.file, description.line,
                                  "there is already an image called " + name + ": choose another name");
            try {
                const std::string original = description.Text("as");
                const JsonNode* toDraw = original.empty() ? &description : source.images.Find(original);
                if (!toDraw) throw std::runtime_error("this file has no image called " + original);
                DrawImage(*toDraw, images.emplace_back(AtlasImage{.name = name}));
            } catch (const std::exception& error) {
                throw SourceError(source.file, description.line, name + ": " + error.what());
            }
        }
    return images;
}

// Places the images in rows from the top, and returns the height that they need. The highest images come
// first, so that those in a row are about equally high and little space is lost.
int ArrangeInRows(std::vector<AtlasImage>& images) {
    std::ranges::sort(images, [](const AtlasImage& a, const AtlasImage& b) {
        const int heightA = a.texture->Size().y, heightB = b.texture->Size().y;
        return heightA != heightB ? heightA > heightB : a.name < b.name;
    });
    glm::ivec2 next(0, 0);
    int rowHeight = 0;
    for (AtlasImage& image : images) {
        const glm::ivec2 size = image.texture->Size();
        const bool fitsIntoRow = next.x + size.x <= kAtlasWidth;
        if (!fitsIntoRow) {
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
    DrawImage(image, drawn);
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

// Draws all images into one large texture, because the renderer can then draw many widgets at once. The
// layout says where each image is.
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
