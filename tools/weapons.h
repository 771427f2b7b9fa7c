// Reads weapons. One file describes everything about a weapon, and is turned into the other kinds of sources
// that the packer knows: rows of tables, texts, shapes, models, photos and sounds.
//
//     { "id": 1110000100,                      of the item; the weapon's own id has no first digit
//       "like": "rifle",                       another weapon. Its model, sound and columns of "row" are
//                                              used where this file has none, but not its "item" and "offers"
//       "name": { "en": …, "br": … }, "about": { … },
//       "model": {
//         "body": shapes,
//         "magazine": { "at": [0, -0.06, 0.15], "shapes": shapes }, "bolt": { … },    movable parts,
//         "moves": "pv_weapon_pump",                                 and the controller that animates them
//         "bullet": { … },                                           disappears when it is fired
//         "glow": shapes,                                            bright even in the dark, for its player
//         "gunfire": [0, 0.05, 0.7], "shell": [0.02, 0.07, 0.16] },  where muzzle flash and shells appear
//       "row": { … }, "item": { … },           columns of the tables WeaponProperties and ItemInfoTable
//       "offers": [ { "ID": 50, "Price": 700 } ],    in the shop
//       "sound": {
//         "weight": 0.5, "crack": 0.6, "bark": 760, "length": 0.13,  a shot, see tools/synthesiser.cpp
//         "reload": "magazine", "note": "A4",    plays the instrument "reload_magazine"; heavy guns are lower
//         "layers": [ … ], "play": [ … ], "echoes": [ … ] },         added to the shot, see content/sounds
//       "sounds": [ … ] }                      further sounds, as in content/sounds
//
// A gun's sounds are called fire_NAME, reload_NAME and dry_NAME. The file "usual.json" has defaults for all
// weapons. If content/layouts/models has a layout for a weapon's model, like gv_c4, that one is used.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "tools/json_node.h"

namespace tools {

// A source that exists only in memory.
struct GeneratedSource {
    std::string file;         // the weapon's file, for error messages
    std::string virtualPath;  // where such a source would be in content/, like "layouts/models/pv_rifle.json"
    JsonNode root;
};

struct WeaponReport {
    std::function<void(const std::string& message)> onError;
    std::function<void(const std::string& file, int line, const std::string& message)> onMissing;
};

// Returns the sources of all weapons. A weapon comes after the one that it is "like".
std::vector<GeneratedSource> ReadWeapons(const std::filesystem::path& content,
                                         const WeaponReport& report = {});

}  // namespace tools
