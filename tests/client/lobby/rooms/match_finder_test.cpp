// Who found nobody to play with, and what he reads once somebody waits.
#include "client/lobby/rooms/match_finder.h"

#include "client/core/qiv_client.h"
#include "client/data/tables/game_data.h"
#include "client/lobby/rooms/game_room.h"
#include "client/net/game_hub.h"
#include "client/net/manager.h"
#include "engine/ui/text_input.h"
#include "tests/client/screen_fixtures.h"

using namespace QivSignalR;

namespace {

struct MatchOffer : PopupTest {
    engine::Ref<QivClient> client = engine::Create("GameMain")->Add<QivClient>();
    MatchFinder& finder = MatchFinder::Instance();

    MatchOffer() {
        QivData::GameData::SetStringInfoTable(R"([{"Index":110743,"Value":"{0} waits"}])");
        Manager::Init();
        Manager::AddConnectAddress(eConnectAddressType::game, "game_server", "http://game_server");
        GameHub::Connecting({}, {});
        client->UserSceneStays = QivClient::eResult;  // from there one goes on by himself
        stage.RunFrames(1);
        Rooms("");
        finder.StartSearch();
    }
    ~MatchOffer() override { stage.TakeLog(); }
    void Rooms(const std::string& list) {
        servers.answers["FUNC_ANS_ROOM_LIST"] = R"({"RS":0,"RIL":[)" + list + "]}";
    }
    std::string PopupText() {
        stage.Advance(5);
        return PopupManager::IsShowingPopup() ? FindObject("dialog/content")->Get<engine::Label>()->text : "";
    }
};

constexpr const char* kBrunos = R"({"RN":3,"RT":"Bruno","GST":2})";

TEST_F(MatchOffer, HeReadsWhoWaitsAsLongAsHeDoes) {
    client->UserSceneStays = QivClient::eGame;
    stage.RunFrames(3500, 0.2);  // he trains once more
    client->UserSceneStays = QivClient::eResult;
    EXPECT_EQ(PopupText(), "");
    for (const char* closed : {"0", "1"}) {
        Rooms(R"({"RN":3,"RT":"Bruno","ST":1,"MC":1,"MMC":10,"GST":)" + std::string(closed) + "}");
        EXPECT_EQ(PopupText(), "") << closed;
    }
    Rooms(kBrunos);
    EXPECT_EQ(PopupText(), "Bruno waits");
    Rooms("");
    EXPECT_EQ(PopupText(), "");
    Rooms(kBrunos);
    EXPECT_EQ(PopupText(), "Bruno waits");
    GameRoom::currentRoomInfo().RN = 3;
    EXPECT_EQ(PopupText(), "") << "he has found him";
}

TEST_F(MatchOffer, NobodyIsSentToWhoHasGoneAwayAfterHisTraining) {
    GameRoom::currentRoomInfo().RN = GameRoom::sAIRoomNo;
    stage.RunFrames(3500, 0.2);  // he still sees its result
    servers.requests.clear();
    stage.Advance(10);
    EXPECT_TRUE(servers.requests.empty()) << "whoever asks for rooms counts as one who looks for others";
}

TEST_F(MatchOffer, OnePressLeadsThereAndNotTwiceInVain) {
    Rooms(kBrunos);
    EXPECT_EQ(PopupText(), "Bruno waits");
    Tap("two/okay");
    EXPECT_TRUE(finder.IsJoining());
    EXPECT_TRUE(finder.ConsumeJoinRequest());
    EXPECT_FALSE(finder.ConsumeJoinRequest());
    EXPECT_EQ(PopupText(), "");
    constexpr const char* kClosed = R"({"RN":3,"RT":"Bruno","ST":1,"MC":1,"MMC":10})";
    Rooms(kClosed);
    finder.StartSearch();  // there was no place for him
    EXPECT_EQ(PopupText(), "");
    Rooms(kClosed + std::string(R"(,{"RN":4,"RT":"Clara","GST":2})"));
    EXPECT_EQ(PopupText(), "Clara waits");
    Tap("two/cancel");
    EXPECT_EQ(PopupText(), "") << "he would rather train";
}

TEST_F(MatchOffer, NobodyIsAskedWhileHeIsBusy) {
    Rooms(kBrunos);
    ShowPopup(ePopupType::OneButton, "You are poor");
    EXPECT_EQ(PopupText(), "You are poor");
    Tap("one/okay");
    const auto line = engine::Create("line", root);
    line->Add<engine::Label>();
    line->Add<engine::TextInput>()->Focus();
    EXPECT_EQ(PopupText(), "") << "his next Enter would be an answer";
    stage.ui.Select(nullptr);
    EXPECT_EQ(PopupText(), "Bruno waits");

    ShowPopup(ePopupType::OneButton, "You are poor");  // in its place
    Rooms("");
    EXPECT_EQ(PopupText(), "You are poor") << "that hasn't to do with it";
}

TEST_F(MatchOffer, WhoStillShootsAsTheQuestionComesHasntAnsweredIt) {
    for (const char* button : {"two/okay", "two/cancel"}) {
        Rooms(kBrunos);
        for (int i = 0; i < 40 && !PopupManager::IsShowingPopup(); ++i) stage.Advance(0.1);
        Tap(button);
        EXPECT_FALSE(finder.IsJoining()) << button;
        EXPECT_EQ(PopupText(), "Bruno waits") << button;
        Rooms("");
        EXPECT_EQ(PopupText(), "");
    }
}

TEST_F(MatchOffer, WhoWouldRatherTrainSaysItOnceDuringTheCount) {
    stage.ui.modalObjects = {root};
    Rooms(kBrunos);
    for (int i = 0; i < 40 && !PopupManager::IsShowingPopup(); ++i) stage.Advance(0.1);
    stage.ui.modalObjects.clear();
    Tap("two/cancel");
    EXPECT_EQ(PopupText(), "");
}

}  // namespace
