#include "client/world/map/rocket.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/qiv_data_loader.h"
#include "client/match/game_mode.h"
#include "client/match/match_events.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "engine/assets/template.h"
#include "engine/core/maths.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(QivRoketObject, QivExplosionObject, _TrailRenderer, _TrailTime)
FIELDS(QivBulletObject, void)
FIELDS(QivTarget, void, isdead, isShowTarget, IsActive, WaitTime)
REGISTER_COMPONENT(QivRoketObject)
REGISTER_COMPONENT(QivBulletObject)
REGISTER_COMPONENT(QivTarget)

namespace {

// Creates the rocket of a weapon. Returns null if the rocket's asset isn't loaded.
Ref<QivRoketObject> CreateRocket(const WEAPONINFO& weapon) {
    auto* const loader = Define::QivDataLoader();
    const auto asset = loader ? loader->GetAsset<Template>(weapon.Projectile) : nullptr;
    if (!asset) return nullptr;
    return Copy(asset->root.get())->Get<QivRoketObject>();
}

// Returns null outside matches.
const GameMode* CurrentMode() {
    const auto client = Define::QivClient();
    return client ? client->GetGameMode() : nullptr;
}

bool IsLocalPlayer(const GameMode& mode, int playerIndex) {
    const auto localPlayer = mode.GetGamePlayer();
    return localPlayer && localPlayer->IsPlayer(playerIndex);
}

// The character of a player in the match; null if the player isn't there any more.
Ref<Game3rdPlayer> CharacterOf(int playerIndex) {
    const GameMode* mode = CurrentMode();
    return mode ? mode->Get3rdPlayer(playerIndex) : nullptr;
}

}  // namespace

// Fires a rocket. Only the client of the player who fires decides whom the explosion damages. On all other
// clients, the rocket is just an effect.
void QivRoketObject::Launch(int weaponID, int shooterIndex, const glm::vec3& from, const glm::vec3& to) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponID);
    const GameMode* mode = CurrentMode();
    if (!weapon || !mode) return;
    const auto rocket = CreateRocket(*weapon);
    if (!rocket) return;
    const bool decidesDamage = IsLocalPlayer(*mode, shooterIndex);
    const auto destroyAfterExplosion = [](QivRoketObject& exploded) { Destroy(&exploded.Owner()); };
    rocket->Init(weaponID, {rocket.Get(), destroyAfterExplosion}, shooterIndex, decidesDamage);
    rocket->FireAt(from, to, *weapon);
}

// Starts the flight towards `target`, along an arc if the weapon has gravity.
void QivRoketObject::FireAt(const glm::vec3& from, const glm::vec3& target, const WEAPONINFO& weapon) {
    const glm::vec3 direction = Normalised(target - from);
    const float speed = weapon.fThrowVelocity;
    const bool fliesInArc = weapon.fGravity > 0;
    if (fliesInArc)
        Move(from, speed, direction);
    else
        MoveStraight(from, speed, direction);
}

// Explodes the rocket of this player that is close to the position.
void QivRoketObject::ExplodeRocketOf(int shooterIndex, const glm::vec3& position) {
    // The rocket can be at a slightly different position here than on the client where it has exploded. A
    // rocket that is farther away than this is a different rocket of the same player.
    constexpr float kMaxDistance = 20;
    for (const auto& rocket : World::current->FindAll<QivRoketObject>()) {
        const bool isOfPlayer = rocket->shooter && rocket->shooter->playerIndex == shooterIndex;
        if (isOfPlayer && glm::distance(rocket->Owner().WorldPose().position, position) < kMaxDistance)
            return rocket->CompulsionExplosion(position);
    }
}

CastFilter QivRoketObject::Obstacles(int enemyHitBoxes) {
    return {World::current->layers.Mask({"WorldModel"}) | static_cast<LayerMask>(enemyHitBoxes),
            Triggers::Hit};
}

// Prepares a new rocket for its flight. `shooterIndex` is the character index of the player who fires.
// `decidesDamage` is true for the local player's rockets, whose explosions this client reports.
void QivRoketObject::Init(int weaponID, Handler<QivRoketObject&> onExploded, int shooterIndex,
                          bool decidesDamage) {
    constexpr glm::quat kNoRotation{1, 0, 0, 0};
    ResetTrail();
    shooter = CharacterOf(shooterIndex);
    Owner().SetLocalRotation(kNoRotation);  // whatever rotation the asset has
    Owner().SetLocalScale(glm::vec3(1));    // whatever scale the asset has
    weaponItemID = weaponID;
    _destroyThis = std::move(onExploded);  // called after the explosion
    _doExplosion = decidesDamage;
}

// Empties the trail, so that it starts where the rocket is fired.
void QivRoketObject::ResetTrail() {
    constexpr float kTrailWidth = 0.06f;
    if (!_TrailRenderer) return;
    Trail& trail = *_TrailRenderer;
    trail.Clear();
    trail.SetEnabled(true);
    trail.startWidth = trail.endWidth = kTrailWidth;
    trail.pointLifetime = _TrailTime;
}

void QivRoketObject::Move(const glm::vec3& firePos, float moveSpeed, const glm::vec3& dir) {
    constexpr bool kFalls = true;
    Fire({firePos, dir, moveSpeed, kFalls}, dir);
}

void QivRoketObject::MoveStraight(const glm::vec3& firePos, float moveSpeed, const glm::vec3& dir) {
    constexpr bool kFalls = false;
    Fire({firePos, dir, moveSpeed, kFalls}, dir);
}

// Starts the flight. A rocket whose shooter has left the match explodes at once.
void QivRoketObject::Fire(const QivData::Trajectory& trajectory, const glm::vec3& dir) {
    StopCoroutines();
    Owner().SetPosition(trajectory.start);
    Owner().SetRotation(RotationFacing(dir));
    if (!shooter) return DoExplosion();
    RunCoroutine(Fly(trajectory));
    RunCoroutine(ExplodeAfterFuseTime());
}

Coroutine QivRoketObject::ExplodeAfterFuseTime() {
    co_await Seconds(QivData::Trajectory::kFuseTime);
    DoExplosion();
}

// Moves the rocket until it hits something, or until the player who fired it has left the match. In each
// frame, obstacles are searched on the path that the rocket takes in this frame and the next one.
Coroutine QivRoketObject::Fly(QivData::Trajectory trajectory) {
    constexpr float kSearchedFrames = 2;
    for (float flightTime = 0; shooter; co_await NextFrame()) {
        const float frameTime = static_cast<float>(World::current->clock.deltaTime);
        if (ExplodeOnTrajectory(trajectory, flightTime, flightTime + frameTime * kSearchedFrames)) co_return;
        flightTime += frameTime;
        Owner().SetPosition(trajectory.PositionAt(flightTime));
    }
    DoExplosion();
}

// Explodes the rocket if there is an obstacle on its path between two times of the flight, and returns
// whether there is one. The path can be an arc, so it is tested in short straight pieces.
bool QivRoketObject::ExplodeOnTrajectory(const QivData::Trajectory& trajectory, float startTime,
                                         float endTime) {
    for (float time = startTime; time < endTime;) {
        const float nextTime = std::min(time + QivData::Trajectory::kTimeStep, endTime);
        if (ExplodeOnHit(trajectory.PositionAt(time), trajectory.PositionAt(nextTime))) return true;
        time = nextTime;
    }
    return false;
}

// Explodes the rocket a little before the obstacle, because an explosion inside a wall would damage players
// behind it.
bool QivRoketObject::ExplodeOnHit(const glm::vec3& from, const glm::vec3& to) {
    constexpr float kDistanceToObstacle = 0.05f;
    const glm::vec3 path = to - from;
    const Hit hit = CastRay(from, path, glm::length(path), Obstacles(shooter->GetEnemyHitBoxLayer()));
    if (!hit) return false;
    const auto hitBox = hit.Object().Get<HitBox>();
    const bool isShooter = hitBox && hitBox->ParentCharacterIndex == shooter->playerIndex;
    if (isShooter) return false;
    CompulsionExplosion(hit.point - Normalised(path) * std::min(kDistanceToObstacle, hit.distance));
    return true;
}

void QivRoketObject::CompulsionExplosion(const glm::vec3& pos) {
    Owner().SetPosition(pos);
    DoExplosion();
}

// Ends the flight. Only the client of the player who fired the rocket shows and reports the explosion here.
// All other clients show the explosion when the server announces it.
void QivRoketObject::DoExplosion() {
    StopCoroutines();
    const glm::vec3 position = Owner().WorldPose().position;
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponItemID);
    const bool isReportedHere = _doExplosion && weapon;
    _doExplosion = false;  // an explosion is only reported once
    if (isReportedHere) DamageAndReport(*weapon, position);
    const Handler<QivRoketObject&> onExploded = std::exchange(_destroyThis, {});
    onExploded(*this);
}

// Tells the server which players or monsters the explosion has hit.
void QivRoketObject::DamageAndReport(const WEAPONINFO& weapon, const glm::vec3& position) const {
    Explosion(position);  // shows and plays the explosion
    GameMode& mode = *Define::QivClient()->GetGameMode();
    QivBreakableObject::ApplyExplosion(weapon, position);
    const int shooterIndex = shooter ? shooter->playerIndex : -1;
    const auto victims =
        mode.HasMonsters() ? mode.CheckAIBomb(shooterIndex, weapon, position) : CheckBoom(weapon, position);
    constexpr bool kIsKill = false;  // the server tells later who was killed
    if (!victims.empty()) MatchEvents::Instance().hitConfirmed(kIsKill);
    mode.SendExplosion(weaponItemID, position, {victims.begin(), victims.end()});
}

// ---- bullets ----

void QivBulletObject::OnCreated() {
    _rigidBody = Owner().Get<RigidBody>();
    if (!_rigidBody) _rigidBody = Owner().Add<RigidBody>();
    if (!Owner().Get<BoxCollider>()) Owner().Add<BoxCollider>();
}

void QivBulletObject::AddForce(const glm::vec3& force) { _rigidBody->AddForce(force * _speed); }

void QivTarget::OnCreated() { OriginPos = Owner().WorldPose().position; }
