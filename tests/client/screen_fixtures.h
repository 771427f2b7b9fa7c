// Screens as players use them: their own layouts, touched where they stand.
//
//     Add("ui_lobby/mail_new");
//     Tap("row1/trash");
#pragma once

#include "client/core/ui/popup_manager.h"
#include "engine/application/application.h"
#include "engine/assets/bundle.h"
#include "engine/core/files.h"
#include "tests/mock_hub_server.h"
#include "tests/test_app.h"
#include "tools/sources.h"

struct ScreenTest : testing::Test, engine::Object {
    engine::MockHubServer servers;
    engine::TestApp stage;
    std::shared_ptr<engine::Bundle> sources = tools::OpenSources("content");
    engine::Ref<engine::SceneObject> root = engine::Create("UI Root");
    std::vector<std::string> calledHandlers;

    ScreenTest() { stage.world.layers[5] = "UI"; }

    engine::Ref<engine::SceneObject> LoadLayout(const std::string& layout) {
        const auto shown = Copy(tools::ReadSourceLayout("content", layout).get(), root);
        stage.RunFrames(1);
        return shown;
    }
    engine::Handler<> RecordingHandler(const std::string& what) {
        return {this, [this, what] { calledHandlers.push_back(what); }};
    }
    engine::Ref<engine::SceneObject> FindObject(const std::string& path) {
        engine::Ref<engine::SceneObject> object = root;
        for (std::size_t from = 0, slash = 0; object && slash != path.npos; from = slash + 1) {
            slash = path.find('/', from);
            object = object->FindDescendant(path.substr(from, slash - from));
        }
        return object;
    }
    void Tap(const std::string& name) {
        const auto object = FindObject(name);
        ASSERT_TRUE(object && object->IsActive()) << name;
        const auto area = stage.ui.TouchAreaAt(engine::TestApp::CentreInPixels(*object));
        ASSERT_TRUE(area) << name << " can't be touched";
        stage.Tap(area);
        stage.Advance(0.3);
    }
    std::vector<std::string> TakeCalledHandlers() { return std::exchange(calledHandlers, {}); }
};

// With the popups that come with the program.
struct PopupTest : ScreenTest {
    PopupTest() {
        const auto stored = [](const std::string& name) {
            return engine::Bundle::PackedAsset{name, "template",
                                               tools::WriteSourceLayout("content", "ui_core/" + name)};
        };
        engine::Application::Instance().programFolder = testing::TempDir() + "popups";
        engine::WriteFile(engine::Application::Instance().programFolder / "builtin.bundle",
                          engine::Bundle::Write({stored("commonpopup"), stored("textviewpopup")}));
    }
    void ShowPopup(ePopupType type, const std::string& text) {
        PopupManager::ShowCommonPopup(type, "Notice", text, RecordingHandler(text + " yes"),
                                      RecordingHandler(text + " no"));
        stage.Advance(0.3);
    }
};
