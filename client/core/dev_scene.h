// A scene for developers that opens a single lobby page, and small components that layouts can use. No layout
// uses them yet. The lobby itself is `lobby/lobby_scene.h`.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "client/core/ui/contents_info.h"
#include "client/core/ui/load_contents.h"
#include "client/core/ui/ui_contents_loader.h"
#include "client/data/text_ids.h"
#include "engine/render/renderer.h"
#include "engine/ui/label.h"
#include "engine/ui/slider.h"

class DevScene : public engine::Component {
public:
    static constexpr const char* popup = "popup";
    static constexpr const char* addon = "addon";

    static engine::Ref<DevScene> instance();  // null outside this scene

    eLoadContents startContentsKey = eLoadContents::lobbymain;  // the page that opens first
    engine::Ref<UiContentsLoader> uiContentsLoader;
    HAS_FIELDS(DevScene)

    void LoadContents(eLoadContents contents, const std::string& argm = "") { OpenPage(contents, argm); }
    void LoadContents_addon(eLoadContents contents) { LoadContents(contents, addon); }
    void LoadContents_popup(eLoadContents contents) { LoadContents(contents, popup); }
    void CloseContentsByContentsKey(const std::string& key) {
        uiContentsLoader->CloseContentsByContentsKey(key);
    }

private:
    void OnCreated() override;
    void OnStart() override { LoadContents(startContentsKey); }
    const ContentsInfo* FindPage(eLoadContents pageId) const;
    void OpenPage(eLoadContents pageId, const std::string& kindAndArguments);

    ContentsInfo contentsInfoList[1] = {{.openEvent = eLoadContents::lobbymain,
                                         .contentsKey = "devmain",
                                         .background = "",
                                         .btnName = "",
                                         .stringID = text_id::kLobby}};
};

class DevMain : public UiContents {
public:
    HAS_FIELDS(DevMain)
};

// Functions that a web page calls by name if the game runs inside it.
class ExternManager : public engine::Component {
public:
    HAS_FIELDS(ExternManager)

    bool isLobby = true;
    bool isLowVersion = false, isIE = false, is32Bit = false, getAgentDone = false;
    std::string ExAgent;  // the browser's user agent

    void HideChatt();
    void DisconnectAll();
    void UserAgentGet(const std::string& agent);
    void OpenGameMenu();

    // The web page calls these functions too, but the game has nothing to do for them.
    void SendChatting(const std::string& /*text*/) {}
    void SetisLobby(bool /*isLobby*/) {}
    void GetCanvasFocus() {}
    void CheckFullScreenInputFieldFocus() {}

private:
    void OnCreated() override;
};

// Shows the frame rate in a corner of the screen.
class FPS_OnGUI : public engine::Component {
public:
    HAS_FIELDS(FPS_OnGUI)

private:
    void OnStart() override;
    void OnFrame() override;

    engine::Ref<engine::Label> _label;
    double deltaTime = 0;  // smoothed duration of a frame, in seconds
};

// Sliders that change how fast the player reloads and runs, to try out values.
class TestValue : public engine::Component {
public:
    float _min = 1, _max = 2;  // speed factors at both ends of the slider
    engine::Ref<engine::Label> _value;
    engine::Ref<engine::Slider> _slider;
    int _up = 0, _down = 0;
    HAS_FIELDS(TestValue)

    void OnChangeValue_ReloadSpeed(float sliderPosition);
    void OnChangeValue_MovingSpeed(float sliderPosition);

private:
    float ShowSpeedFactor(float sliderPosition);
};

// Lists the backgrounds of a scene. Its functions do nothing yet.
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

// Components that content tools add to objects. The game ignores them.
class FileNameChange : public engine::Component {
public:
    std::string rootPath, removeName, extension;
    HAS_FIELDS(FileNameChange)
};
class ResourcesSwitch : public engine::Component {};
class StringToByteArray : public engine::Component {};

// Keeps its object when the scene changes. If `_parent` is set, the object can't be hidden: any attempt moves
// the object below `_parent` and shows it again.
class DontDestory : public engine::Component {
public:
    engine::Ref<engine::SceneObject> _parent;
    HAS_FIELDS(DontDestory)

private:
    void OnStart() override;
    void OnDeactivated() override;
};
