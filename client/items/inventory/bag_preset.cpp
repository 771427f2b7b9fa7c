#include "client/items/inventory/bag_preset.h"

#include <algorithm>

#include "client/core/ui/message_manager.h"
#include "client/items/model/inventory.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/net/protocol/game_define.h"
#include "client/net/protocol/item_protocol.h"
#include "engine/assets/settings.h"
#include "engine/core/process_state.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivServerCommon::Protocol::Define::GameDefine;

FIELDS(BagPreset::InventorySlotInfo, void, BagSlot, _uiItem, _emptyUi)
FIELDS(BagPreset, UiContents, upperBtns, slots)
METHODS(BagPreset, OnClickUpperBtn, OnClickUiBtn_ChangeMainWeapon, OnClickUiBtn_Hide)
REGISTER_COMPONENT(BagPreset)

struct BagPreset::State : Object {
    Ref<BagPreset> bag;
    int refused = -1;  // a bag that he had chosen although it has no gun

    static State& Instance() { return ProcessState::Of<State>(); }
};

namespace {

bool HasGun(int bag) {
    using enum eEquipSlot;
    const ItemManager& mine = ItemManager::Instance();
    return mine.GetItemByEquipInfo(WEAPONSLOT_MAIN_1, bag) ||
           mine.GetItemByEquipInfo(WEAPONSLOT_MAIN_2, bag) || mine.GetItemByEquipInfo(WEAPONSLOT_PISTOL, bag);
}

// The bag that he takes along without a gun because he wants to.
std::string SettingsKey() { return "BagWithoutGun " + MyInfo::Instance().UKey; }
int Wanted() { return Settings::Instance().GetInt(SettingsKey(), -1); }

void Say(const std::string& text) { MessageManager::AddMessage(MessageManager::Normal, text, 3); }

}  // namespace

void BagPreset::UpdateUI(eEquipSlot slot) {
    if (const auto& last = State::Instance().bag) last->UpdateBag(slot);
}

bool BagPreset::Show() {
    State::Instance().bag = this;
    const bool begins = UiContents::Show();
    SetBagInfo(ItemManager::Instance().currentBagIndex, false);
    _expiryCheck.Stop();
    _expiryCheck = RunCoroutine(ReplaceExpiredItems());
    return begins;
}

// Where something has run out comes what the server puts there.
Coroutine BagPreset::ReplaceExpiredItems() {
    constexpr int kLook = 1, kAskAgain = 10;  // seconds
    const auto filled = [this] {
        SetBagInfo(ItemManager::Instance().currentBagIndex, true);
        ItemUI::Base::onUpdateChildItems()({});
    };
    for (;;) {
        const bool someRanOut = std::ranges::any_of(ItemManager::Instance().All<ItemBase>(),
                                                    [](const auto& item) { return item->IsExpired(); });
        if (someRanOut) ItemManager::RequestExpiredItemRemoval({this, filled});
        co_await Seconds(someRanOut ? kAskAgain : kLook);
    }
}

// Who chooses a bag without a gun once more, the next time he is here, wants to have it.
void BagPreset::Exit() {
    UiContents::Exit();
    _expiryCheck.Stop();
    const int chosen = ItemManager::Instance().currentBagIndex;
    const bool isMeant = std::exchange(State::Instance().refused, HasGun(chosen) ? -1 : chosen) == chosen ||
                         Wanted() == chosen;
    const int wanted = !HasGun(chosen) && isMeant ? chosen : -1;
    if (wanted != Wanted()) {
        Settings::Instance().Set(SettingsKey(), wanted);
        Settings::Instance().Save();
        constexpr int kAllTheSame = 110875;
        if (wanted >= 0) Say(Format(UILabelEx::GetString(kAllTheSame), wanted + 1));
    }
    SwitchToArmedBag();
}

void BagPreset::SwitchToArmedBag() {
    const int chosen = ItemManager::Instance().currentBagIndex;
    if (HasGun(chosen) || Wanted() == chosen) return;
    for (int bag = 0; bag < GameDefine::MAX_BAGPACK_SIZE; ++bag) {
        if (!HasGun(bag)) continue;
        Inventory::update_ChangeBag(bag);
        if (const auto lobby = LobbyScene::instance()) lobby->ResetCharacterPreview();
        constexpr int kAnother = 110853;
        return Say(Format(UILabelEx::GetString(kAnother), chosen + 1, bag + 1));
    }
}

void BagPreset::SetBagInfo(int idx, bool sendToServer) {
    if (sendToServer) Inventory::update_ChangeBag(idx);
    if (const auto lobby = LobbyScene::instance(); lobby && sendToServer) lobby->ResetCharacterPreview();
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
    _loadingTicket = LobbyScene::instance()->ShowLoadingUi();
    Inventory::RequestCalcBagpackEvent(log, {this, &BagPreset::OnChangedMainWeapon});
}

// The bag stays changed whatever the server says.
void BagPreset::OnChangedMainWeapon(int) {
    LobbyScene::instance()->OnLoadingUiDone(_loadingTicket);
    UpdateBag(eEquipSlot::WEAPONSLOT_MAIN_1);
    UpdateBag(eEquipSlot::WEAPONSLOT_MAIN_2);
    if (const auto weapon = ItemManager::Instance().GetItemByEquipInfo(eEquipSlot::WEAPONSLOT_MAIN_1))
        ItemUI::Base::CharacterViewChangeWeapon(weapon->UID);
}

void BagPreset::OnClickUiBtn_Hide() { LobbyScene::instance()->CloseContentsByContentsKey(contentsKey); }
