// Tests that a touch on a row means the item that the player saw there, even if another one has replaced it.
#include "engine/ui/row_item.h"

#include "engine/scene/class_info.h"
#include "engine/ui/button.h"
#include "tests/test_app.h"

using namespace engine;

namespace {

// Simulates touches on a row whose item changes from Anna to Bruno shortly before, during or long
// before a tap. The row's button calls Refuse, which asks the RowItem for the touched item and
// stores its name, so the tests can read whom a click meant. AddRow builds the row from a layout
// and has it show Anna, and the tests then swap in Bruno at chosen times of the world's clock.
struct Player {
    std::string name;
};

// A row that shows a player's request. Clicking it refuses the request.
struct RequestRow : Component {
    RowItem<Player, &Player::name> player;
    std::string refusedPlayer = "nobody";
    void Refuse() {
        // Without a touched item the click has no effect, and refusedPlayer keeps the value
        // "nobody" that the tests look for.
        if (const auto touched = player.TouchedItem()) refusedPlayer = touched->name;
    }
    HAS_FIELDS(RequestRow)
};
// The layout in AddRow refers to the component and to its method by name, so both have to be
// registered.
FIELDS(RequestRow, void)
METHODS(RequestRow, Refuse)
REGISTER_COMPONENT(RequestRow)

struct RowItemTest : testing::Test {
    // Adds a row that shows Anna.
    Ref<RequestRow> AddRow() {
        const auto row =
            app.AddLayout(
                   R"({"name": "row", "Widget": {}, "Button": {"onClick": "Refuse"}, "RequestRow": {}})")
                ->Get<RequestRow>();
        row->player.Set(&anna);
        return row;
    }

    TestApp app;
    const Player anna{"Anna"}, bruno{"Bruno"};
};

TEST_F(RowItemTest, TapsOnARowThatHasJustChangedMeanItsPreviousItem) {
    // Times count from when the row was added. In the second case the press comes 0.1 seconds
    // after the change and still means Anna, while a whole second later it means Bruno. In the
    // last case the finger lifts two seconds after the change, and nobody is refused.
    const struct {
        const char* brunoReplacesAnna;
        double replaced, pressed, released;  // seconds
        const char* refusedPlayer;
    } kCases[] = {{"long before the tap", 1, 2, 2.1, "Bruno"},
                  {"a moment before the tap", 1, 1.1, 1.2, "Anna"},
                  {"under the finger", 1, 0.9, 1.1, "Anna"},
                  {"under a finger that rests", 1, 0.9, 3, "nobody"}};
    for (const auto& testCase : kCases) {
        SCOPED_TRACE(testCase.brunoReplacesAnna);
        const auto row = AddRow();
        const double start = app.world.clock.realTime;
        // The tolerance spans 0.02 seconds, so with shorter frames an action could happen twice.
        // To reach the last release at 3 seconds, the 160 frames below must take at least 0.01875
        // seconds each.
        const auto isTime = [&](double seconds) {
            return std::abs(app.world.clock.realTime - start - seconds) < 0.01;
        };
        for (int frame = 0; frame < 160; ++frame) {
            app.RunFrames(1);
            if (isTime(testCase.replaced)) row->player.Set(&bruno);
            if (isTime(testCase.pressed)) app.Press(row);
            if (isTime(testCase.released)) app.Release(TestApp::CentreInPixels(row->Owner()));
        }
        EXPECT_EQ(row->refusedPlayer, testCase.refusedPlayer);
        DestroyNow(&row->Owner());
    }
}

TEST_F(RowItemTest, ADoubleTapDoesNotReachTheNextItem) {
    const auto row = AddRow();
    app.Advance(1);
    app.Tap(row);
    // Resets the name as well, so that a refusal by the second tap can be told from the first one.
    EXPECT_EQ(std::exchange(row->refusedPlayer, "nobody"), "Anna");
    app.Advance(0.1);
    row->player.Set(&bruno);
    // As in the case "a moment before the tap", Bruno has been there for about 0.1 seconds. Here
    // the tap doesn't mean Anna either, because she has already been clicked.
    app.Advance(0.1);
    app.Tap(row);
    EXPECT_EQ(row->refusedPlayer, "nobody");
    app.Advance(0.1);
    app.Tap(row);
    EXPECT_EQ(row->refusedPlayer, "Bruno") << "a player who answers one request after the other has to wait";
}

}  // namespace
