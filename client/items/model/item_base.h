// Items that a player owns or is offered, with a class for each kind of item.
//
// What the tables contain about an item is looked up at each call and never stored, because tables can be
// reloaded.
#pragma once

#include <cstdint>
#include <string>

#include "client/data/tables/game_data.h"
#include "client/net/protocol/weapon_types.h"
#include "engine/core/signal.h"

struct WEAPONINFO;

class ItemBase : public engine::Object {
public:
    using Kind = QivData::Table::eItemCode;
    static constexpr int kForever = -1;  // as a time for which an item can be used, in seconds or hours

    std::int64_t UID = 0;  // unique id, assigned by the server; negative if the client made the item
    int itemID = 0;
    Kind kind = Kind::none;
    // When the item expires, in seconds on the real-time clock. For items that are only displayed, such as
    // rewards: the number of seconds for which the player could use the item. kForever: the item is permanent
    int remainTime = kForever;
    int ItemCount = 0;
    std::int16_t expiredHour = kForever;  // how long the item can be used in total, in hours
    bool isActive = false;                // whether the item has been used; its time counts down from then on

    // With `applyRealTime`, the remaining seconds are counted down from now on.
    void Set(int count, int remainingSeconds, bool isInUse, int lifetimeHours, bool applyRealTime);
    bool IsExpired() const;
    bool IsPermanent() const { return remainTime == kForever && expiredHour == kForever; }

    const QivData::ItemInfoTable::Info* data() const;  // null if the item isn't in the table
    int linkItemID() const { return data() ? data()->LinkID : 0; }
    int nameStringID() const { return data() ? data()->NameStringID : 0; }
    int descStringID() const { return data() ? data()->DescStringID : 0; }
    int desc2StringID() const { return data() ? data()->Desc2StringID : 0; }
    std::string lobbyIcon() const { return data() ? data()->LobbyIcon : ""; }
    std::string IconBundle() const { return data() ? data()->BundleName : ""; }
    int IsPremium() const { return data() ? data()->IsPremium : 0; }
    int Type() const { return data() ? data()->Type : -1; }
};

class WeaponItem : public ItemBase {
public:
    const WEAPONINFO* linkData() const;  // null if the weapon isn't in the table
    eWeaponClass weaponClass() const;
    eEquipSlot equipSlot() const;
};

class CharacterItem : public ItemBase {
public:
    const QivData::CharacterInfoTable::Info* linkData() const;
};

class CostumeItem : public ItemBase {
public:
    const QivData::CostumeTable::Info* linkData() const;
    eEquipSlot equipSlot() const;
};

class GoodsItem : public ItemBase {};  // experience and the two currencies
class FixedItem : public ItemBase {};  // other items that every account has a count of, like tickets
class ItemPiece : public ItemBase {};  // enough pieces are exchanged for a whole item
class RandomBoxItem : public ItemBase {};
class PackageItem : public ItemBase {};
