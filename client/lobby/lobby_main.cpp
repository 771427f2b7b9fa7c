#include "client/lobby/lobby_main.h"

#include "client/core/define.h"
#include "client/core/ui/dialog_popup.h"
#include "client/core/ui/message_manager.h"
#include "client/data/tables/game_data.h"
#include "client/items/events/attendance.h"
#include "client/items/events/open_event_manager.h"
#include "client/lobby/lobby_scene.h"
#include "client/lobby/rooms/game_room_ui.h"
#include "client/lobby/rooms/room_errors.h"
#include "client/login/my_info.h"
#include "client/login/platform/platform_dependency.h"
#include "client/login/service_manager.h"
#include "client/net/game_hub.h"
#include "client/net/manager.h"
#include "client/net/protocol/return_type.h"
#include "client/social/clan/clan_interwork.h"
#include "client/social/clan/clan_mark_ui.h"
#include "client/social/clan/my_clan_info.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivSignalR::GameHub;

FIELDS(LobbyMain, UiContents, nickName, levelText, expText, clanName, levelProgressBar, storeBtn, specialBtn,
       clanRoot, clanMarkUI, trainingHint, quickPlayHint, lobbyEventUI)
METHODS(LobbyMain, OnClickUiBtn_QuickPlay, OnClickUiBtn_Roomlist, OnClickUiBtn_Training, OnClickUiBtn_Profile,
        OnClickUiBtn_QuickStore, OnClickUiBtn_PackageShop, OnClickUiBtn_Clan)
REGISTER_COMPONENT(LobbyMain)

namespace {

// None before the hubs are made.
GameHub* Rooms() { return dynamic_cast<GameHub*>(QivSignalR::Manager::GetHub(QivSignalR::eHubType::game)); }

void TellAnalytics(const std::string& event) {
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
    ServiceManager::Instance().localizing.onTexts.Add({this, &LobbyMain::UpdateTexts});
    if (!DialogPopup::IsCloseContents(eLoadContents::clan)) {
        Clan_Interwork::Now()._clanHub._LobbyClanUiUpdate = {this, &LobbyMain::UpdateUI_Clan};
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

void LobbyMain::UpdateUI_Profile() {
    const MyInfo& my = MyInfo::Instance();
    const auto* levels = QivData::GameData::getExpInfoTable();
    const auto* level = levels ? levels->LevelOf(my.CurExp) : nullptr;
    if (myTotalExp == my.CurExp || !level) return;
    myTotalExp = my.CurExp;
    nickName->text = my.NickName;
    levelValue = level->Level;
    const float part = level->Value > 0 ? static_cast<float>(my.CurExp + level->Value - level->Max_Value) /
                                              static_cast<float>(level->Value)
                                        : 0;
    levelProgressBar->value = part;
    expText->text = Format("{0}%", static_cast<int>(part * 100));
    UpdateTexts();
}

void LobbyMain::UpdateTexts() {
    if (levelText) levelText->text = Format(UILabelEx::GetString(100455), levelValue);
    if (lobbyEventUI && lobbyEventUI->Owner().Active()) lobbyEventUI->Show();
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
}

// ---- into a match ----

void LobbyMain::OnClickUiBtn_QuickPlay() {
    GameHub* const rooms = Rooms();
    if (!rooms) return;
    rooms->RequestQuickJoinRoom({this, &LobbyMain::OnQuickJoinRequestResult});
    TellAnalytics("QuickPlay");
}

void LobbyMain::OnQuickJoinRequestResult(int code) {
    if (code == eRtn_Success) return Open(eLoadContents::quickjoin);
    if (code == eRtn_Room_User_Go_To_Training) {
        constexpr int kNobodyWaits = 110854;
        MessageManager::AddMessage(kNobodyWaits, 4);
        return LobbyScene::instance()->LoadContents(eLoadContents::training, GameRoomUi::kStart);
    }
    ShowRoomError(code);
    if (code == eRtn_JoinRoom_Already_Join_User) LobbyScene::instance()->ContentsToBack();
}

void LobbyMain::OnClickUiBtn_Roomlist() {
    GameHub* const rooms = Rooms();
    if (!rooms) return Exit();
    rooms->RequestRoomList({this, &LobbyMain::OnRoomListRequestResult});
    TellAnalytics("RoomList");
}

void LobbyMain::OnRoomListRequestResult(int code) {
    if (code == eRtn_Success)
        Open(eLoadContents::roomlist);
    else
        ShowRoomError(code);
}

void LobbyMain::OnClickUiBtn_Training() {
    Open(eLoadContents::training);
    TellAnalytics("Training");
}

// ---- the other buttons ----

void LobbyMain::OnClickUiBtn_Profile() {
    const auto lobby = LobbyScene::instance();
    if (lobby->IsOpenPopupContent(eLoadContents::profile)) return;
    lobby->LoadContents_popup(eLoadContents::profile, "");
    TellAnalytics("Profile");
}

void LobbyMain::OnClickUiBtn_QuickStore() { LobbyScene::instance()->OnClickUiBtn_store(); }

void LobbyMain::OnClickUiBtn_Clan() { LobbyScene::instance()->OnClickUiBtn_clan(); }

void LobbyMain::OnClickUiBtn_PackageShop() {
    LobbyScene::instance()->LoadContents(eLoadContents::packageShop, "");
}
