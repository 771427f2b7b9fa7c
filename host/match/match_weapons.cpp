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

// Indices into Account::weaponLog. Each is the index of a number of hits. The next index has the number of
// all attacks, including those that missed.
constexpr int kHitsByClass[] = {10, 8, 6, 0, 2, 4};  // by weapon class, up to WEAPON_CLASS_MACHINEGUN
constexpr int kMeleeHits = 12;
constexpr int kThrownGrenades = 14;  // only the number of throws

// Remembers the last two players who have damaged the victim. If the last one kills him, the other gets an
// assist.
void RememberAttacker(Fighter& victim, const Fighter& attacker) {
    const std::int64_t account = attacker.player->account.id;
    if (account == victim.lastAttackerAccount) return;
    victim.possibleAssisterAccount = victim.lastAttackerAccount;
    victim.lastAttackerAccount = account;
}

// Creates the message that tells clients who was killed by whom. `assister` is null if nobody has helped the
// killer, who is sent as his own assister then.
SYNC_DIE KillMessage(const Fighter& victim, const Fighter& attacker, const Fighter* assister, int weaponId,
                     int hitBox) {
    SYNC_DIE death;
    death.charIndex = static_cast<std::int16_t>(victim.index);
    death.killerIndex = static_cast<std::int16_t>(attacker.index);
    death.assistCharIndex = static_cast<std::int16_t>(assister ? assister->index : attacker.index);
    death.killWeaponIndex = weaponId;                   // item id
    death.hitNode = static_cast<std::int16_t>(hitBox);  // part of the body
    return death;
}

}  // namespace

// ---- loadouts ----

// Returns the player's character and the items of his active loadout. Items whose time has run out are
// replaced by starter items, which every player has. If the room allows only one class of weapons, the player
// gets one of that class.
UserEquipData Match::LoadoutOf(const Player& player) const {
    const Account& account = player.account;
    const auto ownedItems = realm_.accounts.LoadItems(account.id);
    const int activeLoadoutIndex = account.bag;
    const std::vector<std::int64_t> chosenUidsBySlot =
        realm_.accounts.FindLoadouts(account.id).at(activeLoadoutIndex).UID;
    UserEquipData loadout;
    int& characterId = loadout.CID;  // an item id, while account.character is an item's uid
    std::vector<int>& itemsBySlot = loadout.BID;

    // Only another character can replace an expired one.
    const auto isCharacter = [&](int itemId) {
        return realm_.tables.ItemType(itemId) == eItemCode::character;
    };
    for (const Item& item : ownedItems)
        if (item.uid == account.character) characterId = ReplaceIfExpired(item, ownedItems, isCharacter);
    // ItemForSlot() gets the slots that are filled already, so that it doesn't use a starter item twice.
    for (const Item& item : ownedItems)
        for (int slot = 0; slot < kSlotsPerLoadout; ++slot)
            if (chosenUidsBySlot[slot] == item.uid)
                itemsBySlot[slot] = ItemForSlot(slot, item, ownedItems, itemsBySlot);
    if (const auto weaponClass = AllowedWeaponClass()) EnsureWeaponOfClass(*weaponClass, itemsBySlot);
    return loadout;
}

// Returns the id of the item that the player has chosen for the slot. If the item has expired, returns a
// starter item that fits into the slot and isn't in another one, or 0 if there is none.
int Match::ItemForSlot(int slot, const Item& chosenItem, const std::vector<Item>& ownedItems,
                       const std::vector<int>& itemsBySlot) const {
    return ReplaceIfExpired(chosenItem, ownedItems, [&](int starter) {
        const bool isInOtherSlot = std::ranges::count(itemsBySlot, starter) > 0;
        return realm_.tables.FitsSlot(starter, slot) && !isInOtherSlot;
    });
}

// Returns the item's id. If the item has expired, returns the first starter item that can replace it, or 0.
int Match::ReplaceIfExpired(const Item& item, const std::vector<Item>& ownedItems,
                            const std::function<bool(int starter)>& canReplace) const {
    if (!item.HasExpired(realm_.UnixTime())) return item.id;
    for (const Item& owned : ownedItems)
        if (Accounts::IsStarter(owned) && canReplace(owned.id)) return owned.id;
    return 0;
}

// In a room that allows only one class of weapons, gives a player who has none of that class the first one of
// the item table. Otherwise he would have only a knife. The weapon replaces the one in its slot, which the
// room doesn't allow anyway.
void Match::EnsureWeaponOfClass(int weaponClass, std::vector<int>& itemsBySlot) const {
    const auto isOfClass = [&](int item) {
        const WeaponData* weapon = FindWeaponData(item);
        return weapon && weapon->Class == weaponClass;
    };
    if (std::ranges::any_of(itemsBySlot, isOfClass)) return;
    const auto& allItems = realm_.tables.items.Infos.Info;
    for (const auto& row : allItems) {
        const int item = row.ID;
        if (!isOfClass(item)) continue;
        const int targetSlot = FindWeaponData(item)->TargetSlot;
        // A valid slot even if the weapon table contains a wrong one.
        const int slot = std::clamp(targetSlot, 0, kWeaponSlotCount - 1);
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

// Describes a weapon by its slot and the sizes of its full reserve and magazine.
EquipWeaponInfo Match::WeaponWithCapacity(int slot, int item) const {
    const auto ammo = realm_.tables.StartingAmmo(item);
    return {slot, item, ammo.reserve, ammo.magazine};
}

Match::DroppedWeapon Match::DroppedWeaponWithFullAmmo(int item, std::optional<glm::vec3> position) const {
    const auto ammo = realm_.tables.StartingAmmo(item);
    return {item, ammo.magazine, ammo.reserve, position};
}

bool Match::IsWeaponAllowed(const WeaponData& weapon) const {
    const auto allowedClass = AllowedWeaponClass();
    return !allowedClass || weapon.Class == *allowedClass || weapon.Class == WEAPON_CLASS_STRIKE;
}

// Returns the weapons that the fighter has brought and that this game mode allows, with full magazines.
std::vector<EquipWeaponInfo> Match::StartingWeapons(const Fighter& fighter) const {
    std::vector<EquipWeaponInfo> weapons;
    for (int slot = 0; slot < kWeaponSlotCount; ++slot) {
        const int item = fighter.loadout.BID[slot];  // the item that the player has chosen for this slot
        const WeaponData* weapon = FindWeaponData(item);
        if (weapon && IsWeaponAllowed(*weapon)) weapons.push_back(WeaponWithCapacity(slot, item));
    }
    return weapons;
}

void Match::GiveStartingWeapons(Fighter& fighter) {
    fighter.weapons = StartingWeapons(fighter);
    if (!fighter.weapons.empty()) fighter.activeSlot = fighter.weapons.front().ES;  // the first weapon's slot
    fighter.RefillAmmo();
}

// Changes the weapon in the fighter's hands, and tells all clients. The weapon can be the bomb.
void Match::SelectWeaponSlot(Fighter& fighter, int slot) {
    const EquipWeaponInfo* weapon = fighter.WeaponInSlot(slot);
    const bool isBomb = slot == kBombSlot && fighter.index == BombCarrier();
    if (!weapon && !isBomb) return;
    fighter.activeSlot = slot;
    SYNC_WEAPON_INFO push;
    push.charIndex = static_cast<std::int16_t>(fighter.index);
    push.weaponIndex = weapon ? weapon->WID : GameDefine::C4_ITEM_CODE;  // item id
    push.WS = slot;                                                      // the weapon's slot
    Broadcast(push);
}

// ---- checks and timing of attacks ----

// Counts attacks for the statistics of the account, which don't contain explosions.
void Match::CountHits(Fighter& attacker, int weaponClass, std::size_t hits, std::size_t attacks) {
    const bool isGun = weaponClass >= 0 && weaponClass < std::ssize(kHitsByClass);
    if (!isGun && weaponClass != WEAPON_CLASS_STRIKE) return;
    const int hitsIndex = isGun ? kHitsByClass[weaponClass] : kMeleeHits;
    const int attacksIndex = hitsIndex + 1;
    attacker.attackStats[hitsIndex] += static_cast<int>(hits);
    attacker.attackStats[attacksIndex] += static_cast<int>(attacks);
}

// Shows a shot on the other clients. `weaponIndex` is the weapon's item id.
void Match::BroadcastShot(Fighter& shooter, const UPDATE_FIRE& report) {
    BroadcastFrom<SYNC_FIRE>(shooter, [&](auto& push) {
        push.weaponIndex = report.weaponIndex;
        push.shotCount = report.shotCount;
        for (const auto& bullet : report.bulletList) push.shotDirList.push_back(bullet.shotDir);
    });
}

// Whether no wall is between the attacker and the victim. The attacker's position is exact, because his
// client reports it before each attack. But the attacker's screen shows the victim a little late, so that the
// victim's recent positions count, too.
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

// Uses up a round, unless the weapon is a knife, and returns the weapon's data. Null if the fighter can't
// attack with the weapon now.
const WeaponData* Match::TryUseWeapon(Fighter& fighter, int weaponId) {
    if (phase_ != Phase::Playing) return nullptr;
    const WeaponData* weapon = FindWeaponData(weaponId);
    return weapon && fighter.TryUseWeapon(weaponId, *weapon) ? weapon : nullptr;
}

// Returns when a reported attack takes effect, or null if it must be ignored: see AttackTiming. Called before
// the slow search for victims, so that a client which reports too many attacks can't overload the server.
std::optional<Match::AttackTiming> Match::QueueAttack(Fighter& attacker, int weaponId) {
    // In a raid, there are only monsters, which can be hit even if nobody sees the attacker yet.
    const bool hasEnemies =
        std::ranges::any_of(fighters_, [&](const auto& other) { return AreEnemies(*other, attacker); });
    // Other clients show movements late. From this time on, enemies see the attacker where he attacks.
    const double shooterVisibleAt = hasEnemies ? attacker.positionOnOtherClients.ArrivalTime() : 0;
    const int magazineSize = realm_.tables.StartingAmmo(weaponId).magazine;
    const auto delay = attacker.ReserveAttackTime(weaponId, *FindWeaponData(weaponId), magazineSize,
                                                  shooterVisibleAt, Now());
    if (!delay) return std::nullopt;
    // Makes enemies see the attacker at the position from which he shoots, so that they can hit him there.
    if (hasEnemies) attacker.positionOnOtherClients.StayForShot(Now() + *delay, Now());
    return AttackTiming{.delay = *delay, .isAttackerVisible = shooterVisibleAt <= Now()};
}

// Runs an action when a delayed attack takes effect. If the attacker is killed before, he still attacks,
// because on his screen the attack came first. But if his enemies never saw him where he attacked, the attack
// is lost.
void Match::RunAtAttackTime(AttackTiming timing, Fighter& attacker, FighterAction action) {
    if (timing.delay > 0 && timing.isAttackerVisible)
        return ScheduleInRound(timing.delay, attacker, std::move(action));
    ScheduleIfAlive(timing.delay, attacker, [this, action = std::move(action)](Fighter& fighter) {
        if (phase_ == Phase::Playing) action(fighter);
    });
}

// Runs an action when the attacker's next projectile explodes, for damage that was reported too early. Does
// nothing if no projectile is in the air that can damage the victim.
void Match::RunAtNextExplosionOf(Fighter& attacker, int victim, FighterAction action) {
    const auto secondsUntilExplosion = attacker.AwaitExplosion(victim, Now());
    if (secondsUntilExplosion) ScheduleInRound(*secondsUntilExplosion, attacker, std::move(action));
}

bool Match::IsValidShot(const UPDATE_FIRE& report) const {
    const WeaponData* weapon = FindWeaponData(report.weaponIndex);
    return weapon && std::ssize(report.bulletList) <= std::max(weapon->ShotsPerAmmo, 1);
}

// ---- guns and knives ----

// Handles a shot. The client reports whom each bullet has hit. The server checks that at once, because later
// it no longer knows the positions that the shooter has seen. The damage can come a little later: shots that
// arrive together take effect one after the other, so that nobody shoots faster than his weapon can.
void Match::Fire(Fighter& shooter, const UPDATE_FIRE& report) {
    if (!IsValidShot(report)) return;
    const int weaponId = report.weaponIndex;  // as in all reports of attacks, this is the weapon's item id
    const WeaponData* weapon = TryUseWeapon(shooter, weaponId);
    if (!weapon) return;
    const auto timing = QueueAttack(shooter, weaponId);
    if (!timing) return;  // the attack would take effect too late
    const std::vector<BulletHit> hits = FindValidHits(shooter, *weapon, report);
    RunAtAttackTime(*timing, shooter,
                    [this, hits, report, weaponId, weaponClass = weapon->Class](Fighter& fighter) {
                        BroadcastShot(fighter, report);
                        CountHits(fighter, weaponClass, hits.size(), report.bulletList.size());
                        for (const BulletHit& hit : hits)
                            if (Fighter* const victim = FindByIndex(hit.victim))
                                DealDamage(*victim, fighter, hit.damage, weaponId, hit.hitBox);
                    });
}

// Returns the reported hits that are possible: of enemies in range who aren't behind a wall. `hitCharIndex`
// is the victim's index, and `hitNodeType` his hit box.
std::vector<Match::BulletHit> Match::FindValidHits(const Fighter& shooter, const WeaponData& weapon,
                                                   const UPDATE_FIRE& report) const {
    std::vector<BulletHit> hits;
    std::map<int, bool> canSeeVictim;  // by victim, because most pellets of a shotgun hit the same one
    for (const auto& bullet : report.bulletList) {
        const Fighter* victim = FindEnemy(shooter, bullet.hitCharIndex);
        if (!victim) continue;
        // The shooter's screen shows the victim a little late, so that the victim's recent positions count.
        const double distance = victim->MinRecentDistanceTo(shooter.position, Now());
        if (distance > weapon.Range + kRangeTolerance) continue;
        if (!canSeeVictim.contains(victim->index)) canSeeVictim[victim->index] = CanSee(shooter, *victim);
        if (!canSeeVictim[victim->index]) continue;
        const int hitBox = bullet.hitNodeType;
        hits.push_back({victim->index, hitBox, weapon.BulletDamage(distance, hitBox)});
    }
    return hits;
}

// Whether the victim is, or was a moment ago, in the range of the attacker's knife and not behind a wall.
bool Match::CanReachWithKnife(const Fighter& attacker, const Fighter& victim, double range) const {
    return victim.MinRecentDistanceTo(attacker.position, Now()) <= range && CanSee(attacker, victim);
}

// Returns the damage to the enemy whom a melee attack has hit, as the attacker's client reports it. Returns
// null if the attack has hit nobody, or if the attacker can't reach that enemy.
std::optional<double> Match::KnifeDamage(const Fighter& attacker, const WeaponData& knife,
                                         const UPDATE_KNIFE_ATTACK& report) {
    const Fighter* victim = FindEnemy(attacker, report.hitCharIndex);
    const double range = knife.MeleeRange(report.attackType) + kRangeTolerance;
    if (!victim || !CanReachWithKnife(attacker, *victim, range)) return std::nullopt;
    return knife.MeleeDamage(report.attackType, report.hitNodeType);
}

// Shows a melee attack on the clients, and damages the enemy whom it has hit. `damage` is null if it has hit
// nobody.
void Match::CarryOutKnifeAttack(Fighter& attacker, const UPDATE_KNIFE_ATTACK& report,
                                std::optional<double> damage) {
    const int weaponId = report.weaponIndex;
    BroadcastFrom<SYNC_KNIFE_ATTACK>(attacker, [&](auto& message) {
        message.attackType = report.attackType;
        message.weaponIndex = weaponId;
    });
    CountHits(attacker, WEAPON_CLASS_STRIKE, damage.has_value(), 1);
    if (!damage) return;
    Fighter* const victim = FindByIndex(report.hitCharIndex);  // null if he has left meanwhile
    if (victim) DealDamage(*victim, attacker, *damage, weaponId, report.hitNodeType);
}

// Handles a melee attack that a client reports. Whether it hits is decided at once, but it can take effect a
// little later: attacks that arrive together are carried out one after the other, so that nobody attacks
// faster than his weapon can.
void Match::AttackWithKnife(Fighter& attacker, const UPDATE_KNIFE_ATTACK& report) {
    const int weaponId = report.weaponIndex;
    const WeaponData* weapon = TryUseWeapon(attacker, weaponId);
    if (!weapon || weapon->Class != WEAPON_CLASS_STRIKE) return;
    const auto timing = QueueAttack(attacker, weaponId);
    if (!timing) return;  // the attack would take effect too late
    const std::optional<double> damage = KnifeDamage(attacker, *weapon, report);
    RunAtAttackTime(*timing, attacker, [this, report, damage](Fighter& currentAttacker) {
        CarryOutKnifeAttack(currentAttacker, report, damage);
    });
}

// ---- grenades and launchers ----

// Whether a projectile can start at that position, which has to be near the player and not behind a wall.
bool Match::CanFireFrom(const Fighter& shooter, const glm::vec3& position) const {
    constexpr float kMaxDistance = 8;  // from his feet; he may have fallen since his last reported position
    return glm::distance(position, shooter.position) <= kMaxDistance &&
           realm_.tables.walls.HasLineOfSightFromPoint(MapId(), position, {&shooter.position, 1});
}

// Shows a thrown grenade on all clients. The thrower's own client creates the grenade only when it gets this
// message, and then reports whom it hits.
void Match::ThrowGrenade(Fighter& thrower, const UPDATE_THROW_GRENADE& report) {
    const int grenadeId = report.weaponIndex;  // item id
    const auto& startPosition = report.shotPos;
    const auto& startVelocity = report.shotVel;
    const WeaponData* grenade = FindWeaponData(grenadeId);
    if (!grenade || grenade->Class != WEAPON_CLASS_THROWN) return;
    const bool hadGrenade = TryUseWeapon(thrower, grenadeId) != nullptr;
    // A grenade that is thrown from an impossible position is used up, too.
    if (!hadGrenade || !CanFireFrom(thrower, startPosition)) return;

    thrower.RememberThrownGrenade(grenadeId, *grenade, startVelocity, Now());  // to check the explosion later
    ++thrower.attackStats[kThrownGrenades];
    SYNC_THROW_GRENADE throwMessage;
    throwMessage.charIndex = static_cast<std::int16_t>(thrower.index);
    throwMessage.weaponIndex = grenadeId;
    throwMessage.shotPos = startPosition;
    throwMessage.shotVel = startVelocity;
    Broadcast(throwMessage);
}

void Match::HitWithGrenade(Fighter& thrower, const UPDATE_HIT_GRENADE& report) {
    DamageByExplosion(thrower, report.weaponIndex, report.boomPos, report.hitCharIndex);
}

// Fires a launcher: creates its projectile, and shows the shot on the other clients. Shots that arrive
// together are fired one after the other, so that nobody shoots faster than the launcher can. The client
// reports the explosion separately.
void Match::FireLauncher(Fighter& shooter, const UPDATE_FIRE_LAUNCHER& report) {
    const int weaponId = report.WI;
    const glm::vec3 start = report.SP, target = report.DP;
    const WeaponData* weapon = FindWeaponData(weaponId);
    if (!weapon || weapon->Class != WEAPON_CLASS_LAUNCHER) return;
    const bool wasWeaponUsed = TryUseWeapon(shooter, weaponId) != nullptr;
    if (!wasWeaponUsed) return;
    const auto timing = QueueAttack(shooter, weaponId);
    if (!timing) return;  // the shot would take effect too late
    // This check comes last, because the search for walls is slow. A refused shot has used up a round, too.
    if (!CanFireFrom(shooter, start)) return;
    RunAtAttackTime(*timing, shooter, [this, weaponId, start, target, weapon](Fighter& fighter) {
        const auto trajectory = weapon->TrajectoryTo(start, target);
        const auto path = realm_.tables.walls.ProjectilePath(MapId(), trajectory);
        fighter.LaunchProjectile(weaponId, *weapon, path, Now());
        SYNC_FIRE_LAUNCHER push;
        push.CI = static_cast<std::int16_t>(fighter.index);  // the shooter
        push.WI = weaponId;                                  // weapon
        push.SP = start;                                     // start of its path
        push.DP = target;                                    // where the shooter has aimed
        Broadcast(push, fighter.player);
    });
}

// Removes the indices of players who have left. The result is in the order of fighters_.
std::vector<std::int16_t> Match::OnlyPresentFighters(const std::vector<std::int16_t>& indices) const {
    std::vector<std::int16_t> present;
    for (const auto& fighter : fighters_)
        if (std::ranges::count(indices, fighter->index) > 0)
            present.push_back(static_cast<std::int16_t>(fighter->index));
    return present;
}

// Shows the explosion of a launcher's projectile on the other clients. `victims` are the indices of the
// players whom the explosion has hit.
void Match::BroadcastExplosion(const Fighter& shooter, const glm::vec3& explosionPosition,
                               const std::vector<std::int16_t>& victims) {
    SYNC_EXPLOSION_LAUNCHER push;
    push.CI = static_cast<std::int16_t>(shooter.index);  // the shooter
    push.EP = explosionPosition;
    push.CIL = victims;
    Broadcast(push, shooter.player);
}

// Handles the report that a launcher's projectile has exploded: shows the explosion on the other clients, and
// damages the players whom it has hit. A second report about the same explosion is ignored.
void Match::ExplodeProjectile(Fighter& shooter, const UPDATE_EXPLOSION_LAUNCHER& report) {
    const int weaponId = report.WI;
    const glm::vec3 explosionPosition = report.EP;
    const std::vector<std::int16_t>& reportedVictims = report.CIL;
    const WeaponData* weapon = FindWeaponData(weaponId);
    const bool wasFired = shooter.weaponStates.contains(weaponId);
    if (!weapon || weapon->Class != WEAPON_CLASS_LAUNCHER || !wasFired) return;

    // After a network delay, this report arrives together with the one about the shot. If that shot is
    // scheduled for later, this report is handled again after the shot.
    const double secondsUntilShot = shooter.LastScheduledShotTime(weaponId, *weapon) - Now();
    if (secondsUntilShot > 0)
        return ScheduleInRound(secondsUntilShot, shooter,
                               [this, report](Fighter& fighter) { ExplodeProjectile(fighter, report); });

    Projectile* const projectile = shooter.FindProjectileToExplode(weaponId, explosionPosition, Now());
    if (!projectile) return;              // the explosion is impossible, or was shown before
    projectile->isExplosionShown = true;  // each projectile explodes once
    const std::vector<std::int16_t> victims = OnlyPresentFighters(reportedVictims);
    BroadcastExplosion(shooter, explosionPosition, victims);
    for (const int victim : victims) DamageByExplosion(shooter, weaponId, explosionPosition, victim);
}

// Whether walls protect the victim from an explosion. Grenades aren't checked, because they can lie half in
// the ground. The attacker's screen shows the victim a little late, so that the victim's recent positions
// count, too.
bool Match::IsBehindWall(const Fighter& victim, const glm::vec3& explosionPosition, const Fighter& attacker,
                         const WeaponData& weapon) const {
    if (weapon.Class != WEAPON_CLASS_LAUNCHER) return false;
    const auto victimPositions = victim.RecentPositions(attacker.NetworkDelay(), Now());
    return !realm_.tables.walls.HasLineOfSightFromPoint(MapId(), explosionPosition, victimPositions);
}

// Checks reported damage again when the attacker's next projectile explodes. A victim waits only once for
// each projectile, so that this comes to an end.
void Match::RetryDamageAtNextExplosion(Fighter& attacker, int weaponId, const glm::vec3& explosionPosition,
                                       int victimIndex) {
    RunAtNextExplosionOf(attacker, victimIndex, [=, this](Fighter& thrower) {
        DamageByExplosion(thrower, weaponId, explosionPosition, victimIndex);
    });
}

// Damages a player whom an explosion has hit on the attacker's client. Each explosion is checked once for
// each victim, and damages him unless he is behind a wall.
void Match::DamageByExplosion(Fighter& attacker, int weaponId, const glm::vec3& explosionPosition,
                              int victimIndex) {
    Fighter* const victim = FindByIndex(victimIndex);
    if (phase_ != Phase::Playing || !victim || victim->IsObserver()) return;
    const bool canBeHit = attacker.TryRecordExplosionHit(weaponId, explosionPosition, victimIndex, Now());
    // The report can be about a projectile that explodes on the server only in a moment.
    if (!canBeHit) return RetryDamageAtNextExplosion(attacker, weaponId, explosionPosition, victimIndex);

    const WeaponData& weapon = *FindWeaponData(weaponId);
    if (IsBehindWall(*victim, explosionPosition, attacker, weapon)) return;
    double damage = weapon.ExplosionDamage(victim->MinRecentDistanceTo(explosionPosition, Now()));
    const bool isFriendlyFire = victim == &attacker || !AreEnemies(*victim, attacker);
    if (isFriendlyFire) damage *= DamageRules::FriendlyFireFactor(DamageRules::AttackKind::Explosion);
    DealDamage(*victim, attacker, damage, weaponId, kBodyHitBox);
}

// ---- damage ----

void Match::FallToDeath(Fighter& victim, const UPDATE_SUICIDE&) {
    if (phase_ == Phase::Playing && victim.isAlive) DieWithoutKiller(victim);
}

// Kills a player who has fallen. The protocol needs a killer for each death, so that the victim is sent as
// his own killer.
void Match::DieWithoutKiller(Fighter& victim) {
    constexpr int kNoWeapon = 0;
    Kill(victim, victim, kNoWeapon, kBodyHitBox);
}

// Returns the armour that the fighter wears in that slot, or null. Armour is in the table of costumes.
const QivData::CostumeTable::Info* Match::ArmourAt(const Fighter& fighter, eEquipSlot slot) const {
    for (const int itemId : fighter.loadout.BID) {  // items by slot
        const auto* item = realm_.tables.items.GetItem(itemId);
        if (!item) continue;
        const int costumeId = item->LinkID;
        const auto* costume = realm_.tables.costumes.GetItem(costumeId);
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

// Returns whether the weapon hurts by bullets, blows or an explosion, because armour protects differently
// against them. A weapon without a row in the weapon table can only be the bomb, which explodes.
DamageRules::AttackKind Match::AttackKindOf(int weaponId) const {
    const WeaponData* weaponData = FindWeaponData(weaponId);
    const bool isBomb = !weaponData;
    return isBomb ? DamageRules::AttackKind::Explosion : DamageRules::AttackKindOf(weaponData->Class);
}

// Damages a fighter, tells all clients, and kills him if no health is left. Every attack of a player on
// another one calls this function, so that protection after a spawn, armour and assists work the same for all
// of them.
void Match::DealDamage(Fighter& victim, Fighter& attacker, double damage, int weaponId, int hitBox) {
    if (damage <= 0 || !victim.isAlive || Now() < victim.invulnerableUntil) return;
    RememberAttacker(victim, attacker);
    const int lostHealth = ReduceHealth(victim, hitBox, damage, AttackKindOf(weaponId));
    SYNC_DAMAGE push;
    push.victimCharIndex = static_cast<std::int16_t>(victim.index);
    push.attackerIndex = static_cast<std::int16_t>(attacker.index);
    push.damage = static_cast<std::int16_t>(lostHealth);
    push.hitNodeType = static_cast<std::int16_t>(hitBox);  // part of the body
    push.health = static_cast<std::int16_t>(victim.health);
    push.WID = weaponId;                                 // item id of the weapon
    push.AC = static_cast<std::uint8_t>(victim.armour);  // armour that is left
    Broadcast(push);
    if (victim.health <= 0) Kill(victim, attacker, weaponId, hitBox);
}

// ---- kills ----

// Tells all clients one of the numbers that they show of a fighter, for example his kills.
void Match::BroadcastStat(const Fighter& fighter, eUserReplicationInfoType stat, int value) {
    SYNC_USER_REPLICATION_INFO push;
    push.charIndex = static_cast<std::int16_t>(fighter.index);
    push.type = static_cast<std::int16_t>(stat);
    push.value = value;
    Broadcast(push);
}

// Kills a fighter, tells all clients, and counts the kill. Between rounds, players can still be killed, but
// nothing is counted. `attacker` is the victim himself if he has fallen or blown himself up.
void Match::Kill(Fighter& victim, Fighter& attacker, int weaponId, int hitBox) {
    const bool isCounted = phase_ == Phase::Playing;
    victim.isAlive = false;
    victim.killStreak = 0;
    victim.health = 0;
    Fighter* const assister = isCounted ? FindAssister(victim, attacker) : nullptr;
    SYNC_DIE death = KillMessage(victim, attacker, assister, weaponId, hitBox);
    death.dp = DropWeaponOnDeath(victim);  // the weapon that he drops
    Broadcast(death);
    OnDeathOrLeave(victim);
    if (isCounted) CountDeath(victim, attacker, assister, weaponId, hitBox);
}

// Counts a death for the victim, the attacker and the player who has helped him, if there is one, and tells
// all clients their new scores. Then the game mode decides what follows.
void Match::CountDeath(Fighter& victim, Fighter& attacker, Fighter* assister, int weaponId, int hitBox) {
    ++victim.deaths;
    const bool isEnemyKilled = &victim != &attacker && AreEnemies(victim, attacker);
    if (isEnemyKilled) CountKill(attacker, weaponId, hitBox);
    if (assister) CountAssist(*assister);
    if (isEnemyKilled) BroadcastStat(attacker, Score, attacker.Score());
    BroadcastStat(victim, Death, victim.deaths);
    OnKill(victim, attacker);
}

// Drops a dead player's gun, and returns the drop for the message about his death. His weapons are sorted by
// slot, and the first of several guns is dropped. Knives and grenades aren't dropped: the result then has no
// item id (ID), but clients expect its other values all the same.
DropItem Match::DropWeaponOnDeath(const Fighter& victim) {
    const int dropId = nextDropId_++;
    DropItem drop;
    drop.GUID = dropId;
    drop.RM = kDroppedWeaponTime;              // seconds until the weapon disappears
    drop.pos = DropPathFrom(victim.position);  // how the weapon falls

    const EquipWeaponInfo* firstWeapon = victim.weapons.empty() ? nullptr : &victim.weapons.front();
    const bool hasGun = firstWeapon && IsGunSlot(eEquipSlot{firstWeapon->ES});
    if (!hasGun) return drop;
    const int gun = firstWeapon->WID, magazineAmmo = firstWeapon->MG, reserveAmmo = firstWeapon->CMA;
    drop.ID = gun;
    AddDroppedWeapon(
        dropId, {.item = gun, .magazine = magazineAmmo, .reserve = reserveAmmo, .position = victim.position});
    return drop;
}

void Match::CountAssist(Fighter& assister) {
    ++assister.assists;
    BroadcastStat(assister, Assist, assister.assists);
    BroadcastStat(assister, Score, assister.Score());
}

// Counts a killed enemy for the score, the account's record and missions.
void Match::CountKill(Fighter& attacker, int weaponId, int hitBox) {
    ++attacker.kills;
    // Missions can ask for kills with a pistol, a knife or a grenade.
    const WeaponData* weaponData = FindWeaponData(weaponId);
    if (weaponData && weaponData->TargetSlot >= 0 && weaponData->TargetSlot < kWeaponSlotCount)
        ++attacker.killsBySlot[static_cast<std::size_t>(weaponData->TargetSlot)];
    CountSpecialKills(attacker, hitBox);
    BroadcastStat(attacker, eUserReplicationInfoType::Kill, attacker.kills);
}

// Counts head shots, double kills and the like for the account's record and for missions.
void Match::CountSpecialKills(Fighter& attacker, int hitBox) {
    constexpr double kMaxMultiKillInterval = 7;  // seconds between two kills
    constexpr int kKillsForStreak = 5;           // kills without dying
    const bool isMultiKill = Now() - attacker.lastKillAt < kMaxMultiKillInterval;
    attacker.multiKillCount = isMultiKill ? attacker.multiKillCount + 1 : 1;
    attacker.lastKillAt = Now();
    ++attacker.killStreak;

    std::vector<int>& stats = attacker.stats;
    if (hitBox == static_cast<int>(eHitBoxType::Head)) ++stats[kHeadShots];
    if (attacker.multiKillCount == 2) ++stats[kDoubleKills];
    if (attacker.multiKillCount == 3) ++stats[kTripleKills];
    if (attacker.killStreak == kKillsForStreak) ++stats[kKillStreaks];
    if (!wasFirstKillCounted_) ++stats[kFirstKills];  // the first kill of the whole match
    wasFirstKillCounted_ = true;
}

// Returns another enemy who has damaged the victim before, if he is still in the match.
Fighter* Match::FindAssister(const Fighter& victim, const Fighter& attacker) const {
    for (const auto& fighter : fighters_) {
        const bool isInvolved = fighter.get() == &victim || fighter.get() == &attacker;
        if (fighter->player->account.id == victim.possibleAssisterAccount && !isInvolved &&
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

// Breaks an object on all clients. The report is accepted without a check, because clients can disagree about
// whether a shot has hit the object. Nobody can get cover by a false report, because a broken object hides
// nobody.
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
// time, both want the same state, so that the second report is ignored. The player who has switched the
// object gets the message, too. Otherwise an older message about another player's switch could arrive later,
// and leave his client in the wrong state.
void Match::SwitchObject(Fighter& fighter, const UPDATE_USE_OBJECT& report) {
    constexpr RateLimit kLimit{.burst = 3, .secondsPerUse = 2};  // more than unmodified clients send
    const int object = report.ON;
    const bool isOn = report.S != 0;
    if (object < 0 || object >= kMaxMapObjects) return;
    if (!realm_.rateLimiter.TryConsume(kLimit, "switched objects of " + fighter.player->account.key)) return;
    // Nothing has changed if the object is in the reported state already.
    const bool hasChanged =
        isOn ? switchedOnObjects_.insert(object).second : switchedOnObjects_.erase(object) > 0;
    if (!hasChanged) return;
    SYNC_USE_OBJECT push;
    push.ON = object;       // the object's number
    push.S = isOn ? 1 : 0;  // the object's new state
    Broadcast(push);
}

// ---- dropped weapons ----

// Lets a weapon lie on the ground for some time, so that players can pick it up.
void Match::AddDroppedWeapon(int dropId, DroppedWeapon weapon) {
    constexpr double kFallTime = 3;  // seconds; clients start counting when the weapon has come to rest
    weapon.disappearsAt = Now() + kDroppedWeaponTime;
    droppedWeapons_[dropId] = weapon;
    ScheduleInRound(kDroppedWeaponTime + kFallTime, [this, dropId] {
        const bool wasPickedUp = droppedWeapons_.erase(dropId) == 0;
        if (wasPickedUp) return;
        SYNC_REMOVE_DROP_ITEM weaponRemovedMessage;  // slow clients would show the weapon for longer
        weaponRemovedMessage.GUID = dropId;          // id of the dropped weapon
        Broadcast(weaponRemovedMessage);
    });
}

// Returns the rounds that are dropped together with a weapon. The client reports them, and the server accepts
// no more than the fighter has left. `rounds` are all that he has for the weapon.
Match::DroppedAmmo Match::AmmoOfDroppedWeapon(const UPDATE_DROP_ITEM& report, const EquipWeaponInfo& weapon,
                                              int rounds) {
    const int reportedMagazine = report.CA, reportedReserve = report.MA;
    const int magazineSize = weapon.MG, maxReserve = weapon.CMA;
    const int magazineAmmo = std::clamp(reportedMagazine, 0, std::min(magazineSize, rounds));
    const int reserveAmmo = std::clamp(reportedReserve, 0, std::min(maxReserve, rounds - magazineAmmo));
    return {.magazine = magazineAmmo, .reserve = reserveAmmo};
}

// Returns the message that shows a dropped weapon on all clients, and which weapon the fighter has in hand
// now. Clients let the weapon fall from the reported position, unless that is too far from the fighter.
SYNC_DROP_ITEM Match::WeaponDroppedMessage(const Fighter& fighter, const UPDATE_DROP_ITEM& report, int dropId,
                                           int droppedWeaponId) {
    const int droppedSlot = report.SI, newSlot = report.NEWSI;
    const EquipWeaponInfo* newWeapon = fighter.WeaponInSlot(newSlot);
    const bool isPositionValid = glm::distance(glm::vec3(report.pos.vP), fighter.position) <= kItemReach;
    SYNC_DROP_ITEM push;
    push.charIndex = static_cast<std::int16_t>(fighter.index);
    push.WID = newWeapon ? newWeapon->WID : 0;  // the weapon in hand now
    push.NEWSI = newSlot;                       // slot of the weapon in hand now
    push.dropWSI = droppedSlot;                 // slot of the dropped weapon
    push.dp = {.GUID = dropId,                  // id of the dropped weapon
               .ID = droppedWeaponId,           // item id
               .RM = kDroppedWeaponTime,        // seconds until it disappears
               .pos = isPositionValid ? report.pos : DropPathFrom(fighter.position)};  // how it falls
    return push;
}

// Puts a weapon on the ground, with its ammunition, while the fighter changes to another weapon. The server
// remembers the fighter's position as that of the weapon, to check later who is near enough to pick the
// weapon up.
void Match::DropWeapon(Fighter& fighter, const UPDATE_DROP_ITEM& report) {
    const int droppedSlot = report.SI, newSlot = report.NEWSI;
    const auto weapon = std::ranges::find(fighter.weapons, droppedSlot, &EquipWeaponInfo::ES);
    if (!fighter.isAlive || weapon == fighter.weapons.end()) return;
    // Until the client has handled a respawn, its reports are about the weapons that the player had before.
    if (!fighter.hasConfirmedSpawn) return;
    const int weaponId = weapon->WID, dropId = nextDropId_++;
    const auto [magazineAmmo, reserveAmmo] = AmmoOfDroppedWeapon(report, *weapon, fighter.ammo[weaponId]);
    const SYNC_DROP_ITEM push = WeaponDroppedMessage(fighter, report, dropId, weaponId);
    AddDroppedWeapon(
        dropId,
        {.item = weaponId, .magazine = magazineAmmo, .reserve = reserveAmmo, .position = fighter.position});
    // The rest of the ammunition stays for the same weapon in another slot.
    fighter.ammo[weaponId] -= magazineAmmo + reserveAmmo;
    fighter.weapons.erase(weapon);
    fighter.activeSlot = newSlot;  // if the slot is empty, the fighter has no weapon in hand
    Broadcast(push);
}

// Creates the message that tells a client about a weapon of its player, with the rounds in it.
ANS_GET_DROP_ITEM Match::WeaponMessage(const EquipWeaponInfo& weapon, int magazine, int reserve) {
    ANS_GET_DROP_ITEM message;
    message.ID = weapon.WID;  // item id
    message.WS = weapon.ES;   // slot for it
    message.CA = magazine;    // rounds in the magazine
    message.MA = reserve;     // rounds in reserve
    message.MZ = weapon.MG;   // rounds in a full magazine
    return message;
}

// Whether the fighter can pick the weapon up into that slot. A weapon without a position lies at a spawn
// point that only clients know, so that its distance can't be checked.
bool Match::CanPickUp(const Fighter& fighter, const DroppedWeapon& weapon, int slot) const {
    const bool fits = slot >= 0 && slot < kWeaponSlotCount && realm_.tables.FitsSlot(weapon.item, slot);
    const bool isInReach = !weapon.position || glm::distance(*weapon.position, fighter.position) < kItemReach;
    return fighter.isAlive && fits && isInReach;
}

// Puts a weapon from the ground into a slot of the fighter, with the rounds that are left in the weapon. If
// he carries the same weapon in another slot, both share their rounds.
EquipWeaponInfo Match::GiveWeapon(Fighter& fighter, const DroppedWeapon& dropped, int slot) const {
    const bool hasSameWeapon = fighter.FindWeapon(dropped.item) != nullptr;
    if (!hasSameWeapon) fighter.ammo[dropped.item] = 0;
    fighter.ammo[dropped.item] += dropped.magazine + dropped.reserve;
    fighter.magazineAmmo[dropped.item] = dropped.magazine;
    const EquipWeaponInfo weapon = WeaponWithCapacity(slot, dropped.item);
    fighter.SetWeapon(weapon);  // replaces the old weapon in that slot
    return weapon;
}

// Puts a weapon from the ground into a slot of the fighter, and removes it from all clients. If another
// player has taken the weapon already, only this client is told again, because it still shows the weapon.
ANS_GET_DROP_ITEM Match::PickUpWeapon(Fighter& fighter, const REQ_GET_DROP_ITEM& request) {
    const int dropId = request.GUID, slot = request.WS;
    SYNC_REMOVE_DROP_ITEM weaponRemovedMessage;
    weaponRemovedMessage.GUID = dropId;  // id of the dropped weapon
    const auto found = droppedWeapons_.find(dropId);
    if (found == droppedWeapons_.end()) {
        fighter.player->Send(Hub::Game, weaponRemovedMessage);
        throw Refusal{eRtn_User_Weapon_Not_Enable};
    }
    const DroppedWeapon dropped = found->second;
    if (!CanPickUp(fighter, dropped, slot)) throw Refusal{eRtn_User_Weapon_Not_Enable};

    droppedWeapons_.erase(found);
    const EquipWeaponInfo weapon = GiveWeapon(fighter, dropped, slot);
    Broadcast(weaponRemovedMessage);
    const bool isTakenInHand = request.ISCW;
    if (isTakenInHand) SelectWeaponSlot(fighter, slot);
    ANS_GET_DROP_ITEM answer = WeaponMessage(weapon, dropped.magazine, dropped.reserve);
    answer.GUID = dropId;  // id of the dropped weapon
    answer.ISCW = isTakenInHand;
    return answer;
}

}  // namespace host
