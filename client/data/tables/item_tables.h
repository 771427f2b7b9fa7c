// What items there are, and what each kind of them adds.
#pragma once

#include "client/data/tables/records.h"

enum class ItemFuncType : int;

namespace QivData::ItemInfoTable {

struct Info {
    int ID = 0;
    int LinkID = 0;  // the row in the table of its kind; Table::eItemCode * 10000000 and more
    int NameStringID = 0, DescStringID = 0, Desc2StringID = 0;
    std::string LobbyIcon;   // a sprite of the lobby's atlas,
    std::string BundleName;  // or a texture in this bundle
    int StackMax = 0;
    std::string BuffList;  // buff skills: "3,7"
    int IsPremium = 0, Type = 0;
    HAS_FIELDS(Info)

    bool ExtendsDuration() const { return Type == 0; }  // whoever gets another one has the same for longer
    bool IsUnique() const { return Type == 0 || Type == 2; }  // nobody needs two who has it for good
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _id) const { return byID.Find(*this, _id); }
    const Info* GetItemByLinkID(int linkID) const { return byLinkID.Find(*this, linkID); }
    std::vector<int> GetBuffIDs(int id) const;

private:
    FirstBy<&Info::ID> byID;
    FirstBy<&Info::LinkID> byLinkID;
};

}  // namespace QivData::ItemInfoTable

namespace QivData::ItemCategoryTable {

struct Info {
    int ID = 0, BagSlot = 0;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _id) const { return byID.Find(*this, _id); }

private:
    FirstBy<&Info::ID> byID;
};

}  // namespace QivData::ItemCategoryTable

namespace QivData::ServiceItemTable {

struct Info {
    int ID = 0, ItemCateroryID = 0, NameStringID = 0, DescStringID = 0, Desc2StringID = 0;
    std::string Icon_Texture;
    int Value1 = 0;
    HAS_FIELDS(Info)

    const ItemCategoryTable::Info* Category() const;
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _id) const { return byID.Find(*this, _id); }

private:
    FirstBy<&Info::ID> byID;
};

}  // namespace QivData::ServiceItemTable

// Currencies and counters that everybody has. The order of the rows is that of eFixedItem.
namespace QivData::FixedItemTable {

struct Info {
    int Index = 0, ItemID = 0;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _id) const { return byIndex.Find(*this, _id); }

private:
    FirstBy<&Info::Index> byIndex;
};

}  // namespace QivData::FixedItemTable

// What is used up in a match.
namespace QivData::ConsumableInfo {

struct Info {
    int ID = 0, FuncType = 0, FuncValue = 0;
    std::string Icon, bundleName, Model;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _id) const { return byID.Find(*this, _id); }

private:
    FirstBy<&Info::ID> byID;
};

}  // namespace QivData::ConsumableInfo

namespace QivData::BuffSkillTable {

struct Info {
    int ID = 0;
    int FuncType = 0;  // what it does,
    int NameStringID = 0, DescStringID = 0;
    int Value1 = 0;  // and how much
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _id) const { return byID.Find(*this, _id); }
    int EffectValue(const std::string& buffList,
                    ItemFuncType effect) const;  // what an item with that list adds

private:
    FirstBy<&Info::ID> byID;
};

}  // namespace QivData::BuffSkillTable

// Pieces that are exchanged for an item once there are enough.
namespace QivData::ItemPieceInfoTable {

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
    bool Use = false;
    int ID = 0, PieceGroup = 0;
    int ItemPieceID = 0, NeedCount = 0;        // what is given,
    int GetItemCode = 0, Hour = 0, Count = 0;  // and what comes for it
    int IsNew = 0;
    std::string Acquisition;  // where pieces come from: "1,4"
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _id) const { return byID.Find(*this, _id); }
    const Info* GetByItemID(int _itemId) const { return byItemPieceID.Find(*this, _itemId); }
    std::vector<eAcquisition> GetAcquisitions(int _id) const;  // none for an unknown row, too

private:
    FirstBy<&Info::ID> byID;
    FirstBy<&Info::ItemPieceID> byItemPieceID;
};

}  // namespace QivData::ItemPieceInfoTable

namespace QivData::ClanMarkTable {

struct Info {
    int Index = 0, NameStringID = 0;
    std::string BundleName, Icon_Texture;
    int ValueType = 0;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _id) const { return byIndex.Find(*this, _id); }

private:
    FirstBy<&Info::Index> byIndex;
};

}  // namespace QivData::ClanMarkTable
