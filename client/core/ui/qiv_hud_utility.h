// Helpers for the HUD and other screens.
#pragma once

#include <glm/vec3.hpp>

#include "engine/core/signal.h"
#include "engine/scene/component.h"
#include "engine/ui/widget.h"

struct QivHudUtility {
    using Function = engine::Handler<>;

    static void ITweenInitalize();

    // Where somebody stands around the player: 0 is ahead, 90 on the right, up to 360.
    static float GetRidianAngle(const glm::vec3& attackerDir, const glm::vec3& playerForward);

    static engine::CoroutineHandle WaitForStartFuction(engine::Component& component, float waitTime,
                                                       Function func);

    // From the present alpha to the given one.
    static engine::CoroutineHandle StartFadeOut(engine::Component& component,
                                                engine::Ref<engine::Widget> widget, float alpha, float time);
    static engine::Coroutine StartFadeOut(engine::Ref<engine::Widget> widget, float alpha, float time);

    // The short way round. The answer is from 0 to 360, both included.
    static float LerpDegrees(float start, float end, float amount);
};
