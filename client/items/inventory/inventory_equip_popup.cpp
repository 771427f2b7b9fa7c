#include "client/items/inventory/inventory_equip_popup.h"

#include <algorithm>

#include "client/core/etc.h"
#include "client/core/ui/message_manager.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/inventory/bag_preset.h"
#include "client/items/model/inventory.h"
#include "client/lobby/lobby_scene.h"
#include "client/net/connection_popups.h"
#include "client/net/protocol/item_protocol.h"
#include "client/player/weapons/player_weapon.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using Kind = ItemBase::Kind;
using Utils::Etc;

FIELDS(InventoryUiStatus, void, _value, _slider)
FIELDS(WeaponStats, void, StatRoot, magazineRoot, PowerStat, SpeedStat, ControlStat, AccuracyStat, AmmoLable)
FIELDS(InventoryEquipPopup, UiContents, ItemTextureLoader, ItemName, ItemDesc, SetLable, DateLable, stats,
       btnMainWeaponEquip, btnEquip, btnUnEquip, btnOk, pieceGoalLabel, acquisitionLabel, pieceProgressLabel,
       pieceProgressBar)
FIELDS(InventoryEquipPremium, InventoryEquipPopup, BuffDescRoot, _toolTipUi)
METHODS(InventoryEquipPopup, OnClickUiBtn_EquipMainWeapon1, OnClickUiBtn_EquipMainWeapon2,
        OnClickUiBtn_EquipOtherItem, OnClickUiBtn_UnEquipItem, OnClickUiBtn_Close)
REGISTER_COMPONENT(InventoryEquipPopup)
REGISTER_COMPONENT(InventoryEquipPremium)

namespace {

// The first of the texts that say where the player finds the pieces of an item. Each place is an
// eAcquisition; its text id is this id plus the number of the eAcquisition.
constexpr int kFirstAcquisitionText = 101126;
constexpr int kTakenOutOfOtherBag = 110863;  // "Taken out of {0}. Each thing is in one bag only."

// The item that the open popup shows, and the list in which the player has clicked the item.
struct OpenedItem : Object {
    ItemManager::Item item;
    InventoryUiItem::eItemLocate openedFrom = InventoryUiItem::eItemLocate::none;

    static OpenedItem& Instance() { return GlobalObjects::Get<OpenedItem>(); }
};

// The slot of a bag for this kind of item. None if the item can't be put into a bag.
eEquipSlot SlotOf(const ItemBase& item) {
    if (const auto* weapon = dynamic_cast<const WeaponItem*>(&item)) return weapon->equipSlot();
    if (const auto* costume = dynamic_cast<const CostumeItem*>(&item)) return costume->equipSlot();
    return eEquipSlot::None;
}

bool CanBeEquipped(const ItemBase& item) {
    return item.kind == Kind::weapon || item.kind == Kind::costumeItem || item.kind == Kind::character;
}

// Whether the item is in the player's current bag, or is his current character.
bool IsEquipped(const ItemBase& item) {
    const ItemManager& inventory = ItemManager::Instance();
    if (item.kind == Kind::character) return item.UID == inventory.currentCharacterUID;
    return inventory.GetCurrentBagEquipSlot(item.UID) != eEquipSlot::None;
}

// For items that the player consumes, how many he has; for all others, how long he can still use them.
std::string AmountOrRemainingTime(const ItemBase& item) {
    const bool isCounted = item.ItemCount > 1 || item.kind == Kind::fixedItem;
    if (isCounted) return Format(UILabelEx::GetString(text_id::kItemCount), item.ItemCount);
    if (item.IsPermanent()) return UILabelEx::GetString(text_id::kPermanent);
    const bool isTimeRunning = item.remainTime != ItemBase::kForever && item.isActive;
    if (!isTimeRunning) return Etc::GetRemainTime(Etc::HourToSecond(item.expiredHour));
    // The player doesn't own the items in the attendance list yet. Their remainTime is a number of seconds,
    // and not the time at which they expire.
    const bool isExpiryTime = OpenedItem::Instance().openedFrom != InventoryUiItem::eItemLocate::attendance;
    return Etc::GetRemainTime(item.remainTime, isExpiryTime);
}

// Tells the player that the equipped item was taken out of another bag, because an item can be in one bag
// only.
void ShowTakenOutOfBag(int bag) {
    constexpr float kMessageSeconds = 3;
    const std::string bagName = UILabelEx::GetString(text_id::kFirstBag + bag);
    MessageManager::AddMessage(MessageManager::Normal,
                               Format(UILabelEx::GetString(kTakenOutOfOtherBag), bagName), kMessageSeconds);
}

struct CarriedAmmo {
    int magazineSize = 0, reserve = 0;
};

// How much ammunition the player can carry for a weapon. Some items are better versions of a weapon, and have
// buffs that let it hold more.
CarriedAmmo AmmoWithBuffs(int itemID, const WEAPONINFO& weapon) {
    WEAPONINFO weaponWithBuffs = weapon;
    weaponWithBuffs.InitWeaponPassive(itemID);  // adds the item's buffs
    CarriedAmmo ammo;
    const auto receiveAmmo = [&](int reserve, int /*loaded*/, int magazineSize) {
        ammo = {.magazineSize = magazineSize, .reserve = reserve};
    };
    PlayerWeapon::SetAmmoByLocalData(weaponWithBuffs, receiveAmmo);  // calls receiveAmmo() at once
    return ammo;
}

// Returns a text like "30/90": the size of the magazine and the reserve. For grenades, the second number is
// all that the player can carry.
std::string AmmoText(int itemID, const WEAPONINFO& weapon) {
    const auto [magazineSize, reserve] = AmmoWithBuffs(itemID, weapon);
    const bool isGrenade = weapon.equipSlot == eEquipSlot::WEAPONSLOT_THROWN;
    return Format("{0}/{1}", magazineSize, isGrenade ? magazineSize + reserve : reserve);
}

// What the popup offers to do with an item.
enum class ItemAction { Equip, TakeOff, None };

ItemAction ActionFor(const ItemBase& item, InventoryUiItem::eItemLocate openedFrom) {
    using enum InventoryUiItem::eItemLocate;
    if (openedFrom == inven && CanBeEquipped(item) && !IsEquipped(item)) return ItemAction::Equip;
    const bool isDefaultKnife = item.itemID == ItemManager::kDefaultKnifeID;  // the player always has it
    if (openedFrom == bag && !isDefaultKnife) return ItemAction::TakeOff;
    return ItemAction::None;
}

}  // namespace

// ---- values of weapons ----

void InventoryUiStatus::SetOriginal(int value) const {
    if (_value) _value->text = value > 0 ? std::to_string(value) : "–";  // the weapon has no such value
    if (_slider) _slider->value = static_cast<float>(value) / 100;
}

// Shows the values of a weapon. For other items, everything is hidden.
void WeaponStats::Show(int itemID) const {
    const bool isWeapon = QivData::Table::GetCode(itemID) == Kind::weapon;
    const WEAPONINFO* info = isWeapon ? WeaponButeManager::GetWeaponInfo(itemID) : nullptr;
    if (StatRoot) StatRoot->SetActive(info != nullptr);
    if (magazineRoot) magazineRoot->SetActive(info && info->equipSlot != eEquipSlot::WEAPONSLOT_MELEE);
    if (!info) return;
    PowerStat.SetOriginal(info->WeaponStatus_Damage);
    SpeedStat.SetOriginal(info->WeaponStatus_RapidSpeed);
    ControlStat.SetOriginal(info->WeaponStatus_RecoilControl);
    AccuracyStat.SetOriginal(info->WeaponStatus_Accuracy);
    if (AmmoLable) AmmoLable->text = AmmoText(itemID, *info);
}

// ---- opening and closing ----

void InventoryEquipPopup::ShowPopup(std::int64_t uid, eItemLocate openWith) {
    ShowPopup(ItemManager::Instance().GetItem(uid), openWith);
}

// Opens the popup for this kind of item. Premium items have a popup of their own, and so have pieces, from
// which the player puts an item together. `openWith` is the list in which the player has clicked the item.
void InventoryEquipPopup::ShowPopup(const ItemManager::Item& itembase, eItemLocate openWith) {
    const auto lobby = LobbyScene::instance();
    if (!itembase || !lobby) return;
    OpenedItem::Instance().item = itembase;
    OpenedItem::Instance().openedFrom = openWith;
    const bool canBePremium = itembase->kind == Kind::weapon || itembase->kind == Kind::character;
    const bool isPremium = canBePremium && itembase->IsPremium() == 1;
    eLoadContents popup = eLoadContents::invenNItemPopup;
    if (itembase->kind == Kind::Item_Piece) popup = eLoadContents::itempiecepopup;
    if (isPremium) popup = eLoadContents::invenPItemPopup;
    lobby->LoadContents_popup(popup, "");
}

bool InventoryEquipPremium::Show() {
    const bool isOpening = InventoryEquipPopup::Show();
    if (const auto item = OpenedItem::Instance().item)
        BuffDescriptionUI::ShowBuffsOfItem(item->itemID, BuffDescRoot, _toolTipUi);
    return isOpening;
}

// Fills the popup with the item for which ShowPopup() was called. Returns whether the popup was closed
// before.
bool InventoryEquipPopup::Show() {
    const bool isOpening = UiContents::Show();
    const auto item = OpenedItem::Instance().item;
    if (!item) return isOpening;
    ItemTextureLoader->SetTextureInBundle(item->lobbyIcon());
    ShowLabels(*item);
    stats.Show(item->itemID);
    if (item->kind == Kind::Item_Piece) ShowPieces(*item);
    SetButtonState(*item);
    return isOpening;
}

// Shows the item's name and description, the bag that contains it, and how many the player has or how long he
// can still use it.
void InventoryEquipPopup::ShowLabels(const ItemBase& item) {
    const auto &equippedInLabel = SetLable, &amountLabel = DateLable;
    const std::string equippedIn = ItemUI::Base::GetEquipString(item.UID);
    ItemName->SetStringID(item.nameStringID());
    ItemDesc->SetStringID(item.descStringID());
    equippedInLabel->Owner().SetActive(!equippedIn.empty());
    equippedInLabel->SetText(equippedIn);
    amountLabel->SetText(AmountOrRemainingTime(item));
}

void InventoryEquipPopup::Exit() {
    UiContents::Exit();
    if (const auto lobby = LobbyScene::instance()) lobby->ResetCharacterPreview();
}

// Shows which item the player gets for his pieces, where he finds more, and how many he has and needs.
void InventoryEquipPopup::ShowPieces(const ItemBase& piece) {
    const auto* table = QivData::GameData::getItemPieceInfoTable();
    const auto* row = table ? table->GetByItemID(piece.itemID) : nullptr;
    if (!row) return;
    stats.Show(row->GetItemCode);
    const auto* wholeItem = QivData::GameData::FindItem(row->GetItemCode);
    if (pieceGoalLabel && wholeItem) pieceGoalLabel->SetStringID(wholeItem->NameStringID);
    const auto& amountLabel = DateLable;
    amountLabel->SetText("");  // the progress bar shows the number of pieces
    ShowWhereToFindPieces(row->ID);
    ShowPieceProgress(piece.ItemCount, row->NeedCount);
}

// Lists the places where the player finds more pieces. `pieceRowID` is an id in the table of pieces.
void InventoryEquipPopup::ShowWhereToFindPieces(int pieceRowID) {
    const auto places = QivData::GameData::getItemPieceInfoTable()->GetAcquisitions(pieceRowID);
    for (std::size_t i = 0; i < acquisitionLabel.size(); ++i) {
        const bool isUsed = i < places.size();
        acquisitionLabel[i]->Owner().SetActive(isUsed);
        if (isUsed) acquisitionLabel[i]->SetStringID(kFirstAcquisitionText + static_cast<int>(places[i]));
    }
}

void InventoryEquipPopup::ShowPieceProgress(int ownedPieces, int neededPieces) {
    if (pieceProgressLabel) pieceProgressLabel->text = Format("{0}/{1}", ownedPieces, neededPieces);
    if (pieceProgressBar && neededPieces > 0)
        pieceProgressBar->value =
            static_cast<float>(std::min(ownedPieces, neededPieces)) / static_cast<float>(neededPieces);
}

// Whether the popup has another button that closes it, besides the OK button. In the inventory, the popup for
// pieces of an item has one.
static bool HasOtherCloseButton(const ItemBase& item, ItemUI::eItemLocate openedFrom) {
    return item.kind == Kind::Item_Piece && openedFrom == ItemUI::eItemLocate::inven;
}

// Shows the buttons that equip the item or take it off. If neither is possible, an OK button closes the
// popup.
void InventoryEquipPopup::ShowButtonsFor(const ItemBase& item) {
    const eItemLocate openedFrom = OpenedItem::Instance().openedFrom;
    const ItemAction action = ActionFor(item, openedFrom);
    const bool fitsTwoSlots = IsMainWeaponSlot(SlotOf(item));
    const auto setVisible = [](const Ref<SceneObject>& button, bool isVisible) {
        if (button) button->SetActive(isVisible);
    };
    setVisible(btnMainWeaponEquip, action == ItemAction::Equip && fitsTwoSlots);  // a button for each slot
    setVisible(btnEquip, action == ItemAction::Equip && !fitsTwoSlots);
    setVisible(btnUnEquip, action == ItemAction::TakeOff);
    setVisible(btnOk, action == ItemAction::None && !HasOtherCloseButton(item, openedFrom));
}

// ---- buttons ----

// Equips the item, or makes it the current character. `slot` is None for items that fit into one slot only.
void InventoryEquipPopup::OnClickUiBtn_EquipItem(eEquipSlot slot) {
    const auto item = OpenedItem::Instance().item;
    const bool isOwned = item && ItemManager::Instance().GetItem(item->UID);
    if (!isOwned) return OnClickUiBtn_Close();  // the item has expired while the popup was open
    if (item->kind == Kind::character) return ChangeCharacter(item->UID);
    PutIntoCurrentBag(*item, slot == eEquipSlot::None ? SlotOf(*item) : slot);
}

// Puts a weapon or a part of a costume into the current bag, which is the equipment for matches, and reports
// all changes of the bags to the server.
void InventoryEquipPopup::PutIntoCurrentBag(const ItemBase& item, eEquipSlot slot) {
    if (IsErrorVisible()) return;  // the player has to read first why the last change has failed
    ItemManager& inventory = ItemManager::Instance();
    const int previousBag = inventory.GetEquipBagIdx(item.UID);
    ItemManager::BagChanges bagChanges;
    inventory.SetEquipWeapon(item.UID, slot, ItemManager::kCurrentBag, &bagChanges);
    SendBagChanges(bagChanges);
    const bool wasInOtherBag = previousBag != ItemManager::kNoBag && previousBag != inventory.currentBagIndex;
    if (wasInOtherBag) ShowTakenOutOfBag(previousBag);
}

// Makes this the player's character as soon as the server has agreed.
void InventoryEquipPopup::ChangeCharacter(std::int64_t uid) {
    const auto onAccepted = [this, uid] {
        ItemManager& inventory = ItemManager::Instance();
        const std::int64_t previousUID = inventory.currentCharacterUID;
        inventory.currentCharacterUID = uid;
        ItemUI::Base::CharacterViewChangeCharacter(uid);
        ItemUI::Base::RedrawItems({previousUID, uid});
        OnClickUiBtn_Close();
    };
    Inventory::request_ChangeCharacter(uid, {this, onAccepted});
}

void InventoryEquipPopup::OnClickUiBtn_UnEquipItem() {
    const auto item = OpenedItem::Instance().item;
    if (!item) return OnClickUiBtn_Close();  // the item has expired while the popup was open
    ItemManager::BagChanges bagChanges;
    constexpr bool kFillSlot = true;  // with the second main weapon or a default knife
    ItemManager::Instance().UnEquipWeapon(item->UID, kFillSlot, &bagChanges);
    SendBagChanges(bagChanges);
}

// Reports the changes to the server, and shows the loading screen until it has answered.
void InventoryEquipPopup::SendBagChanges(const ItemManager::BagChanges& bagChanges) {
    if (bagChanges.empty()) return;
    const int loadingTicket = LobbyScene::instance()->ShowLoadingUi();
    const auto onAnswer = [this, bagChanges, loadingTicket](int result) {
        if (const auto lobby = LobbyScene::instance()) lobby->OnLoadingUiDone(loadingTicket);
        OnBagChangesSent(bagChanges, result);
    };
    Inventory::RequestCalcBagpackEvent(bagChanges, {this, onAnswer});
}

// Redraws what has changed in the bags, and closes the popup. If the server has refused the changes (`result`
// isn't 0), the player is told so. On this device, the bags stay changed until the lobby loads them from the
// server again.
void InventoryEquipPopup::OnBagChangesSent(const ItemManager::BagChanges& bagChanges, int result) {
    const auto onMessageGone = [this] { equipErrorMessage = kNoMessage; };
    if (result != 0)
        equipErrorMessage = MessageManager::AddNetWorkError(
            result, {this, onMessageGone}, QivSignalR::ErrorTextId(result, text_id::kNotSaved));
    RedrawChangedItems(bagChanges);
    OnClickUiBtn_Close();
    UpdateWeaponOfCharacter();
}

// Redraws the changed slots of the current bag, and the items in the inventory's list.
void InventoryEquipPopup::RedrawChangedItems(const ItemManager::BagChanges& bagChanges) {
    std::vector<std::int64_t> changedUIDs;
    for (const auto& change : bagChanges) {
        changedUIDs.push_back(change.uid);
        const int bag = change.bagpackIndex;
        if (bag == ItemManager::Instance().currentBagIndex)
            BagPreset::UpdateUI(static_cast<eEquipSlot>(change.slotIndex));
    }
    ItemUI::Base::RedrawItems(changedUIDs);
}

// The lobby's character holds the weapon that was just equipped. If another item was equipped, or one was
// taken off, the character holds the first weapon of the bag.
void InventoryEquipPopup::UpdateWeaponOfCharacter() {
    const ItemManager& inventory = ItemManager::Instance();
    const auto item = OpenedItem::Instance().item;
    const bool isInBag = item && inventory.GetCurrentBagEquipSlot(item->UID) != eEquipSlot::None;
    const bool isEquippedWeapon = isInBag && item->kind == Kind::weapon;
    const auto weapon = isEquippedWeapon ? item : inventory.GetEquipFirstWeapon();
    if (weapon) ItemUI::Base::CharacterViewChangeWeapon(weapon->UID);
}

void InventoryEquipPopup::OnClickUiBtn_Close() {
    LobbyScene::instance()->CloseContentsByContentsKey(contentsKey);
}
