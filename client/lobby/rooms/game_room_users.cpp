#include "client/lobby/rooms/game_room_users.h"

#include <algorithm>

#include "client/core/qiv_log.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/login/my_info.h"
#include "client/net/protocol/room_protocol.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivData::GameData;
using QivServerCommon::LobbyProtocol::eRoomAllowType;

FIELDS(GameRoomUserSlot, void, UserStateGird, RoomMasterIcon, PlayingGameRoot, VIPIcon, UserNameLable,
       levelText, Clan, Rank, meSprite)
FIELDS(TDUserviewer, void, _redTeamSlotRoot, _blueTeamSlotRoot, _observerTeamSlotRoot, _changeTeamRedBtn,
       _changeTeamBlueBtn, _changeTeamObserverBtn, _allowObserverUi, _allowObserverCheckBox,
       _allowObserverLockUi, _allowObserverBtn)
FIELDS(GameRoomProgressInfo, void, _gameModeLabel, _gamePvLabel)
REGISTER_COMPONENT(GameRoomUserSlot)
REGISTER_COMPONENT(TDUserviewer)
REGISTER_COMPONENT(GameRoomProgressInfo)

namespace {

enum Team : int { kRed, kBlue, kObservers };

void Show(const Ref<SceneObject>& object, bool shown) {
    if (object) object->SetActive(shown);
}

}  // namespace

// ---- one user ----

void GameRoomUserSlot::UpdateUi(const GameRoom::User* user) {
    Owner().SetActive(user);
    if (!user) return;
    ::Show(RoomMasterIcon, user->RM);
    ::Show(PlayingGameRoot, user->ST == eRoom_Playing);
    ::Show(VIPIcon, user->VIP == 1);
    if (UserStateGird) UserStateGird->LayOutLater();
    const auto* table = GameData::getExpInfoTable();
    const auto* row = table ? table->LevelOf(user->TE) : nullptr;
    if (levelText && row) levelText->text = Format(UILabelEx::GetString(text_id::kLevel), row->Level);
    if (Rank) Rank->UpdateUI(user->TE);
    const bool isMe = user->UKey == MyInfo::Instance().UKey;
    UserNameLable->text = user->NN;
    UserNameLable->colour = isMe ? Colour{0.94509804f, 0.7137255f, 0.1764706f, 1} : Colour{1, 1, 1, 1};
    if (meSprite) meSprite->SetEnabled(isMe);
    if (Clan) Clan->text.clear();
}

// ---- all of them ----

void GameRoomUserViewerBase::SetActive(bool active) { Owner().SetActive(active); }

void GameRoomUserViewerBase::SetupUserSlot(const Slots& slots, Users users) {
    std::ranges::sort(users, {}, &GameRoom::User::SI);
    for (std::size_t i = 0; i < slots.size(); ++i) slots[i]->UpdateUi(i < users.size() ? &users[i] : nullptr);
}

// He stands there once the server says so.
void GameRoomUserViewerBase::OnClickChangeTeamBtn(int team) const {
    const GameRoom::User* const me = GameRoom::me();
    if (!me || me->TI == team || team == -1 || IsCountDownStarted) return;
    if (team == kObservers && GameRoom::currentRoomInfo().AO != 1) return;
    GameRoom::update_change_team(team);
}

void TDUserviewer::SetupUiElements() {
    const auto change = [this](const Ref<Button>& button, int team) {
        if (button) button->onClick.Set({this, [this, team] { OnClickChangeTeamBtn(team); }});
    };
    change(_changeTeamRedBtn, kRed);
    change(_changeTeamBlueBtn, kBlue);
    change(_changeTeamObserverBtn, kObservers);
    if (_allowObserverBtn) _allowObserverBtn->onClick.Set({this, &TDUserviewer::OnClickObserverAllow});
    _redTeamUserSlots = _redTeamSlotRoot->FindAllInDescendants<GameRoomUserSlot>();
    _blueTeamUserSlots = _blueTeamSlotRoot->FindAllInDescendants<GameRoomUserSlot>();
    _observerTeamUserSlots = _observerTeamSlotRoot->FindAllInDescendants<GameRoomUserSlot>();
}

void TDUserviewer::OnUpdatePlayerList(const Users& users) {
    if (users.empty())
        return QivLog::LogError(" *** [ TDUserViewer.OnUpdatePlayerList ] users count is Zero");
    const std::pair<int, const Slots&> teams[] = {
        {kRed, _redTeamUserSlots}, {kBlue, _blueTeamUserSlots}, {kObservers, _observerTeamUserSlots}};
    for (const auto& [team, slots] : teams) {
        Users its;
        std::ranges::copy_if(users, std::back_inserter(its),
                             [team](const auto& user) { return user.TI == team; });
        SetupUserSlot(slots, std::move(its));
    }
}

void TDUserviewer::OnUpdateRoomInfo(const GameRoom::RoomInfo& room) {
    const auto* row = GameRoom::FindModeInfo(room.eMI);
    if (!row) return;
    ::Show(_allowObserverUi, row->CanObserver);
    ::Show(_observerTeamSlotRoot, row->CanObserver);
    if (_changeTeamObserverBtn) {
        _changeTeamObserverBtn->Owner().SetActive(row->CanObserver);
        _changeTeamObserverBtn->SetEnabled(room.AO == 1);
    }
    if (_allowObserverBtn) _allowObserverBtn->SetEnabled(GameRoom::IsMaster());
    for (const auto& button : {_changeTeamRedBtn, _changeTeamBlueBtn})  // bots stay where they are
        if (button) button->SetEnabled(room.RN != GameRoom::sAIRoomNo);
    ::Show(_allowObserverCheckBox, room.AO == 1);
    ::Show(_allowObserverLockUi, room.AO != 1);
}

void TDUserviewer::OnClickObserverAllow() {
    const GameRoom::RoomInfo& room = GameRoom::currentRoomInfo();
    const auto* row = GameRoom::FindModeInfo(room.eMI);
    const bool isMaster = GameRoom::IsMaster();
    if (!IsCountDownStarted && isMaster && row && row->CanObserver)
        GameRoom::req_change_room_allow_type(room.AO != 1, eRoomAllowType::Observer);
}

// ---- a match that runs ----

void GameRoomProgressInfo::SetActive(bool active) { Owner().SetActive(active); }

void GameRoomProgressInfo::SetProgressInfo(int mode, int value) {
    SetActive(true);
    if (_gameModeLabel) _gameModeLabel->text = GetGameModeString(mode);
    _gamePvLabel->text = GetProgressString(mode, value);
}

std::string GameRoomProgressInfo::GetGameModeString(int mode) {
    switch (mode) {
        case ModeIndex_TeamDeath:
            return UILabelEx::GetString(100);
        case ModeIndex_BombMatch:
            return UILabelEx::GetString(101);
        case ModeIndex_SpecialWarfare:
            return UILabelEx::GetString(109);
        case ModeIndex_Eliminate:
            return UILabelEx::GetString(108);
        default:
            return "";
    }
}

std::string GameRoomProgressInfo::GetProgressString(int mode, int value) {
    switch (mode) {
        case ModeIndex_TeamDeath:
        case ModeIndex_DeathMatch:
        case ModeIndex_SpecialWarfare:
            return Format(UILabelEx::GetString(101114), value / 60);
        case ModeIndex_BombMatch:
        case ModeIndex_Eliminate:
            return Format(UILabelEx::GetString(101115), value);
        default:
            return "";
    }
}
