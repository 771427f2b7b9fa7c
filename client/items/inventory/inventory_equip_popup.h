// One item in full: what it is and can do, and buttons to put it on or take it off.
#pragma once

#include <vector>

#include "client/core/ui/ui_contents.h"
#include "client/items/inventory/buff_description_ui.h"
#include "client/items/inventory/inventory_ui_item.h"
#include "engine/ui/progress_bar.h"

struct WEAPONINFO;

// What a weapon can do, of a hundred.
struct InventoryUiStatus {
    engine::Ref<engine::Label> _value;
    engine::Ref<engine::ProgressBar> _slider;
    HAS_FIELDS(InventoryUiStatus)

    void SetOriginal(int value) const;
};

// The four of them, and what is in its magazine. Other items show neither.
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
    engine::Ref<UILabelEx> ItemName, ItemDesc, SetLable, DateLable;
    WeaponStats stats;
    engine::Ref<engine::SceneObject> btnMainWeaponEquip, btnEquip, btnUnEquip, btnOk;

    // Of pieces: what they make, where they come from, and how many there are of those it takes.
    engine::Ref<UILabelEx> pieceGoalLabel;
    std::vector<engine::Ref<UILabelEx>> acquisitionLabel;
    engine::Ref<engine::Label> pieceProgressLabel;
    engine::Ref<engine::ProgressBar> pieceProgressBar;
    HAS_FIELDS(InventoryEquipPopup)

    static void ShowPopup(std::int64_t uid, eItemLocate openWith);  // an item of the player
    static void ShowPopup(const ItemManager::Item& itembase, eItemLocate openWith);
    bool Show() override;
    void Exit() override;

    void OnClickUiBtn_EquipMainWeapon1() { OnClickUiBtn_EquipItem(eEquipSlot::WEAPONSLOT_MAIN_1); }
    void OnClickUiBtn_EquipMainWeapon2() { OnClickUiBtn_EquipItem(eEquipSlot::WEAPONSLOT_MAIN_2); }
    void OnClickUiBtn_EquipOtherItem() { OnClickUiBtn_EquipItem(eEquipSlot::None); }
    void OnClickUiBtn_UnEquipItem();
    void OnClickUiBtn_Close();

private:
    void ShowPieceProgress(const ItemBase& piece);
    void SetButtonState(const ItemBase& item);
    void OnClickUiBtn_EquipItem(eEquipSlot slot);  // None: where it belongs
    void ChangeCharacter(std::int64_t uid);
    void SendBagChanges(const ItemManager::EventLog& log);
    void OnBagChangesSent(const ItemManager::EventLog& log, int result);

    int equipErrorMessage = -1;  // while it shows nothing is put on
};

// The same with what a premium item does for its owner.
class InventoryEquipPremium : public InventoryEquipPopup {
public:
    engine::Ref<engine::SceneObject> BuffDescRoot;
    engine::Ref<BuffDetailToopTip> _toolTipUi;
    HAS_FIELDS(InventoryEquipPremium)

    bool Show() override;
};
