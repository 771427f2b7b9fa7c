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

GameCameraManager& Cameras() { return GameCameraManager::Instance(); }

// The one he follows comes last.
Ref<Game3rdPlayer> NextAlive() {
    const auto next = hud::Mode() ? hud::Mode()->GetSurvivalNext3rdPlayer(Cameras().currentPlayer) : nullptr;
    const auto watched = hud::WatchedPlayer();
    return next || !watched || watched->IsDead ? next : watched;
}

void ShowWeapon(const Ref<Picture>& picture, const Game3rdPlayer& player, int& shown) {
    if (player.curWeaponInfo && std::exchange(shown, player.curWeaponItemID) != player.curWeaponItemID)
        hud::ShowPicture(picture, player.curWeaponInfo->szHudIcon);
}

}  // namespace

// ---- what is shown of a player ----

void ObserverUserProp::UpdateUser(const Game3rdPlayer& player, bool isWatched) {
    const ReplicationData& counts = player.replicationData;
    SetText(_userNameLabel, player.strUserName);
    hud::SetColour(_userNameLabel, player.IsDead ? Colour{0.5f, 0.5f, 0.5f, 1} : hud::kWhite);
    SetText(_userKDLabel, Format("{0}/{1}", counts._kill, counts._death));
    if (_userHpBar) _userHpBar->value = player.IsDead ? 0 : static_cast<float>(counts._hp) / 100;
    ShowWeapon(_userWeapon, player, _shownWeaponID);
    SetActive(_selectedSprite, isWatched);
}

void ObserverUserInfo::UpdateUser(const Game3rdPlayer& player) {
    SetText(_userNameLabel, player.strUserName);
    SetText(_userHpLabel, std::to_string(std::max(player.replicationData._hp, 0)));
    SetText(_userApLabel, std::to_string(std::max(player.replicationData._ap, 0)));
    SetText(_weaponName, hud::ItemName(player.curWeaponItemID));
    ShowWeapon(_userWeaponTexture, player, _shownWeaponID);
}

// ---- the menu ----

void NHUDObserveMenu::OnInit() {
    const auto on = [this](const Ref<Button>& button, auto act) {
        if (button) button->onClick.Add({this, act});
    };
    on(_changePVObserverBtn, [this] { ChangeObserverView(true); });
    on(_changeGVObserverBtn, [this] { ChangeObserverView(false); });
    on(_userLeftBtn, [this] { MoveToNextPlayer(false); });
    on(_userRightBtn, [this] { MoveToNextPlayer(true); });
    on(_openBtn, [this] { OnClickListShowBtn(true); });
    on(_closeBtn, [this] { OnClickListShowBtn(false); });
    on(_helpPopupCloseBtn, [this] { _helpPopup->Close(); });
    if (_showMenuTrigger)
        _showMenuTrigger->onClick.Add({this, [] { MatchEvents::Instance().menuRequested(); }});
    if (_showTabBoardTrigger) {
        const auto board = [](bool shown) {
            if (const auto table = NHUDManager::Find<NHUDTabBoard>()) shown ? table->Show() : table->Hide();
        };
        _showTabBoardTrigger->onPress.Add({this, [board] { board(true); }});
        _showTabBoardTrigger->onRelease.Add({this, [board] { board(false); }});
    }
    if (_uiDrag) _uiDrag->onDragPosition = {this, &NHUDObserveMenu::Rotate3rdCamera};
    for (const auto& origin : {_originRedProp, _originBlueProp}) SetActive(origin, false);
    SetActive(_UserInfoUi, false);
    SetActive(_openBtn, false);
    _canInteract = false;
}

void NHUDObserveMenu::AddPacketListner() {
    if (!GameCameraManager::isObserverTeam()) return;
    const auto ends = [this](const auto&) {
        DisableInteract();
        _currentObserveMode = CameraState::Max;
    };
    AddListner("SYNC_ROUND_END", hud::MakePushHandler<SYNC_ROUND_END>(this, ends));
    AddListner("SYNC_GAME_END", hud::MakePushHandler<SYNC_GAME_END>(this, ends));
}

void NHUDObserveMenu::OnClickListShowBtn(bool isOpen) {
    for (const auto& tween : _userPropTweener)
        if (tween) tween->Play(isOpen);
    SetActive(_openBtn, !isOpen);
    SetActive(_closeBtn, isOpen);
}

// ---- the lists ----

NHUDObserveMenu::Prop NHUDObserveMenu::FindUserProp(int index) const {
    const auto found =
        std::ranges::find_if(_userProps, [&](const Prop& p) { return p->targetUserIndex == index; });
    return found == _userProps.end() ? nullptr : *found;
}

void NHUDObserveMenu::AddUser(const Game3rdPlayer& player) {
    const auto& origin = player.team == 0 ? _originRedProp : _originBlueProp;
    const auto& grid = player.team == 0 ? _redBtnRoot : _blueBtnRoot;
    if (!origin || !grid) return;
    const Prop prop = Copy(&origin->Owner(), &grid->Owner())->Get<ObserverUserProp>();
    prop->targetUserIndex = player.playerIndex;
    if (prop->_playerBtn)
        prop->_playerBtn->onClick.Add({this, [this, index = player.playerIndex] {
                                           if (!hud::IsWatched(index)) MoveToPlayer(index);
                                       }});
    prop->Owner().SetActive(true);
    _userProps.push_back(prop);
    if (const auto marks = NHUDManager::Find<NHUDObjectMarkeManager>())
        marks->AddUserName(player.playerIndex);
}

void NHUDObserveMenu::RemoveUser(ObserverUserProp& prop) {
    const bool wasWatched = hud::IsWatched(prop.targetUserIndex);
    if (const auto marks = NHUDManager::Find<NHUDObjectMarkeManager>())
        marks->SetUserNameShow(prop.targetUserIndex, false);
    Destroy(&prop.Owner());
    std::erase(_userProps, &prop);
    if (!wasWatched) return;
    if (hud::Mode()->GetRemainPlayablePlayerCount() <= 0)
        Define::QivClient()->OnExitWorld(QivClient::eReasonExit_Btn);
    else
        WatchNextPlayer();
}

void NHUDObserveMenu::OnUpdate() {
    const GameMode* mode = hud::Mode();
    if (!mode || !IsShown() || !GameCameraManager::isObserverTeam()) return;
    for (const auto& [index, player] : mode->Get3rdPlayerDictionary())
        if (player && player->team != Game3rdPlayer::OBSERVER_TEAM && !FindUserProp(index)) AddUser(*player);
    const auto marks = NHUDManager::Find<NHUDObjectMarkeManager>();
    if (marks) marks->occludingWidgets.clear();
    if (marks && _closeBtn && _closeBtn->Owner().IsLocallyActive())
        marks->occludingWidgets = {_redBtnRoot, _blueBtnRoot};
    for (const Prop& prop : std::vector(_userProps)) {
        const auto player = hud::Player(prop->targetUserIndex);
        if (!player) {
            RemoveUser(*prop);
            continue;
        }
        const bool isWatched = hud::IsWatched(player->playerIndex);
        prop->UpdateUser(*player, isWatched);
        if (marks) marks->SetUserNameShow(player->playerIndex, !isWatched && !player->IsDead);
    }
    const auto watched = hud::WatchedPlayer();
    SetActive(_UserInfoUi, bool(watched));
    if (watched && _UserInfoUi) _UserInfoUi->UpdateUser(*watched);
    if (!_canInteract && watched && watched->IsDead && Cameras().currentState == CameraState::ObservePV)
        Cameras().SetCameraMode(CameraState::DeadCam);  // the round has ended with him
    if (_canInteract && (!watched || watched->IsDead) && !_changeNextObserver.IsRunning())
        _changeNextObserver = RunCoroutine(DieObserverChange());
}

// ---- whom he follows, and from where ----

void NHUDObserveMenu::OnRoundStartReady() {
    _canInteract = true;
    if (_currentObserveMode == CameraState::Max) _currentObserveMode = CameraState::ObservePV;
    OnUpdate();
    if (!_userProps.empty())
        MoveToPlayer(_userProps[static_cast<std::size_t>(
                                    Random::Instance().NextInt(0, static_cast<int>(_userProps.size())))]
                         ->targetUserIndex);
}

void NHUDObserveMenu::MoveToPlayer(int index) {
    const auto player = hud::Player(index);
    if (!_canInteract || !player || player->IsDead) return;
    _changeNextObserver.Stop();
    Cameras().thirdCameraRotation = {0, 0};
    Cameras().SetPlayer(index, _currentObserveMode);
    const bool isPV = _currentObserveMode == CameraState::ObservePV;
    SetActive(_pvObserverSelected, isPV);
    SetActive(_gvObserverSelected, !isPV);
}

// In the order of the rows; who lies on the ground is passed over.
void NHUDObserveMenu::MoveToNextPlayer(bool isRight) {
    const int count = static_cast<int>(_userProps.size());
    const auto current = FindUserProp(Cameras().currentPlayer);
    const int from = static_cast<int>(std::ranges::find(_userProps, current) - _userProps.begin());
    for (int step = 1; step < count; ++step) {
        const int next = (from + (isRight ? step : count - step)) % count;
        const auto player = hud::Player(_userProps[static_cast<std::size_t>(next)]->targetUserIndex);
        if (player && !player->IsDead) return MoveToPlayer(player->playerIndex);
    }
}

void NHUDObserveMenu::ChangeObserverView(bool isPV) {
    const CameraState view = isPV ? CameraState::ObservePV : CameraState::ObserveGV;
    if (_canInteract && std::exchange(_currentObserveMode, view) != view)
        MoveToPlayer(Cameras().currentPlayer);
}

void NHUDObserveMenu::Rotate3rdCamera(const glm::vec2& drag) {
    constexpr float kDegrees = 0.25f, kSteepest = 85;  // for a pixel
    if (_currentObserveMode != CameraState::ObserveGV) return;
    glm::vec2& turned = Cameras().thirdCameraRotation;  // pitch and yaw
    turned = {std::clamp(turned.x - drag.y * kDegrees, -kSteepest, kSteepest), turned.y + drag.x * kDegrees};
}

// ---- with keyboard and mouse: T, Y and H, and with Caps Lock the mouse turns the camera ----

void NHUDObserveMenu::OnFrame() {
    if (!IsShown() || !GameCameraManager::isObserverTeam()) return;
    CheckKeyPress();
    CheckMouseClick();
}

// Who watches has nothing to aim with.
bool NHUDObserveMenu::NeedsPointer() const {
    const bool reads = _helpPopup && _helpPopup->IsOpen();  // and clicks it away
    const bool turns = _turnsByMouse && _currentObserveMode == CameraState::ObserveGV && !reads;
    return GameCameraManager::isObserverTeam() && !turns;
}

void NHUDObserveMenu::CheckKeyPress() {
    const Controls& hands = Controls::Instance();
    if (hands.Pressed('t')) ChangeObserverView(true);
    if (hands.Pressed('y')) ChangeObserverView(false);
    if (hands.Pressed('h') && _helpPopup) _helpPopup->ShowOnKeyPress();
    if (hands.Pressed(keys::CapsLock) && _currentObserveMode == CameraState::ObserveGV)
        _turnsByMouse = !_turnsByMouse;
    if (!hands.isCursorLocked) return;
    if (hands.Pressed(keys::Mouse0)) MoveToNextPlayer(false);
    if (hands.Pressed(keys::Mouse1)) MoveToNextPlayer(true);
}

void NHUDObserveMenu::CheckMouseClick() {
    const Controls& hands = Controls::Instance();
    if (hands.isCursorLocked) Rotate3rdCamera({hands.Axis("Mouse X"), hands.Axis("Mouse Y")});
}

void NHUDObserveMenu::WatchNextPlayer() {
    if (const auto next = NextAlive()) MoveToPlayer(next->playerIndex);
}

// He sees the fall first, and goes on with whoever is back in time.
Coroutine NHUDObserveMenu::DieObserverChange() {
    if (const auto fallen = hud::WatchedPlayer()) {
        if (Cameras().currentState == CameraState::ObservePV)  // from behind he sees it anyway
            Cameras().SetCameraMode(CameraState::DeadCam);
        co_await hud::Mode()->WaitForRespawn(fallen);
        if (fallen && !fallen->IsDead) co_return MoveToPlayer(fallen->playerIndex);
    }
    co_await Until([] { return bool(NextAlive()); });
    WatchNextPlayer();
}
