// Tables of items: one that has a row for every item, and one for each kind with what only that kind has.
// Columns that end in StringID are texts.
#pragma once

#include "client/data/tables/records.h"

enum class ItemFuncType : int;

namespace QivData::ItemInfoTable {

struct Info {
    int ID = 0;  // the item's id in the inventory, in offers and in messages
    // The ID of the item's row in the table of its kind, like the weapon table. Divided by 10,000,000 it is
    // the kind, a Table::eItemCode.
    int LinkID = 0;
    int NameStringID = 0, DescStringID = 0, Desc2StringID = 0;
    std::string LobbyIcon;   // a sprite of the lobby's atlas, or a texture in BundleName
    std::string BundleName;  // the bundle that holds the icon
    int StackMax = 0;        // unused
    std::string BuffList;    // comma list of the item's rows in BuffSkillTable: "3,7"
    int IsPremium = 0;       // 1 for premium items
    int Type = 0;            // what a second copy of the item does, see ExtendsDuration and IsUnique
    HAS_FIELDS(Info)

    // If the player gets this item again, the time of the first one is extended.
    bool ExtendsDuration() const { return Type == 0; }
    // A player who owns the item permanently has no use for another one.
    bool IsUnique() const { return Type == 0 || Type == 2; }
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int id) const { return byID.Find(*this, id); }
    const Info* GetItemByLinkID(int linkID) const { return byLinkID.Find(*this, linkID); }
    std::vector<int> GetBuffIDs(int id) const;  // empty for an unknown item

private:
    FirstRowBy<&Info::ID> byID;
    FirstRowBy<&Info::LinkID> byLinkID;
};

}  // namespace QivData::ItemInfoTable

// Categories of the items in ServiceItemTable. The table is empty so far.
namespace QivData::ItemCategoryTable {

struct Info {
    int ID = 0;
    int BagSlot = 0;  // unused
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int id) const { return byID.Find(*this, id); }

private:
    FirstRowBy<&Info::ID> byID;
};

}  // namespace QivData::ItemCategoryTable

// A kind of item that the game doesn't have yet: the table is empty so far.
namespace QivData::ServiceItemTable {

struct Info {
    int ID = 0;
    int ItemCateroryID = 0;  // the row in ItemCategoryTable
    int NameStringID = 0, DescStringID = 0, Desc2StringID = 0;
    std::string Icon_Texture;  // unused
    int Value1 = 0;            // unused
    HAS_FIELDS(Info)

    const ItemCategoryTable::Info* Category() const;  // null if the category is unknown
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int id) const { return byID.Find(*this, id); }

private:
    FirstRowBy<&Info::ID> byID;
};

}  // namespace QivData::ServiceItemTable

// Currencies and other counters that every account has. The rows are in the order of eFixedItem.
namespace QivData::FixedItemTable {

struct Info {
    int Index = 0;   // an eFixedItem
    int ItemID = 0;  // the counter's row in ItemInfoTable
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int id) const { return byIndex.Find(*this, id); }

private:
    FirstRowBy<&Info::Index> byIndex;
};

}  // namespace QivData::FixedItemTable

// Items that players use up in a match, like medicine and ammunition.
namespace QivData::ConsumableInfo {

struct Info {
    int ID = 0;              // the LinkID of the item
    int FuncType = 0;        // the effect, an ItemFuncType
    int FuncValue = 0;       // the effect's amount, like the health points that medicine restores
    std::string Icon;        // unused
    std::string bundleName;  // unused
    std::string Model;       // model of the item where it lies on the ground
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int id) const { return byID.Find(*this, id); }

private:
    FirstRowBy<&Info::ID> byID;
};

}  // namespace QivData::ConsumableInfo

// Buffs: effects that an item has on the player or on a weapon.
namespace QivData::BuffSkillTable {

struct Info {
    int ID = 0;
    int FuncType = 0;  // the effect, an ItemFuncType
    int NameStringID = 0, DescStringID = 0;
    int Value1 = 0;  // the effect's amount, in percent or as a number: ItemFuncType says which
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int id) const { return byID.Find(*this, id); }
    // The amount of the buff that has this effect in an item's BuffList. 0 if there is none.
    int EffectValue(const std::string& buffList, ItemFuncType effect) const;

private:
    FirstRowBy<&Info::ID> byID;
};

}  // namespace QivData::BuffSkillTable

// Item pieces. A player who has collected enough of a kind gets an item for them.
namespace QivData::ItemPieceInfoTable {

// Where players find pieces.
enum class eAcquisition : int {
    None,
    Random_Box,
    Boss_Raid,
    Pay_Diamond,
    Daily_Mission,
    Weekly_Mission,
    Battle_Pass
};

struct Info {
    bool Use = false;  // the pieces can be exchanged
    int ID = 0;
    int PieceGroup = 0;       // unused
    int ItemPieceID = 0;      // item id of the piece itself
    int NeedCount = 0;        // how many pieces one exchange takes
    int GetItemCode = 0;      // the item that the player gets for them
    int Hour = 0;             // hours that the player may keep the item, -1 for ever
    int Count = 0;            // how many items the player gets
    int IsNew = 0;            // unused
    std::string Acquisition;  // comma list of eAcquisition: "1,4"
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int id) const { return byID.Find(*this, id); }
    const Info* GetByItemID(int itemId) const { return byItemPieceID.Find(*this, itemId); }
    std::vector<eAcquisition> GetAcquisitions(int id) const;  // empty for an unknown row

private:
    FirstRowBy<&Info::ID> byID;
    FirstRowBy<&Info::ItemPieceID> byItemPieceID;
};

}  // namespace QivData::ItemPieceInfoTable

// Layers that clan marks are put together from.
namespace QivData::ClanMarkTable {

struct Info {
    int Index = 0;  // the layer's id
    int NameStringID = 0;
    std::string BundleName;    // unused
    std::string Icon_Texture;  // the layer's texture
    int ValueType = 0;         // a ClanMarkUI::eMarkType: symbol, frame or background
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int id) const { return byIndex.Find(*this, id); }

private:
    FirstRowBy<&Info::Index> byIndex;
};

}  // namespace QivData::ClanMarkTable
