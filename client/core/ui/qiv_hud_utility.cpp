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

float QivHudUtility::GetRidianAngle(const glm::vec3& attackerDir, const glm::vec3& playerForward) {
    const glm::vec2 to(attackerDir.x, attackerDir.z), ahead(playerForward.x, playerForward.z);
    const float angle = glm::degrees(std::atan2(ahead.y * to.x - ahead.x * to.y, glm::dot(ahead, to)));
    return angle < 0 ? angle + 360 : angle;
}

CoroutineHandle QivHudUtility::WaitForStartFuction(Component& component, float waitTime, Function func) {
    return func.Alive() ? component.RunCoroutine(WaitForFuctionStart(waitTime, std::move(func)))
                        : CoroutineHandle();
}

CoroutineHandle QivHudUtility::StartFadeOut(Component& component, Ref<Widget> widget, float alpha,
                                            float time) {
    return component.RunCoroutine(StartFadeOut(std::move(widget), alpha, time));
}

Coroutine QivHudUtility::StartFadeOut(Ref<Widget> widget, float alpha, float time) {
    const double start = World::current->clock.realTime;
    const float from = widget->alpha;
    for (float part = 0; widget && time > 0 && part < 1;) {
        co_await NextFrame();
        if (!widget) co_return;
        part = std::min(static_cast<float>(World::current->clock.realTime - start) / time, 1.0f);
        widget->alpha = std::lerp(from, alpha, part);
    }
}

float QivHudUtility::LerpDegrees(float start, float end, float amount) {
    if (std::abs(end - start) > 180) (start < end ? start : end) += 360;
    const float angle = start + (end - start) * amount;
    return angle >= 0 && angle <= 360 ? angle : std::fmod(angle, 360.0f);
}
