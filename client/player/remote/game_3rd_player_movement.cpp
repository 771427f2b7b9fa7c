// How the character model of a player moves to where the server says that he is, and how it is hit, dies and
// respawns.
#include <algorithm>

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
#include "client/world/sound/footstep_sounds.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/maths.h"
#include "engine/core/random.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;
using QivData::CharacterInfoTable::VoiceType;
using enum ChracFxVelocityState;

namespace {

constexpr int kUpperBodyLayer = 1;  // animation layer of character models

glm::vec3 HorizontalDirection(const glm::vec3& v) { return Normalised({v.x, 0, v.z}); }
float HorizontalSpeed(const glm::vec3& velocity) { return std::hypot(velocity.x, velocity.z); }

LayerMask Obstacles() { return World::current->layers.Mask({"WorldModel", "Character_Collider"}); }

// Changes a velocity towards a target, but not by more than `maxChange`.
glm::vec3 MoveTowards(const glm::vec3& velocity, const glm::vec3& target, float maxChange) {
    constexpr float kMinLength = 1e-5f;  // avoids a division by zero
    const glm::vec3 change = target - velocity;
    const float fraction = maxChange / std::max(glm::length(change), kMinLength);
    return velocity + change * std::min(fraction, 1.0f);
}

}  // namespace

float Game3rdPlayer::GetTargetDeg(const glm::vec3& vForward, const glm::vec3& vDir) {
    const float angle = AngleBetween(vForward, vDir);
    return glm::cross(vForward, vDir).y < 0 ? 360 - angle : angle;
}

// The direction from the character to a position: 0 degrees is ahead, 90 to the character's right.
float Game3rdPlayer::AngleTo(const glm::vec3& position) const {
    return GetTargetDeg(HorizontalDirection(Gv_Rotation() * glm::vec3(0, 0, 1)),
                        HorizontalDirection(position - GetPos()));
}

// ---- moving ----

bool Game3rdPlayer::HasJustSpawned() const {
    constexpr double kDuration = 0.2;  // seconds
    return World::current->clock.gameTime - LastRecvSpawnTime <= kDuration;
}

// The server has sent a new position of the player. Positions that arrive right after a respawn are ignored,
// because on a slow connection they may have been sent before the respawn. If the player stands still, no
// further position follows, so Update() uses the last one a little later.
void Game3rdPlayer::SetGoalPos(const glm::vec3& position, const glm::vec3& velocity) {
    if (IsDead) return;
    const bool isStanding = velocity == glm::vec3(0);
    _pendingStopPosition.reset();
    if (!HasJustSpawned())
        StartInterpolation(position, velocity);
    else if (isStanding)
        _pendingStopPosition = position;
}

// Lets the character model move to a new position, and get there when the next update is due. `velocity` is
// how fast the player himself runs, as the server says. It only animates the legs: the model moves as fast as
// it needs to reach `position` in time.
void Game3rdPlayer::StartInterpolation(const glm::vec3& position, const glm::vec3& velocity) {
    const double now = World::current->clock.realTime;
    const auto sinceLastUpdate = static_cast<float>(now - m_nLastTime);
    UpdateInterpolationTime(sinceLastUpdate);
    m_nLastTime = now;
    m_vGoalPos = position;
    m_vGoalDelta = (position - m_vCurPos) / _interpolationTime;  // the model's velocity on the way there
    m_vVel = velocity;
    _isInterpolating = true;
}

// Adapts the time that the character model takes to each goal to the quality of the connection. If updates
// come late and several at once, the model moves more slowly, so that it neither waits for the next goal nor
// jumps to it. The second longest of the last intervals counts, because the longest may have been an
// exception.
void Game3rdPlayer::UpdateInterpolationTime(float sinceLastUpdate) {
    constexpr float kMaxInterpolationTime = 0.4f;  // seconds
    const bool wasStanding = m_vVel == glm::vec3(0);
    if (wasStanding) return;  // players who stand still send no updates
    _updateIntervals[_updateIntervalCount % _updateIntervals.size()] = sinceLastUpdate;
    ++_updateIntervalCount;
    auto longestFirst = _updateIntervals;
    std::ranges::nth_element(longestFirst, longestFirst.begin() + 1, std::greater());
    _interpolationTime = std::clamp(longestFirst[1], kMinInterpolationTime, kMaxInterpolationTime);
}

// Lets the legs run in the direction of the velocity, relative to where the character looks. Runs in every
// frame, because the character also turns.
void Game3rdPlayer::AnimateLegs(float deltaTime, const glm::vec3& velocity) {
    constexpr float kAcceleration = 5;  // from standing to running in a fifth of a second
    if (!gv_Viewer) return;             // the player has no third-person model yet
    const glm::vec3 horizontal(velocity.x, 0, velocity.z);
    const float speedOfRunning = gv_Viewer->VelocityRate();
    const float speed = std::min(glm::length(horizontal), gv_Viewer->MaxVelocity()) / speedOfRunning;
    _animatedVelocity =
        MoveTowards(_animatedVelocity, Normalised(horizontal) * speed, kAcceleration * deltaTime);
    const glm::vec3 localVelocity = glm::clamp(glm::inverse(Gv_Rotation()) * _animatedVelocity, -1.0f, 1.0f);
    gv_Viewer->SetMoveVelocity(/*right=*/localVelocity.x, /*forward=*/localVelocity.z);
}

// Turns the character to where the player looks. Messages that arrive after the player's death are ignored,
// because they were sent before it.
void Game3rdPlayer::SetLookRot(const glm::quat& rotation, bool forceClampLowerBody) {
    if (IsDead && !forceClampLowerBody) return;
    lookRotation = rotation;
    if (gv_Viewer) gv_Viewer->SetLookRot(rotation, forceClampLowerBody);
}

void Game3rdPlayer::SetPos(const glm::vec3& position) {
    m_vCurPos = position;
    if (gv_Viewer) gv_Viewer->SetPos(position);
}

// Moves and animates the character model by one frame. If the server hasn't sent a position for too long, the
// model stops.
void Game3rdPlayer::Update(float deltaTime) {
    FadeNearCamera();
    if (IsDead) return FallAfterDeath(deltaTime);
    UsePendingStopPosition();  // sets a new position, so it comes before the next line
    const bool isUpToDate = IsPositionUpToDate();
    const glm::vec3 velocity = isUpToDate ? m_vVel : glm::vec3(0);
    AnimateLegs(deltaTime, velocity);
    InterpolatePosition(deltaTime, isUpToDate);
    UpdateHasMoved(velocity);
    PlaySound(deltaTime);    // footsteps
    ClimbLadders(velocity);  // after the other animations, because climbing replaces them
}

// Whether the server has sent a position recently enough to go on moving towards it.
bool Game3rdPlayer::IsPositionUpToDate() const {
    constexpr float kTolerance = 0.08f;  // seconds that an update may be late
    return World::current->clock.realTime < m_nLastTime + _interpolationTime + kTolerance;
}

// Uses the position that SetGoalPos has put off because it came right after the respawn. SetGoalPos also
// resets _pendingStopPosition.
void Game3rdPlayer::UsePendingStopPosition() {
    const auto stopPosition = _pendingStopPosition;
    if (stopPosition && !HasJustSpawned()) SetGoalPos(*stopPosition, glm::vec3(0));
}

// Moves the character model on its way to the position that the server has sent. If the time for that has
// ended before the model got there, because a frame took long, it jumps there.
void Game3rdPlayer::InterpolatePosition(float deltaTime, bool isUpToDate) {
    if (isUpToDate) {
        MoveTowardsGoal(deltaTime);
    } else if (_isInterpolating) {
        _isInterpolating = false;
        SetPos(m_vGoalPos);
    }
    _wasUpdated = true;
}

// Finds out whether the player has moved far enough from where he last stood still. Smaller movements make no
// footsteps.
void Game3rdPlayer::UpdateHasMoved(const glm::vec3& velocity) {
    constexpr float kMinSpeed = 0.05f;  // world units per second
    constexpr float kMinDistance = 1;   // world units
    const bool isMoving = HorizontalSpeed(velocity) > kMinSpeed;
    if (!isMoving) m_vOldPos = m_vCurPos;  // where the player last stood still
    m_bHasMoved = glm::distance(m_vCurPos, m_vOldPos) > kMinDistance;
}

// Moves the character model by one frame towards the position that the server has sent, but not beyond it. In
// its first frame the model is put there at once.
void Game3rdPlayer::MoveTowardsGoal(float deltaTime) {
    constexpr float kSmoothing = 40, kMinSmoothing = 0.05f, kMaxSmoothing = 0.3f;
    const float smoothing = std::clamp(deltaTime * kSmoothing, kMinSmoothing, kMaxSmoothing);
    glm::vec3& modelVelocity = m_vCurGoalDelta;
    modelVelocity = Lerp(modelVelocity, m_vGoalDelta, smoothing);
    const glm::vec3 position = m_vCurPos, goal = m_vGoalPos, toGoal = goal - position;
    const float step = glm::length(modelVelocity) * deltaTime, distance = glm::length(toGoal);
    _ProcessVelocityY(Normalised(toGoal));  // for the footsteps
    const bool isFirstFrame = !_wasUpdated;
    const bool reachesGoal = isFirstFrame || distance <= step;
    SetPos(reachesGoal ? goal : position + toGoal * (step / distance));
}

// Makes a teammate transparent who stands close to the camera, so that he doesn't block the view.
void Game3rdPlayer::FadeNearCamera() {
    const auto model = CharacterModel();
    if (!model) return;
    const float opacity = OpacityNearCamera();
    model->SetOpacity(opacity);
    const auto rightWeapon = gv_Viewer->gv_WeaponModel(), leftWeapon = gv_Viewer->gv_DualWeaponModel();
    for (const auto& weapon : {rightWeapon, leftWeapon})
        if (weapon) weapon->SetOpacity(opacity);
}

// The opacity of the model: 0 for a teammate right in front of the camera, 1 for a teammate who is at least
// kOpaqueDistance away. Enemies and the dead always have 1.
float Game3rdPlayer::OpacityNearCamera() const {
    using Cameras = GameCameraManager;
    constexpr float kInvisibleDistance = 2.5f, kOpaqueDistance = 6;
    const auto watchedPlayer = _gameMode.Get3rdPlayer(Cameras::Instance().currentPlayer);
    const bool areBothAlive = watchedPlayer && !watchedPlayer->IsDead && !IsDead;
    const bool isTeammate =
        areBothAlive && watchedPlayer != this && _gameMode.IsSameTeam(*watchedPlayer, *this);
    if (!isTeammate) return 1;
    const glm::vec3 eyes = m_vCurPos + Cameras::PV_STAND_POSITION;
    const float distance = glm::distance(eyes, Cameras::ViewPosition());
    return Clamp01((distance - kInvisibleDistance) / (kOpaqueDistance - kInvisibleDistance));
}

// ---- ladders ----

namespace {

// World units per second. Players who fall are faster than kMaxClimbSpeed.
constexpr float kMinClimbSpeed = 1, kMaxClimbSpeed = 8;

bool MovesUpOrDown(const glm::vec3& velocity) {
    return std::abs(velocity.y) > std::max(HorizontalSpeed(velocity), kMinClimbSpeed);
}

}  // namespace

// The ladder that the player climbs, or null. The server doesn't announce climbing, so it shows in his
// movement: he moves up or down beside a ladder, or stops there without ground under his feet.
const LadderTrigger* Game3rdPlayer::FindClimbedLadder(const glm::vec3& velocity) const {
    const glm::vec3 knees = m_vCurPos + glm::vec3(0, 0.5f, 0);
    if (std::abs(velocity.y) >= kMaxClimbSpeed) return nullptr;
    if (!MovesUpOrDown(velocity)) {
        const bool canHoldOn = _isClimbing && HorizontalSpeed(velocity) < kMinClimbSpeed;
        if (!canHoldOn) return nullptr;
        const Hit ground = CastRay(knees, {0, -1, 0}, 0.8f, World::current->layers.Mask({"WorldModel"}));
        if (ground) return nullptr;
    }
    return LadderTrigger::FindAt(knees);
}

// Plays the climbing animation while the player is on a ladder, and turns the character towards the ladder.
void Game3rdPlayer::ClimbLadders(const glm::vec3& velocity) {
    const LadderTrigger* const ladder = FindClimbedLadder(velocity);
    if (ladder) {
        PlayClimbing(MovesUpOrDown(velocity) ? velocity.y : 0);
        if (const auto model = CharacterModel()) model->TurnBodyTowards(ladder->ClimbRotation());
    }
    const bool isClimbing = ladder != nullptr;
    if (isClimbing != _isClimbing) SetClimbing(isClimbing);
}

// A climbing player needs both hands: his weapon is hidden, and his upper body follows the climbing
// animation.
void Game3rdPlayer::SetClimbing(bool isClimbing) {
    _isClimbing = isClimbing;
    SetUpperBodyFree(!isClimbing);
    ShowWeapon(!isClimbing && !IsViewedInFirstPerson() && !IsLocalPlayer());
    if (!isClimbing) PlayAnimation(GVAnimType::Default);
}

void Game3rdPlayer::ShowWeapon(bool isShown) { SetGVWeaponRender(isShown); }

// Lets the upper body hold the weapon, and turn to where the player looks. With false, it follows the
// animation of the legs.
void Game3rdPlayer::SetUpperBodyFree(bool isFree) {
    SetAnimLayerWeight(kUpperBodyLayer, isFree ? 1 : 0);
    Set_Gv_EnableLookIK(isFree);
}

// Climbs up or down, or holds still at speed 0.
void Game3rdPlayer::PlayClimbing(float speed) {
    const GVAnimType animation = speed < 0 ? GVAnimType::LadderDown : GVAnimType::LadderUp;
    const bool hasTurnedBack = speed != 0 && animation != _climbAnimation;
    if (!_isClimbing || hasTurnedBack) {
        _climbAnimation = animation;
        PlayAnimation(animation);
    }
    if (const auto animator = CharacterAnimator()) animator->speed = speed != 0 ? 1 : 0;
}

// ---- footsteps ----

// Finds out whether the player goes up or down, because PlaySound adds footsteps only on level ground.
// `vecDir` is the direction to his goal, with length 1.
void Game3rdPlayer::_ProcessVelocityY(const glm::vec3& vecDir) {
    constexpr float kMinSquaredHeight = 0.01f;
    const int slopeInTenths = static_cast<int>(vecDir.y * 10);
    const float height = (m_vGoalPos - m_vCurPos).y;
    if (slopeInTenths >= 2) m_eVelState = CHARAC_Y_VELOCITY_UP;
    if (slopeInTenths <= -2) m_eVelState = CHARAC_Y_VELOCITY_DOWN;
    if (height * height <= kMinSquaredHeight) m_eVelState = CHARAC_Y_VELOCITY_ZERO;
}

// Plays a footstep at regular intervals while the player runs on level ground.
void Game3rdPlayer::PlaySound(float deltaTime) {
    const bool isDucking = PoseState == CharPoseState::Pose_Sit;
    if (!m_bHasMoved || isDucking || !curWeaponInfo) return;
    if (m_eVelState != CHARAC_Y_VELOCITY_ZERO) return;
    _curMoveSoundTime += deltaTime;
    if (_curMoveSoundTime < _MOVESOUNDGAP * (1 + curWeaponInfo->fMoveSpeedPenalty)) return;
    _isLeftFoot = !_isLeftFoot;
    OnFootSound(_isLeftFoot);
}

// Slow players are silent. On a ladder the speed tells nothing, so there the posture decides: players who
// duck or aim are silent.
bool Game3rdPlayer::IsFootstepAudible() const {
    if (_isClimbing) return PoseState == CharPoseState::Pose_Stand;
    const float weaponPenalty = curWeaponInfo ? curWeaponInfo->fMoveSpeedPenalty : 0;
    const float modelSpeed = glm::length(m_vCurGoalDelta);
    return modelSpeed >= MIN_MOVE_VELOCITY * (1 - weaponPenalty);
}

// Plays the sound of a step, by which others can hear the player come. Both PlaySound and the animation clips
// call this, so the second of two calls within kMinInterval is ignored.
void Game3rdPlayer::OnFootSound(bool isLeft) {
    constexpr double kMinInterval = 0.15;  // seconds
    _curMoveSoundTime = 0;                 // PlaySound waits for a whole interval after each step
    const double now = World::current->clock.gameTime;
    const bool isSameStep = now - _lastStepTime < kMinInterval;
    if (IsLocalPlayer() || !IsFootstepAudible() || isSameStep) return;
    _lastStepTime = now;
    const std::string sound =
        _isClimbing ? FootstepSoundOn("metal", isLeft) : FootstepSoundAt(GetPos(), isLeft);
    if (!sound.empty()) Define::SoundMgr().PlaySound(sound, GetTrans(), /*is3rdPlayer=*/true);
}

// ---- spawning ----

// Puts the player at a position at once, instead of moving him there.
void Game3rdPlayer::Teleport(const glm::vec3& pos, const glm::quat& rotation, CharPoseState pose) {
    SetPos(pos);
    m_vGoalPos = m_vOldPos = pos;
    m_vVel = m_vGoalDelta = m_vCurGoalDelta = _animatedVelocity = glm::vec3(0);
    m_nLastTime = World::current->clock.realTime;
    _isInterpolating = false;
    _pendingStopPosition.reset();
    SetPoseState(pose);
    SetLookRot(rotation, true);
}

// The player has spawned, and stands on the ground below the spawn point. Nothing can hurt him for the first
// seconds, during which the character model is highlighted.
void Game3rdPlayer::OnRespawn(const glm::vec3& pos, const glm::quat& rotation) {
    MarkAsSpawned();
    Set_Gv_EnableLookIK(true);  // the upper body turns to where the player looks
    const auto model = CharacterModel();
    if (model) model->RebindAnimator();  // ends the pose of the dead body
    PlayAnimation(GVAnimType::Default);
    StandOnGround(pos, rotation);
    if (team == OBSERVER_TEAM) return;
    if (model) model->SetSuperMode(Define::SUPERMODE_TIME);  // highlights the character
    ShowWeapon(true);
    PlayAnimation(GVAnimType::Select);  // raises the weapon
}

void Game3rdPlayer::MarkAsSpawned() {
    LastRecvSpawnTime = World::current->clock.gameTime;  // IsSuperMode counts from here
    IsDead = false;
    isParticipate = true;       // the player has spawned in this round
    isDiscoveredEnemy = false;  // enemies don't see the player on their map
    curZoomStep = prevZoomStep = 0;
}

// Puts the player on the ground below this position. If there is none, he stays where he is.
void Game3rdPlayer::StandOnGround(const glm::vec3& position, const glm::quat& rotation) {
    const Hit ground = CastRay(position + glm::vec3(0, 1, 0), {0, -1, 0}, kUnlimited, Obstacles());
    Teleport(ground ? ground.point : GetPos(), rotation, CharPoseState::Pose_Stand);
}

// ---- being hit ----

namespace {

// The animation of a character who is hit from the front, the back or a side. `attackAngle` is the direction
// of the attacker in degrees, clockwise from straight ahead.
GVAnimType DamageAnimation(float attackAngle) {
    if (attackAngle >= 315 || attackAngle <= 45) return GVAnimType::DamageFront;
    if (attackAngle <= 135) return GVAnimType::DamageRight;
    return attackAngle <= 225 ? GVAnimType::DamageBack : GVAnimType::DamageLeft;
}

}  // namespace

// Shows that the player was hit, at most twice per second: he flinches and bleeds. `bodyPart` is the part of
// his body that was hit.
void Game3rdPlayer::OnHit(const glm::vec3& attackPos, int bodyPart) {
    constexpr double kMinInterval = 0.5;  // seconds
    const double now = World::current->clock.realTime;
    if (IsDead || now - _lastHitTime < kMinInterval) return;
    _lastHitTime = now;
    PlayAnimation(DamageAnimation(AngleTo(attackPos)));
    Bleed(static_cast<eHitBoxType>(bodyPart), attackPos);
}

// Shows a splash of blood at the wound, and leaves blood around the player.
void Game3rdPlayer::Bleed(eHitBoxType bodyPart, const glm::vec3& attackPos) {
    constexpr float kSplashSeconds = 3;
    const glm::vec3 wound = WoundPosition(bodyPart);
    const glm::vec3 shotDirection = wound - attackPos;
    Define::EffectManager().Spawn(eEventName::BloodImpact, wound, RotationFacing(shotDirection),
                                  kSplashSeconds);
    SpawnBloodDecals(wound, shotDirection, /*isBody=*/bodyPart == eHitBoxType::Body);
}

// The centre of the part of the body that was hit. While there is no model, that is the player's position.
glm::vec3 Game3rdPlayer::WoundPosition(eHitBoxType bodyPart) const {
    const auto hitBox = GetGvHitBox(bodyPart);
    return hitBox ? hitBox->Owner().WorldPose().position : GetPos();
}

namespace {

constexpr float kMaxBloodDistance = 4.5f;

// Finds the ground on which blood from a wound falls. Blood from the torso falls towards the attacker, blood
// from the head and the limbs away from him.
Hit FindGroundBelowWound(const glm::vec3& wound, const glm::vec3& shotDirection, bool isBody) {
    constexpr float kMinSlant = 0.1f, kMaxSlant = 0.7f;  // how far blood falls sideways, per unit of height
    const float side = isBody ? -1 : 1;
    const glm::vec3 sideways =
        Normalised(shotDirection) * side * Random::Instance().NextFloat(kMinSlant, kMaxSlant);
    return CastRay(wound, glm::vec3(0, -1, 0) + sideways, kMaxBloodDistance,
                   World::current->layers.Mask({"WorldModel"}));
}

// Leaves blood on a surface. The decals differ in texture, rotation and size, so that they don't look alike.
void SpawnBloodDecal(const glm::vec3& point, const glm::vec3& normal) {
    constexpr float kDuration = 8, kDistanceFromSurface = 0.01f;
    constexpr float kMinSize = 1, kMaxSize = 2.5f;
    Random& random = Random::Instance();
    const eEventName texture = random.NextInt(0, 2) ? eEventName::BloodMark1 : eEventName::BloodMark2;
    const glm::quat spin = AxisAngle({0, 0, 1}, random.NextFloat(0, 360));
    const glm::vec3 scale(random.NextFloat(kMinSize, kMaxSize));
    Define::EffectManager().Spawn(texture, point + normal * kDistanceFromSurface,
                                  RotationFacing(normal) * spin, kDuration, scale);
}

}  // namespace

// Leaves blood on the walls behind the player or, if there are none, on the ground near him. `isBody`: the
// shot hit the torso, and not the head or a limb.
void Game3rdPlayer::SpawnBloodDecals(const glm::vec3& wound, const glm::vec3& shotDirection, bool isBody) {
    auto surfaces = Decal::GetArrEffectPosDir(wound, shotDirection, kMaxBloodDistance);
    if (surfaces.empty()) {
        const Hit ground = FindGroundBelowWound(wound, shotDirection, isBody);
        if (ground) surfaces.push_back({ground.point, ground.normal});
    }
    for (const EffectPosDir& surface : surfaces)
        SpawnBloodDecal(/*point=*/surface._pos, /*normal=*/surface._dir);
}

// ---- dying ----

// Lets the character fall to the ground, without his weapon. `bodyPart` is the part of the body that was hit.
void Game3rdPlayer::OnDie(const glm::vec3& attackPos, int /*attackWeaponIndex*/, int bodyPart) {
    IsDead = true;
    _isClimbing = false;
    ShowWeapon(false);
    SetUpperBodyFree(false);  // the death animation moves the whole body
    const Hit ground = CastRay(m_vCurPos + glm::vec3(0, 0.5f, 0), {0, -1, 0}, kUnlimited, Obstacles());
    m_vGoalPos = ground ? ground.point : m_vCurPos;  // FallAfterDeath moves the body there
    m_vVel = glm::vec3(0);
    PlayDieAnim(AngleTo(attackPos), bodyPart);
    SetHitBoxActiveCollider(false);  // shots no longer hit the body
    PlayDeathCry();
}

// The cry of the local player has no position in the world. Others are heard from where they die.
void Game3rdPlayer::PlayDeathCry() const {
    if (IsLocalPlayer())
        Define::SoundMgr().PlaySound(VoiceSoundName(VoiceType::Die), nullptr, /*is3rdPlayer=*/true);
    else
        Define::SoundMgr().PlaySound(VoiceSoundName(VoiceType::EnemyDown), GetTrans(), /*is3rdPlayer=*/true);
}

// A player who dies in a jump or on a ladder falls to the ground.
void Game3rdPlayer::FallAfterDeath(float deltaTime) {
    constexpr float kGravity = 11.9f;
    const float groundHeight = m_vGoalPos.y;
    if (m_vCurPos.y <= groundHeight) return;
    m_vVel.y -= kGravity * deltaTime;
    const float height = std::max(m_vCurPos.y + m_vVel.y * deltaTime, groundHeight);
    SetPos({m_vCurPos.x, height, m_vCurPos.z});
}

// Whether a dead body can fall in this direction: no obstacle is in the way, and there is ground to lie on.
bool Game3rdPlayer::HasRoomToFall(const glm::vec3& direction) const {
    constexpr float kBodyLength = 4.2f, kBodyRadius = 0.5f, kMaxStep = 1;
    const glm::vec3 start = m_vGoalPos + glm::vec3(0, 1, 0);
    const bool isBlocked =
        CastSphere(start, kBodyRadius, direction, kBodyLength - kBodyRadius, Obstacles()) ||
        CastRay(start, direction, kBodyLength, Obstacles());  // finds walls that the sphere already touches
    if (isBlocked) return false;
    const glm::vec3 bodyCentre = start + direction * (kBodyLength / 2);
    return bool(CastRay(bodyCentre, {0, -1, 0}, 1 + kMaxStep, Obstacles()));
}

namespace {

// The animations of a dying player. Most are named after the side from which the shot came, and not after how
// the character falls.
constexpr auto kFallOnBack = GVAnimType::DieFrontBody, kFallOnBackAfterHeadShot = GVAnimType::DieFrontHead;
constexpr auto kFallOnFace = GVAnimType::DieBackBody, kFallOnFaceFromDucking = GVAnimType::DieFrontCrouch;
constexpr auto kSinkDown = GVAnimType::DieFrontUnder;

}  // namespace

void Game3rdPlayer::PlayDieAnim(float /*targetDeg*/, int bodyPart) {
    FallDead(/*isHeadShot=*/bodyPart == static_cast<int>(eHitBoxType::Head));
}

// Shows the player's death: he falls on his back, on his face or, without room for either, sinks down. A
// player who ducks never falls on his back.
void Game3rdPlayer::FallDead(bool isHeadShot) {
    const bool isDucking = PoseState == CharPoseState::Pose_Sit;
    const glm::vec3 forward = Gv_Rotation() * glm::vec3(0, 0, 1);
    if (!isDucking && HasRoomToFall(-forward))
        return FallTowards(-forward, isHeadShot ? kFallOnBackAfterHeadShot : kFallOnBack);
    if (HasRoomToFall(forward)) return FallTowards(forward, isDucking ? kFallOnFaceFromDucking : kFallOnFace);
    FallTowards(forward, kSinkDown);
}

void Game3rdPlayer::FallTowards(const glm::vec3& direction, GVAnimType animation) {
    deathFallDirection = direction;  // for the death camera
    PlayAnimation(animation);
}
