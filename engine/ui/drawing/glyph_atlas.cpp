#include "engine/ui/drawing/glyph_atlas.h"

#include <ft2build.h>
#include <hb-ft.h>
#include <hb.h>

#include <algorithm>
#include <cmath>
#include <optional>

#include "engine/core/process_state.h"
#include FT_FREETYPE_H
#include FT_GLYPH_H
#include FT_OUTLINE_H
#include FT_STROKER_H

namespace engine {

namespace {

constexpr int kTextureWidth = 1024;
constexpr int kMinTextureHeight = 256, kMaxTextureHeight = 4096;
constexpr int kLoadFlags = FT_LOAD_TARGET_LIGHT | FT_LOAD_NO_BITMAP;
constexpr int kFixedPointUnitsPerPixel = 64;  // FreeType and HarfBuzz count in 64ths of a pixel

float FromFixedPoint(FT_Pos number) { return static_cast<float>(number) / kFixedPointUnitsPerPixel; }

}  // namespace

struct Face {
    std::shared_ptr<const Font> font;  // FreeType reads its bytes as long as the face exists
    FT_Face ftFace = nullptr;
    hb_font_t* hbFont = nullptr;
    bool thicken = false;  // the font has no bold file, so that its normal letters are thickened
    int fontPixels = 0;

    ~Face() {
        hb_font_destroy(hbFont);
        FT_Done_Face(ftFace);
    }
    void SetSize(int pixels) {
        if (fontPixels == pixels) return;
        fontPixels = pixels;
        FT_Set_Pixel_Sizes(ftFace, 0, static_cast<FT_UInt>(pixels));
        hb_ft_font_changed(hbFont);
    }
};

// What FreeType needs for all fonts together.
struct GlyphAtlas::FreeType {
    FT_Library library = nullptr;
    FT_Stroker stroker = nullptr;

    FreeType() {
        FT_Init_FreeType(&library);
        FT_Stroker_New(library, &stroker);
    }
    ~FreeType() {
        FT_Stroker_Done(stroker);
        FT_Done_FreeType(library);
    }
};

GlyphAtlas& GlyphAtlas::Instance() { return ProcessState::GetPersistent<GlyphAtlas>(); }

GlyphAtlas::GlyphAtlas() : freeType_(new FreeType) { StartNewTexture(); }
GlyphAtlas::~GlyphAtlas() = default;

// Replaces the texture by an empty one when it is full. All glyphs are forgotten, because they are only in
// the old texture. They are rendered again when a label needs them.
//
// The texture begins with a white square, because underlines and carets are drawn with the texture of the
// letters. Only its centre is used, because pixels at the edge can be blended with what is beside the square.
void GlyphAtlas::StartNewTexture() {
    constexpr int kWhiteSquareSize = 3;  // pixels; kWhitePixel is the centre
    glyphs_.clear();
    texture_ =
        std::make_shared<Texture>(glm::ivec2(kTextureWidth, kMinTextureHeight), Texture::Format::Alpha);
    const std::vector<std::uint8_t> whitePixels(kWhiteSquareSize * kWhiteSquareSize, 255);
    texture_->WritePixels({0, 0}, {kWhiteSquareSize, kWhiteSquareSize}, whitePixels);
    nextPosition_ = {kWhiteSquareSize + 1, 0};  // with a pixel between the square and the first glyph
    rowHeight_ = kWhiteSquareSize + 1;
}

// Returns the face of the first font that contains the letter: `font` itself, or one of its fallback fonts.
// If no font contains the letter, returns the face of `font`, which then shows a question mark.
Face& GlyphAtlas::FaceFor(const std::shared_ptr<const Font>& font, bool bold, char32_t letter) {
    Face& face = OpenFace(font, bold);
    const auto fallback = FT_Get_Char_Index(face.ftFace, letter) ? nullptr : font->Fallback();
    if (!fallback) return face;
    Face& fallbackFace = FaceFor(fallback, bold, letter);
    return FT_Get_Char_Index(fallbackFace.ftFace, letter) ? fallbackFace : face;
}

// Returns the face of a font, and opens the font file if that hasn't been done before. If a font has no file
// for bold letters, its regular ones are thickened.
Face& GlyphAtlas::OpenFace(const std::shared_ptr<const Font>& font, bool bold) {
    const std::pair key{font.get(), bold};
    const auto openedBefore = faces_.find(key);
    if (openedBefore != faces_.end()) return *openedBefore->second;
    std::unique_ptr<Face> face(new Face{font});  // keeps the font, because FreeType goes on reading `file`
    const std::string &regularFile = font->regular, &boldFile = font->bold;
    const bool hasBoldFile = !boldFile.empty();
    const std::string& file = bold && hasBoldFile ? boldFile : regularFile;
    face->thicken = bold && !hasBoldFile;
    if (FT_New_Memory_Face(freeType_->library, reinterpret_cast<const FT_Byte*>(file.data()),
                           static_cast<FT_Long>(file.size()), 0, &face->ftFace))
        throw std::runtime_error("can't read the font file");
    face->hbFont = hb_ft_font_create_referenced(face->ftFace);
    hb_ft_font_set_load_flags(face->hbFont, kLoadFlags);
    return *(faces_[key] = std::move(face));
}

namespace {

// Returns the glyph that stands for a letter that no font has, such as in a player's name. Returns null if
// the font has no question mark either.
std::optional<GlyphAtlas::ShapedGlyph> FallbackGlyph(const Face& face, std::size_t letterIndex) {
    const std::uint32_t glyphIndex = FT_Get_Char_Index(face.ftFace, '?');
    if (!glyphIndex) return std::nullopt;
    const float advance = FromFixedPoint(hb_font_get_glyph_h_advance(face.hbFont, glyphIndex));
    return GlyphAtlas::ShapedGlyph{glyphIndex, letterIndex, advance, glm::vec2(0)};
}

}  // namespace

// Converts `count` letters, starting with `first`, to glyphs. HarfBuzz gets the whole text, because the glyph
// of a letter can depend on the letters around it.
std::vector<GlyphAtlas::ShapedGlyph> GlyphAtlas::ShapeText(Face& face, int fontPixels,
                                                           std::u32string_view text, std::size_t first,
                                                           std::size_t count) {
    face.SetSize(fontPixels);
    hb_buffer_t* const buffer = hb_buffer_create();
    hb_buffer_add_utf32(buffer, reinterpret_cast<const std::uint32_t*>(text.data()),
                        static_cast<int>(text.size()), static_cast<unsigned>(first), static_cast<int>(count));
    hb_buffer_guess_segment_properties(buffer);
    // Otherwise a single Arabic letter in a player's name would reverse the whole line.
    hb_buffer_set_direction(buffer, HB_DIRECTION_LTR);
    hb_shape(face.hbFont, buffer, nullptr, 0);

    unsigned length = 0;
    const auto* infos = hb_buffer_get_glyph_infos(buffer, &length);
    const auto* positions = hb_buffer_get_glyph_positions(buffer, nullptr);
    std::vector<ShapedGlyph> glyphs;
    for (unsigned i = 0; i < length; ++i) {
        const std::uint32_t glyphIndex = infos[i].codepoint;  // HarfBuzz has replaced the code point
        const std::size_t letterIndex = infos[i].cluster;
        const glm::vec2 offset(FromFixedPoint(positions[i].x_offset), FromFixedPoint(positions[i].y_offset));
        const ShapedGlyph glyph{glyphIndex, letterIndex, FromFixedPoint(positions[i].x_advance), offset};
        const bool isMissing = glyphIndex == 0 && text[letterIndex] > U' ';
        glyphs.push_back(isMissing ? FallbackGlyph(face, letterIndex).value_or(glyph) : glyph);
    }
    hb_buffer_destroy(buffer);
    return glyphs;
}

GlyphAtlas::LineMetrics GlyphAtlas::MetricsOf(Face& face, int fontPixels) {
    face.SetSize(fontPixels);
    const auto& metrics = face.ftFace->size->metrics;
    return {std::round(FromFixedPoint(metrics.ascender)), std::round(FromFixedPoint(-metrics.descender))};
}

// Returns where a glyph is in the texture. It is rendered when it is first needed in this size and with this
// outline.
Glyph GlyphAtlas::Find(Face& face, int fontPixels, int outlineWidth, std::uint32_t glyphIndex) {
    const std::tuple key{&face, fontPixels, outlineWidth, glyphIndex};
    const auto found = glyphs_.find(key);
    if (found != glyphs_.end()) return found->second;
    const Glyph glyph = Render(face, fontPixels, outlineWidth, glyphIndex);
    return glyphs_[key] = glyph;  // added only now, because Render() can clear glyphs_
}

namespace {

// Lets FreeType render a glyph. The glyph is enlarged by `outlineWidth` pixels on each side: drawn behind the
// normal glyph, it looks like an outline. Returns null if the glyph can't be loaded. The caller has to free
// the result with FT_Done_Glyph().
FT_Glyph RenderWithFreeType(Face& face, FT_Stroker stroker, int fontPixels, int outlineWidth,
                            std::uint32_t glyphIndex) {
    constexpr int kBoldDivisor = 24;  // thickened letters grow by a 24th of the font size
    face.SetSize(fontPixels);
    FT_Glyph rendered = nullptr;
    if (FT_Load_Glyph(face.ftFace, glyphIndex, kLoadFlags) || FT_Get_Glyph(face.ftFace->glyph, &rendered))
        return nullptr;
    if (face.thicken && rendered->format == FT_GLYPH_FORMAT_OUTLINE) {
        const int strength = fontPixels * kFixedPointUnitsPerPixel / kBoldDivisor;
        FT_Outline_Embolden(&reinterpret_cast<FT_OutlineGlyph>(rendered)->outline, strength);
    }
    if (outlineWidth) {
        FT_Stroker_Set(stroker, outlineWidth * kFixedPointUnitsPerPixel, FT_STROKER_LINECAP_ROUND,
                       FT_STROKER_LINEJOIN_ROUND, 0);
        FT_Glyph_StrokeBorder(&rendered, stroker, /*inside=*/false, /*destroy=*/true);
    }
    FT_Glyph_To_Bitmap(&rendered, FT_RENDER_MODE_NORMAL, nullptr, /*destroy=*/true);
    return rendered;
}

// Copies single rows, because FreeType may leave unused bytes between them.
void CopyToTexture(const FT_Bitmap& bitmap, Texture& texture, const glm::ivec2& corner) {
    const auto width = static_cast<int>(bitmap.width), height = static_cast<int>(bitmap.rows);
    for (int y = 0; y < height; ++y) {
        const std::span row(bitmap.buffer + y * bitmap.pitch, static_cast<std::size_t>(width));
        texture.WritePixels(corner + glm::ivec2(0, y), {width, 1}, row);
    }
}

}  // namespace

// Renders a glyph, and copies it into the texture. Glyphs that are too large are left out, because a few of
// them would fill the whole texture.
Glyph GlyphAtlas::Render(Face& face, int fontPixels, int outlineWidth, std::uint32_t glyphIndex) {
    const FT_Glyph rendered =
        RenderWithFreeType(face, freeType_->stroker, fontPixels, outlineWidth, glyphIndex);
    if (!rendered) return {};
    const auto* image = reinterpret_cast<FT_BitmapGlyph>(rendered);
    const FT_Bitmap& bitmap = image->bitmap;
    const glm::ivec2 size(bitmap.width, bitmap.rows);
    Glyph glyph;
    const bool isEmpty = size.x <= 0 || size.y <= 0;  // for example a blank
    const bool isTooLarge = size.x >= kTextureWidth || size.y >= kMaxTextureHeight / 4;
    if (!isEmpty && !isTooLarge) {
        const glm::ivec2 corner = ReserveSpace(size);
        CopyToTexture(bitmap, *texture_, corner);
        glyph = {{corner, corner + size}, {image->left, image->top}};
    }
    FT_Done_Glyph(rendered);
    return glyph;
}

// Returns the position of free space in the texture. The texture is filled row by row, with a pixel between
// the glyphs, and grows until it has reached its largest size. Then a new one is started.
glm::ivec2 GlyphAtlas::ReserveSpace(const glm::ivec2& size) {
    if (nextPosition_.x + size.x >= kTextureWidth) {
        nextPosition_ = {0, nextPosition_.y + rowHeight_};
        rowHeight_ = 0;
    }
    while (nextPosition_.y + size.y >= texture_->Size().y) {
        if (texture_->Size().y == kMaxTextureHeight) {
            StartNewTexture();
            return ReserveSpace(size);
        }
        texture_->Resize({kTextureWidth, texture_->Size().y * 2});
    }
    const glm::ivec2 position = nextPosition_;
    nextPosition_.x += size.x + 1;
    rowHeight_ = std::max(rowHeight_, size.y + 1);
    return position;
}

}  // namespace engine
