// The game with its window, from the first scene on. There is one at a time.
#pragma once

#include <filesystem>
#include <optional>
#include <stdexcept>
#include <string>

#include "app/news_choice.h"
#include "client/core/layers.h"
#include "client/login/service_manager.h"
#include "engine/application/application.h"
#include "engine/application/program.h"
#include "engine/assets/bundle.h"
#include "engine/assets/scene_load.h"
#include "engine/assets/settings.h"
#include "engine/assets/template.h"
#include "engine/core/process_state.h"
#include "engine/ui/atlas.h"
#include "engine/ui/shared_font.h"

class Playing {
public:
    Playing(const std::filesystem::path& packed, const std::filesystem::path& profile,
            const std::string& servers, engine::Window::Kind kind) {
        std::filesystem::create_directories(profile);
        engine::Settings::Now().Load(profile / "settings.json");
        engine::Application::Now().programFolder = packed;
        engine::Application::Now().dataFolder = profile;
        engine::Application::Now().DeviceId();  // a second window may open soon, and is the same player's
        ServiceManager::ConfigHost() = servers;
        program_.emplace(engine::Program::Options{.title = "Qiv", .kind = kind});
        PlatformDependency::Elements::Set(std::make_shared<NewsChoice>());
        NameLayers(program_->world.layers);
        const engine::Bundle& own = engine::Bundle::BuiltIn();
        if (const auto pictures = own.Find<engine::Template>("atlas_ver2"))
            engine::Atlas::usual = pictures->root->Get<engine::Atlas>();
        if (const auto letters = own.Find<engine::Template>("dynamicfonttype2"))
            engine::SharedFont::usual = letters->root->Get<engine::SharedFont>();
        if (!engine::EnterScene("firstScene")) throw std::runtime_error("the first scene is missing");
    }
    ~Playing() {
        program_.reset();
        engine::ProcessState::ResetAll();
    }
    engine::Program& Now() { return *program_; }

private:
    std::optional<engine::Program> program_;
};
