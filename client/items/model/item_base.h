// Items that somebody owns or could get, by what kind they are.
//
// What the tables say of an item is looked up when it is asked for: tables can be loaded anew.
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

    std::int64_t UID = 0;  // the server's; below 0 if the client made it
    int itemID = 0;
    Kind kind = Kind::none;
    int remainTime = -1;  // seconds, or the moment on the real-time clock at which it ends; -1 lasts
    int ItemCount = 0;
    std::int16_t expiredHour = -1;  // its whole period; -1 lasts
    bool isActive = false;          // whether its time runs

    // With `applyRealTime` the time that remains counts from now on.
    void Set(int count, int remainTime, bool isActive, int expireHour, bool applyRealTime);
    bool IsExpired() const;

    const QivData::ItemInfoTable::Info* data() const;  // none if the item table doesn't know it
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
    const WEAPONINFO* linkData() const;  // none if the weapon table doesn't know it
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
class FixedItem : public ItemBase {};  // what else everybody has
class ItemPiece : public ItemBase {};
class RandomBoxItem : public ItemBase {};
class PackageItem : public ItemBase {};
