// A long list of clans or players: as many at a time as it has rows, and the buttons to its other pages.
#pragma once

#include <algorithm>
#include <vector>

#include "client/core/ui/page_buttons.h"
#include "engine/scene/scene_object.h"

struct ClanPages {
    engine::Ref<engine::SceneObject> _grid;  // holds the rows
    engine::Ref<PageButtons> _pageUiRoot;
    HAS_FIELDS(ClanPages)

    // A page behind the last one changes nothing. `all` counts records that are still to be fetched, too.
    template <class Row, class Record>
    void UpdatePageView(int page, const std::vector<Record>& records, std::size_t all = 0) const {
        const auto rows = _grid->FindAllInDescendants<Row>();
        const auto start = rows.size() * static_cast<std::size_t>(page);
        if (!records.empty() && start >= records.size()) return;
        Fill(rows, records, start);
        const int count = static_cast<int>(std::max(all, records.size()));
        _pageUiRoot->Show(page, PageButtons::PageCountFor(count, static_cast<int>(rows.size())));
    }
    template <class Row, class Record>
    void UpdateList(const std::vector<Record>& records) const {  // leaves the buttons as they are
        Fill(_grid->FindAllInDescendants<Row>(), records, 0);
    }

private:
    // Rows without a record get none, and hide.
    template <class Rows, class Record>
    static void Fill(const Rows& rows, const std::vector<Record>& records, std::size_t next) {
        for (const auto& row : rows) {
            row->SetInfo(next < records.size() ? &records[next] : nullptr);
            ++next;
        }
    }
};
