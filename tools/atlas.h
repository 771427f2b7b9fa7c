// Draws small pictures from their descriptions into one, side by side.
//
//     "back": "~M20 5 9 16l11 11"                      an icon of 32 x 32: the area to fill, "~", the lines
//     "plate": { "radius": 16 }                         a white plate with round corners, to be stretched
//     "button": { "radius": 10, "lip": 4 }              with a darker lip below; "mark": only the lip
//     "frame": { "radius": 10, "ring": 4 }              only its outline
//     "corners": { "radius": 8, "outside": true }       only what its round corners leave free
//     "300041": { "as": "rank_1" }                      the same under another name
//     "coin": { "size": [32, 32], "paths": [ { "fill": "#f1b62d", "d": "M…" }, { "line": "#fff…", "width": 2,
//     "d": "…" } ] }
//
// Paths are written as in SVG, y down. All is drawn twice as large, so that edges stay sharp.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/assets/texture.h"
#include "tools/json_node.h"

namespace tools {

struct AtlasSource {
    std::string file;  // for messages
    JsonNode pictures;
};
std::vector<AtlasSource> ReadAtlas(const std::filesystem::path& folder);  // all files in it

struct Atlas {
    std::shared_ptr<engine::Texture> texture;
    std::string layout;  // an object of this name with the component that lists the pieces
};

std::shared_ptr<engine::Texture> DrawPicture(const JsonNode& picture);  // one by itself

// Its material is called NAME_material.
Atlas MakeAtlas(const std::string& name, const std::vector<AtlasSource>& sources);

}  // namespace tools
