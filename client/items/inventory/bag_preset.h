// The panel beside the inventory and in waiting rooms on which the player chooses one of his four bags for
// the next match, and sees what it contains.
#pragma once

#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_contents.h"
#include "client/items/inventory/inventory_ui_item.h"

class BagPreset : public UiContents {
public:
    struct InventorySlotInfo {
        eEquipSlot BagSlot = eEquipSlot::None;
        engine::Ref<InventoryUiItem> _uiItem;
        engine::Ref<engine::SceneObject> _emptyUi;  // visible if the slot is empty
        HAS_FIELDS(InventorySlotInfo)
    };
    std::vector<engine::Ref<UIButtonContainer>> upperBtns;  // the button of each bag
    std::vector<InventorySlotInfo> slots;
    HAS_FIELDS(BagPreset)

    bool Show() override;

    void SetBagInfo(int idx, bool sendToServer);
    void OnClickUpperBtn(int idx) { SetBagInfo(idx, true); }
    void OnClickUiBtn_ChangeMainWeapon();  // swaps the two main weapons
    void Exit() override;
    void OnClickUiBtn_Hide();

    static void UpdateUI(eEquipSlot slot);  // updates the panel that was opened last

    // Changes to a bag with a gun if the current one has none. The player may not have wanted that: a click
    // that shows a bag's contents also makes the bag the current one, and guns can expire.
    static void SwitchToArmedBag();

private:
    void ShowBag(int idx);
    void UpdateBag(eEquipSlot slot);
    engine::Coroutine ReplaceExpiredItems();
    void OnExpiredItemsReplaced();
    static void KeepOrReplaceUnarmedBag(int bag);
    void OnChangedMainWeapon(int result);
    struct State;

    int _loadingTicket = 0;  // ends the loading screen that is visible until the server has answered
    engine::CoroutineHandle _expiryCheck;
};
