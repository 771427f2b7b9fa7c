/*
 * Packs a font's regular and bold data with the name of a fallback font, which is looked up only
 * when asked for.
 */
#include "engine/assets/font.h"

#include "engine/assets/asset_kind.h"
#include "engine/core/bytes.h"

namespace engine {

std::string Font::Write(std::string_view regular, std::string_view bold, std::string_view fallback) {
    ByteWriter out;
    // Read() relies on this order, which differs from that of the parameters.
    out.WriteString(fallback);
    out.WriteString(regular);
    out.WriteString(bold);
    return out.bytes;
}

std::shared_ptr<Font> Font::Read(std::string_view bytes) {
    auto font = std::make_shared<Font>();
    ByteReader in(bytes);
    font->fallback = in.ReadString();
    font->regularData = in.ReadString();
    font->boldData = in.ReadString();
    in.ExpectEnd();
    return font;
}

std::shared_ptr<const Font> Font::Fallback() const {
    // A failed search isn't remembered, so the next call tries again.
    if (!fallback_ && !fallback.empty()) fallback_ = FindAsset<Font>(fallback);
    return fallback_;
}

REGISTER_ASSET("font", Font)

}  // namespace engine
