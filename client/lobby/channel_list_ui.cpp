#include "client/lobby/channel_list_ui.h"

#include <algorithm>

#include "client/ai/bots/bot_level_table_mgr.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/scene_switcher.h"
#include "client/core/ui/dialog_popup.h"
#include "client/core/ui/load_contents.h"
#include "client/core/ui/message_manager.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/text_ids.h"
#include "client/items/events/alarm.h"
#include "client/items/events/lobby_event_manager.h"
#include "client/items/events/mission_ui.h"
#include "client/items/events/notification_manager.h"
#include "client/items/model/item_manager.h"
#include "client/login/login_checks.h"
#include "client/login/my_info.h"
#include "client/login/options/game_option.h"
#include "client/net/auth_hub.h"
#include "client/net/game_hub.h"
#include "client/net/lobby_hub.h"
#include "client/net/manager.h"
#include "client/net/protocol/belongings.h"
#include "client/net/protocol/lobby_protocol.h"
#include "client/net/protocol/return_type.h"
#include "client/net/protocol/shop_protocol.h"
#include "client/social/clan/my_clan_info.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/process_state.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using namespace QivServerCommon::AuthProtocol;
using namespace QivServerCommon::LobbyProtocol;
using QivSignalR::eConnectAddressType;
using QivSignalR::eHubType;
using QivSignalR::Manager;

FIELDS(ChannelElement, void, _channelName, _channelState)
METHODS(ChannelElement, OnClick_ConnectBtn)
REGISTER_COMPONENT(ChannelElement)
FIELDS(ChannelListUi, void, goRoot, tweenWaitforConnectRoot, notificationManager, _pages, channelElements)
METHODS(ChannelListUi, OnClickRefresh)
REGISTER_COMPONENT(ChannelListUi)

namespace {

struct Here {
    Ref<ChannelListUi> ui;
};

constexpr int kLoginFailed = 100459, kFromTheBeginning = 100811, kNotice = 620;

}  // namespace

Ref<ChannelListUi> ChannelListUi::instance() { return ProcessState::Of<Here>().ui; }

// ---- a row ----

void ChannelElement::SetChannelInfo(const ChannelListManager::ChannelInfo& info) {
    _chNum = info.ChNum;
    _channelName->text = info.ChName;
    const bool isFull = info.MU > 0 && info.CCU >= info.MU;
    _channelState->text = UILabelEx::GetString(isFull ? 100499 : 100496);
    _channelState->outlineColour = isFull ? Colour{0.635f, 0, 0, 1} : Colour{0.302f, 0.478f, 0.149f, 1};
}

void ChannelElement::OnClick_ConnectBtn() {
    if (const auto list = ChannelListUi::instance()) list->EnterChannel(_chNum);
}

// ---- the list ----

void ChannelListUi::OnCreated() {
    ProcessState::Of<Here>().ui = this;
    NotificationManager::SetCurrent(notificationManager);
    _pages->onPage = {this, &ChannelListUi::ShowPage};
    goRoot->SetActive(false);
    tweenWaitforConnectRoot->Owner().SetActive(false);
}

void ChannelListUi::OnStart() {
    const bool hasLeftOne = std::exchange(MyInfo::Instance().channelNum, -1) == MyInfo::kReconnectAuthHub;
    if (hasLeftOne && Manager::IsClosed(eConnectAddressType::auth))
        Reconnect();
    else
        ShowList();
}

void ChannelListUi::OnFrame() { LoginChecks::UpdateEscapeKeyDown(); }

// It takes no touches until it has opened.
void ChannelListUi::ShowList() {
    ShowWaiting(false);
    goRoot->SetActive(true);
    ShowPage(0);
    const auto tweens = goRoot->FindAllInDescendants<Tween>();
    enableInput = tweens.empty();
    for (const auto& tween : tweens) tween->Restart();
    if (!tweens.empty()) tweens[0]->finished.Set({this, [this] { enableInput = true; }});
}

void ChannelListUi::ShowPage(int page) {
    auto& channels = ChannelListManager::Instance();
    const int rows = static_cast<int>(channelElements.size());
    const auto shown = channels.GetChannelData(page, rows);
    for (std::size_t i = 0; i < channelElements.size(); ++i) {
        channelElements[i]->Owner().SetActive(i < shown.size());
        if (i < shown.size()) channelElements[i]->SetChannelInfo(shown[i]);
    }
    _pages->Show(page, PageButtons::PageCountFor(static_cast<int>(channels.chList.size()), rows));
}

void ChannelListUi::ShowWaiting(bool waiting) {
    SceneObject& veil = tweenWaitforConnectRoot->Owner();
    tweenWaitforConnectRoot->finished.Clear();
    if (waiting) {
        goRoot->SetActive(false);
        veil.SetActive(true);
    } else if (veil.IsLocallyActive()) {
        tweenWaitforConnectRoot->finished.Set({this, [&veil] { veil.SetActive(false); }});
    }
    tweenWaitforConnectRoot->Restart(!waiting);  // it plays from the veil to nothing
}

void ChannelListUi::OnClickRefresh() {
    const auto answered = [this](const ANS_GAME_CHANNEL_LIST& answer) {
        if (answer.RS != 0)
            return PopupManager::ShowCommonPopup(ePopupType::OneButton, 100500, kFromTheBeginning,
                                                 {this, &ChannelListUi::OnClickRefresh}, {});
        ChannelListManager::Instance().SetChannelList(answer.ChList);
        ShowList();
    };
    Manager::Request<ANS_GAME_CHANNEL_LIST>(eHubType::auth, REQ_GAME_CHANNEL_LIST(), {this, answered}, true);
}

// ---- back from a channel ----

void ChannelListUi::Reconnect() {
    ShowWaiting(true);
    QivSignalR::AuthHub::Connecting({this, &ChannelListUi::ReqMoverEntry});
}

void ChannelListUi::ReqMoverEntry() {
    REQ_CHANNEL_MOVER_ENTRY request;
    request.SKey = MyInfo::Instance().SKey;
    const auto answered = [this](const ANS_CHANNEL_MOVER_ENTRY& answer) {
        if (answer.RS != 0) return OnAuthHubError();
        MyInfo::Instance().SKey = answer.SKey;
        MyInfo::Instance().HashKey = answer.HashKey;
        ChannelListManager::Instance().SetChannelList(answer.ChList);
        failedTries = 0;
        ShowList();
    };
    Manager::Request<ANS_CHANNEL_MOVER_ENTRY>(eHubType::auth, request, {this, answered}, true);
}

// A session that has ended stays so: after some tries the player logs in again.
void ChannelListUi::OnAuthHubError() {
    constexpr int kTries = 3;
    MessageManager::ReleaseMessage(sendingMessageID);
    sendingMessageID = MessageManager::ShowError(kLoginFailed, 2);
    const auto next = [this] {
        Manager::Close(eConnectAddressType::auth);
        if (++failedTries < kTries)
            Reconnect();
        else
            Define::QivClient()->ReturnToLogin();
    };
    CallLater(3, {this, next});
}

// ---- into the lobby ----

void ChannelListUi::EnterChannel(int chNum) {
    if (!enableInput) return;
    auto& channels = ChannelListManager::Instance();
    if (std::ranges::count(channels.chList, chNum, &ChannelInfo::ChNum) == 0)
        return QivLog::LogError(
            Format("[ ChannelListUi::EnterChannel] channel is null. channel num : {0}", chNum));
    _loading = SubLoading::Show(UILabelEx::GetString(text_id::kLoading));
    SetButtonsEnabled(false);
    MyInfo::Instance().channelNum = chNum;
    channels.SetConnectionAddress(chNum);
    if (channels.GetGameLobbyURI(chNum).empty()) return OnFailLogin(QivSignalR::kNoAnswer);
    QivSignalR::LobbyHub::Connecting({this, &ChannelListUi::ReqLobbyEnter});
}

void ChannelListUi::SetButtonsEnabled(bool enabled) {
    enableInput = enabled;
    for (const auto& button : goRoot->FindAllInDescendants<Button>()) button->SetEnabled(enabled);
    if (enabled) ShowPage(0);  // its arrows know better
}

void ChannelListUi::ReqLobbyEnter() {
    REQ_XJ_LOBBY_ENTER request;
    request.XjToken = MyInfo::Instance().XjToken;
    request.HashKey = MyInfo::Instance().HashKey;
    Manager::Request<ANS_XJ_LOBBY_ENTER>(eHubType::lobby, request, {this, &ChannelListUi::ResLobbyEnter},
                                         true);
}

void ChannelListUi::ResLobbyEnter(const LobbyEnter& answer) {
    if (answer.RS != 0) return OnFailLogin(answer.RS);
    try {
        ApplyLobbyEnter(answer);
    } catch (const std::exception& error) {
        QivLog::LogError(std::string("the lobby's answer can't be used: ") + error.what());
        return OnFailLogin(QivSignalR::kNoAnswer);
    }
    OnSuccessLogin();
}

// What the client knows of the player begins anew here; only his keys stay.
void ChannelListUi::ApplyLobbyEnter(const LobbyEnter& answer) {
    MyInfo& my = MyInfo::Instance();
    const std::string key = my.UKey, session = my.SKey;
    ItemManager::Clear("");
    ItemManager& mine = ItemManager::Get(key);
    mine.currentBagIndex = answer.GI.LBP;
    mine.currentCharacterUID = answer.GI.CUID;
    my.Initialize();
    my.SetInfo(key, answer.NN, answer.GD.empty() ? 0 : answer.GD[0], session);
    if (!IsBlank(answer.XjTokenNew)) my.XjToken = answer.XjTokenNew;
    mine.SetFixedItemByArray(answer.GD);
    for (const InventoryItem& item : answer.IL) ItemManager::CreateItem(item);
    for (int bag = 0; bag < 4; ++bag) mine.InitBag(bag, {});
    for (const auto& bag : answer.BPL) mine.InitBag(bag.Idx, bag.UID);
    MyClanInfo::Instance().SetClanUkey(answer.GI.CU);
    GameOption::UpdateOptionData(answer.OD);
    if (answer.GI.INM == 1) Define::isNewMail() = true;
    LobbyEventManager::SetGameEventInfo(answer.ES);
    if (!DialogPopup::IsCloseContents(eLoadContents::mission)) MissionUI::Login(answer.MD, answer.CSM);

    const auto packages = [&my](const ANS_PACKAGE_INFO& info) {
        my.SetCurrentPackages(info.PC);
        my.SetIncompletePackageInfo(info.ICP);
        my.SetLastPayDate(info.LPT);
    };
    Manager::Request<ANS_PACKAGE_INFO>(eHubType::lobby, REQ_PACKAGE_INFO(), {&my, packages}, true);
}

void ChannelListUi::OnSuccessLogin() {
    Define::QivClient()->login = true;
    ItemManager::Instance().DownLoadTextures();
    BotLevelTableMgr::LoadDataFromJson();
    Define::QivGVModelFactory().DownloadBaseController();
    Define::SoundMgr().PreloadUiSound();
    GameOption::ActiveSound(true);
    Manager::Close(eConnectAddressType::auth);
    RunCoroutine(WaitforDownload());
}

Coroutine ChannelListUi::WaitforDownload() {
    while (Define::QivDataLoader()->IsDownloading()) co_await EndOfFrame();
    Alarm::instance().Request_ServerTime({});
    ConnectingGameHub();  // which doesn't need it
}

void ChannelListUi::ConnectingGameHub() {
    const auto next = [] { Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::lobbyscene_new); };
    if (Manager::IsAlive(eConnectAddressType::game)) return next();
    const MyInfo& my = MyInfo::Instance();
    const auto lost = [this] { OnFailLogin(QivSignalR::kNoAnswer); };
    if (ChannelListManager::Instance().GetGameServerURI(my.channelNum).empty()) return lost();
    QivSignalR::GameHub::Connecting({this, next}, {{"ukey", my.UKey}, {"nick", my.NickName}}, {this, lost});
}

// All lines are closed with it: one that is being mended would hide why.
void ChannelListUi::OnFailLogin(int code) {
    const int text = code == eRtn_User_Duplicate_Connection ? 100457
                     : code == eRtn_User_Invalid_Session || code == eRtn_User_Exceed_Max_Session
                         ? kFromTheBeginning
                         : kLoginFailed;
    Define::QivClient()->EndSession(kNotice, text);
    SetButtonsEnabled(true);
}
