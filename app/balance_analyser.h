// Calculates how long players have to play for what the shop sells, and compares the weapons. The
// calculations use the tables as the packer has written them, and the rules of the servers.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <filesystem>
#include <limits>
#include <stdexcept>
#include <string>
#include <tuple>
#include <vector>

#include "client/data/tables/damage_rules.h"
#include "engine/animation/animation_controller.h"
#include "engine/assets/bundle.h"
#include "engine/core/files.h"
#include "host/accounts.h"
#include "host/bonus.h"
#include "host/game_tables.h"
#include "host/match/fighter.h"

namespace balance {

// An average player, who plays for an evening every day.
inline constexpr double kEveningHours = 1.5;
inline constexpr double kPause = 40;  // seconds between two matches
// The factor for the rewards of matches: in every other week they are 50 % higher, otherwise 10 %.
inline constexpr double kAverageBonus = 1.3;
inline constexpr int kKillsPerMatch = 8;

// How much of their time players spend on one kind of match. The durations were measured: training with
// `play --tour`, raids with raid_matches.
struct MatchKind {
    double timeFraction;  // 0.5: half of all playing time
    double seconds;       // how long one match lasts

    // Playing time from one match of this kind to the next.
    double Interval() const { return (seconds + kPause) / timeFraction; }
};
inline constexpr MatchKind kTraining{0.5, 150}, kMatch{0.25, 300}, kRaid{0.25, 180};

struct Income {
    double gold = 0, cash = 0, experience = 0;

    Income& operator+=(const Income& other) {
        gold += other.gold;
        cash += other.cash;
        experience += other.experience;
        return *this;
    }
    Income operator*(double factor) const { return {gold * factor, cash * factor, experience * factor}; }
};

struct Mission {
    const QivData::MissionInfoTable::Info* row;
    double hours;  // playing time until it is done, including the missions that have to be done before it
};

// Seconds from the first hit to the kill, for each distance in kDistances.
inline constexpr std::array kDistances{5.0, 30.0, 75.0};
using KillTimes = std::array<double, kDistances.size()>;

struct Weapon {
    const QivData::ItemInfoTable::Info* item;
    const QivData::WeaponInfo::Info* stats;  // the weapon's row in the table of weapons
    bool isStarterWeapon;                    // all players have it from the beginning
    KillTimes timeToKillByDistance;
    double reloadTime;      // seconds
    int killsPerMagazine;   // at the shortest distance
    double effectiveRange;  // the distance at which half of the shots still hit a body
    double headShotDamage;  // damage of a shot to the head

    // Whether this weapon is at least as good as the other one in everything.
    bool IsAsGoodAs(const Weapon& other) const {
        return std::ranges::equal(timeToKillByDistance, other.timeToKillByDistance, std::less_equal()) &&
               reloadTime <= other.reloadTime && killsPerMagazine >= other.killsPerMagazine &&
               effectiveRange >= other.effectiveRange && headShotDamage >= other.headShotDamage &&
               stats->MoveSpeedPenalty <= other.stats->MoveSpeedPenalty;
    }
};

class BalanceAnalyser {
public:
    // `packedContent` is the folder that the packer has written.
    explicit BalanceAnalyser(const std::filesystem::path& packedContent)
        : tables(engine::ReadFile(packedContent / "host.json").value_or("{}")),
          animations_(
              engine::Bundle::Open("anim", engine::ReadFile(packedContent / "files/anim").value_or(""))) {
        if (!animations_) throw std::runtime_error("there is no packed content in " + packedContent.string());
    }

    // ---- income ----

    // What an hour of matches pays to a player who wins every other match against players, and every raid.
    Income HourlyIncome() const {
        constexpr int kRaidScore = 7000, kExperiencePerKill = 10;
        constexpr double kWinRate = 0.5;
        const Income training = MatchPay(host::TrainingExperience(kTraining.seconds, kKillsPerMatch));
        const Income match =
            MatchPay(host::MatchExperience(kMatch.seconds, kWinRate, kExperiencePerKill * kKillsPerMatch));
        Income raid = MatchPay(
            host::MatchExperience(kRaid.seconds, 1, kRaidScore / host::kRaidScorePerExperiencePoint));
        raid += RaidRewards();
        Income hour = training * (3600 / kTraining.Interval());
        hour += match * (3600 / kMatch.Interval());
        hour += raid * (3600 / kRaid.Interval());
        return hour;
    }

    // What an average evening pays, with missions and with the gifts for playing every day. Weekly missions
    // count with a seventh of their reward. The table `attendance` lists the gifts.
    Income EveningIncome() const {
        Income evening = HourlyIncome() * kEveningHours;
        for (const Mission& mission : Missions()) {
            const int days = DaysToFinish(*mission.row);
            const bool isRepeated = days > 0;
            // An average player can't finish the longest missions in time, and gets no reward for them.
            if (!isRepeated || mission.hours > days * kEveningHours) continue;
            // If a class of missions is divided into groups, only one group is offered at a time.
            const int groups = mission.row->group == 0 ? 1 : CountMissionGroups(mission.row->Class);
            evening += Value(mission.row->RewardItem, mission.row->RewardValue) * (1.0 / (days * groups));
        }
        for (const auto& event : tables.events.Infos.Info) {
            const auto gifts = tables.attendance.GetItemGroupID(event.RewardGroupID);
            for (const auto* gift : gifts) {
                const double dayFraction = 1.0 / static_cast<double>(gifts.size());
                evening += Value(gift->RewardItemID, gift->RewardItemCount) * dayFraction;
            }
        }
        return evening;
    }

    // Returns what a player who has bought nothing owns after that many evenings.
    Income SavingsAfter(int evenings) const {
        const double hours = evenings * kEveningHours;
        constexpr int kGoldCounter = 1, kCashCounter = 2;
        const auto starterCounts = host::Accounts::StarterBalances();
        Income savings{.gold = double(starterCounts[kGoldCounter]),
                       .cash = double(starterCounts[kCashCounter])};
        savings += EveningIncome() * evenings;
        for (const auto& level : tables.levels.Infos.Info)
            if (level.Level > 1 && HoursUntil(level) <= hours) savings.gold += host::LevelUpGold(level.Level);
        for (const Mission& mission : Missions())
            if (mission.row->Class == kOnce && mission.hours <= hours)
                savings += Value(mission.row->RewardItem, mission.row->RewardValue);
        return savings;
    }

    // How many hours a new player plays to reach the level.
    double HoursUntil(const QivData::ExpInfoTable::Info& level) const {
        const auto* previousLevel = tables.levels.FindLevel(level.Level - 1);
        return previousLevel ? previousLevel->Max_Value / HourlyIncome().experience : 0;
    }

    // Returns how many hours players need for each mission. A row's Link is the id of the next mission, which
    // players get after the row's own mission.
    std::vector<Mission> Missions() const {
        std::vector<Mission> missions;
        for (const auto& row : tables.missions.Infos.Info) {
            double hours = row.Value * SecondsPerCount(row) / 3600;
            for (const Mission& previous : missions)
                if (previous.row->Link == row.ID) hours += previous.hours;
            missions.push_back({&row, hours});
        }
        return missions;
    }

    // ---- prices ----

    // How many hours an average player plays for an offer of the shop. Infinite for offers that cost real
    // money.
    double HoursFor(const QivData::ShopItemInfo::Info& offer) const {
        const Income evening = EveningIncome();
        const double income = offer.PriceType == kGold   ? evening.gold
                              : offer.PriceType == kCash ? evening.cash
                                                         : 0;
        return income > 0 ? offer.Price * kEveningHours / income : std::numeric_limits<double>::infinity();
    }

    std::string EnglishText(int textId) const {
        return tables.LocalisedText("#" + std::to_string(textId), "ENG");
    }

    // ---- weapons ----

    // Whether the weapons are compared against players with or without a vest.
    enum class Armour { NoVest, Vest };

    // All weapons that players can get, sorted by their slot in the bag, which holds what a player takes into
    // a match.
    std::vector<Weapon> CompareWeapons(Armour armour = Armour::NoVest) const {
        const auto* vest = armour == Armour::Vest ? FindVest() : nullptr;
        std::vector<Weapon> weapons;
        for (const auto& item : tables.items.Infos.Info) {
            const auto* row = item.ID >= kFirstWeaponItem ? tables.FindWeaponData(item.ID) : nullptr;
            const bool isStarter = host::Accounts::IsStarter({.id = item.ID});
            const auto isSold = [&] {
                const auto sellsItem = [&](const auto& offer) { return offer.GetItemCode == item.ID; };
                return std::ranges::any_of(tables.shop.Infos.Info, sellsItem);
            };
            if (row && (isStarter || isSold())) weapons.push_back(RateWeapon(item, *row, isStarter, vest));
        }
        std::ranges::sort(weapons, {}, [](const Weapon& weapon) {
            return std::tuple(weapon.stats->TargetSlot, weapon.stats->Class, !weapon.isStarterWeapon,
                              weapon.item->ID);
        });
        return weapons;
    }

    const host::GameTables tables;

private:
    using ItemRow = QivData::ItemInfoTable::Info;
    using WeaponRow = QivData::WeaponInfo::Info;
    using CostumeRow = QivData::CostumeTable::Info;

    enum MissionClass { kDaily, kWeekly, kOnce };
    // Items with lower ids aren't weapons: their LinkID refers to another table.
    static constexpr int kFirstWeaponItem = 1'000'000'000;
    static constexpr int kGold = 1'200'000'002, kCash = 1'200'000'003;
    static constexpr int kHead = static_cast<int>(eHitBoxType::Head),
                         kChest = static_cast<int>(eHitBoxType::Body);
    static constexpr int kHeavyAttack = QivData::WeaponInfo::kHeavyMeleeAttack;
    static constexpr double kHealth = 100;
    static constexpr double kBodyRadius = 0.9;  // half the width of a player

    static Income Value(int item, int count) {
        return {item == kGold ? double(count) : 0, item == kCash ? double(count) : 0, 0};
    }

    static Income MatchPay(int experience) {
        const double gold = experience * host::Bonus::kGoldPerExperience;
        return Income{gold, 0, double(experience)} * kAverageBonus;
    }

    // What the easiest raid pays to somebody who plays it alone. Mode_Level is the difficulty of the raid,
    // and Mode_Rank the player's place among all players.
    Income RaidRewards() const {
        Income rewards;
        for (const auto& row : tables.raidRewards.Infos.Info) {
            if (row.Mode_Level != 0 || row.Mode_Rank != 1) continue;
            if (const auto* reward = tables.rewards.GetItem(row.RewardID))
                rewards += Value(reward->RewardItemID, reward->RewardItemCount);
        }
        return rewards;
    }

    // How many days players have for a mission before it starts again. 0 if it can only be done once.
    static int DaysToFinish(const QivData::MissionInfoTable::Info& mission) {
        if (mission.Class == kDaily) return 1;
        return mission.Class == kWeekly ? 7 : 0;
    }

    int CountMissionGroups(int missionClass) const {
        int groups = 1;
        for (const auto& row : tables.missions.Infos.Info)
            if (row.Class == missionClass) groups = std::max(groups, row.group);
        return groups;
    }

    // How many kills an average player needs until one counts for a mission that asks for kills of this kind.
    static int KillsPerCount(eMissionConditionDetailType killKind) {
        using enum eMissionConditionDetailType;
        if (killKind == eTotalKill) return 1;
        return killKind == eKnifeKill ? 12 : 5;
    }

    // The average playing time, in seconds, until the thing that a mission counts happens once: a kill, a
    // victory. Condition says what is counted, and Data1 in which matches or with which weapon.
    double SecondsPerCount(const QivData::MissionInfoTable::Info& mission) const {
        using enum eMissionConditionType;
        using enum eMissionConditionDetailType;
        const auto detail = static_cast<eMissionConditionDetailType>(mission.Data1);
        const double match = (detail == eTraining ? kTraining : kMatch).Interval();
        switch (static_cast<eMissionConditionType>(mission.Condition)) {
            case eMatchGame:
            case eQuickPlay:
                return match;
            case eMatchWin:
            case eLoseCount:
                return 2 * match;  // half of all matches are won, the others lost
            case eAIRaidProceed:
                return kRaid.Interval();
            case eNoDeathWin:
                return 30 * match;  // an average player rarely wins without dying
            case eKillCount:
                return KillsPerCount(detail) * match / kKillsPerMatch;
            case eUsingMoney:
                return 3600 / HourlyIncome().gold;
            case ePlayTime:  // counts minutes in matches
                return 60 / (kMatch.seconds / kMatch.Interval() + kRaid.seconds / kRaid.Interval());
            case eMission:  // three missions in an evening
                return kEveningHours * 3600 / 3;
            case eAttend:
                return kEveningHours * 3600;
            default:
                return 0;  // can be done at once
        }
    }

    // Measures everything in which players compare weapons.
    Weapon RateWeapon(const ItemRow& item, const WeaponRow& row, bool isStarter,
                      const CostumeRow* vest) const {
        const bool isMelee = row.Class == WEAPON_CLASS_STRIKE;
        Weapon weapon{.item = &item,
                      .stats = &row,
                      .isStarterWeapon = isStarter,
                      .timeToKillByDistance = {},
                      .reloadTime = 0,
                      .killsPerMagazine = 0,
                      .effectiveRange = 0,
                      .headShotDamage = 0};
        for (std::size_t i = 0; i < kDistances.size(); ++i)
            weapon.timeToKillByDistance[i] = TimeToKill(item, row, kDistances[i], vest);
        weapon.reloadTime = ReloadTime(item, row);
        weapon.killsPerMagazine =
            tables.StartingAmmo(item.ID).magazine / std::max(ShotsToKill(row, kDistances[0], vest), 1);
        weapon.effectiveRange =
            isMelee ? row.MeleeRange(kHeavyAttack) : kBodyRadius / std::max(Spread(row), 1e-4);
        weapon.headShotDamage = isMelee ? BestMeleeDamage(row) * row.HitBoxDamageFactor(kHead)
                                        : row.BulletDamage(0, kHead) * row.ShotsPerAmmo;
        return weapon;
    }

    static double BestMeleeDamage(const WeaponRow& row) {
        return std::max(row.MeleeDamage(0, kChest), row.MeleeDamage(kHeavyAttack, kChest));
    }

    // The average damage of a shot at the chest of a player who faces the shooter. The arms hold the gun in
    // front of the chest, and take most of the hits.
    static double DamageToChest(const WeaponRow& row, double distance) {
        constexpr double kArmFraction = 0.59;  // how much of the chest the arms hide
        const auto damageTo = [&](eHitBoxType hitBox) {
            return row.BulletDamage(distance, static_cast<int>(hitBox));
        };
        return (1 - kArmFraction) * damageTo(eHitBoxType::Body) +
               kArmFraction / 2 * (damageTo(eHitBoxType::UpperArm) + damageTo(eHitBoxType::ForeArm));
    }

    const CostumeRow* FindVest() const {
        for (const auto& costume : tables.costumes.Infos.Info)
            if (eEquipSlot{costume.EquipSlot} == eEquipSlot::ARMOR &&
                QivData::DamageRules::AbsorbedFraction(costume) > 0)
                return &costume;
        throw std::runtime_error("there is no vest");
    }

    // Returns the damage points of one shot, of a knife's best attack, or of a grenade that explodes at this
    // distance from the victim.
    static double DamagePerShot(const WeaponRow& row, double distance) {
        if (row.Class == WEAPON_CLASS_STRIKE) return BestMeleeDamage(row);
        if (row.Class == WEAPON_CLASS_THROWN) return row.ExplosionDamage(distance);
        return DamageToChest(row, distance) * row.ShotsPerAmmo;
    }

    // Counts the shots until a player with full health and armour is dead; 0 if the weapon does no damage at
    // this distance. `hitFraction` is how much of each shot hits.
    static int ShotsToKill(const WeaponRow& row, double distance, const CostumeRow* vest,
                           double hitFraction = 1) {
        const double damage = hitFraction * DamagePerShot(row, distance);
        if (damage <= 0) return 0;
        int shots = 0, armour = host::kFullArmour;
        for (double health = kHealth; health > 1e-6; ++shots) {
            const auto wound = QivData::DamageRules::ApplyArmour(
                vest, armour, QivData::DamageRules::AttackKindOf(row.Class), damage);
            health -= wound.damage;
            armour = wound.armour;
        }
        return shots;
    }

    // Seconds from the first shot to the kill of a player at this distance. Infinite if the weapon can't
    // reach or hurt that player.
    double TimeToKill(const ItemRow& item, const WeaponRow& row, double distance,
                      const CostumeRow* vest) const {
        constexpr double kNever = std::numeric_limits<double>::infinity();
        const bool isMelee = row.Class == WEAPON_CLASS_STRIKE;
        if (isMelee && distance > row.MeleeRange(kHeavyAttack) + kBodyRadius) return kNever;
        const double hitFraction = std::min(1.0, kBodyRadius / std::max(Spread(row) * distance, 1e-4));
        // Some pellets of a shotgun always hit, while a single bullet hits or misses. So a shotgun does less
        // damage far away, and other guns need more shots.
        const bool hasPellets = row.ShotsPerAmmo > 1;
        const int hitsNeeded = ShotsToKill(row, distance, vest, hasPellets ? hitFraction : 1);
        if (hitsNeeded == 0) return kNever;
        const double shots = hasPellets ? hitsNeeded : hitsNeeded / hitFraction;
        const double fireRateBonus = BonusOf(item, ItemFuncType::AddFirerate_Percent);
        const double shotInterval = 60.0 / std::max(row.ShotsPerMinute, 1) / (1 + fireRateBonus);
        return (shots - 1) * shotInterval;  // the time starts with the first shot
    }

    // Returns the average spread during a burst that kills, as measured at 60 frames a second. The spread
    // grows with each shot. The columns PerturbMin1 and PerturbMax1 are its limits without a scope,
    // PerturbMin2 and PerturbMax2 those through the scope.
    static double Spread(const WeaponRow& row) {
        const bool usesScope = row.Class == WEAPON_CLASS_SNIPER;
        const double smallest = std::atof((usesScope ? row.PerturbMin2 : row.PerturbMin1).c_str()),
                     largest = std::atof((usesScope ? row.PerturbMax2 : row.PerturbMax1).c_str());
        const bool isSingleFire = row.GunAttributeType_LeftClick == "singlefire";
        return std::lerp(smallest, largest, isSingleFire ? 0.25 : 0.75);
    }

    // How much an item improves a weapon's value: 0.1 is 10 % more.
    double BonusOf(const ItemRow& item, ItemFuncType effect) const {
        return tables.buffs.EffectValue(item.BuffList, effect) / 100.0;
    }

    // Returns how many seconds a reload takes, from the length of the weapon's animations. Weapons without
    // animations of their own use the default ones. PVManAnimController names the weapon's set of animations.
    double ReloadTime(const ItemRow& item, const WeaponRow& row) const {
        if (row.Class == WEAPON_CLASS_STRIKE || row.Class == WEAPON_CLASS_THROWN) return 0;
        std::string clipSet = row.PVManAnimController;  // "pv_clips_drum" uses the clips in "pv_moves_drum"
        if (const std::size_t found = clipSet.find("clips"); found != clipSet.npos)
            clipSet.replace(found, 5, "moves");
        const auto ownClips = animations_->Find<engine::ClipSet>(clipSet);
        const auto defaultController = animations_->Find<engine::AnimationController>("pv_basecontroller");
        const auto duration = [&](const char* name) {
            if (const auto own = ownClips ? ownClips->Find(name) : nullptr) return own->seconds;
            for (const auto& clip : defaultController->Clips())
                if (clip && clip->name == name) return clip->seconds;
            return 0.0;
        };
        const bool loadsSingleRounds = row.GunAttributeType_Reload.find("interrupt") != std::string::npos;
        const double seconds = loadsSingleRounds
                                   ? duration("IdleToReload") + row.AmmoPerMagazine * duration("Reload") +
                                         duration("ReloadToIdle")
                                   : duration("Reload");
        return seconds / (row.ReloadSpeed * (1 + BonusOf(item, ItemFuncType::AddReloadSpeed_Percent)));
    }

    std::shared_ptr<engine::Bundle> animations_;
};

}  // namespace balance
