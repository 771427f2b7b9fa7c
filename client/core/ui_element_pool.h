// The rows of a list: hidden ones are used again before new ones are made.
//
//     rows_.InitPool(&grid->Owner());             // what stands there already; the last one is copied
//     for (const auto& mail : mails) rows_.GetPoolElement()->Set(mail);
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
        rows_.clear();
        for (const auto& child : parent->Children()) {
            if (const Row row = child->GetBelow<T>()) rows_.push_back(row);
            _clone = child;
        }
        return rows_.empty() ? nullptr : rows_.back();
    }

    Row GetPoolElement() {  // still hidden: whoever asks shows it
        for (const Row& row : rows_) {
            if (!row || row->Owner().SwitchedOn()) continue;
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
        return rows_.emplace_back(copy->template GetBelow<T>());
    }

    template <class Fits>
    Row FindPoolElement(Fits fits) const {
        const auto found = std::ranges::find_if(rows_, [&](const Row& row) { return row && fits(*row); });
        return found == rows_.end() ? nullptr : *found;
    }
    const std::vector<Row>& TTypeToList() const { return rows_; }

    void DisableObjects() {
        for (const Row& row : rows_)
            if (row) row->Owner().SetActive(false);
    }

private:
    std::vector<Row> rows_;
    engine::Ref<engine::SceneObject> _parent, _clone;
};
