#include "client/items/shop/grow_up_item_list.h"

#include <algorithm>

#include "client/core/etc.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/model/item_manager.h"
#include "client/items/shop/shop.h"
#include "client/login/my_info.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivData::GameData;
using Utils::Etc;

FIELDS(GrowUpItem, void, itemName, itemDuration, itemThumbnail, completeUIRoot)
FIELDS(GrowUpItemList, void, levelRewardText, levelRewardBtn, _leftBtn, _rightBtn, itemInfoUIList, level_Max,
       level_Inc)
METHODS(GrowUpItemList, OnClickUIBtn_LeftBtn, OnClickUIBtn_RightBtn, OnClickUIBtn_LevelRewardBtn)
REGISTER_COMPONENT(GrowUpItem)
REGISTER_COMPONENT(GrowUpItemList)

namespace {

constexpr int kLevelRewardInMail = 100925;  // "Your level reward is in the mail."
constexpr int kRewardForLevel = 100933;     // "Reward for level {0}"

bool Contains(const std::vector<int>& numbers, int number) { return std::ranges::count(numbers, number) > 0; }

}  // namespace

// ---- items of a package ----

// Lists the items of a package. The table has ten columns for them, and the unused ones contain 0.
std::vector<PackageReward> PackageReward::FromPackage(int packageID) {
    std::vector<PackageReward> rewards;
    const auto* table = GameData::getPackageInfoTable();
    if (!table) return rewards;
    const std::vector<int> itemIDs = table->GetItemCodes(packageID);
    const std::vector<int> hours = table->GetItemHours(packageID);
    const std::vector<int> counts = table->GetItemCounts(packageID);
    for (std::size_t i = 0; i < itemIDs.size() && itemIDs[i] != 0; ++i)
        rewards.push_back({itemIDs[i], hours[i], counts[i]});
    return rewards;
}

std::string PackageReward::AmountText() const {
    const bool isCounted = ItemManager::IsCountedItem(itemID);
    if (isCounted) return Format("{0:N0}", count);
    return Etc::GetRemainTime(Etc::HourToSecond(std::max(hours, -1)));
}

// The item's name, and how many there are or how long it can be used. "" if the shop doesn't sell the item.
std::string PackageReward::Description() const {
    const auto* item = GameData::FindItem(itemID);
    if (!item || !GameData::getShopInfoTabel()->GetItemByGetItemCode(itemID)) return "";
    const ItemBase::Kind kind = QivData::Table::GetCode(itemID);
    if (kind == ItemBase::Kind::fixedItem) return ItemManager::FormatItemCount(itemID, count);
    const std::string name = UILabelEx::GetString(item->NameStringID);
    if (kind == ItemBase::Kind::character) return name;
    return Format("{0} [{1}]", name, AmountText());
}

// Shows an item, or hides the cell if the item table doesn't contain it.
void GrowUpItem::SetItemInfo(const PackageReward& reward) {
    const auto* item = GameData::FindItem(reward.itemID);
    Owner().SetActive(item != nullptr);
    if (!item) return;
    itemName->SetStringID(item->NameStringID);
    itemThumbnail->SetTextureInBundle(item->LobbyIcon);
    itemDuration->text = reward.AmountText();
}

// Shows the items of a package in these cells, and hides the cells that are left over.
void GrowUpItem::Show(const std::vector<Ref<GrowUpItem>>& cells, const std::vector<PackageReward>& rewards,
                      bool areReceived) {
    for (std::size_t i = 0; i < cells.size(); ++i) {
        cells[i]->SetItemInfo(i < rewards.size() ? rewards[i] : PackageReward());
        cells[i]->completeUIRoot->SetActive(areReceived);
    }
}

// ---- rewards of the level package ----

const GrowUpItemList::PackageInfo* GrowUpItemList::FindUnfinishedPackage(int packageGroup) {
    const auto& unfinishedPackages = MyInfo::Instance().incompletePackageList;
    const auto found = std::ranges::find(unfinishedPackages, packageGroup, &PackageInfo::PackageGroup);
    return found == unfinishedPackages.end() ? nullptr : &*found;
}

// Whether the player has bought the package and reached this level, and hasn't claimed its reward yet.
bool GrowUpItemList::CanClaim(int packageGroup, int level) {
    const PackageInfo* package = FindUnfinishedPackage(packageGroup);
    const auto* levelTable = GameData::getExpInfoTable();
    const auto* playerLevel = levelTable ? levelTable->FindLevelByExp(MyInfo::Instance().CurExp) : nullptr;
    if (!package || !playerLevel) return false;
    return playerLevel->Level >= level && !Contains(package->ClaimedLevels(), level);
}

bool GrowUpItemList::HasUnclaimedReward() {
    using QivData::PackageInfoTable::PackageType;
    const auto* packages = GameData::getPackageInfoTable();
    if (!packages) return false;
    for (const auto* row : packages->GetPackagesByPackageType(PackageType::GrowUpPackage))
        if (CanClaim(row->PackageGroup, row->GetLevel)) return true;
    return false;
}

// Reads the rewards of a level package from the table, and shows those of one level, if possible of a level
// whose reward can be claimed.
void GrowUpItemList::InitPackageItems(int packageGroup) {
    currentPackageGroup = packageGroup;
    rewardItemIDs.clear();
    for (const auto* row : GameData::getPackageInfoTable()->GetPackagesByPackageGroup(packageGroup)) {
        const int level = row->GetLevel;
        if (level >= 0 && level <= level_Max)
            rewardItemIDs.try_emplace(level, PackageReward::FromPackage(row->ID));
    }
    std::erase_if(rewardItemIDs, [](const auto& entry) { return entry.second.empty(); });
    SetLevelItemInfo(SelectLevel());
}

// Returns the level to show after a refresh: the current one if its reward can be claimed, otherwise the
// first level with a reward to claim. If no reward can be claimed, the current level stays. If no
// level was selected yet (0), it is the first level that has a reward.
int GrowUpItemList::SelectLevel() const {
    const bool canClaimCurrent = CanClaim(currentPackageGroup, currentLevel);
    if (!canClaimCurrent)
        for (const auto& [level, rewards] : rewardItemIDs)
            if (CanClaim(currentPackageGroup, level)) return level;
    const bool hasSelection = currentLevel != 0;
    return hasSelection || rewardItemIDs.empty() ? currentLevel : rewardItemIDs.begin()->first;
}

// Shows the reward of a level. An arrow is enabled if there is also a reward `level_Inc` levels below or
// above. Does nothing if this level has no reward.
void GrowUpItemList::SetLevelItemInfo(int level) {
    const auto reward = rewardItemIDs.find(level);
    if (reward == rewardItemIDs.end()) return;
    currentLevel = level;
    levelRewardText->text = Format(UILabelEx::GetString(kRewardForLevel), level);
    _leftBtn->SetEnabled(rewardItemIDs.contains(level - level_Inc));
    _rightBtn->SetEnabled(rewardItemIDs.contains(level + level_Inc));
    levelRewardBtn->SetEnabled(CanClaim(currentPackageGroup, level));
    GrowUpItem::Show(itemInfoUIList, reward->second, IsClaimed(level));
}

// A package that was bought but isn't among the unfinished ones has no rewards left, so all levels are
// claimed.
bool GrowUpItemList::IsClaimed(int level) const {
    if (const PackageInfo* package = FindUnfinishedPackage(currentPackageGroup))
        return Contains(package->ClaimedLevels(), level);
    return Contains(MyInfo::Instance().CurrentPackageList, currentPackageGroup);
}

void GrowUpItemList::OnClickUIBtn_LevelRewardBtn() {
    Shop::req_package_reward(currentPackageGroup, currentLevel, {this, &GrowUpItemList::LevelRewardCallback});
}

void GrowUpItemList::LevelRewardCallback(const PackageInfo&) {
    PopupManager::ShowReward(text_id::kRewardTitle, kLevelRewardInMail, growUpRewardCompleteCallback);
}
