#include "client/core/ui/ui_contents_loader.h"

#include <algorithm>
#include <ranges>

#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/core/ui/contents_info.h"
#include "client/core/ui/load_contents.h"
#include "client/core/ui/message_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/text_ids.h"
#include "engine/assets/template.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(UiContentsLoader, void, tweenAlpha)
REGISTER_COMPONENT(UiContentsLoader)

void UiContentsLoader::OnCreated() {
    if (tweenAlpha) tweenAlpha->Owner().SetActive(false);
}

namespace {

// Remembers how the page is to be opened, and blocks touches until it is visible.
void SetRequest(UiContentsLoader::openContentsInfo& page, ContentsInfo contentsInfo) {
    page.contentsInfo = std::move(contentsInfo);
    page.block = IgnoreUiEventManager::BlockInput(page.contentsInfo.contentsKey);
}

// Creates a page from its downloaded layout. The page stays hidden until UiContentsLoader::ShowPage.
// Returns null if the layout isn't loaded.
Ref<UiContents> CreateHiddenPage(const std::string& contentsKey, SceneObject& parent) {
    const auto layout = Define::QivDataLoader()->GetAsset<Template>(contentsKey);
    if (!layout) return nullptr;
    layout->root->SetActive(false);
    return layout->Copy(&parent)->FindInDescendants<UiContents>();
}

}  // namespace

void UiContentsLoader::Load(ContentsInfo contentsInfo, Handler<> onNext) {
    const auto* topPage = GetCurrentActiveContents();
    const bool isOnTop = topPage && topPage->contentsInfo.contentsKey == contentsInfo.contentsKey;
    if (isOnTop)
        ReopenTopPage(std::move(contentsInfo), std::move(onNext));
    else
        OpenPage(std::move(contentsInfo), std::move(onNext));
}

// Gives the page on top its new arguments, and shows it again unless it is still being downloaded.
void UiContentsLoader::ReopenTopPage(ContentsInfo request, Handler<> onShowStart) {
    const PageRef page = activeContentsList.back();
    SetRequest(*page, std::move(request));
    if (page->ui) ShowPage(*page, std::move(onShowStart));
}

// Opens a page on top of the others, and downloads it first if necessary. A main page closes the previous
// one.
void UiContentsLoader::OpenPage(ContentsInfo request, Handler<> onShowStart) {
    openContentsKey = request.contentsKey;  // the page that was requested last
    if (request.IsMain()) ClosePreviousMainPage();
    const PageRef page = FindOrAddPage(request.contentsKey);
    SetRequest(*page, std::move(request));
    activeContentsList.push_back(page);  // already now, so that it can be closed during its download
    if (page->ui)
        ShowPage(*page, std::move(onShowStart));
    else
        Download(page, std::move(onShowStart));
}

// Returns the page with this key, or adds one. Closed pages stay in memory, so that they open faster the next
// time.
UiContentsLoader::PageRef UiContentsLoader::FindOrAddPage(const std::string& contentsKey) {
    const auto hasKey = [&](const PageRef& page) { return page->contentsInfo.contentsKey == contentsKey; };
    const auto page = std::ranges::find_if(contentsContainer, hasKey);
    if (page != contentsContainer.end()) return *page;
    return contentsContainer.emplace_back(std::make_shared<openContentsInfo>());
}

// Downloads the layout of a page and shows the page. `onShowStart` is called if the layout could be loaded,
// even if the page stays hidden because the player has requested another one meanwhile.
void UiContentsLoader::Download(const PageRef& page, Handler<> onShowStart) {
    constexpr int kPriority = 256;  // from this priority on, the streaming loader closes bundles after use
    const std::string key = page->contentsInfo.contentsKey;
    ShowDownloadUI();
    const auto onLoaded = [this, page, onShowStart] {
        OnLoadDone(page);
        if (page->ui) onShowStart();
    };
    Define::QivDataLoader()->LoadResourceBundle(key, {this, onLoaded}, kPriority);
}

// Shows a page that has been created. `onShowStart` is called when the page starts to show. If this handler
// is empty, the loading indicator is hidden at that moment.
void UiContentsLoader::ShowPage(openContentsInfo& page, Handler<> onShowStart) {
    if (!onShowStart.IsValid()) onShowStart = {this, &UiContentsLoader::HideDownloadUI};
    page.ui->BlockInputUntilShown(std::move(page.block));
    page.ui->Enter(&page.contentsInfo, std::move(onShowStart));
}

// Creates a page whose layout has been downloaded, and shows it. If the player has requested another page
// meanwhile, the downloaded page stays hidden, but will open faster the next time.
void UiContentsLoader::OnLoadDone(const PageRef& page) {
    const std::string& key = page->contentsInfo.contentsKey;
    const bool isOpen = std::ranges::count(activeContentsList, page) > 0;
    const bool isStillRequested = isOpen && key == openContentsKey;
    if (!page->ui) page->ui = CreateHiddenPage(key, Owner());
    if (!page->ui) return OnLoadFailed(page);
    if (isStillRequested)
        ShowPage(*page, {});
    else
        page->block.Release();
}

// Tells the player that the page can't be opened, and lets the player go on.
void UiContentsLoader::OnLoadFailed(const PageRef& page) {
    constexpr float kMessageDuration = 2;  // seconds
    page->block.Release();
    QivLog::LogError("can't load the page " + page->contentsInfo.contentsKey);
    MessageManager::ShowError(text_id::kConnectionFailed, kMessageDuration);
    std::erase(activeContentsList, page);
    HideDownloadUI();
}

// ---- closing ----

void UiContentsLoader::Close(PageRef page) {
    page->block.Release();
    if (page->ui) page->ui->Exit();
    const auto position = std::ranges::find(activeContentsList, page);
    if (position != activeContentsList.end()) activeContentsList.erase(position);
}

bool UiContentsLoader::IsPopupOnTop() const {
    return !activeContentsList.empty() && activeContentsList.back()->contentsInfo.IsPopup();
}
bool UiContentsLoader::IsAddonOnTop() const {
    return !activeContentsList.empty() && activeContentsList.back()->contentsInfo.IsAddon();
}

// Closes the popup on top. If there is none, or with `closesWholePage`, closes the top page with everything
// that lies on it. Returns how many pages are still open.
int UiContentsLoader::ExitTopContents(bool closesWholePage) {
    if (!closesWholePage && IsPopupOnTop()) {
        CloseTop();
    } else {
        while (IsPopupOnTop()) CloseTop();
        while (IsAddonOnTop()) CloseTop();
        if (!activeContentsList.empty()) CloseTop();
    }
    return static_cast<int>(activeContentsList.size());
}

void UiContentsLoader::ExitAddedContents() {
    if (IsPopupOnTop()) return CloseTop();
    while (IsAddonOnTop()) CloseTop();
}

void UiContentsLoader::CloseContentsByContentsKey(const std::string& pageKey) {
    const auto hasKey = [&](const PageRef& page) { return page->contentsInfo.contentsKey == pageKey; };
    const auto page = std::ranges::find_if(activeContentsList, hasKey);
    if (page != activeContentsList.end()) Close(*page);
}

// ---- open pages ----

const UiContentsLoader::openContentsInfo* UiContentsLoader::GetCurrentActiveContents() const {
    return activeContentsList.empty() ? nullptr : activeContentsList.back().get();
}

const UiContentsLoader::openContentsInfo* UiContentsLoader::GetMainContents() const {
    for (const PageRef& page : activeContentsList | std::views::reverse)  // from the top
        if (page->contentsInfo.IsMain()) return page.get();
    return activeContentsList.empty() ? nullptr : activeContentsList.front().get();
}

const UiContentsLoader::openContentsInfo* UiContentsLoader::IsOpenPopup() const {
    for (const PageRef& page : activeContentsList | std::views::reverse)  // from the top
        if (page->contentsInfo.IsPopup()) return page.get();
    return nullptr;
}

const UiContentsLoader::openContentsInfo* UiContentsLoader::GetContent(eLoadContents cont) const {
    for (const PageRef& page : activeContentsList)
        if (page->contentsInfo.openEvent == cont && page->ui) return page.get();
    return nullptr;
}

// ---- the loading indicator ----

void UiContentsLoader::ShowDownloadUI() {
    if (!tweenAlpha) return;
    tweenAlpha->from = 0;
    tweenAlpha->to = 1;
    tweenAlpha->finished.Clear();
    tweenAlpha->Owner().SetActive(true);
    tweenAlpha->Restart();
}

void UiContentsLoader::HideDownloadUI() {
    if (!tweenAlpha || !tweenAlpha->Owner().IsLocallyActive()) return;
    tweenAlpha->from = tweenAlpha->Value();
    tweenAlpha->to = 0;
    tweenAlpha->finished.Set({this, [this] { tweenAlpha->Owner().SetActive(false); }});
    tweenAlpha->Restart();
}
