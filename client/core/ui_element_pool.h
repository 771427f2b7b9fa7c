// The rows of a list: hidden ones are used again before new ones are made.
//
//     _rows.InitPool(&grid->Owner());             // what stands there already; the last one is copied
//     for (const auto& mail : mails) _rows.GetPoolElement()->Set(mail);
#pragma once

#include <algorithm>
#include <vector>

#include "engine/scene/scene_object.h"

template <class T>
class UiElementPool {
public:
    using Row = engine::Ref<T>;

    Row InitPool(const engine::Ref<engine::SceneObject>& parent) {  // answers the last row
        _parent = parent;
        _rows.clear();
        for (const auto& child : parent->Children()) {
            if (const Row row = child->FindInDescendants<T>()) _rows.push_back(row);
            _clone = child;
        }
        return _rows.empty() ? nullptr : _rows.back();
    }

    Row GetPoolElement() {  // still hidden: whoever asks shows it
        for (const Row& row : _rows) {
            if (!row || row->Owner().IsLocallyActive()) continue;
            row->Owner().SetLocalPosition({0, 0, 0});
            return row;
        }
        return CreatePoolElement();
    }
    Row CreatePoolElement() {
        const auto copy = engine::Copy(_clone, _parent);
        copy->SetActive(false);
        copy->SetLocalScale({1, 1, 1});
        copy->SetLocalPosition({0, -10000, 0});
        return _rows.emplace_back(copy->template FindInDescendants<T>());
    }

    template <class Fits>
    Row FindPoolElement(Fits fits) const {
        const auto found = std::ranges::find_if(_rows, [&](const Row& row) { return row && fits(*row); });
        return found == _rows.end() ? nullptr : *found;
    }
    const std::vector<Row>& TTypeToList() const { return _rows; }

    void DisableObjects() {
        for (const Row& row : _rows)
            if (row) row->Owner().SetActive(false);
    }

private:
    std::vector<Row> _rows;
    engine::Ref<engine::SceneObject> _parent, _clone;
};
