// Letters as pixels, drawn once for each font, size and outline, and kept in one texture.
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

// One font file, ready to draw from.
struct Face;

struct Glyph {
    Rect part;                // in the texture; empty for a blank
    glm::ivec2 offset{0, 0};  // from the pen to the upper left pixel, y up
};

class GlyphAtlas {
public:
    static GlyphAtlas& Instance();
    GlyphAtlas();
    ~GlyphAtlas();

    // The first of the font and its fallbacks that has the letter, else the font itself.
    Face& FaceFor(const std::shared_ptr<const Font>& font, bool bold, char32_t letter);

    struct Shaped {
        std::uint32_t glyph;
        std::size_t letter;  // the first one it stands for
        float advance;       // in pixels, as the offset
        glm::vec2 offset;
    };
    std::vector<Shaped> Shape(Face& face, int pixels, std::u32string_view text, std::size_t first,
                              std::size_t count);

    struct Height {
        float above, below;  // the base line
    };
    Height HeightOf(Face& face, int pixels);

    Glyph Find(Face& face, int pixels, int outline, std::uint32_t glyph);

    // Where the glyphs are. When it is full, a new one takes its place; who keeps this one can go on with it.
    const std::shared_ptr<Texture>& AtlasTexture() const { return texture_; }
    static constexpr Rect kWhite{{1, 1}, {2, 2}};  // a full pixel

private:
    void Clear();
    Glyph Draw(Face& face, int pixels, int outline, std::uint32_t glyph);
    glm::ivec2 Reserve(const glm::ivec2& size);

    struct Library;
    std::unique_ptr<Library> library_;
    std::map<std::pair<const Font*, bool>, std::unique_ptr<Face>> faces_;
    std::map<std::tuple<const Face*, int, int, std::uint32_t>, Glyph> glyphs_;
    std::shared_ptr<Texture> texture_;
    glm::ivec2 pen_{0, 0};  // where the next glyph goes
    int row_ = 0;           // how high the present row is
};

}  // namespace engine
