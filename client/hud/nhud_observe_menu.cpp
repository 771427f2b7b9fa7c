#include "client/hud/nhud_observe_menu.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/ui_widgets.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_object_marke_manager.h"
#include "client/hud/nhud_tab_board.h"
#include "client/match/game_mode.h"
#include "client/match/match_events.h"
#include "client/net/protocol/round_protocol.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/core/random.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"
#include "engine/ui/button.h"
#include "engine/ui/grid.h"
#include "engine/ui/progress_bar.h"
#include "engine/ui/tween.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using hud::SetActive, hud::SetText;

FIELDS(ObserverUserProp, void, _playerBtn, _userNameLabel, _userKDLabel, _userWeapon, _userHpBar,
       _selectedSprite)
FIELDS(ObserverUserInfo, void, _userHpLabel, _userApLabel, _userNameLabel, _weaponName, _userWeaponTexture)
FIELDS(NHUDObserveMenu, NHUDBase, _originRedProp, _originBlueProp, _redBtnRoot, _blueBtnRoot, _UserInfoUi,
       _changePVObserverBtn, _changeGVObserverBtn, _userLeftBtn, _userRightBtn, _pvObserverSelected,
       _gvObserverSelected, _userPropTweener, _openBtn, _closeBtn, _helpPopupCloseBtn, _helpPopup, _uiDrag,
       _showMenuTrigger, _showTabBoardTrigger)
REGISTER_COMPONENT(ObserverUserProp)
REGISTER_COMPONENT(ObserverUserInfo)
REGISTER_COMPONENT(NHUDObserveMenu)

namespace {

constexpr bool kFirstPerson = true, kThirdPerson = false;  // for ChangeObserverView
constexpr bool kDownTheList = true, kUpTheList = false;    // for MoveToNextPlayer

GameCameraManager& CameraManager() { return GameCameraManager::Instance(); }

// Returns the next living player to watch. If nobody else is alive, returns the player who is already
// watched, or null if that player is dead, too.
Ref<Game3rdPlayer> NextLivingPlayer() {
    const auto next =
        hud::Mode() ? hud::Mode()->GetSurvivalNext3rdPlayer(CameraManager().currentPlayer) : nullptr;
    if (next) return next;
    const auto watched = hud::WatchedPlayer();
    return watched && !watched->IsDead ? watched : nullptr;
}

// Shows the picture of the player's weapon unless the picture shows that weapon already.
void ShowWeapon(const Ref<Picture>& picture, const Game3rdPlayer& player, int& shownWeaponID) {
    if (!player.curWeaponInfo || shownWeaponID == player.curWeaponItemID) return;
    shownWeaponID = player.curWeaponItemID;
    hud::ShowPicture(picture, player.curWeaponInfo->szHudIcon);
}

void ShowScores(bool shown) {
    const auto board = NHUDManager::Find<NHUDTabBoard>();
    if (board) shown ? board->Show() : board->Hide();
}

}  // namespace

// ---- the state of a player ----

// Shows the player's name, kills, health and weapon in the row.
void ObserverUserProp::UpdateUser(const Game3rdPlayer& player, bool isWatched) {
    constexpr Colour kDeadGrey{0.5f, 0.5f, 0.5f, 1};
    constexpr float kFullHealth = 100;
    const ReplicationData& state = player.replicationData;
    SetText(_userNameLabel, player.strUserName);
    hud::SetColour(_userNameLabel, player.IsDead ? kDeadGrey : hud::kWhite);
    SetText(_userKDLabel, Format("{0}/{1}", state._kill, state._death));
    if (_userHpBar) _userHpBar->value = player.IsDead ? 0 : static_cast<float>(state._hp) / kFullHealth;
    ShowWeapon(_userWeapon, player, _shownWeaponID);
    SetActive(_selectedSprite, isWatched);
}

void ObserverUserInfo::UpdateUser(const Game3rdPlayer& player) {
    const int health = player.replicationData._hp, armour = player.replicationData._ap;
    SetText(_userNameLabel, player.strUserName);
    SetText(_userHpLabel, std::to_string(std::max(health, 0)));
    SetText(_userApLabel, std::to_string(std::max(armour, 0)));
    SetText(_weaponName, hud::ItemName(player.curWeaponItemID));
    ShowWeapon(_userWeaponTexture, player, _shownWeaponID);
}

// ---- the menu ----

// Prepares the menu for a match. The buttons that change the camera have no effect until a round begins,
// because until then there is no player to observe.
void NHUDObserveMenu::OnInit() {
    BindButtons();
    BindTouchAreas();
    for (const auto& rowTemplate : {_originRedProp, _originBlueProp}) SetActive(rowTemplate, false);
    SetActive(_UserInfoUi, false);
    SetActive(_openBtn, false);  // the lists of players are open at first
    DisableInteract();
}

// Connects the buttons with their actions. "PV" stands for the first-person view, "GV" for the third-person
// view.
void NHUDObserveMenu::BindButtons() {
    const auto onClick = [this](const Ref<Button>& button, auto action) {
        if (button) button->onClick.Add({this, action});
    };
    onClick(_changePVObserverBtn, [this] { ChangeObserverView(kFirstPerson); });
    onClick(_changeGVObserverBtn, [this] { ChangeObserverView(kThirdPerson); });
    onClick(_userLeftBtn, [this] { MoveToNextPlayer(kUpTheList); });
    onClick(_userRightBtn, [this] { MoveToNextPlayer(kDownTheList); });
    onClick(_openBtn, [this] { OnClickListShowBtn(true); });
    onClick(_closeBtn, [this] { OnClickListShowBtn(false); });
    onClick(_helpPopupCloseBtn, [this] { _helpPopup->Close(); });
}

// Connects the touch areas: one opens the menu, one shows the scores while it is held, and dragging over the
// screen turns the third-person camera.
void NHUDObserveMenu::BindTouchAreas() {
    if (_showMenuTrigger)
        _showMenuTrigger->onClick.Add({this, [] { MatchEvents::Instance().menuRequested(); }});
    if (_showTabBoardTrigger) {
        _showTabBoardTrigger->onPress.Add({this, [] { ShowScores(true); }});
        _showTabBoardTrigger->onRelease.Add({this, [] { ShowScores(false); }});
    }
    if (_uiDrag) _uiDrag->onDragPosition = {this, &NHUDObserveMenu::Rotate3rdCamera};
}

// After a round, the observer can't choose players until the next round, which starts in first person again.
void NHUDObserveMenu::AddPacketListner() {
    if (!GameCameraManager::isObserverTeam()) return;
    const auto onRoundOver = [this](const auto&) {
        DisableInteract();
        _currentObserveMode = CameraState::Max;  // none, so that the next round begins in first person
    };
    Subscribe<SYNC_ROUND_END>("SYNC_ROUND_END", onRoundOver);
    Subscribe<SYNC_GAME_END>("SYNC_GAME_END", onRoundOver);
}

// Slides the lists of players in or out.
void NHUDObserveMenu::SetListsOpen(bool isOpen) {
    for (const auto& tween : _userPropTweener)
        if (tween) tween->Play(isOpen);
    SetActive(_openBtn, !isOpen);
    SetActive(_closeBtn, isOpen);
}

// ---- the lists of players ----

NHUDObserveMenu::Row NHUDObserveMenu::FindUserProp(int index) const {
    const auto found =
        std::ranges::find_if(_userProps, [&](const Row& row) { return row->targetUserIndex == index; });
    return found == _userProps.end() ? nullptr : *found;
}

// A player has joined: adds a row to the list of their team, and a name tag over their head.
void NHUDObserveMenu::AddUser(const Game3rdPlayer& player) {
    const auto& rowTemplate = player.team == hud::kRedTeam ? _originRedProp : _originBlueProp;
    const auto& teamList = player.team == hud::kRedTeam ? _redBtnRoot : _blueBtnRoot;
    if (!rowTemplate || !teamList) return;
    const Row row = Copy(&rowTemplate->Owner(), &teamList->Owner())->Get<ObserverUserProp>();
    AddRow(row, player.playerIndex);
    if (const auto nameTags = NHUDManager::Find<NHUDObjectMarkeManager>())
        nameTags->AddUserName(player.playerIndex);
}

// Adds the row of a player. A click on the row lets the camera follow the player. For the player who is
// watched already, a click does nothing, because it would turn the third-person camera back to its first
// direction.
void NHUDObserveMenu::AddRow(const Row& row, int characterIndex) {
    const auto watchPlayer = [this, characterIndex] {
        if (!hud::IsWatched(characterIndex)) MoveToPlayer(characterIndex);
    };
    row->targetUserIndex = characterIndex;
    if (row->_playerBtn) row->_playerBtn->onClick.Add({this, watchPlayer});
    row->Owner().SetActive(true);
    _userProps.push_back(row);
}

static void SetNameTagShown(int playerIndex, bool isShown) {
    if (const auto nameTags = NHUDManager::Find<NHUDObjectMarkeManager>())
        nameTags->SetUserNameShow(playerIndex, isShown);
}

// Removes the row of a player who has left. If the camera followed that player, it moves on to the next one.
// When nobody is left, the observer leaves the match, too.
void NHUDObserveMenu::RemoveUser(ObserverUserProp& row) {
    const bool wasWatched = hud::IsWatched(row.targetUserIndex);
    SetNameTagShown(row.targetUserIndex, false);
    Destroy(&row.Owner());
    std::erase(_userProps, &row);
    if (!wasWatched) return;
    if (hud::Mode()->GetRemainPlayablePlayerCount() <= 0)
        Define::QivClient()->OnExitWorld(QivClient::eReasonExit_Btn);
    else
        WatchNextPlayer();
}

void NHUDObserveMenu::OnUpdate() {
    if (!hud::Mode() || !IsShown() || !GameCameraManager::isObserverTeam()) return;
    AddNewPlayers();
    HideNameTagsUnderLists();
    UpdateRows();
    UpdateWatchedPlayer();
}

void NHUDObserveMenu::AddNewPlayers() {
    for (const auto& [index, player] : hud::Players()) {
        const bool isPlaying = player && player->team != Game3rdPlayer::OBSERVER_TEAM;
        if (isPlaying && !FindUserProp(index)) AddUser(*player);
    }
}

// While the lists of players are open, no name tag shows under the lists.
void NHUDObserveMenu::HideNameTagsUnderLists() {
    const auto nameTags = NHUDManager::Find<NHUDObjectMarkeManager>();
    if (!nameTags) return;
    const bool areListsOpen = _closeBtn && _closeBtn->Owner().IsLocallyActive();
    nameTags->occludingWidgets.clear();
    if (areListsOpen) nameTags->occludingWidgets = {_redBtnRoot, _blueBtnRoot};
}

// Updates the row and the name tag of each player, and removes the rows of players who have left. The watched
// player and the dead have no name tag.
void NHUDObserveMenu::UpdateRows() {
    const auto rows = _userProps;  // a copy, because RemoveUser changes the list
    for (const Row& row : rows) {
        const auto player = hud::FindPlayer(row->targetUserIndex);
        if (!player) {
            RemoveUser(*row);
            continue;
        }
        const bool isWatched = hud::IsWatched(player->playerIndex);
        const bool needsNameTag = !isWatched && !player->IsDead;
        row->UpdateUser(*player, isWatched);
        SetNameTagShown(player->playerIndex, needsNameTag);
    }
}

// Shows the state of the watched player. When that player dies, the camera moves on to another one. After the
// end of the round, the camera stays with the dead player and only changes to the death camera.
void NHUDObserveMenu::UpdateWatchedPlayer() {
    const auto watched = hud::WatchedPlayer();
    SetActive(_UserInfoUi, bool(watched));
    if (watched && _UserInfoUi) _UserInfoUi->UpdateUser(*watched);
    const bool isAlive = watched && !watched->IsDead;
    if (isAlive) return;
    if (_canInteract) {
        if (!_changeNextObserver.IsRunning()) _changeNextObserver = RunCoroutine(DieObserverChange());
    } else if (watched && CameraManager().currentState == CameraState::ObservePV) {
        CameraManager().SetCameraMode(CameraState::DeadCam);
    }
}

// ---- which player the camera follows, and from where ----

void NHUDObserveMenu::OnRoundStartReady() {
    _canInteract = true;
    if (_currentObserveMode == CameraState::Max) _currentObserveMode = CameraState::ObservePV;
    OnUpdate();
    if (_userProps.empty()) return;
    const int randomRow = Random::Instance().NextInt(0, static_cast<int>(_userProps.size()));
    MoveToPlayer(_userProps[static_cast<std::size_t>(randomRow)]->targetUserIndex);
}

// Follows this player, in first or third person as the observer has chosen.
void NHUDObserveMenu::MoveToPlayer(int index) {
    const auto player = hud::FindPlayer(index);
    if (!_canInteract || !player || player->IsDead) return;
    _changeNextObserver.Stop();
    CameraManager().thirdCameraRotation = {0, 0};
    CameraManager().SetPlayer(index, _currentObserveMode);
    const bool isFirstPerson = _currentObserveMode == CameraState::ObservePV;
    SetActive(_pvObserverSelected, isFirstPerson);
    SetActive(_gvObserverSelected, !isFirstPerson);
}

// Follows the next living player in the order of the rows, or the previous one.
void NHUDObserveMenu::MoveToNextPlayer(bool isDownTheList) {
    const int count = static_cast<int>(_userProps.size());
    const auto currentRow = FindUserProp(CameraManager().currentPlayer);
    const int current = static_cast<int>(std::ranges::find(_userProps, currentRow) - _userProps.begin());
    for (int step = 1; step < count; ++step) {
        const int next = (current + (isDownTheList ? step : count - step)) % count;
        const auto player = hud::FindPlayer(_userProps[static_cast<std::size_t>(next)]->targetUserIndex);
        if (player && !player->IsDead) return MoveToPlayer(player->playerIndex);
    }
}

// Changes between the first-person view (PV) and the third-person view (GV).
void NHUDObserveMenu::ChangeObserverView(bool isFirstPerson) {
    const CameraState view = isFirstPerson ? CameraState::ObservePV : CameraState::ObserveGV;
    if (!_canInteract || _currentObserveMode == view) return;
    _currentObserveMode = view;
    MoveToPlayer(CameraManager().currentPlayer);
}

void NHUDObserveMenu::Rotate3rdCamera(const glm::vec2& drag) {
    constexpr float kDegreesPerPixel = 0.25f, kMaxPitch = 85;
    if (_currentObserveMode != CameraState::ObserveGV) return;
    glm::vec2& rotation = CameraManager().thirdCameraRotation;
    const float pitch = std::clamp(rotation.x - drag.y * kDegreesPerPixel, -kMaxPitch, kMaxPitch);
    const float yaw = rotation.y + drag.x * kDegreesPerPixel;
    rotation = {pitch, yaw};
}

// ---- keyboard and mouse ----

void NHUDObserveMenu::OnFrame() {
    if (!IsShown() || !GameCameraManager::isObserverTeam()) return;
    CheckKeyPress();
    CheckMouseClick();
}

// Observers need the mouse pointer for the lists, except while the mouse turns the third-person camera.
bool NHUDObserveMenu::NeedsCursor() const {
    const bool isHelpOpen = _helpPopup && _helpPopup->IsOpen();
    const bool mouseTurnsCamera =
        _mouseTurnsThirdPerson && _currentObserveMode == CameraState::ObserveGV && !isHelpOpen;
    return GameCameraManager::isObserverTeam() && !mouseTurnsCamera;
}

// T and Y change the view, H shows the help, and Caps Lock lets the mouse turn the third-person camera.
void NHUDObserveMenu::CheckKeyPress() {
    const Controls& controls = Controls::Instance();
    if (controls.WasPressed('t')) ChangeObserverView(kFirstPerson);
    if (controls.WasPressed('y')) ChangeObserverView(kThirdPerson);
    if (controls.WasPressed('h') && _helpPopup) _helpPopup->ShowOnKeyPress();
    if (controls.WasPressed(keys::CapsLock) && _currentObserveMode == CameraState::ObserveGV)
        _mouseTurnsThirdPerson = !_mouseTurnsThirdPerson;
    if (!controls.isCursorLocked) return;
    if (controls.WasPressed(keys::Mouse0)) MoveToNextPlayer(kUpTheList);
    if (controls.WasPressed(keys::Mouse1)) MoveToNextPlayer(kDownTheList);
}

void NHUDObserveMenu::CheckMouseClick() {
    const Controls& controls = Controls::Instance();
    if (controls.isCursorLocked) Rotate3rdCamera({controls.Axis("Mouse X"), controls.Axis("Mouse Y")});
}

void NHUDObserveMenu::WatchNextPlayer() {
    if (const auto next = NextLivingPlayer()) MoveToPlayer(next->playerIndex);
}

// Shows how the watched player dies. If they respawn within the time that the mode allows (see
// WaitForRespawn), the camera stays with them; otherwise the camera moves on to the next living player.
Coroutine NHUDObserveMenu::ShowDeathOfWatchedPlayer() {
    if (const auto deadPlayer = hud::WatchedPlayer()) {
        // The third-person view shows the death without a change of the camera.
        if (CameraManager().currentState == CameraState::ObservePV)
            CameraManager().SetCameraMode(CameraState::DeadCam);
        co_await hud::Mode()->WaitForRespawn(deadPlayer);
        if (deadPlayer && !deadPlayer->IsDead) co_return MoveToPlayer(deadPlayer->playerIndex);
    }
    co_await Until([] { return bool(NextLivingPlayer()); });
    WatchNextPlayer();
}
