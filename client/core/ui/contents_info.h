// What is known of each page of the lobby.
#pragma once

#include <string>

#include "client/core/ui/load_contents.h"
#include "engine/core/signal.h"

// One opening of a page. The lobby's table has what each begins with.
struct ContentsInfo {
    eLoadContents openEvent = eLoadContents::none;
    std::string contentsKey;                    // the page's template, and its name among the open ones
    std::string background;                     // behind it
    std::string btnName;                        // the menu button that leads here
    int stringID = -1;                          // the lobby's title; -1 keeps it
    eLoadContents addOn = eLoadContents::none;  // opened on top once it shows
    std::string argm = {};                      // what the page is to show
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
