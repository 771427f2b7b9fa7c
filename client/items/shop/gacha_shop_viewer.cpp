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

constexpr int kBuyBoxesQuestion = 100554;  // "Buy and open {0}?"
constexpr int kOpenCount = 100981;         // "Open {0}"
constexpr int kGuaranteedItem = 100991;    // "At 100%: {0}"
constexpr int kLimitReached = 100993;
constexpr int kYouHave = 110825;

std::vector<const QivData::RandomBoxInfoTable::Info*> RewardsOf(int boxID) {
    const auto* boxes = GameData::getRandomBoxInfoTable();
    return boxes ? boxes->GetItem(boxID) : std::vector<const QivData::RandomBoxInfoTable::Info*>();
}

// Returns how many boxes the player has opened since he last got the box's rare item.
int BoxesSinceRareItem(int boxID) { return MyInfo::Instance().GetRandomBoxStack(boxID); }

// Returns the id under which the table of box contents lists the box that this offer sells.
int BoxIDOf(const Shop::Offer& offer) {
    const auto* boxItem = GameData::FindItem(offer.ItemID());
    return boxItem ? boxItem->LinkID : 0;
}

// Returns the question whether the player wants to buy the boxes, with their price and the player's money.
std::string PurchaseQuestion(const Shop::Offer& offer) {
    const int boxCount = offer.ItemCount(), currencyItemID = offer.PriceType;
    const auto* currency = GameData::FindItem(currencyItemID);
    const std::string currencyName = currency ? UILabelEx::GetString(currency->NameStringID) : "";
    const int balance = ItemManager::Instance().GetBalance(currencyItemID);
    const std::string question = Format(UILabelEx::GetString(kBuyBoxesQuestion), boxCount);
    const std::string price = Shop::PriceText(offer) + " " + currencyName;
    const std::string ownedMoney = Format("{0}: {1:N0}", UILabelEx::GetString(kYouHave), balance);
    return question + "\n" + price + "\n" + ownedMoney;
}

// For some kinds of boxes, the player is sure to get a rare item once he has opened a certain number of them.
struct RareItemGuarantee {
    int boxCount = 0;  // 0: there is no guarantee
    int itemNameTextID = 0;
};

RareItemGuarantee GuaranteeOf(int boxID) {
    const auto* boxes = GameData::getRandomBoxInfoTable();
    const auto* rareReward = boxes ? boxes->GetRareItem(boxID) : nullptr;
    const auto* rareItem =
        rareReward ? GameData::getRewardInfoTable()->GetRewardItem(rareReward->RewardID) : nullptr;
    if (!rareItem) return {};
    return {.boxCount = rareReward->FixCount, .itemNameTextID = rareItem->NameStringID};
}

}  // namespace

// ---- list of probabilities ----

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

static void ShowReward(GachaItemSlot& slot, const QivData::RandomBoxInfoTable::Info& reward) {
    slot.SetInfomation(reward);
}

// Shows a page of what the box can contain, with the probabilities.
void GachaPercentageViewer::ShowPage(int page) {
    const auto rewards = RewardsOf(_boxID);
    const auto slots = _slotRoot->FindAllInDescendants<GachaItemSlot>();
    const int slotsPerPage = static_cast<int>(slots.size());
    _pages->Show(page, PageButtons::PageCountFor(static_cast<int>(rewards.size()), slotsPerPage));
    const auto firstReward = static_cast<std::size_t>(page * slotsPerPage);
    for (std::size_t i = 0; i < slots.size(); ++i) {
        const std::size_t rewardIndex = firstReward + i;
        const bool hasReward = rewardIndex < rewards.size();
        slots[i]->Owner().SetActive(hasReward);
        if (hasReward) ShowReward(*slots[i], *rewards[rewardIndex]);
    }
}

// ---- one box ----

void PriceRoot::Show(const Shop::Offer& offer) const {
    const bool isOnSale = offer.Sale != 0;
    buttonText->text = Format(UILabelEx::GetString(kOpenCount), offer.ItemCount());
    saleLabel->text = isOnSale ? Format("[s]{0:N0}[/s]", offer.SalePrice) : "";
    priceLabel->text = Shop::PriceText(offer);
    priceIcon->name = Shop::CurrencyIcon(offer.PriceType);
}

// Shows a random box that the shop sells. `onRequestBuy` runs when one of its price buttons is clicked,
// `onClickShowItemList` when the player wants to see what the box can contain.
void GachaShopElement::ShowBox(const Shop::Offer& offer, const OnRequestBuy& onRequestBuy,
                               const OnClickShowItemList& onClickShowItemList) {
    Owner().SetActive(true);
    _itemNameLabel->SetStringID(offer.ItemNameID);
    _itemTextureLoader->SetTextureInBundle(offer.ThumbNail);
    ShowPriceButtons(offer, onRequestBuy);

    const int boxID = BoxIDOf(offer);
    const auto showList = [onClickShowItemList, nameTextID = offer.ItemNameID, boxID] {
        onClickShowItemList(nameTextID, boxID);
    };
    _showItemListBtn->onClick.Set({this, showList});
    ShowProgressToGuaranteedItem(boxID);
}

// The shop sells the same box in different quantities. Shows a price button for each quantity, and hides the
// buttons that are left over.
void GachaShopElement::ShowPriceButtons(const Shop::Offer& offer, const OnRequestBuy& onRequestBuy) {
    auto offersByQuantity = Shop::OffersOfSameItem(offer);
    std::ranges::sort(offersByQuantity, {}, &Shop::Offer::ItemCount);
    for (std::size_t i = 0; i < _priceRoots.size(); ++i) {
        const bool hasOffer = i < offersByQuantity.size();
        _priceRoots[i].rootObject->SetActive(hasOffer);
        if (hasOffer) SetUpPriceButton(_priceRoots[i], *offersByQuantity[i], onRequestBuy);
    }
}

void GachaShopElement::SetUpPriceButton(const PriceRoot& priceButton, const Shop::Offer& offer,
                                        const OnRequestBuy& onRequestBuy) {
    priceButton.Show(offer);
    // Keeps the id, because the offer's address changes if the tables are loaded again.
    const auto requestBuy = [onRequestBuy, offerID = offer.ID] {
        if (const auto* chosenOffer = Shop::FindOffer(offerID)) onRequestBuy(*chosenOffer);
    };
    priceButton.buyBtn->onClick.Set({this, requestBuy});
}

// If this kind of box guarantees a rare item after a number of opened boxes, shows how much of that number
// the player has reached. Otherwise hides the progress bar.
void GachaShopElement::ShowProgressToGuaranteedItem(int boxID) {
    const RareItemGuarantee guarantee = GuaranteeOf(boxID);
    const bool hasGuarantee = guarantee.boxCount > 0;
    SetProgressVisible(hasGuarantee);
    if (!hasGuarantee) return;
    SetProgress(static_cast<float>(BoxesSinceRareItem(boxID)) / static_cast<float>(guarantee.boxCount));
    const std::string rareItemName = UILabelEx::GetString(guarantee.itemNameTextID);
    _fixStackLabel->text = Format(UILabelEx::GetString(kGuaranteedItem), rareItemName);
}

void GachaShopElement::SetProgressVisible(bool isVisible) {
    _boxStackProgress->Owner().SetActive(isVisible);
    _fixStackLabel->Owner().SetActive(isVisible);
    _percentageLabel->Owner().SetActive(isVisible);
    _gageUnderEffect->SetActive(false);  // only a full bar has this effect
}

// Sets the progress bar; 1 is full.
void GachaShopElement::SetProgress(float progress) {
    _boxStackProgress->value = progress;
    _percentageLabel->text = Format("{0}%", std::lround(progress * 100));
    _gageUnderEffect->SetActive(progress >= 1);
}

// ---- page of boxes ----

void PremiumGachaShopViewer::ShowItems(const Offers& showList) {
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

// Buys random boxes if the player confirms it.
void PremiumGachaShopViewer::OnClickBuyItem(const Offer& offer) {
    currentBilling = offer.ID;
    const auto buy = [this] {
        Shop::req_buy_item(currentBilling, {this, &PremiumGachaShopViewer::OnBuyResult});
    };
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, /*title=*/offer.ItemNameID, PurchaseQuestion(offer),
                                  {this, buy}, /*cancel=*/{});
}

// The server has answered a purchase. If it has failed, tells the player why. After a successful purchase,
// nothing is left to do, because the server sends the contents of the box by itself.
void PremiumGachaShopViewer::OnBuyResult(int result) {
    const Offer* offer = Shop::FindOffer(currentBilling);
    currentBilling = -1;  // no offer is being bought any more
    const bool hasFailed = result != 0;
    if (hasFailed && offer) ShowPurchaseError(result, offer->PriceType);
}

// Shows why the server has refused a purchase.
void PremiumGachaShopViewer::ShowPurchaseError(int resultCode, int currencyItemID) {
    switch (resultCode) {
        case eRtn_MaxCount_Over_Randombox_RewardGoods:
            return PopupManager::ShowError(kLimitReached, text_id::kNoRoomForBoxRewards);
        case eRtn_ShopItem_Not_Enough_Goods:
        case eRtn_DB_ShopItem_Not_Enough_Gold:
        case eRtn_ShopItem_Not_Enough_Cash:
            return ShowInsufficientFunds(currencyItemID);
        default:
            return PopupManager::ShowError(text_id::kNotice, Shop::PurchaseErrorTextID(resultCode));
    }
}

// Offers to open the page where the player can get more of the currency.
void PremiumGachaShopViewer::ShowInsufficientFunds(int currencyItemID) {
    const auto [title, text] = Shop::GetInsufficientFundsText(currencyItemID);
    const auto getMore = [currencyItemID] { Shop::CurrentPage().onLinkToBilling(currencyItemID); };
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, title, text, {this, getMore}, {});
}
