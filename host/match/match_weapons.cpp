// Weapons of players, attacks, damage and kills, and weapons that lie on the ground.
#include <glm/geometric.hpp>

#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/game_define.h"
#include "client/net/protocol/round_protocol.h"
#include "host/match/match.h"
#include "host/methods.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using QivServerCommon::Protocol::Define::GameDefine;
namespace DamageRules = QivData::DamageRules;

namespace host {

namespace {

constexpr int kDroppedWeaponTime = 20;  // seconds that a weapon lies on the ground
constexpr float kRangeTolerance = 5;    // added to each weapon's range, because reported positions are late
constexpr int kMaxMapObjects = 100;

// Counters in Account::weaponLog. Each counter of hits is followed by one of all attacks.
constexpr int kHitsByClass[] = {10, 8, 6, 0, 2, 4};  // by weapon class, up to WEAPON_CLASS_MACHINEGUN
constexpr int kMeleeHits = 12, kThrownGrenades = 14;

// Remembers who has damaged a player last, and who before that. If the last attacker kills him, the one
// before gets an assist.
void RememberAttacker(Fighter& victim, const Fighter& attacker) {
    const std::int64_t account = attacker.player->account.id;
    if (account == victim.lastAttacker) return;
    victim.previousAttacker = victim.lastAttacker;
    victim.lastAttacker = account;
}

}  // namespace

// ---- loadouts ----

// Returns the player's character and the items of the bag that he has chosen. An item whose time has run out
// is replaced by a starter item of the same kind, which every player has.
UserEquipData Match::LoadoutOf(const Player& player) const {
    const Account& account = player.account;
    const auto ownedItems = realm_.accounts.LoadItems(account.id);
    const std::vector<std::int64_t> bag =
        realm_.accounts.LoadBags(account.id).at(account.bag).UID;  // by slot
    // Returns the id of the item, or of the starter item that replaces it, or 0 if none can.
    const auto itemOrReplacement = [&](const Item& item, const auto& isReplacement) {
        if (!item.HasExpired(realm_.UnixTime())) return item.id;
        for (const Item& owned : ownedItems)
            if (Accounts::IsStarter(owned) && isReplacement(owned.id)) return owned.id;
        return 0;
    };

    UserEquipData loadout;
    int& character = loadout.CID;
    std::vector<int>& itemsBySlot = loadout.BID;
    for (const Item& item : ownedItems) {
        if (item.uid == account.character)
            character = itemOrReplacement(
                item, [&](int id) { return realm_.tables.ItemType(id) == eItemCode::character; });
        for (int slot = 0; slot < kSlotsPerBag; ++slot) {
            if (bag[slot] != item.uid) continue;
            itemsBySlot[slot] = itemOrReplacement(item, [&](int id) {
                const bool isInOtherSlot = std::ranges::count(itemsBySlot, id) > 0;
                return realm_.tables.FitsSlot(id, slot) && !isInOtherSlot;
            });
        }
    }
    if (const auto weaponClass = OnlyWeaponClass()) LendWeapon(*weaponClass, itemsBySlot);
    return loadout;
}

// Gives a player who has no weapon of that class the first one of the item table, in the weapon's own slot.
void Match::LendWeapon(int weaponClass, std::vector<int>& itemsBySlot) const {
    const auto isOfClass = [&](int item) {
        const WeaponData* weapon = FindWeaponData(item);
        return weapon && weapon->Class == weaponClass;
    };
    if (std::ranges::any_of(itemsBySlot, isOfClass)) return;
    const auto& allItems = realm_.tables.items.Infos.Info;
    for (const auto& row : allItems) {
        const int item = row.ID;
        if (!isOfClass(item)) continue;
        const int slot = std::clamp(FindWeaponData(item)->TargetSlot, 0, kWeaponSlotCount - 1);
        itemsBySlot.at(slot) = item;
        return;
    }
}

std::vector<UserEquipData> Match::Loadouts() const {
    std::vector<UserEquipData> loadouts;
    for (const auto& fighter : fighters_) loadouts.push_back(fighter->loadout);
    return loadouts;
}

const WeaponData* Match::FindWeaponData(int item) const { return realm_.tables.FindWeaponData(item); }

EquipWeaponInfo Match::FullyLoaded(int slot, int item) const {
    const auto ammo = realm_.tables.StartingAmmo(item);
    return {slot, item, ammo.reserve, ammo.magazine};
}

Match::DroppedWeapon Match::FullyLoadedDrop(int item, std::optional<glm::vec3> position) const {
    const auto ammo = realm_.tables.StartingAmmo(item);
    return {item, ammo.magazine, ammo.reserve, position};
}

bool Match::IsWeaponAllowed(const WeaponData& weapon) const {
    const auto onlyClass = OnlyWeaponClass();
    return !onlyClass || weapon.Class == *onlyClass || weapon.Class == WEAPON_CLASS_STRIKE;
}

// Returns the weapons that the fighter has brought and that this game mode allows, with full magazines.
std::vector<EquipWeaponInfo> Match::StartingWeapons(const Fighter& fighter) const {
    std::vector<EquipWeaponInfo> weapons;
    for (int slot = 0; slot < kWeaponSlotCount; ++slot) {
        const int item = fighter.loadout.BID[slot];  // the item that he has brought for it
        const WeaponData* weapon = FindWeaponData(item);
        if (weapon && IsWeaponAllowed(*weapon)) weapons.push_back(FullyLoaded(slot, item));
    }
    return weapons;
}

void Match::GiveStartingWeapons(Fighter& fighter) {
    fighter.weapons = StartingWeapons(fighter);
    if (!fighter.weapons.empty()) fighter.activeSlot = fighter.weapons.front().ES;  // the first weapon's slot
    fighter.RefillAmmo();
}

// Changes the weapon in the fighter's hands, and tells all clients. The slot after the last weapon is for the
// bomb.
void Match::SelectWeaponSlot(Fighter& fighter, int slot) {
    const EquipWeaponInfo* weapon = fighter.WeaponInSlot(slot);
    const bool isBomb = slot == kWeaponSlotCount && fighter.index == BombCarrier();
    if (!weapon && !isBomb) return;
    fighter.activeSlot = slot;
    SYNC_WEAPON_INFO push;
    push.charIndex = static_cast<std::int16_t>(fighter.index);
    push.weaponIndex = weapon ? weapon->WID : GameDefine::C4_ITEM_CODE;  // item id
    push.WS = slot;                                                      // the weapon's slot
    Broadcast(push);
}

// ---- checks and timing of attacks ----

// Counts attacks for the account's record. Explosions aren't counted there. In the record, each counter of
// hits is followed by that of the attacks.
void Match::CountHits(Fighter& attacker, int weaponClass, std::size_t hits, std::size_t attacks) {
    const bool isGun = weaponClass >= 0 && weaponClass < std::ssize(kHitsByClass);
    if (!isGun && weaponClass != WEAPON_CLASS_STRIKE) return;
    const int hitCounter = isGun ? kHitsByClass[weaponClass] : kMeleeHits;
    attacker.weaponLog[hitCounter] += static_cast<int>(hits);
    attacker.weaponLog[hitCounter + 1] += static_cast<int>(attacks);
}

// Shows a shot on the other clients. `weaponIndex` is the weapon's item id.
void Match::BroadcastShot(Fighter& shooter, const UPDATE_FIRE& report) {
    BroadcastFrom<SYNC_FIRE>(shooter, [&](auto& push) {
        push.weaponIndex = report.weaponIndex;
        push.shotCount = report.shotCount;
        for (const auto& bullet : report.bulletList) push.shotDirList.push_back(bullet.shotDir);
    });
}

// Whether no wall is between the attacker and the victim. Only the victim can have been elsewhere on the
// attacker's screen, because clients report their own position before they attack.
bool Match::CanSee(const Fighter& attacker, const Fighter& victim) const {
    const auto victimPositions = victim.RecentPositions(attacker.NetworkDelay(), Now());
    return realm_.tables.walls.HasLineOfSight(MapId(), attacker.position, victimPositions);
}

// Returns the enemy with that index, or null.
Fighter* Match::FindEnemy(const Fighter& attacker, int index) const {
    Fighter* const victim = FindByIndex(index);
    const bool isEnemy = victim && !victim->IsObserver() && AreEnemies(*victim, attacker);
    return isEnemy ? victim : nullptr;
}

// Uses up a round, and returns the weapon's data, or null if the fighter can't attack with it now.
const WeaponData* Match::UseWeapon(Fighter& fighter, int item) {
    if (phase_ != Phase::Playing) return nullptr;
    const WeaponData* weapon = FindWeaponData(item);
    return weapon && fighter.ConsumeRound(item, *weapon) ? weapon : nullptr;
}

// Returns when a shot is fired, or null if it must be ignored. This is called before the search for victims,
// because that is expensive, and a client that sends too many shots can only fire a few of them.
std::optional<Match::ShotTiming> Match::ScheduleShot(Fighter& shooter, int item) {
    const bool hasEnemies =  // never in a raid, because monsters don't need to see the shooter
        std::ranges::any_of(fighters_, [&](const auto& other) { return AreEnemies(*other, shooter); });
    const double visibleAt = hasEnemies ? shooter.interpolatedPosition.ArrivalTime() : 0;
    const int magazineSize = realm_.tables.StartingAmmo(item).magazine;
    const auto delay = shooter.ScheduleShot(item, *FindWeaponData(item), magazineSize, visibleAt, Now());
    if (!delay) return std::nullopt;
    if (hasEnemies) shooter.interpolatedPosition.HoldForShot(Now() + *delay, Now());
    return ShotTiming{.delay = *delay, .isShooterVisible = visibleAt <= Now()};
}

// Runs an action when a delayed shot is fired. A shooter who is killed before that still fires it, because on
// his screen he did so earlier. But if his enemies never saw him where he shot, the shot is lost.
void Match::RunAtShotTime(ShotTiming timing, Fighter& shooter, FighterAction action) {
    if (timing.delay > 0 && timing.isShooterVisible)
        return ScheduleInRound(timing.delay, shooter, std::move(action));
    ScheduleIfAlive(timing.delay, shooter, [this, action = std::move(action)](Fighter& fighter) {
        if (phase_ == Phase::Playing) action(fighter);
    });
}

// Runs an action when the thrower's next grenade explodes, for damage that was reported too early.
void Match::RunAtNextExplosion(Fighter& thrower, int victim, FighterAction action) {
    const auto delay = thrower.AwaitExplosion(victim, Now());
    if (delay) ScheduleInRound(*delay, thrower, std::move(action));
}

bool Match::IsValidShot(const UPDATE_FIRE& report) const {
    const WeaponData* weapon = FindWeaponData(report.weaponIndex);
    return weapon && std::ssize(report.bulletList) <= std::max(weapon->ShotsPerAmmo, 1);
}

// ---- guns and knives ----

// Handles a shot. The client reports whom each bullet has hit, and the server checks it. In all reports of
// attacks, `weaponIndex` is the weapon's item id.
void Match::Fire(Fighter& shooter, const UPDATE_FIRE& report) {
    const WeaponData* weapon = IsValidShot(report) ? UseWeapon(shooter, report.weaponIndex) : nullptr;
    if (!weapon) return;
    const auto timing = ScheduleShot(shooter, report.weaponIndex);
    if (!timing) return;
    const std::vector<BulletHit> hits = FindValidHits(shooter, *weapon, report);
    RunAtShotTime(*timing, shooter, [this, hits, report, weaponClass = weapon->Class](Fighter& fighter) {
        BroadcastShot(fighter, report);
        CountHits(fighter, weaponClass, hits.size(), report.bulletList.size());
        for (const BulletHit& hit : hits)
            if (Fighter* const victim = FindByIndex(hit.victim))
                DealDamage(*victim, fighter, hit.damage, report.weaponIndex, hit.hitBox);
    });
}

// Returns the reported hits that are possible: of enemies in range who aren't behind a wall. `hitCharIndex`
// is the victim's index, and `hitNodeType` the part of his body that was hit.
std::vector<Match::BulletHit> Match::FindValidHits(const Fighter& shooter, const WeaponData& weapon,
                                                   const UPDATE_FIRE& report) const {
    std::vector<BulletHit> hits;
    std::map<int, bool> visibility;  // by victim, because most pellets of a shotgun hit the same one
    for (const auto& bullet : report.bulletList) {
        const Fighter* victim = FindEnemy(shooter, bullet.hitCharIndex);
        if (!victim) continue;
        const double distance = victim->RecentDistanceTo(shooter.position, Now());
        if (distance > weapon.Range + kRangeTolerance) continue;
        if (!visibility.contains(victim->index)) visibility[victim->index] = CanSee(shooter, *victim);
        if (!visibility[victim->index]) continue;
        const int hitBox = bullet.hitNodeType;
        hits.push_back({victim->index, hitBox, weapon.BulletDamage(distance, hitBox)});
    }
    return hits;
}

// Handles a melee attack. The client reports whom it has hit, if anybody, and the server checks it.
// `attackType` says whether it was a slash or the heavy attack: see kHeavyMeleeAttack.
void Match::AttackWithKnife(Fighter& attacker, const UPDATE_KNIFE_ATTACK& report) {
    const WeaponData* weapon = UseWeapon(attacker, report.weaponIndex);
    if (!weapon || weapon->Class != WEAPON_CLASS_STRIKE) return;
    const auto timing = ScheduleShot(attacker, report.weaponIndex);
    if (!timing) return;
    const Fighter* victim = FindEnemy(attacker, report.hitCharIndex);
    const double range = weapon->MeleeRange(report.attackType) + kRangeTolerance;
    const bool isHit =
        victim && victim->RecentDistanceTo(attacker.position, Now()) <= range && CanSee(attacker, *victim);
    const double damage = isHit ? weapon->MeleeDamage(report.attackType, report.hitNodeType) : 0;
    RunAtShotTime(*timing, attacker, [this, report, isHit, damage](Fighter& fighter) {
        BroadcastFrom<SYNC_KNIFE_ATTACK>(fighter, [&](auto& push) {
            push.attackType = report.attackType;
            push.weaponIndex = report.weaponIndex;
        });
        CountHits(fighter, WEAPON_CLASS_STRIKE, isHit, 1);
        Fighter* const hitFighter = isHit ? FindByIndex(report.hitCharIndex) : nullptr;
        if (hitFighter) DealDamage(*hitFighter, fighter, damage, report.weaponIndex, report.hitNodeType);
    });
}

// ---- grenades and launchers ----

// Whether a projectile can start at that position, which has to be near the player and not behind a wall.
bool Match::CanFireFrom(const Fighter& shooter, const glm::vec3& position) const {
    constexpr float kMaxDistance = 8;  // from his feet; he may have fallen since his last reported position
    return glm::distance(position, shooter.position) <= kMaxDistance &&
           realm_.tables.walls.HasLineOfSightFromPoint(MapId(), position, {&shooter.position, 1});
}

// Throws a grenade on all clients. The thrower's own client only creates it when it gets this message, and
// then reports whom it hits.
void Match::ThrowGrenade(Fighter& thrower, const UPDATE_THROW_GRENADE& report) {
    const WeaponData* weapon = FindWeaponData(report.weaponIndex);
    if (!weapon || weapon->Class != WEAPON_CLASS_THROWN) return;
    if (!UseWeapon(thrower, report.weaponIndex) || !CanFireFrom(thrower, report.shotPos)) return;
    thrower.ThrowGrenade(report.weaponIndex, *weapon, report.shotVel, Now());
    ++thrower.weaponLog[kThrownGrenades];
    SYNC_THROW_GRENADE push;
    push.charIndex = static_cast<std::int16_t>(thrower.index);
    push.weaponIndex = report.weaponIndex;
    push.shotPos = report.shotPos;
    push.shotVel = report.shotVel;  // velocity of the grenade
    Broadcast(push);
}

void Match::HitWithGrenade(Fighter& thrower, const UPDATE_HIT_GRENADE& report) {
    DamageByExplosion(thrower, report.weaponIndex, report.boomPos, report.hitCharIndex);
}

// Fires a launcher: creates its projectile, and shows the shot on the other clients. The explosion is
// reported later.
void Match::FireLauncher(Fighter& shooter, const UPDATE_FIRE_LAUNCHER& report) {
    const int item = report.WI;
    const glm::vec3 start = report.SP, target = report.DP;
    const WeaponData* weapon = FindWeaponData(item);
    if (!weapon || weapon->Class != WEAPON_CLASS_LAUNCHER || !UseWeapon(shooter, item)) return;
    const auto timing = ScheduleShot(shooter, item);
    if (!timing || !CanFireFrom(shooter, start)) return;
    RunAtShotTime(*timing, shooter, [this, item, start, target, weapon](Fighter& fighter) {
        const auto trajectory = weapon->TrajectoryTo(start, target);
        const auto path = realm_.tables.walls.ProjectilePath(MapId(), trajectory);
        fighter.LaunchProjectile(item, *weapon, path, Now());
        SYNC_FIRE_LAUNCHER push;
        push.CI = static_cast<std::int16_t>(fighter.index);  // the shooter
        push.WI = item;                                      // weapon
        push.SP = start;                                     // start of its path
        push.DP = target;                                    // where the shooter has aimed
        Broadcast(push, fighter.player);
    });
}

// Returns those of the fighters' indices that still belong to somebody, in the order of the match.
std::vector<std::int16_t> Match::WithoutLeavers(const std::vector<std::int16_t>& indices) const {
    std::vector<std::int16_t> present;
    for (const auto& fighter : fighters_)
        if (std::ranges::count(indices, fighter->index) > 0)
            present.push_back(static_cast<std::int16_t>(fighter->index));
    return present;
}

// Shows the explosion of a launcher's projectile on the other clients, and damages the players whom it has
// hit.
void Match::ExplodeProjectile(Fighter& shooter, const UPDATE_EXPLOSION_LAUNCHER& report) {
    const int item = report.WI;
    const glm::vec3 explosion = report.EP;
    const auto state = shooter.weaponStates.find(item);
    const WeaponData* weapon = FindWeaponData(item);
    if (!weapon || weapon->Class != WEAPON_CLASS_LAUNCHER || state == shooter.weaponStates.end()) return;

    // After a network delay, this report arrives together with the one about the shot, which may be scheduled
    // for later.
    const double lastShotAt = state->second.nextShotAt - MinShotInterval(*weapon);
    const double delay = lastShotAt - Now();
    if (delay > 0)
        return ScheduleInRound(delay, shooter,
                               [this, report](Fighter& fighter) { ExplodeProjectile(fighter, report); });

    const auto projectile = std::ranges::find_if(shooter.projectiles, [&](const Projectile& candidate) {
        return candidate.item == item && !candidate.isExplosionShown &&
               candidate.CanExplodeAt(explosion, Now());
    });
    if (projectile == shooter.projectiles.end()) return;
    projectile->isExplosionShown = true;
    const std::vector<std::int16_t>& reportedVictims = report.CIL;
    SYNC_EXPLOSION_LAUNCHER push;
    push.CI = static_cast<std::int16_t>(shooter.index);  // the shooter
    push.EP = report.EP;                                 // position of the explosion
    std::vector<std::int16_t>& victims = push.CIL;
    victims = WithoutLeavers(reportedVictims);
    Broadcast(push, shooter.player);
    for (const int victim : victims) DamageByExplosion(shooter, item, explosion, victim);
}

// Damages a player whom an explosion has hit on the attacker's client. If the projectile can't have exploded
// yet, the damage waits until then.
void Match::DamageByExplosion(Fighter& attacker, int item, const glm::vec3& explosion, int victimIndex) {
    Fighter* const victim = FindByIndex(victimIndex);
    if (phase_ != Phase::Playing || !victim || victim->IsObserver()) return;
    if (!attacker.DamagesByExplosion(item, explosion, victimIndex, Now()))
        return RunAtNextExplosion(attacker, victimIndex, [=, this](Fighter& thrower) {
            DamageByExplosion(thrower, item, explosion, victimIndex);
        });

    // Grenades aren't checked for walls, because they can lie half in the ground.
    const WeaponData& weapon = *FindWeaponData(item);
    if (weapon.Class == WEAPON_CLASS_LAUNCHER) {
        const auto victimPositions = victim->RecentPositions(attacker.NetworkDelay(), Now());
        if (!realm_.tables.walls.HasLineOfSightFromPoint(MapId(), explosion, victimPositions)) return;
    }
    double damage = weapon.ExplosionDamage(victim->RecentDistanceTo(explosion, Now()));
    const bool isFriendlyFire = victim == &attacker || !AreEnemies(*victim, attacker);
    if (isFriendlyFire) damage *= DamageRules::FriendlyFireFactor(DamageRules::AttackKind::Explosion);
    DealDamage(*victim, attacker, damage, item, kBodyHitBox);
}

// ---- damage ----

void Match::FallToDeath(Fighter& victim, const UPDATE_SUICIDE&) {
    if (phase_ == Phase::Playing && victim.isAlive) DieWithoutAttacker(victim);
}

void Match::DieWithoutAttacker(Fighter& victim) { Kill(victim, victim, 0, kBodyHitBox); }

// Returns the protective item that the fighter wears in that slot, or null. Armour is in the table of
// costumes.
const QivData::CostumeTable::Info* Match::ArmourAt(const Fighter& fighter, eEquipSlot slot) const {
    for (const int itemId : fighter.loadout.BID) {  // items by slot
        const auto* item = realm_.tables.items.GetItem(itemId);
        const auto* costume = item ? realm_.tables.costumes.GetItem(item->LinkID) : nullptr;
        if (costume && eEquipSlot{costume->EquipSlot} == slot && DamageRules::AbsorbedFraction(*costume) > 0)
            return costume;
    }
    return nullptr;
}

bool Match::WearsArmour(const Fighter& fighter) const {
    return ArmourAt(fighter, eEquipSlot::HELMET) || ArmourAt(fighter, eEquipSlot::ARMOR) ||
           ArmourAt(fighter, eEquipSlot::BOOT);
}

// Takes the damage off the victim's armour and health, and returns what his health has lost. Armour protects
// the part of the body where it is worn, and wears out.
int Match::ReduceHealth(Fighter& victim, int hitBox, double damage, DamageRules::AttackKind kind) const {
    const auto* armourItem = ArmourAt(victim, DamageRules::ArmourSlotFor(hitBox));
    const auto result = DamageRules::ApplyArmour(armourItem, victim.armour, kind, damage);
    victim.armour = result.armour;
    const int lostHealth = std::clamp(static_cast<int>(result.damage), 0, victim.health);
    victim.health -= lostHealth;
    return lostHealth;
}

// Damages a fighter, tells all clients, and kills him if no health is left. All attacks between players end
// here, so that protection after a spawn, armour and assists are the same for each of them.
void Match::DealDamage(Fighter& victim, Fighter& attacker, double damage, int weapon, int hitBox) {
    if (damage <= 0 || !victim.isAlive || Now() < victim.invulnerableUntil) return;
    RememberAttacker(victim, attacker);
    const WeaponData* weaponData = FindWeaponData(weapon);
    const auto kind =
        weaponData ? DamageRules::AttackKindOf(weaponData->Class) : DamageRules::AttackKind::Explosion;
    const int lostHealth = ReduceHealth(victim, hitBox, damage, kind);
    SYNC_DAMAGE push;
    push.victimCharIndex = static_cast<std::int16_t>(victim.index);
    push.attackerIndex = static_cast<std::int16_t>(attacker.index);
    push.damage = static_cast<std::int16_t>(lostHealth);
    push.hitNodeType = static_cast<std::int16_t>(hitBox);  // part of the body
    push.health = static_cast<std::int16_t>(victim.health);
    push.WID = weapon;                                   // item id of the weapon
    push.AC = static_cast<std::uint8_t>(victim.armour);  // armour that is left
    Broadcast(push);
    if (victim.health <= 0) Kill(victim, attacker, weapon, hitBox);
}

// ---- kills ----

// Tells all clients one of the numbers that they show of a fighter, for example his kills.
void Match::BroadcastCounter(const Fighter& fighter, eUserReplicationInfoType counter, int value) {
    SYNC_USER_REPLICATION_INFO push;
    push.charIndex = static_cast<std::int16_t>(fighter.index);
    push.type = static_cast<std::int16_t>(counter);
    push.value = value;
    Broadcast(push);
}

// Kills a fighter, tells all clients, and counts the kill. Between rounds, players can still be killed, but
// nothing is counted. `attacker` is the victim himself if he has fallen or blown himself up.
void Match::Kill(Fighter& victim, Fighter& attacker, int weapon, int hitBox) {
    const bool isCounted = phase_ == Phase::Playing;
    victim.isAlive = false;
    victim.killStreak = 0;
    victim.health = 0;
    Fighter* const assistant = isCounted ? FindAssistant(victim, attacker) : nullptr;

    SYNC_DIE push;
    push.charIndex = static_cast<std::int16_t>(victim.index);
    push.killerIndex = static_cast<std::int16_t>(attacker.index);
    push.killWeaponIndex = weapon;                     // item id
    push.hitNode = static_cast<std::int16_t>(hitBox);  // part of the body
    // If nobody has helped the killer, he is sent as his own assistant.
    push.assistCharIndex = static_cast<std::int16_t>(assistant ? assistant->index : attacker.index);
    push.dp = DropWeaponOfDead(victim);  // the weapon that he drops
    Broadcast(push);
    OnDeathOrLeave(victim);
    if (!isCounted) return;

    ++victim.deaths;
    const bool isEnemyKilled = &victim != &attacker && AreEnemies(victim, attacker);
    if (isEnemyKilled) CountKill(attacker, weapon, hitBox);
    if (assistant) CountAssist(*assistant);
    if (isEnemyKilled) BroadcastCounter(attacker, Score, attacker.Score());
    BroadcastCounter(victim, Death, victim.deaths);
    OnKill(victim, attacker);
}

// Drops the first weapon of a dead player, unless it is a knife or a grenade. Clients expect the number of a
// dropped weapon in any case.
DropItem Match::DropWeaponOfDead(const Fighter& victim) {
    DropItem drop;
    const int number = nextDropNumber_++;
    drop.GUID = number;            // number on the ground
    drop.RM = kDroppedWeaponTime;  // seconds until it disappears
    drop.pos = FallingFrom(victim.position);
    if (victim.weapons.empty()) return drop;
    const EquipWeaponInfo& first = victim.weapons.front();
    const int slot = first.ES, item = first.WID, magazine = first.MG, reserve = first.CMA;
    if (!IsGunSlot(eEquipSlot{slot})) return drop;
    drop.ID = item;  // item id
    AddDroppedWeapon(number,
                     {.item = item, .magazine = magazine, .reserve = reserve, .position = victim.position});
    return drop;
}

void Match::CountAssist(Fighter& assistant) {
    ++assistant.assists;
    BroadcastCounter(assistant, Assist, assistant.assists);
    BroadcastCounter(assistant, Score, assistant.Score());
}

// Counts a killed enemy for the score, the account's record and missions.
void Match::CountKill(Fighter& attacker, int weapon, int hitBox) {
    ++attacker.kills;
    // Missions can ask for kills with a pistol, a knife or a grenade.
    const WeaponData* weaponData = FindWeaponData(weapon);
    if (weaponData && weaponData->TargetSlot >= 0 && weaponData->TargetSlot < kWeaponSlotCount)
        ++attacker.killsBySlot[static_cast<std::size_t>(weaponData->TargetSlot)];
    CountSpecialKills(attacker, hitBox);
    BroadcastCounter(attacker, eUserReplicationInfoType::Kill, attacker.kills);
}

// Counts head shots, double kills and the like for the account's record and for missions.
void Match::CountSpecialKills(Fighter& attacker, int hitBox) {
    constexpr double kMultiKillInterval = 7;  // seconds between two kills, at most
    constexpr int kKillStreak = 5;            // kills without dying
    const bool isMultiKill = Now() - attacker.lastKillAt < kMultiKillInterval;
    attacker.multiKills = isMultiKill ? attacker.multiKills + 1 : 1;
    attacker.lastKillAt = Now();
    ++attacker.killStreak;

    std::vector<int>& log = attacker.baseLog;
    if (hitBox == static_cast<int>(eHitBoxType::Head)) ++log[kHeadShots];
    if (attacker.multiKills == 2) ++log[kDoubleKills];
    if (attacker.multiKills == 3) ++log[kTripleKills];
    if (attacker.killStreak == kKillStreak) ++log[kKillStreaks];
    if (!hasFirstKill_) ++log[kFirstKills];
    hasFirstKill_ = true;
}

// Returns another enemy who has damaged the victim before, if he is still in the match.
Fighter* Match::FindAssistant(const Fighter& victim, const Fighter& attacker) const {
    for (const auto& fighter : fighters_) {
        const bool isInvolved = fighter.get() == &victim || fighter.get() == &attacker;
        if (fighter->player->account.id == victim.previousAttacker && !isInvolved &&
            AreEnemies(*fighter, victim))
            return fighter.get();
    }
    return nullptr;
}

// Uses a supply item, and returns whether it had an effect. A player can heal himself while he is alive, and
// revive a dead team mate.
bool Match::UseSupplyItem(Fighter& user, int targetIndex, const QivData::ConsumableInfo::Info& supply) {
    const auto effect = ItemFuncType{supply.FuncType};
    Fighter* const target = FindByIndex(targetIndex);
    if (phase_ != Phase::Playing || !target || target->team != user.team || user.IsObserver()) return false;
    const bool heals = effect == ItemFuncType::HealPlayer_Absolute && target == &user && user.isAlive &&
                       user.health < kFullHealth;
    const bool revives = effect == ItemFuncType::RevivalPlayer && !target->isAlive && CanReviveWithItem();
    if (heals) user.health = std::min(user.health + supply.FuncValue, kFullHealth);
    if (revives) Spawn(*target);
    return heals || revives;
}

// ---- objects of the map ----

// Breaks an object on all clients. The report is accepted without a check, because on the shooter's client a
// shot can pass an object that it hits on others, and a broken object hides nobody.
void Match::BreakObject(Fighter& fighter, const UPDATE_BREAK_OBJECT& report) {
    const int object = report.ON;
    if (object < 0 || object >= kMaxMapObjects) return;
    const bool isNewlyBroken = brokenObjects_.insert(object).second;  // several shots can hit it
    if (!isNewlyBroken) return;
    SYNC_BREAK_OBJECT push;
    push.ON = object;  // the object's number
    Broadcast(push, fighter.player);
}

// Switches an object, for example a crane that moves up and down. If two players press a button at the same
// time, both want the same state, so that the second report is ignored. The player gets the message, too,
// because an earlier one about the other player's switch may still be on its way to him.
void Match::SwitchObject(Fighter& fighter, const UPDATE_USE_OBJECT& report) {
    constexpr RateLimit kLimit{.burst = 3, .interval = 2};  // clients that weren't manipulated stay below it
    const int object = report.ON;
    const bool isOn = report.S != 0;
    if (object < 0 || object >= kMaxMapObjects) return;
    if (!realm_.rateLimiter.TryConsume(kLimit, "switched objects of " + fighter.player->account.key)) return;
    // Nothing has changed if the object is in the reported state already.
    const bool hasChanged =
        isOn ? switchedObjects_.insert(object).second : switchedObjects_.erase(object) > 0;
    if (!hasChanged) return;
    SYNC_USE_OBJECT push;
    push.ON = object;       // the object's number
    push.S = isOn ? 1 : 0;  // the object's new state
    Broadcast(push);
}

// ---- dropped weapons ----

// Lets a weapon lie on the ground for some time, so that players can pick it up.
void Match::AddDroppedWeapon(int number, DroppedWeapon weapon) {
    constexpr double kFallTime = 3;  // seconds; clients start counting when the weapon has come to rest
    weapon.disappearsAt = Now() + kDroppedWeaponTime;
    droppedWeapons_[number] = weapon;
    ScheduleInRound(kDroppedWeaponTime + kFallTime, [this, number] {
        const bool wasPickedUp = droppedWeapons_.erase(number) == 0;
        if (wasPickedUp) return;
        SYNC_REMOVE_DROP_ITEM removed;  // clients with slow frames would show it for longer
        removed.GUID = number;          // the weapon's number on the ground
        Broadcast(removed);
    });
}

// Puts a weapon on the ground, with its ammunition, while the fighter changes to another one. All clients get
// a number for it, by which players can pick it up.
void Match::DropWeapon(Fighter& fighter, const UPDATE_DROP_ITEM& report) {
    const int droppedSlot = report.SI, newSlot = report.NEWSI;
    const auto weapon = std::ranges::find(fighter.weapons, droppedSlot, &EquipWeaponInfo::ES);
    if (!fighter.isAlive || !fighter.hasConfirmedSpawn || weapon == fighter.weapons.end()) return;
    const int item = weapon->WID;
    const bool isPositionValid = glm::distance(glm::vec3(report.pos.vP), fighter.position) <= kItemDistance;

    // The client reports how the rounds are divided, but no more than the fighter has left.
    const int rounds = fighter.ammo[item];
    const int reportedMagazine = report.CA, reportedReserve = report.MA;
    const int magazineSize = weapon->MG, maxReserve = weapon->CMA;
    const int magazine = std::clamp(reportedMagazine, 0, std::min(magazineSize, rounds));
    const int reserve = std::clamp(reportedReserve, 0, std::min(maxReserve, rounds - magazine));

    const EquipWeaponInfo* newWeapon = fighter.WeaponInSlot(newSlot);
    SYNC_DROP_ITEM push;
    push.charIndex = static_cast<std::int16_t>(fighter.index);
    push.WID = newWeapon ? newWeapon->WID : 0;  // the weapon in hand now
    push.NEWSI = newSlot;                       // slot of the weapon in hand now
    push.dropWSI = droppedSlot;
    const int number = nextDropNumber_++;
    push.dp = {.GUID = number,            // the weapon's number on the ground
               .ID = item,                // item id
               .RM = kDroppedWeaponTime,  // seconds until it disappears
               .pos = isPositionValid ? report.pos : FallingFrom(fighter.position)};
    AddDroppedWeapon(number,
                     {.item = item, .magazine = magazine, .reserve = reserve, .position = fighter.position});
    fighter.ammo[item] -= magazine + reserve;
    fighter.weapons.erase(weapon);
    fighter.activeSlot = newSlot;
    Broadcast(push);
}

// Tells a client which weapon its player has got, and how many rounds there are for it.
ANS_GET_DROP_ITEM Match::PickedUpWeapon(const EquipWeaponInfo& weapon, int magazine, int reserve) {
    ANS_GET_DROP_ITEM message;
    message.ID = weapon.WID;  // item id
    message.WS = weapon.ES;   // slot for it
    message.CA = magazine;    // rounds in the magazine
    message.MA = reserve;     // rounds in reserve
    message.MZ = weapon.MG;   // rounds in a full magazine
    return message;
}

// Puts a weapon from the ground into a slot of the fighter, and removes it from all clients. If it is gone
// already, only this client is told again, because it still shows the weapon.
ANS_GET_DROP_ITEM Match::PickUpWeapon(Fighter& fighter, const REQ_GET_DROP_ITEM& request) {
    const int number = request.GUID, slot = request.WS;
    SYNC_REMOVE_DROP_ITEM removed;
    removed.GUID = number;  // the weapon's number on the ground
    const auto found = droppedWeapons_.find(number);
    if (found == droppedWeapons_.end()) {
        fighter.player->Send(Hub::Game, removed);
        throw Refusal{eRtn_User_Weapon_Not_Enable};
    }
    const DroppedWeapon dropped = found->second;
    const bool fits = slot >= 0 && slot < kWeaponSlotCount && realm_.tables.FitsSlot(dropped.item, slot);
    const bool isInReach =
        !dropped.position || glm::distance(*dropped.position, fighter.position) < kItemDistance;
    if (!fighter.isAlive || !fits || !isInReach) throw Refusal{eRtn_User_Weapon_Not_Enable};

    droppedWeapons_.erase(found);
    // If he carries the same kind of weapon already, the new ammunition is added to what he has.
    const bool hasSameWeapon = fighter.FindWeapon(dropped.item) != nullptr;
    if (!hasSameWeapon) fighter.ammo[dropped.item] = 0;
    fighter.ammo[dropped.item] += dropped.magazine + dropped.reserve;
    fighter.magazineAmmo[dropped.item] = dropped.magazine;
    const EquipWeaponInfo weapon = FullyLoaded(slot, dropped.item);
    fighter.SetWeapon(weapon);
    Broadcast(removed);
    const bool takesInHand = request.ISCW;
    if (takesInHand) SelectWeaponSlot(fighter, slot);
    ANS_GET_DROP_ITEM answer = PickedUpWeapon(weapon, dropped.magazine, dropped.reserve);
    answer.GUID = number;       // the weapon's number on the ground
    answer.ISCW = takesInHand;  // whether it is in hand now
    return answer;
}

}  // namespace host
