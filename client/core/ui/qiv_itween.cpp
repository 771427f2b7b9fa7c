#include "client/core/ui/qiv_itween.h"

#include <array>
#include <span>
#include <unordered_map>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "engine/core/global_objects.h"
#include "engine/scene/world.h"

using namespace engine;

namespace {

// A point of a curve. Straight lines connect the points.
struct EaseTimeValueInfo {
    float _time;   // fraction of the duration
    float _value;  // 0 is the start value of the animation, 1 its end value
};
constexpr EaseTimeValueInfo kLinear[] = {{0, 0}, {1, 1}};
constexpr EaseTimeValueInfo kBack[] = {{0, 0}, {0.65f, 1.1f}, {1, 1}};
constexpr EaseTimeValueInfo kBounce[] = {{0, 0}, {0.4f, 1}, {0.55f, 0.7f}, {0.7f, 1}, {0.8f, 0.9f}, {1, 1}};
// Indexed by QivEaseType.
constexpr std::array<std::span<const EaseTimeValueInfo>, 3> kCurves{kLinear, kBack, kBounce};

struct RunningTweens {
    std::unordered_map<const SceneObject*, std::vector<CoroutineHandle>> _ItweenCoroutine;  // by their target

    void RemoveFinished() {
        for (auto& [target, coroutines] : _ItweenCoroutine)
            std::erase_if(coroutines, [](const CoroutineHandle& handle) { return !handle.IsRunning(); });
        std::erase_if(_ItweenCoroutine, [](const auto& entry) { return entry.second.empty(); });
    }
    void Add(const SceneObject* target, const CoroutineHandle& animation) {
        _ItweenCoroutine[target].push_back(animation);
    }
    void Clear() { _ItweenCoroutine.clear(); }
};

// Returns the curve's value on the straight line between two of its points.
float ValueBetween(const EaseTimeValueInfo& previous, const EaseTimeValueInfo& next, float timeFraction) {
    const float lineFraction = (timeFraction - previous._time) / (next._time - previous._time);
    return std::lerp(previous._value, next._value, lineFraction);
}

}  // namespace

// Clears the list of animations. They have ended, because the client object on which they ran was replaced.
void QivItween::Initalize() { GlobalObjects::Get<RunningTweens>().Clear(); }

// Returns how far an animation has come after this fraction of its duration: 0 is its start value, 1 its end
// value.
float QivItween::EasedProgress(QivEaseType type, float timeFraction) {
    const auto curve = kCurves.at(static_cast<std::size_t>(type));
    if (timeFraction <= 0) return 0;
    std::size_t next = 1;
    while (next < curve.size() && timeFraction > curve[next]._time) ++next;
    if (next == curve.size()) return 1;
    return ValueBetween(curve[next - 1], curve[next], timeFraction);
}

// Animates a value from `from` to `to` within `duration` seconds: passes the current value to `apply` in each
// frame. Ends early if the target is deleted.
Coroutine QivItween::Run(Target target, glm::vec3 from, glm::vec3 to, float duration, QivEaseType easing,
                         Setter apply) {
    const double startTime = World::current->clock.realTime;
    while (target) {
        const auto elapsed = static_cast<float>(World::current->clock.realTime - startTime);
        if (elapsed >= duration) {
            apply(to);
            co_return;
        }
        apply(from + (to - from) * EasedProgress(easing, elapsed / duration));
        co_await NextFrame();
    }
}

// Starts an animation on the client object, and remembers it for Stop.
CoroutineHandle QivItween::Start(const Target& target, glm::vec3 from, glm::vec3 to, float duration,
                                 QivEaseType easing, Setter apply) {
    const auto client = Define::QivClient();
    if (!client || !client->Owner().IsActive()) return {};
    auto& runningTweens = GlobalObjects::Get<RunningTweens>();
    runningTweens.RemoveFinished();
    const auto animation = client->RunCoroutine(Run(target, from, to, duration, easing, std::move(apply)));
    runningTweens.Add(target.Get(), animation);
    return animation;
}

CoroutineHandle QivItween::ITweenScaleTo(Target target, glm::vec3 scale, float duration, QivEaseType easing) {
    return Start(target, target->LocalPose().scale, scale, duration, easing,
                 [target](const glm::vec3& value) { target->SetLocalScale(value); });
}

CoroutineHandle QivItween::ITweenMoveTo(Target target, glm::vec3 position, float duration,
                                        QivEaseType easing) {
    return Start(target, target->WorldPose().position, position, duration, easing,
                 [target](const glm::vec3& value) { target->SetPosition(value); });
}

CoroutineHandle QivItween::ITweenPositionTo(Target target, glm::vec3 position, float duration,
                                            QivEaseType easing) {
    return Start(target, target->LocalPose().position, position, duration, easing,
                 [target](const glm::vec3& value) { target->SetLocalPosition(value); });
}

CoroutineHandle QivItween::ITweenMoveTo_AnchoredPos(Ref<Widget> target, glm::vec2 position, float duration,
                                                    QivEaseType easing) {
    const Target object = &target->Owner();
    return ITweenPositionTo(object, {position, object->LocalPose().position.z}, duration, easing);
}

void QivItween::Stop(const Target& target) {
    auto& coroutinesByTarget = GlobalObjects::Get<RunningTweens>()._ItweenCoroutine;
    const auto found = coroutinesByTarget.find(target.Get());
    if (found == coroutinesByTarget.end()) return;
    for (CoroutineHandle& coroutine : found->second) coroutine.Stop();
    coroutinesByTarget.erase(found);
}
