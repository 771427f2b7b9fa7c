// Messages of the shop: items, random boxes and packages.
#pragma once

#include "client/net/protocol/belongings.h"

namespace QivServerCommon::LobbyProtocol {

using namespace BaseProtocol;

// The player buys something in the shop.
struct REQ_BUY_ITEM : REQ_BASE {
    int ID = 0;  // row of the shop table
    HAS_FIELDS(REQ_BUY_ITEM)

    int OfferId() const { return ID; }
    void SetOfferId(int offerId) { ID = offerId; }
};

struct ANS_BUY_ITEM : ANS_BASE {
    InventoryItem ii;  // the bought item; empty if nothing was added to the inventory
    int GI = 0;        // eFixedItem that the player has paid with
    int C = 0;         // how much of GI the player has left
    int PGI = -1;      // eFixedItem that the player has bought, -1 for none
    int PC = 0;        // how much of PGI the player has now
    HAS_FIELDS(ANS_BUY_ITEM)

    const InventoryItem& BoughtItem() const { return ii; }
    int PaidCurrency() const { return GI; }
    int PaidCurrencyBalance() const { return C; }
    int BoughtCurrency() const { return PGI; }
    int BoughtCurrencyBalance() const { return PC; }

    void SetBoughtItem(const InventoryItem& item) { ii = item; }
    void SetPaidCurrency(int currency, int newBalance) {
        GI = currency;
        C = newBalance;
    }
    void SetBoughtCurrency(int currency, int newBalance) {
        PGI = currency;
        PC = newBalance;
    }
};

// The player buys more time for an item.
struct REQ_ITEM_PERIOD_EXTENTION : REQ_BASE {
    std::int64_t IUID = 0;  // UID of the item
    int SIID = 0;           // row of the shop table
    HAS_FIELDS(REQ_ITEM_PERIOD_EXTENTION)

    std::int64_t ItemUid() const { return IUID; }
    int OfferId() const { return SIID; }

    void SetItemUid(std::int64_t uid) { IUID = uid; }
    void SetOfferId(int offerId) { SIID = offerId; }
};

struct ANS_ITEM_PERIOD_EXTENTION : ANS_BASE {
    InventoryItem ii;  // the item with its new time
    int GI = 0;        // eFixedItem that the player has paid with
    int C = 0;         // how much of GI the player has left
    HAS_FIELDS(ANS_ITEM_PERIOD_EXTENTION)

    const InventoryItem& ExtendedItem() const { return ii; }
    int PaidCurrency() const { return GI; }
    int PaidCurrencyBalance() const { return C; }

    void SetExtendedItem(const InventoryItem& item) { ii = item; }
    void SetPaidCurrency(int currency, int newBalance) {
        GI = currency;
        C = newBalance;
    }
};

// The client asks how close the player is to a rare reward of each random box.
struct REQ_USER_SHOP_INFO : REQ_BASE {
    HAS_FIELDS(REQ_USER_SHOP_INFO)
};

struct ANS_USER_SHOP_INFO : ANS_BASE {
    std::vector<RandomboxStackInfo> RBS;  // boxes that the player has opened
    HAS_FIELDS(ANS_USER_SHOP_INFO)

    const std::vector<RandomboxStackInfo>& OpenedBoxes() const { return RBS; }
    void SetOpenedBoxes(const std::vector<RandomboxStackInfo>& boxes) { RBS = boxes; }
};

// This message is unused, and only kept because the protocol has it.
struct REQ_OPEN_RANDOMBOX : REQ_BASE {
    std::int64_t UID = 0;
    HAS_FIELDS(REQ_OPEN_RANDOMBOX)
};

// This message is unused, and only kept because the protocol has it.
struct ANS_OPEN_RANDOMBOX : ANS_BASE {
    std::int64_t UID = 0;
    HAS_FIELDS(ANS_OPEN_RANDOMBOX)
};

// A reward from a random box.
struct SelectedItem {
    int GR = 0;    // grade: how valuable the item is
    int RA = 0;    // above 0 for a rare item
    int RIID = 0;  // item id
    int RIH = 0;   // hours for which the item can be used, -1 for ever
    int RIC = 0;   // how many of the item
    HAS_FIELDS(SelectedItem)

    int Grade() const { return GR; }
    bool IsRare() const { return RA > 0; }
    int ItemId() const { return RIID; }
    int LifetimeHours() const { return RIH; }
    int Count() const { return RIC; }

    void SetGrade(int grade) { GR = grade; }
    void SetRarity(int rarity) { RA = rarity; }
    void SetItemId(int itemId) { RIID = itemId; }
    void SetLifetimeHours(int hours) { RIH = hours; }
    void SetCount(int count) { RIC = count; }
};

// What was in the random boxes that the player has bought.
struct SYNC_OPEN_RANDOMBOX : SYNC_BASE {
    int BID = 0;                                // id in the random box table
    int SPC = 0;                                // boxes opened since the last rare reward
    std::vector<SelectedItem> SIL;              // rewards, one for each box
    std::vector<int> GD = std::vector<int>(7);  // won gold, coins and the like, by eFixedItem
    std::vector<InventoryItem> IL;              // the won items as they stand in the inventory
    HAS_FIELDS(SYNC_OPEN_RANDOMBOX)

    int BoxId() const { return BID; }
    int BoxesSinceRare() const { return SPC; }
    const std::vector<SelectedItem>& Rewards() const { return SIL; }
    const std::vector<int>& CurrencyAmounts() const { return GD; }
    const std::vector<InventoryItem>& InventoryItems() const { return IL; }

    void SetBoxId(int boxId) { BID = boxId; }
    void SetBoxesSinceRare(int count) { SPC = count; }
    void SetCurrencyAmounts(std::vector<int> amounts) { GD = std::move(amounts); }
    void AddReward(const SelectedItem& reward) { SIL.push_back(reward); }
    void AddCurrency(int currency, int amount) { GD[currency] += amount; }
    void AddInventoryItem(const InventoryItem& item) { IL.push_back(item); }
};

// This record is unused, and only kept because the protocol has it.
struct RewardInventoryItem {
    int ID = 0, C = 0, EH = 0, MSC = 0;
    HAS_FIELDS(RewardInventoryItem)
};

// This message is unused, and only kept because the protocol has it.
struct REQ_BUY_CASH_TOKEN : REQ_BASE {
    int storeType = 0;
    std::string productID;
    int shopTableID = 0;
    HAS_FIELDS(REQ_BUY_CASH_TOKEN)
};

// This message is unused, and only kept because the protocol has it.
struct ANS_BUY_CASH_TOKEN : ANS_BASE {
    std::int64_t token = 0;
    HAS_FIELDS(ANS_BUY_CASH_TOKEN)
};

// This message is unused, and only kept because the protocol has it.
struct REQ_RECEIPT_VERIFY : REQ_BASE {
    std::string country;
    std::int64_t buyToken = 0;
    int storeType = 0, shopTableID = 0;
    std::string receipt;
    HAS_FIELDS(REQ_RECEIPT_VERIFY)
};

// This message is unused, and only kept because the protocol has it.
struct ANS_RECEIPT_VERIFY : ANS_BASE {
    int cash = 0;
    std::int64_t LPT = 0;
    HAS_FIELDS(ANS_RECEIPT_VERIFY)
};

// The client asks which packages the player has bought.
struct REQ_PACKAGE_INFO : REQ_BASE {
    HAS_FIELDS(REQ_PACKAGE_INFO)
};

struct ANS_PACKAGE_INFO : ANS_BASE {
    std::vector<PurchasedPackageInfo> PC;  // all packages that the player has bought
    std::vector<PackageInfo> ICP;          // packages with rewards that aren't collected yet
    std::int64_t LPT = 0;                  // when the player has paid last, in ticks of engine::Date
    HAS_FIELDS(ANS_PACKAGE_INFO)

    const std::vector<PurchasedPackageInfo>& PurchasedPackages() const { return PC; }
    const std::vector<PackageInfo>& UnfinishedPackages() const { return ICP; }
    std::int64_t LastPaymentTicks() const { return LPT; }

    void SetPurchasedPackages(const std::vector<PurchasedPackageInfo>& packages) { PC = packages; }
    void SetUnfinishedPackages(const std::vector<PackageInfo>& packages) { ICP = packages; }
    void SetLastPaymentTicks(std::int64_t ticks) { LPT = ticks; }
};

// The player collects a reward of a package.
struct REQ_PACKAGE_REWARD : REQ_BASE {
    int GID = 0;  // package group
    int LV = 0;   // level of the reward, -1 for today's reward
    HAS_FIELDS(REQ_PACKAGE_REWARD)

    int PackageGroup() const { return GID; }
    int Level() const { return LV; }

    void SetPackageGroup(int packageGroup) { GID = packageGroup; }
    void SetLevel(int level) { LV = level; }
};

struct ANS_PACKAGE_REWARD : ANS_BASE {
    PackageInfo PI;  // the package after the reward was collected
    HAS_FIELDS(ANS_PACKAGE_REWARD)

    const PackageInfo& Package() const { return PI; }
    PackageInfo& Package() { return PI; }
};

// The player has bought a package whose rewards are collected one after the other.
struct SYNC_PACKAGE_REWARD : SYNC_BASE {
    PackageInfo PI;  // the package
    HAS_FIELDS(SYNC_PACKAGE_REWARD)

    const PackageInfo& Package() const { return PI; }
    void SetPackage(const PackageInfo& package) { PI = package; }
};

}  // namespace QivServerCommon::LobbyProtocol
