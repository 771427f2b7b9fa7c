#include "client/world/effects/effect_manager.h"

#include "engine/core/process_state.h"

namespace {

struct EffectData {
    std::string json;
};

}  // namespace

void EffectManager::SetEffectData(const std::string& json) {
    engine::ProcessState::Of<EffectData>().json = json;
}
