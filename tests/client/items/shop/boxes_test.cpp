// The page that reveals the contents of a random box.
#include "client/data/tables/game_data.h"
#include "client/items/shop/gacha_ui.h"
#include "tests/client/screen_fixtures.h"

using namespace engine;
using QivData::GameData;
using Lines = std::vector<std::string>;

namespace {

struct RandomBoxPage : PopupTest {
    // Returns the text ids of the visible items' names, and which items are still covered.
    Lines VisibleItems(const std::string& viewer) {
        Lines items;
        for (const auto& slot : FindObject(viewer)->FindAllInDescendants<GachaItemSlot>()) {
            if (!slot->Owner().IsLocallyActive()) continue;
            const bool isCovered = slot->_effect && slot->_effect->_effectRoot->IsLocallyActive();
            items.push_back(std::to_string(slot->_itemName->stringID()) + (isCovered ? " covered" : ""));
        }
        return items;
    }
    // Creates items with the names 1, 2, 3 and so on. The first two have the lowest grades.
    GachaResultViewer::Items CreateContents(int count) {
        GachaResultViewer::Items contents;
        std::string itemRows;
        for (int i = 1; i <= count; ++i) {
            const int grade = std::min(i, 3);
            contents.push_back({.GR = grade, .RIID = i, .RIH = -1, .RIC = 1});
            itemRows += ",{\"ID\":" + std::to_string(i) + ",\"NameStringID\":" + std::to_string(i) + "}";
        }
        GameData::SetItemInfoTable("[" + itemRows.substr(1) + "]");
        return contents;
    }
};

TEST_F(RandomBoxPage, FewItemsAreRevealedOneByOneBeginningWithTheBest) {
    LoadLayout("ui_lobby/gachaopenevent");
    const auto viewer = FindObject("few")->Get<GachaResultViewer>();
    viewer->Show(CreateContents(3), true, RecordingHandler("closed"));
    EXPECT_EQ(VisibleItems("few"), (Lines{"3 covered", "-1 covered", "-1 covered"}));
    stage.Advance(0.45);
    EXPECT_EQ(VisibleItems("few"), (Lines{"3", "-1 covered", "-1 covered"}));
    stage.Advance(1.2);
    EXPECT_EQ(VisibleItems("few"), (Lines{"3", "2", "1"}));
    stage.TakeLog();
}

TEST_F(RandomBoxPage, ManyItemsAreRevealedPageByPageAndThePlayerCanTurnThePages) {
    LoadLayout("ui_lobby/gachaopenevent");
    const auto viewer = FindObject("many")->Get<GachaResultViewer>();
    viewer->Show(CreateContents(12), false, {});
    stage.Advance(2);
    EXPECT_EQ(VisibleItems("many").size(), 10u);
    EXPECT_FALSE(FindObject("many/before")->IsActive());
    stage.Advance(6);
    EXPECT_EQ(VisibleItems("many"), (Lines{"2", "1"}));
    EXPECT_FALSE(FindObject("many/after")->IsActive()) << "there is a button for a page after the last one";
    Tap("many/before");
    viewer->OnClickMovePage(false);  // ignored, because the pages are still moving
    stage.Advance(1);
    EXPECT_EQ(VisibleItems("many").size(), 10u);
    EXPECT_TRUE(FindObject("many/after")->IsActive());
    stage.TakeLog();
}

}  // namespace
