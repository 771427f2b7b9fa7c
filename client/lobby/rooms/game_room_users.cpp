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

constexpr Colour kMyNameColour{0.94509804f, 0.7137255f, 0.1764706f, 1}, kOtherNameColour{1, 1, 1, 1};

// ---- texts ----
constexpr int kTeamDeathMatch = 100, kBombMatch = 101, kElimination = 108, kSpecialWarfare = 109;
constexpr int kMinutesPlayed = 101114;  // "{0} min played"
constexpr int kRoundNumber = 101115;    // "Round {0}"

void Show(const Ref<SceneObject>& object, bool shown) {
    if (object) object->SetActive(shown);
}

}  // namespace

// ---- the place of one user ----

// Shows a user of the room, or hides the place if `user` is null.
void GameRoomUserSlot::UpdateUi(const GameRoom::User* user) {
    Owner().SetActive(user);
    if (!user) return;
    ShowStateIcons(*user);
    ShowLevel(user->TotalExperience());
    ShowName(*user);
    if (Clan) Clan->text.clear();  // the server doesn't send the clans of a room's users
}

// Shows icons for the room's master, for users who play a match now, and for those with premium items.
void GameRoomUserSlot::ShowStateIcons(const GameRoom::User& user) {
    ::Show(RoomMasterIcon, user.IsMaster());
    ::Show(PlayingGameRoot, user.State() == eRoom_Playing);
    ::Show(VIPIcon, user.WearsPremiumItem());
    if (UserStateGird) UserStateGird->LayOutLater();  // closes the gaps between the icons
}

void GameRoomUserSlot::ShowLevel(int experience) {
    const auto* levelTable = GameData::getExpInfoTable();
    const auto* level = levelTable ? levelTable->FindLevelByExp(experience) : nullptr;
    if (levelText && level) levelText->text = Format(UILabelEx::GetString(text_id::kLevel), level->Level);
    if (Rank) Rank->UpdateUI(experience);
}

// Shows the user's nickname. The player's own place is highlighted.
void GameRoomUserSlot::ShowName(const GameRoom::User& user) {
    const bool isMe = user.UKey == MyInfo::Instance().UKey;
    Label& nameLabel = *UserNameLable;
    nameLabel.text = user.Nickname();
    nameLabel.colour = isMe ? kMyNameColour : kOtherNameColour;
    if (meSprite) meSprite->SetEnabled(isMe);
}

// ---- what all viewers have in common ----

void GameRoomUserViewerBase::SetActive(bool active) { Owner().SetActive(active); }

// Shows these users in the order of their slots in the room. Places that are left over are hidden.
void GameRoomUserViewerBase::SetupUserSlot(const Slots& slots, Users users) {
    std::ranges::sort(users, {}, &GameRoom::User::Seat);
    for (std::size_t i = 0; i < slots.size(); ++i) slots[i]->UpdateUi(i < users.size() ? &users[i] : nullptr);
}

// Asks the server to move the player to another team. The screen follows when the server agrees.
void GameRoomUserViewerBase::OnClickChangeTeamBtn(int team) const {
    const GameRoom::User* const me = GameRoom::me();
    constexpr int kNoTeam = -1;
    if (!me || IsCountDownStarted || team == kNoTeam) return;
    const bool isAlreadyInTeam = me->Team() == team;
    if (isAlreadyInTeam) return;
    const bool allowsObservers = GameRoom::currentRoomInfo().AllowsObservers();
    if (team == kObservers && !allowsObservers) return;
    GameRoom::update_change_team(team);
}

// ---- two teams and observers ----

// Connects the buttons and finds the places of each team.
void TDUserviewer::SetupUiElements() {
    const auto bindTeamButton = [this](const Ref<Button>& button, int team) {
        if (button) button->onClick.Set({this, [this, team] { OnClickChangeTeamBtn(team); }});
    };
    bindTeamButton(_changeTeamRedBtn, kRed);
    bindTeamButton(_changeTeamBlueBtn, kBlue);
    bindTeamButton(_changeTeamObserverBtn, kObservers);
    if (_allowObserverBtn) _allowObserverBtn->onClick.Set({this, &TDUserviewer::OnClickObserverAllow});
    _redTeamUserSlots = _redTeamSlotRoot->FindAllInDescendants<GameRoomUserSlot>();
    _blueTeamUserSlots = _blueTeamSlotRoot->FindAllInDescendants<GameRoomUserSlot>();
    _observerTeamUserSlots = _observerTeamSlotRoot->FindAllInDescendants<GameRoomUserSlot>();
}

// Shows each user in the places of his team.
void TDUserviewer::OnUpdatePlayerList(const Users& users) {
    if (users.empty())
        return QivLog::LogError(" *** [ TDUserViewer.OnUpdatePlayerList ] users count is Zero");
    const std::pair<int, const Slots&> slotsByTeam[] = {
        {kRed, _redTeamUserSlots}, {kBlue, _blueTeamUserSlots}, {kObservers, _observerTeamUserSlots}};
    for (const auto& [team, slots] : slotsByTeam) {
        Users teamUsers;
        std::ranges::copy_if(users, std::back_inserter(teamUsers),
                             [team](const auto& user) { return user.Team() == team; });
        SetupUserSlot(slots, std::move(teamUsers));
    }
}

// The room's rules have changed: shows what they mean for observers and for the choice of a team.
void TDUserviewer::OnUpdateRoomInfo(const GameRoom::RoomInfo& room) {
    const auto* mode = GameRoom::FindModeInfo(room.Mode());
    if (!mode) return;
    const bool isTraining = room.Number() == GameRoom::sAIRoomNo;
    UpdateObserverControls(mode->CanObserver, room.AllowsObservers());
    UpdateTeamButtons(isTraining);
}

// Shows the places and buttons for observers if the room's mode can have observers. The master has a button
// that allows them, with a tick or a lock for the present state.
void TDUserviewer::UpdateObserverControls(bool modeHasObservers, bool allowsObservers) {
    ::Show(_allowObserverUi, modeHasObservers);
    ::Show(_observerTeamSlotRoot, modeHasObservers);
    if (const auto& joinObserversButton = _changeTeamObserverBtn) {
        joinObserversButton->Owner().SetActive(modeHasObservers);
        joinObserversButton->SetEnabled(allowsObservers);
    }
    if (_allowObserverBtn) _allowObserverBtn->SetEnabled(GameRoom::IsMaster());
    ::Show(_allowObserverCheckBox, allowsObservers);
    ::Show(_allowObserverLockUi, !allowsObservers);
}

// Players can choose their team, except in a training, whose teams are fixed.
void TDUserviewer::UpdateTeamButtons(bool isTraining) {
    for (const auto& button : {_changeTeamRedBtn, _changeTeamBlueBtn})
        if (button) button->SetEnabled(!isTraining);
}

// The master lets observers into the room, or keeps them out from now on.
void TDUserviewer::OnClickObserverAllow() {
    if (IsCountDownStarted || !GameRoom::IsMaster()) return;
    const GameRoom::RoomInfo& room = GameRoom::currentRoomInfo();
    const auto* mode = GameRoom::FindModeInfo(room.Mode());
    if (mode && mode->CanObserver)
        GameRoom::req_change_room_allow_type(!room.AllowsObservers(), eRoomAllowType::Observer);
}

// ---- the progress of a running match ----

void GameRoomProgressInfo::SetActive(bool active) { Owner().SetActive(active); }

// Shows the mode, and how far the match is: `secondsOrRound` is the number of the round, or in modes without
// rounds the seconds since the match has begun.
void GameRoomProgressInfo::SetProgressInfo(int mode, int secondsOrRound) {
    SetActive(true);
    if (_gameModeLabel) _gameModeLabel->text = GetGameModeString(mode);
    _gamePvLabel->text = GetProgressString(mode, secondsOrRound);  // the label for the progress
}

// Returns the name of the match's mode, which stands above the progress. The text is empty for modes without
// a case here, for example for the death match.
std::string GameRoomProgressInfo::GetGameModeString(int mode) {
    switch (mode) {
        case ModeIndex_TeamDeath:
            return UILabelEx::GetString(kTeamDeathMatch);
        case ModeIndex_BombMatch:
            return UILabelEx::GetString(kBombMatch);
        case ModeIndex_SpecialWarfare:
            return UILabelEx::GetString(kSpecialWarfare);
        case ModeIndex_Eliminate:
            return UILabelEx::GetString(kElimination);
        default:
            return "";
    }
}

// How far the match is, as text: the minutes that were played, or the number of the round. Empty for modes
// that show no progress.
std::string GameRoomProgressInfo::GetProgressString(int mode, int secondsOrRound) {
    constexpr int kSecondsPerMinute = 60;
    switch (mode) {
        case ModeIndex_TeamDeath:
        case ModeIndex_DeathMatch:
        case ModeIndex_SpecialWarfare:
            return Format(UILabelEx::GetString(kMinutesPlayed), secondsOrRound / kSecondsPerMinute);
        case ModeIndex_BombMatch:
        case ModeIndex_Eliminate:
            return Format(UILabelEx::GetString(kRoundNumber), secondsOrRound);
        default:
            return "";
    }
}
