// A list of clans or players that is shown in pages: the rows of the current page, and the buttons that open
// the other pages.
#pragma once

#include <algorithm>
#include <vector>

#include "client/core/ui/page_buttons.h"
#include "engine/scene/scene_object.h"

struct PagedList {
    engine::Ref<engine::SceneObject> _grid;  // holds the rows
    engine::Ref<PageButtons> _pageUiRoot;
    HAS_FIELDS(PagedList)

    // Shows the records of this page, or changes nothing if the page is behind the last one. `totalCount` is
    // only needed if there are more records than were fetched so far.
    template <class Row, class Record>
    void UpdatePageView(int page, const std::vector<Record>& records, std::size_t totalCount = 0) const {
        const auto rows = _grid->FindAllInDescendants<Row>();
        const std::size_t firstRecord = rows.size() * static_cast<std::size_t>(page);
        if (!records.empty() && firstRecord >= records.size()) return;
        FillRows(rows, records, firstRecord);
        const int count = static_cast<int>(std::max(totalCount, records.size()));
        _pageUiRoot->Show(page, PageButtons::PageCountFor(count, static_cast<int>(rows.size())));
    }
    // Shows the first records and leaves the page buttons as they are.
    template <class Row, class Record>
    void UpdateList(const std::vector<Record>& records) const {
        FillRows(_grid->FindAllInDescendants<Row>(), records, 0);
    }

private:
    // Rows without a record get null, and hide themselves.
    template <class Rows, class Record>
    static void FillRows(const Rows& rows, const std::vector<Record>& records, std::size_t firstRecord) {
        std::size_t recordIndex = firstRecord;
        for (const auto& row : rows) {
            row->SetInfo(recordIndex < records.size() ? &records[recordIndex] : nullptr);
            ++recordIndex;
        }
    }
};
