// Splits a long list into pages, and the numbers of the pages into blocks. Only tests use this class yet. The
// lists of the lobby use `core/ui/page_buttons.h`.
#pragma once

#include <algorithm>
#include <vector>

#include "engine/core/signal.h"

template <class T>
class PageController {
public:
    int showPerPage = 1, pagePerBlock = 1;
    engine::Handler<const std::vector<T>&> onPageChange;                 // gets the items of the new page
    engine::Handler<int /*firstPage*/, int /*lastPage*/> onBlockChange;  // pages count from 0

    int maxPageCount() const { return _maxPageCount; }
    int currentPageIndex() const { return _currentPageIndex; }
    int GetItemCount() const { return static_cast<int>(_itemList.size()); }

    void SetItem(std::vector<T> items) { _itemList = std::move(items); }

    // Goes back to the first page. Call this after the items, the items per page or the pages per block have
    // changed.
    void SettingPage() {
        _maxPageCount = (GetItemCount() + showPerPage - 1) / showPerPage;
        _currentBlock = _currentPageIndex = 0;
        SetBlock();
        SetPage(0);
    }
    // Shows a page, and ignores invalid numbers. The number after the last page is valid and shows an empty
    // page, because without any items even page 0 is after the last.
    void SetPage(int page) {
        if (page < 0 || page > _maxPageCount) return;
        _currentPageIndex = page;
        const int previousBlock = _currentBlock;
        _currentBlock = page / pagePerBlock;
        if (_currentBlock != previousBlock) SetBlock();
        const auto begin = _itemList.begin() + std::min(page * showPerPage, GetItemCount());
        const auto end = _itemList.begin() + std::min((page + 1) * showPerPage, GetItemCount());
        onPageChange(std::vector<T>(begin, end));
    }
    bool MovePage(bool isNext) {  // returns false if there is no such page
        const int newPage = _currentPageIndex + (isNext ? 1 : -1);
        if (newPage < 0 || newPage >= _maxPageCount) return false;
        SetPage(newPage);
        return true;
    }
    void ToNextBlock() {
        const int firstPageOfNext = pagePerBlock * (_currentBlock + 1);
        if (firstPageOfNext < _maxPageCount) SetPage(firstPageOfNext);
    }
    void ToPrevBlock() {
        if (_currentBlock != 0) SetPage(pagePerBlock * (_currentBlock - 1));
    }

private:
    void SetBlock() {
        const int firstPage = _currentPageIndex / pagePerBlock * pagePerBlock;
        const int lastPage = std::min(firstPage + pagePerBlock, _maxPageCount) - 1;
        onBlockChange(firstPage, lastPage);
    }

    std::vector<T> _itemList;
    int _maxPageCount = 0, _currentBlock = 0, _currentPageIndex = 0;
};
