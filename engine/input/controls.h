// The keys, mouse buttons and fingers of the player, as they are in this frame. Widgets get touches from Ui
// instead.
//
//     if (Controls::Instance().WasPressed(keys::Escape)) Close();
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

    // keys.h lists the keys. A key changes at most once in a frame, so that even the shortest tap is noticed.
    bool WasPressed(int key) const;   // whether the key went down in this frame
    bool IsHeld(int key) const;       // whether the key is down
    bool WasReleased(int key) const;  // whether the key went up in this frame
    // All presses are numbered. Returns the number of the key's last press, so that callers can find out
    // which of two keys was pressed later.
    long PressNumber(int key) const;

    // Returns how far the mouse ("Mouse X", "Mouse Y") or its wheel ("Mouse ScrollWheel") has moved since the
    // last frame, in the units that the device reports. Positive numbers mean right or up. Other names return
    // 0.
    float Axis(std::string_view name) const;

    // The fingers on the screen, including those that were lifted in this frame.
    struct Finger : TouchEvent {
        glm::vec2 movement{0, 0};  // in pixels, since the last frame
    };
    const std::vector<Finger>& Fingers() const { return fingers_; }
    // The position of the mouse or of the finger that moved last, in pixels.
    glm::vec2 PointerPosition() const { return pointerPosition_; }

    // A locked cursor is hidden, and moving the mouse turns the view. Only while the cursor is free, a finger
    // on the screen counts as the left mouse button.
    bool isCursorLocked = false;

    // Presses of these keys are never reordered, because the last one has to win: for example those that
    // choose a weapon. Such a press also drops clicks that are still queued, because the player meant the
    // previous weapon. All other keys take effect as early as possible, even before keys that were pressed
    // earlier.
    std::set<int> orderedKeys;

    bool usesTouch = true;  // false after the mouse was used, until a finger touches the screen

    // ---- input from the window's events, or from tests ----

    void QueueKey(int key, bool isDown);
    void QueueTouch(const TouchEvent& event);
    void QueueMouse(const glm::vec2& movement, float wheel);
    void ReleaseAll();  // releases all keys and fingers, because the window has lost the focus

    // Begins a new frame with the input that was queued since the last one. Call this once in each frame.
    void ApplyQueuedInput();

private:
    struct KeyState {
        bool isHeld = false;
        long pressedFrame = -1, releasedFrame = -1;
        long pressNumber = 0;
    };
    struct KeyChange {
        int key;
        bool isDown;
    };
    void UpdateKeys();
    bool MustWait(const KeyChange& change) const;
    bool IsOrderedPress(const KeyChange& change) const;
    void DropWaitingClicks();
    bool ApplyKeyChange(const KeyChange& change);
    void SetHeld(int key, bool isHeld);
    void UpdateFingers();
    void PrepareFingersForNewFrame();
    void ApplyTouchEvent(const TouchEvent& event);

    std::map<int, KeyState> keys_;
    std::vector<KeyChange> queuedKeyChanges_;    // to be applied in the next frames
    std::vector<TouchEvent> queuedTouchEvents_;  // to be applied in the next frames
    std::vector<Finger> fingers_;
    bool isMouseButtonHeld_ = false;  // the left mouse button itself; fingers don't count
    glm::vec2 pointerPosition_{0, 0};
    glm::vec2 mouseMovement_{0, 0}, nextMouseMovement_{0, 0};  // in this frame, and in the next one
    float wheel_ = 0, nextWheel_ = 0;
    long frame_ = 0, pressCount_ = 0;
};

}  // namespace engine
