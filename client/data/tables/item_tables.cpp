#include "client/data/tables/item_tables.h"

#include "client/data/tables/data_util.h"

namespace QivData {

namespace ItemInfoTable {
FIELDS(Info, void, ID, LinkID, NameStringID, DescStringID, Desc2StringID, LobbyIcon, BundleName, StackMax,
       BuffList, IsPremium, Type)

std::vector<int> RootObject::GetBuffIDs(int id) const {
    const Info* item = GetItem(id);
    return item ? DataUtil::SplitValueBy(item->BuffList) : std::vector<int>();
}
}  // namespace ItemInfoTable

namespace ItemCategoryTable {
FIELDS(Info, void, ID, BagSlot)
}
namespace ServiceItemTable {
FIELDS(Info, void, ID, ItemCateroryID, NameStringID, DescStringID, Desc2StringID, Icon_Texture, Value1)
}
namespace FixedItemTable {
FIELDS(Info, void, Index, ItemID)
}
namespace ConsumableInfo {
FIELDS(Info, void, ID, FuncType, FuncValue, Icon, bundleName, Model)
}
namespace BuffSkillTable {
FIELDS(Info, void, ID, FuncType, NameStringID, DescStringID, Value1)

// Returns the amount of the buff that has this effect, or 0 if there is none. `buffList` contains the ids of
// the buffs, separated by commas. If several buffs have the effect, the last one counts.
int RootObject::EffectValue(const std::string& buffList, ItemFuncType effect) const {
    int value = 0;
    for (const int id : DataUtil::SplitValueBy(buffList)) {
        const Info* buff = GetItem(id);
        if (buff && ItemFuncType{buff->FuncType} == effect) value = buff->Value1;
    }
    return value;
}
}  // namespace BuffSkillTable

namespace ItemPieceInfoTable {
FIELDS(Info, void, Use, ID, PieceGroup, ItemPieceID, NeedCount, GetItemCode, Hour, Count, IsNew, Acquisition)

// Lists the ways in which players can get this piece of an item.
std::vector<eAcquisition> RootObject::GetAcquisitions(int id) const {
    std::vector<eAcquisition> sources;
    if (const Info* piece = GetItem(id))
        for (int source : DataUtil::SplitValueBy(piece->Acquisition))
            sources.push_back(static_cast<eAcquisition>(source));
    return sources;
}
}  // namespace ItemPieceInfoTable

namespace ClanMarkTable {
FIELDS(Info, void, Index, NameStringID, BundleName, Icon_Texture, ValueType)
}

}  // namespace QivData
