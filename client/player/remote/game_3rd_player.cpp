// What a player is to the others: his name and numbers, his weapon, his voice. See
// game_3rd_player_movement.cpp for where he goes and how he suffers.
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

// ---- in and out of the match ----

void Game3rdPlayer::Init(const std::string& uKey, int Index, int Team, int itsCharacterID,
                         const std::string& UserName, const WeaponList* equipWeaponInfos) {
    ukey = uKey;
    playerIndex = Index;
    team = Team;
    characterID = itsCharacterID;
    strUserName = UserName;
    const auto* user = GameRoom::sData().Find(uKey);
    exp = user ? user->TE : 0;
    characterPassive = std::make_shared<ActionManager::Passive>(characterID);
    ShootedPlayer = -1;
    curZoomStep = prevZoomStep = 0;
    IsDead = isZoom = isParticipate = false;
    m_eVelState = ChracFxVelocityState::CHARAC_Y_VELOCITY_ZERO;
    InitVoice();
    if (!equipWeaponInfos) return;
    weaponSlotMgr->Clear();
    weaponSlotMgr->InitByServerData(*equipWeaponInfos);
    weaponSlotMgr->RestoreToOriginal();
}

void Game3rdPlayer::CreateGvViewer() {
    if (!gv_Viewer) gv_Viewer = Create("Gv_" + ukey)->Add<GvPlayerViewer>();
    InitGvViewer();
}

void Game3rdPlayer::InitGvViewer() {
    if (!gv_Viewer) return QivLog::LogError("gv_Viewr is null");
    const auto& model = gv_Viewer->gv_CharacterModel;
    if (const auto head = model ? model->GetSocket("head") : nullptr) head->SetLocalScale(glm::vec3(1));
}

// Whoever waits for it to be made waits until it has stood for a frame, or until it is being fetched.
void Game3rdPlayer::CreateModel(bool checkCreatingList) {
    const bool isThere =
        gv_Viewer->CreateModel(characterID, team, playerIndex, {this, &Game3rdPlayer::QivOnModelKey},
                               {this, &Game3rdPlayer::OnAnimationSoundEvent});
    if (_gameMode.HasTeams()) gv_Viewer->SetTeamOutfit(team);
    std::vector<int> costumes;
    for (const auto& [slot, itemID] : GameMode::playerDatas()[ukey]._armors) costumes.push_back(itemID);
    gv_Viewer->WearCostumes(costumes);
    if (!checkCreatingList) return;
    const auto done = [this] { _gameMode.RemoveCreatingList(ukey, characterID); };
    if (isThere)
        gv_Viewer->CallLater(0, {this, done});
    else
        done();
}

void Game3rdPlayer::ExitWorld() {
    const auto viewer = std::exchange(gv_Viewer, nullptr);
    if (!viewer) return;
    viewer->RemoveGvModel();
    Destroy(&viewer->Owner());
}

// ---- voices and sounds ----

std::string Game3rdPlayer::VoiceSoundName(VoiceType type) const {
    const auto* item = QivData::GameData::ItemOf(characterID);
    const auto* characters = QivData::GameData::getCharacterInfotable();
    return item && characters ? characters->GetVoice(item->LinkID, type) : "";
}

void Game3rdPlayer::InitVoice() {
    for (const auto& [key, column] : {std::pair(PlayerVoiceType::KillEnemy, VoiceType::KillEnemy),
                                      std::pair(PlayerVoiceType::LocateEnemy, VoiceType::LocateEnemy),
                                      std::pair(PlayerVoiceType::Reload, VoiceType::Reload),
                                      std::pair(PlayerVoiceType::EnemyMachineGun, VoiceType::EnemyMachinegun),
                                      std::pair(PlayerVoiceType::EnemySniper, VoiceType::EnemySniper)})
        Voices.emplace(key, VoiceSoundName(column));
    for (int i = 0; i < static_cast<int>(eVoiceType::Max); ++i)
        RadioVoices.emplace(
            static_cast<eVoiceType>(i),
            VoiceSoundName(static_cast<VoiceType>(i + static_cast<int>(VoiceType::R_Rogerthat))));
}

void Game3rdPlayer::PlayVoice(PlayerVoiceType voiceType) {
    constexpr double kPause = 5;
    static constexpr const char* kNames[] = {"LocateEnemy", "Reload",          "KillEnemy",
                                             "EnemySniper", "EnemyMachineGun", "C4Deplite"};
    if (static_cast<std::size_t>(voiceType) >= std::size(kNames)) return;  // servers may send anything
    const double now = World::current->clock.realTime;
    if (now - LastVoicePlayed < kPause) return;
    LastVoicePlayed = now;
    const auto voice = Voices.find(voiceType);
    if (voice == Voices.end())
        return QivLog::LogError(std::string("Voices.ContainsKey(voiceType) == false  = ") +
                                kNames[static_cast<std::size_t>(voiceType)]);
    if (!voice->second.empty()) Define::SoundMgr().PlaySound(voice->second, GetTrans(), true);
}

void Game3rdPlayer::QivOnModelKey(QivModelObject& model, KeyType type) {
    if (!gv_Viewer || gv_Viewer->gv_CharacterModel.Get() != &model) return;
    if (type == KeyType::GV_FootL || type == KeyType::GV_FootR) OnFootSound(type == KeyType::GV_FootL);
    if (type == KeyType::GunFireSound && !IsViewedInFirstPerson() && curWeaponInfo &&
        !curWeaponInfo->_GVGunSoundName[0].empty())
        Define::SoundMgr().PlaySound(curWeaponInfo->_GVGunSoundName[0], GetTrans(), true);
}

void Game3rdPlayer::OnAnimationSoundEvent(QivModelObject& model, eAnimationSoundEvent event) {
    if (IsLocalPlayer() || IsViewedInFirstPerson() || !curWeaponInfo || !gv_Viewer ||
        gv_Viewer->gv_CharacterModel.Get() != &model)
        return;
    const auto index = static_cast<std::size_t>(event);  // None is beyond the last one
    const auto& sounds = curWeaponInfo->soundNameByEvent;
    if (index >= sounds.size() || sounds[index].empty()) return;
    const auto sound = Define::SoundMgr().PlaySound(sounds[index], GetTrans(), true);
    if (sound && IsReload(event))
        sound->shouldContinue = [me = Ref<Game3rdPlayer>(this), item = curWeaponItemID] {
            return me && !me->IsDead && me->curWeaponItemID == item;
        };
}

// ---- what he does, played back ----

void Game3rdPlayer::PlayAnimation(GVAnimType type, float speed) {
    if (gv_Viewer && gv_Viewer->gv_CharacterModel)
        GVModelAnimController::PlayAnim(*gv_Viewer->gv_CharacterModel, type, speed);
}

void Game3rdPlayer::OnGvAnimSync(int nAnimIndex) {
    using Sync = GamePlayer;
    using enum GVAnimType;
    static constexpr struct {
        int sync;
        GVAnimType animation;
        const char* sound = nullptr;
    } kRows[] = {
        {Sync::GVSync_JumpBegin, JumpStart, "jump"},
        {Sync::GVSync_KnifeCombo1, AttackA},
        {Sync::GVSync_KnifeCombo2, AttackB},
        {Sync::GVSync_KnifeBitShot, AttackC},
        {Sync::GVSync_Fire, ZoomFire},
        {Sync::GVSync_GrenadeThrow, ZoomFire},
        {Sync::GVSync_C4_Defuse_Cancel, Idle},
        {Sync::GVSync_C4_SetUp_Cancel, Idle},
        {Sync::GVSync_JumpEnd, Default, "landing"},
        {Sync::GVSync_ZoomFire, ZoomFire},
        {Sync::GVSync_ChargeBegin, Charge},
        {Sync::GVSync_Custom_A, Custom_A},
    };
    if (IsDead) return;
    if (nAnimIndex == Sync::GVSync_ZoomIn || nAnimIndex == Sync::GVSync_ZoomOut) {
        isZoom = nAnimIndex == Sync::GVSync_ZoomIn;
        const auto model = gv_Viewer ? gv_Viewer->gv_CharacterModel : nullptr;
        if (model && model->GetAnimator()) model->GetAnimator()->SetBool("zoom", isZoom);
    }
    for (const auto& row : kRows) {
        if (row.sync != nAnimIndex) continue;
        if (row.sound) Define::SoundMgr().PlaySound(row.sound, GetPos());
        PlayAnimation(row.animation, 1);
    }
}

// His shots are traced anew for their marks, tracers and flashes; what they do to others the server says.
void Game3rdPlayer::OnMsgFire(int weaponIndex, const std::vector<glm::vec3>& shotDir) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponIndex);
    const bool isOther = weapon && weapon->bPairWeapon && ammoPerMagazine % 2 != 0;
    --ammoPerMagazine;  // also while he is seen from within
    if (IsDead || IsLocalPlayer() || IsViewedInFirstPerson() || !weapon || !gv_Viewer ||
        !gv_Viewer->gv_WeaponModel())
        return;
    const auto held = isOther ? gv_Viewer->gv_DualWeaponModel() : gv_Viewer->gv_WeaponModel();
    const auto muzzle = held ? held->GetSocket("gunfire") : nullptr;
    if (!muzzle) return;
    auto& effects = Define::EffectManager();
    for (const glm::vec3& direction : shotDir) {
        const glm::vec3 start = muzzle->Global().position;
        const auto hit = _gameMode.ProcFire(*weapon, start, direction, GetEnemyHitBoxLayer(), false);
        PlayBulletFlyby(start, hit.IsHit ? hit.point : start + direction * weapon->fRange);
        if (hit.IsHit) effects.Spawn(eEventName::BulletTracer, start, RotationFacing(hit.point - start), 1);
        PlayAnimation(isZoom ? GVAnimType::ZoomFire : GVAnimType::Fire, 1);
        muzzle->SetLocalRotation(FromEuler({0, 90, 0}));
        effects.Spawn(eEventName::GVMuzzle_Target, muzzle, 0.5f);
    }
}

void Game3rdPlayer::OnReload() {
    if (IsDead || !curWeaponInfo) return;
    ammoPerMagazine = curWeaponInfo->u16AmmoPerMagazine;
    PlayAnimation(GVAnimType::Reload,
                  ActionManager::GetBuffedWeaponValue(ItemFuncType::AddReloadSpeed_Percent, *curWeaponInfo,
                                                      {curWeaponInfo->weaponPassive.get()}));
}

void Game3rdPlayer::OnThrowGrenade(int nIndex, int weaponIndex, const glm::vec3& vPos,
                                   const glm::vec3& vVel) {
    Grenade::Throw(nIndex, weaponIndex, vPos, vVel);
    const auto local = _gameMode.GetGamePlayer();
    if (local && !IsLocalPlayer() &&
        _gameMode.IsSameTeam(*local, *this))  // his own call was heard as he threw
        PlayGrenadeWarning();
}

void Game3rdPlayer::PlayGrenadeWarning() const {
    Define::SoundMgr().PlaySound(VoiceSoundName(VoiceType::GranadeFound), nullptr, true);
}

void Game3rdPlayer::OnFireLauncher(int nIndex, int weaponIndex, const glm::vec3& vPos,
                                   const glm::vec3& vDir) {
    if (IsLocalPlayer()) return;
    PlayAnimation(GVAnimType::Fire, 1);
    QivRoketObject::Launch(weaponIndex, nIndex, vPos, vDir);
}

void Game3rdPlayer::OnKnifeAttack(int, int weaponIndex, int attackType) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponIndex);
    if (!weapon || !gv_Viewer || IsLocalPlayer()) return;  // what his own blade meets he has seen already
    const auto held = gv_Viewer->gv_WeaponModel();
    _gameMode.ProcKnifeAttack(*weapon, attackType, held ? held->Owner().Global().position : GetPos(),
                              Gv_Rotation() * glm::vec3(0, 0, 1), GetEnemyHitBoxLayer(), 0);
}

void Game3rdPlayer::SetPoseState(CharPoseState state) {
    if (IsDead || state == PoseState) return;
    PoseState = state;
    if (gv_Viewer) gv_Viewer->SetPose(state);
}

void Game3rdPlayer::SetCurZoomStep(std::int16_t zoomStep) {
    prevZoomStep = std::exchange(curZoomStep, zoomStep);
}

void Game3rdPlayer::ChangeWeapon(int weaponItemID) {
    if (IsDead) return;
    curWeaponItemID = weaponItemID;
    curWeaponInfo = WeaponButeManager::GetWeaponInfo(weaponItemID);
    ammoPerMagazine = curWeaponInfo ? curWeaponInfo->u16AmmoPerMagazine : 0;
    curZoomStep = prevZoomStep = 0;
    if (!gv_Viewer) return;
    gv_Viewer->ChangeWeapon(weaponItemID);
    gv_Viewer->SetGV_WeaponRender(!IsViewedInFirstPerson() && !IsLocalPlayer());
}

void Game3rdPlayer::RemoveWeapon() {
    if (gv_Viewer) gv_Viewer->RemoveWeapon();
}

// Enemies see him on their map for a while; a new exchange of fire begins it anew.
void Game3rdPlayer::WaitSetIsDiscoveredEnemy() {
    constexpr double kSeconds = 3;
    isDiscoveredEnemy = true;
    discoveredCoroutine.Stop();
    if (gv_Viewer)
        discoveredCoroutine = gv_Viewer->CallLater(kSeconds, {this, [this] { isDiscoveredEnemy = false; }});
}

// ---- how he looks ----

void Game3rdPlayer::SetTeam(int marker) {
    if (gv_Viewer && gv_Viewer->gv_CharacterModel) gv_Viewer->gv_CharacterModel->SetTeam(marker);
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
    const auto model = gv_Viewer ? gv_Viewer->gv_CharacterModel : nullptr;
    if (model && model->GetAnimator()) model->GetAnimator()->SetLayerWeight(layer, value);
}
void Game3rdPlayer::Set_Gv_EnableLookIK(bool on) {
    if (gv_Viewer && gv_Viewer->gv_CharacterModel) gv_Viewer->gv_CharacterModel->SetLookIKActive(on);
}
void Game3rdPlayer::SetModelTag(const std::string& tag) {
    const auto model = gv_Viewer ? gv_Viewer->gv_CharacterModel : nullptr;
    if (!model) return;
    model->Owner().tag = tag;
    if (model->GetAnimator()) model->GetAnimator()->Owner().tag = tag;
}
void Game3rdPlayer::IgnoreCollision(const Ref<Collider>& collider) {
    if (gv_Viewer) gv_Viewer->IgnoreCollision(collider);
}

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

// ---- everybody for himself ----

int DMGame3rdPlayer::GetEnemyHitBoxLayer() const {
    return static_cast<int>(World::current->layers.Mask({"HitBox_BL", "HitBox_GR"}));
}
void DMGame3rdPlayer::SetTeam(int) {}
