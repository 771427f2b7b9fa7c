// Checks that prices and weapons of the packed content are balanced.
#include <map>

#include "app/balance_analyser.h"
#include "tests/tools/packed_content_fixture.h"

namespace {

using balance::BalanceAnalyser;
using balance::Weapon;

constexpr int kGold = 1200000002, kCash = 1200000003;  // item ids of the two kinds of money

struct Balance : PackedContentTest {
    const BalanceAnalyser analyser{PackedContentFolder()};

    std::string NameOf(const Weapon& weapon) const { return analyser.EnglishText(weapon.item->NameStringID); }

    // Returns the prices in gold of everything that players can buy for good, by item id.
    std::map<int, int> GoldPrices() const {
        std::map<int, int> prices;
        for (const auto& offer : analyser.tables.shop.Infos.Info) {
            const bool isForGood = offer.Hour < 0;
            if (offer.Use && isForGood && offer.PriceType == kGold) prices[offer.GetItemCode] = offer.Price;
        }
        return prices;
    }

    // Random crates hold a certain prize in one of so many crates. Buying the prize alone must not cost more.
    void CheckPriceOfGuaranteedPrize(const QivData::RandomBoxInfoTable::Info& prize) const {
        const bool isGuaranteed = prize.FixCount > 0;
        if (!isGuaranteed) return;
        const auto& offers = analyser.tables.shop.Infos.Info;
        const auto* reward = analyser.tables.rewards.GetItem(prize.RewardID);
        for (const auto& crates : offers) {
            if (analyser.tables.items.GetItem(crates.GetItemCode)->LinkID != prize.BoxID) continue;
            for (const auto& single : offers) {
                const bool isSamePrize =
                    single.GetItemCode == reward->RewardItemID && single.Hour == reward->RewardItemHour;
                if (isSamePrize && single.PriceType == crates.PriceType)
                    EXPECT_LT(single.Price, crates.Price * prize.FixCount / crates.GetItemCount)
                        << analyser.EnglishText(single.ItemNameID)
                        << " costs more than crates that are sure to hold it";
            }
        }
    }

    // All players have the starter items for good. They can only want another one for another bag.
    void CheckOffersOfStarterItems() const {
        for (const auto& offer : analyser.tables.shop.Infos.Info) {
            if (!host::Accounts::IsStarter({.id = offer.GetItemCode})) continue;
            const bool isForGood = offer.Hour < 0;
            EXPECT_TRUE(isForGood && !analyser.tables.items.GetItem(offer.GetItemCode)->IsUnique())
                << "offer " << offer.ID << " sells what all players have already";
        }
    }

    // New players have some cash. If it bought much gold, nobody would have to play for that.
    void CheckPriceOfGold() const {
        constexpr double kFirstCash = 100;
        for (const auto& offer : analyser.tables.shop.Infos.Info) {
            if (offer.PriceType != kCash || offer.GetItemCode != kGold) continue;
            const int goldPerOffer = offer.GetItemCount + offer.BonusGetItemCount;
            EXPECT_LT(kFirstCash / offer.Price * goldPerOffer, 2 * analyser.EveningIncome().gold)
                << "the cash of the first day buys more than two evenings of play earn";
        }
    }
};

// An average player can buy a good weapon after the first evening, and most weapons after a month.
TEST_F(Balance, ShopPricesMatchWhatPlayersEarn) {
    const std::vector<Weapon> weapons = analyser.CompareWeapons();
    const std::map<int, int> prices = GoldPrices();
    const auto priceOf = [&](const Weapon& weapon) {
        const auto price = prices.find(weapon.item->ID);
        return weapon.isStarterWeapon || price == prices.end() ? 0 : price->second;
    };
    int cheapestMainWeapon = 1'000'000, allWeapons = 0;
    for (const Weapon& weapon : weapons) {
        const int price = priceOf(weapon);
        if (price == 0) continue;
        allWeapons += price;
        if (weapon.stats->TargetSlot == 0) cheapestMainWeapon = std::min(cheapestMainWeapon, price);
        for (const Weapon& other : weapons) {
            const bool isAlternative =
                other.stats->TargetSlot == weapon.stats->TargetSlot && other.item != weapon.item;
            if (isAlternative && priceOf(other) < price)
                EXPECT_FALSE(other.IsAsGoodAs(weapon))
                    << NameOf(weapon) << " does nothing better than the cheaper " << NameOf(other);
        }
    }
    EXPECT_GT(analyser.SavingsAfter(1).gold, cheapestMainWeapon);
    EXPECT_GT(analyser.SavingsAfter(30).gold, 0.6 * allWeapons);
    EXPECT_LT(analyser.SavingsAfter(30).gold, 1.2 * allWeapons);
    CheckOffersOfStarterItems();
    CheckPriceOfGold();
    for (const auto& prize : analyser.tables.randomBoxes.Infos.Info) CheckPriceOfGuaranteedPrize(prize);
}

// At some distance, each weapon that players buy has to kill faster than those that all players have. Guns
// that kill with one shot to the head needn't.
TEST_F(Balance, BoughtWeaponsBeatStarterWeapons) {
    constexpr double kHealth = 100;
    for (const auto armour : {BalanceAnalyser::Armour::NoVest, BalanceAnalyser::Armour::Vest}) {
        const std::vector<Weapon> weapons = analyser.CompareWeapons(armour);
        for (const Weapon& weapon : weapons) {
            if (weapon.isStarterWeapon || weapon.stats->Class == WEAPON_CLASS_THROWN) continue;
            const auto isFastestAt = [&](std::size_t distance) {
                return std::ranges::none_of(weapons, [&](const Weapon& other) {
                    return other.isStarterWeapon && other.stats->TargetSlot == weapon.stats->TargetSlot &&
                           other.timeToKillByDistance[distance] <= weapon.timeToKillByDistance[distance];
                });
            };
            const bool killsWithHeadShot =
                weapon.stats->Class != WEAPON_CLASS_STRIKE && weapon.headShotDamage >= kHealth;
            EXPECT_TRUE(isFastestAt(0) || isFastestAt(1) || isFastestAt(2) || killsWithHeadShot)
                << NameOf(weapon) << " is no better than a starter weapon"
                << (armour == BalanceAnalyser::Armour::Vest ? " against a vest" : "");
        }
    }
}

}  // namespace
