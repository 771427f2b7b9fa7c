// What shots and blows hit, and what they leave on walls.
#include "client/core/define.h"
#include "client/core/qiv_client.h"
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

AttackRayResult GameMode::CheckAttackRay(const glm::vec3& vStart, const glm::vec3& vDir, float fDist,
                                         int enemyHitBoxLayer) {
    AttackRayResult result;
    const Layers& layers = World::current->layers;
    const Hit hit =
        CastRay(vStart, vDir, fDist,
                static_cast<LayerMask>(enemyHitBoxLayer) | layers.Mask({"WorldModel", "Explosion"}));
    if (!hit) return result;
    const SceneObject& object = hit.Object();
    result.IsHit = true;
    result.point = hit.point;
    result.normal = hit.normal;
    result.object = &hit.Object();
    result.hitLayer = object.layer;
    result.hitTag = object.tag;
    if (object.layer != layers.Number("HitBox_BL") && object.layer != layers.Number("HitBox_GR"))
        return result;
    if (const auto box = object.Get<HitBox>()) {
        result.hitCharIndex = static_cast<std::int16_t>(box->ParentCharacterIndex);
        result.hitNodeType = box->type;
        result.Relative = box->RelativeRagdoll;
    }
    return result;
}

namespace {

// What a bullet or a blade leaves on a wall; the first row is for all that has no tag of its own.
struct Surface {
    const char* tag;
    eEventName impact, mark;  // of three marks the first
    const char *bullet, *knife;
};
constexpr Surface kSurfaces[] = {
    {"Metal", eEventName::MetalImpact, eEventName::BulletMark1, "sound_impact_bullet_metal_a",
     "sound_knife_metal_01"},
    {"Wood", eEventName::WoodImpact, eEventName::WoodMark1, "sound_impact_bullet_wood_a",
     "sound_knife_wood_01"},
    {"Stone", eEventName::ConcreteImpact, eEventName::BulletMark1, "sound_impact_bullet_stone_a",
     "sound_knife_sand_01"},
};

const Surface& SurfaceOf(const std::string& tag) {
    for (const Surface& surface : kSurfaces)
        if (tag == surface.tag) return surface;
    return kSurfaces[0];
}

bool IsWall(const AttackRayResult& ray) {
    return ray.IsHit && ray.hitLayer == World::current->layers.Number("WorldModel");
}

}  // namespace

void GameMode::LeaveKnifeMark(const AttackRayResult& ray, float angle) {
    if (!IsWall(ray)) return;
    const glm::quat rotation = AxisAngle(ray.normal, angle) * RotationFacing(ray.normal);
    Define::EffectManager().Spawn(eEventName::MeleeMark1, ray.point + ray.normal * 0.01f, rotation, 8,
                                  glm::vec3(3));
    Define::SoundMgr().PlaySound(SurfaceOf(ray.hitTag).knife, ray.point);
}

// The figure behind one's own eyes has no hit boxes: a bullet that struck it would strike the wall behind it,
// too, and louder.
static bool EndsInMe(AttackRayResult& ray, const glm::vec3& from, const glm::vec3& way) {
    constexpr float kBody = 0.9f, kHead = 0.4f, kFeet = 4;
    const glm::vec3 eye = GameCameraManager::ViewPosition();
    const glm::vec2 ahead(way.x, way.z), me(eye.x - from.x, eye.z - from.z);
    const float flat = glm::length(ahead);
    if (flat < 1e-3f) return false;
    const float along = glm::dot(me, ahead) / (flat * flat);
    const glm::vec3 nearest = from + way * along;
    const bool isStruck = along > kBody && glm::distance(me, ahead * along) < kBody &&
                          nearest.y < eye.y + kHead && nearest.y > eye.y - kFeet &&
                          (!ray.IsHit || along * glm::length(way) < glm::distance(from, ray.point));
    if (!isStruck) return false;
    ray = {};
    ray.IsHit = true;
    ray.point = nearest - way * kBody;
    ray.normal = -way;
    return true;
}

AttackRayResult GameMode::ProcFire(const WEAPONINFO& weaponInfo, const glm::vec3& vStart,
                                   const glm::vec3& vDir, int enemyHitBoxLayer, bool isMyShoot) {
    AttackRayResult ray = CheckAttackRay(vStart, vDir, weaponInfo.fRange, enemyHitBoxLayer);
    if (const auto thing = ray.object ? ray.object->FindInAncestors<QivBreakableObject>() : nullptr)
        thing->GetHit(weaponInfo, vDir);
    const Player me = _gamePlayer ? _gamePlayer->GetMy3rdPlayer() : nullptr;
    const auto aims = static_cast<LayerMask>(enemyHitBoxLayer);
    const bool isAtMe =
        !isMyShoot && me && !me->IsDead &&
        (aims & World::current->layers.Mask({me->team == 0 ? "HitBox_GR" : "HitBox_BL"})) != 0;
    if ((isAtMe && EndsInMe(ray, vStart, vDir)) || !IsWall(ray)) return ray;
    constexpr float kSeconds = 3;
    const Surface& surface = SurfaceOf(ray.hitTag);
    auto& effects = Define::EffectManager();
    effects.Spawn(surface.impact, ray.point, RotationFacing(ray.normal), kSeconds);
    const auto mark =
        static_cast<eEventName>(static_cast<int>(surface.mark) + Random::Instance().NextInt(0, 3));
    effects.Spawn(mark, ray.point + ray.normal * 0.01f, RotationBetween({0, 1, 0}, ray.normal), kSeconds,
                  glm::vec3(Random::Instance().NextFloat(2.5f, 2.8f)));
    Define::SoundMgr().PlaySound(surface.bullet, ray.point);
    return ray;
}

void GameMode::ProcKnifeAttack(const WEAPONINFO& weaponInfo, int attackType, const glm::vec3& vStart,
                               const glm::vec3& vDir, int enemyHitBoxLayer, int /*comboCount*/) {
    const bool isBig = attackType == 2;
    const float range = (isBig ? weaponInfo.fKnifeBigshotRange : weaponInfo.fKnifeNormalRange)[0];
    const float angle = (isBig ? weaponInfo.fKnifeBigshotAngle : weaponInfo.fKnifeNormalAngle)[0];
    const AttackRayResult ray = CheckAttackRay(vStart, vDir, range, enemyHitBoxLayer);
    if (const auto thing = ray.object ? ray.object->FindInAncestors<QivBreakableObject>() : nullptr)
        thing->GetHit(weaponInfo, vDir);
    LeaveKnifeMark(ray, angle);
}
