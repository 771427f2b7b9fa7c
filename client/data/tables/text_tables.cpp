#include "client/data/tables/text_tables.h"

#include <set>

namespace QivData::StringInfoTable {

FIELDS(Info, void, Index, Value)

void RootObject::Init() {
    dic.clear();
    for (const Info& row : Infos.Info)
        if (!row.Value.empty()) dic[row.Index] = &row;
}

std::string RootObject::GetItem(int _idx) const {
    std::string text = "Not found string index. " + std::to_string(_idx);
    GetItem(_idx, text);
    return text;
}

bool RootObject::GetItem(int _idx, std::string& _out) const {
    const auto found = dic.find(_idx);
    if (found == dic.end()) return false;
    _out = found->second->Value;
    return true;
}

}  // namespace QivData::StringInfoTable

namespace QivData::SlangChatTable {
FIELDS(Info, void, Text)
}
namespace QivData::SlangNameTable {
FIELDS(Info, void, Text)
}

namespace QivData::ResourcesMap {

FIELDS(Info, void, Name, QivABData, LocalData, Manifest)

void RootObject::dataToDic() {
    abName_dic_info.clear();
    std::set<std::pair<std::string_view, std::string_view>> known;
    for (const Info& row : Infos.Info)
        if (known.emplace(row.QivABData, row.Name).second) abName_dic_info[row.QivABData].push_back(&row);
}

const Info* RootObject::GetBundleData(const std::string& assetbundleName) const {
    const auto found = abName_dic_info.find(assetbundleName);
    return found == abName_dic_info.end() ? nullptr : found->second.front();
}

}  // namespace QivData::ResourcesMap
