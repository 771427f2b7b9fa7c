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

// ---- one reward ----

std::vector<PackageReward> PackageReward::FromPackage(int packageID) {
    std::vector<PackageReward> rewards;
    const auto* table = GameData::getPackageInfoTable();
    if (!table) return rewards;
    const auto ids = table->GetItemCodes(packageID), hours = table->GetItemHours(packageID),
               counts = table->GetItemCounts(packageID);
    for (std::size_t i = 0; i < ids.size() && ids[i] != 0; ++i)
        rewards.push_back({ids[i], hours[i], counts[i]});
    return rewards;
}

std::string PackageReward::AmountText() const {
    if (ItemManager::GetFixedItemIndexByItemID(id) >= 0) return Format("{0:N0}", count);
    return Etc::GetRemainTime(Etc::HourToSecond(std::max(hour, -1)));
}

std::string PackageReward::Description() const {
    const auto* item = GameData::ItemOf(id);
    if (!item || !GameData::getShopInfoTabel()->GetItemByGetItemCode(id)) return "";
    const ItemBase::Kind kind = QivData::Table::GetCode(id);
    if (kind == ItemBase::Kind::fixedItem) return ItemManager::FormatItemCount(id, count);
    return Format(kind == ItemBase::Kind::character ? "{0}" : "{0} [{1}]",
                  UILabelEx::GetString(item->NameStringID), AmountText());
}

void GrowUpItem::SetItemInfo(const PackageReward& reward) {
    const auto* item = GameData::ItemOf(reward.id);
    Owner().SetActive(item != nullptr);
    if (!item) return;
    itemName->SetStringID(item->NameStringID);
    itemThumbnail->SetTextureInBundle(item->LobbyIcon);
    itemDuration->text = reward.AmountText();
}

void GrowUpItem::Show(const std::vector<Ref<GrowUpItem>>& cells, const std::vector<PackageReward>& rewards,
                      bool areReceived) {
    for (std::size_t i = 0; i < cells.size(); ++i) {
        cells[i]->SetItemInfo(i < rewards.size() ? rewards[i] : PackageReward());
        cells[i]->completeUIRoot->SetActive(areReceived);
    }
}

// ---- those of each level ----

const GrowUpItemList::PackageInfo* GrowUpItemList::FindUnfinishedPackage(int packageGroup) {
    const auto& open = MyInfo::Instance().incompletePackageList;
    const auto found = std::ranges::find(open, packageGroup, &PackageInfo::GID);
    return found == open.end() ? nullptr : &*found;
}

bool GrowUpItemList::CanClaim(int packageGroup, int level) {
    const auto* bought = FindUnfinishedPackage(packageGroup);
    const auto* levels = GameData::getExpInfoTable();
    const auto* reached = levels ? levels->LevelOf(MyInfo::Instance().CurExp) : nullptr;
    return bought && reached && reached->Level >= level && std::ranges::count(bought->LSL, level) == 0;
}

bool GrowUpItemList::HasUnclaimedReward() {
    const auto* packages = GameData::getPackageInfoTable();
    constexpr auto kGrows = QivData::PackageInfoTable::PackageType::GrowUpPackage;
    return packages && std::ranges::any_of(packages->GetPackagesByPackageType(kGrows), [](const auto* row) {
               return CanClaim(row->PackageGroup, row->GetLevel);
           });
}

void GrowUpItemList::InitPackageItems(int packageGroup) {
    currentPackageGroup = packageGroup;
    rewardItemIDs.clear();
    for (const auto* row : GameData::getPackageInfoTable()->GetPackagesByPackageGroup(packageGroup))
        if (row->GetLevel >= 0 && row->GetLevel <= level_Max)
            rewardItemIDs.try_emplace(row->GetLevel, PackageReward::FromPackage(row->ID));
    std::erase_if(rewardItemIDs, [](const auto& level) { return level.second.empty(); });
    const auto waits = [=](const auto& level) { return CanClaim(packageGroup, level.first); };
    const auto next = std::ranges::find_if(rewardItemIDs, waits);
    if (next != rewardItemIDs.end() && !CanClaim(packageGroup, currentLevel))
        currentLevel = next->first;
    else if (currentLevel == 0 && !rewardItemIDs.empty())
        currentLevel = rewardItemIDs.begin()->first;
    SetLevelItemInfo(currentLevel);
}

void GrowUpItemList::SetLevelItemInfo(int level) {
    const auto found = rewardItemIDs.find(level);
    if (found == rewardItemIDs.end()) return;
    currentLevel = level;
    levelRewardText->text = Format(UILabelEx::GetString(100933), level);
    _leftBtn->SetEnabled(rewardItemIDs.contains(level - level_Inc));
    _rightBtn->SetEnabled(rewardItemIDs.contains(level + level_Inc));

    const auto* bought = FindUnfinishedPackage(currentPackageGroup);
    const bool isReceived =  // all of it, once nothing more is to come
        bought ? std::ranges::count(bought->LSL, level) > 0
               : std::ranges::count(MyInfo::Instance().CurrentPackageList, currentPackageGroup) > 0;
    levelRewardBtn->SetEnabled(CanClaim(currentPackageGroup, level));
    GrowUpItem::Show(itemInfoUIList, found->second, isReceived);
}

void GrowUpItemList::OnClickUIBtn_LevelRewardBtn() {
    Shop::req_package_reward(currentPackageGroup, currentLevel, {this, &GrowUpItemList::LevelRewardCallback});
}

void GrowUpItemList::LevelRewardCallback(const PackageInfo&) {
    PopupManager::ShowReward(text_id::kRewardTitle, 100925, growUpRewardCompleteCallback);
}
