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

void SendAnalytics(const std::string& event) {
    if (auto* analytics = PlatformDependency::Elements::analytics())
        analytics->SendEventMessage(event, {{"NickName", MyInfo::Instance().NickName}});
}

void Open(eLoadContents page) { LobbyScene::instance()->LoadContents(page, ""); }

}  // namespace

// ---- the page ----

void LobbyMain::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    const bool hasStore = ServiceManager::Instance().servicePlatform != eServicePlatform::mobile_ios;
    for (const auto& button : {storeBtn, specialBtn})
        if (button) button->SetActive(hasStore);
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
    UpdateUI_Profile();
    ServiceManager::Instance().localizing.onLanguageChanged.Add({this, &LobbyMain::UpdateTexts});
    if (!DialogPopup::IsCloseContents(eLoadContents::clan)) {
        Clan_Interwork::Instance()._clanHub._LobbyClanUiUpdate = {this, &LobbyMain::UpdateUI_Clan};
        Clan_Interwork::ConnectClanHub(-1);
    }
    UpdateUI_Clan();
    ShowGuidButton();
}

bool LobbyMain::Show() {
    if (!UiContents::Show()) return false;
    const auto lobby = LobbyScene::instance();
    lobby->Show3DCharacter_lobbymain();
    if (std::exchange(Define::isNewMail(), false)) LobbyScene::AddNewEventIndicator("mail");
    lobby->SetLobbyMainIndicator();
    if (lobbyEventUI) lobbyEventUI->Show();
    AttendanceEventDataHandler::Instance().Init();
    OpenEventManager::Instance().InitOpenEvent();
    return true;
}

void LobbyMain::Hide() {
    UiContents::Hide();
    if (lobbyEventUI) lobbyEventUI->Hide();
    if (const auto lobby = LobbyScene::instance()) lobby->Hide3DCharacter();
}

// Where a match was left as it ended, what it brings may be known only now. And a day may begin.
void LobbyMain::OnFrame() {
    const auto lobby = LobbyScene::instance();
    // It would be closed by a page that is on its way, and would close what he has open.
    if (!lobby || (Ui::current && Ui::current->blocked) || lobby->uiContentsLoader->IsOpenPopup()) return;
    if (MatchFinder::Instance().ConsumeJoinRequest()) return OnClickUiBtn_QuickPlay();
    if (PopupManager::IsShowingPopup()) return;  // he answers first
    auto& events = OpenEventManager::Instance();
    if (events.isNewDay) return events.InitOpenEvent();
    if (myTotalExp == MyInfo::Instance().CurExp) return;
    UpdateUI_Profile();
    ShowGuidButton();
    events.AddAndOpenEvent(eLobbyEvent::levelup);
}

void LobbyMain::UpdateUI_Profile() {
    const MyInfo& my = MyInfo::Instance();
    const auto* levels = QivData::GameData::getExpInfoTable();
    const auto* level = levels ? levels->LevelOf(my.CurExp) : nullptr;
    if (std::exchange(myTotalExp, my.CurExp) == my.CurExp || !level) return;
    nickName->text = my.NickName;
    levelValue = level->Level;
    const bool isHighest = level->IsMaxLevel();
    const float part =
        isHighest ? 1
                  : static_cast<float>(level->ExpWithinLevel(my.CurExp)) / static_cast<float>(level->Value);
    levelProgressBar->value = part;
    expText->text = isHighest ? "" : Format("{0}%", static_cast<int>(part * 100));
    UpdateTexts();
}

void LobbyMain::UpdateTexts() {
    if (levelText) levelText->text = Format(UILabelEx::GetString(text_id::kLevel), levelValue);
    if (lobbyEventUI && lobbyEventUI->Owner().IsActive()) lobbyEventUI->Show();
}

void LobbyMain::UpdateUI_Clan() {
    if (!clanRoot) return;
    const MyClanInfo& mine = MyClanInfo::Instance();
    clanRoot->SetActive(!DialogPopup::IsCloseContents(eLoadContents::clan) && !mine.Ukey.empty());
    if (clanName) clanName->text = mine.ClanName;
    if (clanMarkUI) clanMarkUI->SetClanMark(mine.MarkInfo);
}

void LobbyMain::ShowGuidButton() {
    trainingHint->SetActive(levelValue < 4);
    quickPlayHint->SetActive(levelValue == 4 || levelValue == 5);
    if (packageNews) packageNews->SetActive(GrowUpItemList::HasUnclaimedReward());
}

// ---- into a match ----

void LobbyMain::OnClickUiBtn_QuickPlay() {
    GameHub* const rooms = GameHub::Instance();
    if (!rooms) return;
    constexpr int kLooksForOthers = 110871;
    _searchOverlay = SubLoading::Show(UILabelEx::GetString(kLooksForOthers));
    rooms->RequestQuickJoinRoom({this, &LobbyMain::OnQuickJoinRequestResult});
    SendAnalytics("QuickPlay");
}

void LobbyMain::OnQuickJoinRequestResult(int code) {
    _searchOverlay.reset();
    if (code == eRtn_Success) {
        constexpr int kTheyFindYou = 110862;
        // His own match, which he had lost.
        const bool goesOn = GameRoom::currentRoomInfo().S == eRoom_Playing;
        if (GameRoom::sData().Count() == 1) MessageManager::AddMessage(kTheyFindYou, 5);
        return LobbyScene::instance()->LoadContents(eLoadContents::quickjoin,
                                                    goesOn ? GameRoomUi::kAutoStart : "");
    }
    if (code == eRtn_Room_User_Go_To_Training) {
        constexpr int kNobodyWaits = 110854;
        MessageManager::AddMessage(kNobodyWaits, 4);
        MatchFinder::Instance().StartSearch();
        return LobbyScene::instance()->LoadContents(eLoadContents::training, GameRoomUi::kAutoStart);
    }
    ShowRoomError(code);
    if (code == eRtn_JoinRoom_Already_Join_User) LobbyScene::instance()->ContentsToBack();
}

void LobbyMain::OnClickUiBtn_Roomlist() {
    GameHub* const rooms = GameHub::Instance();
    if (!rooms) return Exit();
    rooms->RequestRoomList({this, &LobbyMain::OnRoomListRequestResult});
    SendAnalytics("RoomList");
}

void LobbyMain::OnRoomListRequestResult(int code) {
    if (code == eRtn_Success)
        Open(eLoadContents::roomlist);
    else
        ShowRoomError(code);
}

// Another round is one press away; the first shows what can be chosen.
void LobbyMain::OnClickUiBtn_Training() {
    constexpr int kAsLastTime = 110864;
    const bool startsByItself = GameRoom::HasPlayedTraining();
    if (startsByItself) MessageManager::AddMessage(kAsLastTime, 3);
    LobbyScene::instance()->LoadContents(eLoadContents::training,
                                         startsByItself ? GameRoomUi::kAutoStart : "");
    SendAnalytics("Training");
}

// ---- back into a match ----

// It runs on without him, since his line broke or his game ended.
void LobbyMain::OnStart() {
    if (auto* rooms = GameHub::Instance()) rooms->RefreshRoomList({this, &LobbyMain::OfferRejoin});
}

void LobbyMain::OfferRejoin() {
    constexpr int kNotice = 620, kGoBack = 110861;
    const auto& rooms = RoomList::sDataList();
    const auto lost = std::ranges::find(rooms, static_cast<int>(CanRejoin), &RoomList::Room::GST);
    if (lost == rooms.end()) return;
    const int number = lost->RN;
    // Who doesn't want to hasn't to be waited for.
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, kNotice, kGoBack,
                                  {this, [this, number] { RejoinMatch(number); }},
                                  &Game_Interwork::update_EXIT_WORLD);
}

void LobbyMain::RejoinMatch(int roomNo) {
    const auto answered = [](int code) {
        constexpr int kIsOver = 300432;
        if (code == eRtn_Success)
            LobbyScene::instance()->LoadContents(eLoadContents::joinroom, GameRoomUi::kAutoStart);
        else if (code == eRtn_JoinRoom_EmptyRoom)
            MessageManager::ShowError(kIsOver, 3);
        else
            ShowRoomError(code);
    };
    if (auto* rooms = GameHub::Instance()) rooms->RequestJoinRoom(roomNo, "", {this, answered});
}

// ---- the other buttons ----

void LobbyMain::OnClickUiBtn_Profile() {
    const auto lobby = LobbyScene::instance();
    if (lobby->IsOpenPopupContent(eLoadContents::profile)) return;
    lobby->LoadContents_popup(eLoadContents::profile, "");
    SendAnalytics("Profile");
}

void LobbyMain::OnClickUiBtn_QuickStore() { LobbyScene::instance()->OnClickUiBtn_store(); }

void LobbyMain::OnClickUiBtn_Clan() { LobbyScene::instance()->OnClickUiBtn_clan(); }

void LobbyMain::OnClickUiBtn_PackageShop() {
    LobbyScene::instance()->LoadContents(eLoadContents::packageShop, "");
}
