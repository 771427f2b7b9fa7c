// Renders the glyphs of fonts into a texture from which labels are drawn. Each glyph is rendered once for
// each font size and outline.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <tuple>
#include <vector>

#include "engine/assets/font.h"
#include "engine/assets/texture.h"
#include "engine/core/rect.h"

namespace engine {

// A font file that has been opened for rendering.
struct FontFace;

struct Glyph {
    Rect textureRect;          // in the texture; empty for a blank
    glm::ivec2 bearing{0, 0};  // from the pen to the upper left corner, in pixels, y upwards
};

class GlyphAtlas {
public:
    static GlyphAtlas& Instance();
    GlyphAtlas();
    ~GlyphAtlas();

    // Returns the face of the font or, if the font lacks the character, of the first fallback font that
    // contains it.
    FontFace& FaceFor(const std::shared_ptr<const Font>& font, bool bold, char32_t character);

    struct ShapedGlyph {
        std::uint32_t index;         // in the font file
        std::size_t characterIndex;  // the first character that the glyph stands for, in the whole text
        float advance;               // how far the pen moves, in pixels
        glm::vec2 offset;            // from the pen's position, in pixels
    };
    // Returns the glyphs for some characters of the text. `text` has to be the whole text, because the glyph
    // of a character can depend on the characters around it.
    std::vector<ShapedGlyph> ShapeText(FontFace& face, int fontSizeInPixels, std::u32string_view text,
                                       std::size_t firstCharacter, std::size_t characterCount);

    struct LineMetrics {
        float ascent, descent;  // how far characters extend above and below the base line, in pixels
    };
    LineMetrics MetricsOf(FontFace& face, int fontSizeInPixels);

    // Returns where the glyph is in the texture. `outlineWidth` is in pixels; 0 finds the glyph without an
    // outline.
    Glyph Find(FontFace& face, int fontSizeInPixels, int outlineWidth, std::uint32_t glyphIndex);

    // The texture that contains the glyphs. When it is full, a new one replaces it. Labels that have been
    // laid out before keep the old texture.
    const std::shared_ptr<Texture>& AtlasTexture() const { return texture_; }

    // The texture begins with a white square, whose centre is for plain rectangles, such as underlines.
    // Pixels at the square's edge can be blended with what is beside the square.
    static constexpr int kWhiteSquareSize = 3;  // pixels
    static constexpr Rect kWhitePixel{{kWhiteSquareSize / 2, kWhiteSquareSize / 2},
                                      {kWhiteSquareSize / 2 + 1, kWhiteSquareSize / 2 + 1}};

private:
    FontFace& FindOrOpenFace(const std::shared_ptr<const Font>& font, bool bold);
    std::unique_ptr<FontFace> OpenFace(const std::shared_ptr<const Font>& font, bool bold) const;
    void StartNewTexture();
    bool TryMakeTextureHigherThan(int height);
    Glyph RenderToTexture(FontFace& face, int fontSizeInPixels, int outlineWidth, std::uint32_t glyphIndex);
    void StartNewRow();
    glm::ivec2 ReserveSpace(const glm::ivec2& size);

    struct FreeType;
    std::unique_ptr<FreeType> freeType_;
    // The opened fonts. The second part of the key is true for bold characters.
    std::map<std::pair<const Font*, bool>, std::unique_ptr<FontFace>> faces_;
    // The rendered glyphs, by the parameters of Find().
    std::map<std::tuple<const FontFace*, int, int, std::uint32_t>, Glyph> glyphs_;
    std::shared_ptr<Texture> texture_;
    glm::ivec2 nextPosition_{0, 0};  // where the next glyph goes in the texture
    int rowHeight_ = 0;              // in pixels; the glyphs fill the texture row by row
};

}  // namespace engine
