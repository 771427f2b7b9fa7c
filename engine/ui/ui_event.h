// An event of a widget, such as a click or a drag. While handlers run, they read the event's details with
// Current():
//
//     void Map::OnDrag() { Scroll(UiEvent::Current().movement); }
//     void Shop::OnTab() {
//         const auto tab = UiEvent::Sender<Toggle>();
//         if (tab->isOn) Open(tab->Owner().name);
//     }
#pragma once

#include <glm/vec2.hpp>
#include <limits>

#include "engine/scene/event.h"

namespace engine {

struct UiEvent {
    Ref<Component> sender;     // the component whose event was raised
    int fingerId = 0;          // the finger's id, see TouchEvent::id
    glm::vec2 position{0, 0};  // the finger's position in pixels from the lower left corner of the screen
    glm::vec2 movement{0, 0};  // pixels since the finger's last event
    float wheel = 0;           // see TouchEvent::wheel
    glm::vec2 pressPosition{0, 0};  // where the finger came down, in pixels
    double pressTime = 0;           // when the finger came down: real time in seconds
    // When the player aimed, in real time. The touch is meant for what the widget showed at that time, see
    // RowItem. Infinity stands for what the widget shows now.
    double aimTime = std::numeric_limits<double>::infinity();

    static const UiEvent& Current();  // outside of handlers, an event without a sender
    template <class T>
    static Ref<T> Sender() {  // null if the sender is no T
        return dynamic_cast<T*>(Current().sender.Get());
    }

    // Raises an event of `sender`. Its handlers see the finger of the current event.
    static void Raise(Event& handlers, Component& sender);

    // While this exists, handlers read the given event with Current(), because an Event passes them no
    // arguments. Scopes can be nested, because the handler of an event can cause another one.
    class CurrentEventScope {
    public:
        explicit CurrentEventScope(const UiEvent& event);
        ~CurrentEventScope();
        CurrentEventScope(const CurrentEventScope&) = delete;
    };
};

}  // namespace engine
