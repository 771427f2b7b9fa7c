// What an event of a widget is about. Its handlers can ask while they run:
//
//     void Map::OnDrag() { Move(UiEvent::Current().moved); }
//     void Shop::OnTab() { if (UiEvent::Sender<Toggle>()->on) Open(UiEvent::Sender<Toggle>()->Owner().name);
//     }
#pragma once

#include <glm/vec2.hpp>
#include <limits>

#include "engine/scene/event.h"

namespace engine {

struct UiEvent {
    Ref<Component> sender;     // whose event it is
    int touch = 0;             // which finger
    glm::vec2 position{0, 0};  // in pixels from the lower left corner of the screen
    glm::vec2 moved{0, 0};     // since the finger's last event
    float wheel = 0;
    glm::vec2 pressPosition{0, 0};  // where the finger came down
    double pressTime = 0;           // and when, in real time
    // Of a finger, in real time: it means what stood there then, see row_item.h. Others mean what there is
    // now.
    double aimTime = std::numeric_limits<double>::infinity();

    static const UiEvent& Current();
    template <class T>
    static Ref<T> Sender() {  // none if it is no T
        return dynamic_cast<T*>(Current().sender.Get());
    }

    // Raises an event of this component; what else there is to know stays as it is now.
    static void Raise(Event& event, Component& sender);

    // Makes a cause the present one until it goes out of scope: events cause further events.
    class Scope {
    public:
        explicit Scope(const UiEvent& cause);
        ~Scope();
        Scope(const Scope&) = delete;
    };
};

}  // namespace engine
