#include "client/player/weapons/action_manager.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/tables/game_data.h"
#include "client/items/model/item_manager.h"
#include "client/match/game_interwork.h"
#include "client/player/game_player.h"
#include "client/player/weapons/weapon_info.h"
#include "engine/core/global_objects.h"

using QivData::GameData;

namespace {

struct RevivalTarget {
    int characterIndex = -1;
};

// The kinds of supplies that a player can use. The messages to the server contain these numbers.
enum SupplyType : int { kHeal = 1, kRevival = 2 };

int LocalPlayerIndex() {
    const auto client = Define::QivClient();
    const auto* player = client ? client->GetGamePlayer() : nullptr;
    return player ? player->GetPlayerIndex() : -1;
}

}  // namespace

int& ActionManager::revivalTarget() { return engine::GlobalObjects::Get<RevivalTarget>().characterIndex; }

void ActionManager::Passive::InitValue(int itemID) {
    const auto* buffs = GameData::getBuffSkillTable();
    const auto* item = GameData::FindItem(itemID);
    if (!item || !buffs) return;
    for (std::size_t type = 0; type < buffValue.size(); ++type)
        buffValue[type] = buffs->EffectValue(item->BuffList, static_cast<ItemFuncType>(type));
}

namespace {

using Buffs = std::initializer_list<const ActionManager::Passive*>;

float SumOfBuffs(ItemFuncType type, Buffs buffs) {
    float sum = 0;
    for (const ActionManager::Passive* buff : buffs)
        if (buff) sum += static_cast<float>(buff->buffValue[static_cast<std::size_t>(type)]);
    return sum;
}

float BuffedMagazineSize(const WEAPONINFO& weapon, Buffs buffs) {
    const float addedRounds = SumOfBuffs(ItemFuncType::AdditionalAmmo_Absolute, buffs);
    return static_cast<float>(weapon.u16AmmoPerMagazine) + addedRounds;
}

// All rounds at the start of a match, magazine included. Buffs add whole magazines.
float BuffedTotalAmmo(const WEAPONINFO& weapon, Buffs buffs) {
    const float addedMagazines = SumOfBuffs(ItemFuncType::AdditionalMaxAmmo_Absolute, buffs);
    const auto allRounds = static_cast<float>(weapon.u16MaxAmmo);
    const auto magazineSize = static_cast<float>(weapon.u16AmmoPerMagazine);
    if (addedMagazines == 0 || magazineSize == 0) return allRounds;
    return (allRounds / magazineSize + addedMagazines) * BuffedMagazineSize(weapon, buffs);
}

// The reload speed as a factor.
float BuffedReloadSpeed(const WEAPONINFO& weapon, Buffs buffs) {
    const float addedPercent = SumOfBuffs(ItemFuncType::AddReloadSpeed_Percent, buffs);
    return (1 + addedPercent / 100) * weapon.ReloadRate;
}

// The milliseconds between two shots. In spite of its name, fShootPerMilliseconds holds milliseconds per
// shot, too, and not shots per millisecond.
float BuffedShotInterval(const WEAPONINFO& weapon, Buffs buffs) {
    const float addedPercent = SumOfBuffs(ItemFuncType::AddFirerate_Percent, buffs);
    const float shotsPerMinute = weapon.fShootPerMin_Save;
    if (addedPercent == 0 || shotsPerMinute == 0) return weapon.fShootPerMilliseconds;
    return 60 / ((addedPercent / 100 + 1) * shotsPerMinute) * 1000;
}

}  // namespace

// Returns a value of the weapon with all `buffs` applied. `type` selects the magazine size, total ammunition,
// reload speed or shot interval. Returns -1 for types that don't change weapons, like health.
float ActionManager::GetBuffedWeaponValue(ItemFuncType type, const WEAPONINFO& weapon,
                                          std::initializer_list<const Passive*> buffs) {
    switch (type) {
        case ItemFuncType::AdditionalAmmo_Absolute:
            return BuffedMagazineSize(weapon, buffs);
        case ItemFuncType::AdditionalMaxAmmo_Absolute:
            return BuffedTotalAmmo(weapon, buffs);
        case ItemFuncType::AddReloadSpeed_Percent:
            return BuffedReloadSpeed(weapon, buffs);
        case ItemFuncType::AddFirerate_Percent:
            return BuffedShotInterval(weapon, buffs);  // not the rate itself
        default:
            return -1;
    }
}

// ---- items that are used in a match ----

bool ActionManager::IsPossible(WeaponActionType type, int value) {
    if (type != WeaponActionType::UseItem) return true;
    auto& items = ItemManager::Instance();
    return items.GetFixedItemCountByIdx(ItemManager::GetFixedItemIndexByItemID(value)) > 0;
}

namespace {

// Uses one of the player's items that heal or revive. Returns whether the request was sent to the server.
bool UseSupplyItem(int itemID) {
    const auto item = ItemManager::Instance().GetItemByID(itemID);
    const auto* consumable = GameData::FindConsumable(itemID);
    if (!item || !consumable) return false;
    const std::int64_t uniqueItemID = item->UID;
    const auto effect = static_cast<ItemFuncType>(consumable->FuncType);
    if (effect == ItemFuncType::RevivalPlayer) return ActionManager::Func_RevivalPlayer(uniqueItemID);
    if (effect == ItemFuncType::HealPlayer_Absolute) return ActionManager::Func_Heal_Absolute(uniqueItemID);
    return false;
}

}  // namespace

bool ActionManager::DoWeaponAction(WeaponActionType type, int value, const std::function<void()>& /*done*/) {
    return type == WeaponActionType::UseItem && IsPossible(type, value) && UseSupplyItem(value);
}

bool ActionManager::Func_Heal_Absolute(std::int64_t uid) {
    const int index = LocalPlayerIndex();
    if (index < 0) return false;
    Game_Interwork::req_use_supply_item(kHeal, uid, index);
    return true;
}

bool ActionManager::Func_RevivalPlayer(std::int64_t uid) {
    if (revivalTarget() == -1) revivalTarget() = LocalPlayerIndex();
    if (revivalTarget() == -1) return false;
    Game_Interwork::req_use_supply_item(kRevival, uid, revivalTarget());
    return true;
}
