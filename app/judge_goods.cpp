// Says what things cost in hours of play, and what each weapon does best: judge_goods CONTENT
#include <cstdio>

#include "app/balance_analyser.h"
#include "tools/pack.h"

namespace {

void PrintIncome(const goods::BalanceAnalyser& judge) {
    const auto hour = judge.Hour(), evening = judge.Evening();
    std::printf("an hour of matches: %.0f gold, %.0f experience\n", hour.gold, hour.experience);
    std::printf("an evening (%.1f h), missions and gifts included: %.0f gold, %.1f cash\n", goods::kEvening,
                evening.gold, evening.cash);
    for (const int evenings : {0, 1, 7, 30}) {
        const auto all = judge.After(evenings);
        std::printf("after %2d evenings: %6.0f gold, %4.0f cash\n", evenings, all.gold, all.cash);
    }
}

void PrintLevels(const goods::BalanceAnalyser& judge) {
    std::printf("\n%-8s %6s %6s\n", "level", "hours", "gold");
    for (const auto& level : judge.facts.levels.Infos.Info)
        if (level.Level > 1)
            std::printf("%-8d %6.1f %6d\n", level.Level, judge.HoursUntil(level),
                        host::GoldOfLevel(level.Level));
}

void PrintMissions(const goods::BalanceAnalyser& judge) {
    constexpr const char* kKinds[] = {"daily", "weekly", "once"};
    std::printf("\n%-28s %-7s %6s  %s\n", "mission", "", "hours", "brings");
    for (const auto& [row, hours] : judge.Missions())
        std::printf("%-28s %-7s %6.1f  %d %s\n", judge.Name(row->TitleID).c_str(), kKinds[row->Class], hours,
                    row->RewardValue,
                    judge.Name(judge.facts.items.GetItem(row->RewardItem)->NameStringID).c_str());
}

void PrintOffers(const goods::BalanceAnalyser& judge) {
    std::printf("\n%-28s %-9s %7s %-6s %6s\n", "offer", "lasts", "price", "", "hours");
    for (const auto& offer : judge.facts.shop.Infos.Info) {
        if (!offer.Use) continue;
        const std::string lasts = offer.CountType == 1 ? "x" + std::to_string(offer.GetItemCount)
                                  : offer.Hour > 0     ? std::to_string(offer.Hour / 24) + " days"
                                                       : "for good";
        std::printf("%-28s %-9s %7d %-6s %6.1f\n", judge.Name(offer.ItemNameID).c_str(), lasts.c_str(),
                    offer.Price, judge.Name(judge.facts.items.GetItem(offer.PriceType)->NameStringID).c_str(),
                    judge.HoursFor(offer));
    }
}

void PrintWeapons(const goods::BalanceAnalyser& judge, goods::BalanceAnalyser::Wears wears) {
    std::printf("\n%-28s %6s", wears == goods::BalanceAnalyser::Wears::Vest ? "against a vest" : "weapon",
                "hours");
    for (const double distance : goods::kDistances) std::printf(" at %3.0f", distance);
    std::printf(" reload kills reach  head  pace\n");
    int slot = -1;
    for (const auto& weapon : judge.Weapons(wears)) {
        if (std::exchange(slot, weapon.row->TargetSlot) != weapon.row->TargetSlot) std::printf("\n");
        std::string hours = weapon.isEverybodys ? "yours" : "-";
        for (const auto& offer : judge.facts.shop.Infos.Info)
            if (!weapon.isEverybodys && offer.GetItemCode == weapon.item->ID && offer.Hour < 0) {
                char text[16];
                std::snprintf(text, sizeof text, "%.1f", judge.HoursFor(offer));
                hours = text;
            }
        std::printf("%-28s %6s", judge.Name(weapon.item->NameStringID).c_str(), hours.c_str());
        for (const double seconds : weapon.kills) std::printf(" %6.2f", seconds);
        std::printf(" %6.1f %5d %5.0f %5.0f %4.0f%%\n", weapon.reload, weapon.magazine, weapon.reach,
                    weapon.head, 100 * (1 - weapon.row->MoveSpeedPenalty));
    }
}

}  // namespace

int main(int count, char** words) {
    if (count < 2) return std::fprintf(stderr, "judge_goods CONTENT\n"), 2;
    try {
        const auto packed = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "packed";
        const auto report = tools::Pack(words[1], packed);
        for (const auto& mistake : report.errors) std::fprintf(stderr, "%s\n", mistake.c_str());
        if (!report.errors.empty()) return 1;
        const goods::BalanceAnalyser judge(packed);
        for (const auto print : {PrintIncome, PrintLevels, PrintMissions, PrintOffers}) print(judge);
        for (const auto wears : {goods::BalanceAnalyser::Wears::Nothing, goods::BalanceAnalyser::Wears::Vest})
            PrintWeapons(judge, wears);
    } catch (const std::exception& error) {
        return std::fprintf(stderr, "%s\n", error.what()), 1;
    }
}
