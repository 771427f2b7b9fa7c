// The bag that the player takes along, beside the inventory or in a waiting room: he picks one of four, and
// sees what is in it.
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
        engine::Ref<engine::SceneObject> _emptyUi;  // shown instead
        HAS_FIELDS(InventorySlotInfo)
    };
    std::vector<engine::Ref<UIButtonContainer>> upperBtns;  // by bag
    std::vector<InventorySlotInfo> slots;
    HAS_FIELDS(BagPreset)

    bool Show() override;

    void SetBagInfo(int idx, bool sendToServer);
    void OnClickUpperBtn(int idx) { SetBagInfo(idx, true); }
    void OnClickUiBtn_ChangeMainWeapon();  // the two main weapons change places
    void Exit() override;
    void OnClickUiBtn_Hide();

    static void UpdateUI(eEquipSlot slot);  // of the one that was shown last
    // Who has looked into an empty bag, or whose only gun has run out, doesn't go into the next match with
    // bare hands.
    static void SwitchToArmedBag();

private:
    void UpdateBag(eEquipSlot slot);
    engine::Coroutine ReplaceExpiredItems();
    void OnChangedMainWeapon(int result);
    struct State;

    int _loadingTicket = 0;  // until the server has heard
    engine::CoroutineHandle _expiryCheck;
};
