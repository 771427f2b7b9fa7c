// How a surface is drawn.
#pragma once

#include <map>

#include "engine/assets/texture.h"
#include "engine/core/colour.h"

namespace engine {

class Material : public Asset {
public:
    std::string shader =
        "lit";  // "lit", "unlit", "add" for what glows, "shade" for shadows alone, "outline" for an edge of
                // its colour around what the first material shows; others are "lit"
    std::shared_ptr<Texture> texture;
    Colour colour{1, 1, 1, 1};  // less than opaque is drawn after all that is opaque, from far to near
    int queue = 0;              // a higher one is drawn later

    // What shaders and the program look up by name. "_HighlightedOn" above 0 makes the surface shine in the
    // colour "_HighlightColor", white if there is none. "_OutlineWidth" is in metres.
    std::map<std::string, float> numbers;
    std::map<std::string, Colour> colours;
    std::map<std::string, std::shared_ptr<Texture>> textures;

    // Bundles hold the fields above as JSON, the textures by their names.
    static std::shared_ptr<Material> Read(std::string_view json);
};

}  // namespace engine
