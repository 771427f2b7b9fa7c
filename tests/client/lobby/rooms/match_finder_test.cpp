// "Quick match" has found nobody, and the player trains until another player waits in a room.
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

struct MatchFinderTest : PopupTest {
    engine::Ref<QivClient> client = engine::Create("GameMain")->Add<QivClient>();
    MatchFinder& finder = MatchFinder::Instance();

    MatchFinderTest() {
        QivData::GameData::SetStringInfoTable(R"([{"Index":110743,"Value":"{0} waits"}])");
        Manager::Init();
        Manager::AddConnectAddress(eConnectAddressType::game, "game_server", "http://game_server");
        GameHub::Connecting({}, {});
        client->UserSceneStays = QivClient::eResult;  // after a training match
        stage.RunFrames(1);
        ListRooms("");
        finder.StartSearch();
    }
    ~MatchFinderTest() override { stage.TakeLog(); }
    // Sets the rooms that the server lists from now on, as JSON records.
    void ListRooms(const std::string& rooms) {
        servers.answers["FUNC_ANS_ROOM_LIST"] = R"({"RS":0,"RIL":[)" + rooms + "]}";
    }
    // Waits until the room list has been fetched again. Returns the text of the popup, or "" without one.
    std::string PopupText() {
        stage.Advance(5);
        return PopupManager::IsShowingPopup() ? FindObject("dialog/content")->Get<engine::Label>()->text : "";
    }
    // Returns in the moment in which a popup appears, or after four seconds.
    void WaitForPopup() {
        for (int i = 0; i < 40 && !PopupManager::IsShowingPopup(); ++i) stage.Advance(0.1);
    }
};

// A room in which the player Bruno waits for others. GST 2 means that "Quick match" can join it.
constexpr const char* kRoomOfBruno = R"({"RN":3,"RT":"Bruno","GST":2})";

TEST_F(MatchFinderTest, TheOfferIsShownWhileTheOtherPlayerWaits) {
    client->UserSceneStays = QivClient::eGame;
    stage.RunFrames(3500, 0.2);  // another training match, which is longer than the search's timeout
    client->UserSceneStays = QivClient::eResult;
    EXPECT_EQ(PopupText(), "");
    for (const char* joinOption : {"0", "1"}) {  // "Quick match" can't join these rooms
        ListRooms(R"({"RN":3,"RT":"Bruno","ST":1,"MC":1,"MMC":10,"GST":)" + std::string(joinOption) + "}");
        EXPECT_EQ(PopupText(), "") << joinOption;
    }
    ListRooms(kRoomOfBruno);
    EXPECT_EQ(PopupText(), "Bruno waits");
    ListRooms("");
    EXPECT_EQ(PopupText(), "");
    ListRooms(kRoomOfBruno);
    EXPECT_EQ(PopupText(), "Bruno waits");
    GameRoom::currentRoomInfo().RN = 3;
    EXPECT_EQ(PopupText(), "") << "the offer is still shown after the player has joined the room";
}

// The server counts a player who fetches the room list during a training as looking for a match.
TEST_F(MatchFinderTest, TheSearchEndsSomeTimeAfterTheLastTraining) {
    GameRoom::currentRoomInfo().RN = GameRoom::sAIRoomNo;
    stage.RunFrames(3500, 0.2);  // the result of the training stays on the screen
    servers.requests.clear();
    stage.Advance(10);
    EXPECT_TRUE(servers.requests.empty()) << "the search goes on although the player may have left";
}

TEST_F(MatchFinderTest, AcceptingTheOfferStartsQuickMatchOnce) {
    ListRooms(kRoomOfBruno);
    EXPECT_EQ(PopupText(), "Bruno waits");
    Tap("two/okay");
    EXPECT_TRUE(finder.IsJoining());
    EXPECT_TRUE(finder.ConsumeJoinRequest());
    EXPECT_FALSE(finder.ConsumeJoinRequest());
    EXPECT_EQ(PopupText(), "");
    constexpr const char* kClosedRoom = R"({"RN":3,"RT":"Bruno","ST":1,"MC":1,"MMC":10})";
    ListRooms(kClosedRoom);
    finder.StartSearch();  // "Quick match" has found no room again
    EXPECT_EQ(PopupText(), "");
    ListRooms(kClosedRoom + std::string(R"(,{"RN":4,"RT":"Clara","GST":2})"));
    EXPECT_EQ(PopupText(), "Clara waits");
    Tap("two/cancel");
    EXPECT_EQ(PopupText(), "") << "the offer is repeated after a refusal";
}

TEST_F(MatchFinderTest, TheOfferWaitsWhileThePlayerIsBusy) {
    ListRooms(kRoomOfBruno);
    ShowPopup(ePopupType::OneButton, "You are poor");
    EXPECT_EQ(PopupText(), "You are poor");
    Tap("one/okay");
    const auto input = engine::Create("line", root);
    input->Add<engine::Label>();
    input->Add<engine::TextInput>()->Focus();
    EXPECT_EQ(PopupText(), "") << "the Enter key would answer the offer instead of ending the text";
    stage.ui.Select(nullptr);
    EXPECT_EQ(PopupText(), "Bruno waits");

    ShowPopup(ePopupType::OneButton, "You are poor");  // replaces the offer
    ListRooms("");
    EXPECT_EQ(PopupText(), "You are poor") << "withdrawing the offer has closed another popup";
}

// The player may press a button in the same moment in which the offer appears, for example to fire.
TEST_F(MatchFinderTest, PressesBeforeTheOfferCanBeReadDoNotCount) {
    for (const char* button : {"two/okay", "two/cancel"}) {
        ListRooms(kRoomOfBruno);
        WaitForPopup();
        Tap(button);
        EXPECT_FALSE(finder.IsJoining()) << button;
        EXPECT_EQ(PopupText(), "Bruno waits") << button;
        ListRooms("");
        EXPECT_EQ(PopupText(), "");
    }
}

// During the countdown before a match each offer stops the countdown, so that even a quick refusal counts.
TEST_F(MatchFinderTest, ADeclinedOfferIsNotRepeatedDuringTheCountdown) {
    stage.ui.modalObjects = {root};  // this is how the countdown limits touches
    ListRooms(kRoomOfBruno);
    WaitForPopup();
    stage.ui.modalObjects.clear();
    Tap("two/cancel");
    EXPECT_EQ(PopupText(), "");
}

}  // namespace
