// The game with its window, from the first scene on. There is one at a time.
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
#include "engine/core/process_state.h"

// Before its world is made: where its files, its player's and its servers are.
inline void FindGame(const std::filesystem::path& packed, const std::filesystem::path& profile,
                     const std::string& servers) {
    std::filesystem::create_directories(profile);
    const FolderLock turn(profile);
    engine::Settings::Instance().Load(profile / "settings.json");
    engine::Application::Instance().programFolder = packed;
    engine::Application::Instance().dataFolder = profile;
    engine::Application::Instance()
        .DeviceId();  // a second window may open right now, and is the same player's
    ServiceManager::ConfigHost() = servers.ends_with('/') ? servers : servers + '/';  // few type the last one
}

// Its first scene begins with the world's next frame.
inline void BeginGame(engine::World& world) {
    PlatformDependency::Elements::Set(std::make_shared<PushMessageSettings>());
    SetLayerNames(world.layers);
    if (!engine::LoadScene("firstScene")) throw std::runtime_error("the first scene is missing");
}

struct PhoneShape {
    glm::ivec2 size{1280, 720};  // in pixels
    glm::vec2 hidden{0, 0};      // of them: by a notch at the left, and by the phone's own bar at the foot
};

class GameSession {
public:
    GameSession(const std::filesystem::path& packed, const std::filesystem::path& profile,
                const std::string& servers, engine::Window::Kind kind,
                std::function<void(const std::string& line)> log = nullptr,  // none: to the error output
                const PhoneShape& shape = {}) {
        FindGame(packed, profile, servers);
        engine::Application::Instance().safeInsetLow = shape.hidden;
        program_.emplace(engine::Program::Options{
            .title = "Qiv", .size = shape.size, .kind = kind, .log = std::move(log)});
        BeginGame(program_->world);
    }
    ~GameSession() {
        program_.reset();
        engine::ProcessState::ResetAll();
    }
    engine::Program& Now() { return *program_; }

private:
    std::optional<engine::Program> program_;
};
