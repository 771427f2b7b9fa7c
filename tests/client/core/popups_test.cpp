// Popups: which one gets the keys, what its buttons do, and what happens to the page and text input behind
// it.
#include "client/core/qiv_client.h"
#include "client/core/ui/common_popup.h"
#include "client/core/ui/dialog_popup.h"
#include "client/core/ui/page_popup.h"
#include "engine/ui/text_input.h"
#include "tests/client/screen_fixtures.h"

using namespace engine;

using Popups = PopupTest;
using HandlerNames = std::vector<std::string>;

// The handlers from ShowPopup record the popup's name with "yes" or "no". TakeCalledHandlers
// returns these names and forgets them, so each check sees only the calls since the previous one.
TEST_F(Popups, CloseBeforeTheActionOfTheirButtonRuns) {
    ShowPopup(ePopupType::TwoButton, "one");
    ShowPopup(ePopupType::TwoButton, "two");  // replaces the first
    EXPECT_TRUE(PopupManager::IsActiveIssueToken());
    // Only the second popup answers. The handlers of the replaced one are dropped without being
    // called.
    Tap("two/cancel");
    EXPECT_EQ(TakeCalledHandlers(), HandlerNames{"two no"});
    EXPECT_FALSE(PopupManager::IsShowingPopup());
    EXPECT_FALSE(PopupManager::IsActiveIssueToken());

    const auto showNextPopup = [this] { ShowPopup(ePopupType::OneButton, "again"); };
    // The action opens a popup of the same type, which uses the same objects. If the first popup
    // closed after its action, it would take the new one away with it.
    PopupManager::ShowCommonPopup(ePopupType::OneButton, "first", {this, showNextPopup}, {});
    stage.Advance(0.3);
    Tap("one/okay");
    EXPECT_TRUE(PopupManager::IsShowingPopup()) << "the popup that the action has opened is closed";
    Tap("one/okay");
    EXPECT_EQ(TakeCalledHandlers(), HandlerNames{"again yes"});
}

// Each key press reaches one popup only, the newest first.
TEST_F(Popups, TheBackKeyClosesTheOneInFront) {
    // The popup in the page is the oldest one, so it gets a key only when no common popup is open.
    const auto page = Create("page", root), popupInPage = Create("in the page", page);
    popupInPage->Add<PagePopup>();
    // Holds the key for one frame and releases it for another, so that the next call counts as a
    // new press.
    const auto pressKey = [this](int key) {
        stage.SendKey(key, true);
        stage.RunFrames(1);
        stage.SendKey(key, false);
        stage.RunFrames(1);
    };
    stage.RunFrames(1);
    ShowPopup(ePopupType::OneButton, "notice");
    ShowPopup(ePopupType::TwoButton, "question");
    // Escape presses the cancel button of the question. The notice doesn't answer, because the
    // question has replaced it.
    pressKey(keys::Escape);
    EXPECT_EQ(TakeCalledHandlers(), HandlerNames{"question no"});
    ShowPopup(ePopupType::TwoButton, "second question");
    stage.RunFrames(1);
    // Return presses the confirm button, and the press must end there instead of going on to the
    // popup in the page.
    pressKey(keys::Return);
    EXPECT_EQ(TakeCalledHandlers(), HandlerNames{"second question yes"});
    EXPECT_TRUE(popupInPage->IsLocallyActive()) << "the key also closed the popup behind the question";
    // Now the popup in the page is in front, but it has nothing to confirm.
    pressKey(keys::Return);
    EXPECT_TRUE(popupInPage->IsLocallyActive()) << "Return closed a popup without a confirm button";
    // Once this popup is closed too, nothing is left that waits for the back key.
    pressKey(keys::Escape);
    EXPECT_FALSE(popupInPage->IsLocallyActive());
    EXPECT_FALSE(PopupManager::IsActiveIssueToken());

    // Opens the popup again, then hides and shows the page around it. Hiding the page has to close
    // the popup, or it would reappear with the page.
    popupInPage->SetActive(true);
    page->SetActive(false);
    page->SetActive(true);
    EXPECT_FALSE(popupInPage->IsLocallyActive())
        << "the popup is still open when the player returns to the page";
}

// A key that is pressed as a popup opens was meant for what was on the screen before.
TEST_F(Popups, IgnoreKeysUntilThePlayerCanHaveReadThem) {
    // The duration applies to the frame that sees the key go down. The frame after the release has
    // the usual length.
    const auto pressKey = [this](int key, double frameDuration) {
        stage.SendKey(key, true);
        stage.RunFrames(1, frameDuration);
        stage.SendKey(key, false);
        stage.RunFrames(1);
    };
    for (const int key : {keys::Return, keys::Escape})
        for (const double frameDuration : {0.02, 0.5}) {
            // With a single button, both Return and Escape count as confirming, so one expected
            // name serves both keys.
            PopupManager::ShowCommonPopup(ePopupType::OneButton, "new", RecordingHandler("confirmed"), {});
            // The 0.5 second frame is longer than the wait of 0.3 seconds below. One slow frame
            // must not use up the time for reading, since the player has seen nothing during it.
            pressKey(key, frameDuration);
            EXPECT_EQ(TakeCalledHandlers(), HandlerNames{});
            // After the wait, the same key has to work, and the ignored press must not be
            // delivered late as a second call.
            stage.Advance(0.3);
            pressKey(key, frameDuration);
            EXPECT_EQ(TakeCalledHandlers(), HandlerNames{"confirmed"});
        }
}

TEST_F(Popups, GiveTheFocusBackToTheTextInput) {
    // The dialogs opened through DialogPopup need this layout, while ShowPopup brings its own kind
    // of popup.
    LoadLayout("parts/lobby_dialog");
    const auto textInput = LoadLayout("parts/input")->Add<TextInput>();
    textInput->Focus();
    const auto openDialog = [this](DialogPopup::eDialogType type) {
        DialogPopup::Instance()->OpenPopup(type, "Notice", "", RecordingHandler("dialog"));
    };
    // Covers both popup systems, each with a version for information and one that asks a question.
    const std::function<void()> openFunctions[] = {[&] { ShowPopup(ePopupType::OneButton, "notice"); },
                                                   [&] { ShowPopup(ePopupType::TwoButton, "question"); },
                                                   [&] { openDialog(DialogPopup::Alert); },
                                                   [&] { openDialog(DialogPopup::Confirmation); }};
    for (const auto& open : openFunctions) {
        open();
        stage.Advance(0.4);
        EXPECT_FALSE(textInput->IsFocused()) << "Enter would send the text behind the popup again";
        // The focus must be back in the frame of the press, while the key is still down. The key
        // is released afterwards, so that the next popup gets a new press.
        stage.SendKey(keys::Return, true);
        stage.RunFrames(1);
        EXPECT_TRUE(textInput->IsFocused());
        stage.SendKey(keys::Return, false);
        stage.RunFrames(1);
    }
    // The names follow the order of openFunctions. Return confirms all four, including the two
    // that ask a question.
    EXPECT_EQ(TakeCalledHandlers(), (HandlerNames{"notice yes", "question yes", "dialog", "dialog"}));
}

TEST_F(Popups, BlockTouchesOnWhatLiesBehindThem) {
    const auto button = LoadLayout("parts/button");
    button->Get<Button>()->onClick.Add(RecordingHandler("button"));
    // Shows first that the button reacts at all. Otherwise the missing call below would prove
    // nothing.
    Tap("button");
    EXPECT_EQ(TakeCalledHandlers(), HandlerNames{"button"});
    // This type has no button, so only code can close it.
    ShowPopup(ePopupType::NoneButton, "wait");
    stage.Press(button->Get<Button>());
    stage.Release(TestApp::CentreInPixels(*button));
    EXPECT_EQ(TakeCalledHandlers(), HandlerNames{});
    PopupManager::HideCommomPopup();
    // Waits until the closed popup no longer covers the button, then checks that touches get
    // through again.
    stage.Advance(0.4);
    Tap("button");
    EXPECT_EQ(TakeCalledHandlers(), HandlerNames{"button"});
}

TEST_F(Popups, LongTextsCanBeScrolledToTheirEnd) {
    std::string text;
    // Sixty numbered lines make the text longer than its view, and its last words show whether the
    // end can be reached.
    for (int line = 1; line <= 60; ++line) text += "Line " + std::to_string(line) + "\n";
    PopupManager::SetTermsOfService(text + "The end.");
    PopupManager::ShowTermsOfServicePopup();
    stage.TakeLog();  // the title is missing, because there is no table of texts
    stage.RunFrames(2);
    const auto label = FindObject("LBContent")->Get<Label>();
    EXPECT_TRUE(label->text.starts_with("Line 1\n")) << label->text;
    const auto scrollBar = FindObject("SBScrollBar")->Get<ScrollBar>();
    // 1 is the lower end of the scroll bar. The label gets its new text within the following
    // frames.
    scrollBar->Set(1);
    stage.RunFrames(2);
    EXPECT_TRUE(label->text.find("The end.") != std::string::npos) << label->text;
    Tap("BTNOk");
    EXPECT_FALSE(PopupManager::IsTextViewPopupRunning());

    PopupManager::SetTermsOfService("");
    PopupManager::ShowTermsOfServicePopup();
    stage.RunFrames(2);
    EXPECT_NE(label->text, "") << "the popup is empty if the server has no terms of service";
    stage.TakeLog();
}

// A minute away from the app ends the session, unless the player was in a match or hadn't logged in yet.
TEST_F(Popups, ALongAbsenceEndsTheSession) {
    // The client is the component that reacts to pauses, so it has to exist before the first one.
    const auto client = Create("GameMain")->Add<QivClient>();
    // The limit lies between 59 and 61 seconds. In a match even ten minutes are allowed, and eNone
    // stands for the time before the login.
    struct {
        QivClient::USER_STAYS_SCENE scene;
        double secondsAway;
        bool endsSession;
    } const cases[] = {{QivClient::eLobby, 59, false},  {QivClient::eLobby, 61, true},
                       {QivClient::eGame, 600, false},  {QivClient::eNone, 61, false},
                       {QivClient::eLoading, 61, true}, {QivClient::eResult, 61, true}};
    for (const auto& [scene, secondsAway, endsSession] : cases) {
        client->UserSceneStays = scene;
        Application::Instance().SetPaused(true);
        // Only the clock moves on and no frame runs, as when the system suspends the app.
        stage.world.clock.realTime += secondsAway;
        Application::Instance().SetPaused(false);
        EXPECT_EQ(PopupManager::IsShowingPopup(), endsSession) << scene << " " << secondsAway;
        // Closes the popup before the second report, so that a popup after it can only come from
        // that report.
        PopupManager::HideCommomPopup();
        stage.world.Notify(&Component::OnApplicationPause, false);  // some phones report the return twice
        EXPECT_FALSE(PopupManager::IsShowingPopup());
    }
}
