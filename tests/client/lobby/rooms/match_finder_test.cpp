// Who found nobody to play with, and what he reads once somebody waits.
#include "client/lobby/rooms/match_finder.h"

#include "client/core/qiv_client.h"
#include "client/data/tables/game_data.h"
#include "client/lobby/rooms/game_room.h"
#include "client/net/game_hub.h"
#include "client/net/manager.h"
#include "engine/ui/text_input.h"
#include "tests/client/screen_kit.h"

using namespace QivSignalR;

namespace {

struct Alone : Popups {
    engine::Ref<QivClient> client = engine::Create("GameMain")->Add<QivClient>();
    MatchFinder& finder = MatchFinder::Instance();

    Alone() {
        QivData::GameData::SetStringInfoTable(R"([{"Index":110743,"Value":"{0} waits"}])");
        Manager::Init();
        Manager::AddConnectAddress(eConnectAddressType::game, "game_server", "http://game_server");
        GameHub::Connecting({}, {});
        client->UserSceneStays = QivClient::eResult;  // from there one goes on by himself
        stage.Frames(1);
        Rooms("");
        finder.LookOn();
    }
    ~Alone() override { stage.TakeLog(); }
    void Rooms(const std::string& list) {
        servers.answers["FUNC_ANS_ROOM_LIST"] = R"({"RS":0,"RIL":[)" + list + "]}";
    }
    std::string Reads() {
        stage.Advance(5);
        return PopupManager::IsShowingPopup() ? At("dialog/content")->Get<engine::Label>()->text : "";
    }
};

constexpr const char* kBrunos = R"({"RN":3,"RT":"Bruno","GST":2})";

TEST_F(Alone, HeReadsWhoWaitsAsLongAsHeDoes) {
    client->UserSceneStays = QivClient::eGame;
    stage.Frames(3500, 0.2);  // he trains once more
    client->UserSceneStays = QivClient::eResult;
    EXPECT_EQ(Reads(), "");
    for (const char* closed : {"0", "1"}) {
        Rooms(R"({"RN":3,"RT":"Bruno","ST":1,"MC":1,"MMC":10,"GST":)" + std::string(closed) + "}");
        EXPECT_EQ(Reads(), "") << closed;
    }
    Rooms(kBrunos);
    EXPECT_EQ(Reads(), "Bruno waits");
    Rooms("");
    EXPECT_EQ(Reads(), "");
    Rooms(kBrunos);
    EXPECT_EQ(Reads(), "Bruno waits");
    GameRoom::currentRoomInfo().RN = 3;
    EXPECT_EQ(Reads(), "") << "he has found him";
}

TEST_F(Alone, NobodyIsSentToWhoHasGoneAwayAfterHisTraining) {
    GameRoom::currentRoomInfo().RN = GameRoom::sAIRoomNo;
    stage.Frames(3500, 0.2);  // he still sees its result
    servers.sent.clear();
    stage.Advance(10);
    EXPECT_TRUE(servers.sent.empty()) << "whoever asks for rooms counts as one who looks for others";
}

TEST_F(Alone, OnePressLeadsThereAndNotTwiceInVain) {
    Rooms(kBrunos);
    EXPECT_EQ(Reads(), "Bruno waits");
    Tap("two/okay");
    EXPECT_TRUE(finder.IsOnHisWay());
    EXPECT_TRUE(finder.Arrives());
    EXPECT_FALSE(finder.Arrives());
    EXPECT_EQ(Reads(), "");
    constexpr const char* kClosed = R"({"RN":3,"RT":"Bruno","ST":1,"MC":1,"MMC":10})";
    Rooms(kClosed);
    finder.LookOn();  // there was no place for him
    EXPECT_EQ(Reads(), "");
    Rooms(kClosed + std::string(R"(,{"RN":4,"RT":"Clara","GST":2})"));
    EXPECT_EQ(Reads(), "Clara waits");
    Tap("two/cancel");
    EXPECT_EQ(Reads(), "") << "he would rather train";
}

TEST_F(Alone, NobodyIsAskedWhileHeIsBusy) {
    Rooms(kBrunos);
    Ask(ePopupType::OneButton, "You are poor");
    EXPECT_EQ(Reads(), "You are poor");
    Tap("one/okay");
    const auto line = engine::Create("line", root);
    line->Add<engine::Label>();
    line->Add<engine::TextInput>()->Focus();
    EXPECT_EQ(Reads(), "") << "his next Enter would be an answer";
    stage.ui.Select(nullptr);
    EXPECT_EQ(Reads(), "Bruno waits");

    Ask(ePopupType::OneButton, "You are poor");  // in its place
    Rooms("");
    EXPECT_EQ(Reads(), "You are poor") << "that hasn't to do with it";
}

TEST_F(Alone, WhoStillShootsAsTheQuestionComesHasntAnsweredIt) {
    for (const char* button : {"two/okay", "two/cancel"}) {
        Rooms(kBrunos);
        for (int i = 0; i < 40 && !PopupManager::IsShowingPopup(); ++i) stage.Advance(0.1);
        Tap(button);
        EXPECT_FALSE(finder.IsOnHisWay()) << button;
        EXPECT_EQ(Reads(), "Bruno waits") << button;
        Rooms("");
        EXPECT_EQ(Reads(), "");
    }
}

TEST_F(Alone, WhoWouldRatherTrainSaysItOnceDuringTheCount) {
    stage.ui.modalObjects = {root};
    Rooms(kBrunos);
    for (int i = 0; i < 40 && !PopupManager::IsShowingPopup(); ++i) stage.Advance(0.1);
    stage.ui.modalObjects.clear();
    Tap("two/cancel");
    EXPECT_EQ(Reads(), "");
}

}  // namespace
