// Shows the terms of service and the privacy policy as web pages, on platforms that have a web view.
#pragma once

#include "client/login/platform/platform_dependency.h"

struct WebPages {
    static bool IsRunning();  // whether a page is open

    // Opens a web page. `openPage` is the function that opens it, for example &IWebView::OpenPrivacyPolicy.
    // Does nothing while another page is open.
    static void Open(void (PlatformDependency::IWebView::*openPage)());

    static void CloseOnTouch();  // called in each frame: a tap or the back key closes the page
};
