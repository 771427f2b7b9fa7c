// Hit detection of shots and knife attacks, and the marks that they leave on walls.
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/tables/weapon_table.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_info.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/map/breakables.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/maths.h"
#include "engine/core/random.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;

namespace {

constexpr float kMarkOffset = 0.01f;  // distance of a decal from its wall, so that the wall doesn't cover it

// Radius of the upright cylinder around the local player's eyes in which a bullet counts as a hit.
constexpr float kBodyRadius = 0.9f;

// Each team's hit boxes have a layer of their own, so that shots can ignore those of teammates.
bool IsInHitBoxLayer(const SceneObject& object) {
    const Layers& layers = World::current->layers;
    return object.layer == layers.IndexOf("HitBox_BL") || object.layer == layers.IndexOf("HitBox_GR");
}

// Stores which player an attack has hit, and which part of the body.
void StoreHitPlayer(AttackRayResult& result, const HitBox& hitBox) {
    result.hitCharIndex = static_cast<std::int16_t>(hitBox.ParentCharacterIndex);
    result.hitNodeType = hitBox.type;
    result.Relative = hitBox.RelativeRagdoll;  // the limb of the ragdoll that was hit
}

}  // namespace

// Finds the first wall, hit box or breakable object on a ray. `hitBoxLayers` says which teams' hit boxes count,
// because each team's are in a layer of their own.
AttackRayResult GameMode::CheckAttackRay(const glm::vec3& start, const glm::vec3& direction, float distance,
                                         int hitBoxLayers) {
    AttackRayResult result;
    const LayerMask wallsAndBreakables = World::current->layers.Mask({"WorldModel", "Explosion"});
    const LayerMask hittableLayers = static_cast<LayerMask>(hitBoxLayers) | wallsAndBreakables;
    const Hit hit = CastRay(start, direction, distance, hittableLayers);
    if (!hit) return result;
    SceneObject& object = hit.Object();
    result.IsHit = true;
    result.point = hit.point;
    result.normal = hit.normal;
    result.object = &object;
    result.hitLayer = object.layer;
    result.hitTag = object.tag;
    const auto hitBox = IsInHitBoxLayer(object) ? object.Get<HitBox>() : nullptr;
    if (hitBox) StoreHitPlayer(result, *hitBox);
    return result;
}

namespace {

// Effects, decals and sounds of a hit on one kind of wall.
struct Surface {
    const char* tag;  // tag of the wall's object
    eEventName impactEffect;
    eEventName firstBulletMark;  // the first of kBulletMarkCount similar decals
    const char* bulletSound;
    const char* knifeSound;
};
constexpr int kBulletMarkCount = 3;
constexpr Surface kSurfaces[] = {
    {"Metal", eEventName::MetalImpact, eEventName::BulletMark1, "sound_impact_bullet_metal_a",
     "sound_knife_metal_01"},
    {"Wood", eEventName::WoodImpact, eEventName::WoodMark1, "sound_impact_bullet_wood_a",
     "sound_knife_wood_01"},
    {"Stone", eEventName::ConcreteImpact, eEventName::BulletMark1, "sound_impact_bullet_stone_a",
     "sound_knife_sand_01"},
};

// A wall without a known tag counts as metal.
const Surface& FindSurface(const std::string& tag) {
    for (const Surface& surface : kSurfaces)
        if (tag == surface.tag) return surface;
    return kSurfaces[0];
}

bool IsWall(const AttackRayResult& ray) {
    return ray.IsHit && ray.hitLayer == World::current->layers.IndexOf("WorldModel");
}

}  // namespace

// Shows the mark of a knife where it has hit a wall, and plays the sound of the wall's material. `angle`
// turns the mark, so that it fits the movement of the knife.
void GameMode::LeaveKnifeMark(const AttackRayResult& ray, float angle) {
    if (!IsWall(ray)) return;
    constexpr float kMarkLifetime = 8;  // seconds
    constexpr float kMarkSize = 3;
    const glm::quat rotation = AxisAngle(ray.normal, angle) * RotationFacing(ray.normal);
    Define::EffectManager().Spawn(eEventName::MeleeMark1, ray.point + ray.normal * kMarkOffset, rotation,
                                  kMarkLifetime, glm::vec3(kMarkSize));
    Define::SoundMgr().PlaySound(FindSurface(ray.hitTag).knifeSound, ray.point);
}

namespace {

// The point at which a bullet comes nearest to the local player's camera, seen from above.
struct NearestPoint {
    float distanceAlongPath = 0;  // from the bullet's start; negative if the bullet flies away
    float horizontalDistanceToCamera = 0;
    glm::vec3 point{0};
};

// Finds the point at which a bullet comes nearest to the camera, seen from above, because the local player's
// body counts as an upright cylinder. Returns null if the bullet flies vertically.
std::optional<NearestPoint> FindNearestPointToCamera(const glm::vec3& start, const glm::vec3& direction,
                                                     const glm::vec3& cameraPosition) {
    const glm::vec2 horizontalDirection(direction.x, direction.z);
    const glm::vec2 toCamera(cameraPosition.x - start.x, cameraPosition.z - start.z);
    const float horizontalLength = glm::length(horizontalDirection);
    const bool isVertical = horizontalLength < 1e-3f;
    if (isVertical) return std::nullopt;
    // `horizontalDirection` isn't a unit vector, because bullets also fly up and down.
    const float distanceAlongPath =
        glm::dot(toCamera, horizontalDirection) / (horizontalLength * horizontalLength);
    return NearestPoint{
        .distanceAlongPath = distanceAlongPath,
        .horizontalDistanceToCamera = glm::distance(toCamera, horizontalDirection * distanceAlongPath),
        .point = start + direction * distanceAlongPath};
}

// Whether a bullet passes through the local player's body, which is an upright cylinder around the eyes. A
// bullet that starts inside the cylinder, or flies away from it, doesn't count.
bool PassesThroughLocalPlayer(const NearestPoint& nearestToEyes, const glm::vec3& eyes) {
    constexpr float kHeightAboveEyes = 0.4f, kHeightBelowEyes = 4;
    const bool isBodyAhead = nearestToEyes.distanceAlongPath > kBodyRadius;
    const bool isWithinRadius = nearestToEyes.horizontalDistanceToCamera < kBodyRadius;
    const float height = nearestToEyes.point.y;
    const bool isAtBodyHeight = height < eyes.y + kHeightAboveEyes && height > eyes.y - kHeightBelowEyes;
    return isBodyAhead && isWithinRadius && isAtBodyHeight;
}

// Makes the hit that stops a bullet at the local player's body. It has no object, because nothing is damaged
// or marked there.
AttackRayResult MakeHitOnBody(const glm::vec3& point, const glm::vec3& direction) {
    AttackRayResult hit;
    hit.IsHit = true;
    hit.point = point;
    hit.normal = -direction;
    return hit;
}

// Returns the hit of a bullet on the local player's body, or null if the bullet misses the body. The body has
// no hit boxes in first person, so the bullet's ray goes through it: `rayHit` can be a wall behind the player.
std::optional<AttackRayResult> FindHitOnLocalPlayer(const AttackRayResult& rayHit, const glm::vec3& start,
                                                    const glm::vec3& direction) {
    const glm::vec3 eyes = GameCameraManager::ViewPosition();
    const auto nearest = FindNearestPointToCamera(start, direction, eyes);
    if (!nearest || !PassesThroughLocalPlayer(*nearest, eyes)) return std::nullopt;
    // The direction comes from the shooter's message, so its length may not be exactly 1.
    const float distanceToBody = nearest->distanceAlongPath * glm::length(direction);
    const bool endsBeforeBody = rayHit.IsHit && distanceToBody >= glm::distance(start, rayHit.point);
    if (endsBeforeBody) return std::nullopt;
    return MakeHitOnBody(nearest->point - direction * kBodyRadius, direction);
}

// Shows the impact of a bullet and a bullet hole where a wall was hit, and plays the sound of the wall's
// material.
void ShowBulletImpact(const AttackRayResult& ray) {
    constexpr float kLifetime = 3;  // seconds
    constexpr float kMinMarkSize = 2.5f, kMaxMarkSize = 2.8f;
    const Surface& surface = FindSurface(ray.hitTag);
    auto& effects = Define::EffectManager();
    effects.Spawn(surface.impactEffect, ray.point, RotationFacing(ray.normal), kLifetime);
    const auto bulletMark = static_cast<eEventName>(static_cast<int>(surface.firstBulletMark) +
                                                    Random::Instance().NextInt(0, kBulletMarkCount));
    effects.Spawn(bulletMark, ray.point + ray.normal * kMarkOffset, RotationBetween({0, 1, 0}, ray.normal),
                  kLifetime, glm::vec3(Random::Instance().NextFloat(kMinMarkSize, kMaxMarkSize)));
    Define::SoundMgr().PlaySound(surface.bulletSound, ray.point);
}

// Whether another player's bullet can hit the local player. `hitBoxLayers` has the layers that the bullet hits:
// those with the hit boxes of the shooter's enemies.
bool CanHitLocalPlayer(const Ref<Game3rdPlayer>& localPlayer, int hitBoxLayers) {
    if (!localPlayer || localPlayer->IsDead) return false;
    const char* ownHitBoxLayer = localPlayer->team == 0 ? "HitBox_GR" : "HitBox_BL";
    return (static_cast<LayerMask>(hitBoxLayers) & World::current->layers.Mask({ownHitBoxLayer})) != 0;
}

// Damages the breakable object that an attack has hit, if it has hit one.
void DamageBreakable(const AttackRayResult& hit, const WEAPONINFO& weapon, const glm::vec3& direction) {
    const auto breakable = hit.object ? hit.object->FindInAncestors<QivBreakableObject>() : nullptr;
    if (breakable) breakable->GetHit(weapon, direction);
}

}  // namespace

// Fires one bullet of any player: finds what it hits, damages breakable objects and marks walls. Players are
// not hurt here, because the server decides that.
AttackRayResult GameMode::ProcFire(const WEAPONINFO& weapon, const glm::vec3& start,
                                   const glm::vec3& direction, int hitBoxLayers, bool isLocalPlayersShot) {
    const AttackRayResult hit = CheckAttackRay(start, direction, weapon.fRange, hitBoxLayers);
    DamageBreakable(hit, weapon, direction);
    const Player localPlayer = _gamePlayer ? _gamePlayer->GetMy3rdPlayer() : nullptr;
    if (!isLocalPlayersShot && CanHitLocalPlayer(localPlayer, hitBoxLayers))
        if (const auto hitOnBody = FindHitOnLocalPlayer(hit, start, direction)) return *hitOnBody;
    if (IsWall(hit)) ShowBulletImpact(hit);
    return hit;
}

// Attacks with a knife of any player: damages a breakable object in reach, or leaves a mark on a wall. Heavy
// attacks, called "Bigshot" in the weapon table, have a range and an angle of their own.
void GameMode::ProcKnifeAttack(const WEAPONINFO& weaponInfo, int attackType, const glm::vec3& start,
                               const glm::vec3& direction, int hitBoxLayers, int /*comboCount*/) {
    const bool isHeavy = attackType == QivData::WeaponInfo::kHeavyMeleeAttack;
    const float range = (isHeavy ? weaponInfo.fKnifeBigshotRange : weaponInfo.fKnifeNormalRange)[0];
    const float angle = (isHeavy ? weaponInfo.fKnifeBigshotAngle : weaponInfo.fKnifeNormalAngle)[0];
    const AttackRayResult hit = CheckAttackRay(start, direction, range, hitBoxLayers);
    DamageBreakable(hit, weaponInfo, direction);
    LeaveKnifeMark(hit, angle);
}
