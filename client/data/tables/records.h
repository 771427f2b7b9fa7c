// The rows of one data table, and indexes to find one of them.
//
//     class RootObject : public Records<Info> {
//     public:
//         const Info* GetItem(int _id) const { return byID.Find(*this, _id); }
//
//     private:
//         FirstRowBy<&Info::ID> byID;
//     };
//
// If several rows match, lookups return the first one in the file. Pointers to rows are valid until the table
// is loaded again.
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

// Parses a table's date and time: "2026-03-04 12:00:00", or with a comma instead of the space. Empty if the
// text is anything else.
std::optional<engine::Date> ParseDateTime(std::string text);

// The rows of a table, whatever their type is. It lets all tables share the code of ReadRows.
class RowList {
public:
    virtual void Reserve(std::size_t rowCount) = 0;
    virtual void* AddEmptyRow() = 0;

protected:
    ~RowList() = default;
};

// Parses a JSON list of rows. Throws an engine::JsonError that names the first damaged row.
void ReadRows(std::string_view json, const engine::RecordType& rowType, RowList& rows);

template <class Row>
class Records {
public:
    struct {
        std::vector<Row> Info;
    } Infos;  // in the order of the file

    void Read(std::string_view json) {
        TypedRowList rows(Infos.Info);
        ReadRows(json, Row::Fields(), rows);
    }

    // A table can be moved but not copied, because its indexes hold pointers to the rows.
    Records() = default;
    Records(Records&&) = default;
    Records& operator=(Records&&) = default;

protected:
    template <std::predicate<const Row&> Predicate>
    const Row* FindFirst(Predicate matches) const {
        const auto found = std::ranges::find_if(Infos.Info, matches);
        return found == Infos.Info.end() ? nullptr : &*found;
    }
    template <std::predicate<const Row&> Predicate>
    std::vector<const Row*> FindAll(Predicate matches) const {
        std::vector<const Row*> found;
        for (const Row& row : Infos.Info)
            if (matches(row)) found.push_back(&row);
        return found;
    }

private:
    class TypedRowList final : public RowList {
    public:
        explicit TypedRowList(std::vector<Row>& rows) : _rows(rows) {}
        void Reserve(std::size_t rowCount) override { _rows.reserve(rowCount); }
        void* AddEmptyRow() override { return &_rows.emplace_back(); }

    private:
        std::vector<Row>& _rows;
    };
};

// Finds the first or the last row whose field has a given value, in constant time. The index is a hash table
// that the first lookup builds.
template <auto kField, bool kFirst>
class RowIndex;
template <auto kField>
using FirstRowBy = RowIndex<kField, true>;
template <auto kField>
using LastRowBy = RowIndex<kField, false>;

template <class Row, class Value, Value Row::* kField, bool kFirst>
class RowIndex<kField, kFirst> {
public:
    using Key = std::conditional_t<std::same_as<Value, std::string>, std::string_view, Value>;

    const Row* Find(const Records<Row>& table, Key value) const {
        const auto& rows = table.Infos.Info;
        if (_indexedRowCount != rows.size()) Build(rows);
        return rows.empty() ? nullptr : FindSlot(value);
    }

private:
    void Build(const std::vector<Row>& rows) const {
        _slots.assign(std::bit_ceil(rows.size() * 2), nullptr);
        for (const Row& row : rows) {
            const Row*& slot = FindSlot(row.*kField);
            if (!slot || !kFirst) slot = &row;
        }
        _indexedRowCount = rows.size();
    }
    // The slot that holds the value's row, or the free slot where it belongs. Slots that other values have
    // taken are skipped.
    const Row*& FindSlot(Key value) const {
        // Spreads consecutive ids over all slots.
        constexpr std::size_t kHashMultiplier = 0x9E3779B97F4A7C15u;
        for (std::size_t position = std::hash<Key>()(value) * kHashMultiplier >> 32;; ++position) {
            const Row*& slot = _slots[position & (_slots.size() - 1)];
            if (!slot || Key(slot->*kField) == value) return slot;
        }
    }

    mutable std::vector<const Row*> _slots;  // the size is a power of 2
    mutable std::size_t _indexedRowCount = 0;
};

// Reads one of several numbered columns. `distance` counts the columns after `first`:
// ColumnAfter(row, &Info::SpawnNum1, 2) is row.SpawnNum3.
template <class Row, class Value>
const Value& ColumnAfter(const Row& row, Value Row::* first, std::size_t distance) {
    const auto* rowBytes = reinterpret_cast<const std::byte*>(&row);
    const std::size_t firstOffset = reinterpret_cast<const std::byte*>(&(row.*first)) - rowBytes;
    const auto fields = Row::Fields().fields;
    const auto firstColumn = std::ranges::find(fields, firstOffset, &engine::Field::offset);
    return *reinterpret_cast<const Value*>(rowBytes + (firstColumn + distance)->offset);
}

}  // namespace QivData
