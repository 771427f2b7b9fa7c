/*
 * Lists the columns of these tables and looks up texts by id, once Init has dropped the empty
 * ones.
 */
#include "client/data/tables/text_tables.h"

namespace QivData::StringInfoTable {

FIELDS(Info, void, Index, Value)

void RootObject::Init() {
    // As the last of several rows with one id wins, an empty row would otherwise hide an earlier
    // filled one.
    std::erase_if(Infos.Info, [](const Info& row) { return row.Value.empty(); });
}

std::string RootObject::GetItem(int textId) const {
    std::string text = "Not found string index. " + std::to_string(textId);
    GetItem(textId, text);
    return text;
}

bool RootObject::GetItem(int textId, std::string& text) const {
    const Info* row = dic.Find(*this, textId);
    if (!row) return false;
    text = row->Value;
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
