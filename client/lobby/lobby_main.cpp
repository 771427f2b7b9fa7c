#include "client/lobby/lobby_main.h"

#include "client/core/define.h"
#include "client/core/ui/dialog_popup.h"
#include "client/core/ui/message_manager.h"
#include "client/core/ui/popup_manager.h"
#include "client/core/ui/ui_contents_loader.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/events/attendance.h"
#include "client/items/events/open_event_manager.h"
#include "client/items/shop/grow_up_item_list.h"
#include "client/lobby/lobby_scene.h"
#include "client/lobby/rooms/game_room_ui.h"
#include "client/lobby/rooms/match_finder.h"
#include "client/lobby/rooms/room_errors.h"
#include "client/lobby/rooms/room_list.h"
#include "client/login/my_info.h"
#include "client/login/platform/platform_dependency.h"
#include "client/login/service_manager.h"
#include "client/match/game_interwork.h"
#include "client/net/game_hub.h"
#include "client/net/protocol/return_type.h"
#include "client/net/protocol/room_join_option.h"
#include "client/social/clan/clan_interwork.h"
#include "client/social/clan/clan_mark_ui.h"
#include "client/social/clan/my_clan_info.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/ui.h"

using namespace engine;
using QivSignalR::GameHub;

FIELDS(LobbyMain, UiContents, nickName, levelText, expText, clanName, levelProgressBar, storeBtn, specialBtn,
       clanRoot, clanMarkUI, trainingHint, quickPlayHint, packageNews, lobbyEventUI)
METHODS(LobbyMain, OnClickUiBtn_QuickPlay, OnClickUiBtn_Roomlist, OnClickUiBtn_Training, OnClickUiBtn_Profile,
        OnClickUiBtn_QuickStore, OnClickUiBtn_PackageShop, OnClickUiBtn_Clan)
REGISTER_COMPONENT(LobbyMain)

namespace {

constexpr int kSearchingPlayers = 110871;   // "Looking for other players"
constexpr int kFirstInRoom = 110862;        // "You are the first. Whoever presses …"
constexpr int kNobodyWaiting = 110854;      // "Nobody else is waiting yet. Warm up against bots …"
constexpr int kSameTrainingAgain = 110864;  // "The same again. Touch anything to change it."
constexpr int kRejoinQuestion = 110861;     // "Your match is still running. Go back to it?"

// The highest levels at which beginners get a hint: first at the button for the training, and later at the
// button for "Quick match".
constexpr int kLastTrainingHintLevel = 3, kLastQuickPlayHintLevel = 5;

// Whether the servers offer clans at present. They can switch off a feature for all players.
bool AreClansAvailable() { return !DialogPopup::IsCloseContents(eLoadContents::clan); }

void SendAnalytics(const std::string& event) {
    if (auto* analytics = PlatformDependency::Elements::analytics())
        analytics->SendEventMessage(event, {{"NickName", MyInfo::Instance().NickName}});
}

void OpenPage(eLoadContents page, const std::string& argument = "") {
    LobbyScene::instance()->OpenPage(page, argument);
}

// Opens popups about gifts and rewards that wait for the player, one after the other.
void OpenRewardPopups() { OpenEventManager::Instance().InitOpenEvent(); }

// Opens the page of a room. With `startsByItself`, the page acts as if the player had pressed its start
// button: the countdown to the match begins, or the player joins the match if it is running already.
void OpenRoom(eLoadContents page, bool startsByItself) {
    OpenPage(page, startsByItself ? GameRoomUi::kAutoStart : "");
}

// Whether a popup may open now. It may not while a page loads, because the page would close it, nor while
// another popup is open, because the new one would close that.
bool MayOpenPopup() {
    const auto lobby = LobbyScene::instance();
    const bool isPageLoading = Ui::current && Ui::current->isInputBlocked;
    return lobby && !isPageLoading && !lobby->uiContentsLoader->IsOpenPopup();
}

}  // namespace

// ---- the page ----

// Opens the page and fills it with the player's profile and clan. `showStartFunc` runs when the page becomes
// visible.
void LobbyMain::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    ShowStoreButtons();
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
    UpdateUI_Profile();
    ServiceManager::Instance().localizing.onLanguageChanged.Add({this, &LobbyMain::UpdateTexts});
    if (AreClansAvailable()) FollowClanChanges();
    UpdateUI_Clan();
    ShowGuidButton();  // hints for beginners, and a mark if a bought package has a reward to claim
}

// Shows the buttons that lead into the shop. They are hidden on iOS.
void LobbyMain::ShowStoreButtons() {
    const bool hasStore = ServiceManager::Instance().servicePlatform != eServicePlatform::mobile_ios;
    for (const auto& button : {storeBtn, specialBtn})
        if (button) button->SetActive(hasStore);
}

// Connects to the clan server, and updates the shown clan whenever that server reports a change.
void LobbyMain::FollowClanChanges() {
    constexpr int kIgnored = -1;  // ConnectClanHub() doesn't use its argument
    Clan_Interwork::Instance()._clanHub._LobbyClanUiUpdate = {this, &LobbyMain::UpdateUI_Clan};
    Clan_Interwork::ConnectClanHub(kIgnored);
}

// Shows the page with the player's character, and whatever is new: mail, items, events and daily rewards.
// Returns false if the page is shown already.
bool LobbyMain::Show() {
    const bool beginsToShow = UiContents::Show();
    if (!beginsToShow) return false;
    LobbyScene::instance()->Show3DCharacter_lobbymain();
    MarkMenuButtons();
    if (lobbyEventUI) lobbyEventUI->Show();
    AttendanceEventDataHandler::Instance().Init();  // forgets the daily rewards; they may be out of date
    OpenRewardPopups();
    return true;
}

// Marks the menu buttons for mail, shop and inventory if there is something new.
void LobbyMain::MarkMenuButtons() {
    bool& hasNewMail = Define::isNewMail();
    if (hasNewMail) {
        hasNewMail = false;  // the mark itself stays until the player presses the button
        LobbyScene::AddNewEventIndicator("mail");
    }
    LobbyScene::instance()->MarkNewItems();
}

void LobbyMain::Hide() {
    UiContents::Hide();
    if (lobbyEventUI) lobbyEventUI->Hide();
    if (const auto lobby = LobbyScene::instance()) lobby->Hide3DCharacter();
}

// Reacts to what can change while the page is open: another player wants to play, new daily rewards come at
// midnight, or the player gets experience.
void LobbyMain::OnFrame() {
    if (!MayOpenPopup()) return;
    // MatchFinder has found another player, and the player has agreed to join him. An open message doesn't
    // delay that, because the other player is waiting.
    if (MatchFinder::Instance().ConsumeJoinRequest()) return StartQuickMatch();
    const bool isMessageOpen = PopupManager::IsShowingPopup();
    if (isMessageOpen) return;  // the player has to answer it first
    const bool hasNewDailyRewards = OpenEventManager::Instance().isNewDay;
    if (hasNewDailyRewards) return OpenRewardPopups();
    if (!IsExperienceShown()) ShowNewExperience();
}

// Whether the page shows the player's present experience.
bool LobbyMain::IsExperienceShown() const { return myTotalExp == MyInfo::Instance().CurExp; }

// The player's experience has changed while the page is open. That happens after he has left a match early,
// because he gets the experience only when the match ends.
void LobbyMain::ShowNewExperience() {
    UpdateUI_Profile();
    ShowGuidButton();
    OpenEventManager::Instance().AddAndOpenEvent(eLobbyEvent::levelup);  // a popup, if there is a reward
}

namespace {

// How far the player has come from his level to the next one, from 0 to 1. It is 1 at the highest level.
float LevelProgress(const QivData::ExpInfoTable::Info& level, int experience) {
    if (level.IsMaxLevel()) return 1;
    const auto levelLength = static_cast<float>(level.Value);  // experience from this level to the next
    return static_cast<float>(level.ExpWithinLevel(experience)) / levelLength;
}

}  // namespace

// Shows name, level and progress to the next level, if the player's experience has changed.
void LobbyMain::UpdateUI_Profile() {
    if (IsExperienceShown()) return;
    const int experience = MyInfo::Instance().CurExp;
    myTotalExp = experience;  // the experience that the page shows
    const auto* levels = QivData::GameData::getExpInfoTable();
    if (const auto* level = levels ? levels->FindLevelByExp(experience) : nullptr)
        ShowProfile(*level, experience);
}

void LobbyMain::ShowProfile(const QivData::ExpInfoTable::Info& level, int experience) {
    const float progress = LevelProgress(level, experience);
    nickName->text = MyInfo::Instance().NickName;
    levelValue = level.Level;
    levelProgressBar->value = progress;
    expText->text = level.IsMaxLevel() ? "" : Format("{0}%", static_cast<int>(progress * 100));
    UpdateTexts();  // writes the level
}

// Writes the texts that depend on the language.
void LobbyMain::UpdateTexts() {
    if (levelText) levelText->text = Format(UILabelEx::GetString(text_id::kLevel), levelValue);
    if (lobbyEventUI && lobbyEventUI->Owner().IsActive()) lobbyEventUI->Show();
}

// Shows the player's clan, if he has one and the servers haven't switched off clans.
void LobbyMain::UpdateUI_Clan() {
    if (!clanRoot) return;
    const MyClanInfo& clan = MyClanInfo::Instance();
    const bool hasClan = !clan.Ukey.empty();
    clanRoot->SetActive(AreClansAvailable() && hasClan);
    if (clanName) clanName->text = clan.ClanName;
    if (clanMarkUI) clanMarkUI->SetClanMark(clan.MarkInfo);
}

// Shows beginners which button to press next, and shows a mark if a bought package has a reward to claim.
void LobbyMain::ShowGuidButton() {
    const bool needsTraining = levelValue <= kLastTrainingHintLevel;
    trainingHint->SetActive(needsTraining);
    quickPlayHint->SetActive(!needsTraining && levelValue <= kLastQuickPlayHintLevel);
    if (packageNews) packageNews->SetActive(GrowUpItemList::HasUnclaimedReward());
}

// ---- into a match ----

// Asks the servers for a room with other players.
void LobbyMain::StartQuickMatch() {
    GameHub* const hub = GameHub::Instance();
    if (!hub) return;
    _searchOverlay = SubLoading::Show(UILabelEx::GetString(kSearchingPlayers));
    hub->RequestQuickJoinRoom({this, &LobbyMain::OnQuickJoinRequestResult});
    SendAnalytics("QuickPlay");
}

namespace {

// Opens the room that the servers have found for "Quick match".
void OpenQuickMatchRoom() {
    constexpr float kMessageSeconds = 5;
    // "Quick match" leads into a running match only if the player has lost his connection to that match. He
    // returns to it at once.
    const bool returnsToMatch = GameRoom::currentRoomInfo().State() == eRoom_Playing;
    const bool isFirstInRoom = GameRoom::UsersByKey().Count() == 1;
    if (isFirstInRoom) MessageManager::AddMessage(kFirstInRoom, kMessageSeconds);
    OpenRoom(eLoadContents::quickjoin, returnsToMatch);
}

// Lets the player train against bots when nobody else waits for a match, until MatchFinder reports that
// another player has come.
void TrainWhileSearching() {
    constexpr float kMessageSeconds = 4;
    constexpr bool kStartsByItself = true;
    MessageManager::AddMessage(kNobodyWaiting, kMessageSeconds);
    MatchFinder::Instance().StartSearch();
    OpenRoom(eLoadContents::training, kStartsByItself);
}

}  // namespace

// The servers have answered the search for a match.
void LobbyMain::OnQuickJoinRequestResult(int code) {
    const bool hasFoundRoom = code == eRtn_Success;
    const bool isNobodyWaiting = code == eRtn_Room_User_Go_To_Training;
    _searchOverlay.reset();
    if (hasFoundRoom) return OpenQuickMatchRoom();
    if (isNobodyWaiting) return TrainWhileSearching();
    ShowRoomError(code);
    if (code == eRtn_JoinRoom_Already_Join_User) LobbyScene::instance()->GoBack();
}

void LobbyMain::OnClickUiBtn_Roomlist() {
    GameHub* const hub = GameHub::Instance();
    if (!hub) return Exit();
    hub->RequestRoomList({this, &LobbyMain::OnRoomListRequestResult});
    SendAnalytics("RoomList");
}

void LobbyMain::OnRoomListRequestResult(int code) {
    if (code == eRtn_Success)
        OpenPage(eLoadContents::roomlist);
    else
        ShowRoomError(code);
}

// Opens the training room. The first time, the player can look at the rules there; later the countdown begins
// by itself, so that another round takes one press.
void LobbyMain::OnClickUiBtn_Training() {
    constexpr float kMessageSeconds = 3;
    const bool startsByItself = GameRoom::HasPlayedTraining();
    if (startsByItself) MessageManager::AddMessage(kSameTrainingAgain, kMessageSeconds);
    OpenRoom(eLoadContents::training, startsByItself);
    SendAnalytics("Training");
}

// ---- back into a match that still runs ----

// Fetches the room list, which shows whether the player has left a running match. He may have lost the
// connection, or closed the game during the match.
void LobbyMain::OnStart() {
    if (auto* hub = GameHub::Instance()) hub->RefreshRoomList({this, &LobbyMain::OfferRejoin});
}

// Asks the player whether to return to his match, if the room list has one. If he refuses, the server is
// told, so that the other players don't wait for him.
void LobbyMain::OfferRejoin() {
    const auto& rooms = RoomList::sDataList();
    const auto room = std::ranges::find(rooms, static_cast<int>(CanRejoin), &RoomList::Room::JoinOption);
    if (room == rooms.end()) return;
    const int roomNumber = room->Number();
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, kRejoinQuestion,
                                  {this, [this, roomNumber] { RejoinMatch(roomNumber); }},
                                  &Game_Interwork::update_EXIT_WORLD);
}

// Enters the room whose match the player has left. The room's page then joins the match by itself.
void LobbyMain::RejoinMatch(int roomNumber) {
    constexpr bool kJoinsMatchAtOnce = true;
    const auto onAnswer = [](int code) {
        constexpr float kMessageSeconds = 3;
        const bool isMatchOver = code == eRtn_JoinRoom_EmptyRoom;  // no room is left to join
        if (code == eRtn_Success)
            OpenRoom(eLoadContents::joinroom, kJoinsMatchAtOnce);
        else if (isMatchOver)
            MessageManager::ShowError(text_id::kMatchIsOver, kMessageSeconds);
        else
            ShowRoomError(code);
    };
    // Players who return to their match need no password, even if the room has one.
    if (auto* hub = GameHub::Instance()) hub->RequestJoinRoom(roomNumber, /*password=*/"", {this, onAnswer});
}

// ---- the other buttons ----

void LobbyMain::OnClickUiBtn_Profile() {
    const auto lobby = LobbyScene::instance();
    if (lobby->IsOpenPopupContent(eLoadContents::profile)) return;
    lobby->OpenPopupPage(eLoadContents::profile);
    SendAnalytics("Profile");
}

void LobbyMain::OnClickUiBtn_QuickStore() { LobbyScene::instance()->OnClickUiBtn_store(); }

void LobbyMain::OnClickUiBtn_Clan() { LobbyScene::instance()->OnClickUiBtn_clan(); }

void LobbyMain::OnClickUiBtn_PackageShop() { OpenPage(eLoadContents::packageShop); }
