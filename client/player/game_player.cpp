#include "client/player/game_player.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_interwork.h"
#include "client/match/game_mode.h"
#include "client/match/match_events.h"
#include "client/match/qiv_scene_manager.h"
#include "client/player/game_player_object.h"
#include "client/player/input/match_keys.h"
#include "client/player/mode_players.h"
#include "client/player/pv_player_viewer.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/map/drop_item_element.h"
#include "client/world/map/interact_item_element.h"
#include "client/world/sound/bullet_sounds.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/physics/casts.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using Cameras = GameCameraManager;

FIELDS(GamePlayer, void)
REGISTER_COMPONENT(GamePlayer)
REGISTER_COMPONENT(TMGamePlayer)
REGISTER_COMPONENT(DMGamePlayer)

GamePlayer::GamePlayer() = default;
GamePlayer::~GamePlayer() = default;

GameMode& GamePlayer::Mode() const { return *Define::QivClient()->GetGameMode(); }

Ref<GameWeaponSlotMgr> GamePlayer::weaponSlotMgr() const {
    if (_my3rdPlayer) return _my3rdPlayer->weaponSlotMgr.get();
    QivLog::LogError(" [ GetMy3rdPlayer() Is Null ] Call By GamePlayer._weaponSlotMgr");
    return {};
}

const WEAPONINFO* GamePlayer::CurWeaponInfo() const { return _curWeapon ? _curWeapon->weaponInfo : nullptr; }

// ---- joining, spawning and dying ----

// Prepares the player for a match, once the map has been loaded.
void GamePlayer::Initialize() {
    _PlayerObj = Owner().Get<GamePlayerObject>();
    InitVars();
    SubscribeToBody(*_PlayerObj);
    KeepOrderOfWeaponKeys();
    Cameras::Instance().ResetCameraFov();
}

// Subscribes to the events of the player's body, the capsule that moves through the map: coming near a
// dropped item or a box that sells items, moving away from it, landing, and leaving the ground.
void GamePlayer::SubscribeToBody(GamePlayerObject& body) {
    body.OnInteractDropItem = {this, &GamePlayer::OnInteractDropItem};
    body.OnExitDropItem = {this, &GamePlayer::OnExitDropItem};
    body.OnInteractInteractItem = {this, &GamePlayer::OnInteractInteractItem};
    body.OnExitInteractItme = {this, &GamePlayer::OnExitInteractItme};
    body.OnIsGroundChange = {this, [this](bool isOnGround) { movement.OnIsGroundChange(isOnGround); }};
}

void GamePlayer::InitVars() {
    _PlayerObj->_Velocity = {0, 0, 0};
    ResetForNewLife();
}

// Forgets what the player did in his previous life.
void GamePlayer::ResetForNewLife() {
    multikillCount = 0;
    ResetShooting();
    ResetWeaponKeys();
    movement.SetLadderState(PLAYER_LADDER_NONE_STATE);
    movement.SetInAirState(PLAYER_INAIR_NONE_STATE);
}

// Ends the burst, so that the next shot has the recoil of a first one.
void GamePlayer::ResetShooting() {
    m_nShotRepeatCount = 0;  // shots in the current burst
    _barrelsReadyTime = 0;   // the barrels of a machine gun don't spin
    _fireButton = {};
    m_dwUpdateAnglesYawTime = World::current->clock.realTime;  // when recoil was last updated
}

// Sets which weapon each number key selects. Key 1 selects the main weapon that the player used last. After a
// respawn, that is the first main weapon.
void GamePlayer::ResetWeaponKeys() {
    weaponSlotTargetByKey = {{kMainWeaponKey, eEquipSlot::WEAPONSLOT_MAIN_1},
                             {'2', eEquipSlot::WEAPONSLOT_PISTOL},
                             {'3', eEquipSlot::WEAPONSLOT_MELEE},
                             {'4', eEquipSlot::WEAPONSLOT_THROWN},
                             {'5', kBombSlot}};
}

// The server has told the client which player of the match is the local one.
void GamePlayer::EnterMyInfo(std::int16_t index, std::uint8_t newTeam, const std::string& /*nickName*/) {
    m_nPlayerIndex = index;
    team = newTeam;
}

// Connects the player with his Game3rdPlayer. Every player of the match has such an object, which holds his
// weapon slots. Whenever these change, the HUD is updated.
void GamePlayer::SetMy3rdPlayer(const Ref<Game3rdPlayer>& record) {
    _my3rdPlayer = record;
    GameWeaponSlotMgr& slots = *record->weaponSlotMgr;
    slots.OnSelectSlot.Add({this, &GamePlayer::OnSlotEvent});
    slots.OnRemoveSlot.Add({this, &GamePlayer::OnSlotEvent});
    slots.OnSlotDataChange.Add({this, &GamePlayer::OnSlotEvent});
    slots.OnChangeEnable.Add({this, [this](bool, eEquipSlot slot) { OnSlotEvent(slot); }});
    slots.OnAmmoChange.Add({this, [this](eEquipSlot slot, int, int) { OnSlotEvent(slot); }});
}

bool GamePlayer::isRoundReady() const { return !CanPlayersAct(Mode().phase); }

void GamePlayer::SetDeadState(bool dead) {
    _bDead = dead;
    movement.SetLadderState(PLAYER_LADDER_NONE_STATE);
}

namespace {

// Spawn points can be above the ground. Returns the ground below, or the spawn point itself if there is none.
glm::vec3 GroundBelow(const glm::vec3& spawnPoint) {
    constexpr float kMaxDistance = 10;
    const glm::vec3 start = spawnPoint + glm::vec3(0, 1, 0);  // also finds ground at the spawn point itself
    const Hit ground = CastRay(start, {0, -1, 0}, kMaxDistance,
                               World::current->layers.Mask({"WorldModel", "Character_Collider"}));
    return ground ? ground.point : spawnPoint;
}

}  // namespace

// Puts the player on the ground at a spawn point, alive again, and shows the world through his eyes.
void GamePlayer::OnRespawn(const glm::vec3& pos, const glm::quat& rotation) {
    constexpr glm::quat kNoRotation{1, 0, 0, 0};
    if (_isFirstRespawn) Owner().SetRotation(kNoRotation);  // from now on, only the view turns
    SetDeadState(false);
    MoveToSpawnPoint(GroundBelow(pos), rotation);
    ResetForNewLife();
    if (_isFirstRespawn) HideLoadingScreen();
    _isFirstRespawn = false;
    movement.SetMovementType(MOVETYPE_RUN);
    ShowInvulnerability();
    MatchEvents::Instance().weaponSlotsChanged();  // updates the HUD
}

// Puts the player's body, his view and the character that the others see at the spawn point.
void GamePlayer::MoveToSpawnPoint(const glm::vec3& position, const glm::quat& rotation) {
    PlaceBody(position);
    ShowFirstPersonView();
    ConnectArmsEvents();
    SetViewDirection(rotation);
    _my3rdPlayer->OnRespawn(position, rotation);  // the character that the others see
    HideOwnCharacter();                           // after OnRespawn, which shows the character's weapon
}

void GamePlayer::PlaceBody(const glm::vec3& position) {
    _PlayerObj->Owner().SetPosition(position);
    _PlayerObj->_Velocity = {0, 0, 0};
}

// Players don't see their own body, only their arms.
void GamePlayer::HideOwnCharacter() { Mode().OnVisibleGVModel(_my3rdPlayer, false); }

// Lets the arms glow for the first seconds after a respawn, in which nothing can hurt the player.
void GamePlayer::ShowInvulnerability() { Mode().GetPvPlayerViewer().SetSuperMode(Define::SUPERMODE_TIME); }

// Lets the camera look through the player's eyes, at the height of a standing player.
void GamePlayer::ShowFirstPersonView() {
    Cameras::Instance().SetPlayer(m_nPlayerIndex, Cameras::CameraState::PlayCam);
    Mode().GetPvPlayerViewer().SetSitDown(/*isSit=*/false, /*isImmediate=*/true);
}

// Lets the animation clips of the arms call QivOnModelKey at certain moments, for example when a knife can
// hit or when a magazine is in the gun.
void GamePlayer::ConnectArmsEvents() {
    Mode().GetPvPlayerViewer().SetOnAnimationKeyEvent({this, &GamePlayer::QivOnModelKey});
}

// Shows the map, because the player has spawned in it for the first time.
void GamePlayer::HideLoadingScreen() {
    QivSceneManager::UnLoadInGameLoadingScene(
        {this, [] { MatchEvents::Instance().startElementsHidden(true); }});
    Mode().SetShowGameHudRoot(true);
    isStartEnGagement = false;
}

// Turns the view horizontally to the direction of `rotation`, and lets the player look straight ahead.
void GamePlayer::SetViewDirection(const glm::quat& rotation) {
    m_fMousePitch = m_fMouseRoll = 0;
    m_fMouseYaw = glm::radians(ToEuler(rotation).y);
    cameraLookRotation = FromEuler({0, glm::degrees(m_fMouseYaw), 0});
    ClearAssistAim();
}

// Lets the player hear and feel a hit. The sound comes from the attacker, so that it tells where he stands.
void GamePlayer::OnDamage(int weaponID, const Ref<Game3rdPlayer>& by) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponID);
    if (!weapon) return;
    const bool isKnife = weapon->nWeaponClass == WEAPON_CLASS_STRIKE;
    PlayHitSound(isKnife ? "sound_karambit_hit_body" : "sound_hit_e",
                 by ? by->GetPos() : Cameras::ViewPosition());
    constexpr float kShakeInterval = 0.04f;  // seconds until the camera moves to the next offset
    Cameras::Instance().ShakeGameCamera({0.1f, -0.1f, 0.05f}, {-0.1f, 0.05f, 0}, kShakeInterval);
}

void GamePlayer::OnDie() {
    SetDeadState(true);
    ClearDropWeaponList();
    if (const WEAPONINFO* weapon = CurWeaponInfo()) CancelZoom(*weapon);
}

void GamePlayer::StartMultiKillTimer(float seconds) {
    _multikillTimer.Stop();
    _multikillTimer = RunCoroutine(StartMultiKillTime(seconds));
}

// Resets the number of kills in quick succession when the last kill is more than `time` seconds ago. Each
// kill resets _multikillCountTime.
Coroutine GamePlayer::StartMultiKillTime(float time) {
    double previousTime = World::current->clock.realTime;
    while (_multikillCountTime <= time) {
        co_await NextFrame();
        const double now = World::current->clock.realTime;
        _multikillCountTime += now - previousTime;
        previousTime = now;
    }
    multikillCount = 0;
}

// Lets the dead player watch the next player who is alive. Returns false if there is none.
bool GamePlayer::ChangeToNextPlayer() { return Mode().ObserveNextPlayer(); }

// Lets the dead player watch the player with this index. Returns false if that isn't possible.
bool GamePlayer::ChangeToNextPlayer(int indexToWatch) { return Mode().ObserveNextPlayer(indexToWatch); }

// ---- the frame ----

// Runs first in every frame, before keys and buttons add the input of this frame.
void GamePlayer::FirstUpdate() { movement.ClearInput(); }

// Whether the camera follows another player, because this one is dead or a spectator.
bool GamePlayer::IsWatchingOthers() const {
    return Cameras::Instance().currentPlayer != m_nPlayerIndex || Cameras::isObserverTeam();
}

void GamePlayer::OnUpdate(float deltaTime) {
    if (!IsWatchingOthers()) ControlPlayer(deltaTime);
}

// Turns and moves the player as his input says. The movement comes last, so that the input takes effect in
// the same frame.
void GamePlayer::ControlPlayer(float deltaTime) {
    UpdatePlayerCameraRoatation(deltaTime);        // turns the view by mouse or touch
    UpdateCheckInput();                            // handles keys and buttons
    UpdatePlayerCameraAssistRoatation(deltaTime);  // turns the view by aim assist
    movement.UpdateMovement(deltaTime);            // moves the player
    movement.PlaySound(deltaTime);                 // plays his footsteps
}

// ---- messages to the server ----
//
// The functions of Game_Interwork send them. update_START_BATTLE_ENGAGEMENT says that the player has joined
// the fight, by an attack or by planting the bomb. Only the first call in a match has an effect.

void GamePlayer::SendReload() {
    Game_Interwork::update_RELOAD();
    Mode().PlayVoiceSound(m_nPlayerIndex, PlayerVoiceType::Reload);
}
void GamePlayer::SendReloadFinish() { Game_Interwork::update_reload_finish(m_nPlayerIndex); }
void GamePlayer::SendSyncGVAnimType(GVSyncIndex type) { Mode().SendGvAnimType(*_my3rdPlayer, type); }
// The server judges attacks from the player's position, so each attack first sends that position.
void GamePlayer::SendFire(int weaponIndex, const Bullets& bulletList) {
    Game_Interwork::update_START_BATTLE_ENGAGEMENT();
    movement.SendPosition();
    Game_Interwork::update_FIRE2(weaponIndex, bulletList);
}
void GamePlayer::SendThrowGrenade(int weaponItemID, const glm::vec3& pos, const glm::vec3& vel) {
    Game_Interwork::update_START_BATTLE_ENGAGEMENT();
    movement.SendPosition();
    Game_Interwork::update_THROW_GRENADE(weaponItemID, pos, vel);
}
void GamePlayer::SendFireRoket(int weaponItemID, const glm::vec3& from, const glm::vec3& to) {
    Game_Interwork::update_START_BATTLE_ENGAGEMENT();
    movement.SendPosition();
    Game_Interwork::update_FIRE_LAUNCHER(weaponItemID, from, to);
}
void GamePlayer::OnCommandOn_Suicide() {
    if (!_bDead) Mode().SendSuicide();
}

int GamePlayer::GetEnemyHitBoxLayer() const {
    return static_cast<int>(World::current->layers.Mask({team != 0 ? "HitBox_GR" : "HitBox_BL"}));
}
