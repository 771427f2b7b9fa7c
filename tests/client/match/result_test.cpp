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

using QivServerCommon::GameProtocol::UserGameResult;

namespace {

struct ResultScreen : ScreenTest {
    UserGameResult Player(const std::string& name, int team, int kills, int deaths, int assists) {
        UserGameResult user;
        user.ukey = user.nn = name;
        user.T = static_cast<std::uint8_t>(team);
        user.K = kills, user.D = deaths, user.A = assists;
        return user;
    }

    // The names on a team's board from the top; "*" leads his team, "!" is the best of all.
    std::string Board(const std::string& team) {
        std::string names;
        for (const auto& row : FindObject(team)->FindAllInDescendants<LobbyRoundResultProp>())
            if (row->Owner().IsLocallyActive())
                names += row->NameLable->text + (row->BestPlayerMark->IsLocallyActive() ? "*" : "") +
                         (row->AceMark->IsLocallyActive() ? "!" : "") + " ";
        return names;
    }
};

}  // namespace

TEST_F(ResultScreen, RanksTeamsAndMarksTheBest) {
    const auto screen = Copy(tools::ReadSourceLayout("content", "scenes/endgamescene_new").get(), root);
    const auto teams = screen->FindInDescendants<TDResultViewer>();
    teams->Setup();

    // Within a team deaths decide before assists; between the leaders it is the other way round.
    teams->Show({Player("b", 0, 10, 5, 9), Player("a", 0, 10, 2, 1), Player("x", 1, 10, 4, 3),
                 Player("watcher", 2, 0, 0, 0)},
                1);
    EXPECT_EQ(Board("redTeamRoot"), "a* b ");
    EXPECT_EQ(Board("blueTeamRoot"), "x*! ");
    EXPECT_FALSE(FindObject("redTeamWinRoot")->IsLocallyActive());
    EXPECT_TRUE(FindObject("blueTeamWinRoot")->IsLocallyActive());

    teams->Show({Player("alone", 0, 3, 0, 0)}, -1);
    EXPECT_EQ(Board("redTeamRoot"), "alone ");
    EXPECT_EQ(Board("blueTeamRoot"), "");
    EXPECT_FALSE(FindObject("blueTeamWinRoot")->IsLocallyActive());
}

TEST_F(ResultScreen, SaysWhoHasWonAndByHowMuch) {
    QivData::GameData::SetStringInfoTable(
        R"([{"Index":110607,"Value":"Even"},{"Index":110608,"Value":"Won"},{"Index":110609,"Value":"Lost"}])");
    MyInfo::Instance().UKey = "me";
    auto& end = GameMode::sync_game_end();
    end = std::make_unique<QivServerCommon::GameProtocol::SYNC_GAME_END>();
    end->teamAScore = 12, end->teamBScore = 30;
    const auto screen = Copy(tools::ReadSourceLayout("content", "scenes/endgamescene_new").get(), root);
    const auto teams = screen->FindInDescendants<TDResultViewer>();
    teams->Setup();
    FindObject("board")->SetActive(true);
    const auto read = [](const auto& label) { return label->template Get<engine::Label>()->text; };
    for (const auto& [winner, title] : {std::pair(-1, "Even"), {0, "Lost"}, {1, "Won"}}) {
        teams->Show({Player("other", 0, 0, 0, 0), Player("me", 1, 0, 0, 0)}, winner);
        EXPECT_EQ(read(teams->Owner().Parent()->Child("title")), title);
    }
    EXPECT_EQ(read(FindObject("redScore")) + " " + read(FindObject("blueScore")), "12 30");
    end = nullptr;
}

TEST_F(ResultScreen, MarksNobodyWhoSharesTheFirstPlaceOrIsAlone) {
    const auto screen = Copy(tools::ReadSourceLayout("content", "scenes/endgamescene_new").get(), root);
    const auto all = screen->FindInDescendants<DMResultViewer>();
    all->Setup();
    const std::vector even{Player("a", 0, 1, 1, 0), Player("b", 1, 1, 1, 0), Player("c", 0, 0, 0, 0)};
    all->Show(even, 0);
    EXPECT_EQ(Board("all/userRoot"), "a*! b c ");
    all->Show(even, -1);
    EXPECT_EQ(Board("all/userRoot"), "a b c ");
    all->Show({Player("alone", 0, 0, 3, 0)}, 0);
    EXPECT_EQ(Board("all/userRoot"), "alone ");
}

TEST_F(ResultScreen, WhatAMatchBroughtIsThereThoughNobodyWaitsForItsResult) {
    engine::Create("GameMain")->Add<QivClient>();
    QivSignalR::Manager::Init();
    MyInfo::Instance().UKey = "me";
    QivData::GameData::SetItemInfoTable(
        R"([{"ID":1200000002,"LinkID":200000002},{"ID":1200000007,"LinkID":200000007}])");
    ItemManager::fixedItemIds() = {0, 1200000002, 0, 0, 0, 0, 1200000007};
    constexpr int kGold = 1, kTickets = 6;
    ItemManager::Instance().SetFixedItemCountByIdx(kTickets, 2);

    auto& end = GameMode::sync_game_end();
    end = std::make_unique<QivServerCommon::GameProtocol::SYNC_GAME_END>();
    end->ugrl = {Player("me", 0, 1, 0, 0)};
    end->ugrl[0].TG = 900;
    end->nrl.resize(2);
    end->nrl[0].ID = 1200000002, end->nrl[0].C = 400;  // it is in the total
    end->nrl[1].ID = 1200000007, end->nrl[1].C = 3;
    LastMatch::Instance().reason = QivClient::eReasonExit_Btn;
    for (int visit = 0; visit < 2; ++visit) LoadLayout("scenes/endgamescene_new");
    EXPECT_EQ(ItemManager::Instance().GetFixedItemCountByIdx(kGold), 900);
    EXPECT_EQ(ItemManager::Instance().GetFixedItemCountByIdx(kTickets), 5);
    stage.TakeLog();
}
