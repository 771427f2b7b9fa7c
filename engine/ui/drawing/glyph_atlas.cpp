#include "engine/ui/drawing/glyph_atlas.h"

#include <ft2build.h>
#include <hb-ft.h>
#include <hb.h>

#include <algorithm>
#include <cmath>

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
constexpr int kFixedPoint = 64;  // FreeType and HarfBuzz count in 64ths of a pixel

float FromFixedPoint(FT_Pos number) { return static_cast<float>(number) / kFixedPoint; }

}  // namespace

struct Face {
    std::shared_ptr<const Font> font;  // FreeType reads its bytes as long as the face exists
    FT_Face face = nullptr;
    hb_font_t* shaper = nullptr;
    bool thicken = false;  // the font has no bold file, so that its normal letters are thickened
    int fontPixels = 0;

    ~Face() {
        hb_font_destroy(shaper);
        FT_Done_Face(face);
    }
    void SetSize(int pixels) {
        if (fontPixels == pixels) return;
        fontPixels = pixels;
        FT_Set_Pixel_Sizes(face, 0, static_cast<FT_UInt>(pixels));
        hb_ft_font_changed(shaper);
    }
};

struct GlyphAtlas::Library {
    FT_Library library = nullptr;
    FT_Stroker stroker = nullptr;

    Library() {
        FT_Init_FreeType(&library);
        FT_Stroker_New(library, &stroker);
    }
    ~Library() {
        FT_Stroker_Done(stroker);
        FT_Done_FreeType(library);
    }
};

GlyphAtlas& GlyphAtlas::Instance() { return ProcessState::Persistent<GlyphAtlas>(); }

GlyphAtlas::GlyphAtlas() : library_(new Library) { StartNewTexture(); }
GlyphAtlas::~GlyphAtlas() = default;

// Replaces the texture by an empty one when it is full. All glyphs are forgotten, because they are only in
// the old texture. They are rendered again when a label needs them.
void GlyphAtlas::StartNewTexture() {
    constexpr int kWhiteSize = 3;  // pixels; kWhitePixel is the centre of a white square
    glyphs_.clear();
    texture_ =
        std::make_shared<Texture>(glm::ivec2(kTextureWidth, kMinTextureHeight), Texture::Format::Alpha);
    const std::vector<std::uint8_t> whitePixels(kWhiteSize * kWhiteSize, 255);
    texture_->WritePixels({0, 0}, {kWhiteSize, kWhiteSize}, whitePixels);
    nextPosition_ = {kWhiteSize + 1, 0};  // with a pixel between the square and the first glyph
    rowHeight_ = kWhiteSize + 1;
}

// Returns the opened font that contains the letter: `font` or the first of its fallback fonts that does. If
// none does, returns that of `font`, which then shows a question mark.
Face& GlyphAtlas::FaceFor(const std::shared_ptr<const Font>& font, bool bold, char32_t letter) {
    Face& face = OpenFace(font, bold);
    const auto fallback = FT_Get_Char_Index(face.face, letter) ? nullptr : font->Fallback();
    if (!fallback) return face;
    Face& fallbackFace = FaceFor(fallback, bold, letter);
    return FT_Get_Char_Index(fallbackFace.face, letter) ? fallbackFace : face;
}

// Returns the face of a font, and opens the font file if that hasn't been done before. If a font has no file
// for bold letters, its regular ones are thickened.
Face& GlyphAtlas::OpenFace(const std::shared_ptr<const Font>& font, bool bold) {
    auto& face = faces_[{font.get(), bold}];
    if (face) return *face;
    const std::string& file = bold && !font->bold.empty() ? font->bold : font->regular;
    face.reset(new Face{font});
    face->thicken = bold && font->bold.empty();
    if (FT_New_Memory_Face(library_->library, reinterpret_cast<const FT_Byte*>(file.data()),
                           static_cast<FT_Long>(file.size()), 0, &face->face)) {
        faces_.erase({font.get(), bold});
        throw std::runtime_error("can't read the font file");
    }
    face->shaper = hb_ft_font_create_referenced(face->face);
    hb_ft_font_set_load_flags(face->shaper, kLoadFlags);
    return *face;
}

// Chooses the glyphs for `count` letters, starting with `first`. HarfBuzz does that, because glyphs can
// depend on the letters around them.
std::vector<GlyphAtlas::ShapedGlyph> GlyphAtlas::Shape(Face& face, int fontPixels, std::u32string_view text,
                                                       std::size_t first, std::size_t count) {
    face.SetSize(fontPixels);
    hb_buffer_t* const buffer = hb_buffer_create();
    hb_buffer_add_utf32(buffer, reinterpret_cast<const std::uint32_t*>(text.data()),
                        static_cast<int>(text.size()), static_cast<unsigned>(first), static_cast<int>(count));
    hb_buffer_guess_segment_properties(buffer);
    // Otherwise a single Arabic letter in a player's name would reverse the whole line.
    hb_buffer_set_direction(buffer, HB_DIRECTION_LTR);
    hb_shape(face.shaper, buffer, nullptr, 0);

    unsigned length = 0;
    const auto* infos = hb_buffer_get_glyph_infos(buffer, &length);
    const auto* positions = hb_buffer_get_glyph_positions(buffer, nullptr);
    const std::uint32_t questionMark = FT_Get_Char_Index(face.face, '?');
    std::vector<ShapedGlyph> glyphs;
    for (unsigned i = 0; i < length; ++i) {
        const std::uint32_t glyphIndex = infos[i].codepoint;  // HarfBuzz has replaced the code point
        const std::size_t letter = infos[i].cluster;
        const glm::vec2 offset(FromFixedPoint(positions[i].x_offset), FromFixedPoint(positions[i].y_offset));
        glyphs.push_back({glyphIndex, letter, FromFixedPoint(positions[i].x_advance), offset});

        // Player names can contain letters that no font has. They are shown as question marks.
        const bool isMissing = glyphIndex == 0 && text[letter] > U' ';
        if (isMissing && questionMark) {
            const float advance = FromFixedPoint(hb_font_get_glyph_h_advance(face.shaper, questionMark));
            glyphs.back() = {questionMark, letter, advance, glm::vec2(0)};
        }
    }
    hb_buffer_destroy(buffer);
    return glyphs;
}

GlyphAtlas::LineMetrics GlyphAtlas::MetricsOf(Face& face, int fontPixels) {
    face.SetSize(fontPixels);
    const auto& metrics = face.face->size->metrics;
    return {std::round(FromFixedPoint(metrics.ascender)), std::round(FromFixedPoint(-metrics.descender))};
}

// Returns where a glyph is in the texture. It is rendered when it is first needed in this size and with this
// outline.
Glyph GlyphAtlas::Find(Face& face, int fontPixels, int outline, std::uint32_t glyphIndex) {
    const std::tuple key{&face, fontPixels, outline, glyphIndex};
    const auto found = glyphs_.find(key);
    if (found != glyphs_.end()) return found->second;
    const Glyph glyph = Render(face, fontPixels, outline, glyphIndex);  // this can clear glyphs_
    return glyphs_[key] = glyph;
}

namespace {

// Lets FreeType render a glyph. If `outline` isn't 0, the glyph becomes larger by so many pixels on each
// side, and shows as a line around the normal one. Returns null if the glyph can't be loaded. The caller has
// to free the result.
FT_Glyph RenderWithFreeType(Face& face, FT_Stroker stroker, int fontPixels, int outline,
                            std::uint32_t glyphIndex) {
    constexpr int kFontSizeToBoldness = 24;  // thickened letters grow by a 24th of the font size
    face.SetSize(fontPixels);
    FT_Glyph rendered = nullptr;
    if (FT_Load_Glyph(face.face, glyphIndex, kLoadFlags) || FT_Get_Glyph(face.face->glyph, &rendered))
        return nullptr;
    if (face.thicken && rendered->format == FT_GLYPH_FORMAT_OUTLINE) {
        const int strength = fontPixels * kFixedPoint / kFontSizeToBoldness;
        FT_Outline_Embolden(&reinterpret_cast<FT_OutlineGlyph>(rendered)->outline, strength);
    }
    if (outline) {
        FT_Stroker_Set(stroker, outline * kFixedPoint, FT_STROKER_LINECAP_ROUND, FT_STROKER_LINEJOIN_ROUND,
                       0);
        FT_Glyph_StrokeBorder(&rendered, stroker, /*inside=*/false, /*destroy=*/true);
    }
    FT_Glyph_To_Bitmap(&rendered, FT_RENDER_MODE_NORMAL, nullptr, /*destroy=*/true);
    return rendered;
}

}  // namespace

// Renders a glyph, and copies it into the texture. Glyphs that are too large are left out.
Glyph GlyphAtlas::Render(Face& face, int fontPixels, int outline, std::uint32_t glyphIndex) {
    const FT_Glyph rendered = RenderWithFreeType(face, library_->stroker, fontPixels, outline, glyphIndex);
    if (!rendered) return {};
    const auto* image = reinterpret_cast<FT_BitmapGlyph>(rendered);
    const FT_Bitmap& bitmap = image->bitmap;
    const glm::ivec2 size(bitmap.width, bitmap.rows);
    Glyph glyph;
    const bool isEmpty = size.x <= 0 || size.y <= 0;  // for example a blank
    const bool isTooLarge = size.x >= kTextureWidth || size.y >= kMaxTextureHeight / 4;
    if (!isEmpty && !isTooLarge) {
        const glm::ivec2 corner = ReserveSpace(size);
        // Copies single rows, because FreeType may leave unused bytes between them.
        for (int y = 0; y < size.y; ++y) {
            const std::span row(bitmap.buffer + y * bitmap.pitch, static_cast<std::size_t>(size.x));
            texture_->WritePixels(corner + glm::ivec2(0, y), {size.x, 1}, row);
        }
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
