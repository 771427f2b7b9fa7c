// How a player's figure follows what the server tells of him, by interpolation, and how it is hit, dies and
// comes back.
#include "client/core/define.h"
#include "client/data/tables/game_data.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/remote/gv_player_viewer.h"
#include "client/world/effects/decal.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/map/trigger_volume.h"
#include "client/world/models/gv_model_anim_controller.h"
#include "client/world/sound/foot_sounds.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/maths.h"
#include "engine/core/random.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;
using QivData::CharacterInfoTable::VoiceType;
using enum ChracFxVelocityState;

namespace {

glm::vec3 Flat(const glm::vec3& v) { return Normalised({v.x, 0, v.z}); }

LayerMask Walls() { return World::current->layers.Mask({"WorldModel", "Character_Collider"}); }

}  // namespace

float Game3rdPlayer::GetTargetDeg(const glm::vec3& vForward, const glm::vec3& vDir) {
    const float angle = AngleBetween(vForward, vDir);
    return glm::cross(vForward, vDir).y < 0 ? 360 - angle : angle;
}

float Game3rdPlayer::AngleTo(const glm::vec3& place) const {
    return GetTargetDeg(Flat(Gv_Rotation() * glm::vec3(0, 0, 1)), Flat(place - GetPos()));
}

// ---- moving ----

bool Game3rdPlayer::HasJustSpawned() const {
    constexpr double kMoment = 0.2;
    return World::current->clock.gameTime - LastRecvSpawnTime <= kMoment;
}

// What arrives so soon after a respawn was sent before it, or a bad line has brought both at once. Who stands
// still sends no other news, so that he does is believed later.
void Game3rdPlayer::SetGoalPos(const glm::vec3& vPos, const glm::vec3& vVel) {
    if (IsDead) return;  // it was on its way
    const bool isEarly = HasJustSpawned();
    _pendingStopPosition = isEarly && vVel == glm::vec3(0) ? std::optional(vPos) : std::nullopt;
    if (isEarly) return;
    const double now = World::current->clock.realTime;
    UpdateInterpolationTime(static_cast<float>(now - std::exchange(m_nLastTime, now)));
    m_vGoalPos = vPos;
    _isInterpolating = true;
    m_vGoalDelta = (vPos - m_vCurPos) / _interpolationTime;
    m_vVel = vVel;
}

// A bad line brings news of him late and several at once. He takes so long to each goal that he neither stops
// before the next one is known nor leaps. What has happened once isn't how the line is.
void Game3rdPlayer::UpdateInterpolationTime(float sinceLast) {
    constexpr float kLongest = 0.4f;
    if (m_vVel == glm::vec3(0)) return;  // who stands sends no news
    _updateIntervals[_updateIntervalCount++ % _updateIntervals.size()] = sinceLast;
    auto gaps = _updateIntervals;
    std::ranges::nth_element(gaps, gaps.begin() + 1, std::greater());
    _interpolationTime = std::clamp(gaps[1], kMinInterpolationTime, kLongest);
}

// Each frame anew, for meanwhile he turns.
void Game3rdPlayer::AnimateLegs(float deltaTime, const glm::vec3& velocity) {
    constexpr float kPace = 5;  // from standing to running in a fifth of a second
    if (!gv_Viewer) return;
    const glm::vec3 flat(velocity.x, 0, velocity.z);
    const float speed = std::min(glm::length(flat), gv_Viewer->MaxVelocity()) / gv_Viewer->VelocityRate();
    const glm::vec3 change = Normalised(flat) * speed - _animatedVelocity;
    _animatedVelocity += change * std::min(kPace * deltaTime / std::max(glm::length(change), 1e-5f), 1.0f);
    const glm::vec3 seen = glm::clamp(glm::inverse(Gv_Rotation()) * _animatedVelocity, -1.0f, 1.0f);
    gv_Viewer->SetMoveVelocity(seen.x, seen.z);
}

void Game3rdPlayer::SetLookRot(const glm::quat& rot, bool forceClampLowerBody) {
    if (IsDead && !forceClampLowerBody) return;  // news that was on its way
    lookRotation = rot;
    if (gv_Viewer) gv_Viewer->SetLookRot(rot, forceClampLowerBody);
}

void Game3rdPlayer::SetPos(const glm::vec3& vPos) {
    m_vCurPos = vPos;
    if (gv_Viewer) gv_Viewer->SetPos(vPos);
}

// Once nothing new has come for a while he stands where he is. The first step of all leads right to the goal.
void Game3rdPlayer::Update(float deltaTime) {
    constexpr float kLate = 0.08f;
    FadeNearCamera();
    if (IsDead) return Drop(deltaTime);
    if (const auto place = _pendingStopPosition; place && !HasJustSpawned()) SetGoalPos(*place, glm::vec3(0));
    const bool isFresh = World::current->clock.realTime < m_nLastTime + _interpolationTime + kLate;
    const glm::vec3 velocity = isFresh ? m_vVel : glm::vec3(0);
    AnimateLegs(deltaTime, velocity);
    if (isFresh) {
        const glm::vec3 toGoal = m_vGoalPos - m_vCurPos;
        m_vCurGoalDelta = Lerp(m_vCurGoalDelta, m_vGoalDelta, std::clamp(deltaTime * 40, 0.05f, 0.3f));
        const float step = glm::length(m_vCurGoalDelta) * deltaTime, distance = glm::length(toGoal);
        _ProcessVelocityY(Normalised(toGoal));
        SetPos(_wasUpdated && distance > step ? m_vCurPos + toGoal * (step / distance) : m_vGoalPos);
    } else if (std::exchange(_isInterpolating, false)) {
        SetPos(m_vGoalPos);  // slow frames have left him no time to walk there
    }
    _wasUpdated = true;

    const bool isMoving = std::hypot(velocity.x, velocity.z) > 0.05f;
    if (!isMoving) m_vOldPos = m_vCurPos;
    m_bHasMoved = glm::distance(m_vCurPos, m_vOldPos) > 1;
    PlaySound(deltaTime, isMoving);
    ClimbLadders(velocity);
}

// A mate who stands close hides nothing: neither his back nor the arms and the gun that he holds past one's
// eyes.
void Game3rdPlayer::FadeNearCamera() {
    constexpr float kGone = 2.5f, kWhole = 6;
    const auto body = gv_Viewer ? gv_Viewer->gv_CharacterModel : nullptr;
    if (!body) return;
    using Cameras = GameCameraManager;
    const auto watched = _gameMode.Get3rdPlayer(Cameras::Instance().currentPlayer);
    float opacity = 1;
    if (watched && watched != this && !watched->IsDead && !IsDead && _gameMode.IsSameTeam(*watched, *this)) {
        const float away = glm::distance(m_vCurPos + Cameras::PV_STAND_POSITION, Cameras::ViewPosition());
        opacity = Clamp01((away - kGone) / (kWhole - kGone));
    }
    body->SetOpacity(opacity);
    for (const auto& held : {gv_Viewer->gv_WeaponModel(), gv_Viewer->gv_DualWeaponModel()})
        if (held) held->SetOpacity(opacity);
}

// Hands and feet on the rungs, and the gun away.
void Game3rdPlayer::ClimbLadders(const glm::vec3& velocity) {
    constexpr float kClimbs = 1, kFlies = 8;  // a second; who goes aside has got off
    const float aside = std::hypot(velocity.x, velocity.z), speed = std::abs(velocity.y);
    const bool rises = speed > std::max(aside, kClimbs);
    const glm::vec3 knees = m_vCurPos + glm::vec3(0, 0.5f, 0);
    const auto stands = [&] {
        return CastRay(knees, {0, -1, 0}, 0.8f, World::current->layers.Mask({"WorldModel"}));
    };
    const bool holds = _isClimbing && aside < kClimbs && !stands();
    const auto* const ladder = speed < kFlies && (rises || holds) ? LadderTrigger::FindAt(knees) : nullptr;
    const bool climbs = ladder != nullptr;
    if (climbs) PlayClimbing(rises ? velocity.y : 0);
    if (climbs && gv_Viewer && gv_Viewer->gv_CharacterModel)
        gv_Viewer->gv_CharacterModel->TurnBody(ladder->ClimbRotation());
    if (std::exchange(_isClimbing, climbs) == climbs) return;
    SetAnimLayerWeight(1, climbs ? 0 : 1);
    Set_Gv_EnableLookIK(!climbs);
    SetGVWeaponRender(!climbs && !IsViewedInFirstPerson() && !IsLocalPlayer());
    if (!climbs) PlayAnimation(GVAnimType::Default, 1);
}

void Game3rdPlayer::PlayClimbing(float speed) {
    const GVAnimType way = speed < 0 ? GVAnimType::LadderDown : GVAnimType::LadderUp;
    if (!_isClimbing || (speed != 0 && way != _climbAnimation)) PlayAnimation(_climbAnimation = way, 1);
    const auto animator =
        gv_Viewer && gv_Viewer->gv_CharacterModel ? gv_Viewer->gv_CharacterModel->GetAnimator() : nullptr;
    if (animator) animator->speed = speed != 0 ? 1 : 0;
}

void Game3rdPlayer::_ProcessVelocityY(const glm::vec3& vecDir) {
    const int slope = static_cast<int>(vecDir.y * 10);
    const float height = (m_vGoalPos - m_vCurPos).y;
    if (slope >= 2) m_eVelState = CHARAC_Y_VELOCITY_UP;
    if (slope <= -2) m_eVelState = CHARAC_Y_VELOCITY_DOWN;
    if (height * height <= 0.01f) m_eVelState = CHARAC_Y_VELOCITY_ZERO;
}

void Game3rdPlayer::PlaySound(float deltaTime, bool isMoving) {
    if (!isMoving || !m_bHasMoved || m_eVelState != CHARAC_Y_VELOCITY_ZERO ||
        PoseState == CharPoseState::Pose_Sit || !curWeaponInfo)
        return;
    _curMoveSoundTime += deltaTime;
    if (_curMoveSoundTime < _MOVESOUNDGAP * (1 + curWeaponInfo->fMoveSpeedPenalty)) return;
    OnFootSound(!std::exchange(_isLeftFoot, !_isLeftFoot));
}

// Both the clock above and the clips put feet down: what comes close together is one step. Who ducks or aims
// is as fast on a ladder as others, but silent there, too.
void Game3rdPlayer::OnFootSound(bool isLeft) {
    constexpr double kOneStep = 0.15;
    _curMoveSoundTime = 0;
    const float penalty = curWeaponInfo ? curWeaponInfo->fMoveSpeedPenalty : 0;
    const double now = World::current->clock.gameTime;
    const bool isHeard = _isClimbing ? PoseState == CharPoseState::Pose_Stand
                                     : glm::length(m_vCurGoalDelta) >= MIN_MOVE_VELOCITY * (1 - penalty);
    if (IsLocalPlayer() || !isHeard || now - _lastStepTime < kOneStep) return;
    _lastStepTime = now;
    const std::string sound = _isClimbing ? FootSoundOn("metal", isLeft) : FootSoundAt(GetPos(), isLeft);
    if (!sound.empty()) Define::SoundMgr().PlaySound(sound, GetTrans(), true);
}

// ---- coming back ----

void Game3rdPlayer::Teleport(const glm::vec3& pos, const glm::quat& rot, CharPoseState pose) {
    SetPos(pos);
    m_vGoalPos = m_vOldPos = pos;
    m_vVel = m_vGoalDelta = m_vCurGoalDelta = _animatedVelocity = glm::vec3(0);
    m_nLastTime = World::current->clock.realTime;
    _isInterpolating = false;
    _pendingStopPosition.reset();
    SetPoseState(pose);
    SetLookRot(rot, true);
}

void Game3rdPlayer::OnRespawn(const glm::vec3& pos, const glm::quat& rot) {
    LastRecvSpawnTime = World::current->clock.gameTime;
    IsDead = false;
    isParticipate = true;
    isDiscoveredEnemy = false;  // where he fell
    curZoomStep = prevZoomStep = 0;
    Set_Gv_EnableLookIK(true);
    if (gv_Viewer && gv_Viewer->gv_CharacterModel) gv_Viewer->gv_CharacterModel->RebindAnimator();  // he lay
    PlayAnimation(GVAnimType::Default, 1);
    const Hit hit = CastRay(pos + glm::vec3(0, 1, 0), {0, -1, 0}, kUnlimited, Walls());
    Teleport(hit ? hit.point : GetPos(), rot, CharPoseState::Pose_Stand);
    if (team == OBSERVER_TEAM) return;
    if (gv_Viewer && gv_Viewer->gv_CharacterModel)
        gv_Viewer->gv_CharacterModel->SetSuperMode(Define::SUPERMODE_TIME);
    SetGVWeaponRender(true);
    PlayAnimation(GVAnimType::Select, 1);
}

// ---- being hit ----

void Game3rdPlayer::OnHit(const glm::vec3& attackPos, int hitNodeIndex) {
    constexpr double kApart = 0.5;
    const double now = World::current->clock.realTime;
    if (IsDead || now - _lastHitTime < kApart) return;
    _lastHitTime = now;

    using enum GVAnimType;
    const float angle = AngleTo(attackPos);
    PlayAnimation(angle >= 315 || angle <= 45 ? DamageFront
                  : angle <= 135              ? DamageRight
                  : angle <= 225              ? DamageBack
                                              : DamageLeft,
                  1);
    const auto box = GetGvHitBox(static_cast<eHitBoxType>(hitNodeIndex));
    const glm::vec3 point = box ? box->Owner().Global().position : GetPos(), way = point - attackPos;
    Define::EffectManager().Spawn(eEventName::BloodImpact, point, RotationFacing(way), 3);
    SpawnBloodDecals(point, way, hitNodeIndex == static_cast<int>(eHitBoxType::Body));
}

// On what stands behind him, else on the ground.
void Game3rdPlayer::SpawnBloodDecals(const glm::vec3& point, const glm::vec3& way, bool isBody) {
    constexpr float kReach = 4.5f;
    Random& random = Random::Instance();
    auto marks = Decal::GetArrEffectPosDir(point, way, kReach);
    if (marks.empty()) {
        const glm::vec3 aside = Normalised(way) * (isBody ? -1.0f : 1.0f) * random.NextFloat(0.1f, 0.7f);
        const Hit ground =
            CastRay(point, glm::vec3(0, -1, 0) + aside, kReach, World::current->layers.Mask({"WorldModel"}));
        if (ground) marks.push_back({ground.point, ground.normal});
    }
    for (const EffectPosDir& mark : marks)
        Define::EffectManager().Spawn(
            random.NextInt(0, 2) ? eEventName::BloodMark1 : eEventName::BloodMark2,
            mark._pos + mark._dir * 0.01f,
            RotationFacing(mark._dir) * AxisAngle({0, 0, 1}, random.NextFloat(0, 360)), 8,
            glm::vec3(random.NextFloat(1, 2.5f)));
}

// ---- dying ----

void Game3rdPlayer::OnDie(const glm::vec3& attackPos, int /*attackWeaponIndex*/, int HitNode) {
    IsDead = true;
    _isClimbing = false;
    SetGVWeaponRender(false);
    SetAnimLayerWeight(1, 0);
    Set_Gv_EnableLookIK(false);
    const Hit ground = CastRay(m_vCurPos + glm::vec3(0, 0.5f, 0), {0, -1, 0}, kUnlimited, Walls());
    m_vGoalPos = ground ? ground.point : m_vCurPos;
    m_vVel = glm::vec3(0);
    PlayDieAnim(AngleTo(attackPos), HitNode);
    SetHitBoxActiveCollider(false);
    if (IsLocalPlayer())
        Define::SoundMgr().PlaySound(VoiceSoundName(VoiceType::Die), nullptr, true);
    else
        Define::SoundMgr().PlaySound(VoiceSoundName(VoiceType::EnemyDown), GetTrans(), true);
}

// Who dies in a jump or on a ladder comes down.
void Game3rdPlayer::Drop(float deltaTime) {
    constexpr float kGravity = 11.9f;
    if (m_vCurPos.y <= m_vGoalPos.y) return;
    m_vVel.y -= kGravity * deltaTime;
    SetPos({m_vCurPos.x, std::max(m_vCurPos.y + m_vVel.y * deltaTime, m_vGoalPos.y), m_vCurPos.z});
}

// Nothing stands in the way, and there is ground to lie on.
bool Game3rdPlayer::HasRoomToFall(const glm::vec3& way) const {
    constexpr float kLength = 4.2f, kBody = 0.5f, kStep = 1;
    const glm::vec3 from = m_vGoalPos + glm::vec3(0, 1, 0);
    return !CastSphere(from, kBody, way, kLength - kBody, Walls()) &&
           !CastRay(from, way, kLength, Walls()) &&  // what the ball touches already doesn't stop it
           CastRay(from + way * (kLength / 2), {0, -1, 0}, 1 + kStep, Walls());
}

// On his back, and whoever ducked on his face. Where something is in the way he falls the other way or sinks
// down.
void Game3rdPlayer::PlayDieAnim(float /*targetDeg*/, int HitNode) {
    using enum GVAnimType;
    const bool isHead = HitNode == static_cast<int>(eHitBoxType::Head),
               ducks = PoseState == CharPoseState::Pose_Sit;
    const glm::vec3 ahead = Gv_Rotation() * glm::vec3(0, 0, 1);
    const bool isBack = !ducks && HasRoomToFall(-ahead);
    deathFallDirection = isBack ? -ahead : ahead;
    PlayAnimation(isBack                 ? isHead ? DieFrontHead : DieFrontBody
                  : HasRoomToFall(ahead) ? ducks ? DieFrontCrouch : DieBackBody
                                         : DieFrontUnder,
                  1);
}
