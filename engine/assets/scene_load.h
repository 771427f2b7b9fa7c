// Changes of scene by name.
//
//     LoadScene("patchScene");                                  // in place from the next frame on
//
//     load_ = SceneLoad::Begin("lobbyscene_new");                // held back ...
//     co_await Until(this, &Lobby::IsReady); load_->Activate();  // ... until this
#pragma once

#include <memory>
#include <string>

#include "engine/assets/scene.h"

namespace engine {

// From an open bundle or the built-in one; an unknown name is logged and changes nothing. The last request of
// a frame wins, and a load that is still held back is dropped.
bool LoadScene(const std::string& name);

class SceneLoad {
public:
    // None if there is no such scene; that is logged.
    static std::shared_ptr<SceneLoad> Begin(const std::string& name);

    void Activate();          // the next frame begins with the scene
    float Progress() const;   // stops at 0.9 until it is activated; 1 once it is in place
    bool IsFinished() const;  // in place, or dropped for a newer request

private:
    SceneLoad(std::shared_ptr<Scene> scene, int number) : scene_(std::move(scene)), number_(number) {}

    std::shared_ptr<Scene> scene_;
    int number_;
    bool activated_ = false;
};

}  // namespace engine
