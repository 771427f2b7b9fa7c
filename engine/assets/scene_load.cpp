#include "engine/assets/scene_load.h"

#include "engine/assets/bundle.h"
#include "engine/core/global_objects.h"
#include "engine/core/main_thread.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

struct LatestLoad {
    int number = 0;
};

}  // namespace

bool LoadScene(const std::string& name) {
    const auto load = SceneLoad::Begin(name);
    if (load) load->Activate();
    return load != nullptr;
}

// Finds a scene that Activate() will open. Each load has a number, so that an older one does nothing after a
// newer one has begun. Returns null if there is no such scene.
std::shared_ptr<SceneLoad> SceneLoad::Begin(const std::string& name) {
    auto scene = FindAsset<Scene>(name);
    if (!scene) scene = Bundle::BuiltIn().Find<Scene>(name);
    if (!scene) {
        World::current->Log(nullptr, "no such scene: " + name);
        return nullptr;
    }
    const int number = ++GlobalObjects::GetPersistent<LatestLoad>().number;
    return std::shared_ptr<SceneLoad>(new SceneLoad(std::move(scene), number));
}

bool SceneLoad::IsLatest() const { return number_ == GlobalObjects::GetPersistent<LatestLoad>().number; }

void SceneLoad::Activate() {
    if (isActivated_ || !IsLatest()) return;
    isActivated_ = true;
    World::current->SetNextScene(scene_->root);
    MainThread::Wake();
}

bool SceneLoad::IsFinished() const {
    if (!IsLatest()) return true;
    return isActivated_ && !World::current->IsNextScene(*scene_->root);
}

float SceneLoad::Progress() const { return isActivated_ && IsFinished() ? 1.0f : 0.9f; }

}  // namespace engine
