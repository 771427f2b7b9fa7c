// Small parts that screens are made of: messages, drop-down lists, toggles, tweens and blocked input.
#include "client/core/qiv_log.h"
#include "client/core/ui/anchor_safe_area.h"
#include "client/core/ui/atlas_manager.h"
#include "client/core/ui/ignore_ui_event_manager.h"
#include "client/core/ui/message_manager.h"
#include "client/core/ui/qiv_hud_utility.h"
#include "client/core/ui/qiv_itween.h"
#include "client/core/ui/ui_contents.h"
#include "client/core/ui/ui_drop_down.h"
#include "client/core/ui/ui_widgets.h"
#include "engine/ui/tweens.h"
#include "tests/client/screen_fixtures.h"

using namespace engine;

using Messages = ScreenTest;
using DropDownLists = ScreenTest;
using InputBlocks = ScreenTest;

// ---- messages ----

TEST_F(Messages, AreShownOneAfterTheOtherAndNotifyWhenTheyDisappear) {
    using HandlerNames = std::vector<std::string>;
    // The layout has a single element for messages, so the tests read its label to see whose turn
    // it is.
    LoadLayout("parts/messages");
    // The number is how many seconds the message stays, and the handler runs when it disappears.
    MessageManager::AddMessage(MessageManager::Normal, "saved", 1, RecordingHandler("saved"));
    stage.Advance(0.5);
    EXPECT_EQ(FindObject("element/text")->Get<Label>()->text, "saved");
    MessageManager::AddMessage(MessageManager::OkBtn, "lost", 1, RecordingHandler("lost"));
    // Five seconds are far more than both messages ask for. The first has gone by itself, while
    // the one with a button waits for the player.
    stage.Advance(5);
    EXPECT_EQ(TakeCalledHandlers(), HandlerNames{"saved"});
    EXPECT_EQ(FindObject("element/text")->Get<Label>()->text, "lost")
        << "a message with a button disappeared by itself";
    Tap("element/okay");
    EXPECT_EQ(TakeCalledHandlers(), HandlerNames{"lost"});
    // The tap has removed the last message, so the first place is empty.
    EXPECT_FALSE(MessageManager::IsAliveMessage(0));

    // At 0.1 seconds each, the first four messages would take 0.4 seconds even without any
    // transitions. The newest must be visible after half a second all the same.
    for (const char* text : {"a", "b", "c", "d", "e"})
        MessageManager::AddMessage(MessageManager::Normal, text, 0.1f);
    stage.Advance(0.5);
    EXPECT_EQ(FindObject("element/text")->Get<Label>()->text, "e") << "old messages delay the newest one";
}

TEST_F(Messages, ReplaceEachOtherOnSlowDevicesToo) {
    constexpr double kSlowFrame = 0.25;  // seconds
    LoadLayout("parts/messages");
    MessageManager::AddMessage(MessageManager::Normal, "changed", 1);
    // The first message is halfway through its second when the next one arrives.
    stage.Advance(0.5);
    MessageManager::AddMessage(MessageManager::Normal, "refused", 2);
    // Five slow frames are 1.25 seconds. The first message has 0.5 of them left, so the second has
    // used at most 0.75 of its 2 seconds and must still be there.
    stage.RunFrames(5, kSlowFrame);
    EXPECT_TRUE(MessageManager::IsAliveMessage(0));
    EXPECT_EQ(FindObject("element/text")->Get<Label>()->text, "refused");
}

// ---- drop-down lists ----

TEST_F(DropDownLists, OnlyOneIsOpenAtATime) {
    std::vector<int> chosenLines;
    for (const char* name : {"regions", "languages"}) {
        const auto list = LoadLayout("parts/drop_down_words");
        // Both lists come from the same layout. Different names let FindObject and Tap tell them
        // apart, and different positions keep a tap on one from hitting the other.
        list->name = name;
        list->SetLocalPosition({list->name == "regions" ? -200 : 200, 100, 0});
        list->Get<UIDropDown>()->SetLine(
            {{.spriteName = "label_northA"}, {.spriteName = "label_southA"}, {.spriteName = "label_europe"}});
        // Both lists report to the same vector, so an unexpected choice in either of them would
        // show up.
        list->Get<UIDropDown>()->OnValueChange.Add({this, [&](int line) { chosenLines.push_back(line); }});
    }
    Tap("regions/header");
    EXPECT_TRUE(FindObject("regions/lines/line2")->IsActive());
    // Opening the second list has to close the first without choosing a line in it.
    Tap("languages/header");
    EXPECT_FALSE(FindObject("regions/lines/line2")->IsActive());
    Tap("languages/lines/line3");  // the list has copied this line, because the layout has only two
    // Lines are counted from 0, so line3 is reported as 2.
    EXPECT_EQ(chosenLines, std::vector<int>{2});
    // The header takes over the sprite of the chosen line, and the choice closes the list.
    EXPECT_EQ(FindObject("languages/header/word")->Get<Sprite>()->name, "label_europe");
    EXPECT_FALSE(FindObject("languages/lines/line2")->IsActive());

    Tap("regions/header");
    // Touches the corner of the screen, far from both lists.
    stage.SendTouch(0, TouchEvent::Phase::Down, {1, 1});
    stage.Advance(0.5);
    EXPECT_FALSE(FindObject("regions/lines/line2")->IsActive()) << "a touch outside the list didn't close it";

    Tap("regions/header");
    // An open list waits for the back key like a popup does. It must give that up when it is
    // hidden from outside, without a choice or a touch.
    EXPECT_TRUE(PopupManager::IsActiveIssueToken());
    FindObject("regions")->SetActive(false);
    EXPECT_FALSE(PopupManager::IsActiveIssueToken()) << "the hidden list still receives the back key";
}

// ---- blocked input ----

TEST_F(InputBlocks, InputIsFreeOnceAllBlocksAreReleased) {
    auto first = IgnoreUiEventManager::BlockInput("first"),
         second = IgnoreUiEventManager::BlockInput("second");
    first.Release();
    // The second release of the same block must have no effect. A plain counter would drop from 2
    // to 0 here and free the input while the other block still holds it.
    first.Release();
    EXPECT_TRUE(stage.ui.isInputBlocked);
    // Frees the input although one block hasn't been released.
    IgnoreUiEventManager::Clear();
    EXPECT_FALSE(stage.ui.isInputBlocked);
    auto third = IgnoreUiEventManager::BlockInput("third");
    // This block was ended by Clear, so its late release must not count against the third one.
    second.Release();
    EXPECT_TRUE(stage.ui.isInputBlocked) << "a block from before Clear() has released a newer one";
}

// ---- layouts ----

// TestApp fails the test if the layout contains a name that no component knows.
TEST(UiWidgets, WorkAsALayoutPutsThemTogether) {
    TestApp stage;
    const auto atlas = stage.AddLayout(R"({"Atlas": {"pieces": [{"name": "coin"}]}})")->Get<Atlas>();
    // The sprite in the layout asks for an atlas called "other", which isn't registered. It must
    // still end up with this one.
    AtlasManager::Add("atlas_ver2", atlas);
    // Components refer to other objects by name, such as the toggles of the group and the tweens
    // of the menu. The menu starts inactive, so that showing it starts its tweens. The components
    // in "rest" only have to be created from their fields.
    const auto page = stage.AddLayout(R"({"name": "page", "children": [
        {"name": "coin", "Sprite": {"name": "coin"}, "UISpriteLoader": {"uiSprite": ".", "atlasName": "other"}},
        {"name": "tabs", "QivToggleGroup": {"_toggleList": [{"toggle": "one"}, {"toggle": "two"}]}, "children": [
            {"name": "one", "QivToggle": {}}, {"name": "two", "QivToggle": {}}]},
        {"name": "menu", "active": false, "PopupCloseEvent": {}, "UiContentsRoot": {"tweenAlpha": "fade"},
         "UITweenController": {"_onEnableTween": true, "_tweenerArr": ["fade", "slide"]}, "children": [
            {"name": "fade", "Widget": {}, "AlphaTween": {"delay": 0.2, "duration": 0.1}},
            {"name": "slide", "Widget": {}, "PositionTween": {"duration": 0.3}}]},
        {"name": "rest", "UiButtonEx": {"normalActiveObject": "."}, "UiHoverDetecotr": {},
         "BackGroundManager": {"BGList": [{"type": 1}]}, "FileNameChange": {"extension": "png"},
         "ResourcesSwitch": {}, "AtlasManager": {}, "StringToByteArray": {}, "QivBundleDataMgr": {}}]})");
    EXPECT_EQ(page->FindDescendant("coin")->Get<Sprite>()->atlas, atlas);

    std::vector<int> selectedTabs;
    const auto tabs = page->FindDescendant("tabs")->Get<QivToggleGroup>();
    tabs->OnChange.Add({tabs.Get(), [&](int index, QivToggle&) { selectedTabs.push_back(index); }});
    // The group has the indices 0 and 1. The values 2 and -1 lie outside and must neither report a
    // change nor alter the selection.
    for (const int index : {1, 0, 2, -1}) tabs->SetSelect(index);
    EXPECT_EQ(selectedTabs, (std::vector<int>{1, 0}));
    // Selecting the first tab has switched the second one off.
    EXPECT_FALSE(page->FindDescendant("two")->Get<QivToggle>()->isOn);

    int finishedCount = 0;
    const auto menu = page->FindDescendant("menu");
    const auto tweens = menu->Get<UITweenController>();
    const auto showMenuFor = [&](double seconds) {
        // The action is set before the menu becomes active, because activating it starts the
        // tweens.
        tweens->_finishAction = {tweens.Get(), [&] { ++finishedCount; }};
        menu->SetActive(true);
        stage.Advance(seconds);
    };
    // The action is due between 0.4 and 0.6 seconds after the menu appears. Hiding the menu at 0.4
    // must cancel it, and the second showing must then complete it exactly once.
    showMenuFor(0.4);
    menu->SetActive(false);
    stage.Advance(1);
    EXPECT_EQ(finishedCount, 0) << "the tweens have finished although the menu was hidden before";
    showMenuFor(0.6);
    EXPECT_EQ(finishedCount, 1);

    // The check comes before each event, so the second round proves that pressing the button
    // leaves the menu open. Only the release closes it.
    for (const bool isDown : {true, false}) {
        EXPECT_TRUE(menu->IsActive());
        stage.SendKey(keys::Mouse1, isDown);
        stage.RunFrames(1);
    }
    EXPECT_FALSE(menu->IsActive());
    // A controller without any inputs has nothing to select. It reports this in the log and
    // returns.
    UIInputFocusController().SelectPrev();
    EXPECT_EQ(stage.TakeLog(), "[Info]  *** [ UIInputFocusController.SelectPrev ] _inputs count is 0\n");
}

TEST(SafeArea, OnlyWidgetsAtTheSidesOfThePageAvoidNotches) {
    TestApp stage;
    const auto page =
        stage.AddLayout(R"({"name": "page", "UiContents": {"uiAnchors": ["top", "left"]}, "children": [
        {"name": "top", "ScreenAnchor": {"side": "Top"}}, {"name": "left", "ScreenAnchor": {"side": "Left"}}]})");
    // Goes through both widgets in uiAnchors, but only the one at the left side gets the
    // component.
    page->Get<UiContents>()->AttachSafeArea();
    EXPECT_FALSE(page->FindDescendant("top")->Get<AnchorSafeArea>());
    EXPECT_TRUE(page->FindDescendant("left")->Get<AnchorSafeArea>());
}

// ---- animations and angles ----

TEST(EasingCurves, OvershootBounceAndEndOnTheTarget) {
    using enum QivEaseType;
    // The back curve is already past its target at 0.65, with 1.1. The bounce first reaches 1 at
    // 0.4, falls back to 0.7 at 0.55 and is at 0.85 at 0.625. The last case checks that an
    // overshooting curve still ends at exactly 1.
    const struct {
        QivEaseType type;
        float timeFraction, value;
    } cases[] = {{EaseType_LinearTween, 0.25f, 0.25f},    {EaseType_EaseOutBack, 0.65f, 1.1f},
                 {EaseType_EaseOutBounce, 0.4f, 1},       {EaseType_EaseOutBounce, 0.55f, 0.7f},
                 {EaseType_EaseOutBounce, 0.625f, 0.85f}, {EaseType_EaseOutBack, 1, 1}};
    for (const auto& [type, timeFraction, value] : cases)
        EXPECT_NEAR(QivItween::EasedProgress(type, timeFraction), value, 1e-5f);
}

TEST(Angles, AreInterpolatedInTheShorterDirection) {
    // The shorter way from 350 to 10 is +20 degrees, so halfway is 360, which isn't turned into 0.
    EXPECT_EQ(QivHudUtility::LerpDegrees(350, 10, 0.5f), 360);
    // Here the way is -20 degrees, and three quarters of it lead to -5, which is returned as 355.
    EXPECT_EQ(QivHudUtility::LerpDegrees(10, 350, 0.75f), 355);
    // 80 percent of 30 degrees are 24. The sum of 374 is more than a full turn and becomes 14.
    EXPECT_NEAR(QivHudUtility::LerpDegrees(350, 20, 0.8f), 14, 1e-3f);

    // The vector behind has length 2, to show that only directions matter.
    const glm::vec3 ahead{0, 0, 1}, right{1, 0, 0}, left{-1, 0, 0}, behind{0, 0, -2};
    EXPECT_NEAR(QivHudUtility::GetRidianAngle(right, ahead), 90, 0.01f);
    // Angles run from 0 to 360 towards the right, so left is 270 and not -90.
    EXPECT_NEAR(QivHudUtility::GetRidianAngle(left, ahead), 270, 0.01f);
    EXPECT_NEAR(QivHudUtility::GetRidianAngle(behind, ahead), 180, 0.01f);
}
