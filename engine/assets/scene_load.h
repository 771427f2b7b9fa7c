// Changes the scene by name.
//
//     LoadScene("patchScene");                       // the next frame begins with the new scene
//
//     load_ = SceneLoad::Begin("lobbyscene_new");    // loads the scene, but doesn't show it yet
//     co_await Until(this, &Lobby::IsReady);
//     load_->Activate();                             // the next frame begins with the new scene
#pragma once

#include <memory>
#include <string>

#include "engine/assets/scene.h"

namespace engine {

// Finds the scene in the open bundles or the built-in one. If there is none, an error is logged, the current
// scene stays open, and the function returns false. A later request replaces an earlier one that isn't active
// yet.
bool LoadScene(const std::string& name);

class SceneLoad {
public:
    // Returns null and logs an error if there is no such scene.
    static std::shared_ptr<SceneLoad> Begin(const std::string& name);

    void Activate();          // the next frame begins with the new scene
    float Progress() const;   // 0.9: Activate() can be called; 1: the scene has changed
    bool IsFinished() const;  // the scene has changed, or a newer request has replaced this one

private:
    SceneLoad(std::shared_ptr<Scene> scene, int number) : scene_(std::move(scene)), number_(number) {}
    bool IsLatest() const;

    std::shared_ptr<Scene> scene_;
    int number_;  // grows with each load
    bool isActivated_ = false;
};

}  // namespace engine
