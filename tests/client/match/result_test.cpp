// The result screen after a match: its tables, and the rewards that it applies.
#include <gtest/gtest.h>

#include "client/data/tables/game_data.h"
#include "client/items/model/item_manager.h"
#include "client/login/my_info.h"
#include "client/match/game_mode.h"
#include "client/match/last_match.h"
#include "client/match/lobby_round_result_ui.h"
#include "client/net/manager.h"
#include "client/net/protocol/round_protocol.h"
#include "tests/client/screen_fixtures.h"

using QivServerCommon::GameProtocol::SYNC_GAME_END;
using QivServerCommon::GameProtocol::UserGameResult;

namespace {

// Kinds of players as UserGameResult::T holds them. kDraw is passed as the winner and not as a
// player's team, which Player() would narrow to an unsigned byte.
constexpr int kRed = 0, kBlue = 1, kObservers = 2, kDraw = -1;

// The tests feed the result tables in two ways. Most open the screen with OpenResultTable() and
// hand the players and the winner straight to Show(). The last one loads the whole layout and lets
// it read GameMode::sync_game_end().
struct ResultScreen : ScreenTest {
    // The name doubles as the user key. A test makes a player the local one by assigning the same
    // name to MyInfo's UKey.
    UserGameResult Player(const std::string& name, int team, int kills, int deaths, int assists) {
        UserGameResult user;
        user.ukey = user.nn = name;
        user.T = static_cast<std::uint8_t>(team);
        user.K = kills, user.D = deaths, user.A = assists;
        return user;
    }
    // Opens the screen and returns its result table of this type.
    template <class ResultViewer>
    engine::Ref<ResultViewer> OpenResultTable() {
        // Setup() has to come before the first Show(), which fills the rows.
        const auto screen = Copy(tools::ReadSourceLayout("content", "scenes/endgamescene_new").get(), root);
        const auto table = screen->template FindInDescendants<ResultViewer>();
        table->Setup();
        return table;
    }
    // The names in a table from the top. "*" marks the best player of a team, "!" the best of the match.
    std::string NamesInTable(const std::string& path) {
        // Each name ends with a space and an empty table gives "". "x*! " is a player who is the
        // best of the team and of the match. Rows that are switched off are skipped, so those that
        // an earlier Show() filled don't count.
        std::string names;
        for (const auto& row : FindObject(path)->FindAllInDescendants<LobbyRoundResultProp>())
            if (row->Owner().IsLocallyActive())
                names += row->NameLable->text + (row->BestPlayerMark->IsLocallyActive() ? "*" : "") +
                         (row->AceMark->IsLocallyActive() ? "!" : "") + " ";
        return names;
    }
};

}  // namespace

TEST_F(ResultScreen, RanksThePlayersOfEachTeamAndMarksTheBest) {
    const auto table = OpenResultTable<TDResultViewer>();

    // Within a team, deaths count before assists. Between the best of both teams, it is the other way round.
    table->Show({Player("b", kRed, 10, 5, 9), Player("a", kRed, 10, 2, 1), Player("x", kBlue, 10, 4, 3),
                 Player("observer", kObservers, 0, 0, 0)},
                kBlue);
    // Both have 10 kills. The 2 deaths of a beat the 5 of b, although b has 9 assists against 1.
    EXPECT_EQ(NamesInTable("redTeamRoot"), "a* b ");
    // Between a and x, with 10 kills each, the 3 assists of x against 1 outweigh its 4 deaths
    // against 2. The observer appears in neither table.
    EXPECT_EQ(NamesInTable("blueTeamRoot"), "x*! ");
    EXPECT_FALSE(FindObject("redTeamWinRoot")->IsLocallyActive());
    EXPECT_TRUE(FindObject("blueTeamWinRoot")->IsLocallyActive());

    // The same table is filled again: the row of x, the marks and the sign of the blue victory
    // have to vanish.
    table->Show({Player("alone", kRed, 3, 0, 0)}, kDraw);
    EXPECT_EQ(NamesInTable("redTeamRoot"), "alone ");
    EXPECT_EQ(NamesInTable("blueTeamRoot"), "");
    EXPECT_FALSE(FindObject("blueTeamWinRoot")->IsLocallyActive());
}

TEST_F(ResultScreen, ShowsTheWinnerAndTheScores) {
    // The title of the screen comes from these three entries, so the test can tell the outcomes
    // apart by their text.
    QivData::GameData::SetStringInfoTable(
        R"([{"Index":110607,"Value":"Even"},{"Index":110608,"Value":"Won"},{"Index":110609,"Value":"Lost"}])");
    // The title depends on the local player's team. "me" plays for blue below, so a victory of red
    // reads "Lost".
    MyInfo::Instance().UKey = "me";
    // A reference to the static result, so the assignment below is what the table sees. Show()
    // gets no scores as arguments; they come from here.
    auto& result = GameMode::sync_game_end();
    result = std::make_unique<SYNC_GAME_END>();
    result->teamAScore = 12, result->teamBScore = 30;
    const auto table = OpenResultTable<TDResultViewer>();
    FindObject("board")->SetActive(true);
    const auto textOf = [](const auto& object) { return object->template Get<engine::Label>()->text; };
    for (const auto& [winner, title] : {std::pair(kDraw, "Even"), {kRed, "Lost"}, {kBlue, "Won"}}) {
        table->Show({Player("other", kRed, 0, 0, 0), Player("me", kBlue, 0, 0, 0)}, winner);
        EXPECT_EQ(textOf(table->Owner().Parent()->Child("title")), title);
    }
    // Team A is red and team B is blue.
    EXPECT_EQ(textOf(FindObject("redScore")), "12");
    EXPECT_EQ(textOf(FindObject("blueScore")), "30");
    // The result is static and would outlive this test. Other code takes a result that is set as
    // the sign that a match has ended.
    result = nullptr;
}

TEST_F(ResultScreen, MarksNobodyAfterADrawOrInAMatchOfOnePlayer) {
    const auto table = OpenResultTable<DMResultViewer>();
    // a and b are level in kills, deaths and assists. Still, exactly one of them may be marked: a,
    // who comes first.
    const std::vector players{Player("a", 0, 1, 1, 0), Player("b", 1, 1, 1, 0), Player("c", 0, 0, 0, 0)};
    table->Show(players, 0);
    // Here all players share one table, and one player gets both marks, whatever the team numbers
    // are.
    EXPECT_EQ(NamesInTable("all/userRoot"), "a*! b c ");
    table->Show(players, kDraw);
    EXPECT_EQ(NamesInTable("all/userRoot"), "a b c ");
    // The winner is 0 again, as in the first call, so it is the lack of opponents that prevents
    // the marks, not a draw.
    table->Show({Player("alone", 0, 0, 3, 0)}, 0);
    EXPECT_EQ(NamesInTable("all/userRoot"), "alone ");
}

TEST_F(ResultScreen, AppliesTheRewardsOnceEvenIfThePlayerLeftTheMatchEarly) {
    constexpr int kGoldItem = 1200000002, kTicketItem = 1200000007;
    // These must match the list assigned to fixedItemIds() below, because the counts are stored by
    // position and not by item ID.
    constexpr int kGoldIndex = 1, kTicketIndex = 6;  // positions in fixedItemIds()
    engine::Create("GameMain")->Add<QivClient>();
    QivSignalR::Manager::Init();
    MyInfo::Instance().UKey = "me";
    QivData::GameData::SetItemInfoTable(
        R"([{"ID":1200000002,"LinkID":200000002},{"ID":1200000007,"LinkID":200000007}])");
    ItemManager::fixedItemIds() = {0, kGoldItem, 0, 0, 0, 0, kTicketItem};
    // The count before the match. With the 3 tickets of the reward it becomes 5.
    ItemManager::Instance().SetFixedItemCountByIdx(kTicketIndex, 2);

    auto& result = GameMode::sync_game_end();
    result = std::make_unique<SYNC_GAME_END>();
    result->ugrl = {Player("me", kRed, 1, 0, 0)};
    result->ugrl[0].TG = 900;  // total gold, which already includes the reward
    result->nrl.resize(2);
    result->nrl[0].ID = kGoldItem, result->nrl[0].C = 400;
    result->nrl[1].ID = kTicketItem, result->nrl[1].C = 3;
    // The player left with the exit button, and the rewards have to arrive all the same.
    LastMatch::Instance().reason = QivClient::eReasonExit_Btn;
    // The second visit finds the same result again. If it applied the rewards once more, there
    // would be 2 + 3 + 3 = 8 tickets.
    for (int visit = 0; visit < 2; ++visit) LoadLayout("scenes/endgamescene_new");
    // Gold is set to the total instead of being added up: 900, and not 900 + 400 = 1300.
    EXPECT_EQ(ItemManager::Instance().GetFixedItemCountByIdx(kGoldIndex), 900);
    EXPECT_EQ(ItemManager::Instance().GetFixedItemCountByIdx(kTicketIndex), 5);
    stage.TakeLog();
}
