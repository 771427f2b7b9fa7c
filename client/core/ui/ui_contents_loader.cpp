#include "client/core/ui/ui_contents_loader.h"

#include <algorithm>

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

void UiContentsLoader::Load(ContentsInfo contentsInfo, Handler<> onNext) {
    const std::string key = contentsInfo.contentsKey;
    const Handler<> showStart = onNext.Alive() ? onNext : Handler<>(this, &UiContentsLoader::HideDownloadUI);
    const auto opens = [&](const Open& open) {
        open->contentsInfo = std::move(contentsInfo);
        open->block = IgnoreUiEventManager::BlockInput(key);
    };

    if (!activeContentsList.empty() && activeContentsList.back()->contentsInfo.contentsKey == key) {
        const Open top = activeContentsList.back();
        opens(top);
        if (top->ui) Enter(*top, showStart);
        return;
    }

    openContentsKey = key;
    if (contentsInfo.IsMain()) ExitTopContents(true);
    const auto known = std::ranges::find_if(
        contentsContainer, [&](const Open& open) { return open->contentsInfo.contentsKey == key; });
    const Open open = known != contentsContainer.end() ? *known : std::make_shared<openContentsInfo>();
    if (known == contentsContainer.end()) contentsContainer.push_back(open);
    opens(open);
    activeContentsList.push_back(open);
    if (open->ui) return Enter(*open, showStart);

    ShowDownloadUI();
    const auto arrived = [this, open, onNext] {
        OnLoadDone(open);
        if (open->ui) onNext();
    };
    Define::QivDataLoader()->LoadResourceBundle(key, {this, arrived}, 256);
}

void UiContentsLoader::Enter(openContentsInfo& open, Handler<> showStart) {
    open.ui->BlockInputUntilShown(std::move(open.block));
    open.ui->Enter(&open.contentsInfo, std::move(showStart));
}

void UiContentsLoader::OnLoadDone(const Open& open) {
    const std::string& key = open->contentsInfo.contentsKey;
    const bool wanted = key == openContentsKey && std::ranges::count(activeContentsList, open) > 0;
    if (!open->ui) {
        if (const auto page = Define::QivDataLoader()->GetAsset<Template>(key)) {
            page->root->SetActive(false);
            open->ui = page->Copy(&Owner())->FindInDescendants<UiContents>();
        }
    }
    if (wanted && open->ui) return Enter(*open, {this, &UiContentsLoader::HideDownloadUI});
    open->block.Release();
    if (open->ui) return;
    // There is nothing to show: the player goes on where he was.
    QivLog::LogError("no page " + key);
    MessageManager::ShowError(text_id::kConnectionFailed, 2);
    std::erase(activeContentsList, open);
    HideDownloadUI();
}

// ---- closing ----

void UiContentsLoader::Close(Open open) {
    open->block.Release();
    if (open->ui) open->ui->Exit();
    const auto lowest = std::ranges::find(activeContentsList, open);
    if (lowest != activeContentsList.end()) activeContentsList.erase(lowest);
}

int UiContentsLoader::ExitTopContents(bool _popupClear) {
    const auto& open = activeContentsList;
    const auto onTop = [&](bool (ContentsInfo::*is)() const) {
        return !open.empty() && (open.back()->contentsInfo.*is)();
    };
    if (!_popupClear && onTop(&ContentsInfo::IsPopup)) {
        CloseTop();
    } else {
        while (onTop(&ContentsInfo::IsPopup)) CloseTop();
        while (onTop(&ContentsInfo::IsAddon)) CloseTop();
        if (!open.empty()) CloseTop();
    }
    return static_cast<int>(open.size());
}

void UiContentsLoader::ExitAddedContents() {
    const auto& open = activeContentsList;
    if (!open.empty() && open.back()->contentsInfo.IsPopup()) return CloseTop();
    while (!open.empty() && open.back()->contentsInfo.IsAddon()) CloseTop();
}

void UiContentsLoader::CloseContentsByContentsKey(const std::string& _contentsKey) {
    const auto found = std::ranges::find_if(
        activeContentsList, [&](const Open& open) { return open->contentsInfo.contentsKey == _contentsKey; });
    if (found != activeContentsList.end()) Close(*found);
}

// ---- what is open ----

const UiContentsLoader::openContentsInfo* UiContentsLoader::GetCurrentActiveContents() const {
    return activeContentsList.empty() ? nullptr : activeContentsList.back().get();
}

const UiContentsLoader::openContentsInfo* UiContentsLoader::GetMainContents() const {
    for (auto open = activeContentsList.rbegin(); open != activeContentsList.rend(); ++open)
        if ((*open)->contentsInfo.IsMain()) return open->get();
    return activeContentsList.empty() ? nullptr : activeContentsList.front().get();
}

const UiContentsLoader::openContentsInfo* UiContentsLoader::IsOpenPopup() const {
    for (auto open = activeContentsList.rbegin(); open != activeContentsList.rend(); ++open)
        if ((*open)->contentsInfo.IsPopup()) return open->get();
    return nullptr;
}

const UiContentsLoader::openContentsInfo* UiContentsLoader::GetContent(eLoadContents cont) const {
    for (const Open& open : activeContentsList)
        if (open->contentsInfo.openEvent == cont && open->ui) return open.get();
    return nullptr;
}

// ---- the loading mark ----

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
