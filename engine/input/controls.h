// What the player's hands do, for whoever wants to ask in a frame. Widgets are told by Ui instead.
//
//     if (Controls::Instance().Pressed(keys::Escape)) Close();
#pragma once

#include <map>
#include <set>
#include <string_view>
#include <vector>

#include "engine/core/ref.h"
#include "engine/input/keys.h"
#include "engine/input/touch.h"

namespace engine {

class Controls : public Object {
public:
    static Controls& Instance();

    // By number, see keys.h. Each key changes once a frame at most, so that no short tap is missed.
    bool Pressed(int key) const;  // went down in this frame
    bool Held(int key) const;     // is down
    bool Released(int key) const;
    long PressNumber(int key) const;  // which press of all it was that it last went down with

    // "Mouse X", "Mouse Y" (in the mouse's own steps since the last frame, right and up are more),
    // "Mouse ScrollWheel"; others are 0.
    float Axis(std::string_view name) const;

    // The fingers on the screen, those lifted in this frame included. `moved` is since the last frame.
    struct Finger : Touch {
        glm::vec2 moved{0, 0};
    };
    const std::vector<Finger>& Fingers() const { return fingers_; }
    glm::vec2 Pointer() const { return pointer_; }  // where the mouse or the last finger is

    // A locked cursor is hidden and has no place: mouse movements turn the view. Fingers are no mouse button
    // then.
    bool isCursorLocked = false;

    // Of these keys no press overtakes another one: the last has to win. Clicks that still wait when one
    // comes were meant for what was there before, and are forgotten. Other keys come as soon as they can.
    std::set<int> orderedKeys;

    bool usesTouch =
        true;  // whether he points with his fingers; false from a mouse's first sign on until they come

    // ---- who feeds it: the window's events, and tests ----

    void QueueKey(int key, bool down);
    void QueueTouch(const Touch& touch);
    void QueueMouse(const glm::vec2& moved, float wheel);
    void ReleaseAll();  // of everything: the window has lost the keyboard

    // What was fed since the last call shows from now on.
    void BeginFrame();

private:
    struct State {
        bool held = false;
        long pressed = -1, released = -1;  // in which frame
        long turn = 0;
    };
    void Set(int key, bool down);
    void BeginKeys();
    void BeginFingers();

    std::map<int, State> keys_;
    std::vector<std::pair<int, bool>> keyChanges_;  // still to come
    std::vector<Touch> touches_;                    // the same
    std::vector<Finger> fingers_;
    bool buttonHeld_ = false;  // the left one, not a finger
    glm::vec2 pointer_{0, 0};
    glm::vec2 moved_{0, 0}, nextMoved_{0, 0};
    float wheel_ = 0, nextWheel_ = 0;
    long frame_ = 0, turns_ = 0;
};

}  // namespace engine
