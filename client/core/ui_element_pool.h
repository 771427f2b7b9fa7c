// The rows of a UI list. Hidden rows are reused before new ones are created.
//
//     _rows.InitPool(&grid->Owner());  // starts with the rows that the layout contains
//     for (const auto& mail : mails) _rows.GetPoolElement()->Set(mail);
#pragma once

#include <algorithm>
#include <vector>

#include "engine/scene/scene_object.h"

template <class T>
class UiElementPool {
public:
    using Row = engine::Ref<T>;

    // Collects the rows below `parent`. New rows will be copies of the last one, which is returned.
    Row InitPool(const engine::Ref<engine::SceneObject>& parent) {
        _parent = parent;
        _rows.clear();
        for (const auto& child : parent->Children()) {
            if (const Row row = child->FindInDescendants<T>()) _rows.push_back(row);
            _clone = child;
        }
        return _rows.empty() ? nullptr : _rows.back();
    }

    // Returns a hidden row, or a new one if all are visible. The caller has to show it.
    Row GetPoolElement() {
        for (const Row& row : _rows) {
            if (!row || row->Owner().IsLocallyActive()) continue;
            row->Owner().SetLocalPosition({0, 0, 0});
            return row;
        }
        return CreatePoolElement();
    }
    Row CreatePoolElement() {
        const glm::vec3 outsideScreen(0, -10000, 0);
        const auto copy = engine::Copy(_clone, _parent);
        copy->SetActive(false);
        copy->SetLocalScale({1, 1, 1});
        copy->SetLocalPosition(outsideScreen);
        return _rows.emplace_back(copy->template FindInDescendants<T>());
    }

    // The first row for which `matches(row)` is true, or null.
    template <class Predicate>
    Row FindPoolElement(Predicate matches) const {
        const auto found = std::ranges::find_if(_rows, [&](const Row& row) { return row && matches(*row); });
        return found == _rows.end() ? nullptr : *found;
    }
    const std::vector<Row>& TTypeToList() const { return _rows; }

    void DisableObjects() {
        for (const Row& row : _rows)
            if (row) row->Owner().SetActive(false);
    }

private:
    std::vector<Row> _rows;
    engine::Ref<engine::SceneObject> _parent;
    engine::Ref<engine::SceneObject> _clone;  // what new rows are copied from
};
