// What the keyboard and the mouse do in a match. GamePlayer calls the actions of this table, and the settings
// show it as a list, so that a key that is added here works and is explained to the player.
#pragma once

#include <span>
#include <string>

class GamePlayer;

// Not real keys: they stand for the wheel and the movement of the mouse in the list of keys that the settings
// show.
inline constexpr int kMouseWheel = -1, kMouseMovement = -2;

struct KeyBinding {
    int key;                // see engine/input/keys.h; each key has only one row in the table
    int descriptionID = 0;  // id of the text that says what the key does; 0: the key isn't listed

    // What the key does: in the frame in which it is pressed, in every frame while it is down, and in the
    // frame in which it is released. Keys without any of these are handled by other classes.
    void (*pressed)(GamePlayer& player) = nullptr;
    void (*held)(GamePlayer& player) = nullptr;
    void (*released)(GamePlayer& player) = nullptr;

    bool changesWeapon = false;  // the key chooses or drops a weapon
};

std::span<const KeyBinding> KeyBindings();
// Lets Controls keep the order in which the keys for weapons are pressed, because the last one counts.
void KeepOrderOfWeaponKeys();
std::string KeyName(int key);  // in the player's language
