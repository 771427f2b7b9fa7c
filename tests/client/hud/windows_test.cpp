// The windows that players open during a match: the menu, the options, the scores, the chat and questions.
// Only one of them is in front, and the mouse pointer shows while one needs it.
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/popup_manager.h"
#include "client/core/ui/sub_loading.h"
#include "client/hud/nhud_game_menu.h"
#include "client/hud/nhud_raid.h"
#include "client/hud/nhud_talk.h"
#include "client/match/match_events.h"
#include "engine/core/random.h"
#include "engine/ui/slider.h"
#include "engine/ui/text_input.h"
#include "tests/client/hud/hud_fixtures.h"
#include "tests/client/match_fixtures.h"

using namespace engine;

namespace {

struct HudWindows : HudTest {
    // Presses and releases a key. The input manager passes it to the HUD, as in each frame of the game.
    void PressKey(int key) {
        // Press and release each get a frame and an update of the input manager, since windows may
        // react to either of them.
        for (const bool isDown : {true, false}) {
            stage.SendKey(key, isDown);
            stage.RunFrames(1);
            QivInputManager::OnUpdate();
        }
    }
};

TEST_F(HudWindows, KeysOpenNothingWhileTheMenuOrTheOptionsAreOpen) {
    StartMatch(ModeIndex_TeamDeath);
    const auto opensWindow = [&](int key, const char* window) {
        bool wasOpen = false;
        for (const bool isDown : {true, false}) {  // some windows close when the key is released
            stage.SendKey(key, isDown);
            stage.RunFrames(1);
            QivInputManager::OnUpdate();
            // Remembers whether the window was active after the press or after the release. A look
            // at the end alone would miss the scores, which close with the key.
            wasOpen |= FindObject(window)->IsActive();
        }
        return wasOpen;
    };
    // The overlay stays as long as this object is held, and the reset below removes it.
    auto loadingOverlay = SubLoading::ShowReconnecting();
    stage.RunFrames(1);
    EXPECT_FALSE(opensWindow(keys::Escape, "menu/choices")) << "the overlay would cover the menu's buttons";
    loadingOverlay.reset();
    stage.RunFrames(1);
    // Each tap needs the window that the one before has opened: pause opens the menu, the menu
    // leads to the options, and their done button closes them. Only after that may the keys open
    // something.
    for (const auto& [button, areKeysFree] :
         {std::pair("pause", false), {"buttons/options", false}, {"page/done", true}}) {
        Tap(button);
        // Tab comes before Return because the scores close again on its release. The chat would
        // stay open and get in the way of the next check.
        EXPECT_EQ(opensWindow(keys::Tab, "table/board"), areKeysFree) << button;
        EXPECT_EQ(opensWindow(keys::Return, "writing"), areKeysFree) << button;
    }
}

TEST_F(HudWindows, EscapeAndTabCloseTheHelpOfObservers) {
    JoinRoomAsObserver();
    StartMatch(ModeIndex_TeamDeath, Game3rdPlayer::OBSERVER_TEAM);
    const auto help = FindObject("watching/all/help");
    // The help is open at the start of each pass. A key must leave it alone while the HUD is
    // hidden and close it once the HUD is visible.
    for (const int key : {keys::Escape, keys::Tab}) {
        MatchEvents::Instance().hudVisibilityRequested(false);  // the loading screen covers the match
        PressKey(key);
        EXPECT_TRUE(help->IsActive());
        MatchEvents::Instance().hudVisibilityRequested(true);
        PressKey(key);
        EXPECT_FALSE(help->IsActive());
        // Opens the help again for the next key. After the last pass it is therefore open, and the
        // first Escape below closes it instead of opening the menu.
        PressKey('h');
    }
    PressKey(keys::Escape);  // closes the help
    PressKey(keys::Escape);  // opens the menu
    PressKey('h');
    EXPECT_TRUE(FindObject("menu/choices")->IsActive()) << "the help replaced the menu";
}

TEST_F(HudWindows, ThePointerShowsAsLongAsAnyWindowNeedsIt) {
    GiveTwoRevivalCoins();
    StartMatch(ModeIndex_AIRaid);
    const auto client = stage.world.Find<QivClient>();
    const auto chat = HudElement<NHUDMobileChatting>();
    const auto menu = HudElement<NHUDGameMenu>();
    const auto reviveMenu = HudElement<NHUDZombieReviveMenu>();
    PopupManager::Token popup;
    struct WindowWithPointer {
        std::function<void()> open, close;
    };
    // Each entry opens and closes one reason for the pointer. They are used one after the other,
    // so each has to undo all that it did.
    const WindowWithPointer windows[] = {
        {[&] { menu->Show(); }, [&] { menu->Hide(); }},
        {[&] { HudElement<NHUDOption>()->Show(); }, [&] { HudElement<NHUDOption>()->Hide(); }},
        {[&] { reviveMenu->ShowRevivePopup(10); }, [&] { reviveMenu->HidePopups(); }},
        {[&] { popup.Acquire(); }, [&] { popup.Release(); }},
        {[&] { client->IsStart = false; }, [&] { client->IsStart = true; }}};  // outside a match
    // Runs a frame first, because the cursor follows the windows only when the game updates.
    const auto isPointerVisible = [&] {
        stage.RunFrames(1);
        return !Controls::Instance().isCursorLocked;
    };
    client->IsStart = true;
    GameModeAdapter::Instance().Clear();  // only the HUD is left of the match
    EXPECT_FALSE(isPointerVisible());
    for (std::size_t i = 0; i < std::size(windows); ++i) {
        SCOPED_TRACE(i);
        // The chat and the other window overlap: the chat opens first and closes while the other
        // is still open. The pointer has to stay until the second one has closed, so closing one
        // window must not simply lock the cursor.
        chat->ShowChatting();
        EXPECT_TRUE(isPointerVisible());
        windows[i].open();
        chat->HideChatting();
        EXPECT_TRUE(isPointerVisible());
        windows[i].close();
        EXPECT_FALSE(isPointerVisible());
    }
}

// Opens and closes windows at random, by keys, touches and events of the match. After each step, the visible
// windows, the mouse pointer and the front window have to agree.
struct RandomWindows : HudWindows {
    // These windows leave the cursor locked, while those in the next list free it.
    // CheckVisibleWindows relies on this division, so a new window has to go into the right list.
    static constexpr const char* kOverlays[] = {"table/board", "raid table/board", "calls"};
    static constexpr const char* kWindowsWithPointer[] = {"menu/choices", "page", "offer", "writing"};

    // Returns the names of those windows that are visible, each with a semicolon.
    std::string VisibleOf(std::span<const char* const> windows) {
        // The semicolons serve for counting the windows, so no name may contain one.
        std::string names;
        for (const char* window : windows)
            if (FindObject(window)->IsActive()) names += std::string(window) + "; ";
        return names;
    }
    // Does the work of the disabled client: after each frame it passes on the keys and sets the
    // cursor to what the windows ask for. Without this, CheckVisibleWindows would compare them
    // with an old state of the cursor.
    void RunFramesWithInput(int count) {
        for (; count > 0; --count) {
            stage.RunFrames(1);
            QivInputManager::OnUpdate();
            Controls::Instance().isCursorLocked = !MatchEvents::Instance().needsCursor();
        }
    }
    // A focused text input takes all keys but Escape, as in the program.
    void PressKeyOrWrite(int key) {
        const auto textInput = HudElement<NHUDMobileChatting>()->_TextInput;
        // Submits the text directly and runs no frames. The caller runs some after each action.
        if (textInput->IsFocused() && key == keys::Return) return textInput->Submit();
        if (textInput->IsFocused() && key != keys::Escape) return;
        stage.SendKey(key, true);
        RunFramesWithInput(1);
        stage.SendKey(key, false);
        RunFramesWithInput(1);
    }
    void TapIfVisible(const char* widget) {
        // A player can't touch a hidden button, so the step then does nothing.
        if (FindObject(widget)->IsActive()) stage.Tap(FindObject(widget)->Get<Widget>());
    }
    void CheckVisibleWindows() {
        const std::string windowsWithPointer = VisibleOf(kWindowsWithPointer);
        const std::string allWindows = VisibleOf(kOverlays) + windowsWithPointer;
        const bool isOneOrNone = std::ranges::count(allWindows, ';') <= 1;
        // The text depends on the order of the lists: the overlays come first, and in the second
        // list "offer" stands before "writing". Sorting that list differently would make this pair
        // fail.
        const bool isChatOverQuestion = allWindows == "offer; writing; ";  // the only allowed pair
        EXPECT_TRUE(isOneOrNone || isChatOverQuestion) << allWindows;
        // Checked in both directions: a free cursor without a window is as wrong as a locked one
        // under a menu. The same goes for the front window below.
        EXPECT_EQ(Controls::Instance().isCursorLocked, windowsWithPointer.empty()) << allWindows;
        EXPECT_EQ(bool(NHUDManager::instance()->FrontWindow()), !allWindows.empty()) << allWindows;
    }
};

TEST_F(RandomWindows, OnlyOneIsOpenWhateverThePlayerDoes) {
    constexpr int kSteps = 3000;
    GiveTwoRevivalCoins();
    for (const auto matchMode : {ModeIndex_TeamDeath, ModeIndex_AIRaid}) {
        StartMatch(matchMode);
        Define::QivClient()->SetEnabled(false);  // otherwise it would update the match and the pointer, too
        const auto reviveMenu = HudElement<NHUDZombieReviveMenu>();
        bool isTabHeld = false;
        // The names end up in the log of the latest actions, which is cut at spaces, so none may
        // contain a space.
        const std::pair<const char*, std::function<void()>> actions[] = {
            {"Enter", [&] { PressKeyOrWrite(keys::Return); }},
            {"Escape", [&] { PressKeyOrWrite(keys::Escape); }},
            {"Z", [&] { PressKeyOrWrite('z'); }},
            {"X", [&] { PressKeyOrWrite('x'); }},
            {"Tab",
             [&] {
                 // Changes between pressing and releasing, so other actions can happen while Tab
                 // is held, as with a real keyboard.
                 isTabHeld = !isTabHeld;
                 stage.SendKey(keys::Tab, isTabHeld);
             }},
            {"pause", [&] { TapIfVisible("pause"); }},
            {"options", [&] { TapIfVisible("buttons/options"); }},
            {"done", [&] { TapIfVisible("page/done"); }},
            {"write", [&] { TapIfVisible("common/write"); }},
            {"radio", [&] { TapIfVisible("common/radio"); }},
            {"scores", [&] { TapIfVisible("common/list"); }},
            {"look", [&] { TapIfVisible("live/look"); }},
            {"die", [&] { mode->GetGamePlayer()->SetDeadState(true); }},
            {"revive?",
             [&] {
                 // Revival is offered only in the raid. In the other mode, this step does nothing
                 // but run the frames that follow.
                 if (matchMode == ModeIndex_AIRaid) reviveMenu->ShowRevivePopup(99999);
             }},
            {"respawn",
             [&] {
                 mode->GetGamePlayer()->SetDeadState(false);
                 reviveMenu->HidePopups();
             }},
            {"wait", [&] { RunFramesWithInput(60); }}};
        std::string latestActions;
        // Stops at the first failure, so that the trace ends with the step that caused it.
        for (int step = 0; step < kSteps && !HasFailure(); ++step) {
            // The upper bound must not be drawn itself, as it is one past the last action.
            const auto& [name, action] = actions[Random::Instance().NextInt(0, std::ssize(actions))];
            // Once the log is longer than 200 characters, each step drops the oldest name, up to
            // and including its space. This keeps the message short however many steps have run.
            const std::size_t oldestEnd = latestActions.size() > 200 ? latestActions.find(' ') + 1 : 0;
            latestActions = latestActions.substr(oldestEnd) + name + " ";
            SCOPED_TRACE(latestActions);
            action();
            RunFramesWithInput(8);  // a chat that has lost the focus closes by itself
            CheckVisibleWindows();
        }
        // Removes this HUD at once, so that windows left open don't reach into the match of the
        // next mode.
        DestroyNow(&NHUDManager::instance()->Owner());
    }
}

TEST_F(HudWindows, EscapeLeadsFromTheOptionsToTheMenu) {
    StartMatch(ModeIndex_TeamDeath);
    const auto menu = HudElement<NHUDGameMenu>();
    menu->Show();
    Tap("buttons/options");
    // The options replace the menu, so only one of the two is shown at a time.
    EXPECT_FALSE(menu->IsShown());
    // Escape goes back by one window. It must open the menu again and not return straight to the
    // match.
    stage.SendKey(keys::Escape, true);
    stage.RunFrames(1);
    EXPECT_TRUE(menu->IsShown());
    EXPECT_FALSE(HudElement<NHUDOption>()->UiRoot->IsLocallyActive());

    // The second way back: the pause button has to lead to the menu just like Escape, and to close
    // the options as well.
    Tap("buttons/options");
    Tap("pause");  // this button stays visible beside the options
    EXPECT_TRUE(menu->IsShown());
    EXPECT_FALSE(HudElement<NHUDOption>()->IsShown());
}

// After the match, leaving costs no rewards any more.
TEST_F(HudWindows, TheQuestionAboutLeavingShowsOnlyDuringTheMatch) {
    auto popupLayout = std::make_shared<Template>();
    popupLayout->root = tools::ReadSourceLayout("content", "ui_core/commonpopup");
    // The question is built from this layout, so it has to be in the built-in bundle before the
    // exit button is pressed.
    const_cast<Bundle&>(Bundle::BuiltIn()).Add("commonpopup", popupLayout);
    StartMatch(ModeIndex_TeamDeath);
    HudElement<NHUDGameMenu>()->Onclick_ExitButton();
    EXPECT_TRUE(PopupManager::IsShowingPopup());
    // The question is still open when the match ends and has to vanish by itself. Pressing the
    // exit button after that must not bring it back.
    ReceivePush("SYNC_GAME_END", "{}");
    EXPECT_FALSE(PopupManager::IsShowingPopup());
    HudElement<NHUDGameMenu>()->Onclick_ExitButton();
    EXPECT_FALSE(PopupManager::IsShowingPopup());
}

TEST_F(HudWindows, AChangedSensitivityIsSavedWhenTheMatchEnds) {
    using namespace QivSignalR;
    Manager::AddConnectAddress(eConnectAddressType::lobby, "lobby_server", "http://lobby");
    // Saving sends a request, so the lobby has to be connected before the option changes.
    Manager::Connect(eConnectAddressType::lobby, {eHubType::lobby}, {}, {}, {});
    stage.RunFrames(1);
    StartMatch(ModeIndex_TeamDeath);
    const auto options = HudElement<NHUDOption>();
    options->Show();
    options->_Turning.at(0)->Set(0.8f);
    EXPECT_EQ(CountRequests("UPDATE_GAME_OPTION"), 0) << "saved while the player may still move the slider";
    // Leaves while the options are still open, so the change has to be saved without the window
    // being closed first, and exactly once.
    NHUDManager::instance()->ExitWorld();
    EXPECT_EQ(CountRequests("UPDATE_GAME_OPTION"), 1);
}

}  // namespace
