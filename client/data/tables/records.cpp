#include "client/data/tables/records.h"

#include <simdjson.h>

#include "engine/core/date.h"

namespace QivData {

std::optional<engine::Date> ParseDateTime(std::string text) {
    std::ranges::replace(text, ',', ' ');
    return engine::Date::Parse(text, "yyyy-MM-dd HH:mm:ss");
}

// Adds a row to `rows` for each object in a JSON list. If a row is damaged, the error says which one.
void ReadRows(std::string_view json, const engine::RecordType& rowType, RowList& rows) {
    thread_local simdjson::dom::parser parser;  // keeps its buffers for the next table
    simdjson::dom::array items;
    if (const auto error = parser.parse(json.data(), json.size()).get(items))
        throw engine::JsonError(simdjson::error_message(error));
    rows.Reserve(items.size());
    std::size_t rowNumber = 0;
    for (const engine::JsonValue item : items) {
        ++rowNumber;
        try {
            engine::ReadRecord(rowType, rows.AddEmptyRow(), item);
        } catch (const engine::JsonError& error) {
            throw engine::JsonError("row " + std::to_string(rowNumber) + ": " + error.what());
        }
    }
}

}  // namespace QivData
