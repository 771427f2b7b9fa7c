#include "client/player/weapons/action_manager.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/tables/game_data.h"
#include "client/items/model/item_manager.h"
#include "client/match/game_interwork.h"
#include "client/player/game_player.h"
#include "client/player/weapons/weapon_info.h"
#include "engine/core/process_state.h"

using QivData::GameData;

namespace {

struct RevivalTarget {
    int characterIndex = -1;
};

// What a message of the match says has been used.
enum SupplyType : int { kHeal = 1, kRevival = 2 };

int LocalPlayerIndex() {
    const auto client = Define::QivClient();
    const auto* player = client ? client->GetGamePlayer() : nullptr;
    return player ? player->GetPlayerIndex() : -1;
}

}  // namespace

int& ActionManager::revivalTarget() { return engine::ProcessState::Get<RevivalTarget>().characterIndex; }

void ActionManager::Passive::InitValue(int itemID) {
    const auto* buffs = GameData::getBuffSkillTable();
    const auto* item = GameData::FindItem(itemID);
    if (!item || !buffs) return;
    for (std::size_t type = 0; type < buffValue.size(); ++type)
        buffValue[type] = buffs->EffectValue(item->BuffList, static_cast<ItemFuncType>(type));
}

// A value of the weapon with the buffs of the player's character and items: magazine size, reserve
// ammunition, reload speed as a factor, or milliseconds between two shots. -1 for any other type.
float ActionManager::GetBuffedWeaponValue(ItemFuncType type, const WEAPONINFO& weapon,
                                          std::initializer_list<const Passive*> passives) {
    float buff = 0;
    for (const Passive* passive : passives)
        if (passive) buff += static_cast<float>(passive->buffValue[static_cast<std::size_t>(type)]);
    const auto magazineSize = static_cast<float>(weapon.u16AmmoPerMagazine);
    switch (type) {
        case ItemFuncType::AdditionalAmmo_Absolute:
            return magazineSize + buff;
        case ItemFuncType::AdditionalMaxAmmo_Absolute: {
            const auto reserve = static_cast<float>(weapon.u16MaxAmmo);
            if (buff == 0 || magazineSize == 0) return reserve;
            return (reserve / magazineSize + buff) *  // the buff adds whole magazines
                   GetBuffedWeaponValue(ItemFuncType::AdditionalAmmo_Absolute, weapon, passives);
        }
        case ItemFuncType::AddReloadSpeed_Percent:
            return (1 + buff / 100) * weapon.ReloadRate;
        case ItemFuncType::AddFirerate_Percent:
            // In spite of its name, fShootPerMilliseconds is the time between two shots, too.
            if (buff == 0 || weapon.fShootPerMin_Save == 0) return weapon.fShootPerMilliseconds;
            // From shots per minute to milliseconds between two shots.
            return 60 / ((buff / 100 + 1) * weapon.fShootPerMin_Save) * 1000;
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

// Uses one of the player's items, like a first-aid kit. Answers whether the request was sent.
bool ActionManager::DoWeaponAction(WeaponActionType type, int value, const std::function<void()>& /*done*/) {
    if (type != WeaponActionType::UseItem || !IsPossible(type, value)) return false;
    const int itemID = value;
    const auto item = ItemManager::Instance().GetItemByID(itemID);
    const auto* consumable = GameData::FindConsumable(itemID);
    if (!item || !consumable) return false;
    const std::int64_t uniqueItemID = item->UID;
    switch (static_cast<ItemFuncType>(consumable->FuncType)) {
        case ItemFuncType::RevivalPlayer:
            return Func_RevivalPlayer(uniqueItemID);
        case ItemFuncType::HealPlayer_Absolute:
            return Func_Heal_Absolute(uniqueItemID);
        default:
            return false;
    }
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
