// What is known of each page of the lobby.
#pragma once

#include <string>

#include "client/core/ui/ignore_ui_event_manager.h"
#include "client/core/ui/load_contents.h"
#include "engine/core/signal.h"

// One row of the lobby's table. There is one for each page, and everybody changes the same.
struct ContentsInfo {
    eLoadContents openEvent = eLoadContents::none;
    std::string contentsKey;                    // the page's template, and its name among the open ones
    std::string background;                     // behind it
    std::string btnName;                        // the menu button that leads here
    int stringID = -1;                          // the lobby's title; -1 keeps it
    eLoadContents addOn = eLoadContents::none;  // opened on top once it shows
    std::string argm = {};                      // of this opening
    IgnoreUiEventManager::Hold block = {};      // until it has faded in
    engine::Handler<> CloseUiEvent = {};        // once, when it has faded out

    // A page lies over the others, or belongs to the one below it, if its argument begins with the word.
    static constexpr const char* kPopup = "popup";
    static constexpr const char* kAddon = "addon";
    bool IsPopup() const { return FirstWord() == kPopup; }
    bool IsAddon() const { return FirstWord() == kAddon; }
    bool IsMain() const { return !IsPopup() && !IsAddon(); }

private:
    std::string FirstWord() const { return argm.substr(0, argm.find(',')); }
};
