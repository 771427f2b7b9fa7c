// Helper functions for the HUD and other screens.
#pragma once

#include <glm/vec3.hpp>

#include "engine/core/signal.h"
#include "engine/scene/component.h"
#include "engine/ui/widget.h"

struct QivHudUtility {
    using Function = engine::Handler<>;

    static void ITweenInitalize();  // clears the list of animations; none may be running

    // The angle at which the player sees an attacker, in degrees: 0 is straight ahead, 90 to the right, 270
    // to the left. Both parameters are directions from the player.
    static float GetRidianAngle(const glm::vec3& attackerDir, const glm::vec3& playerForward);

    // Calls a function after `waitTime` seconds.
    static engine::CoroutineHandle WaitForStartFuction(engine::Component& component, float waitTime,
                                                       Function func);

    // Fades a widget out or in: changes its opacity from its current value to `targetAlpha` within `duration`
    // seconds. 0 seconds: does nothing.
    static engine::CoroutineHandle StartFadeOut(engine::Component& component,
                                                engine::Ref<engine::Widget> widget, float targetAlpha,
                                                float duration);
    static engine::Coroutine StartFadeOut(engine::Ref<engine::Widget> widget, float targetAlpha,
                                          float duration);

    // Interpolates between two angles in the direction of the shorter rotation. Returns a value from 0 to
    // 360.
    static float LerpDegrees(float start, float end, float amount);
};
