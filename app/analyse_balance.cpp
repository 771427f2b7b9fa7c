// Prints what players earn and how many hours they play for each level, mission and offer of the shop, and
// compares the weapons:
//
//     analyse_balance CONTENT
#include <cstdio>

#include "app/balance_analyser.h"
#include "app/packed_content.h"

namespace {

using balance::BalanceAnalyser;

void PrintIncome(const BalanceAnalyser& analyser) {
    const auto hour = analyser.HourlyIncome(), evening = analyser.EveningIncome();
    std::printf("an hour of matches: %.0f gold, %.0f experience\n", hour.gold, hour.experience);
    std::printf("an evening (%.1f h) with missions and gifts: %.0f gold, %.1f cash\n", balance::kEveningHours,
                evening.gold, evening.cash);
    for (const int evenings : {0, 1, 7, 30}) {
        const auto savings = analyser.SavingsAfter(evenings);
        std::printf("after %2d evenings: %6.0f gold, %4.0f cash\n", evenings, savings.gold, savings.cash);
    }
}

void PrintPlayerLevels(const BalanceAnalyser& analyser) {
    std::printf("\n%-8s %6s %6s\n", "level", "hours", "gold");
    for (const auto& level : analyser.tables.levels.Infos.Info)
        if (level.Level > 1)
            std::printf("%-8d %6.1f %6d\n", level.Level, analyser.HoursUntil(level),
                        host::LevelUpGold(level.Level));
}

std::string ItemName(const BalanceAnalyser& analyser, int item) {
    return analyser.EnglishText(analyser.tables.items.GetItem(item)->NameStringID);
}

// Prints how long players need for each mission, and what it pays.
void PrintMissions(const BalanceAnalyser& analyser) {
    constexpr const char* kClasses[] = {"daily", "weekly", "once"};
    std::printf("\n%-28s %-7s %6s  %s\n", "mission", "", "hours", "reward");
    for (const auto& [row, hours] : analyser.Missions())
        std::printf("%-28s %-7s %6.1f  %d %s\n", analyser.EnglishText(row->TitleID).c_str(),
                    kClasses[row->Class], hours, row->RewardValue,
                    ItemName(analyser, row->RewardItem).c_str());
}

// Returns how long the player keeps what an offer contains, or how many pieces it contains.
std::string DurationText(const QivData::ShopItemInfo::Info& offer) {
    constexpr int kSoldByCount = 1;  // all other offers are a single item, which can expire after some time
    if (offer.CountType == kSoldByCount) return "x" + std::to_string(offer.GetItemCount);
    return offer.Hour > 0 ? std::to_string(offer.Hour / 24) + " days" : "for good";
}

// Prints the price of each offer in the shop, and how many hours players have to play for it. The column
// PriceType names the item with which players pay, such as gold.
void PrintShopOffers(const BalanceAnalyser& analyser) {
    std::printf("\n%-28s %-9s %7s %-6s %6s\n", "offer", "lasts", "price", "", "hours");
    for (const auto& offer : analyser.tables.shop.Infos.Info) {
        const bool isInShop = offer.Use;
        if (!isInShop) continue;
        std::printf("%-28s %-9s %7d %-6s %6.1f\n", analyser.EnglishText(offer.ItemNameID).c_str(),
                    DurationText(offer).c_str(), offer.Price, ItemName(analyser, offer.PriceType).c_str(),
                    analyser.HoursFor(offer));
    }
}

// Returns how many hours players have to play to own a weapon for good. Returns "yours" for weapons that
// everybody has from the start, and "-" for those that the shop doesn't sell for good.
std::string HoursToEarn(const BalanceAnalyser& analyser, const balance::Weapon& weapon) {
    if (weapon.isStarterWeapon) return "yours";
    std::string hours = "-";
    for (const auto& offer : analyser.tables.shop.Infos.Info) {
        const bool isForGood = offer.Hour < 0;  // Hour: hours until the item expires; below 0: never
        if (offer.GetItemCode != weapon.item->ID || !isForGood) continue;
        char text[16];
        std::snprintf(text, sizeof text, "%.1f", analyser.HoursFor(offer));
        hours = text;
    }
    return hours;
}

void PrintWeaponHeading(BalanceAnalyser::Armour armour) {
    std::printf("\n%-28s %6s", armour == BalanceAnalyser::Armour::Vest ? "against a vest" : "weapon",
                "hours");
    for (const double distance : balance::kDistances) std::printf(" at %3.0f", distance);
    std::printf(" reload kills reach  head  pace\n");
}

void PrintWeaponRow(const BalanceAnalyser& analyser, const balance::Weapon& weapon) {
    std::printf("%-28s %6s", analyser.EnglishText(weapon.item->NameStringID).c_str(),
                HoursToEarn(analyser, weapon).c_str());
    for (const double seconds : weapon.timeToKillByDistance) std::printf(" %6.2f", seconds);
    const float lostSpeedFraction = weapon.stats->MoveSpeedPenalty;
    const float remainingSpeedPercent = 100 * (1 - lostSpeedFraction);
    std::printf(" %6.1f %5d %5.0f %5.0f %4.0f%%\n", weapon.reloadTime, weapon.killsPerMagazine,
                weapon.effectiveRange, weapon.headShotDamage, remainingSpeedPercent);
}

// Prints a table of all weapons, with the columns of PrintWeaponHeading(). The weapons are sorted by the slot
// in which players carry them, and an empty line separates the slots.
void PrintWeapons(const BalanceAnalyser& analyser, BalanceAnalyser::Armour armour) {
    PrintWeaponHeading(armour);
    int lastWeaponSlot = -1;
    for (const auto& weapon : analyser.CompareWeapons(armour)) {
        const int weaponSlot = weapon.stats->TargetSlot;
        if (weaponSlot != lastWeaponSlot) std::printf("\n");
        lastWeaponSlot = weaponSlot;
        PrintWeaponRow(analyser, weapon);
    }
}

}  // namespace

// Prints tables that show how long players work for what the shop sells, and how strong the weapons are.
// Weapons are compared twice, because a vest changes how much damage they do.
int main(int argc, char** argv) {
    if (argc < 2) {
        std::fprintf(stderr, "analyse_balance CONTENT\n");
        return 2;
    }
    try {
        const std::filesystem::path packedContent = PackContentForTools(argv[1]);
        const BalanceAnalyser analyser(packedContent);
        PrintIncome(analyser);
        PrintPlayerLevels(analyser);
        PrintMissions(analyser);
        PrintShopOffers(analyser);
        PrintWeapons(analyser, BalanceAnalyser::Armour::NoVest);
        PrintWeapons(analyser, BalanceAnalyser::Armour::Vest);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
