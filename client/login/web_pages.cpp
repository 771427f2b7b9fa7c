#include "client/login/web_pages.h"

#include "engine/input/controls.h"

using namespace engine;
using PlatformDependency::Elements;

bool WebPages::IsRunning() { return Elements::webView() && Elements::webView()->IsRunning(); }

void WebPages::Open(void (PlatformDependency::IWebView::*page)()) {
    auto* view = Elements::webView();
    if (!view || view->IsRunning()) return;
    (view->*page)();
    view->SetMargins(100, 0, 100, 200);
}

void WebPages::CloseOnTouch() {
    if (!IsRunning()) return;
    const auto& controls = Controls::Instance();
    const auto& fingers = controls.Fingers();
    const bool tapped = !fingers.empty() && fingers[0].phase == Touch::Phase::Up;
    if (controls.Released(keys::Escape) || tapped) Elements::webView()->CloseWebView();
}
