// Draws small images from their descriptions, and packs them side by side into one texture.
//
//     "back": "~M20 5 9 16l11 11"                      an icon of 32 x 32: the area to fill, "~", the lines
//     "plate": { "radius": 16 }                         a white panel with round corners, to be stretched
//     "button": { "radius": 10, "lip": 4 }              with a darker strip at its lower edge
//     "mark": { "radius": 10, "lip": 4, "mark": true }  only that strip
//     "frame": { "radius": 10, "ring": 4 }              only its outline
//     "corners": { "radius": 8, "outside": true }       only what its round corners leave free
//     "300041": { "as": "rank_1" }                      a copy of "rank_1" under another name
//     "coin": { "size": [32, 32],
//               "paths": [ { "fill": "#f1b62d", "d": "M…" }, { "line": "#fff…", "width": 2, "d": "…" } ] }
//
// Paths are written as in SVG, with y pointing down. Each unit becomes two pixels, so that edges stay sharp.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/assets/texture.h"
#include "tools/json_node.h"

namespace tools {

// A file with descriptions of images.
struct AtlasSource {
    std::string file;  // for error messages
    JsonNode images;   // descriptions by name
};
// Reads all files of an atlas, which has a folder of its own in content/atlas.
std::vector<AtlasSource> ReadAtlasSources(const std::filesystem::path& folder);

struct PackedAtlas {
    std::shared_ptr<engine::Texture> texture;
    std::string layout;  // JSON of an object whose Atlas component lists the images
};

// The game draws the atlas "hud" with the material "hud_material", so content/materials needs a material of
// that name.
PackedAtlas MakeAtlas(const std::string& name, const std::vector<AtlasSource>& sources);

// Draws a single image. The image is described as in the files of an atlas.
std::shared_ptr<engine::Texture> DrawVectorImage(const JsonNode& image);

}  // namespace tools
