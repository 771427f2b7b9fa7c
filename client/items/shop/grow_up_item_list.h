// What packages bring, item by item, and the package that brings something with every level.
#pragma once

#include <map>
#include <vector>

#include "client/core/ui/ui_label_ex.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/net/protocol/belongings.h"
#include "engine/ui/button.h"

struct PackageReward {
    int id = 0, hour = -1, count = 1;

    static std::vector<PackageReward> FromPackage(int packageID);
    std::string AmountText() const;   // how long one has it, or how many there are of what everybody has
    std::string Description() const;  // "Wasp SMG [7 days]", "3,000 gold", "Crate Ticket x3"
};

class GrowUpItem : public engine::Component {
public:
    engine::Ref<UILabelEx> itemName;
    engine::Ref<engine::Label> itemDuration;
    engine::Ref<UITextureLoader> itemThumbnail;
    engine::Ref<engine::SceneObject> completeUIRoot;  // marks what has been received
    HAS_FIELDS(GrowUpItem)

    void SetItemInfo(const PackageReward& reward);
    static void Show(const std::vector<engine::Ref<GrowUpItem>>& cells,
                     const std::vector<PackageReward>& rewards, bool areReceived);
};

class GrowUpItemList : public engine::Component {
public:
    using PackageInfo = QivServerCommon::LobbyProtocol::PackageInfo;

    engine::Ref<engine::Label> levelRewardText;
    engine::Ref<engine::Button> levelRewardBtn, _leftBtn, _rightBtn;
    std::vector<engine::Ref<GrowUpItem>> itemInfoUIList;
    int level_Max = 30, level_Inc = 1;  // the last level with a reward, and how far they are apart
    HAS_FIELDS(GrowUpItemList)

    engine::Handler<> growUpRewardCompleteCallback;  // something has been claimed

    void InitPackageItems(int packageGroup);
    void OnClickUIBtn_LeftBtn() { SetLevelItemInfo(currentLevel - level_Inc); }
    void OnClickUIBtn_RightBtn() { SetLevelItemInfo(currentLevel + level_Inc); }
    void OnClickUIBtn_LevelRewardBtn();

    static const PackageInfo* FindUnfinishedPackage(int packageGroup);  // none if it brings nothing more
    static bool HasUnclaimedReward();                                   // one that waits to be claimed

private:
    static bool CanClaim(int packageGroup, int level);
    void SetLevelItemInfo(int level);
    void LevelRewardCallback(const PackageInfo& info);

    std::map<int, std::vector<PackageReward>> rewardItemIDs;  // by level
    int currentLevel = 0, currentPackageGroup = -1;
};
