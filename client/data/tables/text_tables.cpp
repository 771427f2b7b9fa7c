#include "client/data/tables/text_tables.h"

namespace QivData::StringInfoTable {

FIELDS(Info, void, Index, Value)

void RootObject::Init() {
    std::erase_if(Infos.Info, [](const Info& row) { return row.Value.empty(); });
}

std::string RootObject::GetItem(int _idx) const {
    std::string text = "Not found string index. " + std::to_string(_idx);
    GetItem(_idx, text);
    return text;
}

bool RootObject::GetItem(int _idx, std::string& _out) const {
    const Info* row = dic.Find(*this, _idx);
    if (!row) return false;
    _out = row->Value;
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
}
