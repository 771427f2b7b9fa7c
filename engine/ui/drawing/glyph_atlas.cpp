#include "engine/ui/drawing/glyph_atlas.h"

#include <ft2build.h>
#include <hb-ft.h>
#include <hb.h>

#include <algorithm>
#include <cmath>

#include "engine/core/global_objects.h"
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

struct FontFace {
    std::shared_ptr<const Font> font;  // FreeType reads its bytes as long as the face exists
    FT_Face ftFace = nullptr;
    hb_font_t* hbFont = nullptr;
    bool usesSyntheticBold = false;  // the font has no bold file, so that its normal characters are thickened
    int fontSizeInPixels = 0;

    ~FontFace() {
        hb_font_destroy(hbFont);
        FT_Done_Face(ftFace);
    }
    void SetSize(int pixels) {
        if (fontSizeInPixels == pixels) return;
        fontSizeInPixels = pixels;
        FT_Set_Pixel_Sizes(ftFace, 0, static_cast<FT_UInt>(pixels));
        hb_ft_font_changed(hbFont);
    }
};

// The FreeType objects that all fonts share.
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

// Returns the only atlas, which stays when the game restarts.
GlyphAtlas& GlyphAtlas::Instance() { return GlobalObjects::GetPersistent<GlyphAtlas>(); }

GlyphAtlas::GlyphAtlas() : freeType_(new FreeType) { StartNewTexture(); }
GlyphAtlas::~GlyphAtlas() = default;

// Starts an empty texture, and forgets all glyphs, which are rendered again when a label needs them. Labels
// that were laid out before keep the old texture and stay readable.
void GlyphAtlas::StartNewTexture() {
    glyphs_.clear();
    texture_ =
        std::make_shared<Texture>(glm::ivec2(kTextureWidth, kMinTextureHeight), Texture::Format::Alpha);
    // Plain rectangles, like the caret of a text input, are drawn with these pixels.
    const std::vector<std::uint8_t> whitePixels(kWhiteSquareSize * kWhiteSquareSize, 255);
    texture_->WritePixels({0, 0}, {kWhiteSquareSize, kWhiteSquareSize}, whitePixels);
    nextPosition_ = {kWhiteSquareSize + 1, 0};  // with a pixel between the square and the first glyph
    rowHeight_ = kWhiteSquareSize + 1;
}

// Returns the face of the first font that contains the character: `font` itself, or one of its fallback
// fonts. If no font contains the character, returns the face of `font`, which then shows a question mark.
FontFace& GlyphAtlas::FaceFor(const std::shared_ptr<const Font>& font, bool bold, char32_t character) {
    FontFace& face = FindOrOpenFace(font, bold);
    const auto fallback = FT_Get_Char_Index(face.ftFace, character) ? nullptr : font->Fallback();
    if (!fallback) return face;
    FontFace& fallbackFace = FaceFor(fallback, bold, character);
    return FT_Get_Char_Index(fallbackFace.ftFace, character) ? fallbackFace : face;
}

// Returns the face of a font. The font is opened when its face is first needed.
FontFace& GlyphAtlas::FindOrOpenFace(const std::shared_ptr<const Font>& font, bool bold) {
    const std::pair key{font.get(), bold};
    const auto openedBefore = faces_.find(key);
    if (openedBefore != faces_.end()) return *openedBefore->second;
    return *(faces_[key] = OpenFace(font, bold));
}

// Opens a font for regular or bold characters. If the font has no data for bold characters, the regular ones
// are thickened.
std::unique_ptr<FontFace> GlyphAtlas::OpenFace(const std::shared_ptr<const Font>& font, bool bold) const {
    const bool usesBoldData = bold && !font->boldData.empty();
    const std::string& fontData = usesBoldData ? font->boldData : font->regularData;
    // The face keeps the font, because FreeType goes on reading its data.
    std::unique_ptr<FontFace> face(new FontFace{font});
    face->usesSyntheticBold = bold && !usesBoldData;
    const FT_Error error =
        FT_New_Memory_Face(freeType_->library, reinterpret_cast<const FT_Byte*>(fontData.data()),
                           static_cast<FT_Long>(fontData.size()), 0, &face->ftFace);
    if (error) throw std::runtime_error("can't read the font file");
    face->hbFont = hb_ft_font_create_referenced(face->ftFace);
    hb_ft_font_set_load_flags(face->hbFont, kLoadFlags);
    return face;
}

namespace {

constexpr std::uint32_t kMissingGlyph = 0;  // what all fonts have for characters that they lack

// Whether the font has no glyph for a character that should be visible.
bool IsGlyphMissing(std::uint32_t glyphIndex, char32_t character) {
    const bool isBlankOrControlCharacter = character <= U' ';
    return glyphIndex == kMissingGlyph && !isBlankOrControlCharacter;
}

// Turns a glyph into a question mark, if the font has one.
void ReplaceByQuestionMark(const FontFace& face, GlyphAtlas::ShapedGlyph& glyph) {
    const std::uint32_t questionMark = FT_Get_Char_Index(face.ftFace, '?');
    if (questionMark == kMissingGlyph) return;
    glyph.index = questionMark;
    glyph.advance = FromFixedPoint(hb_font_get_glyph_h_advance(face.hbFont, questionMark));
    glyph.offset = {0, 0};
}

// Converts a glyph from HarfBuzz's format.
GlyphAtlas::ShapedGlyph ConvertGlyph(const hb_glyph_info_t& info, const hb_glyph_position_t& position) {
    return {.index = info.codepoint,  // HarfBuzz has replaced the character's code point by the glyph's index
            .characterIndex = info.cluster,
            .advance = FromFixedPoint(position.x_advance),
            .offset = {FromFixedPoint(position.x_offset), FromFixedPoint(position.y_offset)}};
}

using HarfBuzzBuffer = std::unique_ptr<hb_buffer_t, decltype(&hb_buffer_destroy)>;

// Creates the input of HarfBuzz. It contains the whole text, because the glyph of a character can depend on
// the characters around it.
HarfBuzzBuffer MakeBuffer(std::u32string_view text, std::size_t firstCharacter, std::size_t characterCount) {
    HarfBuzzBuffer buffer(hb_buffer_create(), hb_buffer_destroy);
    hb_buffer_add_utf32(buffer.get(), reinterpret_cast<const std::uint32_t*>(text.data()),
                        static_cast<int>(text.size()), static_cast<unsigned>(firstCharacter),
                        static_cast<int>(characterCount));
    hb_buffer_guess_segment_properties(buffer.get());
    // Otherwise a single Arabic character in a player's name would reverse the whole line.
    hb_buffer_set_direction(buffer.get(), HB_DIRECTION_LTR);
    return buffer;
}

}  // namespace

// Converts `characterCount` characters from `firstCharacter` on to glyphs, whose shapes can depend on the
// rest of the text. Characters that the face lacks become question marks.
std::vector<GlyphAtlas::ShapedGlyph> GlyphAtlas::ShapeText(FontFace& face, int fontSizeInPixels,
                                                           std::u32string_view text,
                                                           std::size_t firstCharacter,
                                                           std::size_t characterCount) {
    face.SetSize(fontSizeInPixels);
    const HarfBuzzBuffer buffer = MakeBuffer(text, firstCharacter, characterCount);
    hb_shape(face.hbFont, buffer.get(), nullptr, 0);

    unsigned glyphCount = 0;
    const auto* infos = hb_buffer_get_glyph_infos(buffer.get(), &glyphCount);
    const auto* positions = hb_buffer_get_glyph_positions(buffer.get(), nullptr);
    std::vector<ShapedGlyph> glyphs;
    for (unsigned i = 0; i < glyphCount; ++i) {
        ShapedGlyph glyph = ConvertGlyph(infos[i], positions[i]);
        if (IsGlyphMissing(glyph.index, text[glyph.characterIndex])) ReplaceByQuestionMark(face, glyph);
        glyphs.push_back(glyph);
    }
    return glyphs;
}

GlyphAtlas::LineMetrics GlyphAtlas::MetricsOf(FontFace& face, int fontSizeInPixels) {
    face.SetSize(fontSizeInPixels);
    const auto& metrics = face.ftFace->size->metrics;
    return {std::round(FromFixedPoint(metrics.ascender)), std::round(FromFixedPoint(-metrics.descender))};
}

// Returns where a glyph is in the texture. It is rendered when it is first needed in this size and with this
// outline.
Glyph GlyphAtlas::Find(FontFace& face, int fontSizeInPixels, int outlineWidth, std::uint32_t glyphIndex) {
    const std::tuple key{&face, fontSizeInPixels, outlineWidth, glyphIndex};
    const auto found = glyphs_.find(key);
    if (found != glyphs_.end()) return found->second;
    const Glyph glyph = RenderToTexture(face, fontSizeInPixels, outlineWidth, glyphIndex);
    // Added only after RenderToTexture(), because that clears glyphs_ if the texture is full.
    return glyphs_[key] = glyph;
}

namespace {

// Makes the strokes of a glyph thicker, for fonts without bold characters.
void Thicken(FT_Glyph glyph, int fontSizeInPixels) {
    constexpr int kBoldDivisor = 24;  // thickened characters grow by a 24th of the font size
    if (glyph->format != FT_GLYPH_FORMAT_OUTLINE) return;
    const int strength = fontSizeInPixels * kFixedPointUnitsPerPixel / kBoldDivisor;
    FT_Outline_Embolden(&reinterpret_cast<FT_OutlineGlyph>(glyph)->outline, strength);
}

// Replaces a glyph by one that is `width` pixels larger on each side. Drawn behind the normal glyph, the
// larger one looks like an outline.
void AddOutline(FT_Glyph& glyph, FT_Stroker stroker, int width) {
    FT_Stroker_Set(stroker, width * kFixedPointUnitsPerPixel, FT_STROKER_LINECAP_ROUND,
                   FT_STROKER_LINEJOIN_ROUND, 0);
    FT_Glyph_StrokeBorder(&glyph, stroker, /*inside=*/false, /*destroy=*/true);
}

using FreeTypeGlyph = std::unique_ptr<std::remove_pointer_t<FT_Glyph>, decltype(&FT_Done_Glyph)>;

// Lets FreeType render a glyph, with an outline if `outlineWidth` isn't 0. Returns null if the glyph can't be
// loaded.
FreeTypeGlyph RenderWithFreeType(FontFace& face, FT_Stroker stroker, int fontSizeInPixels, int outlineWidth,
                                 std::uint32_t glyphIndex) {
    face.SetSize(fontSizeInPixels);
    FT_Glyph glyph = nullptr;
    const bool isLoaded = FT_Load_Glyph(face.ftFace, glyphIndex, kLoadFlags) == FT_Err_Ok &&
                          FT_Get_Glyph(face.ftFace->glyph, &glyph) == FT_Err_Ok;
    if (!isLoaded) return {nullptr, FT_Done_Glyph};
    if (face.usesSyntheticBold) Thicken(glyph, fontSizeInPixels);
    if (outlineWidth) AddOutline(glyph, stroker, outlineWidth);
    FT_Glyph_To_Bitmap(&glyph, FT_RENDER_MODE_NORMAL, nullptr, /*destroy=*/true);  // replaces the glyph
    return {glyph, FT_Done_Glyph};
}

// Copies the bitmap into the texture row by row, because FreeType may leave unused bytes between the rows.
void CopyToTexture(const FT_Bitmap& bitmap, Texture& texture, const glm::ivec2& topLeft) {
    const auto width = static_cast<int>(bitmap.width), height = static_cast<int>(bitmap.rows);
    for (int y = 0; y < height; ++y) {
        const std::span row(bitmap.buffer + y * bitmap.pitch, static_cast<std::size_t>(width));
        texture.WritePixels(topLeft + glm::ivec2(0, y), {width, 1}, row);
    }
}

}  // namespace

// Renders a glyph, and copies it into the texture. Glyphs that are too large are left out, because a few of
// them would fill the whole texture.
Glyph GlyphAtlas::RenderToTexture(FontFace& face, int fontSizeInPixels, int outlineWidth,
                                  std::uint32_t glyphIndex) {
    const FreeTypeGlyph rendered =
        RenderWithFreeType(face, freeType_->stroker, fontSizeInPixels, outlineWidth, glyphIndex);
    if (!rendered) return {};
    const auto* image = reinterpret_cast<FT_BitmapGlyph>(rendered.get());
    const glm::ivec2 size(image->bitmap.width, image->bitmap.rows);
    const bool isEmpty = size.x <= 0 || size.y <= 0;  // for example a blank
    const bool isTooLarge = size.x >= kTextureWidth || size.y >= kMaxTextureHeight / 4;
    if (isEmpty || isTooLarge) return {};
    const glm::ivec2 topLeft = ReserveSpace(size);
    CopyToTexture(image->bitmap, *texture_, topLeft);
    return {.textureRect = {topLeft, topLeft + size}, .bearing = {image->left, image->top}};
}

// Makes the texture higher than `height` pixels. Returns false if it can't become that high. The glyphs stay
// where they are.
bool GlyphAtlas::TryMakeTextureHigherThan(int height) {
    while (texture_->Size().y <= height) {
        if (texture_->Size().y == kMaxTextureHeight) return false;
        texture_->Resize({kTextureWidth, texture_->Size().y * 2});
    }
    return true;
}

void GlyphAtlas::StartNewRow() {
    nextPosition_ = {0, nextPosition_.y + rowHeight_};
    rowHeight_ = 0;
}

// Returns the position of free space for a glyph. The texture is filled row by row, with a pixel between the
// glyphs. If it is full, starts a new one, which lacks all earlier glyphs.
glm::ivec2 GlyphAtlas::ReserveSpace(const glm::ivec2& size) {
    const bool fitsInRow = nextPosition_.x + size.x < kTextureWidth;
    if (!fitsInRow) StartNewRow();
    if (!TryMakeTextureHigherThan(nextPosition_.y + size.y)) {
        StartNewTexture();
        return ReserveSpace(size);  // always fits into the empty texture, see RenderToTexture()
    }
    const glm::ivec2 position = nextPosition_;
    nextPosition_.x += size.x + 1;
    rowHeight_ = std::max(rowHeight_, size.y + 1);
    return position;
}

}  // namespace engine
