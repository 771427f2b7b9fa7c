#include "client/lobby/lobby_scene.h"

#include <algorithm>

#include "client/core/account_state.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/scene_switcher.h"
#include "client/core/ui/contents_info.h"
#include "client/core/ui/dialog_popup.h"
#include "client/core/ui/load_contents.h"
#include "client/core/ui/message_manager.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/events/attendance.h"
#include "client/items/events/notification_manager.h"
#include "client/items/inventory/bag_preset.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/lobby_character_viewr.h"
#include "client/lobby/lobby_scene_btn.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/login/native_bridge.h"
#include "client/login/options/game_option.h"
#include "client/login/platform/platform_dependency.h"
#include "client/login/service_manager.h"
#include "client/net/game_hub.h"
#include "client/net/manager.h"
#include "client/net/protocol/lobby_protocol.h"
#include "client/social/buddy/buddy_interwork.h"
#include "client/social/chat/chatting_manager.h"
#include "client/social/clan/clan_interwork.h"
#include "engine/core/enum_names.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"
#include "engine/ui/text_input.h"
#include "engine/ui/ui.h"

using namespace engine;
using namespace QivServerCommon::LobbyProtocol;
using PlatformDependency::Elements;
using QivSignalR::eHubType;
using QivSignalR::Manager;

FIELDS(LobbyScene, void, uiCamera, _modelCamera, uiContentsLoader, notificationManager, channelNumLabel,
       gamePoint, cashPoint, title, startContentsKey, lobbyLights, lobbyBackground, lobbyTopBar,
       rightBottomMenu, backBtn, optionBtn, lobbyCharacterViewer, lobbycharacterViewerPivot, CharacterAccept,
       uiSelectedSprite, contentsBtns, sceneBackgroundLoader, userEventCloseTween, _loadingUiTween, bgm,
       qualityPanel)
METHODS(LobbyScene, OnClickUiBtn_Back, OnClickUiBtn_lobbymain, OnClickUiBtn_inven, OnClickUiBtn_store,
        OnClickUiBtn_store_GP, OnClickUiBtn_store_CP, OnClickUiBtn_friend, OnClickUiBtn_mission,
        OnClickUiBtn_clan, OnClickUiBtn_mail, OnClickUiBtn_option, OnClickUiBtn_attendanceEvent)
REGISTER_COMPONENT(LobbyScene)

namespace {

using enum eLoadContents;

// Some pages serve several purposes; who looks one up by its key gets the first.
struct Page {
    eLoadContents openEvent;
    const char *contentsKey, *background = "", *btnName = "";
    int stringID = -1;
};
constexpr Page kPages[] = {
    {lobbymain, "lobbymain_new", "bg_lobby", "lobbymain", text_id::kLobby},
    {quickjoin, "gameroom_new", "bg_lobby", "", 100417},
    {training, "gameroom_new", "bg_lobby", "", 100417},
    {roomlist, "roomlist_new", "bg_lobby", "", 601},
    {joinroom, "gameroom_new", "bg_lobby", "", 100417},
    {makeroom, "gameroom_new", "bg_lobby", "", 100417},
    {store, "shop_new", "bg_inventory", "store", 640},
    {quickstore, "shop_new", "bg_inventory", "", 640},
    {inven, "inventory_new", "bg_inventory", "inven", 100403},
    {Friend, "friend", "", "friend", 100451},
    {mission, "mission", "", "mission", 100452},
    {clan, "clan", "", "clan", text_id::kClan},
    {mail, "mail_new", "", "mail", 100453},
    {bagpreset, "bagpreset_new"},
    {chatting, "chattingpopup_new"},
    {profile, "profile_new"},
    {invenNItemPopup, "invennitempopup_new"},
    {invenPItemPopup, "invenpitempopup_new"},
    {option, "optionpopup_new", "", "option"},
    {buygp, "buygppopup"},
    {firstLoginPopup, "startgiftpopup_new"},
    {popup, "popupui"},
    {changeNickNamePopup, "changeNickNamePopup"},
    {levelUpRewardPopup, "leveluppopup"},
    {roomMakePopup, "roommakepopup"},
    {roomEnterPopup, "roomenterpopup"},
    {roomLockPopup, "roompasswordpopup"},
    {attendanceEventPopup, "attendanceevent"},
    {attendanceProductInfoPopup, "attendanceproductpopup"},
    {packageShop, "eventpackage", "bg_inventory", "", 100930},
    {gachaResult, "gachaopenevent"},
    {itempiecepopup, "itempiecepopup_new"},
    {firstLoginrewardPopup, "startgiftpopup_new"},
    {preResisterRewardPopup, "preregistpopup"},
};
static_assert(EnumName<eLoadContents{std::size(kPages) + 1}>().empty(),
              "a page without a row would never open");

constexpr int kNotOpenYet = 107;

}  // namespace

struct LobbyScene::State {
    Ref<LobbyScene> instance;
    std::vector<ContentsInfo> pages;

    State() {
        for (const Page& page : kPages)
            pages.push_back({page.openEvent, page.contentsKey, page.background, page.btnName, page.stringID});
    }
    static State& Instance() { return ProcessState::Of<State>(); }
};

// What the player hasn't looked at yet.
struct LobbyScene::NewIndicators {
    bool isShowNewShopItems = false;              // he has
    std::vector<std::string> newEventIndicators;  // keys of buttons

    static NewIndicators& Instance() { return AccountState::Of<NewIndicators>(); }
};

Ref<LobbyScene> LobbyScene::instance() { return State::Instance().instance; }
bool& LobbyScene::isShowNewShopItems() { return NewIndicators::Instance().isShowNewShopItems; }

const ContentsInfo* LobbyScene::GetContentStaticInfo(eLoadContents key) {
    const auto& pages = State::Instance().pages;
    const auto found = std::ranges::find(pages, key, &ContentsInfo::openEvent);
    return found == pages.end() ? nullptr : &*found;
}

bool LobbyScene::HasPage(const std::string& contentsKey) {
    const auto* assets = QivData::GameData::getResourcesTable();
    return assets && assets->GetData(contentsKey);
}

// ---- life ----

void LobbyScene::ConnectSocialHubs() {
    if (!instance()) return;
    ChattingManager::Instance().ConnectChat_Lobby();
    Buddy_Interwork::ConnectBuddy();
    if (!DialogPopup::IsCloseContents(eLoadContents::clan)) Clan_Interwork::ConnectClanHub(-1);
}

void LobbyScene::OnCreated() {
    State::Instance().instance = this;
    NotificationManager::SetCurrent(notificationManager);
    ConnectSocialHubs();
    if (auto* loader = Define::QivDataLoader()) loader->StartLoadCoroutine(10);
    ItemManager::RequestInventoryNewItems({this, &LobbyScene::SetLobbyMainIndicator});
}

void LobbyScene::OnStart() {
    ItemManager::RequestExpiredItemRemoval({this, &BagPreset::SwitchToArmedBag});
    LoadContents(startContentsKey, "");
    SetContentsIconState();
    ApplyNewEventIndicator();
    if (bgm) bgm->Play();
    ShowChannel();
    ServiceManager::Instance().localizing.onLanguageChanged.Add({this, &LobbyScene::ShowChannel});
    if (auto* push = Elements::pushMessage()) push->SendPushReward();
    const auto client = Define::QivClient();
    const bool isFirstVisit = client && client->SceneSwitcher()->PrevSceneName() == "channelscene_new";
    if (const auto forum = World::current->Find<NaverPlug>(ObjectFilter::Active); forum && isFirstVisit)
        forum->OnClickGlinkButton();
    if (auto* purchases = Elements::iap(); purchases && purchases->hasConsumeList()) {
        SetUserEventClose(true);
        purchases->ConsumeProcess();
    }
    QivSignalR::GameHub::SetSyncLobby();
}

void LobbyScene::OnFrame() {
    ShowCurrencies();
    const auto* const me = GameRoom::me();
    ChattingManager::Instance().SyncChatRoom(GameRoom::currentRoomInfo().RN, me ? me->TI : 0);
    if (Ui::current && Ui::current->blocked) return;
    if (Controls::Instance().Pressed(keys::Escape)) OnExitCommand();
    HandleQualityKeys();
}

void LobbyScene::HandleQualityKeys() {
    if (TextInput::Current()) return;  // they are written there
    const Controls& controls = Controls::Instance();
    if (controls.Pressed(keys::F2) && qualityPanel) qualityPanel->SetActive(!qualityPanel->IsLocallyActive());
    if (!controls.Held(keys::LeftShift)) return;
    constexpr int kQualityLevels = 3;
    for (int key = 1; key <= 5; ++key)
        if (controls.Pressed('0' + key)) GameOption::SetQualityLevel(kQualityLevels - key);
}

void LobbyScene::ShowCurrencies() {
    const ItemManager& mine = ItemManager::Instance();
    const auto show = [&](eFixedItem counter, const Ref<Label>& label) {
        const int count = mine.GetFixedItemCountByIdx(static_cast<int>(counter));
        if (label) label->text = Format("{0:n0}", count);  // as his language writes it
    };
    show(eFixedItem::Point1, gamePoint);
    show(eFixedItem::Point2, cashPoint);
}

void LobbyScene::ShowChannel() {
    if (channelNumLabel)
        channelNumLabel->text =
            Format("{0}. {1}", UILabelEx::GetString(100502), MyInfo::Instance().channelNum);
}

void LobbyScene::OnExitCommand() {
    if (PopupManager::IsActiveIssueToken()) return;
    const auto* main = uiContentsLoader->GetMainContents();
    const eLoadContents page = main ? main->contentsInfo.openEvent : none;
    if (uiContentsLoader->IsOpenPopup()) return ContentsToBack();
    if (page == lobbymain) return OnClickBackToChannel();
    // The bag is a part of the inventory; in a room it was opened over the rules.
    if (page != inven && uiContentsLoader->GetContent(bagpreset))
        return CloseContentsByContentsKey(bagpreset);
    ConfirmLeavingRoom({this, &LobbyScene::ContentsToBack});
}

// Asks whoever waits there with others: somebody else may have his place at once.
void LobbyScene::ConfirmLeavingRoom(Handler<> next) {
    constexpr int kLeaveRoom = 110855;
    const auto* main = uiContentsLoader->GetMainContents();
    const eLoadContents page = main ? main->contentsInfo.openEvent : none;
    if (page != quickjoin && page != joinroom && page != makeroom) return next();
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, kLeaveRoom, std::move(next), {});
}

// ---- pages ----

void LobbyScene::LoadContents(eLoadContents openEvent, const std::string& argm, Handler<> closed) {
    const auto dialogs = DialogPopup::Instance();
    if (dialogs ? dialogs->ContentsClose(openEvent) : DialogPopup::IsCloseContents(openEvent)) return;
    const ContentsInfo* const page = GetContentStaticInfo(openEvent);
    if (page && !HasPage(page->contentsKey)) {  // the page that is open stays
        QivLog::LogWarning("no page " + page->contentsKey);
        MessageManager::ShowError(kNotOpenYet, 2);
        return;
    }
    curContentsInfo = page;
    if (!page) return;
    ContentsInfo opening = *page;
    opening.argm = argm;
    opening.CloseUiEvent = std::move(closed);

    if (opening.IsMain()) {
        if (page->stringID != -1 && title) title->SetStringID(page->stringID);
        const bool isHome = openEvent == lobbymain;
        if (backBtn) backBtn->SetActive(!isHome);
        if (optionBtn) optionBtn->SetActive(isHome);
        if (rightBottomMenu) rightBottomMenu->SetActive(isHome);
        SelectMenu(page->btnName);
    }
    SetLobbyBackGroundActive(true);
    SetLobbyTopBarActive(true);
    if (sceneBackgroundLoader) sceneBackgroundLoader->SetTexture(page->background);

    const auto shown = [this] {
        if (curContentsInfo && curContentsInfo->addOn != none) LoadContents_addon(curContentsInfo->addOn);
    };
    uiContentsLoader->Load(std::move(opening), page->addOn == none ? Handler<>() : Handler<>(this, shown));
}

void LobbyScene::LoadContents_popup(eLoadContents openEvent, const std::string& argm, Handler<> closed) {
    const std::string mark = ContentsInfo::kPopup;
    LoadContents(openEvent, argm.empty() ? mark : mark + "," + argm, std::move(closed));
}

void LobbyScene::LoadContents_addon(eLoadContents openEvent) {
    LoadContents(openEvent, ContentsInfo::kAddon);
}

void LobbyScene::CloseContentsByContentsKey(const std::string& contentsKey) {
    uiContentsLoader->CloseContentsByContentsKey(contentsKey);
}

void LobbyScene::CloseContentsByContentsKey(eLoadContents key) {
    if (const ContentsInfo* page = GetContentStaticInfo(key)) CloseContentsByContentsKey(page->contentsKey);
}

bool LobbyScene::IsOpenPopupContent(eLoadContents key) const {
    return uiContentsLoader->IsOpenPopup() && curContentsInfo && curContentsInfo->openEvent == key;
}

void LobbyScene::ContentsToBack() {
    const auto* main = uiContentsLoader->GetMainContents();
    if (main && main->contentsInfo.openEvent == lobbymain) {
        if (const auto* popup = uiContentsLoader->IsOpenPopup())
            CloseContentsByContentsKey(popup->contentsInfo.contentsKey);
    } else if (uiContentsLoader->ExitTopContents(false) == 0) {
        LoadContents(lobbymain, "");
    }
}

// ---- the menu ----

void LobbyScene::OnClickUiBtn_lobbymain() { LoadContents(lobbymain, ""); }
void LobbyScene::OnClickUiBtn_inven() { LoadContents(inven, ""); }
void LobbyScene::OnClickUiBtn_store() { LoadContents(store, ""); }
void LobbyScene::OnClickUiBtn_store_GP() {  // where one gets more of it
    ConfirmLeavingRoom({this, [this] { LoadContents(store, "4,12"); }});
}
void LobbyScene::OnClickUiBtn_store_CP() {
    ConfirmLeavingRoom({this, [this] { LoadContents(store, "4,13"); }});
}
void LobbyScene::OnClickUiBtn_mail() { OpenIfAvailable(mail, ""); }
void LobbyScene::OnClickUiBtn_friend() { OpenIfAvailable(Friend, ContentsInfo::kPopup); }
void LobbyScene::OnClickUiBtn_mission() { OpenIfAvailable(mission, ContentsInfo::kPopup); }
void LobbyScene::OnClickUiBtn_clan() { OpenIfAvailable(clan, ContentsInfo::kPopup); }
void LobbyScene::OnClickUiBtn_attendanceEvent() { OpenEventPopup(); }
void LobbyScene::OpenEventPopup() {
    constexpr int kNoneRuns = 110910;
    const auto known = [this] {
        if (AttendanceEventDataHandler::Instance().dataList.empty())
            MessageManager::ShowError(kNoneRuns, 2);
        else
            OpenIfAvailable(attendanceEventPopup, ContentsInfo::kPopup);
    };
    AttendanceEventDataHandler::Instance().SendEventList({this, known});
}
void LobbyScene::OnClickUiBtn_option() {
    if (!IsOpenPopupContent(option)) LoadContents_popup(option, "");
}

void LobbyScene::OpenIfAvailable(eLoadContents page, const std::string& argm) {
    if (DialogPopup::IsCloseContents(page))
        MessageManager::ShowError(kNotOpenYet, 2);
    else
        LoadContents(page, argm);
}

void LobbyScene::SelectMenu(const std::string& key) {
    for (const auto& button : contentsBtns)
        if (button) button->SetFocus(button->Owner().name == key);
}

void LobbyScene::SelectContents(const std::string& name) {
    if (!uiSelectedSprite) return;
    const auto found =
        std::ranges::find_if(contentsBtns, [&](const auto& button) { return button && button->key == name; });
    uiSelectedSprite->Owner().SetActive(found != contentsBtns.end());
    if (found != contentsBtns.end())
        uiSelectedSprite->Owner().SetPosition((*found)->Owner().Global().position);
}

void LobbyScene::SetContentsIconState() {
    const auto& pages = State::Instance().pages;
    for (const auto& button : contentsBtns) {
        if (!button) continue;
        const auto page = std::ranges::find(pages, button->key, &ContentsInfo::contentsKey);
        if (page != pages.end()) button->SetClosedIcon(DialogPopup::IsCloseContents(page->openEvent));
    }
}

void LobbyScene::SetLobbyMainIndicator() {
    const auto* shop = QivData::GameData::getShopInfoTabel();
    const bool newInShop =
        shop && !isShowNewShopItems() &&
        std::ranges::any_of(shop->Infos.Info, [](const auto& row) { return row.IsNew != 0; });
    const bool newInBag = ItemManager::InvenNewItemUID_Count() > 0;
    for (const auto& button : contentsBtns) {
        if (button && button->key == "store") button->SetIndicator(newInShop, false);
        if (button && button->key == "inven") button->SetIndicator(newInBag, false);
    }
}

void LobbyScene::AddNewEventIndicator(const std::string& key) {
    auto& waiting = NewIndicators::Instance().newEventIndicators;
    if (std::ranges::count(waiting, key) == 0) waiting.push_back(key);
    if (const auto lobby = instance()) lobby->ApplyNewEventIndicator();
}

void LobbyScene::RemoveNewEventIndicator(const std::string& key) {
    std::erase(NewIndicators::Instance().newEventIndicators, key);
    if (const auto lobby = instance())
        for (const auto& button : lobby->contentsBtns)
            if (button && button->key == key) button->SetIndicator(false, true);
}

// They stay through a match, until the player looks.
void LobbyScene::ApplyNewEventIndicator() {
    for (const std::string& key : NewIndicators::Instance().newEventIndicators) NewEventIndicator(key);
}

bool LobbyScene::NewEventIndicator(const std::string& name) {
    const auto found = std::ranges::find_if(contentsBtns, [&](const auto& button) {
        return button && !name.empty() && !button->IsClosed && button->key == name;
    });
    if (found == contentsBtns.end()) return false;
    (*found)->SetIndicator(true, true);
    return true;
}

// ---- what pages use ----

void LobbyScene::Show3DCharacter_lobbymain() {
    if (!lobbyCharacterViewer || !lobbycharacterViewerPivot) return;
    // A page that leaves its room elsewhere has a place of its own below the usual one.
    const auto* page = uiContentsLoader->GetMainContents();
    const auto own = page ? lobbycharacterViewerPivot->Find(page->contentsInfo.contentsKey) : nullptr;
    const glm::vec3 usual = lobbycharacterViewerPivot->Local().position;
    lobbyCharacterViewer->SetLobbymain(own ? usual + own->Local().position : usual);
}

void LobbyScene::Hide3DCharacter() {
    if (lobbyCharacterViewer) lobbyCharacterViewer->Off();
}

bool LobbyScene::MayShowCharacter() const {
    const auto* main = uiContentsLoader->GetMainContents();
    return main && lobbyCharacterViewer &&
           std::ranges::count(CharacterAccept, main->contentsInfo.openEvent) > 0;
}

void LobbyScene::LobbyCharacterUpdateItem(int characterItemID, int weaponItemID) {
    if (MayShowCharacter()) lobbyCharacterViewer->Show(characterItemID, weaponItemID);
}

void LobbyScene::PreviewCostume(int costumeItemID) {
    if (MayShowCharacter()) lobbyCharacterViewer->PreviewCostume(costumeItemID);
}

void LobbyScene::ResetCharacterPreview() {
    if (MayShowCharacter()) Show3DCharacter_lobbymain();
}

void LobbyScene::SetLobbyBackGroundActive(bool active) {
    if (lobbyBackground) lobbyBackground->SetActive(active);
}
void LobbyScene::SetLobbyTopBarActive(bool active) {
    if (lobbyTopBar) lobbyTopBar->SetActive(active);
}
void LobbyScene::SetLobbyLightActive(bool active) {
    for (const auto& light : lobbyLights)
        if (light) light->Owner().SetActive(active);
}
void LobbyScene::SetCameraEnabled(bool enabled) {
    for (const auto& camera : {uiCamera, _modelCamera})
        if (camera) camera->SetEnabled(enabled);
}

namespace {

// Its object is active as long as one sees something of it.
void Fade(const Ref<AlphaTween>& veil, float from, float to) {
    if (!veil) return;
    veil->finished.Clear();
    if (to == 0) veil->finished.Set({veil.Get(), [veil] { veil->Owner().SetActive(false); }});
    veil->from = from;
    veil->to = to;
    veil->Owner().SetActive(true);
    veil->Restart();
}

}  // namespace

int LobbyScene::ShowLoadingUi() {
    if (_uiLoadingCaller.empty()) Fade(_loadingUiTween, 0, 0.42f);
    _uiLoadingCaller.push_back(uniqueKey);
    return uniqueKey++;
}

void LobbyScene::OnLoadingUiDone(int ticket) {
    if (std::erase(_uiLoadingCaller, ticket) == 0 || !_uiLoadingCaller.empty() || !_loadingUiTween) return;
    Fade(_loadingUiTween, _loadingUiTween->Value(), 0);
}

void LobbyScene::SetUserEventClose(bool set) { Fade(userEventCloseTween, set ? 0 : 1, set ? 1 : 0); }

// ---- ways out ----

void LobbyScene::OnClickBackToChannel() {
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, 100815,
                                  {this, &LobbyScene::LeaveChannel}, {});
}

// The lobby connects again in the channel scene.
void LobbyScene::CloseHubs() {
    Manager::CloseAll();
    MyInfo::Instance().channelNum = MyInfo::kReconnectAuthHub;
}

void LobbyScene::LeaveChannel() {
    const auto answered = [this](const ANS_CHANNEL_LEAVE& answer) {
        if (answer.RS != 0) return;
        ChangeServer();
        Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::channelscene_new);
    };
    Manager::Request<ANS_CHANNEL_LEAVE>(eHubType::lobby, REQ_CHANNEL_LEAVE(), {this, answered}, true);
}

bool LobbyScene::ExitServer(Handler<> callback) {
    if (_leaveServerCallback.Alive()) return false;
    _leaveServerCallback = std::move(callback);
    const auto answered = [this](const ANS_CHANNEL_LEAVE& answer) {
        const auto left = std::exchange(_leaveServerCallback, {});
        if (answer.RS != 0) return;
        Manager::CloseAll();
        Define::QivDataLoader()->UnLoadAllAssets();
        left();
    };
    return Manager::Request<ANS_CHANNEL_LEAVE>(eHubType::lobby, REQ_CHANNEL_LEAVE(), {this, answered}, true);
}

void LobbyScene::ChangeServer() {
    Define::QivDataLoader()->UnLoadAllAssets();
    CloseHubs();
}

void LobbyScene::LogoutMoveToLoginScene() {
    Manager::CloseAll();
    Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::mobileloginscene_new);
}
