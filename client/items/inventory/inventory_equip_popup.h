// The popup with an item's details, and buttons to equip it or take it off.
#pragma once

#include <vector>

#include "client/core/ui/ui_contents.h"
#include "client/items/inventory/buff_description_ui.h"
#include "client/items/inventory/inventory_ui_item.h"
#include "engine/ui/progress_bar.h"

struct WEAPONINFO;

// A weapon's value between 0 and 100, as a number and a bar.
struct InventoryUiStatus {
    engine::Ref<engine::Label> _value;
    engine::Ref<engine::ProgressBar> _slider;
    HAS_FIELDS(InventoryUiStatus)

    void SetOriginal(int value) const;
};

// A weapon's damage, fire rate, recoil control and accuracy, and its ammunition. Hidden for other items.
struct WeaponStats {
    engine::Ref<engine::SceneObject> StatRoot, magazineRoot;
    InventoryUiStatus PowerStat, SpeedStat, ControlStat, AccuracyStat;
    engine::Ref<engine::Label> AmmoLable;
    HAS_FIELDS(WeaponStats)

    void Show(int itemID) const;
};

class InventoryEquipPopup : public UiContents {
public:
    using eItemLocate = InventoryUiItem::eItemLocate;

    engine::Ref<UITextureLoader> ItemTextureLoader;
    engine::Ref<UILabelEx> ItemName, ItemDesc;
    engine::Ref<UILabelEx> SetLable;   // the bag in which the item is
    engine::Ref<UILabelEx> DateLable;  // how many the player has, or for how long he can use the item
    WeaponStats stats;
    engine::Ref<engine::SceneObject> btnMainWeaponEquip, btnEquip, btnUnEquip, btnOk;

    // Only for pieces: the item that the player gets for them, where he finds more, and how many he has and
    // needs.
    engine::Ref<UILabelEx> pieceGoalLabel;
    std::vector<engine::Ref<UILabelEx>> acquisitionLabel;
    engine::Ref<engine::Label> pieceProgressLabel;
    engine::Ref<engine::ProgressBar> pieceProgressBar;
    HAS_FIELDS(InventoryEquipPopup)

    static void ShowPopup(std::int64_t uid, eItemLocate openWith);
    static void ShowPopup(const ItemManager::Item& itembase, eItemLocate openWith);
    bool Show() override;
    void Exit() override;

    void OnClickUiBtn_EquipMainWeapon1() { OnClickUiBtn_EquipItem(eEquipSlot::WEAPONSLOT_MAIN_1); }
    void OnClickUiBtn_EquipMainWeapon2() { OnClickUiBtn_EquipItem(eEquipSlot::WEAPONSLOT_MAIN_2); }
    void OnClickUiBtn_EquipOtherItem() { OnClickUiBtn_EquipItem(eEquipSlot::None); }
    void OnClickUiBtn_UnEquipItem();
    void OnClickUiBtn_Close();

private:
    void ShowPieces(const ItemBase& piece);
    void ShowWhereToFindPieces(int pieceRowID);
    void ShowPieceProgress(int ownedPieces, int neededPieces);
    void ShowLabels(const ItemBase& item);
    void SetButtonState(const ItemBase& item) { ShowButtonsFor(item); }
    void ShowButtonsFor(const ItemBase& item);
    void OnClickUiBtn_EquipItem(eEquipSlot slot);  // None: the slot for this kind of item
    void PutIntoCurrentBag(const ItemBase& item, eEquipSlot slot);
    void ChangeCharacter(std::int64_t uid);
    void SendBagChanges(const ItemManager::BagChanges& bagChanges);
    void OnBagChangesSent(const ItemManager::BagChanges& bagChanges, int result);
    static void RedrawChangedItems(const ItemManager::BagChanges& bagChanges);
    static void UpdateWeaponOfCharacter();
    bool IsErrorVisible() const { return equipErrorMessage != kNoMessage; }

    static constexpr int kNoMessage = -1;
    int equipErrorMessage = kNoMessage;  // the error message that is visible
};

// The popup for premium items, which also lists their buffs.
class InventoryEquipPremium : public InventoryEquipPopup {
public:
    engine::Ref<engine::SceneObject> BuffDescRoot;
    engine::Ref<BuffDetailToopTip> _toolTipUi;
    HAS_FIELDS(InventoryEquipPremium)

    bool Show() override;
};
