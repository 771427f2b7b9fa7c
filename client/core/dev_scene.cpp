#include "client/core/dev_scene.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/contents_info.h"
#include "client/core/ui/load_contents.h"
#include "client/hud/nhud_game_menu.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_talk.h"
#include "client/login/options/game_option.h"
#include "client/net/manager.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(DevScene, void, startContentsKey, uiContentsLoader)
FIELDS(DevMain, UiContents)
FIELDS(ExternManager, void)
FIELDS(FPS_OnGUI, void)
FIELDS(TestValue, void, _min, _max, _value, _slider, _up, _down)
FIELDS(BackGroundManager::BGInfo, void, type, BGTexture, Tweener)
FIELDS(BackGroundManager, void, BGList)
FIELDS(FileNameChange, void, rootPath, removeName, extension)
FIELDS(DontDestory, void, _parent)
METHODS(DevScene, LoadContents_addon, LoadContents_popup, CloseContentsByContentsKey)
METHODS(ExternManager, HideChatt, DisconnectAll, UserAgentGet, OpenGameMenu, SendChatting, SetisLobby,
        GetCanvasFocus, CheckFullScreenInputFieldFocus)
METHODS(BackGroundManager, OnLoadDone, SetBG, Done)
METHODS(TestValue, OnChangeValue_ReloadSpeed, OnChangeValue_MovingSpeed)
REGISTER_COMPONENT(DevScene)
REGISTER_COMPONENT(DevMain)
REGISTER_COMPONENT(ExternManager)
REGISTER_COMPONENT(FPS_OnGUI)
REGISTER_COMPONENT(TestValue)
REGISTER_COMPONENT(BackGroundManager)
REGISTER_COMPONENT(FileNameChange)
REGISTER_COMPONENT(ResourcesSwitch)
REGISTER_COMPONENT(StringToByteArray)
REGISTER_COMPONENT(DontDestory)

// ---- the scene ----

namespace {

struct CurrentDevScene {
    Ref<DevScene> scene;
};

}  // namespace

Ref<DevScene> DevScene::instance() { return GlobalObjects::Get<CurrentDevScene>().scene; }

void DevScene::OnCreated() { GlobalObjects::Get<CurrentDevScene>().scene = this; }

// Returns the entry of a page in this scene's list of pages. Null if the scene doesn't have the page.
const ContentsInfo* DevScene::FindPage(eLoadContents pageId) const {
    const auto* page = std::ranges::find(contentsInfoList, pageId, &ContentsInfo::openEvent);
    return page == std::end(contentsInfoList) ? nullptr : page;
}

// Opens a page, and also its add-on, a second page on top of it, if it has one.
// `kindAndArguments` is a list separated by commas. It begins with "popup" or "addon" if the page opens as a
// popup or an add-on. The rest are arguments for the page.
void DevScene::OpenPage(eLoadContents pageId, const std::string& kindAndArguments) {
    const ContentsInfo* page = FindPage(pageId);
    if (!page) return;
    ContentsInfo request = *page;
    request.argm = kindAndArguments;
    const auto openAddOn = [this, addOn = page->addOn] {
        if (addOn != eLoadContents::none) LoadContents_addon(addOn);
    };
    uiContentsLoader->Load(std::move(request), {this, openAddOn});
}

// ---- the web page ----

void ExternManager::OnCreated() {
    Owner().name = "ExternManager";
    KeepAcrossScenes(&Owner());
}

void ExternManager::HideChatt() {
    const auto chat = isLobby ? nullptr : NHUDManager::Find<NHUDMobileChatting>();
    if (chat) chat->HideChatting();
}

void ExternManager::DisconnectAll() { QivSignalR::Manager::CloseAll(); }

// Finds out from the browser's user agent which browser it is.
void ExternManager::UserAgentGet(const std::string& agent) {
    const auto contains = [&](const char* word) { return agent.find(word) != std::string::npos; };
    ExAgent = agent;
    isIE = contains("Trident/");
    isLowVersion = !contains("Chrome/5") && !contains("Chrome/6");
    is32Bit = !contains("Win64") && !contains("WOW64");
    getAgentDone = true;
}

// Opens the menu of a match, unless the player is writing in the chat.
void ExternManager::OpenGameMenu() {
    const auto client = Define::QivClient();
    const auto* hud = client && !isLobby ? client->GetGameHUD() : nullptr;
    if (!hud) return;
    const auto chat = hud->GetHUD<NHUDMobileChatting>();
    const auto menu = hud->GetHUD<NHUDGameMenu>();
    const bool isChatOpen = chat && chat->isChattingShow;
    if (menu && !isChatOpen) menu->Show();
}

// ---- frame rate and test sliders ----

// Creates a label for the frame rate in the upper left corner.
void FPS_OnGUI::OnStart() {
    _label = Create("frames a second", World::current->Find("UI Root"))->Add<Label>();
    _label->fontSize = 20;
    _label->colour = {1, 0, 0, 1};
    _label->depth = 1000;
    _label->pivot = {0, 1};
    _label->left = {0};
    _label->top = {1};
}

void FPS_OnGUI::OnFrame() {
    constexpr double kSmoothing = 0.1;  // weight of the latest frame
    deltaTime += (World::current->clock.deltaTime - deltaTime) * kSmoothing;
    if (_label && deltaTime > 0) _label->text = Format("{0:F1}", 1 / deltaTime);
}

// Shows the slider's position, from 0 to 1, as a percentage. Returns the speed factor that it stands for.
float TestValue::ShowSpeedFactor(float sliderPosition) {
    if (_value) _value->text = Format("{0:F0} %", sliderPosition * 100);
    return _min + (_max - _min) * sliderPosition;
}

void TestValue::OnChangeValue_ReloadSpeed(float sliderPosition) {
    GameOption::Current().ReloadRate = ShowSpeedFactor(sliderPosition);
}
void TestValue::OnChangeValue_MovingSpeed(float sliderPosition) {
    GameOption::Current().MoveingRate = ShowSpeedFactor(sliderPosition);
}

// ---- a persistent object ----

void DontDestory::OnStart() { KeepAcrossScenes(&Owner()); }

void DontDestory::OnDeactivated() {
    if (!_parent) return;
    Owner().SetParent(_parent);
    Owner().SetActive(true);
}
