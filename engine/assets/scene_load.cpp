#include "engine/assets/scene_load.h"

#include "engine/assets/bundle.h"
#include "engine/core/main_thread.h"
#include "engine/core/process_state.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

struct Latest {
    int number = 0;
};

}  // namespace

bool LoadScene(const std::string& name) {
    const auto load = SceneLoad::Begin(name);
    if (load) load->Activate();
    return load != nullptr;
}

std::shared_ptr<SceneLoad> SceneLoad::Begin(const std::string& name) {
    auto scene = FindAsset<Scene>(name);
    if (!scene) scene = Bundle::BuiltIn().Find<Scene>(name);
    if (!scene) {
        World::current->Log(nullptr, "no such scene: " + name);
        return nullptr;
    }
    return std::shared_ptr<SceneLoad>(
        new SceneLoad(std::move(scene), ++ProcessState::Persistent<Latest>().number));
}

void SceneLoad::Activate() {
    if (activated_ || number_ != ProcessState::Persistent<Latest>().number) return;
    activated_ = true;
    World::current->SetNextScene(scene_->root);
    MainThread::Wake();
}

bool SceneLoad::IsFinished() const {
    return number_ != ProcessState::Persistent<Latest>().number ||
           (activated_ && !World::current->IsNextScene(*scene_->root));
}

float SceneLoad::Progress() const { return activated_ && IsFinished() ? 1.0f : 0.9f; }

}  // namespace engine
