// Keys that hold fingers on on-screen controls, so that a game made for touch can be played with keyboard and
// mouse. It works while the cursor is locked; a free cursor is a finger itself.
//
//     {"keys": [{"key": 119, "control": "stick", "pull": [0, 200]}, {"key": 323, "control": "fire"}], "aim":
//     "look"}
#pragma once

#include <string>
#include <vector>

#include "engine/core/vector_field.h"
#include "engine/input/touch.h"
#include "engine/scene/scene_object.h"

namespace engine {

class KeyMap {
public:
    static constexpr int kFirstId = 100;  // of its fingers; real ones have smaller numbers

    struct Row {
        int key = 0;
        std::string control;   // the name of an object that can be touched
        glm::vec2 pull{0, 0};  // in units: how far it drags the finger
        HAS_FIELDS(Row)
    };
    std::vector<Row> keys;
    std::string aim;     // mouse movements drag a finger here
    float aimSpeed = 1;  // pixels of the finger for one of the mouse
    HAS_FIELDS(KeyMap)

    // What the fingers do in this frame, from what Controls says.
    std::vector<Touch> Follow();

private:
    struct Held {
        std::string control;
        int id;
        glm::vec2 start, position;
    };
    std::vector<Held> held_;
};

}  // namespace engine
