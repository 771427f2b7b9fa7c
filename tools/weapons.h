// Reads weapons. One file describes everything about a weapon, and is turned into the other kinds of sources
// that the packer knows: rows of tables, texts, shapes, models, photos and sounds.
//
//     { "itemId": 1110000100,                  the weapon's own id has no first digit
//       "like": "rifle",                       the parent: its properties are used where this file has none,
//                                              also its model and sound, but only as a whole
//       "name": { "en": …, "br": … }, "description": { … },
//       "model": {
//         "body": shapes,
//         "magazine": { "at": [0, -0.06, 0.15], "shapes": shapes }, "bolt": { … },    movable parts,
//         "animatorController": "pv_weapon_pump",                    and what animates them
//         "bullet": { … },                                           disappears when it is fired
//         "glow": shapes,                                            bright even in the dark, for its player
//         "muzzle": [0, 0.05, 0.7],                                  where the muzzle flash appears
//         "ejectionPort": [0.02, 0.07, 0.16] },                      where empty shells fly out
//       "properties": { … }, "item": { … },    columns of the tables WeaponProperties and ItemInfoTable
//       "offers": [ { "ID": 50, "Price": 700 } ],    in the shop
//       "gunSound": {
//         "weight": 0.5, "blastHertz": 760, …    describes the shot, see Gunshot in tools/synthesiser.cpp;
//                                                without "weight" there is no bang
//         "reload": "magazine",                  the instrument "reload_magazine" plays the sound of a reload
//         "handlingNote": "A4",                  for a reload and an empty magazine; lower for heavy guns
//         "layers": [ … ], "play": [ … ], "echoDelays": [ … ] },     added to the shot, see content/sounds
//       "sounds": [ … ] }                      further sounds, as in content/sounds
//
// A gun's sounds are called fire_NAME, reload_NAME and, for an empty magazine, dry_NAME. The file
// "defaults.json" has defaults for all weapons. If content/layouts/models has a layout for a weapon's model,
// like gv_c4, the packer uses that layout.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "tools/json_node.h"

namespace tools {

// A file that exists only in memory, and that the packer treats like one in content/.
struct GeneratedFile {
    std::string weaponFile;     // the weapon's file, for error messages
    std::string pathInContent;  // where the file would be in content/, like "layouts/models/pv_rifle.json"
    JsonNode json;
};

// Callbacks for what is wrong with the weapons' files.
struct WeaponErrorCallbacks {
    std::function<void(const std::string& message)> onError;
    std::function<void(const std::string& file, int line, const std::string& message)> onMissingKey;
};

// Generates the tables, texts, models, icons and sounds of all weapons from their files. What belongs to a
// weapon comes after what belongs to its parent, the weapon that it is "like".
std::vector<GeneratedFile> GenerateWeaponFiles(const std::filesystem::path& content,
                                               const WeaponErrorCallbacks& callbacks = {});

}  // namespace tools
