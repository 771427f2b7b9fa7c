// Objects that the player can use when he stands next to them, such as buttons and machines. The player
// presses the E key, or a touch button that is only visible while an object can be used.
#pragma once

#include "engine/scene/component.h"

class Interaction {
public:
    // Has to be called in each frame in which the player can use the object. `prompt` is the text that says
    // how to use the object, or -1 for none. Dead players aren't offered anything.
    static void Offer(const engine::Component& object, int prompt);
    static void Withdraw(const engine::Component& object);
    static bool IsAvailable();  // whether the player can use anything
    static void RequestUse();   // the player has pressed the key or the touch button
    // Whether the player has just pressed the key or the touch button. True only once for each press.
    static bool ConsumeUse();
};

// The touch button with which the player uses an object of the map. The button is only visible while the
// player can use an object.
class UseButton : public engine::Component {
public:
    engine::Ref<engine::SceneObject> button;
    HAS_FIELDS(UseButton)

    void Use();

private:
    void OnFrame() override;
};
