// The shop for packages, which contain several items. Normal packages deliver everything at once, the level
// package a reward for each level that the player reaches, and the monthly package a reward every day.
#pragma once

#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_contents.h"
#include "client/items/shop/grow_up_item_list.h"
#include "client/items/shop/package_buy_popup.h"
#include "engine/net/hub_client.h"

class PageButtons;

// The list of normal packages, in pages and by category.
class NormalPackageList : public engine::Component {
public:
    enum NormalPackageCategory : int { All, Character, Weapon, ETC };

    std::vector<engine::Ref<UIButtonContainer>> categoryBtnList;  // by NormalPackageCategory
    engine::Ref<engine::SceneObject> itemGridRoot;                // contains the ShopItem cells of a page
    engine::Ref<engine::SceneObject> _emptyList;
    engine::Ref<PageButtons> _pages;
    HAS_FIELDS(NormalPackageList)

    void InitNormalPackageList();
    void SetCategory(int category);

private:
    void SetPackages();
    std::vector<int> PackagesInCategory(int category) const;
    void ChangePage(int page);

    int currentCategory = All;
    // Ids in the shop table of all packages that can be bought, and of those in the selected category.
    std::vector<int> normalPackageList, _packagesOfCategory;
};

class EventPackageShop : public UiContents {
public:
    enum PackageShopPage : int { Normal_Package, GrowUp_Package, Monthly_Package };

    std::vector<engine::Ref<UIButtonContainer>> packageCategoryBtnList;  // by PackageShopPage
    engine::Ref<engine::SceneObject> packageInfoRoot;                    // the level or monthly package
    engine::Ref<UITextureLoader> packageBannerLoader;
    engine::Ref<UILabelEx> packageNameTxt, packageExplainTxt;
    engine::Ref<engine::Label> packagePriceTxt;
    engine::Ref<engine::Sprite> packagePriceIcon;
    engine::Ref<engine::Button> packageBuyButton;
    engine::Ref<engine::SceneObject> _ownedText;
    // Marks the level package's button if a reward is waiting.
    engine::Ref<engine::SceneObject> _growUpRewardIndicator;
    engine::Ref<GrowUpItemList> growUpRewardList;
    engine::Ref<engine::SceneObject> dailyRewardRoot;
    std::vector<engine::Ref<GrowUpItem>> dailyRewardList;
    engine::Ref<NormalPackageList> normalPackageRoot;
    engine::Ref<PackageBuyPopup> buyPopup;
    HAS_FIELDS(EventPackageShop)

    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    bool Show() override;
    void Exit() override;

    void SetPackageCategory(int page);
    void OnClickUiBtn_BuyPackage();

    static void FUNC_SYNC_PACKAGE_REWARD(engine::HubProxy& hub, const engine::HubMessage& push);
    static void Request_MonthlyPackageReward();

private:
    void Refresh();
    void ShowRewardsOfPackage(const QivData::PackageInfoTable::Info& package);
    void SetEventPackageInfo(const QivData::PackageInfoTable::Info& package);
    void BuyPackage(int offerID);
    void BuyFromPopup(int package, const Shop::OnBuyResult& onResult);
    void StartPurchase();
    void BuyWithRealMoney(const Shop::Offer& offer);
    void InitStore() { LoadStorePrices(); }
    static void LoadStorePrices();
    void OnBuyDone(int result);
    void OnPurchaseSuccess(int newCash);
    void OnPurchaseFail(int errorCode);
    static void ShowNotifyOwnedItemPopup(bool canBuy, const engine::Handler<>& buyAnyway);

    int currentPage = Normal_Package;
    int currentPackage = -1;          // id of the package that is displayed or being bought
    Shop::OnBuyResult buyDoneAction;  // the popup's callback, while a purchase from the popup is running
};
