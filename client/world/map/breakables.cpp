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

namespace {

// Whether a target is behind cover is tested at this height above its position. Lower obstacles on the floor
// give no cover.
constexpr glm::vec3 kTargetOffset{0, 0.4f, 0};

LayerMask ExplosionObstacles() { return World::current->layers.Mask({"Default", "WorldModel"}); }

// Returns the breakable objects of the map. The clients name an object in their messages by its index in this
// list.
std::vector<Ref<QivBreakableObject>> BreakablesOfMap() {
    const auto map = QivWorld::instance();
    return map ? map->Owner().FindAllInDescendants<QivBreakableObject>()
               : std::vector<Ref<QivBreakableObject>>();
}

// Whether something solid between an explosion and a breakable object protects the object.
bool IsBehindCover(const Ref<QivBreakableObject>& object, const glm::vec3& explosion) {
    const glm::vec3 path = object->Owner().WorldPose().position + kTargetOffset - explosion;
    const Hit hit = CastRay(explosion, path, glm::length(path), ExplosionObstacles());
    return BlocksBlast(hit) && hit.Object().FindInAncestors<QivBreakableObject>() != object;
}

void ShowExplosion(const glm::vec3& position) {
    constexpr float kSeconds = 1, kScale = 2;
    constexpr glm::quat kNoRotation{1, 0, 0, 0};
    Define::EffectManager().Spawn(eEventName::GrenadeExplosion, position, kNoRotation, kSeconds,
                                  glm::vec3(kScale));
}

}  // namespace

void QivWorldObject::OnCreated() { _rigid = Owner().Get<RigidBody>(); }

void QivWorldObject::AddForce(const glm::vec3& vel) {
    _vellocity = vel;
    if (_rigid) _rigid->AddForce(vel);
}

// ---- crates ----

// The health that a breakable object loses with each hit by this class of weapon. The damage that the weapon
// does to players doesn't matter.
float QivBreakableObject::GetDamage(int weaponClass) {
    switch (weaponClass) {
        case WEAPON_CLASS_PISTOL:
        case WEAPON_CLASS_RIFLE:
            return 10;
        case WEAPON_CLASS_SNIPER:
            return 50;
        case WEAPON_CLASS_STRIKE:  // melee weapons
            return 30;
        default:  // such as shotguns and machine guns, whose many hits add up
            return 5;
    }
}

// Hits the object with a weapon, and returns whether it broke. Grenades only push the object, even if it is
// breakable.
bool QivBreakableObject::ApplyHit(const WEAPONINFO& weapon, const glm::vec3& directionOrExplosion) {
    const bool isGrenade = weapon.nWeaponClass == WEAPON_CLASS_THROWN;
    const float force = weapon.fAmmoDamage;  // stronger weapons push harder
    if (isGrenade)
        PushAwayFrom(directionOrExplosion, force);
    else if (isBreakable)
        return TakeDamage(GetDamage(weapon.nWeaponClass));
    else
        Push(directionOrExplosion, force);
    return false;
}

void QivBreakableObject::PushAwayFrom(const glm::vec3& explosion, float force) {
    constexpr float kExplosionRadius = 300;
    if (_rigid) _rigid->AddExplosionForce(force, explosion, kExplosionRadius);
}

void QivBreakableObject::Push(const glm::vec3& direction, float force) {
    const float resistance = Heavy;
    AddForce(Normalised(direction) * (force - resistance));
}

// Returns whether the object broke.
bool QivBreakableObject::TakeDamage(float damage) {
    Health -= damage;
    if (Health > 0) return false;
    Breake();
    return true;
}

void QivBreakableObject::GetHit(const WEAPONINFO& info, const glm::vec3& AttackDir) {
    ApplyHit(info, AttackDir);
}

// Breaks the object into splinters, on all clients.
void QivBreakableObject::Breake() {
    const glm::vec3 position = Owner().WorldPose().position;
    Define::EffectManager().Spawn(eEventName::WoodImpact, position, FromEuler({-90, 0, 0}), 1, glm::vec3(3));
    PlaySound();
    RemoveForEveryone();
}

// Finds an object of the map by its number in messages. Returns null if the object is broken.
Ref<QivBreakableObject> QivBreakableObject::FindIntact(int number) {
    const auto breakables = BreakablesOfMap();
    if (number < 0 || number >= std::ssize(breakables)) return nullptr;
    const auto& object = breakables[static_cast<std::size_t>(number)];
    const bool isIntact = object && object->Owner().IsLocallyActive();
    return isIntact ? object : nullptr;
}

void QivBreakableObject::HideBroken(int number) {
    if (const auto object = FindIntact(number)) object->Owner().SetActive(false);
}

// Hits the breakable objects near an explosion, unless something solid protects them.
void QivBreakableObject::ApplyExplosion(const WEAPONINFO& weapon, const glm::vec3& explosion) {
    const bool isGrenade = weapon.nWeaponClass == WEAPON_CLASS_THROWN;
    for (const auto& object : BreakablesOfMap()) {
        if (!object || !object->Owner().IsActive()) continue;
        const glm::vec3 direction = object->Owner().WorldPose().position + kTargetOffset - explosion;
        const bool isInRange = DealsBlastDamage(weapon, glm::length(direction));
        if (!isInRange || IsBehindCover(object, explosion)) continue;
        // Grenades push an object away from their position, all other weapons in the direction of the attack.
        object->GetHit(weapon, isGrenade ? explosion : direction);
    }
}

// Hides the object on this client, and sends its number to the other clients, which then break the same
// object.
void QivBreakableObject::RemoveForEveryone() {
    Owner().SetActive(false);
    const auto breakables = BreakablesOfMap();
    const auto self = std::ranges::find(breakables, this, [](const auto& object) { return object.Get(); });
    if (self == breakables.end()) return;  // not part of the map, so other clients don't have this object
    if (auto* const mode = Define::QivClient()->GetGameMode())
        mode->SendBreakObject(static_cast<int>(self - breakables.begin()));
}

// Plays a random sound of the play list at the object's position. The object's own audio source can't play
// the sound, because the source disappears with the object.
void QivBreakableObject::PlaySound() {
    if (PlayList.empty()) return;
    const int index = Random::Instance().NextInt(0, static_cast<int>(PlayList.size()));
    const auto& source = PlayList[static_cast<std::size_t>(index)];
    if (source) SoundMgr::PlayClip(source->clip, Owner().WorldPose().position);
}

// ---- barrels ----

// Hits the barrel. The hit blows the barrel up or, if the barrel has a fuse, lights the fuse.
void QivExplosionObject::GetHit(const WEAPONINFO& info, const glm::vec3& AttackDir) {
    const bool hasExploded = ApplyHit(info, AttackDir);
    const bool hasFuse = UseTimeer;
    bool& isFuseBurning = isStartCount;
    if (hasExploded || !hasFuse || isFuseBurning) return;
    isFuseBurning = true;
    RunCoroutine(BurnFuse());
}

// Counts down to the explosion. The barrel loses health every second, so fewer hits are enough to
// blow it up before the countdown ends.
Coroutine QivExplosionObject::BurnFuse() {
    float& remainingSeconds = CountTime;
    const float& healthLossPerSecond = HPDownInOneCount;
    for (; remainingSeconds > 0; --remainingSeconds) {
        co_await Seconds(1);
        Health -= healthLossPerSecond;
    }
    Breake();
}

// Blows the barrel up here and on the other clients. If the barrel has a `FireParticle`, flames are shown for
// a moment instead of an explosion.
void QivExplosionObject::Breake() {
    StopCoroutines();  // the fuse doesn't burn any more
    if (FireParticle)
        ShowFire();
    else
        ShowExplosion(Owner().WorldPose().position);
    PlaySound();
    RemoveForEveryone();
}

// Shows a copy of the barrel's fire for a moment. The copy is hidden by a timer, which still runs although
// the barrel itself disappears.
void QivExplosionObject::ShowFire() {
    constexpr double kFireSeconds = 1.5;
    constexpr glm::vec3 kFireOffset{0, -2.5f, 0};
    FireParticle = Copy(FireParticle);
    FireParticle->SetPosition(Owner().WorldPose().position + kFireOffset);
    FireParticle->SetActive(true);
    CallLater(kFireSeconds, {this, [this] { FireParticle->SetActive(false); }});
}

void QivExplosionObject::PlaySound() {
    if (MyAudioSource && !PlayList.empty()) return QivBreakableObject::PlaySound();
    Define::SoundMgr().PlaySound("sound_exp_drum", Owner().WorldPose().position);
}

namespace {

// Whether an explosion damages a character at this position. A wall in between protects the character. At the
// edge of the weapon's range, the damage is less than one point and doesn't count.
bool IsHitByBlast(const WEAPONINFO& weapon, const glm::vec3& explosion, const glm::vec3& character) {
    const glm::vec3 direction = character - explosion;
    const float distance = glm::length(direction);
    if (distance > weapon.fRange) return false;
    const Hit hit = CastRay(explosion, direction + kTargetOffset, distance, ExplosionObstacles());
    return !BlocksBlast(hit) && DealsBlastDamage(weapon, distance);
}

// Returns the character indices of the living players whom an explosion damages.
std::vector<std::int16_t> FindBlastVictims(const WEAPONINFO& weapon, const glm::vec3& explosion) {
    std::vector<std::int16_t> victims;
    const auto* mode = Define::QivClient()->GetGameMode();
    if (!mode) return victims;
    for (const auto& [characterIndex, player] : mode->Get3rdPlayerDictionary()) {
        const bool hasSpawned = player->isParticipate;
        const bool isAlive = !player->IsDead && hasSpawned;
        if (isAlive && IsHitByBlast(weapon, explosion, player->GetPos()))
            victims.push_back(static_cast<std::int16_t>(characterIndex));
    }
    return victims;
}

}  // namespace

std::vector<std::int16_t> QivExplosionObject::CheckBoom(const WEAPONINFO& weaponinfo, const glm::vec3& vPos) {
    return FindBlastVictims(weaponinfo, vPos);
}

// Shows and plays an explosion that damages nobody.
void QivExplosionObject::Explosion(const glm::vec3& explosionPos) {
    Define::SoundMgr().PlaySound("sound_exp_drum", explosionPos);
    ShowExplosion(explosionPos);
}

void WorldBreakableObjecList::OnCreated() {
    for (std::size_t i = 0; i < BreakableObject.size(); ++i)
        if (BreakableObject[i]) BreakableObject[i]->Owner().name += std::to_string(i);
}
