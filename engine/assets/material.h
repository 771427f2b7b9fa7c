// Describes how a surface is drawn.
#pragma once

#include <map>

#include "engine/assets/texture.h"
#include "engine/core/colour.h"

namespace engine {

class Material : public Asset {
public:
    // "lit"; "unlit"; "add" for glowing surfaces; "shade" for surfaces that only show shadows; "outline" for
    // a coloured edge around what the object's first material draws. Other names count as "lit".
    std::string shader = "lit";
    std::shared_ptr<Texture> texture;
    // An alpha below 1 makes the surface transparent. Transparent surfaces are drawn after the opaque ones,
    // from far to near.
    Colour colour{1, 1, 1, 1};
    int renderQueue = 0;  // surfaces with a higher number are drawn later

    // Values that shaders and the game use by name. "_HighlightedOn" above 0 lets the surface shine in the
    // colour "_HighlightColor", or white if there is none. "_OutlineWidth" is in metres.
    std::map<std::string, float> floats;
    std::map<std::string, Colour> colours;
    std::map<std::string, std::shared_ptr<Texture>> textures;

    // The file format is JSON with the fields above. Textures are listed by their names.
    static std::shared_ptr<Material> Read(std::string_view json);
};

}  // namespace engine
