#include "client/ai/zombieraid/zombie_missiles.h"

#include "client/ai/zombieraid/bezier.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/tables/game_data.h"
#include "client/match/game_interwork.h"
#include "client/match/game_mode.h"
#include "client/player/hit_box.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/world/effects/effect_manager.h"
#include "engine/core/maths.h"
#include "engine/physics/casts.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(ABRZombieProjectile, TriggerVolume)
FIELDS(EliteMissileScript, void)
REGISTER_COMPONENT(ABRZombieProjectile)
REGISTER_COMPONENT(EliteMissileScript)

namespace {

// The layers of walls and players.
LayerMask Obstacles() { return World::current->layers.Mask({"WorldModel", "HitBox_GR"}); }

bool IsInMask(LayerMask mask, int layer) { return (mask >> layer & 1) != 0; }

}  // namespace

void ShowZombieExplosion(const glm::vec3& position) {
    constexpr glm::quat kUnrotated{1, 0, 0, 0};
    constexpr float kDuration = 1;  // seconds
    Define::EffectManager().Spawn(eEventName::C4Explosion, position, kUnrotated, kDuration);
}

// ---- projectiles ----

// Throws the projectile. `onHit` is called when it has hit something.
void ABRZombieProjectile::Init(const glm::vec3& StartPos, const glm::vec3& Dir, float Speed, Handler<> onHit,
                               int zombieTableRow, int zombieUID) {
    const auto* const zombieTable = QivData::GameData::getZombieInfoTable();
    Shooter = zombieTable ? zombieTable->GetItem(zombieTableRow) : nullptr;  // the kind of zombie
    UID = zombieUID;
    EndEvent = std::move(onHit);
    Launch(StartPos, Dir, Speed);
}

// Lets the projectile fly from `start`, unless its object is inactive. Inactive objects run no coroutines.
void ABRZombieProjectile::Launch(const glm::vec3& start, const glm::vec3& direction, float speed) {
    _StartPos = start;
    _Dir = direction;
    _Speed = speed;
    before = glm::vec3(0);  // the previous position
    _hasHit = false;
    PlaceAtStart();
    if (Owner().IsActive()) _Move = RunCoroutine(Fly());
}

// Puts the projectile at its start position, and lets it detect what it touches.
void ABRZombieProjectile::PlaceAtStart() {
    const Layers& layers = World::current->layers;
    SceneObject& object = Owner();
    object.SetRotation(RotationFacing(_Dir));
    object.SetPosition(_StartPos);
    object.layer = layers.IndexOf("CheckCharacter");
    if (const auto model = object.Child(std::size_t{0})) model->layer = layers.IndexOf("Default");
    if (const auto collider = _collider ? _collider : object.Get<Collider>()) collider->isTrigger = true;
}

Coroutine ABRZombieProjectile::Fly() {
    const glm::vec3 direction = Normalised(_Dir);
    for (;; co_await NextFrame()) MoveOneStep(direction);
}

// Moves the projectile as far as it flies in one frame. The step is checked for obstacles, because a fast
// projectile could skip thin ones.
void ABRZombieProjectile::MoveOneStep(const glm::vec3& direction) {
    constexpr glm::vec3 kHalfSize{0.5f, 0.5f, 0.5f};
    const glm::vec3 start = Owner().WorldPose().position;
    before = start;  // the position before this step
    const float distance = _Speed * static_cast<float>(World::current->clock.deltaTime);
    Owner().SetPosition(start + direction * distance);
    const glm::quat rotation = Owner().WorldPose().rotation;
    if (const Hit hit = CastBox(start, kHalfSize, rotation, direction, distance, Obstacles()))
        OnHit(hit.Object());
}

void ABRZombieProjectile::OnTriggerEnter(Collider& other) {
    TriggerVolume::OnTriggerEnter(other);
    if (IsInMask(Obstacles(), other.Owner().layer)) OnHit(other.Owner());
}

namespace {

// Returns the player to whom a hit box belongs, or null if the object is something else.
Ref<Game3rdPlayer> FindHitPlayer(const SceneObject& hitObject) {
    const bool isWall = hitObject.layer == World::current->layers.IndexOf("WorldModel");
    const auto hitBox = isWall ? nullptr : hitObject.Get<HitBox>();
    const auto client = Define::QivClient();
    const auto* const mode = client ? client->GetGameMode() : nullptr;
    return hitBox && mode ? mode->Get3rdPlayer(hitBox->ParentCharacterIndex) : nullptr;
}

// Returns whether projectiles can hurt a player. Players are protected for some seconds after a respawn.
bool IsVulnerable(const Game3rdPlayer& player) {
    const bool isProtected = player.IsSuperMode();
    return !player.IsDead && player.replicationData._hp >= 0 && !isProtected;
}

}  // namespace

// Ends the flight at the first object that the projectile hits. If that is a player, the client for which
// ReportsHits() is true tells the server. That is the room master's client.
void ABRZombieProjectile::OnHit(SceneObject& hitObject) {
    if (_hasHit) return;
    _hasHit = true;
    _Move.Stop();
    const auto player = FindHitPlayer(hitObject);
    if (player && IsVulnerable(*player) && ReportsHits()) {
        const int throwerUid = UID, damage = Shooter->Damage;
        Game_Interwork::update_UPDATE_RAID_DAMAGE(throwerUid, damage, player->playerIndex);
    }
    EndEvent();  // tells the thrower that the projectile has hit something
}

// ---- missiles ----

// Starts a flight of `flightTime` seconds. The missile rises to about `height` metres, and comes down at its
// destination.
void EliteMissileScript::Launch(const glm::vec3& start, const glm::vec3& destination, float height,
                                float flightTime) {
    const glm::vec3 up = height * glm::vec3(0, 1, 0);
    const glm::vec3 aboveStart = start + up, aboveDestination = destination + up;
    SetCurvInfo(start, aboveDestination, aboveStart, destination, flightTime);
}

// Starts the flight from `start` to `destination`, which takes `flightTime` seconds. The missile follows a
// Bezier curve that is first attracted by `aboveStart`, then by `aboveDestination`.
void EliteMissileScript::SetCurvInfo(const glm::vec3& start, const glm::vec3& aboveDestination,
                                     const glm::vec3& aboveStart, const glm::vec3& destination,
                                     float flightTime) {
    const std::vector<glm::vec3> fromEndToStart{destination, aboveDestination, aboveStart, start};
    Owner().SetLocalScale(glm::vec3(2));
    RunCoroutine(Fly(fromEndToStart, flightTime));
}

namespace {

// Puts a missile on its Bezier curve, and turns it: at first towards the point above its destination, later
// down to the destination. `fractionLeft` is the fraction of the flight that is left.
void PlaceMissileOnCurve(SceneObject& missile, const std::vector<glm::vec3>& fromEndToStart,
                         float fractionLeft) {
    const glm::vec3 destination = fromEndToStart[0], aboveDestination = fromEndToStart[1];
    const glm::vec3 position = Bezier::GetPosition(fromEndToStart, fractionLeft);
    const glm::vec3 pointAhead = Lerp(destination, aboveDestination, fractionLeft);
    missile.SetPosition(position);
    missile.SetRotation(RotationFacing(pointAhead - position));
}

}  // namespace

// Moves the missile along a curve to its destination, where it explodes. The curve's points are in reverse
// order, so that the fraction of the flight that is left is also the missile's position on the curve.
Coroutine EliteMissileScript::Fly(std::vector<glm::vec3> fromEndToStart, float flightTime) {
    const double arrivalTime = World::current->clock.realTime + flightTime;
    while (World::current->clock.realTime < arrivalTime) {
        const double timeLeft = arrivalTime - World::current->clock.realTime;
        PlaceMissileOnCurve(Owner(), fromEndToStart, Clamp01(static_cast<float>(timeLeft / flightTime)));
        co_await NextFrame();
    }
    PlaceMissileOnCurve(Owner(), fromEndToStart, /*fractionLeft=*/0);
    co_await NextFrame();
    ShowZombieExplosion(Owner().WorldPose().position);
    End();
}

// Tells the zombie that the missile has exploded.
void EliteMissileScript::End() {
    StopCoroutines();
    DestroyCallback();
}
