// What the keyboard and the mouse do in a match: a row for each key. The player obeys it, and the settings
// list it; a key that is added there works and can be learnt.
#pragma once

#include <span>
#include <string>

class GamePlayer;

inline constexpr int kWheelKey = -1, kMouseKey = -2;  // only to be named

struct MatchKey {
    int key;       // see engine/input/keys.h
    int text = 0;  // what it does, for the list; rows without one aren't in it

    // What it does. Rows without any of these are obeyed elsewhere and stand here for the list.
    // In the frame in which it goes down, in every frame while it is down, and in the one in which it comes
    // up.
    void (*pressed)(GamePlayer& me) = nullptr;
    void (*held)(GamePlayer& me) = nullptr;
    void (*released)(GamePlayer& me) = nullptr;

    bool dependsOnOrder = false;  // what it does depends on the others that say so, see Controls::orderedKeys
};

std::span<const MatchKey> MatchKeys();
std::string KeyName(int key);
