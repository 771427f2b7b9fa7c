// Waits for content that names one of these classes; the lobby is `lobby/lobby_scene.h`.
//
// A scene for developers that opens one page, and small components that content may carry.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "client/core/ui/contents_info.h"
#include "client/core/ui/load_contents.h"
#include "client/core/ui/ui_contents_loader.h"
#include "engine/render/renderer.h"
#include "engine/ui/label.h"
#include "engine/ui/slider.h"

class DevScene : public engine::Component {
public:
    static constexpr const char* popup = "popup";
    static constexpr const char* addon = "addon";

    static engine::Ref<DevScene> instance();  // none without one

    eLoadContents startContentsKey = eLoadContents::lobbymain;
    engine::Ref<UiContentsLoader> uiContentsLoader;
    HAS_FIELDS(DevScene)

    void LoadContents(eLoadContents contents, const std::string& argm = "");
    void LoadContents_addon(eLoadContents contents) { LoadContents(contents, addon); }
    void LoadContents_popup(eLoadContents contents) { LoadContents(contents, popup); }
    void CloseContentsByContentsKey(const std::string& key) {
        uiContentsLoader->CloseContentsByContentsKey(key);
    }

private:
    void OnCreated() override;
    void OnStart() override { LoadContents(startContentsKey); }

    ContentsInfo contentsInfoList[1] = {{.openEvent = eLoadContents::lobbymain,
                                         .contentsKey = "devmain",
                                         .background = "",
                                         .btnName = "",
                                         .stringID = 100439}};
};

class DevMain : public UiContents {
public:
    HAS_FIELDS(DevMain)
};

// What a web page that holds the game may call by name.
class ExternManager : public engine::Component {
public:
    HAS_FIELDS(ExternManager)

    bool isLobby = true;
    bool isLowVersion = false, isIE = false, is32Bit = false, getAgentDone = false;
    std::string ExAgent;  // what the browser calls itself

    void HideChatt();
    void DisconnectAll();
    void UserAgentGet(const std::string& agent);
    void OpenGameMenu();

    // The page calls these, too; the game needs nothing of them.
    void SendChatting(const std::string& /*text*/) {}
    void SetisLobby(bool /*is*/) {}
    void GetCanvasFocus() {}
    void CheckFullScreenInputFieldFocus() {}

private:
    void OnCreated() override;
};

// Frames a second, in a corner.
class FPS_OnGUI : public engine::Component {
public:
    HAS_FIELDS(FPS_OnGUI)

private:
    void OnStart() override;
    void OnFrame() override;

    engine::Ref<engine::Label> _label;
    double deltaTime = 0;  // smoothed
};

// Sliders to try out how fast the player reloads and runs.
class TestValue : public engine::Component {
public:
    float _min = 1, _max = 2;
    engine::Ref<engine::Label> _value;
    engine::Ref<engine::Slider> _slider;
    int _up = 0, _down = 0;
    HAS_FIELDS(TestValue)

    void OnChangeValue_ReloadSpeed(float rate);
    void OnChangeValue_MovingSpeed(float rate);

private:
    float Show(float rate);
};

// Backgrounds that a scene lists. Nothing shows them yet.
class BackGroundManager : public engine::Component {
public:
    enum BGType : int { None, MainLobby, GameRoom, Inventory };
    struct BGInfo {
        BGType type = None;
        engine::Ref<engine::SpriteRenderer> BGTexture;
        engine::Ref<engine::Tween> Tweener;
        HAS_FIELDS(BGInfo)
    };

    std::vector<BGInfo> BGList;
    HAS_FIELDS(BackGroundManager)

    void OnLoadDone(const std::string& /*name*/) {}
    void SetBG(BGType /*type*/) {}
    void Done(BGType /*type*/) {}
    std::shared_ptr<engine::Texture> GetSprite(const std::string& /*name*/) const { return nullptr; }
    std::shared_ptr<engine::Texture> GetBG(BGType /*type*/) const { return nullptr; }
};

// What tools have left on objects of the content.
class FileNameChange : public engine::Component {
public:
    std::string rootPath, removeName, extension;
    HAS_FIELDS(FileNameChange)
};
class ResourcesSwitch : public engine::Component {};
class StringToByteArray : public engine::Component {};

// Its object outlives the scene and always comes back to its place.
class DontDestory : public engine::Component {
public:
    engine::Ref<engine::SceneObject> _parent;
    HAS_FIELDS(DontDestory)

private:
    void OnStart() override;
    void OnDeactivated() override;
};
