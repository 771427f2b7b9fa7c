// A player as the others see him: his name and numbers, his weapon, his voice, and the actions that he shows.
// How his character model moves, is hit and dies is in game_3rd_player_movement.cpp.
#include "client/player/remote/game_3rd_player.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/data/tables/game_data.h"
#include "client/lobby/rooms/game_room.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/player/game_player.h"
#include "client/player/remote/gv_player_viewer.h"
#include "client/player/weapons/grenade.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/map/rocket.h"
#include "client/world/models/gv_model_anim_controller.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/sound/bullet_sounds.h"
#include "client/world/sound/sound_mgr.h"
#include "client/world/sound/sound_object.h"
#include "engine/core/maths.h"
#include "engine/scene/world.h"

using namespace engine;
using AnimationEvent = KeyType;
using QivData::CharacterInfoTable::VoiceType;

Game3rdPlayer::Game3rdPlayer(GameMode& gameMode)
    : weaponSlotMgr(new GameWeaponSlotMgr),
      _gameMode(gameMode),
      LastVoicePlayed(World::current->clock.realTime) {}
Game3rdPlayer::~Game3rdPlayer() = default;

bool Game3rdPlayer::IsLocalPlayer() const {
    const auto local = _gameMode.GetGamePlayer();
    return local && local->GetPlayerIndex() == playerIndex;
}

bool Game3rdPlayer::IsViewedInFirstPerson() const {
    return GameCameraManager::Instance().IsPVObserve(playerIndex);
}

Ref<QivGVModelObject> Game3rdPlayer::CharacterModel() const {
    return gv_Viewer ? gv_Viewer->gv_CharacterModel : nullptr;
}

Ref<Animator> Game3rdPlayer::CharacterAnimator() const {
    const auto model = CharacterModel();
    return model ? model->GetAnimator() : nullptr;
}

// ---- joining and leaving the match ----

// Fills the record of a player who joins the match. `equipWeaponInfos` is null if the weapon slots already
// hold what the server has sent.
void Game3rdPlayer::Init(const std::string& userKey, int index, int teamNumber, int characterItemID,
                         const std::string& userName, const WeaponList* equipWeaponInfos) {
    ukey = userKey;
    playerIndex = index;
    team = teamNumber;
    characterID = characterItemID;
    strUserName = userName;
    const auto* user = GameRoom::UsersByKey().Find(userKey);
    exp = user ? user->TotalExperience() : 0;
    characterPassive = std::make_shared<ActionManager::Passive>(characterID);
    ResetMatchState();
    InitVoice();
    if (equipWeaponInfos) EquipStartingWeapons(*equipWeaponInfos);
}

// Forgets what has happened to the player in an earlier match.
void Game3rdPlayer::ResetMatchState() {
    constexpr int kNobody = -1;
    ShootedPlayer = kNobody;  // the player who has hit this one last
    curZoomStep = prevZoomStep = 0;
    IsDead = isZoomedIn = false;
    isParticipate = false;                                       // the player hasn't spawned yet
    m_eVelState = ChracFxVelocityState::CHARAC_Y_VELOCITY_ZERO;  // moves neither up nor down
}

void Game3rdPlayer::EquipStartingWeapons(const WeaponList& weapons) {
    weaponSlotMgr->Clear();
    weaponSlotMgr->InitByServerData(weapons);
    weaponSlotMgr->RestoreToOriginal();  // puts these weapons into the slots
}

void Game3rdPlayer::CreateGvViewer() {
    if (!gv_Viewer) gv_Viewer = Create("Gv_" + ukey)->Add<GvPlayerViewer>();
    InitGvViewer();
}

// Gives the head of the character model its normal size.
void Game3rdPlayer::InitGvViewer() {
    if (!gv_Viewer) return QivLog::LogError("gv_Viewr is null");
    const auto model = CharacterModel();
    if (const auto head = model ? model->GetSocket("head") : nullptr) head->SetLocalScale(glm::vec3(1));
}

// Creates the character model, in the clothes that the player wears. With `isMatchWaiting`, the match starts
// when all players' models have been reported as ready.
void Game3rdPlayer::CreateModel(bool isMatchWaiting) {
    const bool isLoaded =
        gv_Viewer->CreateModel(characterID, team, playerIndex, {this, &Game3rdPlayer::QivOnModelKey},
                               {this, &Game3rdPlayer::OnAnimationSoundEvent});
    if (_gameMode.HasTeams()) gv_Viewer->SetTeamOutfit(team);
    WearCostumes();
    if (isMatchWaiting) ReportModelReady(isLoaded);
}

// Reports this player's model as ready, so that the match can start. A loaded model is reported one frame
// later, when it has been drawn. A model that has to be downloaded is reported at once, because the download
// can take long.
void Game3rdPlayer::ReportModelReady(bool isLoaded) {
    constexpr double kNextFrame = 0;  // seconds
    const auto endWaiting = [this] { _gameMode.RemoveCreatingList(ukey, characterID); };
    if (isLoaded)
        gv_Viewer->CallLater(kNextFrame, {this, endWaiting});
    else
        endWaiting();
}

void Game3rdPlayer::WearCostumes() {
    std::vector<int> costumes;
    for (const auto& [slot, itemID] : GameMode::playerDatas()[ukey]._armors) costumes.push_back(itemID);
    gv_Viewer->WearCostumes(costumes);
}

void Game3rdPlayer::ExitWorld() {
    const auto viewer = std::exchange(gv_Viewer, nullptr);
    if (!viewer) return;
    viewer->RemoveGvModel();
    Destroy(&viewer->Owner());
}

// ---- voice and sounds ----

// The name of the sound that the player's character has for this occasion. Empty if it has none.
std::string Game3rdPlayer::VoiceSoundName(VoiceType type) const {
    const auto* item = QivData::GameData::FindItem(characterID);
    const auto* characters = QivData::GameData::getCharacterInfotable();
    return item && characters ? characters->GetVoice(item->LinkID, type) : "";
}

// Looks up the sounds of what the player's character calls out by itself.
void Game3rdPlayer::InitVoice() {
    for (const auto& [callout, column] :
         {std::pair(PlayerVoiceType::KillEnemy, VoiceType::KillEnemy),
          std::pair(PlayerVoiceType::LocateEnemy, VoiceType::LocateEnemy),
          std::pair(PlayerVoiceType::Reload, VoiceType::Reload),
          std::pair(PlayerVoiceType::EnemyMachineGun, VoiceType::EnemyMachinegun),
          std::pair(PlayerVoiceType::EnemySniper, VoiceType::EnemySniper)})
        Voices.emplace(callout, VoiceSoundName(column));
    InitRadioVoices();
}

// Looks up the sounds of the radio messages. Their columns in the character table follow each other in the
// order of eVoiceType.
void Game3rdPlayer::InitRadioVoices() {
    constexpr int kMessageCount = static_cast<int>(eVoiceType::Max);
    constexpr int kFirstColumn = static_cast<int>(VoiceType::R_Rogerthat);
    constexpr int kLastColumn = static_cast<int>(VoiceType::R_DontShoot);
    static_assert(kLastColumn - kFirstColumn + 1 == kMessageCount);
    for (int message = 0; message < kMessageCount; ++message) {
        const auto column = static_cast<VoiceType>(kFirstColumn + message);
        RadioVoices.emplace(static_cast<eVoiceType>(message), VoiceSoundName(column));
    }
}

namespace {

// The name of a PlayerVoiceType for the log. Null for values that the server sends and this client doesn't
// know.
const char* CalloutName(PlayerVoiceType callout) {
    static constexpr const char* kNames[] = {"LocateEnemy", "Reload",          "KillEnemy",
                                             "EnemySniper", "EnemyMachineGun", "C4Deplite"};
    const auto index = static_cast<std::size_t>(callout);
    return index < std::size(kNames) ? kNames[index] : nullptr;
}

}  // namespace

// Lets the player call something out, but not more often than every five seconds.
void Game3rdPlayer::PlayVoice(PlayerVoiceType voiceType) {
    constexpr double kMinInterval = 5;  // seconds
    const char* const name = CalloutName(voiceType);
    if (!name) return;  // the server has sent a callout that this client doesn't know
    const double now = World::current->clock.realTime;
    if (now - LastVoicePlayed < kMinInterval) return;
    LastVoicePlayed = now;  // also if the character has no sound for this callout
    const auto sound = Voices.find(voiceType);
    if (sound == Voices.end())
        return QivLog::LogError(std::string("Voices.ContainsKey(voiceType) == false  = ") + name);
    if (!sound->second.empty()) Define::SoundMgr().PlaySound(sound->second, GetTrans(), /*is3rdPlayer=*/true);
}

// Handles the events in the character's animation clips: footsteps, and the sound of a shot. The shots of a
// player who is viewed in first person are silent here, because the arms play that sound.
void Game3rdPlayer::QivOnModelKey(QivModelObject& model, AnimationEvent event) {
    if (!gv_Viewer || gv_Viewer->gv_CharacterModel.Get() != &model) return;
    const bool isLeftFoot = event == AnimationEvent::GV_FootL;
    if (isLeftFoot || event == AnimationEvent::GV_FootR) OnFootSound(isLeftFoot);
    if (event != AnimationEvent::GunFireSound || IsViewedInFirstPerson() || !curWeaponInfo) return;
    const std::string& sound = curWeaponInfo->_GVGunSoundName[0];
    if (!sound.empty()) Define::SoundMgr().PlaySound(sound, GetTrans(), /*is3rdPlayer=*/true);
}

// Plays the weapon's sound for an event in an animation clip. The sounds of reloading stop when the player
// dies or changes his weapon.
void Game3rdPlayer::OnAnimationSoundEvent(QivModelObject& model, eAnimationSoundEvent event) {
    if (IsLocalPlayer() || IsViewedInFirstPerson() || !curWeaponInfo) return;
    if (!gv_Viewer || gv_Viewer->gv_CharacterModel.Get() != &model) return;
    const std::string& soundName = curWeaponInfo->SoundOf(event);
    if (soundName.empty()) return;
    const auto sound = Define::SoundMgr().PlaySound(soundName, GetTrans(), /*is3rdPlayer=*/true);
    if (!sound || !IsReload(event)) return;
    sound->shouldContinue = [self = Ref<Game3rdPlayer>(this), weaponItemID = curWeaponItemID] {
        return self && !self->IsDead && self->curWeaponItemID == weaponItemID;
    };
}

// ---- actions of the player, which the server announces ----

void Game3rdPlayer::PlayAnimation(GVAnimType type, float speed) {
    if (const auto model = CharacterModel()) GVModelAnimController::PlayAnim(*model, type, speed);
}

// Called when the player's own client has started an animation (a GamePlayer::GVSyncIndex). Plays the
// matching animation of his character here.
void Game3rdPlayer::OnGvAnimSync(int startedAnimation) {
    if (IsDead) return;
    if (startedAnimation == GamePlayer::GVSync_ZoomIn) SetZoomed(true);
    if (startedAnimation == GamePlayer::GVSync_ZoomOut) SetZoomed(false);
    PlayCharacterAnimation(startedAnimation);
}

namespace {

// The clip that a character plays while the player's arms play an animation. Arms have more animations than
// characters: for those that aren't in this table the character plays no clip, and some share one.
struct CharacterAnimation {
    GamePlayer::GVSyncIndex ofArms;
    GVAnimType ofCharacter;
    const char* sound = nullptr;
};
constexpr CharacterAnimation kCharacterAnimations[] = {
    {GamePlayer::GVSync_JumpBegin, GVAnimType::JumpStart, "jump"},
    {GamePlayer::GVSync_JumpEnd, GVAnimType::Default, "landing"},
    {GamePlayer::GVSync_KnifeCombo1, GVAnimType::AttackA},
    {GamePlayer::GVSync_KnifeCombo2, GVAnimType::AttackB},
    {GamePlayer::GVSync_KnifeBitShot, GVAnimType::AttackC},
    {GamePlayer::GVSync_ChargeBegin, GVAnimType::Charge},
    {GamePlayer::GVSync_Fire, GVAnimType::ZoomFire},
    {GamePlayer::GVSync_ZoomFire, GVAnimType::ZoomFire},
    {GamePlayer::GVSync_GrenadeThrow, GVAnimType::ZoomFire},
    {GamePlayer::GVSync_C4_Defuse_Cancel, GVAnimType::Idle},
    {GamePlayer::GVSync_C4_SetUp_Cancel, GVAnimType::Idle},
    {GamePlayer::GVSync_Custom_A, GVAnimType::Custom_A},
};

}  // namespace

void Game3rdPlayer::PlayCharacterAnimation(int armsAnimation) {
    for (const CharacterAnimation& row : kCharacterAnimations) {
        if (row.ofArms != armsAnimation) continue;
        if (row.sound) Define::SoundMgr().PlaySound(row.sound, GetPos());
        PlayAnimation(row.ofCharacter);
    }
}

void Game3rdPlayer::SetZoomed(bool isZoomed) {
    isZoomedIn = isZoomed;
    if (const auto animator = CharacterAnimator()) animator->SetBool("zoom", isZoomed);
}

// The player has fired a shot, which consists of one or more pellets.
void Game3rdPlayer::OnMsgFire(int weaponItemID, const std::vector<glm::vec3>& pelletDirections) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponItemID);
    // The two weapons of a pair fire in turn: the left one when an odd number of rounds is left.
    const bool isLeftOfPair = weapon && weapon->bPairWeapon && roundsInMagazine % 2 != 0;
    --roundsInMagazine;
    const bool isShownByArms = IsLocalPlayer() || IsViewedInFirstPerson();
    if (weapon && !IsDead && !isShownByArms) ShowShot(*weapon, isLeftOfPair, pelletDirections);
}

// Returns the muzzle of the weapon in the player's hands, or null if its model doesn't exist yet.
Ref<SceneObject> Game3rdPlayer::FindMuzzle(bool isLeftOfPair) const {
    if (!gv_Viewer) return nullptr;
    const auto rightWeapon = gv_Viewer->gv_WeaponModel(), leftWeapon = gv_Viewer->gv_DualWeaponModel();
    if (!rightWeapon) return nullptr;
    const auto weaponModel = isLeftOfPair ? leftWeapon : rightWeapon;
    return weaponModel ? weaponModel->GetSocket("gunfire") : nullptr;
}

// Shows the shot of another player. Each pellet has its own muzzle flash.
void Game3rdPlayer::ShowShot(const WEAPONINFO& weapon, bool isLeftOfPair,
                             const std::vector<glm::vec3>& pelletDirections) {
    const auto muzzle = FindMuzzle(isLeftOfPair);
    if (!muzzle) return;
    for (const glm::vec3& direction : pelletDirections) {
        ShowPellet(weapon, muzzle->WorldPose().position, direction);
        PlayAnimation(isZoomedIn ? GVAnimType::ZoomFire : GVAnimType::Fire);
        SpawnMuzzleFlash(muzzle);
    }
}

// Shows the flight of one pellet: a tracer, and the mark on what it hits. Whom the pellet has hurt is up to
// the server.
void Game3rdPlayer::ShowPellet(const WEAPONINFO& weapon, const glm::vec3& start, const glm::vec3& direction) {
    constexpr float kTracerDuration = 1;  // seconds
    // ProcFire traces the pellet, and leaves the mark on the wall.
    const auto hit = _gameMode.ProcFire(weapon, start, direction, GetEnemyHitBoxLayer(), /*isMyShoot=*/false);
    const glm::vec3 end = hit.IsHit ? hit.point : start + direction * weapon.fRange;
    PlayBulletFlyby(start, end);
    if (hit.IsHit)
        Define::EffectManager().Spawn(eEventName::BulletTracer, start, RotationFacing(end - start),
                                      kTracerDuration);
}

void Game3rdPlayer::SpawnMuzzleFlash(const Ref<SceneObject>& muzzle) {
    constexpr float kDuration = 0.5f;       // seconds
    constexpr glm::vec3 kAngles{0, 90, 0};  // degrees, relative to the weapon
    muzzle->SetLocalRotation(FromEuler(kAngles));
    Define::EffectManager().Spawn(eEventName::GVMuzzle_Target, muzzle, kDuration);
}

void Game3rdPlayer::OnReload() {
    if (IsDead || !curWeaponInfo) return;
    roundsInMagazine = curWeaponInfo->u16AmmoPerMagazine;
    const float speed = ActionManager::GetBuffedWeaponValue(
        ItemFuncType::AddReloadSpeed_Percent, *curWeaponInfo, {curWeaponInfo->weaponPassive.get()});
    PlayAnimation(GVAnimType::Reload, speed);
}

// Shows the grenade, and lets the local player hear a teammate announce it. His own grenades have been
// announced when he threw them.
void Game3rdPlayer::OnThrowGrenade(int throwerIndex, int weaponItemID, const glm::vec3& position,
                                   const glm::vec3& velocity) {
    Grenade::Throw(throwerIndex, weaponItemID, position, velocity);
    const auto local = _gameMode.GetGamePlayer();
    const bool isTeammate = local && !IsLocalPlayer() && _gameMode.IsSameTeam(*local, *this);
    if (isTeammate) PlayGrenadeWarning();
}

void Game3rdPlayer::PlayGrenadeWarning() const {
    Define::SoundMgr().PlaySound(VoiceSoundName(VoiceType::GranadeFound), nullptr, /*is3rdPlayer=*/true);
}

void Game3rdPlayer::OnFireLauncher(int shooterIndex, int weaponItemID, const glm::vec3& start,
                                   const glm::vec3& target) {
    if (IsLocalPlayer()) return;
    PlayAnimation(GVAnimType::Fire);
    QivRoketObject::Launch(weaponItemID, shooterIndex, start, target);
}

// Shows what the player's knife hits. The local player has seen that already when he struck.
void Game3rdPlayer::OnKnifeAttack(int /*attackerIndex*/, int weaponItemID, int attackType) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponItemID);
    if (!weapon || !gv_Viewer || IsLocalPlayer()) return;
    const auto weaponModel = gv_Viewer->gv_WeaponModel();
    const glm::vec3 start = weaponModel ? weaponModel->Owner().WorldPose().position : GetPos();
    const glm::vec3 forward = Gv_Rotation() * glm::vec3(0, 0, 1);
    _gameMode.ProcKnifeAttack(*weapon, attackType, start, forward, GetEnemyHitBoxLayer(), 0);
}

void Game3rdPlayer::SetPoseState(CharPoseState state) {
    if (IsDead || state == PoseState) return;
    PoseState = state;
    if (gv_Viewer) gv_Viewer->SetPose(state);
}

void Game3rdPlayer::SetCurZoomStep(std::int16_t zoomStep) {
    prevZoomStep = curZoomStep;
    curZoomStep = zoomStep;
}

// Puts a weapon into the character's hands. The weapon is hidden while the camera looks through this player's
// eyes, because the first-person view shows another model of it.
void Game3rdPlayer::ChangeWeapon(int weaponItemID) {
    if (IsDead) return;
    curWeaponItemID = weaponItemID;
    curWeaponInfo = WeaponButeManager::GetWeaponInfo(weaponItemID);
    roundsInMagazine = curWeaponInfo ? curWeaponInfo->u16AmmoPerMagazine : 0;  // rounds left
    curZoomStep = prevZoomStep = 0;
    if (!gv_Viewer) return;
    gv_Viewer->ChangeWeapon(weaponItemID);
    gv_Viewer->SetGV_WeaponRender(!IsViewedInFirstPerson() && !IsLocalPlayer());
}

void Game3rdPlayer::RemoveWeapon() {
    if (gv_Viewer) gv_Viewer->RemoveWeapon();
}

// Shows the player on the enemies' map for some seconds. Called whenever he exchanges fire with an enemy, so
// that the time starts again.
void Game3rdPlayer::WaitSetIsDiscoveredEnemy() {
    constexpr double kDuration = 3;  // seconds
    isDiscoveredEnemy = true;
    discoveredCoroutine.Stop();
    if (gv_Viewer)
        discoveredCoroutine = gv_Viewer->CallLater(kDuration, {this, [this] { isDiscoveredEnemy = false; }});
}

// ---- the character model: these functions do nothing while it hasn't been loaded ----

void Game3rdPlayer::SetTeam(int marker) {
    if (const auto model = CharacterModel()) model->SetTeam(marker);
}

void Game3rdPlayer::SetHitBoxActiveCollider(bool isActive) {
    if (gv_Viewer) gv_Viewer->SetHitBoxActiveCollider(isActive, IsLocalPlayer());
}

void Game3rdPlayer::SetGVModelRender(bool shown) {
    if (gv_Viewer) gv_Viewer->SetGV_ModelRender(shown);
}

void Game3rdPlayer::SetGVWeaponRender(bool shown) {
    if (gv_Viewer) gv_Viewer->SetGV_WeaponRender(shown);
}

void Game3rdPlayer::SetAnimatorEnable(bool on) {
    if (gv_Viewer) gv_Viewer->SetAnimatorEnable(on);
}

void Game3rdPlayer::SetAnimLayerWeight(int layer, float value) {
    if (const auto animator = CharacterAnimator()) animator->SetLayerWeight(layer, value);
}

// Whether the upper body turns to where the player looks.
void Game3rdPlayer::Set_Gv_EnableLookIK(bool on) {
    if (const auto model = CharacterModel()) model->SetLookIKActive(on);
}

void Game3rdPlayer::SetModelTag(const std::string& tag) {
    const auto model = CharacterModel();
    if (!model) return;
    model->Owner().tag = tag;
    if (const auto animator = CharacterAnimator()) animator->Owner().tag = tag;
}

void Game3rdPlayer::IgnoreCollision(const Ref<Collider>& collider) {
    if (gv_Viewer) gv_Viewer->IgnoreCollision(collider);
}

// ---- position and rotation of the character model, and what shots can hit ----

glm::vec3 Game3rdPlayer::GetPos() const { return gv_Viewer ? gv_Viewer->Model_Position() : m_vCurPos; }
glm::vec3 Game3rdPlayer::GetEyePos() const { return GetPos() + glm::vec3(0, 4.5f, 0); }

Ref<SceneObject> Game3rdPlayer::GetTrans() const {
    return gv_Viewer ? &gv_Viewer->Model_Transform() : nullptr;
}

glm::quat Game3rdPlayer::Gv_Rotation() const { return gv_Viewer ? gv_Viewer->LowerRotation() : lookRotation; }
glm::quat Game3rdPlayer::Gv_LookRot() const { return gv_Viewer ? gv_Viewer->UpperRotation() : lookRotation; }

Ref<SceneObject> Game3rdPlayer::Gv_InfoPos() const {
    return gv_Viewer ? gv_Viewer->Model_InfoPos() : nullptr;
}

glm::vec3 Game3rdPlayer::Gv_LookAtOffset() const {
    return gv_Viewer ? gv_Viewer->Model_LookAtOffset() : glm::vec3(0, 4.1f, 0);
}

Ref<HitBox> Game3rdPlayer::GetGvHitBox(eHitBoxType type) const {
    return gv_Viewer ? gv_Viewer->GetHitBox(type) : nullptr;
}

int Game3rdPlayer::GetEnemyHitBoxLayer() const {
    return static_cast<int>(World::current->layers.Mask({team != 0 ? "HitBox_GR" : "HitBox_BL"}));
}

float Game3rdPlayer::GetBuffedValue(ItemFuncType type) const {
    if (!curWeaponInfo || !characterPassive) return -1;
    return ActionManager::GetBuffedWeaponValue(type, *curWeaponInfo,
                                               {characterPassive.get(), curWeaponInfo->weaponPassive.get()});
}

bool Game3rdPlayer::IsSuperMode() const {
    return World::current->clock.gameTime - LastRecvSpawnTime <= Define::SUPERMODE_TIME;
}

// ---- death match ----

int DMGame3rdPlayer::GetEnemyHitBoxLayer() const {
    return static_cast<int>(World::current->layers.Mask({"HitBox_BL", "HitBox_GR"}));
}

void DMGame3rdPlayer::SetTeam(int) {}
