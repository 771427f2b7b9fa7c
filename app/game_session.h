// The game with its window, from the first scene on. Only one session can exist at a time.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <stdexcept>
#include <string>

#include "app/folder_lock.h"
#include "app/push_message_settings.h"
#include "client/core/layers.h"
#include "client/login/service_manager.h"
#include "engine/application/application.h"
#include "engine/application/program.h"
#include "engine/assets/scene_load.h"
#include "engine/assets/settings.h"
#include "engine/core/global_objects.h"

// Tells the game where its content, its player's files and its servers are. Call this before the world is
// created.
inline void ConfigureGame(const std::filesystem::path& packedContent, const std::filesystem::path& profile,
                          const std::string& serverUrl) {
    std::filesystem::create_directories(profile);
    const FolderLock lock(profile);
    engine::Settings::Instance().Load(profile / "settings.json");
    engine::Application& application = engine::Application::Instance();
    application.programFolder = packedContent;
    application.dataFolder = profile;
    // Creates the device's id while the folder is locked, so that a second window that opens at the same time
    // gets the same id. A guest's account belongs to that id.
    application.DeviceId();
    ServiceManager::ConfigHost() = serverUrl.ends_with('/') ? serverUrl : serverUrl + '/';
}

// Loads the first scene, which begins with the world's next frame.
inline void LoadFirstScene(engine::World& world) {
    PlatformDependency::Elements::Set(std::make_shared<PushMessageSettings>());
    SetLayerNames(world.layers);
    if (!engine::LoadScene("firstScene")) throw std::runtime_error("the first scene is missing");
}

// The screen of a phone, in pixels.
struct PhoneScreen {
    glm::ivec2 size{1280, 720};
    glm::vec2 hidden{0, 0};  // x: by a notch at the left; y: by the phone's own bar at the bottom
};

class GameSession {
public:
    GameSession(const std::filesystem::path& packedContent, const std::filesystem::path& profile,
                const std::string& serverUrl, engine::Window::Kind kind,
                std::function<void(const std::string& line)> log = nullptr,  // null: log to standard error
                const PhoneScreen& phoneScreen = {}) {
        ConfigureGame(packedContent, profile, serverUrl);
        engine::Application::Instance().safeInsetBottomLeft = phoneScreen.hidden;
        program_.emplace(engine::Program::Options{
            .title = "Qiv", .size = phoneScreen.size, .kind = kind, .log = std::move(log)});
        LoadFirstScene(program_->world);
    }
    ~GameSession() {
        program_.reset();
        engine::GlobalObjects::ResetAll();
    }
    engine::Program& Program() { return *program_; }

private:
    std::optional<engine::Program> program_;
};
