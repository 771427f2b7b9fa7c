#include "tools/atlas.h"

#include <algorithm>
#include <array>

#include "engine/core/text.h"
#include "tools/colour_code.h"
#include "tools/vector_path.h"

using namespace engine;

namespace tools {

namespace {

constexpr int kPixelsPerUnit = 2;
constexpr int kAtlasWidth = 1024, kGap = 8;  // pixels
constexpr Colour kWhite, kEdgeStripColour{0.76f, 0.76f, 0.76f, 1};

// An image of the atlas. All lengths are in pixels.
struct AtlasImage {
    std::string name;
    std::shared_ptr<Texture> texture = nullptr;
    // Widths of the strips at the left, top, right and bottom that layouts don't stretch.
    std::array<int, 4> nineSliceBorder{};
    glm::ivec2 position = {0, 0};  // in the atlas
};

enum class Winding { Clockwise, Anticlockwise };

// Returns the SVG path of a rectangle with round corners. In the path, "h" and "v" draw the four sides, and
// "a" draws the arcs at the corners. An anticlockwise rectangle cuts a hole into a clockwise one around it.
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

// The background of a button or a panel: a rectangle with round corners. Layouts stretch the straight edges,
// so the image only needs the four corners and a short piece of edge between them. All lengths are in the
// units of layouts, which have kPixelsPerUnit pixels each.
struct RoundedPanel {
    float cornerRadius;
    // The background of a button has a darker strip along its lower edge, which makes the button look thick.
    // If this height is negative, the strip is along the upper edge, where it looks like a reflection.
    float edgeStripHeight;

    float Size() const {
        constexpr float kStretchedLength = 8;  // between two corners
        return cornerRadius * 2 + kStretchedLength;
    }

    // Returns the path of the whole panel.
    std::string Path(Winding winding = Winding::Clockwise) const {
        return RoundedRectangle(0, 0, Size(), Size(), cornerRadius, winding);
    }

    // Returns the path of the panel's face, which is everything except the strip at its edge.
    std::string FacePath(Winding winding = Winding::Clockwise) const {
        const float top = std::max(-edgeStripHeight, 0.0f), height = Size() - std::abs(edgeStripHeight);
        return RoundedRectangle(0, top, Size(), height, cornerRadius, winding);
    }
};

// Fills a path's area. Where a clockwise part of the path surrounds an anticlockwise one, there is a hole.
void FillPath(VectorCanvas& canvas, const std::string& path, const Colour& colour) {
    canvas.Draw(path, colour);
}

// Fills a path's area. What the path surrounds twice becomes a hole, whatever the directions of the lines.
void FillPathEvenOdd(VectorCanvas& canvas, const std::string& path, const Colour& colour) {
    constexpr float kNoStroke = 0;
    constexpr bool kEvenOdd = true;
    canvas.Draw(path, colour, kNoStroke, kEvenOdd);
}

void StrokePath(VectorCanvas& canvas, const std::string& path, const Colour& colour, float lineWidth) {
    canvas.Draw(path, colour, lineWidth);
}

// Fills the area between a panel's round corners and the square around the panel. Layouts lay this mask over
// a picture, so that the picture seems to have round corners.
void DrawCornerMask(const RoundedPanel& panel, VectorCanvas& canvas) {
    const std::string square = RoundedRectangle(0, 0, panel.Size(), panel.Size(), 0);
    const std::string hole = panel.Path(Winding::Anticlockwise);
    FillPath(canvas, square + hole, kWhite);
}

void DrawPanelOutline(const RoundedPanel& panel, float lineWidth, VectorCanvas& canvas) {
    const float innerSize = panel.Size() - 2 * lineWidth;
    const float innerRadius = std::max(panel.cornerRadius - lineWidth, 0.0f);
    const std::string hole =
        RoundedRectangle(lineWidth, lineWidth, innerSize, innerSize, innerRadius, Winding::Anticlockwise);
    FillPath(canvas, panel.Path() + hole, kWhite);
}

// Draws only the strip along the panel's edge, so that layouts can give the strip a colour of its own.
void DrawEdgeStrip(const RoundedPanel& panel, VectorCanvas& canvas) {
    const std::string hole = panel.FacePath(Winding::Anticlockwise);
    FillPath(canvas, panel.Path() + hole, kWhite);
}

// Draws the panel's white face over the darker strip at its lower edge.
void DrawFilledPanel(const RoundedPanel& panel, VectorCanvas& canvas) {
    const float cornersHeight = 2 * panel.cornerRadius;  // height of an upper and a lower corner together
    if (panel.edgeStripHeight > 0) {
        // The face, which is drawn later, covers all of this except the strip.
        const std::string lowerEnd = RoundedRectangle(0, panel.Size() - cornersHeight, panel.Size(),
                                                      cornersHeight, panel.cornerRadius);
        FillPath(canvas, lowerEnd, kEdgeStripColour);
    }
    FillPath(canvas, panel.FacePath(), kWhite);
}

// Returns the widths of the left, top, right and bottom edges that layouts must not stretch, in pixels: the
// round corners, and the strip at the lower edge.
std::array<int, 4> NineSliceBorder(const RoundedPanel& panel) {
    const int edge = static_cast<int>(panel.cornerRadius) * kPixelsPerUnit;
    const float lowerEdge = panel.cornerRadius + std::max(panel.edgeStripHeight, 0.0f);
    return {edge, edge, edge, static_cast<int>(lowerEdge) * kPixelsPerUnit};
}

// Keys in the JSON description of a panel. tools/atlas.h explains them.
constexpr const char *kCornerRadiusKey = "radius", *kEdgeStripHeightKey = "lip", *kOutlineWidthKey = "ring",
                     *kOnlyCornerMaskKey = "outside", *kOnlyEdgeStripKey = "mark";

enum class PanelPart { WholePanel, Outline, EdgeStrip, CornerMask };

// Returns which part of a panel an image shows. If the description has none of the keys for a single part,
// the image shows the whole panel.
PanelPart ReadPanelPart(const JsonNode& source) {
    if (source.Find(kOnlyCornerMaskKey)) return PanelPart::CornerMask;
    if (source.Number(kOutlineWidthKey) > 0) return PanelPart::Outline;
    if (source.Find(kOnlyEdgeStripKey)) return PanelPart::EdgeStrip;
    return PanelPart::WholePanel;
}

// Draws the panel behind a button or a group of widgets, or only one part of the panel, so that layouts can
// give each part a colour of its own.
AtlasImage DrawPanel(const std::string& name, const JsonNode& source) {
    const auto cornerRadius = static_cast<float>(source.Number(kCornerRadiusKey));
    const auto edgeStripHeight = static_cast<float>(source.Number(kEdgeStripHeightKey));
    const auto outlineWidth = static_cast<float>(source.Number(kOutlineWidthKey));
    const RoundedPanel panel{.cornerRadius = cornerRadius, .edgeStripHeight = edgeStripHeight};
    // A small square is enough, because layouts stretch its straight edges.
    VectorCanvas canvas(glm::ivec2(static_cast<int>(panel.Size())), kPixelsPerUnit);
    switch (ReadPanelPart(source)) {
        case PanelPart::WholePanel:
            DrawFilledPanel(panel, canvas);
            break;
        case PanelPart::Outline:
            DrawPanelOutline(panel, outlineWidth, canvas);
            break;
        case PanelPart::EdgeStrip:  // the strip that makes a button look thick
            DrawEdgeStrip(panel, canvas);
            break;
        case PanelPart::CornerMask:  // hides the corners of a picture inside the panel
            DrawCornerMask(panel, canvas);
            break;
    }
    return {.name = name, .texture = canvas.ToTexture(), .nineSliceBorder = NineSliceBorder(panel)};
}

// Draws a white icon, which layouts tint. The text holds the SVG path of the area to fill, "~", and the SVG
// path of the lines to stroke. Each of the two paths may be missing.
std::shared_ptr<Texture> DrawIcon(const std::string& text) {
    constexpr int kIconSize = 32;  // units
    constexpr float kLineWidth = 4;
    VectorCanvas canvas({kIconSize, kIconSize}, kPixelsPerUnit);
    const std::size_t separator = std::min(text.find('~'), text.size());
    const bool hasArea = separator > 0, hasLines = separator + 1 < text.size();
    if (hasArea) FillPathEvenOdd(canvas, text.substr(0, separator), kWhite);
    if (hasLines) StrokePath(canvas, text.substr(separator + 1), kWhite, kLineWidth);
    return canvas.ToTexture();
}

Colour ReadColour(const std::string& text) {
    const auto colour = ParseColourCode(text);
    if (!colour) throw std::runtime_error('"' + text + "\" is no colour: write it like #f1b62d");
    return *colour;
}

// Draws an SVG path, which can be filled with one colour, and stroked with another one. The key "line" holds
// the colour of the stroke.
void DrawPath(const JsonNode& path, VectorCanvas& canvas) {
    constexpr double kDefaultStrokeWidth = 4;
    const std::string fillColour = path.Text("fill"), strokeColour = path.Text("line");
    const std::string commands = path.Text("d");  // commands of the SVG path, like "M20 5 9 16"
    if (!fillColour.empty()) FillPathEvenOdd(canvas, commands, ReadColour(fillColour));
    if (!strokeColour.empty()) {
        const auto strokeWidth = static_cast<float>(path.Number("width", kDefaultStrokeWidth));
        StrokePath(canvas, commands, ReadColour(strokeColour), strokeWidth);
    }
}

// Draws an image from SVG paths, one over the other.
std::shared_ptr<Texture> DrawPaths(const JsonNode& source) {
    const JsonNode *size = source.Find("size"), *paths = source.Find("paths");
    if (!size || size->Numbers().size() != 2 || !paths)
        throw std::runtime_error("an image needs \"size\": [width, height] and \"paths\"");
    VectorCanvas canvas({size->Numbers()[0], size->Numbers()[1]}, kPixelsPerUnit);
    for (const JsonNode& path : paths->items) DrawPath(path, canvas);
    return canvas.ToTexture();
}

// Draws an image from its description, which is a text for an icon, and an object for everything else.
AtlasImage DrawImage(const std::string& name, const JsonNode& source) {
    if (source.kind == JsonNode::Kind::Text) return {.name = name, .texture = DrawIcon(source.text)};
    if (source.Find(kCornerRadiusKey)) return DrawPanel(name, source);
    return {.name = name, .texture = DrawPaths(source)};
}

// Returns the description of the image that the key "as" names, or else the given description. With this key,
// the game finds the same icon by a name and by an id:
//
//     "300041": { "as": "rank_1" }
//
// The other image must not have the key "as" itself: DrawImage() would reject it as an image without paths.
const JsonNode& ResolveReference(const JsonNode& imagesOfFile, const JsonNode& description) {
    const std::string otherImage = description.Text("as");
    if (otherImage.empty()) return description;
    const JsonNode* otherDescription = imagesOfFile.Find(otherImage);
    if (!otherDescription) throw std::runtime_error("this file has no image called " + otherImage);
    return *otherDescription;
}

AtlasImage DrawImageOfFile(const AtlasSource& source, const std::string& name, const JsonNode& description) {
    try {
        return DrawImage(name, ResolveReference(source.images, description));
    } catch (const std::exception& error) {
        throw SourceError(source.file, description.line, name + ": " + error.what());
    }
}

// Draws the images of all files. Throws a SourceError if two images have the same name.
std::vector<AtlasImage> DrawAtlasImages(const std::vector<AtlasSource>& sources) {
    std::vector<AtlasImage> images;
    for (const AtlasSource& source : sources)
        for (const auto& [name, description] : source.images.members) {
            const bool isNameTaken = std::ranges::find(images, name, &AtlasImage::name) != images.end();
            if (isNameTaken)
                throw SourceError(source.file, description.line,
                                  "there is already an image called " + name + ": choose another name");
            images.push_back(DrawImageOfFile(source, name, description));
        }
    return images;
}

// Places the images in rows from the top, and returns the height of all rows together. The highest images
// come first, so that the images in a row are about equally high and little space is lost.
int ArrangeInRows(std::vector<AtlasImage>& images) {
    std::ranges::sort(images, [](const AtlasImage& a, const AtlasImage& b) {
        const int heightA = a.texture->Size().y, heightB = b.texture->Size().y;
        // Equally high images are sorted by name, so that the atlas is the same each time.
        return heightA != heightB ? heightA > heightB : a.name < b.name;
    });
    glm::ivec2 nextPosition(0, 0);
    int rowHeight = 0;
    for (AtlasImage& image : images) {
        const glm::ivec2 size = image.texture->Size();
        const bool fitsIntoRow = nextPosition.x + size.x <= kAtlasWidth;
        if (!fitsIntoRow) {
            nextPosition = {0, nextPosition.y + rowHeight + kGap};  // begins a row
            rowHeight = 0;
        }
        image.position = nextPosition;
        nextPosition.x += size.x + kGap;
        rowHeight = std::max(rowHeight, size.y);
    }
    return nextPosition.y + rowHeight;
}

// Returns the JSON that tells the game where an image is in the atlas, and which edges mustn't be stretched.
std::string SpriteToJson(const AtlasImage& image) {
    const glm::ivec2 size = image.texture->Size();
    const auto& [left, top, right, bottom] = image.nineSliceBorder;
    return Format("{{\"name\":\"{0}\",\"corner\":[{1},{2}],\"size\":[{3},{4}],\"border\":[{5},{6},{7},{8}]}}",
                  image.name, image.position.x, image.position.y, size.x, size.y, left, top, right, bottom);
}

// Returns the atlas's layout as JSON: a scene object whose Atlas component lists all images.
std::string AtlasToJson(const std::string& name, const std::vector<AtlasImage>& images) {
    std::string sprites;
    for (const AtlasImage& image : images) sprites += (sprites.empty() ? "" : ",") + SpriteToJson(image);
    const std::string begin = Format(
        "{{\"name\":\"{0}\",\"Atlas\":{{\"material\":\"{0}_material\",\"pixelsPerUnit\":{1},\"pieces\":[",
        name, kPixelsPerUnit);
    return begin + sprites + "]}}";
}

}  // namespace

std::shared_ptr<Texture> DrawVectorImage(const JsonNode& image) {
    return DrawImage(/*name=*/"", image).texture;
}

std::vector<AtlasSource> ReadAtlasSources(const std::filesystem::path& folder) {
    std::vector<std::filesystem::path> files;
    for (const auto& file : std::filesystem::directory_iterator(folder)) files.push_back(file.path());
    std::ranges::sort(files);  // a folder lists its files in an arbitrary order
    std::vector<AtlasSource> sources;
    for (const auto& file : files) {
        const std::string nameInErrors = "atlas/" + (folder.filename() / file.filename()).string();
        sources.push_back({nameInErrors, ParseSource(nameInErrors, ReadFile(file))});
    }
    return sources;
}

// Draws all images into one large texture, because the renderer can draw many widgets at once if they share a
// texture. The atlas's layout says where in the texture each image is.
PackedAtlas MakeAtlas(const std::string& name, const std::vector<AtlasSource>& sources) {
    std::vector<AtlasImage> images = DrawAtlasImages(sources);
    const int height = ArrangeInRows(images);
    PackedAtlas atlas;
    atlas.texture = std::make_shared<Texture>(glm::ivec2(kAtlasWidth, height));
    for (const AtlasImage& image : images)
        atlas.texture->WritePixels(image.position, image.texture->Size(), image.texture->Pixels());
    atlas.layout = AtlasToJson(name, images);
    return atlas;
}

}  // namespace tools
