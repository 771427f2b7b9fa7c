// The contents of packages, and the rewards of the level package, which the player can claim one by one as he
// reaches the levels.
#pragma once

#include <map>
#include <vector>

#include "client/core/ui/ui_label_ex.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/net/protocol/belongings.h"
#include "engine/ui/button.h"

// An item that a package contains.
struct PackageReward {
    int itemID = 0;
    int hours = -1;  // how long the item can be used; -1: for ever
    int count = 1;

    static std::vector<PackageReward> FromPackage(int packageID);
    std::string AmountText() const;   // "3,000" for currencies and tickets, "7 days" for everything else
    std::string Description() const;  // "Wasp SMG [7 days]", "3,000 gold", "Crate Ticket x3"
};

// A cell that shows an item of a package.
class GrowUpItem : public engine::Component {
public:
    engine::Ref<UILabelEx> itemName;
    engine::Ref<engine::Label> itemDuration;
    engine::Ref<UITextureLoader> itemThumbnail;
    engine::Ref<engine::SceneObject> completeUIRoot;  // marks the item as received
    HAS_FIELDS(GrowUpItem)

    void SetItemInfo(const PackageReward& reward);
    static void Show(const std::vector<engine::Ref<GrowUpItem>>& cells,
                     const std::vector<PackageReward>& rewards, bool areReceived);
};

// The rewards of the level package, one level at a time, with a button to claim them.
class GrowUpItemList : public engine::Component {
public:
    using PackageInfo = QivServerCommon::LobbyProtocol::PackageInfo;

    engine::Ref<engine::Label> levelRewardText;
    engine::Ref<engine::Button> levelRewardBtn, _leftBtn, _rightBtn;
    std::vector<engine::Ref<GrowUpItem>> itemInfoUIList;
    int level_Max = 30;  // the last level with a reward
    int level_Inc = 1;   // the number of levels from one reward to the next
    HAS_FIELDS(GrowUpItemList)

    engine::Handler<> growUpRewardCompleteCallback;  // called after a reward has been claimed

    void InitPackageItems(int packageGroup);
    void OnClickUIBtn_LeftBtn() { SetLevelItemInfo(currentLevel - level_Inc); }
    void OnClickUIBtn_RightBtn() { SetLevelItemInfo(currentLevel + level_Inc); }
    void OnClickUIBtn_LevelRewardBtn();

    // The player's package of this group, if not all of its rewards have been claimed; otherwise null.
    static const PackageInfo* FindUnfinishedPackage(int packageGroup);
    static bool HasUnclaimedReward();  // whether the player can claim a reward now

private:
    static bool CanClaim(int packageGroup, int level);
    int SelectLevel() const;
    bool IsClaimed(int level) const;
    void SetLevelItemInfo(int level);
    void LevelRewardCallback(const PackageInfo& info);

    std::map<int, std::vector<PackageReward>> rewardItemIDs;  // by level
    int currentLevel = 0, currentPackageGroup = -1;
};
