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

constexpr int kWidth = 1024;
constexpr int kLeastHeight = 256, kMostHeight = 4096;
constexpr int kLoad = FT_LOAD_TARGET_LIGHT | FT_LOAD_NO_BITMAP;

}  // namespace

struct Face {
    std::shared_ptr<const Font> font;  // its bytes are read as long as the face lives
    FT_Face face = nullptr;
    hb_font_t* shaper = nullptr;
    bool thicken = false;
    int pixels = 0;

    ~Face() {
        hb_font_destroy(shaper);
        FT_Done_Face(face);
    }
    void SetSize(int size) {
        if (std::exchange(pixels, size) == size) return;
        FT_Set_Pixel_Sizes(face, 0, static_cast<FT_UInt>(size));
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

GlyphAtlas::GlyphAtlas() : library_(new Library) { Clear(); }
GlyphAtlas::~GlyphAtlas() = default;

void GlyphAtlas::Clear() {
    glyphs_.clear();
    texture_ = std::make_shared<Texture>(glm::ivec2(kWidth, kLeastHeight), Texture::Format::Alpha);
    texture_->Write({0, 0}, {3, 3}, std::vector<std::uint8_t>(9, 255));
    pen_ = {4, 0};
    row_ = 4;
}

Face& GlyphAtlas::FaceFor(const std::shared_ptr<const Font>& font, bool bold, char32_t letter) {
    auto& face = faces_[{font.get(), bold}];
    if (!face) {
        const std::string& file = bold && !font->bold.empty() ? font->bold : font->regular;
        face.reset(new Face{font});
        face->thicken = bold && font->bold.empty();
        if (FT_New_Memory_Face(library_->library, reinterpret_cast<const FT_Byte*>(file.data()),
                               static_cast<FT_Long>(file.size()), 0, &face->face)) {
            faces_.erase({font.get(), bold});
            throw std::runtime_error("not a font file");
        }
        face->shaper = hb_ft_font_create_referenced(face->face);
        hb_ft_font_set_load_flags(face->shaper, kLoad);
    }
    if (FT_Get_Char_Index(face->face, letter)) return *face;
    const auto fallback = font->Fallback();
    if (!fallback) return *face;
    Face& other = FaceFor(fallback, bold, letter);
    return FT_Get_Char_Index(other.face, letter) ? other : *face;
}

std::vector<GlyphAtlas::Shaped> GlyphAtlas::Shape(Face& face, int pixels, std::u32string_view text,
                                                  std::size_t first, std::size_t count) {
    face.SetSize(pixels);
    hb_buffer_t* const buffer = hb_buffer_create();
    hb_buffer_add_utf32(buffer, reinterpret_cast<const std::uint32_t*>(text.data()),
                        static_cast<int>(text.size()), static_cast<unsigned>(first), static_cast<int>(count));
    hb_buffer_guess_segment_properties(buffer);
    hb_buffer_set_direction(buffer, HB_DIRECTION_LTR);  // or one letter would turn the whole line round
    hb_shape(face.shaper, buffer, nullptr, 0);
    unsigned length = 0;
    const auto* infos = hb_buffer_get_glyph_infos(buffer, &length);
    const auto* places = hb_buffer_get_glyph_positions(buffer, nullptr);
    const std::uint32_t unknown = FT_Get_Char_Index(face.face, '?');
    std::vector<Shaped> shaped;
    for (unsigned i = 0; i < length; ++i) {
        shaped.push_back({infos[i].codepoint, infos[i].cluster, static_cast<float>(places[i].x_advance) / 64,
                          glm::vec2(places[i].x_offset, places[i].y_offset) / 64.0f});
        // What no font has shows all the same: somebody may have chosen it for his name.
        const bool isMissing = infos[i].codepoint == 0 && text[infos[i].cluster] > U' ';
        if (isMissing && unknown)
            shaped.back() = {unknown, infos[i].cluster,
                             static_cast<float>(hb_font_get_glyph_h_advance(face.shaper, unknown)) / 64,
                             glm::vec2(0)};
    }
    hb_buffer_destroy(buffer);
    return shaped;
}

GlyphAtlas::Height GlyphAtlas::HeightOf(Face& face, int pixels) {
    face.SetSize(pixels);
    const auto& metrics = face.face->size->metrics;
    return {std::round(static_cast<float>(metrics.ascender) / 64),
            std::round(static_cast<float>(-metrics.descender) / 64)};
}

Glyph GlyphAtlas::Find(Face& face, int pixels, int outline, std::uint32_t glyph) {
    const std::tuple key{&face, pixels, outline, glyph};
    const auto found = glyphs_.find(key);
    if (found != glyphs_.end()) return found->second;
    const Glyph made = Draw(face, pixels, outline, glyph);
    return glyphs_[key] = made;
}

Glyph GlyphAtlas::Draw(Face& face, int pixels, int outline, std::uint32_t glyph) {
    face.SetSize(pixels);
    FT_Glyph drawn = nullptr;
    if (FT_Load_Glyph(face.face, glyph, kLoad) || FT_Get_Glyph(face.face->glyph, &drawn)) return {};
    if (face.thicken && drawn->format == FT_GLYPH_FORMAT_OUTLINE)
        FT_Outline_Embolden(&reinterpret_cast<FT_OutlineGlyph>(drawn)->outline, pixels * 64 / 24);
    if (outline) {
        FT_Stroker_Set(library_->stroker, outline * 64, FT_STROKER_LINECAP_ROUND, FT_STROKER_LINEJOIN_ROUND,
                       0);
        FT_Glyph_StrokeBorder(&drawn, library_->stroker, false, true);
    }
    FT_Glyph_To_Bitmap(&drawn, FT_RENDER_MODE_NORMAL, nullptr, true);
    const auto* image = reinterpret_cast<FT_BitmapGlyph>(drawn);
    const glm::ivec2 size(image->bitmap.width, image->bitmap.rows);
    Glyph made;
    if (size.x > 0 && size.x < kWidth && size.y > 0 && size.y < kMostHeight / 4) {
        const glm::ivec2 corner = Reserve(size);
        for (int y = 0; y < size.y; ++y)
            texture_->Write(
                corner + glm::ivec2(0, y), {size.x, 1},
                {image->bitmap.buffer + y * image->bitmap.pitch, static_cast<std::size_t>(size.x)});
        made = {{corner, corner + size}, {image->left, image->top}};
    }
    FT_Done_Glyph(drawn);
    return made;
}

// Row by row, with a pixel between. The texture grows until it is full; then all starts anew.
glm::ivec2 GlyphAtlas::Reserve(const glm::ivec2& size) {
    if (pen_.x + size.x >= kWidth) {
        pen_ = {0, pen_.y + row_};
        row_ = 0;
    }
    while (pen_.y + size.y >= texture_->Size().y) {
        if (texture_->Size().y == kMostHeight) {
            Clear();
            return Reserve(size);
        }
        texture_->Resize({kWidth, texture_->Size().y * 2});
    }
    const glm::ivec2 corner = pen_;
    pen_.x += size.x + 1;
    row_ = std::max(row_, size.y + 1);
    return corner;
}

}  // namespace engine
