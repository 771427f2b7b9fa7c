#include "client/world/map/breakables.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/match/game_mode.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/blast.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/map/qiv_world.h"
#include "client/world/map/world_object_mgr.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/maths.h"
#include "engine/core/random.h"
#include "engine/physics/casts.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(QivWorldObject, void, _objcetId)
FIELDS(QivBreakableObject, QivWorldObject, Heavy, isBreakable, Health, MyAudioSource, PlayList)
FIELDS(QivExplosionObject, QivBreakableObject, UseTimeer, CountTime, HPDownInOneCount, FireParticle)
FIELDS(WorldBreakableObjecList, void, BreakableObject)
REGISTER_COMPONENT(QivWorldObject)
REGISTER_COMPONENT(QivBreakableObject)
REGISTER_COMPONENT(QivExplosionObject)
REGISTER_COMPONENT(WorldBreakableObjecList)

static constexpr glm::vec3 kOverFloor{0, 0.4f, 0};  // a blast gets over what is lower

void QivWorldObject::OnCreated() { _rigid = Owner().Get<RigidBody>(); }

void QivWorldObject::AddForce(const glm::vec3& vel) {
    _vellocity = vel;
    if (_rigid) _rigid->AddForce(vel);
}

// ---- crates ----

float QivBreakableObject::GetDamage(int weaponClass) {
    switch (weaponClass) {
        case WEAPON_CLASS_PISTOL:
        case WEAPON_CLASS_RIFLE:
            return 10;
        case WEAPON_CLASS_SNIPER:
            return 50;
        case WEAPON_CLASS_STRIKE:
            return 30;
        default:
            return 5;
    }
}

bool QivBreakableObject::ApplyHit(const WEAPONINFO& info, const glm::vec3& AttackDir) {
    constexpr float kReach = 300;
    if (info.nWeaponClass == WEAPON_CLASS_THROWN) {
        if (_rigid) _rigid->AddExplosionForce(info.fAmmoDamage, AttackDir, kReach);
        return false;
    }
    if (!isBreakable) {
        AddForce(Normalised(AttackDir) * (info.fAmmoDamage - Heavy));
        return false;
    }
    Health -= GetDamage(info.nWeaponClass);
    if (Health > 0) return false;
    Breake();
    return true;
}

void QivBreakableObject::GetHit(const WEAPONINFO& info, const glm::vec3& AttackDir) {
    ApplyHit(info, AttackDir);
}
void QivBreakableObject::Breake() {
    const glm::vec3 place = Owner().Global().position;
    Define::EffectManager().Spawn(eEventName::WoodImpact, place, FromEuler({-90, 0, 0}), 1, glm::vec3(3));
    PlaySound();
    RemoveForAll();
}

static std::vector<Ref<QivBreakableObject>> OfMap() {
    const auto world = QivWorld::instance();
    return world ? world->Owner().FindAllInDescendants<QivBreakableObject>()
                 : std::vector<Ref<QivBreakableObject>>();
}

Ref<QivBreakableObject> QivBreakableObject::FindIntact(int number) {
    const auto all = OfMap();
    const bool isOne = number >= 0 && number < std::ssize(all);
    const auto thing = isOne ? all[static_cast<std::size_t>(number)] : nullptr;
    return thing && thing->Owner().IsLocallyActive() ? thing : nullptr;
}

void QivBreakableObject::HideBroken(int number) {
    if (const auto thing = FindIntact(number)) thing->Owner().SetActive(false);
}

void QivBreakableObject::ApplyExplosion(const WEAPONINFO& weapon, const glm::vec3& place) {
    const LayerMask inTheWay = World::current->layers.Mask({"Default", "WorldModel"});
    for (const auto& thing : OfMap()) {
        if (!thing || !thing->Owner().IsActive()) continue;
        const glm::vec3 way = thing->Owner().Global().position + kOverFloor - place;
        const float distance = glm::length(way);
        if (!DealsBlastDamage(weapon, distance)) continue;
        const Hit wall = CastRay(place, way, distance, inTheWay);
        if (BlocksBlast(wall) && wall.Object().FindInAncestors<QivBreakableObject>() != thing) continue;
        thing->GetHit(weapon, weapon.nWeaponClass == WEAPON_CLASS_THROWN ? place : way);
    }
}

void QivBreakableObject::RemoveForAll() {
    Owner().SetActive(false);
    const auto all = OfMap();
    const auto me = std::ranges::find(all, this, [](const auto& thing) { return thing.Get(); });
    if (me == all.end()) return;  // no map's
    if (auto* const mode = Define::QivClient()->GetGameMode())
        mode->SendBreakObject(static_cast<int>(me - all.begin()));
}

void QivBreakableObject::PlaySound() {
    if (PlayList.empty()) return;
    const auto& source =
        PlayList[static_cast<std::size_t>(Random::Instance().NextInt(0, static_cast<int>(PlayList.size())))];
    if (source) SoundMgr::PlayClip(source->clip, Owner().Global().position);  // it is gone itself
}

// ---- barrels ----

void QivExplosionObject::GetHit(const WEAPONINFO& info, const glm::vec3& AttackDir) {
    if (!ApplyHit(info, AttackDir) && UseTimeer && !std::exchange(isStartCount, true)) RunCoroutine(Burn());
}

Coroutine QivExplosionObject::Burn() {
    for (; CountTime > 0; --CountTime) {
        co_await Seconds(1);
        Health -= HPDownInOneCount;
    }
    Breake();
}

void QivExplosionObject::Breake() {
    constexpr double kBurns = 1.5;
    StopCoroutines();
    if (FireParticle) {
        FireParticle = Copy(FireParticle);
        FireParticle->SetPosition(Owner().Global().position - glm::vec3(0, 2.5f, 0));
        FireParticle->SetActive(true);
        CallLater(kBurns, {this, [this] { FireParticle->SetActive(false); }});
    } else {  // as grenades do
        Define::EffectManager().Spawn(eEventName::GrenadeExplosion, Owner().Global().position, {1, 0, 0, 0},
                                      1, glm::vec3(2));
    }
    PlaySound();
    RemoveForAll();
}

void QivExplosionObject::PlaySound() {
    if (MyAudioSource && !PlayList.empty()) return QivBreakableObject::PlaySound();
    Define::SoundMgr().PlaySound("sound_exp_drum", Owner().Global().position);
}

std::vector<std::int16_t> QivExplosionObject::CheckBoom(const WEAPONINFO& weaponinfo, const glm::vec3& vPos) {
    std::vector<std::int16_t> hurt;
    const auto* mode = Define::QivClient()->GetGameMode();
    if (!mode) return hurt;
    for (const auto& [index, player] : mode->Get3rdPlayerDictionary()) {
        if (player->IsDead || !player->isParticipate) continue;
        const glm::vec3 way = player->GetPos() - vPos;
        const float distance = glm::length(way);
        if (distance > weaponinfo.fRange) continue;
        const Hit wall =
            CastRay(vPos, way + kOverFloor, distance, World::current->layers.Mask({"Default", "WorldModel"}));
        if (!BlocksBlast(wall) && DealsBlastDamage(weaponinfo, distance))
            hurt.push_back(static_cast<std::int16_t>(index));
    }
    return hurt;
}

void QivExplosionObject::Explosion(const glm::vec3& explosionPos) {
    Define::SoundMgr().PlaySound("sound_exp_drum", explosionPos);
    Define::EffectManager().Spawn(eEventName::GrenadeExplosion, explosionPos, {1, 0, 0, 0}, 1, glm::vec3(2));
}

void WorldBreakableObjecList::OnCreated() {
    for (std::size_t i = 0; i < BreakableObject.size(); ++i)
        if (BreakableObject[i]) BreakableObject[i]->Owner().name += std::to_string(i);
}
