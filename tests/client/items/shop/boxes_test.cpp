// What comes out of boxes.
#include "client/data/tables/game_data.h"
#include "client/items/shop/gacha_ui.h"
#include "tests/client/screen_fixtures.h"

using namespace engine;
using QivData::GameData;
using Lines = std::vector<std::string>;

namespace {

struct Boxes : PopupTest {
    Lines Names(const std::string& place) {
        Lines names;
        for (const auto& slot : FindObject(place)->FindAllInDescendants<GachaItemSlot>())
            if (slot->Owner().IsLocallyActive())
                names.push_back(
                    std::to_string(slot->_itemName->stringID()) +
                    (slot->_effect && slot->_effect->_effectRoot->IsLocallyActive() ? " covered" : ""));
        return names;
    }
    // Things with the names 1, 2, 3 …, the first ones of the lowest grade.
    GachaResultViewer::Items Results(int count) {
        GachaResultViewer::Items results;
        std::string items;
        for (int i = 1; i <= count; ++i) {
            results.push_back({.GR = i <= 2 ? i : 3, .RIID = i, .RIH = -1, .RIC = 1});
            items += ",{\"ID\":" + std::to_string(i) + ",\"NameStringID\":" + std::to_string(i) + "}";
        }
        GameData::SetItemInfoTable("[" + items.substr(1) + "]");
        return results;
    }
};

TEST_F(Boxes, OpenOneByOneWithTheBestInFront) {
    LoadLayout("ui_lobby/gachaopenevent");
    const auto viewer = FindObject("few")->Get<GachaResultViewer>();
    viewer->Show(Results(3), true, RecordingHandler("closed"));
    EXPECT_EQ(Names("few"), (Lines{"3 covered", "-1 covered", "-1 covered"}));
    stage.Advance(0.45);
    EXPECT_EQ(Names("few"), (Lines{"3", "-1 covered", "-1 covered"}));
    stage.Advance(1.2);
    EXPECT_EQ(Names("few"), (Lines{"3", "2", "1"}));
    stage.TakeLog();
}

TEST_F(Boxes, ManyResultsPassPageByPageAndCanBeLeafedThrough) {
    LoadLayout("ui_lobby/gachaopenevent");
    const auto viewer = FindObject("many")->Get<GachaResultViewer>();
    viewer->Show(Results(12), false, {});
    stage.Advance(2);
    EXPECT_EQ(Names("many").size(), 10u);
    EXPECT_FALSE(FindObject("many/before")->IsActive());
    stage.Advance(6);
    EXPECT_EQ(Names("many"), (Lines{"2", "1"}));
    EXPECT_FALSE(FindObject("many/after")->IsActive()) << "this is the last page";
    Tap("many/before");
    viewer->OnClickMovePage(false);  // not while the pages move
    stage.Advance(1);
    EXPECT_EQ(Names("many").size(), 10u);
    EXPECT_TRUE(FindObject("many/after")->IsActive());
    stage.TakeLog();
}

}  // namespace
