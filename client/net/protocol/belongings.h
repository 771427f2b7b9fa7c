// What a player owns, as several messages of the lobby carry it.
#pragma once

#include "client/net/protocol/base_protocol.h"

namespace QivServerCommon::LobbyProtocol {

using namespace BaseProtocol;

// An item that a player owns.
struct InventoryItem {
    std::int64_t UID = 0;  // identifies this item; 0 means no item
    int ID = 0;            // item id: which kind of item this is
    int C = 1;             // how many of this item the player has
    int RemainTime = -1;   // seconds for which the item can still be used, -1 for ever
    bool IA = false;       // the time is running, because the item is in use
    std::int16_t EH = -1;  // hours for which the item was bought, -1 for ever
    HAS_FIELDS(InventoryItem)

    std::int64_t Uid() const { return UID; }
    int ItemId() const { return ID; }
    int Count() const { return C; }
    bool IsActive() const { return IA; }
    int LifetimeHours() const { return EH; }

    void SetUid(std::int64_t uid) { UID = uid; }
    void SetItemId(int itemId) { ID = itemId; }
    void SetCount(int count) { C = count; }
    void SetActive(bool isActive) { IA = isActive; }
    void SetLifetimeHours(int hours) { EH = static_cast<std::int16_t>(hours); }
};

// How many boxes of one kind the player has opened without a rare reward.
struct RandomboxStackInfo {
    int BID = 0;  // item id of the box
    int SPC = 0;  // boxes opened since the last rare reward
    HAS_FIELDS(RandomboxStackInfo)

    int BoxId() const { return BID; }
    int BoxesSinceRare() const { return SPC; }
    int& BoxesSinceRare() { return SPC; }

    void SetBoxId(int boxId) { BID = boxId; }
};

// A kind of package that the player has bought.
struct PurchasedPackageInfo {
    int GID = 0;  // package group
    int CT = 0;   // how often the player has bought the package
    HAS_FIELDS(PurchasedPackageInfo)

    int PackageGroup() const { return GID; }
    int& PurchaseCount() { return CT; }

    void SetPackageGroup(int packageGroup) { GID = packageGroup; }
};

// A package whose rewards are collected one after the other.
struct PackageInfo {
    int GID = 0;           // package group
    bool IC = false;       // all rewards have been collected
    std::int64_t LD = 0;   // when a reward was collected last, in ticks of engine::Date
    std::vector<int> LSL;  // levels, or days, whose rewards have been collected
    HAS_FIELDS(PackageInfo)

    int PackageGroup() const { return GID; }
    bool AreAllRewardsClaimed() const { return IC; }
    std::int64_t LastClaimTicks() const { return LD; }
    const std::vector<int>& ClaimedLevels() const { return LSL; }
    std::vector<int>& ClaimedLevels() { return LSL; }

    void SetPackageGroup(int packageGroup) { GID = packageGroup; }
    void SetAllRewardsClaimed(bool areAllClaimed) { IC = areAllClaimed; }
    void SetLastClaimTicks(std::int64_t ticks) { LD = ticks; }
};

}  // namespace QivServerCommon::LobbyProtocol
