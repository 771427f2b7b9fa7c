#include "tools/atlas.h"

#include <algorithm>
#include <array>

#include "engine/core/text.h"
#include "tools/vector_path.h"

using namespace engine;

namespace tools {

namespace {

constexpr int kScale = 2;  // pixels per unit
constexpr int kWidth = 1024, kGap = 8;
constexpr Colour kWhite, kLip{0.76f, 0.76f, 0.76f, 1};

struct Piece {
    std::string name;
    std::shared_ptr<Texture> texture;
    std::array<int, 4> border{};  // left, top, right, bottom, in units
};

// The other way round it cuts out of one that lies around it.
std::string RoundBox(float x, float y, float width, float height, float radius, bool cuts = false) {
    const float w = width - 2 * radius, h = height - 2 * radius;
    if (cuts)
        return Format(
            "M{0} {1}a{2} {2} 0 0 0 -{2} {2}v{4}a{2} {2} 0 0 0 {2} {2}h{3}a{2} {2} 0 0 0 {2} -{2}v-{4}a{2} "
            "{2} 0 0 "
            "0 -{2} -{2}z",
            x + radius, y, radius, w, h);
    return Format(
        "M{0} {1}h{3}a{2} {2} 0 0 1 {2} {2}v{4}a{2} {2} 0 0 1 -{2} {2}h-{3}a{2} {2} 0 0 1 -{2} -{2}v-{4}a{2} "
        "{2} 0 "
        "0 1 {2} -{2}z",
        x + radius, y, radius, w, h);
}

void DrawBox(const JsonNode& source, Piece& piece) {
    const auto value = [&](const char* key) { return static_cast<float>(source.Number(key)); };
    const float radius = value("radius"), lip = value("lip"), ring = value("ring"), size = radius * 2 + 8;
    const JsonNode* mark = source.Find("mark");
    VectorCanvas paper(glm::ivec2(static_cast<int>(size)), kScale);
    const std::string whole = RoundBox(0, 0, size, size, radius);
    // What a lip leaves: a lip below zero is the light that falls on the upper edge.
    const float rest = size - std::abs(lip), top = std::max(-lip, 0.0f);
    if (source.Find("outside")) {
        paper.Draw(RoundBox(0, 0, size, size, 0) + RoundBox(0, 0, size, size, radius, true), kWhite);
    } else if (ring > 0) {
        const float inner = size - 2 * ring;
        paper.Draw(whole + RoundBox(ring, ring, inner, inner, std::max(radius - ring, 0.0f), true), kWhite);
    } else if (mark) {
        paper.Draw(whole + RoundBox(0, top, size, rest, radius, true), kWhite);
    } else {
        if (lip > 0) paper.Draw(RoundBox(0, size - 2 * radius, size, 2 * radius, radius), kLip);
        paper.Draw(RoundBox(0, top, size, rest, radius), kWhite);
    }
    piece.texture = paper.Picture();
    const int edge = static_cast<int>(radius), below = static_cast<int>(radius + std::max(lip, 0.0f));
    piece.border = {edge, edge, edge, below};
}

Colour ReadColour(const std::string& text) {
    const auto colour = text.starts_with('#') ? ParseColour(std::string_view(text).substr(1)) : std::nullopt;
    if (!colour) throw std::runtime_error("no colour: " + text);
    return *colour;
}

void Draw(const JsonNode& source, Piece& piece) {
    if (source.kind == JsonNode::Kind::Text) {
        VectorCanvas paper({32, 32}, kScale);
        const std::size_t split = std::min(source.text.find('~'), source.text.size());
        if (split > 0) paper.Draw(source.text.substr(0, split), kWhite, 0, true);
        if (split + 1 < source.text.size()) paper.Draw(source.text.substr(split + 1), kWhite, 4);
        piece.texture = paper.Picture();
    } else if (source.Find("radius")) {
        DrawBox(source, piece);
    } else {
        const JsonNode *size = source.Find("size"), *paths = source.Find("paths");
        if (!size || size->Numbers().size() != 2 || !paths)
            throw std::runtime_error("it needs \"size\" and \"paths\"");
        VectorCanvas paper({size->Numbers()[0], size->Numbers()[1]}, kScale);
        for (const JsonNode& path : paths->items) {
            const std::string fill = path.Text("fill"), line = path.Text("line"), d = path.Text("d");
            if (!fill.empty()) paper.Draw(d, ReadColour(fill), 0, true);
            if (!line.empty()) paper.Draw(d, ReadColour(line), static_cast<float>(path.Number("width", 4)));
        }
        piece.texture = paper.Picture();
    }
}

}  // namespace

std::shared_ptr<Texture> DrawPicture(const JsonNode& picture) {
    Piece piece;
    Draw(picture, piece);
    return piece.texture;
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

Atlas MakeAtlas(const std::string& name, const std::vector<AtlasSource>& sources) {
    std::vector<Piece> pieces;
    for (const AtlasSource& source : sources)
        for (const auto& [piece, picture] : source.pictures.members) {
            const auto sameName = [&, &piece = piece](const Piece& other) { return other.name == piece; };
            if (std::ranges::any_of(pieces, sameName))
                throw SourceError(source.file, picture.line,
                                  "there is a picture called " + piece + " already");
            try {
                const std::string model = picture.Text("as");
                const JsonNode* drawn = model.empty() ? &picture : source.pictures.Find(model);
                if (!drawn) throw std::runtime_error("there is no picture called " + model);
                Draw(*drawn, pieces.emplace_back(Piece{piece, nullptr}));
            } catch (const std::exception& error) {
                throw SourceError(source.file, picture.line, piece + ": " + error.what());
            }
        }
    std::ranges::sort(pieces, [](const Piece& a, const Piece& b) {
        return std::pair(b.texture->Size().y, a.name) < std::pair(a.texture->Size().y, b.name);
    });

    glm::ivec2 corner(0, 0);
    int row = 0;
    std::string listed;
    std::vector<glm::ivec2> corners;
    for (const Piece& piece : pieces) {
        const glm::ivec2 size = piece.texture->Size();
        if (corner.x + size.x > kWidth) corner = {0, corner.y + std::exchange(row, 0) + kGap};
        corners.push_back(corner);
        const auto& b = piece.border;
        listed += Format(
            "{0}{{\"name\":\"{1}\",\"corner\":[{2},{3}],\"size\":[{4},{5}],\"border\":[{6},{7},{8},{9}]}}",
            listed.empty() ? "" : ",", piece.name, corner.x, corner.y, size.x, size.y, b[0] * kScale,
            b[1] * kScale, b[2] * kScale, b[3] * kScale);
        corner.x += size.x + kGap;
        row = std::max(row, size.y);
    }
    Atlas atlas;
    atlas.texture = std::make_shared<Texture>(glm::ivec2(kWidth, corner.y + row));
    for (std::size_t i = 0; i < pieces.size(); ++i)
        atlas.texture->Write(corners[i], pieces[i].texture->Size(), pieces[i].texture->Pixels());
    atlas.layout =
        Format(
            "{{\"name\":\"{0}\",\"Atlas\":{{\"material\":\"{0}_material\",\"pixelsPerUnit\":{1},\"pieces\":[",
            name, kScale) +
        listed + "]}}";
    return atlas;
}

}  // namespace tools
