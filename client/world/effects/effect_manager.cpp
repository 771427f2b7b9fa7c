#include "client/world/effects/effect_manager.h"

#include "engine/core/process_state.h"

namespace {

struct EffectData {
    std::string json;
};

}  // namespace

struct EffectManager::Pools {};

EffectManager::EffectManager() : pools_(std::make_unique<Pools>()) {}
EffectManager::~EffectManager() = default;

void EffectManager::OnExitWorld() { ReleasePool(); }
void EffectManager::ReleasePool() { *pools_ = {}; }

void EffectManager::SetEffectData(const std::string& json) {
    engine::ProcessState::Of<EffectData>().json = json;
}

// None has been made: the pools are empty until matches fill them.
int EffectManager::Spawn(eEventName, const glm::vec3&, const glm::quat&, float, const glm::vec3&) {
    return -1;
}
int EffectManager::Spawn(eEventName, const engine::Ref<engine::SceneObject>&, float, const glm::vec3&) {
    return -1;
}
void EffectManager::Despawn(int, bool) {}
