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
struct Face;

struct Glyph {
    Rect textureRect;               // in the texture; empty for a blank
    glm::ivec2 penToTopLeft{0, 0};  // in pixels, y upwards
};

class GlyphAtlas {
public:
    static GlyphAtlas& Instance();
    GlyphAtlas();
    ~GlyphAtlas();

    // Returns the face of the font or, if the font lacks the letter, of the first fallback font that contains
    // it.
    Face& FaceFor(const std::shared_ptr<const Font>& font, bool bold, char32_t letter);

    struct ShapedGlyph {
        std::uint32_t index;      // in the font file
        std::size_t letterIndex;  // the first letter that the glyph stands for, counted in the whole text
        float advance;            // how far the pen moves, in pixels
        glm::vec2 offset;         // from the pen's position, in pixels
    };
    // Returns the glyphs for some letters of the text. `text` has to be the whole text, because the glyph of
    // a letter can depend on the letters around it.
    std::vector<ShapedGlyph> ShapeText(Face& face, int fontSizeInPixels, std::u32string_view text,
                                       std::size_t firstLetter, std::size_t letterCount);

    struct LineMetrics {
        float ascent, descent;  // how far letters extend above and below the base line, in pixels
    };
    LineMetrics MetricsOf(Face& face, int fontSizeInPixels);

    // Returns where the glyph is in the texture. `outlineWidth` is in pixels; 0 finds the glyph without an
    // outline.
    Glyph Find(Face& face, int fontSizeInPixels, int outlineWidth, std::uint32_t glyphIndex);

    // The texture that contains the glyphs. When it is full, a new one replaces it. Labels that have been
    // laid out before keep the old texture.
    const std::shared_ptr<Texture>& AtlasTexture() const { return texture_; }

    // The texture begins with a white square, whose centre is for plain rectangles, such as underlines.
    // Pixels at the square's edge can be blended with what is beside the square.
    static constexpr int kWhiteSquareSize = 3;  // pixels
    static constexpr Rect kWhitePixel{{kWhiteSquareSize / 2, kWhiteSquareSize / 2},
                                      {kWhiteSquareSize / 2 + 1, kWhiteSquareSize / 2 + 1}};

private:
    Face& FindOrOpenFace(const std::shared_ptr<const Font>& font, bool bold);
    std::unique_ptr<Face> OpenFace(const std::shared_ptr<const Font>& font, bool bold) const;
    void StartNewTexture();
    bool TryMakeTextureHigherThan(int height);
    Glyph Render(Face& face, int fontSizeInPixels, int outlineWidth, std::uint32_t glyphIndex);
    void StartNewRow();
    glm::ivec2 ReserveSpace(const glm::ivec2& size);

    struct FreeType;
    std::unique_ptr<FreeType> freeType_;
    // The opened fonts. The second part of the key is true for bold letters.
    std::map<std::pair<const Font*, bool>, std::unique_ptr<Face>> faces_;
    // The rendered glyphs, by the parameters of Find().
    std::map<std::tuple<const Face*, int, int, std::uint32_t>, Glyph> glyphs_;
    std::shared_ptr<Texture> texture_;
    glm::ivec2 nextPosition_{0, 0};  // where the next glyph goes in the texture
    int rowHeight_ = 0;              // in pixels; the glyphs fill the texture row by row
};

}  // namespace engine
