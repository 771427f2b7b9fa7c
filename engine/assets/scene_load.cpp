#include "engine/assets/scene_load.h"

#include "engine/assets/bundle.h"
#include "engine/core/alarm.h"
#include "engine/core/process_state.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

struct Latest {
    int number = 0;
};

}  // namespace

bool EnterScene(const std::string& name) {
    const auto load = SceneLoad::Begin(name);
    if (load) load->Activate();
    return load != nullptr;
}

std::shared_ptr<SceneLoad> SceneLoad::Begin(const std::string& name) {
    auto scene = FindAsset<Scene>(name);
    if (!scene) scene = Bundle::BuiltIn().Find<Scene>(name);
    if (!scene) {
        World::now->Log(nullptr, "no such scene: " + name);
        return nullptr;
    }
    return std::shared_ptr<SceneLoad>(
        new SceneLoad(std::move(scene), ++ProcessState::Lasting<Latest>().number));
}

void SceneLoad::Activate() {
    if (activated_ || number_ != ProcessState::Lasting<Latest>().number) return;
    activated_ = true;
    World::now->Enter(scene_->root);
    Alarm::Ring();
}

bool SceneLoad::Over() const {
    return number_ != ProcessState::Lasting<Latest>().number ||
           (activated_ && !World::now->Enters(*scene_->root));
}

float SceneLoad::Progress() const { return activated_ && Over() ? 1.0f : 0.9f; }

}  // namespace engine
