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
