// The agreements as web pages, on platforms that can show some.
#pragma once

#include "client/login/platform/platform_dependency.h"

struct WebPages {
    static bool IsRunning();
    static void Open(void (PlatformDependency::IWebView::*page)());  // unless one is open
    static void CloseOnTouch();                                      // or when the back key goes up
};
