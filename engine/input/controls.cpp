#include "engine/input/controls.h"

#include <algorithm>

#include "engine/core/process_state.h"

namespace engine {

// Only how the button is in the end still counts.
static void ForgetClicks(std::vector<std::pair<int, bool>>& changes) {
    auto left = std::ranges::count(changes, keys::Mouse0, &std::pair<int, bool>::first);
    std::erase_if(changes, [&](const auto& change) { return change.first == keys::Mouse0 && --left > 0; });
}

Controls& Controls::Instance() { return ProcessState::Persistent<Controls>(); }

bool Controls::Pressed(int key) const {
    const auto found = keys_.find(key);
    return found != keys_.end() && found->second.pressed == frame_;
}
bool Controls::Held(int key) const {
    const auto found = keys_.find(key);
    return found != keys_.end() && found->second.held;
}
bool Controls::Released(int key) const {
    const auto found = keys_.find(key);
    return found != keys_.end() && found->second.released == frame_;
}
long Controls::PressNumber(int key) const {
    const auto found = keys_.find(key);
    return found == keys_.end() ? 0 : found->second.turn;
}

float Controls::Axis(std::string_view name) const {
    if (name == "Mouse X") return moved_.x;
    if (name == "Mouse Y") return moved_.y;
    return name == "Mouse ScrollWheel" ? wheel_ : 0;
}

void Controls::QueueKey(int key, bool down) { keyChanges_.emplace_back(key, down); }
void Controls::QueueTouch(const Touch& touch) { touches_.push_back(touch); }
void Controls::QueueMouse(const glm::vec2& moved, float wheel) {
    nextMoved_ += moved;
    nextWheel_ += wheel;
}

void Controls::ReleaseAll() {
    for (const auto& [key, state] : keys_)
        if (state.held) QueueKey(key, false);
    for (const auto& [key, down] : std::vector(keyChanges_))
        if (down) QueueKey(key, false);
    for (const auto& finger : fingers_)
        if (finger.phase != Touch::Phase::Up)
            QueueTouch({finger.id, Touch::Phase::Cancelled, finger.position});
}

void Controls::Set(int key, bool down) {
    State& state = keys_[key];
    if (std::exchange(state.held, down) != down) (down ? state.pressed : state.released) = frame_;
}

void Controls::BeginFrame() {
    ++frame_;
    moved_ = std::exchange(nextMoved_, {0, 0});
    wheel_ = std::exchange(nextWheel_, 0);
    BeginKeys();
    BeginFingers();
    const auto isDown = [](const Finger& finger) { return finger.phase != Touch::Phase::Up; };
    Set(keys::Mouse0, buttonHeld_ || (!isCursorLocked && std::ranges::any_of(fingers_, isDown)));
}

void Controls::BeginKeys() {
    std::vector<int> changed;
    for (const auto& [key, down] : std::exchange(keyChanges_, {})) {
        const bool isInTurn = down && orderedKeys.contains(key);
        const auto comesFirst = [&, key = key](const std::pair<int, bool>& waiting) {
            return waiting.first == key ||
                   (isInTurn && waiting.second && orderedKeys.contains(waiting.first));
        };
        if (std::ranges::find(changed, key) != changed.end() ||
            std::ranges::any_of(keyChanges_, comesFirst)) {
            keyChanges_.emplace_back(key, down);  // not before the next frame
            continue;
        }
        if (isInTurn) ForgetClicks(keyChanges_);
        bool& held = key == keys::Mouse0 ? buttonHeld_ : keys_[key].held;
        if (held == down) continue;
        changed.push_back(key);
        if (down) keys_[key].turn = ++turns_;
        if (key == keys::Mouse0)
            held = down;
        else
            Set(key, down);
    }
}

void Controls::BeginFingers() {
    std::erase_if(fingers_, [](const Finger& finger) { return finger.phase == Touch::Phase::Up; });
    for (Finger& finger : fingers_) finger.moved = {0, 0}, finger.phase = Touch::Phase::Moved;
    std::vector<int> changed;
    for (const Touch& touch : std::exchange(touches_, {})) {
        pointer_ = touch.position;
        if (touch.phase == Touch::Phase::Hovering) continue;
        const bool changes = touch.phase != Touch::Phase::Moved;
        const bool waits = std::ranges::find(touches_, touch.id, &Touch::id) != touches_.end();
        if (waits || (changes && std::ranges::find(changed, touch.id) != changed.end())) {
            touches_.push_back(touch);  // not before the next frame
            continue;
        }
        if (changes) changed.push_back(touch.id);
        const auto found = std::ranges::find(fingers_, touch.id, &Finger::id);
        if (found == fingers_.end()) {
            if (touch.phase == Touch::Phase::Down) fingers_.push_back({touch, {0, 0}});
            continue;
        }
        found->moved += touch.position - found->position;
        found->position = touch.position;
        if (touch.Ends()) found->phase = Touch::Phase::Up;
    }
}

}  // namespace engine
