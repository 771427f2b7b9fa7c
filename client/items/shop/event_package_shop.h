// The shop for packages: those that bring all they hold at once, the one that brings something with every
// level, and the one that does so every day.
#pragma once

#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_contents.h"
#include "client/items/shop/grow_up_item_list.h"
#include "client/items/shop/package_buy_popup.h"
#include "engine/net/hub_client.h"

class PageButtons;

// Those that bring it all at once, in pages.
class NormalPackageList : public engine::Component {
public:
    enum NormalPackageCategory : int { All, Character, Weapon, ETC };

    std::vector<engine::Ref<UIButtonContainer>> categoryBtnList;  // by those numbers
    engine::Ref<engine::SceneObject> itemGridRoot;                // holds as many cells as a page has
    engine::Ref<engine::SceneObject> _emptyList;
    engine::Ref<PageButtons> _pages;
    HAS_FIELDS(NormalPackageList)

    void InitNormalPackageList();
    void SetCategory(int category);

private:
    void SetPackages();
    void ChangePage(int page);

    int currentCategory = All;
    std::vector<int> normalPackageList, _shown;  // rows of the shop: all, and those of the category
};

class EventPackageShop : public UiContents {
public:
    enum PackageShopPage : int { Normal_Package, GrowUp_Package, Monthly_Package };

    std::vector<engine::Ref<UIButtonContainer>> packageCategoryBtnList;  // by those numbers
    engine::Ref<engine::SceneObject> packageInfoRoot;                    // the only package of a page
    engine::Ref<UITextureLoader> packageBannerLoader;
    engine::Ref<UILabelEx> packageNameTxt, packageExplainTxt;
    engine::Ref<engine::Label> packagePriceTxt;
    engine::Ref<engine::Sprite> packagePriceIcon;
    engine::Ref<engine::Button> packageBuyButton;
    engine::Ref<engine::SceneObject> _ownedText;
    engine::Ref<engine::SceneObject> _growUpNews;  // a reward waits there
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
    static void Request_MonthlyPackageReward();  // what is due today

private:
    void Refresh();
    void SetEventPackageInfo(const QivData::PackageInfoTable::Info& package);
    void BuyPackage(int shopItemID);
    void BuyFromPopup(int package, const Shop::OnBuyResult& action);
    void StartPurchase();
    void BuyWithRealMoney(const Shop::Row& row);
    void InitStore();
    void OnBuyDone(int result);
    void OnPurchaseSuccess(int cash);
    void OnPurchaseFail(int code);
    static void ShowNotifyOwnedItemPopup(bool canBuy, const engine::Handler<>& yes);

    int currentPage = Normal_Package;
    int currentPackage = -1;          // of the page, or being bought
    Shop::OnBuyResult buyDoneAction;  // of the popup, while it is what buys
};
