// Opens the lobby's pages and keeps the stack of those that are open.
//
// From the request until a page has faded in the player can't press anything else.
#pragma once

#include <memory>
#include <vector>

#include "client/core/ui/contents_info.h"
#include "client/core/ui/load_contents.h"
#include "client/core/ui/ui_contents.h"

class UiContentsLoader : public engine::Component {
public:
    struct openContentsInfo {
        ContentsInfo contentsInfo;               // of its last opening
        IgnoreUiEventManager::InputBlock block;  // until the page is there and takes it over
        engine::Ref<UiContents> ui;              // none until then
    };

    engine::Ref<engine::AlphaTween> tweenAlpha;  // of the loading mark
    HAS_FIELDS(UiContentsLoader)

    void Load(ContentsInfo contentsInfo, engine::Handler<> onNext = {});

    int ExitTopContents(bool _popupClear);  // with what lies on it; answers how many stay open
    void ExitAddedContents();               // the top popup, or the add-ons on top
    void CloseContentsByContentsKey(const std::string& _contentsKey);

    // None if there is no such page.
    const openContentsInfo* GetCurrentActiveContents() const;  // the top one
    const openContentsInfo* GetMainContents() const;           // without what lies on it
    const openContentsInfo* IsOpenPopup() const;
    const openContentsInfo* GetContent(eLoadContents cont) const;

private:
    using Open = std::shared_ptr<openContentsInfo>;

    void OnCreated() override;
    void OnLoadDone(const Open& open);
    static void Enter(openContentsInfo& open, engine::Handler<> showStart);
    void Close(Open open);
    void CloseTop() { Close(activeContentsList.back()); }
    void ShowDownloadUI();
    void HideDownloadUI();

    std::string openContentsKey;           // asked for last
    std::vector<Open> contentsContainer;   // every page opened so far
    std::vector<Open> activeContentsList;  // the open ones, the top one last
};
