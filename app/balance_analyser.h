// What things cost in hours of play, and what each weapon does better than others. From the tables as the
// packer left them, by the rules of the servers.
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

namespace goods {

// Somebody who comes for an evening every day. How long things last is measured: `play --tour` for training,
// raid_matches for raids.
inline constexpr double kEvening = 1.5;     // hours
inline constexpr double kPause = 40;        // seconds from one match into the next
inline constexpr double kUsualBonus = 1.3;  // half of the weeks 50 % more, in the others 10 %
inline constexpr int kKills = 8;            // in a match

struct Pastime {
    double share, seconds;  // of the evening; of one match

    double Every() const { return (seconds + kPause) / share; }  // seconds of an evening until the next one
};
inline constexpr Pastime kTraining{0.5, 150}, kMatch{0.25, 300}, kRaid{0.25, 180};

struct Purse {
    double gold = 0, cash = 0, experience = 0;

    Purse& operator+=(const Purse& more) {
        gold += more.gold, cash += more.cash, experience += more.experience;
        return *this;
    }
    Purse operator*(double times) const { return {gold * times, cash * times, experience * times}; }
};

struct Mission {
    const QivData::MissionInfoTable::Info* row;
    double hours;  // of play until it is done; one that follows another begins with that one's end
};

// Seconds from the first shot that hits to the one that kills, at kDistances.
inline constexpr std::array kDistances{5.0, 30.0, 75.0};
using Times = std::array<double, kDistances.size()>;

struct Weapon {
    const QivData::ItemInfoTable::Info* item;
    const QivData::WeaponInfo::Info* row;
    bool isEverybodys;
    Times kills;
    double reload;  // seconds
    int magazine;   // so many it kills until then, from nearby
    double reach;   // how far half of the shots still hit a body
    double head;    // what one does to a head

    bool IsAsGoodAs(const Weapon& other) const {  // in everything
        return std::ranges::equal(kills, other.kills, std::less_equal()) && reload <= other.reload &&
               magazine >= other.magazine && reach >= other.reach && head >= other.head &&
               row->MoveSpeedPenalty <= other.row->MoveSpeedPenalty;
    }
};

class BalanceAnalyser {
public:
    explicit BalanceAnalyser(const std::filesystem::path& packed)
        : facts(engine::ReadFile(packed / "host.json").value_or("{}")),
          moves_(engine::Bundle::Open("anim", engine::ReadFile(packed / "files/anim").value_or(""))) {
        if (!moves_) throw std::runtime_error("nothing is packed in " + packed.string());
    }

    // ---- what comes in ----

    // He wins every other match against people, and raids.
    Purse Hour() const {
        constexpr int kRaidScore = 7000;
        Purse hour = Gain(host::GainOfTraining(kTraining.seconds, kKills)) * (3600 / kTraining.Every());
        hour += Gain(host::GainOfMatch(kMatch.seconds, 0.5, 10 * kKills)) * (3600 / kMatch.Every());
        hour +=
            (Gain(host::GainOfMatch(kRaid.seconds, 1, kRaidScore / host::kRaidScoreForGain)) += Prizes()) *
            (3600 / kRaid.Every());
        return hour;
    }

    // An evening's matches, and what missions and the calendar bring on a usual day.
    Purse Evening() const {
        Purse all = Hour() * kEvening;
        for (const Mission& mission : Missions()) {
            const int days = mission.row->Class == kDaily ? 1 : mission.row->Class == kWeekly ? 7 : 0;
            if (days == 0 || mission.hours > days * kEvening) continue;
            const int turns = mission.row->group == 0 ? 1 : Groups(mission.row->Class);
            all += Worth(mission.row->RewardItem, mission.row->RewardValue) * (1.0 / (days * turns));
        }
        for (const auto& event : facts.events.Infos.Info) {
            const auto days = facts.attendance.GetItemGroupID(event.RewardGroupID);
            for (const auto* day : days)
                all +=
                    Worth(day->RewardItemID, day->RewardItemCount) * (1.0 / static_cast<double>(days.size()));
        }
        return all;
    }

    // What one has after so many of them without having bought anything.
    Purse After(int evenings) const {
        const auto begun = host::Accounts::StarterCounts();
        Purse all{double(begun[1]), double(begun[2]), 0};
        all += Evening() * evenings;
        for (const auto& level : facts.levels.Infos.Info)
            if (level.Level > 1 && HoursUntil(level) <= evenings * kEvening)
                all.gold += host::GoldOfLevel(level.Level);
        for (const Mission& mission : Missions())
            if (mission.row->Class == kOnce && mission.hours <= evenings * kEvening)
                all += Worth(mission.row->RewardItem, mission.row->RewardValue);
        return all;
    }

    double HoursUntil(const QivData::ExpInfoTable::Info& level) const {
        const auto* before = facts.levels.Level(level.Level - 1);
        return before ? before->Max_Value / Hour().experience : 0;
    }

    std::vector<Mission> Missions() const {
        std::vector<Mission> missions;
        for (const auto& row : facts.missions.Infos.Info) {
            double hours = row.Value * SecondsFor(row) / 3600;
            for (const Mission& before : missions)
                if (before.row->Link == row.ID) hours += before.hours;
            missions.push_back({&row, hours});
        }
        return missions;
    }

    // ---- what it buys ----

    double HoursFor(const QivData::ShopItemInfo::Info& offer) const {
        const Purse evening = Evening();
        const double pay = offer.PriceType == kGold   ? evening.gold
                           : offer.PriceType == kCash ? evening.cash
                                                      : 0;
        return pay > 0 ? offer.Price * kEvening / pay : std::numeric_limits<double>::infinity();
    }

    std::string Name(int text) const { return facts.LocalisedText("#" + std::to_string(text), "ENG"); }

    // ---- weapons ----

    enum class Wears { Nothing, Vest };

    // Those that one can have, by the place that they take in a bag, and how they kill somebody who wears
    // that.
    std::vector<Weapon> Weapons(Wears wears = Wears::Nothing) const {
        const auto* vest = wears == Wears::Vest ? Vest() : nullptr;
        std::vector<Weapon> weapons;
        for (const auto& item : facts.items.Infos.Info) {
            const auto* row = item.ID >= kItems ? facts.WeaponRow(item.ID) : nullptr;
            const bool isEverybodys = host::Accounts::IsStarter({.id = item.ID});
            const auto sells = [&](const auto& offer) { return offer.GetItemCode == item.ID; };
            if (!row || (!isEverybodys && std::ranges::none_of(facts.shop.Infos.Info, sells))) continue;
            Weapon& weapon = weapons.emplace_back(Weapon{&item, row, isEverybodys, {}, 0, 0, 0, 0});
            for (std::size_t i = 0; i < kDistances.size(); ++i)
                weapon.kills[i] = TimeToKill(item, *row, kDistances[i], vest);
            weapon.reload = Reload(item, *row);
            weapon.magazine =
                facts.StartingAmmo(item.ID).magazine / std::max(ShotsToKill(*row, kDistances[0], vest), 1);
            weapon.reach = row->Class == WEAPON_CLASS_STRIKE
                               ? row->MeleeRange(QivData::WeaponInfo::kHeavyMeleeAttack)
                               : kBody / std::max(Spread(*row), 1e-4);
            weapon.head = row->Class == WEAPON_CLASS_STRIKE ? BestStab(*row) * row->HitBoxDamageFactor(kHead)
                                                            : row->DamageAt(0, kHead) * row->ShotsPerAmmo;
        }
        std::ranges::sort(weapons, {}, [](const Weapon& one) {
            return std::tuple(one.row->TargetSlot, one.row->Class, !one.isEverybodys, one.item->ID);
        });
        return weapons;
    }

    const host::GameTables facts;

private:
    enum { kDaily, kWeekly, kOnce };  // classes of missions
    static constexpr int kItems = 1'000'000'000, kGold = 1'200'000'002, kCash = 1'200'000'003;
    static constexpr int kHead = static_cast<int>(eHitBoxType::Head),
                         kChest = static_cast<int>(eHitBoxType::Body);
    static constexpr double kHealth = 100, kBody = 0.9;  // half as wide as somebody is

    static Purse Worth(int item, int count) {
        return {item == kGold ? double(count) : 0, item == kCash ? double(count) : 0, 0};
    }

    static Purse Gain(int gain) {
        return Purse{double(gain * host::Bonus::kGoldForExperience), 0, double(gain)} * kUsualBonus;
    }

    // Of the easiest raid, for whoever does it alone.
    Purse Prizes() const {
        Purse prizes;
        for (const auto& row : facts.raidRewards.Infos.Info)
            if (row.Mode_Level == 0 && row.Mode_Rank == 1)
                if (const auto* reward = facts.rewards.GetItem(row.RewardID))
                    prizes += Worth(reward->RewardItemID, reward->RewardItemCount);
        return prizes;
    }

    int Groups(int kind) const {
        int groups = 1;
        for (const auto& row : facts.missions.Infos.Info)
            if (row.Class == kind) groups = std::max(groups, row.group);
        return groups;
    }

    // What a mission counts comes about once in so many seconds.
    double SecondsFor(const QivData::MissionInfoTable::Info& mission) const {
        using enum eMissionConditionType;
        using enum eMissionConditionDetailType;
        const auto kind = static_cast<eMissionConditionDetailType>(mission.Data1);
        const double match = (kind == eTraining ? kTraining : kMatch).Every();
        switch (static_cast<eMissionConditionType>(mission.Condition)) {
            case eMatchGame:
            case eQuickPlay:
                return match;
            case eMatchWin:
            case eLoseCount:
                return 2 * match;
            case eAIRaidProceed:
                return kRaid.Every();
            case eNoDeathWin:
                return 30 * match;
            case eKillCount: {
                const int seldom = kind == eTotalKill ? 1 : kind == eKnifeKill ? 12 : 5;
                return seldom * match / kKills;
            }
            case eUsingMoney:
                return 3600 / Hour().gold;
            case ePlayTime:
                return 60 / (kMatch.seconds / kMatch.Every() + kRaid.seconds / kRaid.Every());
            case eMission:
            case eAttend:
                return kEvening * 3600 / (mission.Condition == static_cast<int>(eMission) ? 3 : 1);
            default:
                return 0;  // done at once
        }
    }

    static double BestStab(const QivData::WeaponInfo::Info& row) {
        return std::max(row.MeleeDamage(0, kChest),
                        row.MeleeDamage(QivData::WeaponInfo::kHeavyMeleeAttack, kChest));
    }

    // Whoever faces one holds his gun before his chest, and his arms take most of what is meant for it.
    static double DamageToChest(const QivData::WeaponInfo::Info& row, double distance) {
        constexpr double kArms = 0.59;  // of it, as one sees him
        const auto on = [&](eHitBoxType part) { return row.DamageAt(distance, static_cast<int>(part)); };
        return (1 - kArms) * on(eHitBoxType::Body) +
               kArms / 2 * (on(eHitBoxType::UpperArm) + on(eHitBoxType::ForeArm));
    }

    const QivData::CostumeTable::Info* Vest() const {
        for (const auto& costume : facts.costumes.Infos.Info)
            if (eEquipSlot{costume.EquipSlot} == eEquipSlot::ARMOR &&
                QivData::DamageRules::AbsorbedFraction(costume) > 0)
                return &costume;
        throw std::runtime_error("there is no vest");
    }

    // 0: it can't.
    static int ShotsToKill(const QivData::WeaponInfo::Info& row, double distance,
                           const QivData::CostumeTable::Info* vest, double hits = 1) {
        const double damage =
            hits * (row.Class == WEAPON_CLASS_STRIKE   ? BestStab(row)
                    : row.Class == WEAPON_CLASS_THROWN ? row.ExplosionDamage(distance)
                                                       : DamageToChest(row, distance) * row.ShotsPerAmmo);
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

    // More are needed where not all of them hit.
    double TimeToKill(const QivData::ItemInfoTable::Info& item, const QivData::WeaponInfo::Info& row,
                      double distance, const QivData::CostumeTable::Info* vest) const {
        if (row.Class == WEAPON_CLASS_STRIKE &&
            distance > row.MeleeRange(QivData::WeaponInfo::kHeavyMeleeAttack) + kBody)
            return std::numeric_limits<double>::infinity();
        const double hits = std::min(1.0, kBody / std::max(Spread(row) * distance, 1e-4));
        const bool isShot = row.ShotsPerAmmo > 1;  // of which some pellets always hit
        const int needed = ShotsToKill(row, distance, vest, isShot ? hits : 1);
        if (needed == 0) return std::numeric_limits<double>::infinity();
        const double shots = isShot ? needed : needed / hits;
        const double pause =
            60.0 / std::max(row.ShotsPerMinute, 1) / (1 + GiftOf(item, ItemFuncType::AddFirerate_Percent));
        return (shots - 1) * pause;
    }

    // Over the shots that kill somebody, measured at 60 frames a second: a burst opens the sight.
    static double Spread(const QivData::WeaponInfo::Info& row) {
        const bool aims = row.Class == WEAPON_CLASS_SNIPER;
        const double low = std::atof((aims ? row.PerturbMin2 : row.PerturbMin1).c_str()),
                     high = std::atof((aims ? row.PerturbMax2 : row.PerturbMax1).c_str());
        return std::lerp(low, high, row.GunAttributeType_LeftClick == "singlefire" ? 0.25 : 0.75);
    }

    double GiftOf(const QivData::ItemInfoTable::Info& item, ItemFuncType gift) const {
        return facts.buffs.EffectValue(item.BuffList, gift) / 100.0;
    }

    double Reload(const QivData::ItemInfoTable::Info& item, const QivData::WeaponInfo::Info& row) const {
        if (row.Class == WEAPON_CLASS_STRIKE || row.Class == WEAPON_CLASS_THROWN) return 0;
        std::string name = row.PVManAnimController;  // "pv_clips_drum" shows "pv_moves_drum"
        if (const std::size_t at = name.find("clips"); at != name.npos) name.replace(at, 5, "moves");
        const auto own = moves_->Find<engine::ClipSet>(name);
        const auto usual = moves_->Find<engine::AnimationController>("pv_basecontroller");
        const auto lasts = [&](const char* clip) {
            if (const auto found = own ? own->Find(clip) : nullptr) return found->seconds;
            for (const auto& each : usual->Clips())
                if (each && each->name == clip) return each->seconds;
            return 0.0;
        };
        const bool isOneByOne = row.GunAttributeType_Reload.find("interrupt") != std::string::npos;
        const double all =
            isOneByOne ? lasts("IdleToReload") + row.AmmoPerMagazine * lasts("Reload") + lasts("ReloadToIdle")
                       : lasts("Reload");
        return all / (row.ReloadSpeed * (1 + GiftOf(item, ItemFuncType::AddReloadSpeed_Percent)));
    }

    std::shared_ptr<engine::Bundle> moves_;
};

}  // namespace goods
