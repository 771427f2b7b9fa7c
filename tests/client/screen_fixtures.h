// Fixtures for tests of screens. They load the layouts that ship, and touch their widgets as a player would.
//
//     LoadLayout("ui_lobby/mail_new");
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
    engine::TestApp stage;  // the world, without a window
    std::shared_ptr<engine::Bundle> sources = tools::MakeSourceBundle("content");  // the assets of the game
    engine::Ref<engine::SceneObject> root = engine::Create("UI Root");             // parent of all layouts
    std::vector<std::string> calledHandlers;                                       // see RecordingHandler()

    ScreenTest() { stage.world.layers[5] = "UI"; }

    // Creates the objects of a layout, like "ui_lobby/mail_new", and returns the outermost one.
    engine::Ref<engine::SceneObject> LoadLayout(const std::string& layout) {
        const auto object = Copy(tools::ReadSourceLayout("content", layout).get(), root);
        stage.RunFrames(1);
        return object;
    }
    // A callback that only records its name. TakeCalledHandlers() returns the names of those that were
    // called.
    engine::Handler<> RecordingHandler(const std::string& name) {
        return {this, [this, name] { calledHandlers.push_back(name); }};
    }
    // Finds an object by names with slashes between them, like "row1/trash". Each name can be any descendant
    // of the one before. Returns null if there is no such object.
    engine::Ref<engine::SceneObject> FindObject(const std::string& path) {
        engine::Ref<engine::SceneObject> object = root;
        for (std::size_t nameStart = 0, slash = 0; object && slash != path.npos; nameStart = slash + 1) {
            slash = path.find('/', nameStart);
            object = object->FindDescendant(path.substr(nameStart, slash - nameStart));
        }
        return object;
    }
    // Taps the middle of an object. Fails if the object is hidden, or if nothing there can be touched.
    void Tap(const std::string& path) {
        const auto object = FindObject(path);
        ASSERT_TRUE(object && object->IsActive()) << path;
        const auto area = stage.ui.TouchAreaAt(engine::TestApp::CentreInPixels(*object));
        ASSERT_TRUE(area) << path << " can't be touched";
        stage.Tap(area);
        stage.Advance(0.3);
    }
    std::vector<std::string> TakeCalledHandlers() { return std::exchange(calledHandlers, {}); }
};

// Also provides the layouts of popups, which are built into the program.
struct PopupTest : ScreenTest {
    PopupTest() {
        const auto packLayout = [](const std::string& name) {
            return engine::Bundle::AssetToPack{name, "template",
                                               tools::WriteSourceLayout("content", "ui_core/" + name)};
        };
        engine::Application::Instance().programFolder = testing::TempDir() + "popups";
        engine::WriteFile(engine::Application::Instance().programFolder / "builtin.bundle",
                          engine::Bundle::Write({packLayout("commonpopup"), packLayout("textviewpopup")}));
    }
    // Shows a popup whose buttons record the text with " yes" or " no".
    void ShowPopup(ePopupType type, const std::string& text) {
        PopupManager::ShowCommonPopup(type, "Notice", text, RecordingHandler(text + " yes"),
                                      RecordingHandler(text + " no"));
        stage.Advance(0.3);
    }
};
