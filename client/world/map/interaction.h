// What the player can use where he stands: a button, a machine. He takes it with E, or with the button that
// shows under his thumb as long as there is something.
#pragma once

#include "engine/scene/component.h"

class Interaction {
public:
    // Again and again, as long as he is there: the dead use nothing. -1 prompts him with no words.
    static void Offer(const engine::Component& thing, int prompt);
    static void Withdraw(const engine::Component& thing);
    static bool IsAvailable();  // for anything
    static void RequestUse();   // by key or by thumb
    static bool ConsumeUse();   // just now; says so once
};

// In the match's controls.
class UseButton : public engine::Component {
public:
    engine::Ref<engine::SceneObject> button;
    HAS_FIELDS(UseButton)

    void Use();

private:
    void OnFrame() override;
};
