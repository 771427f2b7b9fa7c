#include "client/login/web_pages.h"

#include "engine/input/controls.h"

using namespace engine;
using PlatformDependency::Elements;

bool WebPages::IsRunning() { return Elements::webView() && Elements::webView()->IsRunning(); }

void WebPages::Open(void (PlatformDependency::IWebView::*openPage)()) {
    auto* webView = Elements::webView();
    if (!webView || webView->IsRunning()) return;
    constexpr int kSideMargin = 100, kBottomMargin = 200;  // pixels
    (webView->*openPage)();
    webView->SetMargins(kSideMargin, 0, kSideMargin, kBottomMargin);
}

void WebPages::CloseOnTouch() {
    if (!IsRunning()) return;
    const auto& controls = Controls::Instance();
    const auto& touches = controls.Fingers();
    const bool wasTapped = !touches.empty() && touches[0].phase == TouchEvent::Phase::Up;
    if (wasTapped || controls.WasReleased(keys::Escape)) Elements::webView()->CloseWebView();
}
