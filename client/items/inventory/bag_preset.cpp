#include "client/items/inventory/bag_preset.h"

#include <algorithm>

#include "client/core/ui/message_manager.h"
#include "client/items/model/inventory.h"
#include "client/lobby/lobby_scene.h"
#include "client/net/protocol/item_protocol.h"
#include "engine/core/process_state.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(BagPreset::InventorySlotInfo, void, BagSlot, _uiItem, _emptyUi)
FIELDS(BagPreset, UiContents, upperBtns, slots)
METHODS(BagPreset, OnClickUpperBtn, OnClickUiBtn_ChangeMainWeapon, OnClickUiBtn_Hide)
REGISTER_COMPONENT(BagPreset)

struct BagPreset::Last : Object {
    Ref<BagPreset> bag;
    int without = -1;  // a bag that he had chosen although it has no gun

    static Last& Now() { return ProcessState::Of<Last>(); }
};

void BagPreset::UpdateUI(eEquipSlot slot) {
    if (const auto& last = Last::Now().bag) last->UpdateBag(slot);
}

bool BagPreset::Show() {
    Last::Now().bag = this;
    const bool begins = UiContents::Show();
    SetBagInfo(ItemManager::Instance().currentBagIndex, false);
    _filling.Stop();
    _filling = StartRoutine(KeepFilled());
    return begins;
}

// Where something has run out comes what the server puts there.
Routine BagPreset::KeepFilled() {
    constexpr int kLook = 1, kAskAgain = 10;  // seconds
    const auto filled = [this] {
        SetBagInfo(ItemManager::Instance().currentBagIndex, true);
        ItemUI::Base::onUpdateChildItems()({});
    };
    for (;;) {
        const bool someRanOut = std::ranges::any_of(ItemManager::Instance().All<ItemBase>(),
                                                    [](const auto& item) { return item->HasRunOut(); });
        if (someRanOut) ItemManager::DropExpired({this, filled});
        co_await Seconds(someRanOut ? kAskAgain : kLook);
    }
}

// Who has looked into an empty bag doesn't go into the next match with bare hands. Who chooses it once more
// wants to.
void BagPreset::Exit() {
    UiContents::Exit();
    _filling.Stop();
    const ItemManager& mine = ItemManager::Instance();
    const auto hasGun = [&mine](int bag) {
        using enum eEquipSlot;
        return mine.GetItemByEquipInfo(WEAPONSLOT_MAIN_1, bag) ||
               mine.GetItemByEquipInfo(WEAPONSLOT_MAIN_2, bag) ||
               mine.GetItemByEquipInfo(WEAPONSLOT_PISTOL, bag);
    };
    const int chosen = mine.currentBagIndex;
    if (hasGun(chosen) || std::exchange(Last::Now().without, chosen) == chosen) return;
    for (int bag = 0; bag < static_cast<int>(upperBtns.size()); ++bag) {
        if (!hasGun(bag)) continue;
        Inventory::update_ChangeBag(bag);
        constexpr int kKept = 110853;
        MessageManager::AddMessage(MessageManager::Normal, Format(UILabelEx::GetString(kKept), bag + 1), 3);
        return;
    }
}

void BagPreset::SetBagInfo(int idx, bool sendToServer) {
    if (sendToServer) Inventory::update_ChangeBag(idx);
    if (const auto lobby = LobbyScene::instance(); lobby && sendToServer) lobby->LobbyCharacterTakeBack();
    for (const auto& slot : slots) UpdateBag(slot.BagSlot);
    for (std::size_t i = 0; i < upperBtns.size(); ++i)
        upperBtns[i]->SetSelect(i == static_cast<std::size_t>(idx));
}

void BagPreset::UpdateBag(eEquipSlot slot) {
    const auto shown = std::ranges::find(slots, slot, &InventorySlotInfo::BagSlot);
    if (shown == slots.end() || !shown->_uiItem) return;
    const auto item = ItemManager::Instance().GetItemByEquipInfo(slot);
    if (shown->_emptyUi) shown->_emptyUi->SetActive(!item);
    ItemUI::EquipItem::Show(*shown->_uiItem, item, InventoryUiItem::eItemLocate::bag);
}

void BagPreset::OnClickUiBtn_ChangeMainWeapon() {
    using enum eEquipSlot;
    ItemManager& mine = ItemManager::Instance();
    const auto first = mine.GetItemByEquipInfo(WEAPONSLOT_MAIN_1);
    if (!first || !mine.GetItemByEquipInfo(WEAPONSLOT_MAIN_2)) return;
    ItemManager::EventLog log;  // the second one moves up by itself
    mine.SetEquipWeapon(first->UID, WEAPONSLOT_MAIN_2, -1, &log);
    waiting = LobbyScene::instance()->ShowLoadingUi();
    Inventory::RequestCalcBagpackEvent(log, {this, &BagPreset::OnChangedMainWeapon});
}

// The bag stays changed whatever the server says.
void BagPreset::OnChangedMainWeapon(int) {
    LobbyScene::instance()->OnLoadingUiDone(waiting);
    UpdateBag(eEquipSlot::WEAPONSLOT_MAIN_1);
    UpdateBag(eEquipSlot::WEAPONSLOT_MAIN_2);
    if (const auto weapon = ItemManager::Instance().GetItemByEquipInfo(eEquipSlot::WEAPONSLOT_MAIN_1))
        ItemUI::Base::CharacterViewChangeWeapon(weapon->UID);
}

void BagPreset::OnClickUiBtn_Hide() { LobbyScene::instance()->CloseContentsByContentsKey(contentsKey); }
