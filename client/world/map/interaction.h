// Objects that the player can use from where he stands, such as buttons and machines. He uses them with the E
// key, or with a touch button that is visible as long as something can be used.
#pragma once

#include "engine/scene/component.h"

class Interaction {
public:
    // Called in each frame in which the player can use the object. `prompt` is the text that tells the player
    // how to use it, or -1 for none. Dead players aren't offered anything.
    static void Offer(const engine::Component& object, int prompt);
    static void Withdraw(const engine::Component& object);
    static bool IsAvailable();  // whether the player can use anything
    static void RequestUse();   // the player has pressed the key or the touch button
    // Whether the player has just pressed the key or the touch button. True only once for each press.
    static bool ConsumeUse();
};

// The button on touch screens with which the player uses an object of the map. It is shown only while there
// is one that he can use.
class UseButton : public engine::Component {
public:
    engine::Ref<engine::SceneObject> button;
    HAS_FIELDS(UseButton)

    void Use();

private:
    void OnFrame() override;
};
