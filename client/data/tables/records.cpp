#include "client/data/tables/records.h"

#include <simdjson.h>

#include "engine/core/date.h"

namespace QivData {

std::optional<engine::Date> ParseDateTime(std::string text) {
    std::ranges::replace(text, ',', ' ');
    return engine::Date::Parse(text, "yyyy-MM-dd HH:mm:ss");
}

void ReadRows(std::string_view text, const engine::RecordType& row, void* rows,
              void* (*add)(void* rows, std::size_t count)) {
    thread_local simdjson::dom::parser parser;
    simdjson::dom::array items;
    if (const auto error = parser.parse(text.data(), text.size()).get(items))
        throw engine::JsonError(simdjson::error_message(error));
    std::size_t number = 0;
    for (const engine::JsonValue item : items) {
        ++number;
        try {
            engine::ReadRecord(row, add(rows, items.size()), item);
        } catch (const engine::JsonError& error) {
            throw engine::JsonError("row " + std::to_string(number) + ": " + error.what());
        }
    }
}

}  // namespace QivData
