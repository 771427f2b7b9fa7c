/*
 * Turns held keys and mouse movement into touches on named controls. Follow() collects the pull
 * that each control should get, then compares this with held_, which keeps the fingers between
 * calls: it lifts, moves or adds fingers and returns just these changes. Call it once a frame,
 * because each call adds the mouse movement again.
 */
#include "engine/input/key_map.h"

#include <algorithm>
#include <glm/geometric.hpp>
#include <map>

#include "engine/input/controls.h"
#include "engine/render/screen.h"
#include "engine/scene/world.h"
#include "engine/ui/touch_area.h"
#include "engine/ui/widget.h"

namespace engine {

FIELDS(KeyMap::Row, void, key, control, pull)
FIELDS(KeyMap, void, keys, aim, aimSpeed)

namespace {

constexpr float kBegins = 12;  // units: from here on a finger drags

// Its middle in pixels; none while nobody could touch it.
std::optional<glm::vec2> MiddleOf(const std::string& control) {
    Ref<TouchArea> area;
    const auto accepts = [&](SceneObject& object) {
        if (object.name == control && object.Active()) area = object.Get<TouchArea>();
        return bool(area);
    };
    World::now->Scene().Walk(accepts) || World::now->Kept().Walk(accepts);
    if (!area || !area->Running()) return std::nullopt;
    const auto widget = area->Owner().Get<Widget>();
    if (widget) widget->Size();
    const glm::vec2 middle = widget ? widget->Area().At({0.5f, 0.5f}) : glm::vec2(0);
    return Screen::Now().ToPixels(glm::vec2(area->Owner().Global().Outside({middle, 0})));
}

}  // namespace

std::vector<Touch> KeyMap::Follow() {
    const Controls& controls = Controls::Now();
    std::map<std::string, glm::vec2> wanted;  // how far each finger is pulled, in units
    if (controls.locked) {
        // Pulls on the same control add up: {0, 200} and {200, 0} give {200, 200}.
        for (const Row& row : keys)
            if (controls.Held(row.key)) wanted[row.control] += row.pull;
        // Creates an entry with a zero pull, so that the aiming finger stays down without a key.
        if (!aim.empty()) wanted[aim];
    }

    std::vector<Touch> touches;
    const float unit = Screen::Now().PixelsPerUnit();
    std::erase_if(held_, [&](const Held& finger) {
        const Rect screen{{0, 0}, Screen::Now().size};
        // An aiming finger that leaves the screen is lifted, then put down again in the middle by
        // the loop below, so that aiming can go on.
        const bool stays = wanted.contains(finger.control) && screen.Holds(finger.position);
        if (!stays) touches.push_back({finger.id, Touch::Phase::Up, finger.position});
        return !stays;
    });
    for (const auto& [control, pull] : wanted) {
        const bool aims = control == aim;
        const auto held = std::ranges::find(held_, control, &Held::control);
        if (held != held_.end()) {
            const glm::vec2 moved(controls.Axis("Mouse X"), controls.Axis("Mouse Y"));
            // Aiming adds to the last position. A pull counts from the start, so a key that stays
            // down doesn't drag the finger farther each frame.
            const glm::vec2 next = aims ? held->position + moved * aimSpeed : held->start + pull * unit;
            if (next == held->position) continue;
            held->position = next;
            touches.push_back({held->id, Touch::Phase::Moved, next});
            continue;
        }
        const auto middle = MiddleOf(control);
        if (!middle) continue;
        int id = kFirstId;
        while (std::ranges::find(held_, id, &Held::id) != held_.end()) ++id;
        held_.push_back({control, id, *middle, *middle});
        touches.push_back({id, Touch::Phase::Down, *middle});
        if (!aims && pull == glm::vec2(0)) continue;
        // Dragging begins at once, so that none of the way to come is lost.
        const glm::vec2 way = pull == glm::vec2(0) ? glm::vec2(1, 0) : glm::normalize(pull);
        // With a pull of {0, 200} and 2 pixels per unit, the start is {0, 24} from the middle, and
        // the next call moves the finger {0, 400} beyond it.
        held_.back().start = held_.back().position = *middle + way * kBegins * unit;
        touches.push_back({id, Touch::Phase::Moved, held_.back().position});
    }
    return touches;
}

}  // namespace engine
