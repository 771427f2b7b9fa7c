#include "client/core/ui/qiv_itween.h"

#include <array>
#include <span>
#include <unordered_map>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "engine/core/process_state.h"
#include "engine/scene/world.h"

using namespace engine;

namespace {

struct EaseTimeValueInfo {
    float _time, _value;
};
constexpr EaseTimeValueInfo kLinear[] = {{0, 0}, {1, 1}};
constexpr EaseTimeValueInfo kBack[] = {{0, 0}, {0.65f, 1.1f}, {1, 1}};
constexpr EaseTimeValueInfo kBounce[] = {{0, 0}, {0.4f, 1}, {0.55f, 0.7f}, {0.7f, 1}, {0.8f, 0.9f}, {1, 1}};
constexpr std::array<std::span<const EaseTimeValueInfo>, 3> kCurves{kLinear, kBack, kBounce};

struct Running {
    std::unordered_map<const SceneObject*, std::vector<CoroutineHandle>> _ItweenCoroutine;

    void DropEnded() {
        for (auto& [object, all] : _ItweenCoroutine)
            std::erase_if(all, [](const CoroutineHandle& one) { return !one.IsRunning(); });
        std::erase_if(_ItweenCoroutine, [](const auto& entry) { return entry.second.empty(); });
    }
};

}  // namespace

void QivItween::Initalize() { ProcessState::Of<Running>()._ItweenCoroutine.clear(); }

float QivItween::EasedProgress(QivEaseType type, float part) {
    const auto curve = kCurves.at(static_cast<std::size_t>(type));
    for (std::size_t key = 1; key < curve.size(); ++key) {
        const auto &from = curve[key - 1], &to = curve[key];
        if (part <= to._time)
            return std::lerp(from._value, to._value,
                             std::max((part - from._time) / (to._time - from._time), 0.0f));
    }
    return 1;
}

Coroutine QivItween::Run(Target target, glm::vec3 from, glm::vec3 to, float waitTime, QivEaseType EaseType,
                         Setter place) {
    const double start = World::current->clock.realTime;
    while (target) {
        const auto elapsed = static_cast<float>(World::current->clock.realTime - start);
        if (elapsed >= waitTime) {
            place(to);
            co_return;
        }
        place(from + (to - from) * EasedProgress(EaseType, elapsed / waitTime));
        co_await NextFrame();
    }
}

CoroutineHandle QivItween::Start(const Target& target, glm::vec3 from, glm::vec3 to, float waitTime,
                                 QivEaseType EaseType, Setter place) {
    const auto host = Define::QivClient();
    if (!host || !host->Owner().IsActive()) return {};
    Running& running = ProcessState::Of<Running>();
    running.DropEnded();
    const auto handle = host->RunCoroutine(Run(target, from, to, waitTime, EaseType, std::move(place)));
    running._ItweenCoroutine[target.Get()].push_back(handle);
    return handle;
}

CoroutineHandle QivItween::ITweenScaleTo(Target targetObj, glm::vec3 scale, float waitTime,
                                         QivEaseType EaseType) {
    return Start(targetObj, targetObj->Local().scale, scale, waitTime, EaseType,
                 [targetObj](const glm::vec3& value) { targetObj->SetLocalScale(value); });
}

CoroutineHandle QivItween::ITweenMoveTo(Target targetObj, glm::vec3 pos, float waitTime,
                                        QivEaseType EaseType) {
    return Start(targetObj, targetObj->Global().position, pos, waitTime, EaseType,
                 [targetObj](const glm::vec3& value) { targetObj->SetPosition(value); });
}

CoroutineHandle QivItween::ITweenPositionTo(Target targetObj, glm::vec3 pos, float waitTime,
                                            QivEaseType EaseType) {
    return Start(targetObj, targetObj->Local().position, pos, waitTime, EaseType,
                 [targetObj](const glm::vec3& value) { targetObj->SetLocalPosition(value); });
}

CoroutineHandle QivItween::ITweenMoveTo_AnchoredPos(Ref<Widget> targetObj, glm::vec2 pos, float waitTime,
                                                    QivEaseType EaseType) {
    const Target object = &targetObj->Owner();
    return ITweenPositionTo(object, {pos, object->Local().position.z}, waitTime, EaseType);
}

void QivItween::Stop(const Target& targetObj) {
    auto& all = ProcessState::Of<Running>()._ItweenCoroutine;
    const auto found = all.find(targetObj.Get());
    if (found == all.end()) return;
    for (CoroutineHandle& one : found->second) one.Stop();
    all.erase(found);
}
