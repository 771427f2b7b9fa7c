// What an account owns.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "client/items/item_base.h"
#include "engine/core/process_state.h"

namespace QivServerCommon::BaseProtocol {
struct BagPackItem;
}

// The kinds of item that everybody has, and whose counts the server sends by this number.
enum class eFixedItem : int {
    None = -1,
    Exp,
    Point1,
    Point2,
    Recovery,
    Revival_free,
    Revival_coin,
    RandomboxTicket,
    Syringe,
    RPG_7,
    GLM_revolver,
    C4,
    Price_KR,
    Price_US,
    Max
};

class ItemManager : public engine::Object {
public:
    struct State;
    using Item = engine::Ref<ItemBase>;

    static constexpr int MaxWeaponSlot = 5;  // in a list of equipment, costumes come after them

    static ItemManager& Instance();  // of who is signed in
    static ItemManager& Get(const std::string& uKey);
    static void Clear(const std::string& uKey);  // "": of everybody

    static std::vector<int>& fixedItemIds() {  // item ids by eFixedItem; the item tables fill it
        struct FixedItemIds : std::vector<int> {};
        return engine::ProcessState::Of<FixedItemIds>();
    }
    static int GetFixedItemID(eFixedItem type);  // 0 if there is none

    static Item CreateItem(std::int64_t uid, int id, int remainTime, bool isActive, int expireHour, int count,
                           bool applyRealTime, ItemManager* manager);
    static bool Add_Inven_NewItem(std::int64_t uid);

    Item GetItem(std::int64_t _uid) const;
    Item GetFixedItemBaseByIdx(int _idx) const;
    int GetFixedItemIndexByUID(std::int64_t _uid) const;  // -1 if it is none
    void SetFixedItemCountByIdx(int idx, int count);
    void RemoveExpiredItem(const std::vector<std::int64_t>& ItemUID, std::int64_t defaultCharcterUID,
                           const std::vector<QivServerCommon::BaseProtocol::BagPackItem>& BPL);

    std::array<std::int64_t, static_cast<int>(eFixedItem::Max)> fixedItemUID{};
    std::int64_t currentCharacterUID = 0;
    int currentBagIndex = 0;

private:
    std::map<std::int64_t, engine::Owned<ItemBase>> _dic;
    std::vector<std::int64_t> inventoryNewUIDList;
};
