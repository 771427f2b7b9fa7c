// A weapon's file says all that makes it. The packer reads it as the sources that it stands for: rows of
// tables, texts, shapes, models, pictures and sounds.
//
//     { "id": 1110000100,                      the item's; the weapon's row has it without the first digit
//       "like": "rifle",                       another weapon's file: its row has what this one doesn't say
//       "name": { "en": …, "br": … }, "about": { … },
//       "model": {
//         "body": shapes,
//         "magazine": { "at": [0, -0.06, 0.15], "shapes": shapes }, "bolt": { … },    what moves,
//         "moves": "pv_weapon_pump",                                 as this controller says
//         "bullet": { … },                                           what leaves it with a shot
//         "glow": shapes,                                            what its player sees in any light
//         "gunfire": [0, 0.05, 0.7], "shell": [0.02, 0.07, 0.16] },    where flash and shells come out
//       "row": { … }, "item": { … },           columns of the tables of weapons and of items
//       "offers": [ { "ID": 50, "Price": 700 } ],    in the shop
//       "sound": { "weight": 0.5, "crack": 0.6, "bark": 760, "length": 0.13,    a shot, see the
//       synthesiser's,
//         "reload": "magazine", "note": "A4",    an instrument "reload_…", lower for heavy ones
//         "layers": [ … ], "play": [ … ], "echoes": [ … ] },    what else is heard of it, as in
//         content/sounds
//       "sounds": [ … ] }                      more of them, as in content/sounds
//
// A gun's sounds are called fire_NAME, reload_NAME and dry_NAME. What its card says of it follows from its row.
//
// "usual.json" beside them has what they all share. A model with a layout of its own, like "models/gv_c4",
// keeps it.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "tools/json_node.h"

namespace tools {

struct SourcePart {
    std::string file;   // where it is written, for messages
    std::string virtualPath;  // where such a source would stand: "layouts/models/pv_rifle.json"
    JsonNode source;
};

struct WeaponReport {
    std::function<void(const std::string& mistake)> mistake;
    std::function<void(const std::string& file, int line, const std::string& text)> missing;
};

// Each after the one that it is like.
std::vector<SourcePart> ReadWeapons(const std::filesystem::path& content, const WeaponReport& report = {});

}  // namespace tools
