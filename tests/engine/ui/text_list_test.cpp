// Tests lists of paragraphs, such as a chat, and which of their lines are visible.
#include "engine/ui/text_list.h"

#include "tests/test_app.h"
#include "tools/sources.h"

using namespace engine;

namespace {

// A list that can hide the paragraphs of one kind.
struct ChatList : TextList {
    static constexpr int kNone = -1;

    // Kinds are characters in these tests, so -1 matches none of them and everything is shown.
    int hiddenKind = kNone;
    bool IsShown(const Paragraph& paragraph) const override { return paragraph.kind != hiddenKind; }
    // Rebuild has to come after the assignment, because IsShown compares with the new kind. It
    // also updates the label at once, without waiting for a frame.
    void Hide(int kind) { hiddenKind = kind, Rebuild(); }
};

TEST(TextListTest, OnlyLinesAtTheScrollPositionAreShown) {
    TestApp app;
    const auto sources = tools::MakeSourceBundle("content");
    const auto addList = [&] {
        const auto list = Create("chat")->Add<ChatList>();
        list->label = Create("text")->Add<Label>();
        list->label->fontSize = 20;
        // A line is 25 units high at this font size, so three lines fit.
        list->label->size = {150, 75};
        list->bar = Create("bar")->Add<ScrollBar>();
        // Five paragraphs are added below, so the oldest one, "lost", is dropped.
        list->maxParagraphs = 4;
        return list;
    };
    const auto list = addList();
    // The first character of each paragraph is its kind.
    for (const char* text : {"lost", "one", "two", "[ff0000]three is a long one[-]"}) list->Add(text, *text);
    list->Add("five");
    app.RunFrames(1);
    // A new list shows its end. The long paragraph takes two lines, and its colour tag is closed
    // and opened again at the break, so that each line has the right colour even if the other one
    // is out of view.
    EXPECT_EQ(list->label->text, "[ff0000]three is a long [-]\n[ff0000]one[-]\nfive");
    list->scroll = 0;
    app.RunFrames(1);
    EXPECT_EQ(list->label->text, "one\ntwo\n[ff0000]three is a long [-]");
    // Three of the five lines are visible: "one", "two", two lines of the long paragraph and
    // "five" make five.
    EXPECT_NEAR(list->bar->visibleFraction, 0.6, 1e-6);
    list->bar->Set(1);
    app.RunFrames(1);
    EXPECT_EQ(list->label->text.substr(list->label->text.size() - 4), "five");
    // Only the red paragraph has the kind '['. The three lines that are left all fit, so the
    // scroll position no longer matters.
    list->Hide('[');
    EXPECT_EQ(list->label->text, "one\ntwo\nfive");

    const auto otherList = addList();
    // Nothing was hidden in this list, so the call only rebuilds it. The four paragraphs include
    // the one that the first list hides, since hiding doesn't remove it.
    otherList->Hide(ChatList::kNone);
    EXPECT_EQ(otherList->Paragraphs().size(), 4u) << "a list with the same name has other paragraphs";
    otherList->Clear();
    EXPECT_EQ(otherList->label->text, "");
}

// Characters are a whole number of pixels wide and high. Therefore their size in units is a little different
// on each screen, and lines break at other words.
TEST(TextListTest, TheNewestLineIsVisibleOnEveryScreen) {
    TestApp app;
    const auto sources = tools::MakeSourceBundle("content");
    const auto list = Create("chat")->Add<TextList>();
    list->label = Create("text")->Add<Label>();
    list->label->fontSize = 20;
    list->label->size = {400, 200};
    for (int i = 0; i < 12; ++i)
        list->Add("Heron7 : " + std::to_string(i) +
                  " of us wait at the foot of the crane, and the others are on their way");
    list->Add("newest");
    // Characters that are cut off add no vertices, so the count tells how much of the text is
    // really drawn.
    const auto countVertices = [&] {
        std::size_t vertices = 0;
        for (const auto& batch : app.ui.BuildBatches()) vertices += batch.vertices.size();
        return vertices;
    };
    for (const glm::vec2 size : {glm::vec2(1280, 720), {1920, 1080}, {960, 540}, {1366, 768}, {2340, 1080}}) {
        Screen::Instance().size = size;
        app.RunFrames(1);
        EXPECT_TRUE(list->label->text.ends_with("newest")) << size.x;
        const std::size_t visibleVertices = countVertices();
        list->label->fit = Label::Fit::Wrap;  // makes the label high enough for the whole text
        EXPECT_EQ(visibleVertices, countVertices())
            << "cuts something off on a screen of " << size.x << " pixels";
        list->label->fit = Label::Fit::Fixed;
        // Wrapping may have changed the height of the label, which would let more lines fit on the
        // next screen.
        list->label->size = {400, 200};
    }
}

TEST(TextListTest, TheWheelAndFingersScrollTheList) {
    TestApp app;
    const auto sources = tools::MakeSourceBundle("content");
    const auto page = app.AddLayout(R"({"name": "lines", "Widget": {"size": [200, 100]},
        "TouchArea": {"onWheel": "FollowWheel", "onDrag": "FollowDrag"}, "TextList": {"label": "text"},
        "children": [{"name": "text", "Label": {"fontSize": 20, "size": [150, 75]}}]})");
    const auto list = page->Get<TextList>();
    for (const char* text : {"1", "2", "3", "4", "5", "6", "7", "8", "9"}) list->Add(text);
    const auto shownText = [&] {
        app.RunFrames(1);
        return list->label->text;
    };
    EXPECT_EQ(shownText(), "7\n8\n9");
    const glm::vec2 centre = TestApp::CentreInPixels(*page);
    // One step of the wheel scrolls back by three lines.
    app.ui.HandleTouch({0, TouchEvent::Phase::Hovering, centre, 1});
    EXPECT_EQ(shownText(), "4\n5\n6");
    app.Press(list);
    // Two lines are 50 units high, and touches are given in pixels. The text follows the finger,
    // so moving up by two lines shows two later ones, and moving back to the centre restores the
    // earlier view exactly.
    const glm::vec2 twoLinesAbove = centre + glm::vec2(0, 50 * Screen::Instance().PixelsPerUnit());
    app.Move(twoLinesAbove);
    EXPECT_EQ(shownText(), "6\n7\n8");
    app.Move(centre);
    EXPECT_EQ(shownText(), "4\n5\n6");
    app.Release(centre);
    // The last move was downwards, so the list rolls on towards its start after the release and
    // halts at the first line.
    app.RunFrames(50);
    EXPECT_EQ(shownText(), "1\n2\n3") << "stops as soon as the finger is lifted";
}

TEST(TextListTest, VisibleLinesStayWhileThePlayerHasScrolledBack) {
    TestApp app;
    const auto sources = tools::MakeSourceBundle("content");
    const auto page =
        app.AddLayout(R"({"name": "lines", "TextList": {"label": "text", "bar": "bar", "maxParagraphs": 9},
        "children": [{"name": "text", "Label": {"fontSize": 20, "size": [150, 75]}},
                     {"name": "bar", "ScrollBar": {}}]})");
    const auto list = page->Get<TextList>();
    for (const char* text : {"1", "2", "3", "4", "5", "6", "7", "8", "9"}) list->Add(text);
    const auto shownText = [&] {
        app.RunFrames(1);
        return list->label->text;
    };
    // Six of the nine lines don't fit, and half of them, three, are above the view.
    list->scroll = 0.5f;
    EXPECT_EQ(shownText(), "4\n5\n6");
    const std::pair<const char*, const char*> kAddedAndShown[] = {
        {"10", "4\n5\n6"},
        {"11", "4\n5\n6"},
        {"12", "4\n5\n6"},
        {"13 of them", "5\n6\n7"}};  // line 4 isn't kept any more
    for (const auto& [added, shown] : kAddedAndShown) {
        list->Add(added);
        EXPECT_EQ(shownText(), shown) << "after " << added;
    }
    // At the very end the rule is reversed: the view moves along with new paragraphs instead of
    // staying at its lines.
    list->scroll = 1;
    list->Add("14");
    EXPECT_EQ(shownText(), "12\n13 of them\n14") << "doesn't follow the newest lines at the end of the list";
}

}  // namespace
