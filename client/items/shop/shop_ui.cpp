#include "client/items/shop/shop_ui.h"

#include <algorithm>

#include "client/core/ui/page_buttons.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/model/item_manager.h"
#include "client/items/shop/shop_buy_popup.h"
#include "client/items/shop/shop_item.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivData::GameData;
using QivData::ShopItemInfo::ShopCategory;
using Kind = ItemBase::Kind;

FIELDS(ShopUi, UiContents, TopCategoryBtns, MidCategoryBtns, LeftCategory, SideCategoryBtnRoot,
       SideCategoryBtns, SelectedText, _viewerList, _emptyList, ServiceTermText, buyPopup)
METHODS(ShopUi, OnClickTop, OnChangeMidCategory, OnSelectSideBtn, OnClickSideCategory)
REGISTER_COMPONENT(ShopUi)

namespace {

// The counter that a price is paid from.
eFixedItem PurseOf(int priceType) {
    return static_cast<eFixedItem>(ItemManager::GetFixedItemIndexByItemID(priceType));
}

// A class of weapons, or a kind of grenades.
struct Side {
    int textID;
    eWeaponClass of = WEAPON_CLASS_NUM;  // all
    int grenadeType = GRENADE_TYPE_NUM;
};
const std::vector<Side> kMainSides{{1020},
                                   {text_id::kRifles, WEAPON_CLASS_RIFLE},
                                   {text_id::kSniperRifles, WEAPON_CLASS_SNIPER},
                                   {text_id::kMachineGuns, WEAPON_CLASS_MACHINEGUN},
                                   {text_id::kSubmachineGuns, WEAPON_CLASS_SUBMACHINEGUN},
                                   {text_id::kShotguns, WEAPON_CLASS_SHOTGUN}};
const std::vector<Side> kThrownSides{{1020},
                                     {text_id::kFragGrenades, WEAPON_CLASS_THROWN, GRENADE_TYPE_EXPLOSION},
                                     {text_id::kFlashGrenades, WEAPON_CLASS_THROWN, GRENADE_TYPE_FLASH_BANG},
                                     {text_id::kSmokeGrenades, WEAPON_CLASS_THROWN, GRENADE_TYPE_SMOKE}};
const std::vector<Side> kOneSide{{1020}};

const std::vector<Side>& SidesOf(int mid) {
    return mid == ShopUi::Main ? kMainSides : mid == ShopUi::Throw ? kThrownSides : kOneSide;
}

bool IsBetween(int value, int first, int last) { return value >= first && value <= last; }

}  // namespace

// ---- coming and going ----

void ShopUi::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    Shop::PageCallbacks& hooks = Shop::Open();
    hooks.onRequestShowBuyPopup = {this, &ShopUi::ShowBuyPopUp};
    hooks._SetSelect = {this, &ShopUi::SetSelectSingle};
    hooks._SelectedCheck = {this, [this](const Row& row, bool& is) { is = row.ID == SingleTarget; }};
    hooks._ServerTiemCheck = {this, [](const Row& row, bool& is) { is = IsOnSale(row); }};
    hooks._ChangeHold = {this, [this](const Row& row) { buyPopup->ChangeHold(row.ID); }};
    hooks._notifiOwned = {this, &ShopUi::ShowNotifiOwnedItemPopup};
    hooks.onLinkToBilling = {this, &ShopUi::LinkToBillingPage};
    hooks.onRefreshViewer = {this, &ShopUi::RefreshViewer};

    firstOpenTopCategory = NewItem;
    firstOpenMidCategory = All;
    int top, mid;
    if (contentsInfo && std::sscanf(contentsInfo->argm.c_str(), "%d,%d", &top, &mid) == 2 &&
        IsBetween(top, NewItem, Billing) && IsBetween(mid, All, Total)) {
        firstOpenTopCategory = top;
        firstOpenMidCategory = mid;
    }
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
}

bool ShopUi::Show() {
    const bool begins = UiContents::Show();
    buyPopup->HidePopUp();
    SingleTarget = -1;
    HideViewers();
    OnChangeTopCategory(firstOpenTopCategory, firstOpenMidCategory);
    if (!MyInfo::Instance().isStackInfoRecived()) Shop::req_user_shop_info({this, &ShopUi::RefreshViewer});
    LobbyScene::isShowNewShopItems() = true;
    if (const auto lobby = LobbyScene::instance()) lobby->Show3DCharacter_lobbymain();
    return begins;
}

void ShopUi::Exit() {
    UiContents::Exit();
    Shop::Open().Clear();
    if (const auto lobby = LobbyScene::instance()) lobby->SetLobbyMainIndicator();
}

// ---- categories ----

void ShopUi::OnChangeTopCategory(int top, int mid) {
    _currentTopCategory = top;
    for (std::size_t i = 0; i < TopCategoryBtns.size(); ++i)
        TopCategoryBtns[i]->SetSelect(i == static_cast<std::size_t>(top));
    const int first = top == PremiumItem ? PremiumWeapon : top == Billing ? Gp : All;
    const int last = top == PremiumItem ? PremiumTicket : top == Billing ? Cash : Item;
    for (std::size_t i = 0; i < MidCategoryBtns.size(); ++i)
        MidCategoryBtns[i]->Owner().SetActive(IsBetween(static_cast<int>(i), first, last));
    OnChangeMidCategory(mid == Total ? first : mid);
}

void ShopUi::OnChangeMidCategory(int mid) {
    _currentMidCategory = mid;
    for (std::size_t i = 0; i < MidCategoryBtns.size(); ++i)
        MidCategoryBtns[i]->SetSelect(i == static_cast<std::size_t>(mid));
    ServiceTermText->Owner().SetActive(mid == Cash);
    SetSideCategory();
    OnSelectSideBtn(0);
}

void ShopUi::SetSideCategory() {
    const auto& sides = SidesOf(_currentMidCategory);
    LeftCategory->SetActive(sides.size() > 1);
    for (std::size_t i = 0; i < SideCategoryBtns.size(); ++i) {
        SideCategoryBtns[i]->Owner().SetActive(i < sides.size());
        if (i < sides.size()) SideCategoryBtns[i]->SetText(sides[i].textID);
    }
}

void ShopUi::OnClickSideCategory() {
    SideCategoryBtnRoot->SetActive(!SideCategoryBtnRoot->IsLocallyActive());
}

void ShopUi::OnSelectSideBtn(int side) {
    const auto& sides = SidesOf(_currentMidCategory);
    if (!IsBetween(side, 0, static_cast<int>(sides.size()) - 1)) return;
    _currentSideCategory = side;
    for (std::size_t i = 0; i < SideCategoryBtns.size(); ++i)
        SideCategoryBtns[i]->SetSelect(i == static_cast<std::size_t>(side));
    SelectedText->SetStringID(sides[static_cast<std::size_t>(side)].textID);
    SideCategoryBtnRoot->SetActive(false);
    RequestItems();
}

// ---- the list: what is on sale depends on the server's clock ----

void ShopUi::RequestItems() { Shop::req_server_time({this, &ShopUi::SetItem}); }

void ShopUi::SetItem() {
    std::vector<const Row*> rows;  // one of each group; its popup has the others
    if (const auto* table = GameData::getShopInfoTabel())
        for (const Row& row : table->Infos.Info) {
            const auto purse = PurseOf(row.GetItemCode);
            const bool isMoney = purse == eFixedItem::Point1 || purse == eFixedItem::Point2;
            const auto same = std::ranges::find(rows, row.ItemGroup, &Row::ItemGroup);
            if (isMoney || same == rows.end()) {
                rows.push_back(&row);
            } else if ((*same)->Hour == -1 && row.Hour == -1) {
                rows.erase(same);
                rows.push_back(&row);
            }
        }
    std::vector<int> items;
    for (const bool isNew : {true, false})  // they stand in front
        for (const Row* row : rows)
            if ((row->IsNew != 0) == isNew && row->Use && IsOnSale(*row) && CheckTopItem(*row) &&
                CheckMidItem(*row) && CheckSideItem(*row))
                items.push_back(row->ID);
    HideViewers();
    if (const auto lobby = LobbyScene::instance()) lobby->ResetCharacterPreview();
    _emptyList->SetActive(items.empty());
    const auto viewer = CurrentViewer();
    if (!viewer) return;
    if (items.empty()) return viewer->_pages->Show(0, 0);
    viewer->SetItems(std::move(items));
    viewer->Show();
}

Ref<ShopViewer> ShopUi::CurrentViewer() const {
    const auto type = [this] {
        switch (_currentMidCategory) {
            case PremiumWeapon:
                return ShopViewer::PremiumWeapon;
            case PremiumCharacter:
                return ShopViewer::PremiumCharacter;
            case PremiumGacha:
                return ShopViewer::Gacha;
            case Gp:
            case Cash:
                return ShopViewer::Billing;
            default:
                return ShopViewer::NormalShop;
        }
    }();
    return static_cast<std::size_t>(type) < _viewerList.size() ? _viewerList[type] : nullptr;
}

void ShopUi::HideViewers() {
    _emptyList->SetActive(false);
    for (const auto& viewer : _viewerList)
        if (viewer) viewer->Hide();
}

bool ShopUi::IsOnSale(const Row& row) { return row.IsOnSale(Shop::currentServerTime()); }

bool ShopUi::CheckTopItem(const Row& row) const {
    const auto* item = GameData::ItemOf(row.GetItemCode);
    const bool isUsual = item && item->IsPremium != 1;
    const auto is = [&](ShopCategory category) { return row.Category1 == static_cast<int>(category); };
    constexpr int kBox = 18;
    const bool isMoney = is(ShopCategory::Cash) || is(ShopCategory::GP);
    switch (_currentTopCategory) {
        case NewItem:
            return row.IsNew == 1 && isUsual;
        case GoldItem:
            return isUsual && PurseOf(row.PriceType) == eFixedItem::Point1;
        case CashItem:
            return isUsual && PurseOf(row.PriceType) == eFixedItem::Point2 && !isMoney &&
                   row.Category1 != kBox;
        case PremiumItem:
            return true;
        default:
            return isMoney;
    }
}

bool ShopUi::CheckMidItem(const Row& row) const {
    static constexpr int kCategories[] = {-1, 1,  0,  7,  6,  9,  8,
                                          10, -1, -1, 18, 19, 17, 16};  // by MidCategory
    if (_currentMidCategory == All) return true;
    if (_currentMidCategory != PremiumWeapon && _currentMidCategory != PremiumCharacter)
        return row.Category1 == kCategories[_currentMidCategory];
    const auto* item = GameData::ItemOf(row.GetItemCode);
    return item && item->IsPremium == 1 &&
           QivData::Table::GetCode(row.GetItemCode) ==
               (_currentMidCategory == PremiumWeapon ? Kind::weapon : Kind::character);
}

bool ShopUi::CheckSideItem(const Row& row) const {
    const auto& sides = SidesOf(_currentMidCategory);
    if (sides.size() == 1) return true;
    const Side& side = sides[static_cast<std::size_t>(_currentSideCategory)];
    const auto* weapon = WeaponButeManager::GetWeaponInfo(row.GetItemCode);
    return weapon && (side.of == WEAPON_CLASS_NUM || side.of == weapon->nWeaponClass) &&
           (side.grenadeType == GRENADE_TYPE_NUM || side.grenadeType == weapon->grenadeType);
}

// ---- what cells and popups ask ----

void ShopUi::ShowBuyPopUp(int id) { buyPopup->ShowItemPopup(id, {this, &ShopUi::OnCloseBuyPopup}); }

void ShopUi::OnCloseBuyPopup(int priceType) {
    const eFixedItem purse = PurseOf(priceType);
    if (purse == eFixedItem::Point1 || purse == eFixedItem::Point2 || purse == eFixedItem::RandomboxTicket)
        LinkToBillingPage(priceType);
    else
        RefreshViewer();
}

void ShopUi::RefreshViewer() {
    if (const auto viewer = CurrentViewer(); viewer && viewer->IsShowing()) viewer->RefreshViewer();
}

void ShopUi::LinkToBillingPage(int priceType) {
    const eFixedItem purse = PurseOf(priceType);
    if (purse == eFixedItem::Point1) OnChangeTopCategory(Billing, Gp);
    if (purse == eFixedItem::Point2) OnChangeTopCategory(Billing, Cash);
    if (purse == eFixedItem::RandomboxTicket) OnChangeTopCategory(PremiumItem, PremiumTicket);
}

void ShopUi::SetSelectSingle(ShopItem& cell) {
    SingleTarget = SingleTarget == cell.ItmeID() ? -1 : cell.ItmeID();
    for (const auto& other : contentsRoot->Owner().FindAllInDescendants<ShopItem>())
        other->OnSelected(other->ItmeID() == SingleTarget);
}

void ShopUi::ShowNotifiOwnedItemPopup(bool canBuy, const Handler<>& yes) {
    PopupManager::ShowCommonPopup(canBuy ? ePopupType::TwoButton : ePopupType::OneButton, text_id::kNotice,
                                  canBuy ? 100506 : text_id::kAlreadyOwned, yes, {});
}
