// What everybody has in his hands, shots, stabs and grenades, and weapons that lie about.
#include <glm/geometric.hpp>

#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/game_define.h"
#include "client/net/protocol/round_protocol.h"
#include "host/match/match.h"
#include "host/methods.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using QivServerCommon::Protocol::Define::GameDefine;
namespace MaliciousClients = QivData::DamageRules;

namespace host {

namespace {

constexpr int kDropLives = 20;    // seconds
constexpr float kReachSlack = 5;  // positions are a moment old
constexpr int kHead = static_cast<int>(eHitBoxType::Head);

// Places in the record of weapons. Of most classes it counts what hit, and behind it all.
constexpr int kShotsByClass[] = {10, 8, 6, 0, 2, 4};
constexpr int kStabs = 12, kThrows = 14;

}  // namespace

// ---- what everybody has ----

// The items of his current bag. For one that has run out he gets what everybody has.
UserEquipData Match::KitOf(const Player& player) const {
    const Account& account = player.account;
    const auto bag = realm_.accounts.InBags(account.id).at(account.bag);
    const auto owned = realm_.accounts.Items(account.id);
    const auto usable = [&](const Item& item, const auto& fits) {
        if (!item.HasEnded(realm_.UnixTime())) return item.id;
        const auto usual = std::ranges::find_if(
            owned, [&](const Item& one) { return Accounts::IsStarter(one) && fits(one.id); });
        return usual == owned.end() ? 0 : usual->id;
    };
    UserEquipData kit;
    for (const Item& item : owned) {
        if (item.uid == account.character)
            kit.CID = usable(item, [&](int id) { return realm_.tables.KindOf(id) == eItemCode::character; });
        for (int slot = 0; slot < kBagSlots; ++slot)
            if (bag.UID[slot] == item.uid)
                kit.BID[slot] = usable(item, [&](int id) {
                    return realm_.tables.Fits(id, slot) && std::ranges::count(kit.BID, id) == 0;
                });
    }

    // Who has no weapon of the one class that counts here is lent one.
    const auto& rules = room_.info.RO;
    const auto counts = [&](int item) {
        const auto* row = WeaponRow(item);
        return row && row->Class == rules.SPWT;
    };
    if (!rules.SPW || std::ranges::any_of(kit.BID, counts)) return kit;
    const auto& items = realm_.tables.items.Infos.Info;
    const auto lent = std::ranges::find_if(items, counts, &QivData::ItemInfoTable::Info::ID);
    if (lent != items.end())
        kit.BID.at(std::clamp(WeaponRow(lent->ID)->TargetSlot, 0, kWeaponSlots - 1)) = lent->ID;
    return kit;
}

std::vector<UserEquipData> Match::Kits() const {
    std::vector<UserEquipData> kits;
    for (const auto& fighter : fighters_) kits.push_back(fighter->kit);
    return kits;
}

const Weapon* Match::WeaponRow(int item) const { return realm_.tables.WeaponRow(item); }

EquipWeaponInfo Match::Loaded(int slot, int item) const {
    const auto rounds = realm_.tables.StartingAmmo(item);
    return {slot, item, rounds.reserve, rounds.magazine};
}

Match::Dropped Match::Lying(int item, std::optional<glm::vec3> place) const {
    const auto rounds = realm_.tables.StartingAmmo(item);
    return {item, rounds.magazine, rounds.reserve, place};
}

// Some matches are for one class of weapons and knives.
bool Match::Allows(const Weapon& weapon) const {
    const auto& rules = room_.info.RO;
    return weapon.Class == WEAPON_CLASS_STRIKE || !rules.SPW || weapon.Class == rules.SPWT;
}

std::vector<EquipWeaponInfo> Match::WeaponsOf(const Fighter& fighter) const {
    std::vector<EquipWeaponInfo> weapons;
    for (int slot = 0; slot < kWeaponSlots; ++slot) {
        const int item = fighter.kit.BID[slot];
        const auto* row = WeaponRow(item);
        if (row && Allows(*row)) weapons.push_back(Loaded(slot, item));
    }
    return weapons;
}

void Match::Arm(Fighter& fighter) {
    fighter.weapons = WeaponsOf(fighter);
    if (!fighter.weapons.empty()) fighter.activeSlot = fighter.weapons.front().ES;
    fighter.RefillAmmo();
}

void Match::TakeInHand(Fighter& from, int slot) {
    const auto* weapon = from.WeaponIn(slot);
    const bool isBomb = slot == kWeaponSlots && from.index == Carrier();
    if (!weapon && !isBomb) return;
    from.activeSlot = slot;
    SYNC_WEAPON_INFO push;
    push.charIndex = static_cast<std::int16_t>(from.index);
    push.weaponIndex = weapon ? weapon->WID : GameDefine::C4_ITEM_CODE;
    push.WS = slot;
    Broadcast(push);
}

// ---- attacks ----

void Match::CountAttack(Fighter& from, int kind, std::size_t hits, std::size_t all) {
    const bool isShot = kind >= 0 && kind < std::ssize(kShotsByClass);
    if (!isShot && kind != WEAPON_CLASS_STRIKE) return;
    const int place = isShot ? kShotsByClass[kind] : kStabs;
    from.weaponLog[place] += static_cast<int>(hits);
    from.weaponLog[place + 1] += static_cast<int>(all);
}

void Match::ShowFire(Fighter& shooter, const UPDATE_FIRE& notice) {
    Relay<SYNC_FIRE>(shooter, [&](auto& push) {
        push.weaponIndex = notice.weaponIndex;
        push.shotCount = notice.shotCount;
        for (const auto& bullet : notice.bulletList) push.shotDirList.push_back(bullet.shotDir);
    });
}

// Whether no wall was between them. Whoever attacks says first where he is.
bool Match::CanSee(const Fighter& from, const Fighter& victim) const {
    return realm_.tables.walls.HasLineOfSight(room_.info.MI, from.position,
                                              victim.RecentPositions(from.NetworkDelay(), Now()));
}

const Weapon* Match::Use(Fighter& from, int item) {
    const auto* row = phase_ == Phase::Playing ? WeaponRow(item) : nullptr;
    return row && from.Use(item, *row) ? row : nullptr;
}

// When an attack that has just arrived comes out. Whom it hits is asked only after that: walls are dear to
// ask, and of a flood of attacks few come out.
std::optional<Match::ShotTiming> Match::TimeShot(Fighter& from, int item) {
    const bool isWatched =
        std::ranges::any_of(fighters_, [&](const auto& other) { return AreEnemies(*other, from); });
    const double arrives = isWatched ? from.interpolated.Arrives() : 0;
    const auto wait =
        from.ScheduleShot(item, *WeaponRow(item), realm_.tables.StartingAmmo(item).magazine, arrives, Now());
    if (!wait) return std::nullopt;
    if (isWatched) from.interpolated.ShootsUntil(Now() + *wait, Now());
    return ShotTiming{.wait = *wait, .isSeen = arrives <= Now()};
}

// Whoever dies while it has to wait for its turn has fired it before. But nobody fires where his enemies
// never saw him; monsters aren't asked.
void Match::AtShotTime(ShotTiming turn, Fighter& from, std::function<void(Fighter& from)> shoot) {
    if (turn.wait > 0 && turn.isSeen) return InThisRound(turn.wait, from, std::move(shoot));
    InThisLife(turn.wait, from, [this, shoot = std::move(shoot)](Fighter& still) {
        if (phase_ == Phase::Playing) shoot(still);
    });
}

void Match::AtNextExplosion(Fighter& from, int victim, std::function<void(Fighter& from)> hurt) {
    if (const auto wait = from.TimeToExplosion(victim, Now())) InThisRound(*wait, from, std::move(hurt));
}

bool Match::IsPossible(const UPDATE_FIRE& notice) const {
    const auto* gun = WeaponRow(notice.weaponIndex);
    return gun && std::ssize(notice.bulletList) <= std::max(gun->ShotsPerAmmo, 1);
}

void Match::Fire(Fighter& from, const UPDATE_FIRE& notice) {
    const auto* gun = IsPossible(notice) ? Use(from, notice.weaponIndex) : nullptr;
    const auto turn = gun ? TimeShot(from, notice.weaponIndex) : std::nullopt;
    if (!turn) return;

    struct Hit {
        int victim, node;
        double damage;
    };
    std::vector<Hit> hits;
    std::map<int, bool> isOpen;  // the way to each: of many pellets, most go to the same one
    for (const auto& bullet : notice.bulletList) {
        const Fighter* victim = At(bullet.hitCharIndex);
        if (!victim || victim->team == kObserverTeam || !AreEnemies(*victim, from)) continue;
        const double distance = victim->GapTo(from.position, Now());
        if (distance > gun->Range + kReachSlack) continue;
        const auto [way, isNew] = isOpen.try_emplace(victim->index);
        if (isNew) way->second = CanSee(from, *victim);
        if (way->second)
            hits.push_back({victim->index, bullet.hitNodeType, gun->DamageAt(distance, bullet.hitNodeType)});
    }
    AtShotTime(*turn, from, [this, hits, notice, kind = gun->Class](Fighter& shooter) {
        ShowFire(shooter, notice);
        CountAttack(shooter, kind, hits.size(), notice.bulletList.size());
        for (const Hit& hit : hits)
            if (Fighter* victim = At(hit.victim))
                Hurt(*victim, shooter, hit.damage, notice.weaponIndex, hit.node);
    });
}

void Match::Stab(Fighter& from, const UPDATE_KNIFE_ATTACK& notice) {
    const auto* row = Use(from, notice.weaponIndex);
    const auto turn =
        row && row->Class == WEAPON_CLASS_STRIKE ? TimeShot(from, notice.weaponIndex) : std::nullopt;
    if (!turn) return;
    const Fighter* victim = At(notice.hitCharIndex);
    const bool hits =
        victim && victim->team != kObserverTeam && AreEnemies(*victim, from) &&
        victim->GapTo(from.position, Now()) <= row->MeleeRange(notice.attackType) + kReachSlack &&
        CanSee(from, *victim);
    const double damage = hits ? row->MeleeDamage(notice.attackType, notice.hitNodeType) : 0;
    AtShotTime(*turn, from, [this, notice, hits, damage](Fighter& attacker) {
        Relay<SYNC_KNIFE_ATTACK>(attacker, [&](auto& push) {
            push.attackType = notice.attackType;
            push.weaponIndex = notice.weaponIndex;
        });
        CountAttack(attacker, WEAPON_CLASS_STRIKE, hits, 1);
        if (Fighter* victim = hits ? At(notice.hitCharIndex) : nullptr)
            Hurt(*victim, attacker, damage, notice.weaponIndex, notice.hitNodeType);
    });
}

// Whether what he throws or fires can begin there.
bool Match::IsAtHand(const Fighter& from, const glm::vec3& start) const {
    constexpr float kFar = 8;  // from his feet, if he has fallen on since the last news of him
    return glm::distance(start, from.position) <= kFar &&
           realm_.tables.walls.HasLineOfSightFromPoint(room_.info.MI, start, {&from.position, 1});
}

// To the thrower as well: only his own copy says whom it hits.
void Match::Throw(Fighter& from, const UPDATE_THROW_GRENADE& notice) {
    const auto* row = WeaponRow(notice.weaponIndex);
    if (!row || row->Class != WEAPON_CLASS_THROWN || !Use(from, notice.weaponIndex) ||
        !IsAtHand(from, notice.shotPos))
        return;
    from.Throw(notice.weaponIndex, *row, notice.shotVel, Now());
    ++from.weaponLog[kThrows];
    SYNC_THROW_GRENADE push;
    push.charIndex = static_cast<std::int16_t>(from.index);
    push.weaponIndex = notice.weaponIndex;
    push.shotPos = notice.shotPos;
    push.shotVel = notice.shotVel;
    Broadcast(push);
}

void Match::HitByGrenade(Fighter& from, const UPDATE_HIT_GRENADE& notice) {
    HurtByBlast(from, notice.weaponIndex, notice.boomPos, notice.hitCharIndex);
}

void Match::FireLauncher(Fighter& from, const UPDATE_FIRE_LAUNCHER& notice) {
    const auto* row = WeaponRow(notice.WI);
    if (!row || row->Class != WEAPON_CLASS_LAUNCHER || !Use(from, notice.WI)) return;
    const auto turn = TimeShot(from, notice.WI);
    if (!turn || !IsAtHand(from, notice.SP)) return;
    AtShotTime(*turn, from, [this, notice, row](Fighter& shooter) {
        const auto way =
            realm_.tables.walls.ProjectilePath(room_.info.MI, row->TrajectoryTo(notice.SP, notice.DP));
        shooter.Launch(notice.WI, *row, way, Now());
        SYNC_FIRE_LAUNCHER push;
        push.CI = static_cast<std::int16_t>(shooter.index);
        push.WI = notice.WI;
        push.SP = notice.SP;
        push.DP = notice.DP;
        Broadcast(push, shooter.player);
    });
}

void Match::BlowUp(Fighter& from, const UPDATE_EXPLOSION_LAUNCHER& notice) {
    // A slow line may have brought it together with the shot, whose turn hasn't come.
    const auto gun = from.weaponStates.find(notice.WI);
    const auto* row = WeaponRow(notice.WI);
    if (!row || row->Class != WEAPON_CLASS_LAUNCHER || gun == from.weaponStates.end()) return;
    const double wait = gun->second.nextShotAt - ShotInterval(*row) - Now();
    if (wait > 0) return InThisRound(wait, from, [this, notice](Fighter& still) { BlowUp(still, notice); });
    const auto rocket = std::ranges::find_if(from.projectiles, [&](const Projectile& one) {
        return one.item == notice.WI && !one.isSeen && one.CanExplodeAt(notice.EP, Now());
    });
    if (rocket == from.projectiles.end()) return;
    rocket->isSeen = true;
    SYNC_EXPLOSION_LAUNCHER push;
    push.CI = static_cast<std::int16_t>(from.index);
    push.EP = notice.EP;
    for (const auto& fighter : fighters_)
        if (std::ranges::count(notice.CIL, fighter->index) > 0)
            push.CIL.push_back(static_cast<std::int16_t>(fighter->index));
    Broadcast(push, from.player);
    for (const int index : push.CIL) HurtByBlast(from, notice.WI, notice.EP, index);
}

void Match::HurtByBlast(Fighter& from, int item, const glm::vec3& place, int index) {
    Fighter* victim = At(index);
    if (phase_ != Phase::Playing || !victim || victim->team == kObserverTeam) return;
    if (!from.Explodes(item, place, index, Now()))
        return AtNextExplosion(from, index,
                               [=, this](Fighter& still) { HurtByBlast(still, item, place, index); });
    const auto& row = *WeaponRow(item);
    if (row.Class == WEAPON_CLASS_LAUNCHER &&  // a grenade may lie half in the ground
        !realm_.tables.walls.HasLineOfSightFromPoint(room_.info.MI, place,
                                                     victim->RecentPositions(from.NetworkDelay(), Now())))
        return;
    const bool isOwn = victim == &from || !AreEnemies(*victim, from);
    const double damage = row.ExplosionDamage(victim->GapTo(place, Now()));
    Hurt(*victim, from,
         isOwn ? damage * MaliciousClients::FriendlyFireFactor(MaliciousClients::AttackKind::Explosion)
               : damage,
         item, kBody);
}

void Match::Fall(Fighter& from, const UPDATE_SUICIDE&) {
    if (phase_ == Phase::Playing && from.isAlive) Die(from);
}

void Match::Die(Fighter& victim) { Kill(victim, victim, 0, kBody); }

// What he wears there and takes a part of each hit.
const QivData::CostumeTable::Info* Match::ArmourOf(const Fighter& fighter, eEquipSlot slot) const {
    for (const int worn : fighter.kit.BID) {
        const auto* item = realm_.tables.items.GetItem(worn);
        const auto* costume = item ? realm_.tables.costumes.GetItem(item->LinkID) : nullptr;
        if (costume && eEquipSlot{costume->EquipSlot} == slot &&
            MaliciousClients::AbsorbedFraction(*costume) > 0)
            return costume;
    }
    return nullptr;
}

bool Match::IsArmoured(const Fighter& fighter) const {
    return ArmourOf(fighter, eEquipSlot::HELMET) || ArmourOf(fighter, eEquipSlot::ARMOR) ||
           ArmourOf(fighter, eEquipSlot::BOOT);
}

// What he loses by it, after his armour has taken its part.
int Match::ApplyDamage(Fighter& victim, int node, double damage, MaliciousClients::AttackKind kind) const {
    const MaliciousClients::DamageResult wound = MaliciousClients::ApplyArmour(
        ArmourOf(victim, MaliciousClients::ArmourSlotFor(node)), victim.armour, kind, damage);
    victim.armour = wound.armour;
    const int dealt = std::clamp(static_cast<int>(wound.damage), 0, victim.health);
    victim.health -= dealt;
    return dealt;
}

void Match::Hurt(Fighter& victim, Fighter& attacker, double damage, int weapon, int node) {
    if (damage <= 0 || !victim.isAlive || Now() < victim.invulnerableUntil) return;
    if (const auto by = attacker.player->account.id; by != victim.lastAttacker)
        victim.attackerBefore = std::exchange(victim.lastAttacker, by);
    const auto* row = WeaponRow(weapon);
    const int dealt = ApplyDamage(
        victim, node, damage,
        row ? MaliciousClients::AttackKindOf(row->Class) : MaliciousClients::AttackKind::Explosion);
    SYNC_DAMAGE push;
    push.victimCharIndex = static_cast<std::int16_t>(victim.index);
    push.attackerIndex = static_cast<std::int16_t>(attacker.index);
    push.damage = static_cast<std::int16_t>(dealt);
    push.hitNodeType = static_cast<std::int16_t>(node);
    push.health = static_cast<std::int16_t>(victim.health);
    push.WID = weapon;
    push.AC = static_cast<std::uint8_t>(victim.armour);
    Broadcast(push);
    if (victim.health <= 0) Kill(victim, attacker, weapon, node);
}

SYNC_USER_REPLICATION_INFO Match::CountOf(const Fighter& fighter, eUserReplicationInfoType what, int value) {
    SYNC_USER_REPLICATION_INFO push;
    push.charIndex = static_cast<std::int16_t>(fighter.index);
    push.type = static_cast<std::int16_t>(what);
    push.value = value;
    return push;
}

void Match::Count(const Fighter& fighter, eUserReplicationInfoType what, int value) {
    Broadcast(CountOf(fighter, what, value));
}

void Match::Remember(Fighter& attacker, int node) {
    constexpr double kInARow = 7;  // seconds from one to the next
    constexpr int kStreak = 5;     // in one life
    const double now = Now();
    const auto add = [&](int place, bool holds) { attacker.baseLog[place] += holds; };
    attacker.killsInARow = now - attacker.lastKill < kInARow ? attacker.killsInARow + 1 : 1;
    attacker.lastKill = now;
    add(kHeadShots, node == kHead);
    add(kDoubleKills, attacker.killsInARow == 2);
    add(kTripleKills, attacker.killsInARow == 3);
    add(kStreaks, ++attacker.killsInALife == kStreak);
    add(kFirstKills, std::exchange(isFirstKill_, false));
}

// Another enemy who has hurt him before, if he is still here.
Fighter* Match::HelperAgainst(const Fighter& victim, const Fighter& attacker) const {
    for (const auto& fighter : fighters_)
        if (fighter->player->account.id == victim.attackerBefore && fighter.get() != &victim &&
            fighter.get() != &attacker && AreEnemies(*fighter, victim))
            return fighter.get();
    return nullptr;
}

// What happens once a round is decided counts for nobody.
void Match::Kill(Fighter& victim, Fighter& attacker, int weapon, int node) {
    const bool counts = phase_ == Phase::Playing;
    victim.isAlive = false;
    victim.killsInALife = 0;
    victim.health = 0;
    Fighter* const helper = counts ? HelperAgainst(victim, attacker) : nullptr;

    SYNC_DIE push;
    push.charIndex = static_cast<std::int16_t>(victim.index);
    push.killerIndex = static_cast<std::int16_t>(attacker.index);
    push.killWeaponIndex = weapon;
    push.hitNode = static_cast<std::int16_t>(node);
    push.assistCharIndex = static_cast<std::int16_t>(helper ? helper->index : attacker.index);
    push.dp.GUID = nextDrop_++;
    push.dp.RM = kDropLives;
    push.dp.pos = Falling(victim.position);
    if (!victim.weapons.empty() && IsGunSlot(eEquipSlot{victim.weapons.front().ES})) {
        const auto& first = victim.weapons.front();
        push.dp.ID = first.WID;
        LayDown(push.dp.GUID, {first.WID, first.MG, first.CMA, victim.position});
    }
    Broadcast(push);
    OnDeathOrLeave(victim);
    if (!counts) return;

    ++victim.deaths;
    const bool isFeat = &victim != &attacker && AreEnemies(victim, attacker);  // a mate's death is none
    if (isFeat) {
        ++attacker.kills;
        if (const auto* row = WeaponRow(weapon);
            row && row->TargetSlot >= 0 && row->TargetSlot < kWeaponSlots)
            ++attacker.killsBySlot[static_cast<std::size_t>(row->TargetSlot)];
        Remember(attacker, node);
        Count(attacker, eUserReplicationInfoType::Kill, attacker.kills);
    }
    if (helper) {
        ++helper->assists;
        Count(*helper, Assist, helper->assists);
        Count(*helper, Score, helper->Score());
    }
    if (isFeat) Count(attacker, Score, attacker.Score());
    Count(victim, Death, victim.deaths);

    OnKill(victim, attacker);
}

bool Match::Help(Fighter& from, int index, const QivData::ConsumableInfo::Info& use) {
    const auto effect = ItemFuncType{use.FuncType};
    Fighter* whom = At(index);
    if (phase_ != Phase::Playing || !whom || whom->team != from.team || from.team == kObserverTeam)
        return false;
    if (effect == ItemFuncType::HealPlayer_Absolute && whom == &from && from.isAlive &&
        from.health < kFullHealth) {
        from.health = std::min(from.health + use.FuncValue, kFullHealth);
        return true;
    }
    if (effect != ItemFuncType::RevivalPlayer || whom->isAlive || !CanRaise()) return false;
    Spawn(*whom);
    return true;
}

// ---- what lies about ----

// On some screens a thing breaks by a shot that passes it on others. It hides nobody: who says so is
// believed.
void Match::Break(Fighter& from, const UPDATE_BREAK_OBJECT& notice) {
    constexpr int kMost = 100;
    if (notice.ON < 0 || notice.ON >= kMost || !broken_.insert(notice.ON).second) return;
    SYNC_BREAK_OBJECT push;
    push.ON = notice.ON;
    Broadcast(push, from.player);
}

// Of two who press a button at once both want the same. He hears of it, too: what another one did before may
// still be on its way to him.
void Match::MoveThing(Fighter& from, const UPDATE_USE_OBJECT& notice) {
    constexpr RateLimit kMoves{.burst = 3, .interval = 2};  // honest clients send none sooner than that
    constexpr int kMost = 100;
    if (notice.ON < 0 || notice.ON >= kMost ||
        !realm_.rateLimiter.TryConsume(kMoves, "moves of things by " + from.player->account.key))
        return;
    const bool isNews = notice.S == 0 ? moved_.erase(notice.ON) > 0 : moved_.insert(notice.ON).second;
    if (!isNews) return;
    SYNC_USE_OBJECT push;
    push.ON = notice.ON;
    push.S = notice.S == 0 ? 0 : 1;
    Broadcast(push);
}

void Match::LayDown(int number, Dropped thing) {
    constexpr double kFalls = 3;  // and rolls: clients count from then on
    thing.until = Now() + kDropLives;
    dropped_[number] = thing;
    InThisRound(kDropLives + kFalls, [this, number] {
        if (dropped_.erase(number) == 0) return;
        SYNC_REMOVE_DROP_ITEM gone;  // where frames are slow, it would lie there for longer
        gone.GUID = number;
        Broadcast(gone);
    });
}

void Match::Drop(Fighter& from, const UPDATE_DROP_ITEM& notice) {
    const auto weapon = std::ranges::find(from.weapons, notice.SI, &EquipWeaponInfo::ES);
    if (!from.isAlive || !from.knowsOfReturn || weapon == from.weapons.end()) return;
    const auto* now = from.WeaponIn(notice.NEWSI);
    SYNC_DROP_ITEM push;
    push.charIndex = static_cast<std::int16_t>(from.index);
    push.WID = now ? now->WID : 0;
    push.NEWSI = notice.NEWSI;
    push.dropWSI = notice.SI;
    const bool isNear = glm::distance(glm::vec3(notice.pos.vP), from.position) <= kDropReach;
    push.dp = {nextDrop_++, weapon->WID, kDropLives, isNear ? notice.pos : Falling(from.position)};
    const int left = from.ammo[weapon->WID], magazine = std::clamp(notice.CA, 0, std::min(weapon->MG, left));
    const int spare = std::clamp(notice.MA, 0, std::min(weapon->CMA, left - magazine));
    LayDown(push.dp.GUID, {weapon->WID, magazine, spare, from.position});
    from.ammo[weapon->WID] -= magazine + spare;
    from.weapons.erase(weapon);
    from.activeSlot = notice.NEWSI;
    Broadcast(push);
}

ANS_GET_DROP_ITEM Match::PickUp(Fighter& from, const REQ_GET_DROP_ITEM& asked) {
    const auto found = dropped_.find(asked.GUID);
    SYNC_REMOVE_DROP_ITEM gone;
    gone.GUID = asked.GUID;
    if (found == dropped_.end()) from.player->Send(Hub::Game, gone);
    if (found == dropped_.end() || !from.isAlive || asked.WS < 0 || asked.WS >= kWeaponSlots ||
        !realm_.tables.Fits(found->second.item, asked.WS) ||
        (found->second.place && glm::distance(*found->second.place, from.position) >= kDropReach))
        throw Refusal{eRtn_User_Weapon_Not_Enable};
    const Dropped item = found->second;
    dropped_.erase(found);
    if (!from.Holds(item.item)) from.ammo[item.item] = 0;
    from.ammo[item.item] += item.magazine + item.spare;
    from.magazineAmmo[item.item] = item.magazine;
    const EquipWeaponInfo weapon = Loaded(asked.WS, item.item);
    from.Take(weapon);
    Broadcast(gone);
    if (asked.ISCW) TakeInHand(from, asked.WS);
    ANS_GET_DROP_ITEM answer;
    answer.GUID = asked.GUID;
    answer.ID = item.item;
    answer.CA = item.magazine;
    answer.MA = item.spare;
    answer.WS = asked.WS;
    answer.MZ = weapon.MG;
    answer.ISCW = asked.ISCW;
    return answer;
}

}  // namespace host
