#include "client/items/shop/gacha_shop_viewer.h"

#include <algorithm>
#include <cmath>

#include "client/core/ui/page_buttons.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/net/protocol/return_type.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivData::GameData;

using PriceRoot = GachaShopElement::PriceRoot;
FIELDS(GachaPercentageViewer, void, _slotRoot, _itemNameLabel, _pages)
FIELDS(PriceRoot, void, rootObject, buyBtn, buttonText, priceLabel, saleLabel, priceIcon)
FIELDS(GachaShopElement, void, _itemNameLabel, _itemTextureLoader, _priceRoots, _boxStackProgress,
       _fixStackLabel, _percentageLabel, _gageUnderEffect, _showItemListBtn)
FIELDS(PremiumGachaShopViewer, ShopViewer, _itemViewers, _percentageViewer)
METHODS(GachaPercentageViewer, SetShow)
REGISTER_COMPONENT(GachaPercentageViewer)
REGISTER_COMPONENT(GachaShopElement)
REGISTER_COMPONENT(PremiumGachaShopViewer)

namespace {

std::vector<const QivData::RandomBoxInfoTable::Info*> RewardsOf(int boxID) {
    const auto* boxes = GameData::getRandomBoxInfoTable();
    return boxes ? boxes->GetItem(boxID) : std::vector<const QivData::RandomBoxInfoTable::Info*>();
}

}  // namespace

// ---- chances ----

void GachaPercentageViewer::SetItems(int nameStringID, int boxID) {
    _itemNameLabel->SetStringID(nameStringID);
    _boxID = boxID;
}

void GachaPercentageViewer::SetShow(bool isShow) {
    Owner().SetActive(isShow);
    if (!isShow) return;
    _pages->onPage = {this, &GachaPercentageViewer::OnPageChange};
    OnPageChange(0);
}

void GachaPercentageViewer::OnPageChange(int page) {
    const auto rewards = RewardsOf(_boxID);
    const auto slots = _slotRoot->FindAllInDescendants<GachaItemSlot>();
    const int perPage = static_cast<int>(slots.size());
    _pages->Show(page, PageButtons::PageCountFor(static_cast<int>(rewards.size()), perPage));
    auto next = static_cast<std::size_t>(page * perPage);
    for (const auto& slot : slots) {
        slot->Owner().SetActive(next < rewards.size());
        if (next < rewards.size()) slot->SetInfomation(*rewards[next]);
        ++next;
    }
}

// ---- a box ----

void PriceRoot::Show(const Shop::Row& row) const {
    buttonText->text = Format(UILabelEx::GetString(100981), row.GetItemCount);
    saleLabel->text = row.Sale != 0 ? Format("[s]{0:N0}[/s]", row.SalePrice) : "";
    priceLabel->text = Shop::PriceText(row);
    priceIcon->name = Shop::CurrencyIcon(row.PriceType);
}

void GachaShopElement::SetInfomation(const Shop::Row& row, const OnRequestBuy& onRequestBuy,
                                     const OnClickShowItemList& onClickShowItemList) {
    Owner().SetActive(true);
    _itemNameLabel->SetStringID(row.ItemNameID);
    _itemTextureLoader->SetTextureInBundle(row.ThumbNail);

    auto quantities = GameData::getShopInfoTabel()->GetSameGroupItems(row.ItemGroup);
    std::ranges::sort(quantities, {}, &Shop::Row::GetItemCount);
    for (std::size_t i = 0; i < _priceRoots.size(); ++i) {
        const PriceRoot& price = _priceRoots[i];
        price.rootObject->SetActive(i < quantities.size());
        if (i >= quantities.size()) continue;
        price.Show(*quantities[i]);
        const auto buy = [onRequestBuy, id = quantities[i]->ID] {
            if (const auto* wanted = Shop::FindRow(id)) onRequestBuy(*wanted);
        };
        price.buyBtn->onClick.Set({this, buy});
    }

    const auto* item = GameData::ItemOf(row.GetItemCode);
    const int boxID = item ? item->LinkID : 0;
    const auto showList = [onClickShowItemList, name = row.ItemNameID, boxID] {
        onClickShowItemList(name, boxID);
    };
    _showItemListBtn->onClick.Set({this, showList});
    ShowStack(boxID);
}

// Some boxes promise something rare after so many of them.
void GachaShopElement::ShowStack(int boxID) {
    const auto* boxes = GameData::getRandomBoxInfoTable();
    const auto* rare = boxes ? boxes->GetRareItem(boxID) : nullptr;
    const auto* prize = rare ? GameData::getRewardInfoTable()->GetRewardItem(rare->RewardID) : nullptr;
    const bool promises = prize && rare->FixCount > 0;
    _boxStackProgress->Owner().SetActive(promises);
    _fixStackLabel->Owner().SetActive(promises);
    _percentageLabel->Owner().SetActive(promises);
    _gageUnderEffect->SetActive(false);
    if (!promises) return;
    const float part =
        static_cast<float>(MyInfo::Instance().GetRandomBoxStack(boxID)) / static_cast<float>(rare->FixCount);
    _boxStackProgress->value = part;
    _percentageLabel->text = Format("{0}%", std::lround(part * 100));
    _gageUnderEffect->SetActive(part >= 1);
    _fixStackLabel->text = Format(UILabelEx::GetString(100991), UILabelEx::GetString(prize->NameStringID));
}

// ---- all of them ----

void PremiumGachaShopViewer::ShowItems(const Rows& showList) {
    for (std::size_t i = 0; i < _itemViewers.size(); ++i)
        if (i < showList.size())
            _itemViewers[i]->SetInfomation(*showList[i], {this, &PremiumGachaShopViewer::OnClickBuyItem},
                                           {this, &PremiumGachaShopViewer::OnClickShowItemList});
        else
            _itemViewers[i]->SetDisable();
}

void PremiumGachaShopViewer::OnClickShowItemList(int nameStringID, int boxID) {
    _percentageViewer->SetItems(nameStringID, boxID);
    _percentageViewer->SetShow(true);
}

void PremiumGachaShopViewer::OnClickBuyItem(const Row& shopItemInfo) {
    currentBilling = shopItemInfo.ID;
    const auto buy = [this] {
        Shop::req_buy_item(currentBilling, {this, &PremiumGachaShopViewer::OnBuyResult});
    };
    const auto* money = GameData::ItemOf(shopItemInfo.PriceType);
    constexpr int kYouHave = 110825;
    const int purse = ItemManager::GetFixedItemIndexByItemID(shopItemInfo.PriceType);
    const std::string question =
        Format(UILabelEx::GetString(100554) + "\n{1} {2}\n{3}: {4:N0}", shopItemInfo.GetItemCount,
               Shop::PriceText(shopItemInfo), money ? UILabelEx::GetString(money->NameStringID) : "",
               UILabelEx::GetString(kYouHave), ItemManager::Instance().GetFixedItemCountByIdx(purse));
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, shopItemInfo.ItemNameID, question, {this, buy}, {});
}

// The server opens the box and tells what was in it.
void PremiumGachaShopViewer::OnBuyResult(int result) {
    const Row* row = Shop::FindRow(std::exchange(currentBilling, -1));
    if (result == 0 || !row) return;
    if (result == eRtn_MaxCount_Over_Randombox_RewardGoods)
        return PopupManager::ShowError(100993, text_id::kCrateRewardsFull);
    const bool isPoor = result == eRtn_ShopItem_Not_Enough_Goods ||
                        result == eRtn_DB_ShopItem_Not_Enough_Gold || result == eRtn_ShopItem_Not_Enough_Cash;
    if (!isPoor) return PopupManager::ShowError(text_id::kNotice, Shop::PurchaseErrorTextID(result));
    const auto [title, text] = Shop::GetInsufficientFundsText(row->PriceType);
    const auto more = [priceType = row->PriceType] { Shop::Open().onLinkToBilling(priceType); };
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, title, text, {this, more}, {});
}
