// Describes a page of the lobby, and how it is to be opened.
#pragma once

#include <string>

#include "client/core/ui/load_contents.h"
#include "engine/core/signal.h"

// Describes how a page opens. The lobby has one description for each page. To open a page, it copies the
// description and adds the arguments to the copy.
struct ContentsInfo {
    eLoadContents openEvent = eLoadContents::none;
    std::string contentsKey;                    // name of the page's layout, which also identifies the page
    std::string background;                     // texture behind the page
    std::string btnName;                        // the menu button that opens the page
    int stringID = -1;                          // text id of the lobby's title; -1 keeps the present title
    eLoadContents addOn = eLoadContents::none;  // another page that opens on top of this one
    std::string argm = {};                      // kind of the page, and arguments for it, separated by commas
    engine::Handler<> CloseUiEvent = {};        // called once, when the page has faded out

    // `argm` begins with one of these words if the page opens over another page, as a popup or an add-on. A
    // popup is closed on its own, while all add-ons of a page are closed together. Pages that are neither
    // popup nor add-on are main pages.
    static constexpr const char* kPopup = "popup";
    static constexpr const char* kAddon = "addon";
    bool IsPopup() const { return FirstWord() == kPopup; }
    bool IsAddon() const { return FirstWord() == kAddon; }
    bool IsMain() const { return !IsPopup() && !IsAddon(); }

private:
    std::string FirstWord() const { return argm.substr(0, argm.find(',')); }
};
