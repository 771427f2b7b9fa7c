#include "client/items/shop/shop_buy_popup.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/etc.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/shop/grow_up_item_list.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using QivData::GameData;
using Utils::Etc;

FIELDS(ShopPriceInfomation, void, MyButton, PriceType, Price, DayText, SaleValue)
FIELDS(ShopBuyPopup, void, ItemName, ExplainText, _ownedText, ItemImage, stats, PriceInfoRoot, PriceInfoGrid,
       MyMoneyText, BalanceText, _buyBtnRoot, _reBuyBtnRoot, _extentionOnlyBtnRoot, linkBillingRoot,
       ResultRoot, LoadingUI, linkBillingTitle, linkBillingDesc, resultTitle, ResultText)
METHODS(ShopPriceInfomation, OnClick)
METHODS(ShopBuyPopup, HidePopUp, OnClickBuyButton, OnClickPeriodExtentionBtn, OnClickLinkBilling,
        OnClickOkBtn)
REGISTER_COMPONENT(ShopPriceInfomation)
REGISTER_COMPONENT(ShopBuyPopup)

namespace {

// What is left of an item's time, in seconds; -1 for good.
int SecondsLeft(const ItemBase& item) {
    if (!item.isActive) return Etc::HourToSecond(item.expiredHour);
    return item.remainTime == -1
               ? -1
               : std::max(item.remainTime - static_cast<int>(World::current->clock.realTime), 0);
}

// What else is worn there: it has to come off. "" where there is nothing.
std::string OthersInPlaceOf(int itemID) {
    const auto* costume = GameData::CostumeOf(itemID);
    std::string names;
    if (!costume) return names;
    for (const auto& other : GameData::getItemInfoTable()->Infos.Info)
        if (const auto* its = other.ID != itemID ? GameData::CostumeOf(other.ID) : nullptr;
            its && its->EquipSlot == costume->EquipSlot)
            names += (names.empty() ? "" : ", ") + UILabelEx::GetString(other.NameStringID);
    return names;
}

// The shop has shown him with it. In a match he has only what he has chosen.
bool LiesUnused(int itemID) {
    using Kind = ItemBase::Kind;
    const Kind kind = QivData::Table::GetCode(itemID);
    if (kind != Kind::weapon && kind != Kind::costumeItem && kind != Kind::character) return false;
    const ItemManager& mine = ItemManager::Instance();
    return std::ranges::any_of(mine.GetAllItemByID(itemID), [&](const auto& item) {
        return mine.GetEquipBagIdx(item->UID) < 0 && mine.currentCharacterUID != item->UID;
    });
}

}  // namespace

// ---- an option ----

void ShopPriceInfomation::SetInfomation(const Shop::Row& row, bool isHeld) {
    holdinfo = row.ID;
    PriceType->name = Shop::CurrencyIcon(row.PriceType);
    Price->text = Format("{0:N0}", row.Price);
    DayText->text = row.CountType == 1 ? Format(UILabelEx::GetString(text_id::kItemCount),
                                                row.GetItemCount + row.BonusGetItemCount)
                                       : Etc::GetRemainTime(Etc::HourToSecond(row.Hour));
    SaleValue->Owner().SetActive(row.Sale > 0);
    SaleValue->text = Format("-{0}%  [s]{1:N0}[/s]", row.Sale, row.SalePrice);
    MyButton->SetSelect(isHeld);
}

void ShopPriceInfomation::OnClick() {
    if (const auto* row = Shop::FindRow(holdinfo)) Shop::Open()._ChangeHold(*row);
}

// ---- the popup ----

const Shop::Row* ShopBuyPopup::SelectedRow() const { return Shop::FindRow(_currentHoldItem); }

void ShopBuyPopup::ShowItemPopup(int shopItemID, OnPopupClose onClose) {
    _currentHoldItem = shopItemID;
    if (!SelectedRow()) return;
    onPopupClose = std::move(onClose);
    Owner().SetActive(true);
    SetPopUp();
}

void ShopBuyPopup::SetPopUp() {
    const Shop::Row& row = *SelectedRow();
    for (const auto& part : {ResultRoot, linkBillingRoot, LoadingUI}) part->SetActive(false);
    PriceInfoRoot->SetActive(true);
    ItemName->SetStringID(row.ItemNameID);
    std::string words = UILabelEx::GetString(row.Explain);
    if (const auto* package = GameData::getPackageInfoTable()->GetPackageInfoByShopID(row.ID))
        for (const PackageReward& reward : PackageReward::FromPackage(package->ID))
            words += "\n" + reward.Description();
    constexpr int kInPlaceOf = 110833;
    if (const std::string others = OthersInPlaceOf(row.GetItemCode); !others.empty())
        words += "\n" + Format(UILabelEx::GetString(kInPlaceOf), others);
    ExplainText->SetText(words);
    ItemImage->SetTextureInBundle(row.ThumbNail);
    stats.Show(row.GetItemCode);
    CheckItemOwned(row.GetItemCode);
    ChangeHold(row.ID);
}

// Some items can be had once and then only be made to last longer.
void ShopBuyPopup::CheckItemOwned(int itemID) {
    enum { ExtendOnly, BuyOnly, BuyOrExtend, AlwaysBuy };
    const ItemManager& mine = ItemManager::Instance();
    const auto owned = mine.GetAllItemByID(itemID);
    const bool isMoney = ItemManager::GetFixedItemIndexByItemID(itemID) >= 0;
    const bool lasts = std::ranges::all_of(owned, [](const auto& item) { return SecondsLeft(*item) < 0; });
    const int type = owned.empty() || isMoney ? BuyOnly : owned[0]->Type();
    _ownedText->Owner().SetActive(!owned.empty() && !isMoney);
    _buyBtnRoot->SetActive(type == BuyOnly || type == AlwaysBuy);
    _reBuyBtnRoot->SetActive(type == BuyOrExtend && !lasts);
    _extentionOnlyBtnRoot->SetActive(type == ExtendOnly && !lasts);
}

void ShopBuyPopup::ChangeHold(int shopItemID) {
    _currentHoldItem = shopItemID;
    if (!SelectedRow()) return;
    SetPriceInfomation();
    CheckBalance();
}

void ShopBuyPopup::SetPriceInfomation() {
    auto rows = GameData::getShopInfoTabel()->GetSameGroupItems(SelectedRow()->ItemGroup);
    std::ranges::sort(rows, {}, [](const Shop::Row* row) { return std::pair(row->Hour, row->ID); });
    while (PriceInfoGrid->ChildCount() < rows.size()) Copy(PriceInfoGrid->Child(0), PriceInfoGrid);
    for (std::size_t i = 0; i < PriceInfoGrid->ChildCount(); ++i) {
        const auto option = PriceInfoGrid->Child(i);
        option->SetActive(i < rows.size());
        if (i < rows.size())
            option->Get<ShopPriceInfomation>()->SetInfomation(*rows[i], rows[i]->ID == _currentHoldItem);
    }
}

int ShopBuyPopup::CheckBalance() {
    const Shop::Row& row = *SelectedRow();
    const int money =
        ItemManager::Instance().GetFixedItemCountByIdx(ItemManager::GetFixedItemIndexByItemID(row.PriceType));
    const int left = money - row.Price;
    MyMoneyText->text = Format("{0:N0}", money);
    BalanceText->text = Format("{0:N0}", left);
    BalanceText->colour = left < 0 ? Colour{0.91f, 0.31f, 0.31f, 1} : Colour{};
    return left;
}

bool ShopBuyPopup::CanBuyItem() {
    if (!SelectedRow()) return false;
    if (CheckBalance() >= 0) return true;
    linkBillingRoot->SetActive(true);
    PriceInfoRoot->SetActive(false);
    const auto [title, text] = Shop::GetInsufficientFundsText(SelectedRow()->PriceType);
    linkBillingTitle->text = title;
    linkBillingDesc->text = text;
    return false;
}

// ---- buying ----

void ShopBuyPopup::StartWaiting() {
    LoadingUI->SetActive(true);
    PriceInfoRoot->SetActive(false);
}

void ShopBuyPopup::OnClickBuyButton() {
    if (!CanBuyItem()) return;
    StartWaiting();
    Shop::req_buy_item(_currentHoldItem, {this, &ShopBuyPopup::OnBuyDone});
}

// The one that ends first gets the time.
void ShopBuyPopup::OnClickPeriodExtentionBtn() {
    if (!CanBuyItem()) return;
    const auto owned = ItemManager::Instance().GetAllItemByID(SelectedRow()->GetItemCode);
    if (owned.empty()) return;
    const auto first = std::ranges::min_element(owned, {}, [](const auto& item) {
        return static_cast<unsigned>(SecondsLeft(*item));  // what lasts comes last
    });
    StartWaiting();
    Shop::req_period_extention((*first)->UID, _currentHoldItem, SecondsLeft(**first),
                               {this, &ShopBuyPopup::OnExtentionDone});
}

void ShopBuyPopup::ShowResult(bool isBought, const std::string& text) {
    Define::SoundMgr().PlaySound(isBought ? "ui_buy" : "ui_error", {}, false);
    ResultRoot->SetActive(true);
    LoadingUI->SetActive(false);
    resultTitle->text = UILabelEx::GetString(isBought ? text_id::kPurchaseTitle : text_id::kNotice);
    ResultText->text = text;
}

void ShopBuyPopup::OnBuyDone(int result) {
    if (result != 0) return ShowResult(false, UILabelEx::GetString(Shop::PurchaseErrorTextID(result)));
    using QivData::PackageInfoTable::PackageType;
    constexpr int kAllByMail = 100923, kComesLater = 100924, kEquipIt = 110872;
    std::string words = UILabelEx::GetString(651);
    if (const auto* package = GameData::getPackageInfoTable()->GetPackageInfoByShopID(_currentHoldItem)) {
        const bool isAll = package->PackType < static_cast<int>(PackageType::GrowUpPackage);
        words += "\n" + UILabelEx::GetString(isAll ? kAllByMail : kComesLater);
    }
    if (SelectedRow() && LiesUnused(SelectedRow()->GetItemCode))
        words += "\n" + UILabelEx::GetString(kEquipIt);
    ShowResult(true, words);
    Shop::Open().onRefreshViewer();  // it is his now, however he closes this
}

void ShopBuyPopup::OnExtentionDone(int before, int after, int result) {
    if (result != 0) return ShowResult(false, UILabelEx::GetString(Shop::PurchaseErrorTextID(result)));
    const auto inWords = [](int seconds) {  // as the inventory says it
        const auto now = static_cast<std::int64_t>(World::current->clock.realTime);
        return seconds == -1 ? Etc::GetRemainTime(-1) : Etc::GetRemainTime(now + seconds, true);
    };
    ShowResult(true, Format("{0}\n{1} > {2}", UILabelEx::GetString(651), inWords(before), inWords(after)));
}

void ShopBuyPopup::OnClickLinkBilling() {
    const int priceType = SelectedRow() ? SelectedRow()->PriceType : -1;
    HidePopUp();
    onPopupClose(priceType);
}

void ShopBuyPopup::OnClickOkBtn() {
    HidePopUp();
    onPopupClose(-1);
}
