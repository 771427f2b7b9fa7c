// The rows of one data table, and how to find one of them.
//
//     class RootObject : public Records<Info> {
//     public:
//         const Info* GetItem(int _id) const { return byID.Find(*this, _id); }
//
//     private:
//         FirstBy<&Info::ID> byID;
//     };
//
// Where several rows fit, the first one in the file is meant. Rows live until their table is set again.
#pragma once

#include <algorithm>
#include <bit>
#include <concepts>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "engine/core/fields.h"

namespace engine {
struct Date;
}

namespace QivData {

// As tables write it: "2026-03-04 12:00:00", some with a comma. None if it is something else.
std::optional<engine::Date> ParseDateTime(std::string text);

// Reads a table's text row by row. Throws an engine::JsonError that says which one is damaged.
void ReadRows(std::string_view text, const engine::RecordType& row, void* rows,
              void* (*add)(void* rows, std::size_t count));

template <class Row>
class Records {
public:
    struct {
        std::vector<Row> Info;
    } Infos;  // in the order of the file

    void Read(std::string_view text) {
        ReadRows(text, Row::Fields(), &Infos.Info, [](void* rows, std::size_t count) -> void* {
            auto& list = *static_cast<std::vector<Row>*>(rows);
            list.reserve(count);
            return &list.emplace_back();
        });
    }

    Records() = default;
    Records(Records&&) = default;  // indexes point at the rows: there are no copies
    Records& operator=(Records&&) = default;

protected:
    template <std::predicate<const Row&> Fits>
    const Row* First(Fits fits) const {
        const auto found = std::ranges::find_if(Infos.Info, fits);
        return found == Infos.Info.end() ? nullptr : &*found;
    }
    template <std::predicate<const Row&> Fits>
    std::vector<const Row*> All(Fits fits) const {
        std::vector<const Row*> all;
        for (const Row& row : Infos.Info)
            if (fits(row)) all.push_back(&row);
        return all;
    }
};

// The first row whose field has a value, or the last one, in constant time. Made when it is asked first.
template <auto kField, bool kFirst>
class IndexBy;
template <auto kField>
using FirstBy = IndexBy<kField, true>;
template <auto kField>
using LastBy = IndexBy<kField, false>;

template <class Row, class Value, Value Row::* kField, bool kFirst>
class IndexBy<kField, kFirst> {
public:
    using Key = std::conditional_t<std::same_as<Value, std::string>, std::string_view, Value>;

    const Row* Find(const Records<Row>& table, Key value) const {
        const auto& rows = table.Infos.Info;
        if (_known != rows.size()) Read(rows);
        return rows.empty() ? nullptr : Place(value);
    }

private:
    void Read(const std::vector<Row>& rows) const {
        _places.assign(std::bit_ceil(rows.size() * 2), nullptr);
        for (const Row& row : rows)
            if (const Row*& place = Place(row.*kField); !place || !kFirst) place = &row;
        _known = rows.size();
    }
    // Where that value's row stands or would stand: the first place from its hash on that is free.
    const Row*& Place(Key value) const {
        std::size_t at = std::hash<Key>()(value) * 0x9E3779B97F4A7C15u >> 32;
        for (;; ++at) {
            const Row*& place = _places[at & (_places.size() - 1)];
            if (!place || Key(place->*kField) == value) return place;
        }
    }

    mutable std::vector<const Row*> _places;
    mutable std::size_t _known = 0;
};

// Columns that are numbered: ColumnAfter(weapon, &Info::CameraYawAndPitch1, 2) is CameraYawAndPitch3.
template <class Row, class Value>
const Value& ColumnAfter(const Row& row, Value Row::* first, std::size_t places) {
    const auto* bytes = reinterpret_cast<const std::byte*>(&row);
    const std::size_t offset = reinterpret_cast<const std::byte*>(&(row.*first)) - bytes;
    const auto fields = Row::Fields().fields;
    const auto column = std::ranges::find(fields, offset, &engine::Field::offset);
    return *reinterpret_cast<const Value*>(bytes + (column + places)->offset);
}

}  // namespace QivData
