#include "client/core/ui/qiv_hud_utility.h"

#include <cmath>

#include "client/core/ui/qiv_itween.h"
#include "engine/scene/world.h"

using namespace engine;

namespace {

Coroutine WaitForFuctionStart(float waitTime, QivHudUtility::Function func) {
    co_await Seconds(waitTime);
    func();
}

}  // namespace

void QivHudUtility::ITweenInitalize() { QivItween::Initalize(); }

// Returns where the player sees an attacker, in degrees (not radians): 0 is ahead, 90 to the right. Heights
// are ignored, because the angle is shown on a flat circle around the middle of the screen.
float QivHudUtility::GetRidianAngle(const glm::vec3& attackerDir, const glm::vec3& playerForward) {
    const glm::vec2 attacker(attackerDir.x, attackerDir.z), forward(playerForward.x, playerForward.z);
    const float crossProduct = forward.y * attacker.x - forward.x * attacker.y;
    const float angle = glm::degrees(std::atan2(crossProduct, glm::dot(forward, attacker)));
    return angle < 0 ? angle + 360 : angle;
}

CoroutineHandle QivHudUtility::WaitForStartFuction(Component& component, float waitTime, Function func) {
    if (!func.IsValid()) return {};
    return component.RunCoroutine(WaitForFuctionStart(waitTime, std::move(func)));
}

namespace {

// Changes the opacity of a widget gradually from its current value to `targetAlpha`, within `duration`
// seconds. Ends early if the widget is deleted.
Coroutine FadeWidget(Ref<Widget> widget, float targetAlpha, float duration) {
    if (duration <= 0) co_return;  // no fade: the widget keeps its opacity
    const double startTime = World::current->clock.realTime;
    const float startAlpha = widget->alpha;
    float progress = 0;
    while (progress < 1) {
        co_await NextFrame();
        if (!widget) co_return;
        const auto elapsed = static_cast<float>(World::current->clock.realTime - startTime);
        progress = std::min(elapsed / duration, 1.0f);
        widget->alpha = std::lerp(startAlpha, targetAlpha, progress);
    }
}

}  // namespace

Coroutine QivHudUtility::StartFadeOut(Ref<Widget> widget, float targetAlpha, float duration) {
    return FadeWidget(std::move(widget), targetAlpha, duration);
}

CoroutineHandle QivHudUtility::StartFadeOut(Component& component, Ref<Widget> widget, float targetAlpha,
                                            float duration) {
    return component.RunCoroutine(FadeWidget(std::move(widget), targetAlpha, duration));
}

// Interpolates between two angles in the shorter direction. If the angles are more than half a circle apart,
// the shorter direction leads across 0 degrees, so the smaller angle is increased by a full circle.
float QivHudUtility::LerpDegrees(float start, float end, float amount) {
    const bool isLongWay = std::abs(end - start) > 180;
    if (isLongWay) (start < end ? start : end) += 360;
    const float angle = start + (end - start) * amount;
    return angle >= 0 && angle <= 360 ? angle : std::fmod(angle, 360.0f);
}
