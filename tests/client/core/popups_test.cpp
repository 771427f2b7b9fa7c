#include "client/core/page_controller.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/common_popup.h"
#include "client/core/ui/dialog_popup.h"
#include "client/core/ui/ignore_ui_event_manager.h"
#include "client/core/ui/message_manager.h"
#include "client/core/ui/page_popup.h"
#include "client/core/ui/qiv_hud_utility.h"
#include "client/core/ui/qiv_itween.h"
#include "client/core/ui/ui_drop_down.h"
#include "engine/ui/text_input.h"
#include "tests/client/screen_fixtures.h"

using namespace engine;

namespace {

using Lines = std::vector<std::string>;

TEST_F(PopupTest, TheNewestAsksAndIsGoneBeforeItsActionRuns) {
    ShowPopup(ePopupType::TwoButton, "one");
    ShowPopup(ePopupType::TwoButton, "two");
    EXPECT_TRUE(PopupManager::IsActiveIssueToken());
    Tap("two/cancel");
    EXPECT_EQ(TakeCalledHandlers(), Lines{"two no"});
    EXPECT_FALSE(PopupManager::IsShowingPopup());
    EXPECT_FALSE(PopupManager::IsActiveIssueToken());

    const auto askAgain = [this] { ShowPopup(ePopupType::OneButton, "again"); };
    PopupManager::ShowCommonPopup(ePopupType::OneButton, "first", {this, askAgain}, {});
    stage.Advance(0.3);
    Tap("one/okay");
    EXPECT_TRUE(PopupManager::IsShowingPopup()) << "the popup that an answer opens stays";
    Tap("one/okay");
    EXPECT_EQ(TakeCalledHandlers(), Lines{"again yes"});
}

// One press closes one, the newest first. The press that opened a popup leaves it open.
TEST_F(PopupTest, TheBackKeyClosesWhatIsInFront) {
    const auto page = Create("page", root), inPage = Create("in the page", page);
    inPage->Add<PagePopup>();
    const auto press = [this](int key = keys::Escape) {
        stage.SendKey(key, true);
        stage.RunFrames(1);
        stage.SendKey(key, false);
        stage.RunFrames(1);
    };
    stage.RunFrames(1);
    ShowPopup(ePopupType::OneButton, "told");
    ShowPopup(ePopupType::TwoButton, "asked");
    press();
    EXPECT_EQ(TakeCalledHandlers(), Lines{"asked no"});
    ShowPopup(ePopupType::TwoButton, "asked again");
    stage.RunFrames(1);
    press(keys::Return);
    EXPECT_EQ(TakeCalledHandlers(), Lines{"asked again yes"});
    EXPECT_TRUE(inPage->IsLocallyActive()) << "it lies behind";
    press(keys::Return);
    EXPECT_TRUE(inPage->IsLocallyActive()) << "it may have more than one answer";
    press();
    EXPECT_FALSE(inPage->IsLocallyActive());
    EXPECT_FALSE(PopupManager::IsActiveIssueToken());

    inPage->SetActive(true);
    page->SetActive(false);
    page->SetActive(true);
    EXPECT_FALSE(inPage->IsLocallyActive()) << "the next visit begins without it";
}

// Who presses a key twice means what was there before.
TEST_F(PopupTest, NobodyAnswersWhatHeHasNotSeen) {
    const auto press = [this](int key, double frame) {
        stage.SendKey(key, true);
        stage.RunFrames(1, frame);
        stage.SendKey(key, false);
        stage.RunFrames(1);
    };
    for (const int key : {keys::Return, keys::Escape})
        for (const double frame : {0.02, 0.5}) {
            PopupManager::ShowCommonPopup(ePopupType::OneButton, "new", RecordingHandler("read"), {});
            press(key, frame);
            EXPECT_EQ(TakeCalledHandlers(), Lines{});
            stage.Advance(0.3);
            press(key, frame);
            EXPECT_EQ(TakeCalledHandlers(), Lines{"read"});
        }
}

TEST_F(PopupTest, WhoWritesGoesOnOnceHeHasRead) {
    LoadLayout("parts/lobby_dialog");
    const auto field = LoadLayout("parts/input")->Add<TextInput>();
    field->Focus();
    const auto tell = [this](DialogPopup::eDialogType type) {
        DialogPopup::Instance()->OpenPopup(type, "Notice", "", RecordingHandler("read"));
    };
    for (const auto& open : std::initializer_list<std::function<void()>>{
             [&] { ShowPopup(ePopupType::OneButton, "told"); },
             [&] { ShowPopup(ePopupType::TwoButton, "asked"); }, [&] { tell(DialogPopup::Alert); },
             [&] { tell(DialogPopup::Confirmation); }}) {
        open();
        stage.Advance(0.4);
        EXPECT_FALSE(field->IsFocused()) << "Enter would send it again";
        stage.SendKey(keys::Return, true);
        stage.RunFrames(1);
        EXPECT_TRUE(field->IsFocused());
        stage.SendKey(keys::Return, false);
        stage.RunFrames(1);
    }
    EXPECT_EQ(TakeCalledHandlers(), (Lines{"told yes", "asked yes", "read", "read"}));
}

// A minute away from the app ends the session, unless the player was in a match or nowhere yet.
TEST_F(PopupTest, ALongAbsenceLeadsBackToTheLogin) {
    const auto client = Create("GameMain")->Add<QivClient>();
    struct {
        QivClient::USER_STAYS_SCENE place;
        double seconds;
        bool asked;
    } const cases[] = {{QivClient::eLobby, 59, false},  {QivClient::eLobby, 61, true},
                       {QivClient::eGame, 600, false},  {QivClient::eNone, 61, false},
                       {QivClient::eLoading, 61, true}, {QivClient::eResult, 61, true}};
    for (const auto& [place, seconds, asked] : cases) {
        client->UserSceneStays = place;
        Application::Instance().SetPaused(true);
        stage.world.clock.realTime += seconds;
        Application::Instance().SetPaused(false);
        EXPECT_EQ(PopupManager::IsShowingPopup(), asked) << place << " " << seconds;
        PopupManager::HideCommomPopup();
        stage.world.Notify(&Component::OnApplicationPause, false);  // again, as some phones do
        EXPECT_FALSE(PopupManager::IsShowingPopup());
    }
}

TEST_F(PopupTest, WhatLiesBelowGetsNoTouch) {
    const auto below = LoadLayout("parts/button");
    below->Get<Button>()->onClick.Add(RecordingHandler("below"));
    Tap("button");
    EXPECT_EQ(TakeCalledHandlers(), Lines{"below"});
    ShowPopup(ePopupType::NoneButton, "wait");
    stage.Press(below->Get<Button>());
    stage.Release(TestApp::CentreInPixels(*below));
    EXPECT_EQ(TakeCalledHandlers(), Lines{});
    PopupManager::HideCommomPopup();
    stage.Advance(0.4);
    Tap("button");
    EXPECT_EQ(TakeCalledHandlers(), Lines{"below"});
}

TEST_F(PopupTest, ALongTextIsReadToItsEnd) {
    std::string text;
    for (int line = 1; line <= 60; ++line) text += "Line " + std::to_string(line) + "\n";
    PopupManager::SetTermsOfService(text + "The end.");
    PopupManager::ShowTermsOfServicePopup();
    stage.TakeLog();  // there are no tables, so the title is missing
    stage.RunFrames(2);
    const auto label = FindObject("LBContent")->Get<Label>();
    EXPECT_TRUE(label->text.starts_with("Line 1\n")) << label->text;
    const auto bar = FindObject("SBScrollBar")->Get<ScrollBar>();
    bar->Set(1);
    stage.RunFrames(2);
    EXPECT_TRUE(label->text.find("The end.") != std::string::npos) << label->text;
    Tap("BTNOk");
    EXPECT_FALSE(PopupManager::IsTextViewPopupRunning());

    PopupManager::SetTermsOfService("");
    PopupManager::ShowTermsOfServicePopup();
    stage.RunFrames(2);
    EXPECT_NE(label->text, "") << "the host has none, and the page says so";
    stage.TakeLog();
}

TEST_F(ScreenTest, MessagesFollowEachOtherAndTellWhenTheyHaveGone) {
    LoadLayout("parts/messages");
    MessageManager::AddMessage(MessageManager::Normal, "saved", 1, RecordingHandler("saved"));
    stage.Advance(0.5);
    EXPECT_EQ(FindObject("element/text")->Get<Label>()->text, "saved");
    MessageManager::AddMessage(MessageManager::OkBtn, "lost", 1, RecordingHandler("lost"));
    stage.Advance(5);
    EXPECT_EQ(TakeCalledHandlers(), Lines{"saved"});
    EXPECT_EQ(FindObject("element/text")->Get<Label>()->text, "lost") << "it waits for its button";
    Tap("element/okay");
    EXPECT_EQ(TakeCalledHandlers(), Lines{"lost"});
    EXPECT_FALSE(MessageManager::IsAliveMessage(0));

    for (const char* text : {"a", "b", "c", "d", "e"})
        MessageManager::AddMessage(MessageManager::Normal, text, 0.1f);
    stage.Advance(0.5);
    EXPECT_EQ(FindObject("element/text")->Get<Label>()->text, "e") << "of many only the last one matters";
}

TEST_F(ScreenTest, AMessageIsReadOnASlowMachineToo) {
    LoadLayout("parts/messages");
    MessageManager::AddMessage(MessageManager::Normal, "changed", 1);
    stage.Advance(0.5);
    MessageManager::AddMessage(MessageManager::Normal, "refused", 2);
    stage.RunFrames(5, 0.25);
    EXPECT_TRUE(MessageManager::IsAliveMessage(0));
    EXPECT_EQ(FindObject("element/text")->Get<Label>()->text, "refused");
}

TEST_F(ScreenTest, OneListIsOpenAtATime) {
    std::vector<int> chosen;
    for (const char* name : {"regions", "languages"}) {
        const auto list = LoadLayout("parts/drop_down_words");
        list->name = name;
        list->SetLocalPosition({list->name == "regions" ? -200 : 200, 100, 0});
        list->Get<UIDropDown>()->SetLine(
            {{.spriteName = "label_northA"}, {.spriteName = "label_southA"}, {.spriteName = "label_europe"}});
        list->Get<UIDropDown>()->OnValueChange.Add({this, [&](int line) { chosen.push_back(line); }});
    }
    Tap("regions/header");
    EXPECT_TRUE(FindObject("regions/lines/line2")->IsActive());
    Tap("languages/header");
    EXPECT_FALSE(FindObject("regions/lines/line2")->IsActive());
    Tap("languages/lines/line3");  // a copy: the layout has two
    EXPECT_EQ(chosen, std::vector<int>{2});
    EXPECT_EQ(FindObject("languages/header/word")->Get<Sprite>()->name, "label_europe");
    EXPECT_FALSE(FindObject("languages/lines/line2")->IsActive());

    Tap("regions/header");
    stage.SendTouch(0, Touch::Phase::Down, {1, 1});
    stage.Advance(0.5);
    EXPECT_FALSE(FindObject("regions/lines/line2")->IsActive()) << "a touch beside it closes it";

    Tap("regions/header");
    EXPECT_TRUE(PopupManager::IsActiveIssueToken());
    FindObject("regions")->SetActive(false);
    EXPECT_FALSE(PopupManager::IsActiveIssueToken()) << "or the back key would be its for ever";
}

TEST_F(ScreenTest, InputIsFreeWhenTheLastHoldEnds) {
    auto one = IgnoreUiEventManager::BlockInput("one"), two = IgnoreUiEventManager::BlockInput("two");
    one.Release();
    one.Release();
    EXPECT_TRUE(stage.ui.isBlocked);
    IgnoreUiEventManager::Clear();
    EXPECT_FALSE(stage.ui.isBlocked);
    auto three = IgnoreUiEventManager::BlockInput("three");
    two.Release();
    EXPECT_TRUE(stage.ui.isBlocked) << "an old hold frees nobody else's";
}

TEST(Pages, BlocksFollowThePages) {
    PageController<int> pages;
    Object owner;
    std::vector<int> shown;
    std::pair<int, int> block;
    pages.showPerPage = 2, pages.pagePerBlock = 2;
    pages.onPageChange = {&owner, [&](const std::vector<int>& items) { shown = items; }};
    pages.onBlockChange = {&owner, [&](int first, int last) { block = {first, last}; }};
    pages.SetItem({1, 2, 3, 4, 5});
    pages.SettingPage();
    EXPECT_EQ(shown, (std::vector<int>{1, 2}));
    EXPECT_EQ(block, std::pair(0, 1));
    pages.ToNextBlock();
    EXPECT_EQ(shown, std::vector<int>{5});
    EXPECT_EQ(block, std::pair(2, 2));
    EXPECT_FALSE(pages.MovePage(true));
    EXPECT_TRUE(pages.MovePage(false));
    EXPECT_EQ(block, std::pair(0, 1));
}

TEST(Curves, OvershootBounceAndEndOnTheTarget) {
    using enum QivEaseType;
    const struct {
        QivEaseType type;
        float part, value;
    } rows[] = {{EaseType_LinearTween, 0.25f, 0.25f},    {EaseType_EaseOutBack, 0.65f, 1.1f},
                {EaseType_EaseOutBounce, 0.4f, 1},       {EaseType_EaseOutBounce, 0.55f, 0.7f},
                {EaseType_EaseOutBounce, 0.625f, 0.85f}, {EaseType_EaseOutBack, 1, 1}};
    for (const auto& row : rows) EXPECT_NEAR(QivItween::EasedProgress(row.type, row.part), row.value, 1e-5f);
}

TEST(Angles, GoTheShortWayRound) {
    EXPECT_EQ(QivHudUtility::LerpDegrees(350, 10, 0.5f), 360);
    EXPECT_EQ(QivHudUtility::LerpDegrees(10, 350, 0.75f), 355);
    EXPECT_NEAR(QivHudUtility::LerpDegrees(350, 20, 0.8f), 14, 1e-3f);
    const glm::vec3 ahead{0, 0, 1};
    EXPECT_NEAR(QivHudUtility::GetRidianAngle({1, 0, 0}, ahead), 90, 0.01f);
    EXPECT_NEAR(QivHudUtility::GetRidianAngle({-1, 0, 0}, ahead), 270, 0.01f);
    EXPECT_NEAR(QivHudUtility::GetRidianAngle({0, 0, -2}, ahead), 180, 0.01f);
}

}  // namespace
