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
#include "engine/core/global_objects.h"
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

struct ShownChannelList {
    Ref<ChannelListUi> page;
};

constexpr int kChannelOpen = 100496;       // "Open"
constexpr int kChannelFull = 100499;       // "Full"
constexpr int kChannels = 100500;          // "Channels"
constexpr int kListNotLoaded = 100811;     // "The list could not be loaded. Try again."
constexpr int kAlreadyConnected = 100457;  // "This account is already connected."

constexpr Colour kFullOutline{0.635f, 0, 0, 1}, kOpenOutline{0.302f, 0.478f, 0.149f, 1};

// The message that tells the player why the lobby server has refused his login. `code` is the server's result
// code.
int LoginErrorText(int code) {
    switch (code) {
        case eRtn_User_Duplicate_Connection:
            return kAlreadyConnected;
        case eRtn_User_Invalid_Session:
        case eRtn_User_Exceed_Max_Session:
            return kListNotLoaded;
        default:
            return text_id::kConnectionFailed;
    }
}

// Replaces the player's profile in MyInfo with the lobby server's answer.
void ReplaceProfile(const ANS_XJ_LOBBY_ENTER& answer) {
    MyInfo& my = MyInfo::Instance();
    // Initialize() clears these two keys, and the answer doesn't contain them, so they are set again below.
    const std::string userKey = my.UKey, sessionKey = my.SKey;
    const std::string &nickname = answer.Nickname(), &newToken = answer.XjTokenNew;
    const auto& counters = answer.Balances();  // experience, money and the like; the experience comes first
    const int experience = counters.empty() ? 0 : counters[0];
    my.Initialize();
    my.SetInfo(userKey, nickname, experience, sessionKey);
    if (!IsBlank(newToken)) my.XjToken = newToken;  // otherwise the old token stays valid
}

// Forgets the client's copies of the inventories of all accounts, and returns an empty inventory for the
// present player.
ItemManager& CreateEmptyInventory() {
    const std::string allAccounts;
    ItemManager::Clear(allAccounts);
    return ItemManager::Get(MyInfo::Instance().UKey);  // the player's account
}

// Selects the character and the bag that the player has used last.
void ApplySelection(const ANS_XJ_LOBBY_ENTER& answer, ItemManager& inventory) {
    inventory.currentBagIndex = answer.PlayerInfo().SelectedBag();
    inventory.currentCharacterUID = answer.PlayerInfo().SelectedCharacterUid();
}

// Fills the inventory and the bags of a player who enters the lobby. A bag is a set of weapons that he can
// take into a match.
void ApplyInventory(const ANS_XJ_LOBBY_ENTER& answer, ItemManager& inventory) {
    constexpr int kBagCount = 4;
    const auto& counters = answer.Balances();  // money, experience and the like
    inventory.SetFixedItemByArray(counters);
    for (const InventoryItem& item : answer.Items()) ItemManager::CreateItem(item);
    for (int bag = 0; bag < kBagCount; ++bag) inventory.InitBag(bag, {});
    for (const auto& bag : answer.Bags()) inventory.InitBag(bag.BagIndex(), bag.ItemUidsBySlot());
}

// Stores which missions the player can do or has completed, unless the servers have switched missions off.
void ApplyMissions(const ANS_XJ_LOBBY_ENTER& answer) {
    if (!DialogPopup::IsCloseContents(eLoadContents::mission))
        MissionUI::Login(answer.Missions(), answer.CompletedMissions());
}

// Remembers that the player has new mail, until the lobby marks the mail button.
void ApplyNewMail(const ANS_XJ_LOBBY_ENTER& answer) {
    if (answer.PlayerInfo().HasNewMail()) Define::isNewMail() = true;
}

// Asks the lobby server which packages the player has bought, and which of them still have rewards to
// collect. Some packages give their rewards over time, for each level or each day.
void RequestPackages() {
    MyInfo& my = MyInfo::Instance();
    const auto onAnswer = [&my](const ANS_PACKAGE_INFO& info) {
        my.SetCurrentPackages(info.PurchasedPackages());
        my.SetIncompletePackageInfo(info.UnfinishedPackages());
        my.SetLastPayDate(info.LastPaymentTicks());
    };
    Manager::Request<ANS_PACKAGE_INFO>(eHubType::lobby, REQ_PACKAGE_INFO(), {&my, onAnswer},
                                       Manager::kBlockInput);
}

}  // namespace

Ref<ChannelListUi> ChannelListUi::instance() { return GlobalObjects::Get<ShownChannelList>().page; }

// ---- a row of the list ----

// Shows the channel's name, and whether it has room for another player.
void ChannelElement::SetChannelInfo(const ChannelListManager::ChannelInfo& info) {
    const bool hasLimit = info.MaxPlayers() > 0;
    const bool isFull = hasLimit && info.PlayerCount() >= info.MaxPlayers();
    _chNum = info.Number();
    _channelName->text = info.Name();
    _channelState->text = UILabelEx::GetString(isFull ? kChannelFull : kChannelOpen);
    _channelState->outlineColour = isFull ? kFullOutline : kOpenOutline;
}

void ChannelElement::OnClick_ConnectBtn() {
    if (const auto list = ChannelListUi::instance()) list->EnterChannel(_chNum);
}

// ---- the list ----

// Makes the page buttons call ShowPage(). The list stays hidden until there are channels to show.
void ChannelListUi::OnCreated() {
    GlobalObjects::Get<ShownChannelList>().page = this;
    NotificationManager::SetCurrent(notificationManager);
    _pages->onPage = {this, &ChannelListUi::ShowPage};
    goRoot->SetActive(false);
    tweenWaitforConnectRoot->Owner().SetActive(false);
}

// Shows the channels that the login has fetched. A player who comes from a channel has to connect to the
// login server again first; `channelNum` is kReconnectAuthHub in that case.
void ChannelListUi::OnStart() {
    int& channelNumber = MyInfo::Instance().channelNum;
    const bool comesFromChannel = channelNumber == MyInfo::kReconnectAuthHub;
    channelNumber = -1;  // the player isn't in a channel now
    if (comesFromChannel && Manager::IsClosed(eConnectAddressType::auth))
        Reconnect();
    else
        ShowList();
}

void ChannelListUi::OnFrame() { LoginChecks::UpdateEscapeKeyDown(); }

// Opens the list at its first page. A channel can be chosen once the opening animation has ended.
void ChannelListUi::ShowList() {
    UncoverScreen();
    goRoot->SetActive(true);
    ShowPage(0);
    const auto tweens = goRoot->FindAllInDescendants<Tween>();
    enableInput = tweens.empty();
    for (const auto& tween : tweens) tween->Restart();
    if (!tweens.empty()) tweens[0]->finished.Set({this, [this] { enableInput = true; }});
}

// Shows one page of the channels. Rows without a channel are hidden.
void ChannelListUi::ShowPage(int page) {
    auto& channelList = ChannelListManager::Instance();
    const int rowCount = static_cast<int>(channelElements.size());
    const auto channels = channelList.GetChannelData(page, rowCount);
    for (std::size_t row = 0; row < channelElements.size(); ++row) {
        const bool isUsed = row < channels.size();
        channelElements[row]->Owner().SetActive(isUsed);
        if (isUsed) channelElements[row]->SetChannelInfo(channels[row]);
    }
    const int channelCount = static_cast<int>(channelList.chList.size());
    _pages->Show(page, PageButtons::PageCountFor(channelCount, rowCount));
}

// Hides the list and covers the screen while the client connects to a server. ShowList() undoes both.
void ChannelListUi::CoverScreen() {
    AlphaTween& coverFade = *tweenWaitforConnectRoot;
    SceneObject& channelList = *goRoot;
    coverFade.finished.Clear();
    channelList.SetActive(false);
    coverFade.Owner().SetActive(true);
    coverFade.Restart(/*forward=*/false);  // backwards, because the tween fades the cover out
}

// Fades out the cover of the screen, and then removes it, because it would block touches.
void ChannelListUi::UncoverScreen() {
    AlphaTween& coverFade = *tweenWaitforConnectRoot;
    SceneObject& cover = coverFade.Owner();
    coverFade.finished.Clear();
    if (cover.IsLocallyActive()) coverFade.finished.Set({this, [&cover] { cover.SetActive(false); }});
    coverFade.Restart(/*forward=*/true);
}

// Fetches the list again. If that fails, a popup offers another attempt.
void ChannelListUi::OnClickRefresh() {
    const auto onAnswer = [this](const ANS_GAME_CHANNEL_LIST& answer) {
        if (answer.ResultCode() != eRtn_Success)
            return PopupManager::ShowCommonPopup(ePopupType::OneButton, kChannels, kListNotLoaded,
                                                 {this, &ChannelListUi::OnClickRefresh}, {});
        ChannelListManager::Instance().SetChannelList(answer.Channels());
        ShowList();
    };
    Manager::Request<ANS_GAME_CHANNEL_LIST>(eHubType::auth, REQ_GAME_CHANNEL_LIST(), {this, onAnswer},
                                            Manager::kBlockInput);
}

// ---- back from a channel ----

void ChannelListUi::Reconnect() {
    CoverScreen();
    QivSignalR::AuthHub::Connecting({this, &ChannelListUi::ReqMoverEntry});
}

// Asks the login server to resume the player's session, after he has left a channel.
void ChannelListUi::ReqMoverEntry() {
    REQ_CHANNEL_MOVER_ENTRY request;
    request.SetSessionKey(MyInfo::Instance().SKey);
    Manager::Request<ANS_CHANNEL_MOVER_ENTRY>(eHubType::auth, request,
                                              {this, &ChannelListUi::OnSessionResumed}, Manager::kBlockInput);
}

// The login server has resumed the player's session, or has refused to. Its answer contains the list of
// channels and new keys for the session.
void ChannelListUi::OnSessionResumed(const ANS_CHANNEL_MOVER_ENTRY& answer) {
    const bool isRefused = answer.ResultCode() != eRtn_Success;
    if (isRefused) return OnAuthHubError();
    MyInfo::Instance().SKey = answer.SessionKey();
    MyInfo::Instance().HashKey = answer.HashKey;  // needed to enter the lobby
    ChannelListManager::Instance().SetChannelList(answer.Channels());
    failedReconnects = 0;
    ShowList();
}

// The login server has refused to resume the player's session: shows an error, and tries again after a pause.
void ChannelListUi::OnAuthHubError() {
    constexpr float kMessageSeconds = 2;
    constexpr double kRetryDelay = 3;                  // seconds
    MessageManager::ReleaseMessage(sendingMessageID);  // the new message replaces the last one
    sendingMessageID = MessageManager::ShowError(text_id::kConnectionFailed, kMessageSeconds);
    CallLater(kRetryDelay, {this, &ChannelListUi::ReconnectOrReturnToLogin});
}

// Connects to the login server again. After several refusals it is likely that the player's session has
// expired, so he has to log in again.
void ChannelListUi::ReconnectOrReturnToLogin() {
    constexpr int kMaxAttempts = 3;
    Manager::Close(eConnectAddressType::auth);
    ++failedReconnects;
    if (failedReconnects < kMaxAttempts)
        Reconnect();
    else
        Define::QivClient()->ReturnToLogin();
}

// ---- into the lobby ----

// Enters the channel that the player has chosen. The buttons are disabled until that has succeeded or failed.
void ChannelListUi::EnterChannel(int channelNumber) {
    if (!enableInput) return;
    const auto& channels = ChannelListManager::Instance().chList;
    const bool isListed = std::ranges::count(channels, channelNumber, &ChannelInfo::Number) > 0;
    if (!isListed)
        return QivLog::LogError(
            Format("[ ChannelListUi::EnterChannel] channel is null. channel num : {0}", channelNumber));
    _loading = SubLoading::Show(UILabelEx::GetString(text_id::kLoading));
    SetButtonsEnabled(false);
    MyInfo::Instance().channelNum = channelNumber;
    ConnectToLobby(channelNumber);
}

// Connects to the lobby server of this channel. All later connections use the channel's servers, too.
void ChannelListUi::ConnectToLobby(int channelNumber) {
    auto& channelList = ChannelListManager::Instance();
    channelList.SetConnectionAddress(channelNumber);
    const bool hasLobbyServer = !channelList.GetGameLobbyURI(channelNumber).empty();
    if (!hasLobbyServer) return ReturnToLogin(QivSignalR::kNoAnswer);
    QivSignalR::LobbyHub::Connecting({this, &ChannelListUi::ReqLobbyEnter});
}

// Enables or disables all buttons of the list. They are disabled while the player enters a channel. When they
// are enabled, ShowPage() disables the arrows for the previous and next page again if there is no such page.
void ChannelListUi::SetButtonsEnabled(bool enabled) {
    enableInput = enabled;
    for (const auto& button : goRoot->FindAllInDescendants<Button>()) button->SetEnabled(enabled);
    if (enabled) ShowPage(0);
}

// Asks the lobby server for the player's data, once the client is connected to it.
void ChannelListUi::ReqLobbyEnter() {
    REQ_XJ_LOBBY_ENTER request;
    request.XjToken = MyInfo::Instance().XjToken;
    request.HashKey = MyInfo::Instance().HashKey;
    Manager::Request<ANS_XJ_LOBBY_ENTER>(eHubType::lobby, request, {this, &ChannelListUi::ResLobbyEnter},
                                         Manager::kBlockInput);
}

// The lobby server has answered: stores the player's data and goes on to the lobby, or back to the login.
void ChannelListUi::ResLobbyEnter(const LobbyEnter& answer) {
    const int resultCode = answer.ResultCode();
    if (resultCode != eRtn_Success) return OnFailLogin(resultCode);
    try {
        StorePlayerData(answer);
    } catch (const std::exception& error) {
        QivLog::LogError(std::string("can't apply the lobby server's answer: ") + error.what());
        return ReturnToLogin(QivSignalR::kNoAnswer);
    }
    OnSuccessLogin();
}

// Stores everything about the player that the lobby server has sent when he entered the channel. The lobby,
// which opens next, needs these data.
void ChannelListUi::StorePlayerData(const LobbyEnter& answer) {
    ItemManager& inventory = CreateEmptyInventory();
    ApplySelection(answer, inventory);
    ReplaceProfile(answer);
    ApplyInventory(answer, inventory);
    MyClanInfo::Instance().SetClanUkey(answer.PlayerInfo().ClanKey());
    GameOption::UpdateOptionData(answer.Options());
    ApplyNewMail(answer);
    LobbyEventManager::SetGameEventInfo(answer.Events());
    ApplyMissions(answer);
    RequestPackages();
}

// Starts the downloads that the lobby needs, and closes the connection to the login server.
void ChannelListUi::OnSuccessLogin() {
    Define::QivClient()->login = true;
    ItemManager::Instance().DownLoadTextures();
    BotLevelTableMgr::LoadDataFromJson();
    Define::QivGVModelFactory().DownloadBaseController();  // the animations that all characters share
    Define::SoundMgr().PreloadUiSound();
    GameOption::ActiveSound(true);
    Manager::Close(eConnectAddressType::auth);
    RunCoroutine(WaitforDownload());
}

// Waits for the downloads, and then connects to the game server. The server's time, which tells the client
// when missions are renewed, is requested as well. The connection doesn't wait for that answer.
Coroutine ChannelListUi::WaitforDownload() {
    while (Define::QivDataLoader()->IsDownloading()) co_await EndOfFrame();
    Alarm::instance().Request_ServerTime({});
    ConnectingGameHub();
}

// Connects to the channel's game server, which runs the rooms and matches, and then opens the lobby. If the
// connection fails, the player goes back to the login.
void ChannelListUi::ConnectingGameHub() {
    const auto openLobby = [] {
        Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::lobbyscene_new);
    };
    if (Manager::IsAlive(eConnectAddressType::game)) return openLobby();
    const MyInfo& my = MyInfo::Instance();
    const auto onLost = [this] { ReturnToLogin(QivSignalR::kNoAnswer); };
    if (ChannelListManager::Instance().GetGameServerURI(my.channelNum).empty()) return onLost();
    QivSignalR::GameHub::Connecting({this, openLobby}, {{"ukey", my.UKey}, {"nick", my.NickName}},
                                    {this, onLost});
}

// The player couldn't enter the channel: tells him why, and leads back to the login. EndSession() also closes
// all connections, so that no popup about a lost connection can hide the message.
void ChannelListUi::ReturnToLogin(int resultCode) {
    Define::QivClient()->EndSession(text_id::kNotice, LoginErrorText(resultCode));
    SetButtonsEnabled(true);
}
