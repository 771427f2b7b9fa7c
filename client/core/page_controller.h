// Waits for callers; the lobby's lists have `core/ui/page_buttons.h`.
//
// Shows a long list page by page, and the pages' numbers block by block.
#pragma once

#include <algorithm>
#include <vector>

#include "engine/core/signal.h"

template <class T>
class PageController {
public:
    int showPerPage = 1, pagePerBlock = 1;
    engine::Handler<const std::vector<T>&> onPageChange;         // what stands on the page
    engine::Handler<int /*first*/, int /*last*/> onBlockChange;  // page numbers, from 0

    int maxPageCount() const { return _maxPageCount; }
    int currentPageIndex() const { return _currentPageIndex; }
    int GetItemCount() const { return static_cast<int>(_itemList.size()); }

    void SetItem(std::vector<T> items) { _itemList = std::move(items); }

    void SettingPage() {  // from the beginning
        _maxPageCount = (GetItemCount() + showPerPage - 1) / showPerPage;
        _currentBlock = _currentPageIndex = 0;
        SetBlock();
        SetPage(0);
    }
    void SetPage(int page) {  // the one behind the last is empty; beyond it nothing happens
        if (page < 0 || page > _maxPageCount) return;
        _currentPageIndex = page;
        const int block = page / pagePerBlock;
        if (std::exchange(_currentBlock, block) != block) SetBlock();
        const auto begin = _itemList.begin() + std::min(page * showPerPage, GetItemCount());
        const auto end = _itemList.begin() + std::min((page + 1) * showPerPage, GetItemCount());
        onPageChange(std::vector<T>(begin, end));
    }
    bool MovePage(bool isNext) {
        const int target = _currentPageIndex + (isNext ? 1 : -1);
        if (target < 0 || target >= _maxPageCount) return false;
        SetPage(target);
        return true;
    }
    void ToNextBlock() {
        if (const int target = pagePerBlock * (_currentBlock + 1); target < _maxPageCount) SetPage(target);
    }
    void ToPrevBlock() {
        if (_currentBlock != 0) SetPage(pagePerBlock * (_currentBlock - 1));
    }

private:
    void SetBlock() {
        const int first = _currentPageIndex / pagePerBlock * pagePerBlock;
        onBlockChange(first, std::min(first + pagePerBlock, _maxPageCount) - 1);
    }

    std::vector<T> _itemList;
    int _maxPageCount = 0, _currentBlock = 0, _currentPageIndex = 0;
};
