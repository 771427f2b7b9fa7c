#include "client/items/inventory/bag_preset.h"

#include <algorithm>

#include "client/core/ui/message_manager.h"
#include "client/items/model/inventory.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/net/protocol/game_define.h"
#include "client/net/protocol/item_protocol.h"
#include "engine/assets/settings.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivServerCommon::Protocol::Define::GameDefine;

FIELDS(BagPreset::InventorySlotInfo, void, BagSlot, _uiItem, _emptyUi)
FIELDS(BagPreset, UiContents, upperBtns, slots)
METHODS(BagPreset, OnClickUpperBtn, OnClickUiBtn_ChangeMainWeapon, OnClickUiBtn_Hide)
REGISTER_COMPONENT(BagPreset)

struct BagPreset::State : Object {
    Ref<BagPreset> panel;  // the one that was opened last
    // The bag that was chosen when the player last closed the panel, if that bag had no gun; otherwise
    // kNoBag.
    int lastUnarmedBag = ItemManager::kNoBag;

    static State& Instance() { return GlobalObjects::Get<State>(); }
};

namespace {

constexpr int kOtherBagTaken = 110853;        // "Bag {0} has no gun, so you take bag {1}. …"
constexpr int kUnarmedBagConfirmed = 110875;  // "You take bag {0}, which has no gun."

bool HasGun(int bag) {
    using enum eEquipSlot;
    const ItemManager& inventory = ItemManager::Instance();
    return inventory.GetItemByEquipInfo(WEAPONSLOT_MAIN_1, bag) ||
           inventory.GetItemByEquipInfo(WEAPONSLOT_MAIN_2, bag) ||
           inventory.GetItemByEquipInfo(WEAPONSLOT_PISTOL, bag);
}

// The bag that the player wants to take into matches although it has no gun. -1: none. It is stored in the
// settings of his account.
std::string SettingsKey() { return "BagWithoutGun " + MyInfo::Instance().UKey; }
int ConfirmedUnarmedBag() { return Settings::Instance().GetInt(SettingsKey(), -1); }

void SaveConfirmedUnarmedBag(int bag) {
    Settings::Instance().Set(SettingsKey(), bag);
    Settings::Instance().Save();
}

void ClearConfirmedUnarmedBag() {
    const bool isStored = ConfirmedUnarmedBag() != ItemManager::kNoBag;
    if (isStored) SaveConfirmedUnarmedBag(ItemManager::kNoBag);
}

void ShowMessage(const std::string& text) {
    constexpr float kSeconds = 3;
    MessageManager::AddMessage(MessageManager::Normal, text, kSeconds);
}

// Remembers that the player wants to take this bag into matches although it has no gun, and tells him so.
void ConfirmUnarmedBag(int bag) {
    SaveConfirmedUnarmedBag(bag);
    const int bagNumber = bag + 1;  // players count bags from 1
    ShowMessage(Format(UILabelEx::GetString(kUnarmedBagConfirmed), bagNumber));
}

// Makes this the player's current bag, here and on the server, and updates the lobby's character.
void ChangeToBag(int bag) {
    Inventory::update_ChangeBag(bag);
    if (const auto lobby = LobbyScene::instance()) lobby->ResetCharacterPreview();
}

}  // namespace

void BagPreset::UpdateUI(eEquipSlot slot) {
    if (const auto& panel = State::Instance().panel) panel->UpdateBag(slot);
}

// Opens the panel with the player's bags and shows the current bag. A bag is a set of equipment for matches.
// While the panel is open, it checks whether items have expired.
bool BagPreset::Show() {
    State::Instance().panel = this;
    const bool isOpening = UiContents::Show();
    ShowBag(ItemManager::Instance().currentBagIndex);
    _expiryCheck.Stop();
    _expiryCheck = RunCoroutine(ReplaceExpiredItems());
    return isOpening;
}

// While the panel is open, lets the server replace items as soon as they expire. After a request, the next
// check waits longer, so that the request isn't repeated before the server has answered.
Coroutine BagPreset::ReplaceExpiredItems() {
    constexpr double kCheckInterval = 1, kRequestInterval = 10;  // seconds
    for (;;) {
        const bool hasExpiredItem = std::ranges::any_of(ItemManager::Instance().All<ItemBase>(),
                                                        [](const auto& item) { return item->IsExpired(); });
        if (hasExpiredItem)
            ItemManager::RequestExpiredItemRemoval({this, &BagPreset::OnExpiredItemsReplaced});
        co_await Seconds(hasExpiredItem ? kRequestInterval : kCheckInterval);
    }
}

void BagPreset::OnExpiredItemsReplaced() {
    const int currentBag = ItemManager::Instance().currentBagIndex;
    ChangeToBag(currentBag);  // takes expired equipment off the lobby's character
    ShowBag(currentBag);
    ItemUI::Base::HideRemovedItems();
}

// Closes the panel with the player's bags, and checks whether the chosen bag has a gun.
void BagPreset::Exit() {
    UiContents::Exit();
    _expiryCheck.Stop();
    const int chosenBag = ItemManager::Instance().currentBagIndex;
    if (!HasGun(chosenBag)) return KeepOrReplaceUnarmedBag(chosenBag);
    State::Instance().lastUnarmedBag = ItemManager::kNoBag;
    ClearConfirmedUnarmedBag();
}

// Changes to a bag with a gun, because the player may not have noticed that his bag has none. If he then
// chooses the same bag again, he means it, and keeps the bag from now on.
void BagPreset::KeepOrReplaceUnarmedBag(int bag) {
    int& lastUnarmedBag = State::Instance().lastUnarmedBag;
    const bool isChosenAgain = lastUnarmedBag == bag;
    lastUnarmedBag = bag;
    const bool isConfirmedAlready = ConfirmedUnarmedBag() == bag;
    if (isConfirmedAlready) return;
    if (isChosenAgain) return ConfirmUnarmedBag(bag);
    ClearConfirmedUnarmedBag();
    SwitchToArmedBag();
}

// If the current bag has no gun, changes to the first bag that has one, and tells the player. A bag without a
// gun is kept if the player has confirmed that he wants it.
void BagPreset::SwitchToArmedBag() {
    const int chosenBag = ItemManager::Instance().currentBagIndex;
    if (HasGun(chosenBag) || ConfirmedUnarmedBag() == chosenBag) return;
    for (int bag = 0; bag < GameDefine::MAX_BAGPACK_SIZE; ++bag) {
        if (!HasGun(bag)) continue;
        ChangeToBag(bag);
        return ShowMessage(Format(UILabelEx::GetString(kOtherBagTaken), chosenBag + 1, bag + 1));
    }
}

// Shows a bag. With `sendToServer`, the player changes to that bag first.
void BagPreset::SetBagInfo(int idx, bool sendToServer) {
    if (sendToServer) ChangeToBag(idx);
    ShowBag(idx);
}

// Shows what the current bag contains, and marks its button; `idx` is its number.
void BagPreset::ShowBag(int idx) {
    for (const auto& slot : slots) UpdateBag(slot.BagSlot);
    for (std::size_t i = 0; i < upperBtns.size(); ++i)
        upperBtns[i]->SetSelect(i == static_cast<std::size_t>(idx));
}

// Shows what a slot of the current bag contains now.
void BagPreset::UpdateBag(eEquipSlot slot) {
    const auto slotInfo = std::ranges::find(slots, slot, &InventorySlotInfo::BagSlot);
    if (slotInfo == slots.end() || !slotInfo->_uiItem) return;
    const auto item = ItemManager::Instance().GetItemByEquipInfo(slot);
    if (slotInfo->_emptyUi) slotInfo->_emptyUi->SetActive(!item);
    ItemUI::ShowOwnedItem(*slotInfo->_uiItem, item, InventoryUiItem::eItemLocate::bag);
}

// Swaps the two main weapons of the current bag, and reports it to the server. The lobby shows that it is
// loading until the answer arrives.
void BagPreset::OnClickUiBtn_ChangeMainWeapon() {
    using enum eEquipSlot;
    ItemManager& inventory = ItemManager::Instance();
    const auto firstWeapon = inventory.GetItemByEquipInfo(WEAPONSLOT_MAIN_1);
    if (!firstWeapon || !inventory.GetItemByEquipInfo(WEAPONSLOT_MAIN_2)) return;
    ItemManager::BagChanges bagChanges;
    // The second weapon moves to the first slot by itself.
    inventory.SetEquipWeapon(firstWeapon->UID, WEAPONSLOT_MAIN_2, ItemManager::kCurrentBag, &bagChanges);
    _loadingTicket = LobbyScene::instance()->ShowLoadingUi();
    Inventory::RequestCalcBagpackEvent(bagChanges, {this, &BagPreset::OnChangedMainWeapon});
}

// The server has answered. The weapons stay swapped even if it has refused.
void BagPreset::OnChangedMainWeapon(int) {
    LobbyScene::instance()->OnLoadingUiDone(_loadingTicket);
    UpdateBag(eEquipSlot::WEAPONSLOT_MAIN_1);
    UpdateBag(eEquipSlot::WEAPONSLOT_MAIN_2);
    if (const auto weapon = ItemManager::Instance().GetItemByEquipInfo(eEquipSlot::WEAPONSLOT_MAIN_1))
        ItemUI::Base::CharacterViewChangeWeapon(weapon->UID);
}

void BagPreset::OnClickUiBtn_Hide() { LobbyScene::instance()->CloseContentsByContentsKey(contentsKey); }
