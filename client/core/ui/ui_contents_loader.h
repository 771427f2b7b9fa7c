// Opens the pages of the lobby, downloads them if necessary, and keeps the stack of open pages. Touches are
// blocked from the request until the page has faded in.
#pragma once

#include <memory>
#include <vector>

#include "client/core/ui/contents_info.h"
#include "client/core/ui/load_contents.h"
#include "client/core/ui/ui_contents.h"

class UiContentsLoader : public engine::Component {
public:
    struct openContentsInfo {
        ContentsInfo contentsInfo;               // how the page was opened last
        IgnoreUiEventManager::InputBlock block;  // held until the page is loaded, then passed on to the page
        engine::Ref<UiContents> ui;              // the page; null until it is loaded
    };

    engine::Ref<engine::AlphaTween> tweenAlpha;  // fades the loading indicator
    HAS_FIELDS(UiContentsLoader)

    // Opens a page. `onNext` is called when the page starts to show, but not if the page was visible or
    // being downloaded already.
    void Load(ContentsInfo contentsInfo, engine::Handler<> onNext = {});

    // Closes the popup on top. If there is none, or `closesWholePage` is true, closes the top page with all
    // its popups and add-ons. Returns the number of pages that stay open.
    int ExitTopContents(bool closesWholePage);
    // Closes the popup on top. If there is none, closes all add-ons of the top page.
    void ExitAddedContents();
    void CloseContentsByContentsKey(const std::string& pageKey);

    // The following functions return null if no such page is open.
    const openContentsInfo* GetCurrentActiveContents() const;  // the page on top
    const openContentsInfo* GetMainContents() const;  // the top page that is neither popup nor add-on
    const openContentsInfo* IsOpenPopup() const;      // the top popup
    const openContentsInfo* GetContent(eLoadContents cont) const;

private:
    using PageRef = std::shared_ptr<openContentsInfo>;

    void OnCreated() override;
    void OpenPage(ContentsInfo request, engine::Handler<> onShowStart);
    void ReopenTopPage(ContentsInfo request, engine::Handler<> onShowStart);
    PageRef FindOrAddPage(const std::string& contentsKey);
    void Download(const PageRef& page, engine::Handler<> onShowStart);
    void OnLoadDone(const PageRef& page);
    void OnLoadFailed(const PageRef& page);
    void ShowPage(openContentsInfo& page, engine::Handler<> onShowStart);
    void Close(PageRef page);
    void ClosePreviousMainPage() { ExitTopContents(/*closesWholePage=*/true); }
    void CloseTop() { Close(activeContentsList.back()); }
    bool IsPopupOnTop() const;
    bool IsAddonOnTop() const;
    void ShowDownloadUI();
    void HideDownloadUI();

    std::string openContentsKey;              // the page that was requested last
    std::vector<PageRef> contentsContainer;   // all pages that were opened so far
    std::vector<PageRef> activeContentsList;  // the open pages; the last one is on top
};
