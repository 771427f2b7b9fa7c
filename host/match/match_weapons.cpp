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

constexpr int kDroppedWeaponLifetime = 20;  // seconds that a weapon lies on the ground
constexpr float kRangeTolerance = 5;  // added to each weapon's range, because reported positions are late
constexpr int kMaxMapObjects = 100;

// Indices into Account::weaponStatistics. Each is the index of a number of hits. The next index has the
// number of all attacks, including those that missed.
constexpr int kHitsByClass[] = {10, 8, 6, 0, 2, 4};  // by weapon class, up to WEAPON_CLASS_MACHINEGUN
constexpr int kMeleeHits = 12;
constexpr int kThrownGrenades = 14;  // only the number of throws

// Remembers the last two players who have damaged the victim. If the last one kills him, the other gets an
// assist.
void RecordAssistCandidate(Fighter& victim, const Fighter& attacker) {
    const std::int64_t account = attacker.player->account.id;
    if (account == victim.lastAttackerAccount) return;
    victim.assistCandidateAccount = victim.lastAttackerAccount;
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
// replaced by starter items, which every player has. If the room allows only one class of weapons, he gets
// one of that class.
UserEquipData Match::LoadoutOf(const Player& player) const {
    const Account& account = player.account;
    const std::vector<Item> ownedItems = server_.accounts.LoadItems(account.id);
    const int activeLoadoutIndex = account.activeLoadout;
    const std::vector<std::int64_t> chosenUidsBySlot =
        server_.accounts.FindLoadouts(account.id).at(activeLoadoutIndex).ItemUidsBySlot();
    UserEquipData loadout;
    loadout.SetCharacter(CharacterOf(account, ownedItems));
    std::vector<int> itemsBySlot = ItemsBySlot(chosenUidsBySlot, ownedItems);
    if (const auto weaponClass = AllowedWeaponClass()) EnsureWeaponOfClass(*weaponClass, itemsBySlot);
    loadout.SetItemsBySlot(std::move(itemsBySlot));
    return loadout;
}

// Returns the ids of the items that the player has chosen for a loadout, with starter items in place of those
// that have expired.
std::vector<int> Match::ItemsBySlot(const std::vector<std::int64_t>& chosenUidsBySlot,
                                    const std::vector<Item>& ownedItems) const {
    std::vector<int> itemsBySlot(kSlotsPerLoadout);
    // Goes through the items from old to new, because the oldest expired item gets the first starter item.
    for (const Item& item : ownedItems)
        for (int slot = 0; slot < kSlotsPerLoadout; ++slot)
            if (chosenUidsBySlot[slot] == item.uid)
                itemsBySlot[slot] = ItemOrStarterItemIfExpired(slot, item, ownedItems, itemsBySlot);
    return itemsBySlot;
}

// Returns the item id of the player's character, or of a starter character if his own one has expired.
int Match::CharacterOf(const Account& account, const std::vector<Item>& ownedItems) const {
    const auto chosen = std::ranges::find(ownedItems, account.activeCharacterUid, &Item::uid);
    if (chosen == ownedItems.end()) return 0;
    return ReplaceIfExpired(*chosen, ownedItems, [&](int starter) {
        return server_.tables.ItemType(starter) == eItemCode::character;
    });
}

// Returns the id of the item that the player has chosen for the slot. If the item has expired, returns a
// starter item that fits into the slot and isn't in another one, or 0 if there is none.
int Match::ItemOrStarterItemIfExpired(int slot, const Item& chosenItem, const std::vector<Item>& ownedItems,
                                      const std::vector<int>& itemsBySlot) const {
    return ReplaceIfExpired(chosenItem, ownedItems, [&](int starter) {
        const bool isInOtherSlot = std::ranges::count(itemsBySlot, starter) > 0;
        return server_.tables.FitsSlot(starter, slot) && !isInOtherSlot;
    });
}

// Returns the item's id. If the item has expired, returns the first starter item that can replace it, or 0.
int Match::ReplaceIfExpired(const Item& item, const std::vector<Item>& ownedItems,
                            const std::function<bool(int starter)>& canReplace) const {
    if (!item.HasExpired(server_.UnixTime())) return item.id;
    for (const Item& owned : ownedItems)
        if (Accounts::IsStarter(owned) && canReplace(owned.id)) return owned.id;
    return 0;
}

bool Match::IsOfClass(int item, int weaponClass) const {
    const WeaponData* weapon = FindWeaponData(item);
    return weapon && weapon->Class == weaponClass;
}

// Returns the first weapon of that class in the item table, or null if there is none.
std::optional<int> Match::FirstWeaponOfClass(int weaponClass) const {
    for (const auto& row : server_.tables.items.Infos.Info)
        if (IsOfClass(row.ID, weaponClass)) return row.ID;
    return std::nullopt;
}

// In a room that allows only one class of weapons, gives a player who has none of that class the first one of
// the item table. Otherwise he would have only a knife. The weapon replaces the one in its slot, which the
// room doesn't allow anyway.
void Match::EnsureWeaponOfClass(int weaponClass, std::vector<int>& itemsBySlot) const {
    const auto isOfClass = [&](int item) { return IsOfClass(item, weaponClass); };
    if (std::ranges::any_of(itemsBySlot, isOfClass)) return;
    const std::optional<int> weapon = FirstWeaponOfClass(weaponClass);
    if (!weapon) return;
    // A valid slot even if the weapon table contains a wrong one.
    const int slot = std::clamp(FindWeaponData(*weapon)->TargetSlot, 0, kWeaponSlotCount - 1);
    itemsBySlot.at(slot) = *weapon;
}

std::vector<UserEquipData> Match::Loadouts() const {
    std::vector<UserEquipData> loadouts;
    for (const auto& fighter : fighters_) loadouts.push_back(fighter->loadout);
    return loadouts;
}

const WeaponData* Match::FindWeaponData(int item) const { return server_.tables.FindWeaponData(item); }

// Describes a weapon by its slot and the sizes of its full reserve and magazine.
EquipWeaponInfo Match::WeaponWithCapacity(int slot, int item) const {
    const auto ammo = server_.tables.StartingAmmo(item);
    return {slot, item, ammo.reserve, ammo.magazine};
}

Match::DroppedWeapon Match::DroppedWeaponWithFullAmmo(int item, std::optional<glm::vec3> position) const {
    const auto ammo = server_.tables.StartingAmmo(item);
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
        const int item = fighter.loadout.ItemsBySlot()[slot];
        const WeaponData* weapon = FindWeaponData(item);
        if (weapon && IsWeaponAllowed(*weapon)) weapons.push_back(WeaponWithCapacity(slot, item));
    }
    return weapons;
}

void Match::GiveStartingWeapons(Fighter& fighter) {
    fighter.weapons = StartingWeapons(fighter);
    if (!fighter.weapons.empty())
        fighter.activeSlot = fighter.weapons.front().Slot();  // the first weapon's slot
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
    push.weaponIndex = weapon ? weapon->WeaponId() : GameDefine::C4_ITEM_CODE;  // item id
    push.SetSlot(slot);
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
    return server_.tables.walls.HasLineOfSight(MapId(), attacker.position, victimPositions);
}

// Returns the enemy with that index, or null.
Fighter* Match::FindEnemy(const Fighter& attacker, int index) const {
    Fighter* const victim = FindByIndex(index);
    const bool isEnemy = victim && !victim->IsObserver() && AreEnemies(*victim, attacker);
    return isEnemy ? victim : nullptr;
}

// Takes a round out of the weapon, unless it is a knife. Returns false if the fighter can't attack with the
// weapon now.
bool Match::TrySpendAmmo(Fighter& fighter, int weaponId) {
    if (phase_ != Phase::Playing) return false;
    const WeaponData* weapon = FindWeaponData(weaponId);
    return weapon && fighter.TrySpendAmmo(weaponId, *weapon);
}

// Whether another player can be hurt by this one. In a raid, there are only monsters.
bool Match::HasEnemies(const Fighter& fighter) const {
    return std::ranges::any_of(fighters_, [&](const auto& other) { return AreEnemies(*other, fighter); });
}

// Returns when a reported attack takes effect, or null if it would have to wait too long. Other clients show
// movements late, so the attack waits until enemies see the attacker where he attacks, and can hit him there.
std::optional<Match::AttackTime> Match::ReserveAttackTime(Fighter& attacker, int weaponId) {
    const bool hasEnemies = HasEnemies(attacker);
    const double visibleToEnemiesAt = hasEnemies ? attacker.positionOnOtherClients.ArrivalTime() : 0;
    const int magazineSize = server_.tables.StartingAmmo(weaponId).magazine;
    const auto delay = attacker.ReserveAttackTime(weaponId, *FindWeaponData(weaponId), magazineSize,
                                                  visibleToEnemiesAt, Now());
    if (!delay) return std::nullopt;
    if (hasEnemies) attacker.positionOnOtherClients.StayForShot(Now() + *delay, Now());
    return AttackTime{.delay = *delay, .isLostOnDeath = visibleToEnemiesAt > Now()};
}

// Runs an action when an attack takes effect. An attacker who is killed before that still attacks, because on
// his screen the attack came first, unless his enemies never saw him where he attacked.
void Match::RunAtAttackTime(AttackTime attackTime, Fighter& attacker, FighterAction action) {
    if (attackTime.delay <= 0) return action(attacker);
    if (!attackTime.isLostOnDeath) return ScheduleInRound(attackTime.delay, attacker, std::move(action));
    ScheduleIfAlive(attackTime.delay, attacker, [this, action = std::move(action)](Fighter& fighter) {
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

// Handles a shot. The hits are checked at once, because later the server no longer knows the positions that
// the shooter has seen.
void Match::Fire(Fighter& shooter, const UPDATE_FIRE& report) {
    const int weaponId = report.weaponIndex;  // as in all reports of attacks, this is the weapon's item id
    if (!IsValidShot(report)) return;
    if (!TrySpendAmmo(shooter, weaponId)) return;
    const auto attackTime = ReserveAttackTime(shooter, weaponId);
    if (!attackTime) return;
    const std::vector<BulletHit> hits = FindValidHits(shooter, *FindWeaponData(weaponId), report);
    RunAtAttackTime(*attackTime, shooter, [this, report, hits](Fighter& currentShooter) {
        CarryOutShot(currentShooter, report, hits);
    });
}

// Shows a shot on the other clients, and damages the players whom it has hit.
void Match::CarryOutShot(Fighter& shooter, const UPDATE_FIRE& report, const std::vector<BulletHit>& hits) {
    const int weaponId = report.weaponIndex;
    BroadcastShot(shooter, report);
    CountHits(shooter, FindWeaponData(weaponId)->Class, hits.size(), report.bulletList.size());
    for (const BulletHit& hit : hits) {
        Fighter* const victim = FindByIndex(hit.victim);  // null if he has left meanwhile
        if (victim) DealDamage(*victim, shooter, hit.damage, weaponId, hit.hitBox);
    }
}

// Returns the enemies whom the reported shot has hit, and whom the shooter can see. Each of them is tested
// only once, because the search for walls is slow, and most pellets of a shotgun hit the same enemy.
std::set<const Fighter*> Match::FindVisibleEnemiesHit(const Fighter& shooter,
                                                      const UPDATE_FIRE& report) const {
    std::set<const Fighter*> victims;
    for (const auto& bullet : report.bulletList)
        if (const Fighter* victim = FindEnemy(shooter, bullet.hitCharIndex)) victims.insert(victim);
    std::erase_if(victims, [&](const Fighter* victim) { return !CanSee(shooter, *victim); });
    return victims;
}

// Returns the reported hits that are possible: of enemies in range who aren't behind a wall. `hitCharIndex`
// is the victim's index, and `hitNodeType` his hit box.
std::vector<Match::BulletHit> Match::FindValidHits(const Fighter& shooter, const WeaponData& weapon,
                                                   const UPDATE_FIRE& report) const {
    const std::set<const Fighter*> visibleVictims = FindVisibleEnemiesHit(shooter, report);
    std::vector<BulletHit> hits;
    for (const auto& bullet : report.bulletList) {
        const Fighter* victim = FindByIndex(bullet.hitCharIndex);
        if (!victim || !visibleVictims.contains(victim)) continue;
        // The shooter may have seen the victim at an older position.
        const double distance = victim->MinRecentDistanceTo(shooter.position, Now());
        if (distance > weapon.Range + kRangeTolerance) continue;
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
void Match::ApplyKnifeAttack(Fighter& attacker, const UPDATE_KNIFE_ATTACK& report,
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

// Handles a melee attack. Whether it hits is decided at once, as for shots.
void Match::AttackWithKnife(Fighter& attacker, const UPDATE_KNIFE_ATTACK& report) {
    const int weaponId = report.weaponIndex;
    if (!TrySpendAmmo(attacker, weaponId)) return;
    const WeaponData& weapon = *FindWeaponData(weaponId);
    if (weapon.Class != WEAPON_CLASS_STRIKE) return;
    const auto attackTime = ReserveAttackTime(attacker, weaponId);
    if (!attackTime) return;
    const std::optional<double> damage = KnifeDamage(attacker, weapon, report);
    RunAtAttackTime(*attackTime, attacker, [this, report, damage](Fighter& currentAttacker) {
        ApplyKnifeAttack(currentAttacker, report, damage);
    });
}

// ---- grenades and launchers ----

// Whether a projectile can start at that position, which has to be near the player and not behind a wall.
bool Match::CanFireFrom(const Fighter& shooter, const glm::vec3& position) const {
    constexpr float kMaxDistance = 8;  // from his feet; he may have fallen since his last reported position
    return glm::distance(position, shooter.position) <= kMaxDistance &&
           server_.tables.walls.HasLineOfSightFromPoint(MapId(), position, {&shooter.position, 1});
}

SYNC_THROW_GRENADE Match::GrenadeThrownMessage(const Fighter& thrower, const UPDATE_THROW_GRENADE& report) {
    SYNC_THROW_GRENADE message;
    message.charIndex = static_cast<std::int16_t>(thrower.index);
    message.weaponIndex = report.weaponIndex;
    message.shotPos = report.shotPos;
    message.shotVel = report.shotVel;
    return message;
}

// Handles a thrown grenade. The thrower's own client creates the grenade only when it gets the message back,
// and then reports whom it hits.
void Match::ThrowGrenade(Fighter& thrower, const UPDATE_THROW_GRENADE& report) {
    const int grenadeId = report.weaponIndex;  // item id
    const WeaponData* grenade = FindWeaponData(grenadeId);
    if (!grenade || grenade->Class != WEAPON_CLASS_THROWN) return;
    if (!TrySpendAmmo(thrower, grenadeId)) return;
    if (!CanFireFrom(thrower, report.shotPos)) return;  // checked last, because the search for walls is slow

    thrower.RememberThrownGrenade(grenadeId, *grenade, report.shotVel, Now());
    ++thrower.attackStats[kThrownGrenades];
    Broadcast(GrenadeThrownMessage(thrower, report));  // also to the thrower
}

void Match::HitWithGrenade(Fighter& thrower, const UPDATE_HIT_GRENADE& report) {
    DamageByExplosion(thrower, report.weaponIndex, report.boomPos, report.hitCharIndex);
}

// Handles a shot with a launcher. The client reports the explosion separately.
void Match::FireLauncher(Fighter& shooter, const UPDATE_FIRE_LAUNCHER& report) {
    const int weaponId = report.WeaponId();
    const glm::vec3 start = report.Start(), target = report.Target();
    if (!IsLauncher(weaponId)) return;
    if (!TrySpendAmmo(shooter, weaponId)) return;
    const auto attackTime = ReserveAttackTime(shooter, weaponId);
    if (!attackTime) return;
    if (!CanFireFrom(shooter, start)) return;  // checked last, because the search for walls is slow
    RunAtAttackTime(*attackTime, shooter, [this, weaponId, start, target](Fighter& currentShooter) {
        LaunchProjectile(currentShooter, weaponId, start, target);
    });
}

bool Match::IsLauncher(int weaponId) const {
    const WeaponData* weapon = FindWeaponData(weaponId);
    return weapon && weapon->Class == WEAPON_CLASS_LAUNCHER;
}

// Shows a launcher's shot on the other clients. `target` is where the shooter has aimed.
void Match::BroadcastLaunch(const Fighter& shooter, int weaponId, const glm::vec3& start,
                            const glm::vec3& target) {
    SYNC_FIRE_LAUNCHER message;
    message.SetShooterIndex(shooter.index);
    message.SetShot(weaponId, start, target);
    Broadcast(message, shooter.player);
}

// Creates a launcher's projectile, and shows the shot on the other clients.
void Match::LaunchProjectile(Fighter& shooter, int weaponId, const glm::vec3& start,
                             const glm::vec3& target) {
    const WeaponData& launcher = *FindWeaponData(weaponId);
    const auto path = server_.tables.walls.ProjectilePath(MapId(), launcher.TrajectoryTo(start, target));
    shooter.LaunchProjectile(weaponId, launcher, path, Now());
    BroadcastLaunch(shooter, weaponId, start, target);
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
    push.SetShooterIndex(shooter.index);
    push.SetPosition(explosionPosition);
    push.SetHitPlayers(victims);
    Broadcast(push, shooter.player);
}

// Handles the report that a launcher's projectile has exploded.
void Match::HandleExplosion(Fighter& shooter, const UPDATE_EXPLOSION_LAUNCHER& report) {
    const int weaponId = report.WeaponId();
    const bool hasFiredWeapon = shooter.weaponStates.contains(weaponId);
    if (!IsLauncher(weaponId) || !hasFiredWeapon) return;

    // The server delays shots that arrive too early. Then the explosion waits, too, so that it comes after
    // its shot.
    const double secondsUntilShot =
        shooter.LastScheduledShotTime(weaponId, *FindWeaponData(weaponId)) - Now();
    if (secondsUntilShot > 0)
        return ScheduleInRound(secondsUntilShot, shooter,
                               [this, report](Fighter& fighter) { HandleExplosion(fighter, report); });
    ApplyExplosion(shooter, report);
}

// Shows the explosion of a launcher's projectile on the other clients, and damages its victims.
void Match::ApplyExplosion(Fighter& shooter, const UPDATE_EXPLOSION_LAUNCHER& report) {
    const int weaponId = report.WeaponId();
    const glm::vec3 explosionPosition = report.Position();
    Projectile* const projectile = shooter.FindProjectileToExplode(weaponId, explosionPosition, Now());
    if (!projectile) return;  // no shot fits the report
    projectile->hasExploded = true;
    const std::vector<std::int16_t> victims = OnlyPresentFighters(report.HitPlayers());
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
    return !server_.tables.walls.HasLineOfSightFromPoint(MapId(), explosionPosition, victimPositions);
}

// Checks reported damage again when the attacker's next projectile explodes. A victim waits only once for
// each projectile, so that this comes to an end.
void Match::RetryDamageAtNextExplosion(Fighter& attacker, int weaponId, const glm::vec3& explosionPosition,
                                       int victimIndex) {
    RunAtNextExplosionOf(attacker, victimIndex, [=, this](Fighter& thrower) {
        DamageByExplosion(thrower, weaponId, explosionPosition, victimIndex);
    });
}

// Damages a player whom an explosion has hit on the attacker's client, unless he is behind a wall. The report
// can arrive before the projectile explodes on the server. Then it is checked again at the explosion.
void Match::DamageByExplosion(Fighter& attacker, int weaponId, const glm::vec3& explosionPosition,
                              int victimIndex) {
    Fighter* const victim = FindByIndex(victimIndex);
    if (phase_ != Phase::Playing || !victim || victim->IsObserver()) return;
    if (!attacker.TryRecordExplosionHit(weaponId, explosionPosition, victimIndex, Now()))
        return RetryDamageAtNextExplosion(attacker, weaponId, explosionPosition, victimIndex);

    const WeaponData& weapon = *FindWeaponData(weaponId);
    if (IsBehindWall(*victim, explosionPosition, attacker, weapon)) return;
    const double damage = ExplosionDamageTo(*victim, explosionPosition, attacker, weapon);
    DealDamage(*victim, attacker, damage, weaponId, kBodyHitBox);
}

// Returns the damage by an explosion at that distance, which is lower for the attacker and his team mates.
double Match::ExplosionDamageTo(const Fighter& victim, const glm::vec3& explosionPosition,
                                const Fighter& attacker, const WeaponData& weapon) const {
    const double damage = weapon.ExplosionDamage(victim.MinRecentDistanceTo(explosionPosition, Now()));
    const bool isFriendlyFire = &victim == &attacker || !AreEnemies(victim, attacker);
    return isFriendlyFire ? damage * DamageRules::FriendlyFireFactor(DamageRules::AttackKind::Explosion)
                          : damage;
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
    for (const int itemId : fighter.loadout.ItemsBySlot()) {
        const auto* item = server_.tables.items.GetItem(itemId);
        if (!item) continue;
        const int costumeId = item->LinkID;
        const auto* costume = server_.tables.costumes.GetItem(costumeId);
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
int Match::ReduceArmourAndHealth(Fighter& victim, int hitBox, double damage,
                                 DamageRules::AttackKind kind) const {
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

// Tells all clients that a fighter was hurt, and how much health and armour he has left. `attacker` is the
// index of a fighter, or the id of a monster.
void Match::BroadcastDamage(const Fighter& victim, int attacker, int weaponId, int hitBox, int lostHealth) {
    SYNC_DAMAGE message;
    message.victimCharIndex = static_cast<std::int16_t>(victim.index);
    message.attackerIndex = static_cast<std::int16_t>(attacker);
    message.damage = static_cast<std::int16_t>(lostHealth);
    message.hitNodeType = static_cast<std::int16_t>(hitBox);
    message.health = static_cast<std::int16_t>(victim.health);
    message.SetWeapon(weaponId);
    message.SetArmour(victim.armour);
    Broadcast(message);
}

// Damages a fighter, tells all clients, and kills him if no health is left. Every attack of a player on
// another one calls this function, so that protection after a spawn, armour and assists work the same for all
// of them.
void Match::DealDamage(Fighter& victim, Fighter& attacker, double damage, int weaponId, int hitBox) {
    if (damage <= 0 || !victim.isAlive || Now() < victim.invulnerableUntil) return;
    RecordAssistCandidate(victim, attacker);
    const int lostHealth = ReduceArmourAndHealth(victim, hitBox, damage, AttackKindOf(weaponId));
    BroadcastDamage(victim, attacker.index, weaponId, hitBox, lostHealth);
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
    death.DroppedWeapon() = DropWeaponOnDeath(victim);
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

// Drops a dead player's first gun, and returns the drop for the message about his death. Without a gun, the
// result has no item id, but clients expect its other values all the same.
DropItem Match::DropWeaponOnDeath(const Fighter& victim) {
    constexpr int kNoWeapon = 0;
    const int dropId = nextDropId_++;
    const EquipWeaponInfo* gun = victim.FirstGun();
    if (gun)
        AddDroppedWeapon(dropId, {.item = gun->WeaponId(),
                                  .magazine = gun->MagazineSize(),
                                  .reserve = gun->ReserveAmmo(),
                                  .position = victim.position});
    return DropMessage(dropId, gun ? gun->WeaponId() : kNoWeapon, kDroppedWeaponLifetime,
                       FallPathFrom(victim.position));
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
        if (fighter->player->account.id == victim.assistCandidateAccount && !isInvolved &&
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
    const int objectNumber = report.ObjectNumber();
    if (objectNumber < 0 || objectNumber >= kMaxMapObjects) return;
    const bool isNewlyBroken = brokenObjects_.insert(objectNumber).second;  // several shots can hit it
    if (!isNewlyBroken) return;
    SYNC_BREAK_OBJECT push;
    push.SetObjectNumber(objectNumber);
    Broadcast(push, fighter.player);
}

SYNC_USE_OBJECT Match::ObjectSwitchedMessage(int objectNumber, bool isOn) {
    SYNC_USE_OBJECT message;
    message.SetObjectNumber(objectNumber);
    message.SetState(isOn ? 1 : 0);
    return message;
}

// Switches an object, for example a crane that moves up and down, and tells all clients.
void Match::SwitchObject(Fighter& fighter, const UPDATE_USE_OBJECT& report) {
    constexpr RateLimit kLimit{.burst = 3, .secondsPerUse = 2};  // more than unmodified clients send
    const int objectNumber = report.ObjectNumber();
    const bool isOn = report.State() != 0;
    if (objectNumber < 0 || objectNumber >= kMaxMapObjects) return;
    if (!server_.rateLimiter.TryConsume(kLimit, "switched objects of " + fighter.player->account.secretKey))
        return;
    const bool wasOn = switchedOnObjects_.contains(objectNumber);
    if (isOn == wasOn) return;  // two players have pressed the button at the same time
    if (isOn)
        switchedOnObjects_.insert(objectNumber);
    else
        switchedOnObjects_.erase(objectNumber);
    // Also to the sender, so that all clients get the same changes in the same order.
    Broadcast(ObjectSwitchedMessage(objectNumber, isOn));
}

// ---- dropped weapons ----

// Tells clients that a weapon on the ground, or a box, isn't there any more.
SYNC_REMOVE_DROP_ITEM Match::DropRemovedMessage(int dropId) {
    SYNC_REMOVE_DROP_ITEM message;
    message.SetItemUid(dropId);
    return message;
}

// Lets a weapon lie on the ground for some time, so that players can pick it up.
void Match::AddDroppedWeapon(int dropId, DroppedWeapon weapon) {
    constexpr double kFallTime = 3;  // seconds; clients start counting when the weapon has come to rest
    weapon.disappearsAt = Now() + kDroppedWeaponLifetime;
    droppedWeapons_[dropId] = weapon;
    ScheduleInRound(kDroppedWeaponLifetime + kFallTime, [this, dropId] {
        const bool wasPickedUp = droppedWeapons_.erase(dropId) == 0;
        if (!wasPickedUp) Broadcast(DropRemovedMessage(dropId));  // slow clients would show it for longer
    });
}

// Returns the ammunition that is dropped together with a weapon: what the client reports, but no more than
// the fighter has left for it.
Match::DroppedAmmo Match::LimitDroppedAmmo(const UPDATE_DROP_ITEM& report, const EquipWeaponInfo& weapon,
                                           int remainingAmmo) {
    const int reportedMagazine = report.MagazineAmmo(), reportedReserve = report.ReserveAmmo();
    const int magazineSize = weapon.MagazineSize(), maxReserve = weapon.ReserveAmmo();
    const int magazineAmmo = std::clamp(reportedMagazine, 0, std::min(magazineSize, remainingAmmo));
    const int reserveAmmo =
        std::clamp(reportedReserve, 0, std::min(maxReserve, remainingAmmo - magazineAmmo));
    return {.magazine = magazineAmmo, .reserve = reserveAmmo};
}

// Returns the message that tells all clients which weapon the fighter has dropped, and which one he holds
// now. Clients let the weapon fall from the reported position, unless that is too far from the fighter.
SYNC_DROP_ITEM Match::WeaponDroppedMessage(const Fighter& fighter, const UPDATE_DROP_ITEM& report, int dropId,
                                           int droppedWeaponId) {
    const int droppedSlot = report.DroppedSlot(), newSlot = report.NewSlot();
    const EquipWeaponInfo* newWeapon = fighter.WeaponInSlot(newSlot);
    const glm::vec3 reportedStart = report.pos.Position();
    const bool isWithinReach = glm::distance(reportedStart, fighter.position) <= kItemReach;
    const InGamePos dropPath = isWithinReach ? report.pos : FallPathFrom(fighter.position);
    SYNC_DROP_ITEM message;
    message.charIndex = static_cast<std::int16_t>(fighter.index);
    message.SetNewWeapon(newWeapon ? newWeapon->WeaponId() : 0, newSlot);
    message.SetDroppedWeapon(DropMessage(dropId, droppedWeaponId, kDroppedWeaponLifetime, dropPath),
                             droppedSlot);
    return message;
}

// Puts a weapon of the fighter on the ground, with its ammunition, while he changes to another weapon.
void Match::DropWeapon(Fighter& fighter, const UPDATE_DROP_ITEM& report) {
    // Until the client has handled a respawn, its reports are about the weapons that the player had before.
    if (!fighter.isAlive || !fighter.hasConfirmedSpawn) return;
    const int droppedSlot = report.DroppedSlot(), newSlot = report.NewSlot();
    const auto weapon = std::ranges::find(fighter.weapons, droppedSlot, &EquipWeaponInfo::Slot);
    if (weapon == fighter.weapons.end()) return;
    const int weaponId = weapon->WeaponId();
    int& remainingAmmo = fighter.ammo[weaponId];  // shared with the same weapon in another slot
    const auto [magazineAmmo, reserveAmmo] = LimitDroppedAmmo(report, *weapon, remainingAmmo);
    remainingAmmo -= magazineAmmo + reserveAmmo;
    const int dropId = nextDropId_++;
    Broadcast(WeaponDroppedMessage(fighter, report, dropId, weaponId));
    AddDroppedWeapon(
        dropId,
        {.item = weaponId, .magazine = magazineAmmo, .reserve = reserveAmmo, .position = fighter.position});
    fighter.weapons.erase(weapon);
    fighter.activeSlot = newSlot;  // if the slot is empty, the fighter has no weapon in hand
}

// Creates the message that tells a client about a weapon of its player, with the rounds in it.
ANS_GET_DROP_ITEM Match::WeaponMessage(const EquipWeaponInfo& weapon, int magazine, int reserve) {
    ANS_GET_DROP_ITEM message;
    message.SetWeapon(weapon.WeaponId(), weapon.Slot());
    message.SetAmmo(magazine, reserve, weapon.MagazineSize());
    return message;
}

// Whether the fighter can pick the weapon up into that slot. A weapon without a position lies at a spawn
// point that only clients know, so that its distance can't be checked.
bool Match::CanPickUp(const Fighter& fighter, const DroppedWeapon& weapon, int slot) const {
    const bool fits = slot >= 0 && slot < kWeaponSlotCount && server_.tables.FitsSlot(weapon.item, slot);
    const bool isInReach = !weapon.position || glm::distance(*weapon.position, fighter.position) < kItemReach;
    return fighter.isAlive && fits && isInReach;
}

// Puts a weapon from the ground into a slot of the fighter, with the rounds that are left in it. The old
// weapon of that slot is gone.
EquipWeaponInfo Match::ReplaceWeapon(Fighter& fighter, int slot, const DroppedWeapon& dropped) const {
    // Two weapons of the same kind share their rounds.
    const bool hasSameWeapon = fighter.FindWeapon(dropped.item) != nullptr;
    if (!hasSameWeapon) fighter.ammo[dropped.item] = 0;
    fighter.ammo[dropped.item] += dropped.magazine + dropped.reserve;
    fighter.magazineAmmo[dropped.item] = dropped.magazine;
    const EquipWeaponInfo weapon = WeaponWithCapacity(slot, dropped.item);
    fighter.SetWeapon(weapon);
    return weapon;
}

// Gives the fighter a weapon from the ground, and removes it there on all clients. The old weapon in that
// slot is lost.
ANS_GET_DROP_ITEM Match::PickUpWeapon(Fighter& fighter, const REQ_GET_DROP_ITEM& request) {
    const int dropId = request.ItemUid(), slot = request.Slot();
    const bool shouldSwitchToWeapon = request.IsTakenInHand();
    const auto found = droppedWeapons_.find(dropId);
    if (found == droppedWeapons_.end()) {
        // Another player was faster, but this client still shows the weapon.
        fighter.player->Send(Hub::Game, DropRemovedMessage(dropId));
        throw RequestError{eRtn_User_Weapon_Not_Enable};
    }
    const DroppedWeapon droppedWeapon = found->second;
    if (!CanPickUp(fighter, droppedWeapon, slot)) throw RequestError{eRtn_User_Weapon_Not_Enable};

    droppedWeapons_.erase(found);
    const EquipWeaponInfo weapon = ReplaceWeapon(fighter, slot, droppedWeapon);
    Broadcast(DropRemovedMessage(dropId));
    if (shouldSwitchToWeapon) SelectWeaponSlot(fighter, slot);
    ANS_GET_DROP_ITEM answer = WeaponMessage(weapon, droppedWeapon.magazine, droppedWeapon.reserve);
    answer.SetItemUid(dropId);
    answer.SetTakenInHand(shouldSwitchToWeapon);
    return answer;
}

}  // namespace host
