#include "client/lobby/rooms/game_room.h"

#include "client/lobby/rooms/game_room_setting.h"
#include "client/login/service_manager.h"
#include "client/match/game_mode.h"
#include "client/social/chat/chatting_manager.h"
#include "tests/client/lobby/rooms/room_fixtures.h"

using Setting = RoomSettingCategory;

namespace {

struct GameRooms : RoomTest {};

// The room's mode, map and rules as text.
std::string DescribeRules(const GameRoom::RoomInfo& room) {
    const auto& rules = room.RO;
    return "mode " + std::to_string(room.eMI) + " map " + std::to_string(room.MI) + " time " +
           std::to_string(rules.GT) + " kills " + std::to_string(rules.GK) + " rounds " +
           std::to_string(rules.GRW) + (rules.TC ? " change sides" : "") +
           (rules.SPW ? " only weapon class " + std::to_string(rules.SPWT) : "");
}

// Each step begins with the rules that the previous step has left.
TEST_F(GameRooms, SettingsChangeTheRulesThatDependOnThem) {
    GameRoom::currentRoomInfo().RN = GameRoom::sAIRoomNo;  // a training, so that no server has to agree
    const struct {
        Setting setting;
        int value;
        const char* rules;
    } steps[] = {
        {Setting::Mode, 8, "mode 8 map 65 time 120 kills 3 rounds 3"},
        {Setting::ChangeRule, 0, "mode 8 map 65 time 120 kills 4 rounds 4 change sides"},
        {Setting::Mode, 8, "mode 8 map 65 time 120 kills 4 rounds 4 change sides"},  // the present mode
        {Setting::ChangeRule, 1, "mode 8 map 65 time 120 kills 3 rounds 3"},
        {Setting::Mode, 12, "mode 0 map 63 time 300 kills 40 rounds 40 only weapon class 4"},
        {Setting::CustomWeapon, 2, "mode 0 map 63 time 300 kills 40 rounds 40 only weapon class 7"},
        {Setting::CustomWeapon, 3, "mode 0 map 63 time 300 kills 40 rounds 40 only weapon class 7"},
        {Setting::Mode, 12, "mode 0 map 63 time 300 kills 40 rounds 40 only weapon class 7"},
        {Setting::SpecialWarfereMode, 2, "mode 2 map 64 time 180 kills 20 rounds 40 only weapon class 7"},
        {Setting::Mode, 0, "mode 0 map 64 time 300 kills 40 rounds 40"},  // map 64 suits this mode, too
        {Setting::Map, 63, "mode 0 map 63 time 300 kills 40 rounds 40"},
        {Setting::Time, 180, "mode 0 map 63 time 180 kills 40 rounds 40"},
        {Setting::GoalKill, 60, "mode 0 map 63 time 180 kills 60 rounds 60"},
        {Setting::Mode, 99, "mode 99 map 63 time 180 kills 60 rounds 60"},
    };
    for (const auto& step : steps) {
        GameRoom::ChangeRoomInfo(step.value, step.setting);
        EXPECT_EQ(DescribeRules(GameRoom::currentRoomInfo()), step.rules);
    }
    EXPECT_EQ(TakeSentMethods(), Strings());
}

TEST_F(GameRooms, NewRulesApplyOnceTheServerAgrees) {
    const struct {
        const char* answer;
        int mode;  // afterwards
        Strings callbacks;
    } cases[] = {{R"({"RS":2033})", 0, {"room", "users"}},
                 {"", 0, {"room", "users"}},
                 {R"({"RS":0})", 8, {"room", "mode", "users"}}};
    for (const auto& testCase : cases) {
        servers.answers["FUNC_ANS_CHANGE_WAITING_ROOM_INFO"] = testCase.answer;
        GameRoom::ChangeRoomInfo(8, Setting::Mode);
        EXPECT_EQ(GameRoom::currentRoomInfo().eMI, 0);
        stage.RunFrames(1);
        EXPECT_EQ(GameRoom::currentRoomInfo().eMI, testCase.mode);
        EXPECT_EQ(TakeCalledHandlers(), testCase.callbacks) << testCase.answer;
    }
    GameRoom::me()->RM = false;  // no longer the master
    TakeSentMethods();
    GameRoom::ChangeRoomInfo(0, Setting::Mode);
    EXPECT_EQ(TakeSentMethods(), Strings()) << "a user who isn't the master has changed the rules";
    stage.TakeLog();
}

TEST_F(GameRooms, MessagesAboutOtherRoomsAreIgnored) {
    const struct {
        const char *message, *json;
        Strings callbacks;
    } messages[] = {
        {"SYNC_WATING_ROOM_USER_INFO", R"({"RN":6,"RUI":[{"UKey":"x"}]})", {}},
        {"SYNC_WATING_ROOM_USER_INFO", R"({"RN":5,"RUI":[{"UKey":"new","TI":1}]})", {"users"}},
        {"SYNC_CHANGE_TEAM", R"({"RN":6,"UKey":"new","TI":2})", {}},
        {"SYNC_CHANGE_TEAM", R"({"RN":5,"UKey":"new","TI":2})", {"team"}},
        {"SYNC_CHANGE_TEAM", R"({"RN":5,"UKey":"nobody","TI":2})", {"team"}},
        {"SYNC_LEAVE_WAITING_ROOM", R"({"RN":5,"UKey":"me","RMU":"other"})", {}},
        {"SYNC_LEAVE_WAITING_ROOM", R"({"RN":5,"UKey":"other","RMU":"me"})", {"master", "users"}},
        {"SYNC_INTRUSION_START", R"({"RN":5,"UKey":"new"})", {"users"}},
        {"SYNC_CHANGE_ROOM_ALLOW_TYPE", R"({"RAT":0,"AF":1})", {"observers allowed"}},
        {"SYNC_CHANGE_ROOM_ALLOW_TYPE", R"({"RAT":1,"AF":0})", {"joining forbidden"}},
        {"SYNC_CHANGE_ROOM_ALLOW_TYPE", R"({"RAT":2,"AF":1})", {}},
        {"SYNC_CHANGE_WAITING_ROOM_INFO", R"({"RN":5,"RT":"a","eMI":0,"MI":64,"RO":{"GT":60}})", {"room"}},
        {"SYNC_CHANGE_WAITING_ROOM_INFO", R"({"RN":5,"eMI":0,"MI":64,"RO":{"SPW":true}})", {"room", "mode"}},
        {"SYNC_CHANGE_WAITING_ROOM_INFO", R"({"RN":5,"RT":"a","eMI":8,"MI":64,"RO":{}})", {"room", "mode"}},
        {"SYNC_GAME_START_GAME_COUNT", "{}", {"countdown"}},
        {"SYNC_GAME_START_CANCEL", R"({"Reason":1})", {"cancel"}},
    };
    for (const auto& [message, json, callbacks] : messages)
        EXPECT_EQ(Push(message, json), callbacks) << message << json;
    EXPECT_EQ(GameRoom::sData().ToArrayKey(), (Strings{"me", "new"}));
    EXPECT_EQ(GameRoom::sData().Find("new")->TI, 2);
    EXPECT_EQ(GameRoom::sData().Find("new")->ST, eRoom_Playing);

    GameRoom::sData().Clear();  // the player is in no room
    Push("SYNC_GAME_START", R"({"UED":[]})");
    EXPECT_EQ(TakeSentMethods(), Strings());
}

// A player whose connection was interrupted when the match began can't log in to it any more, and joins late.
// After a successful login, the client goes back to the room list, because this test has no loading scene.
TEST_F(GameRooms, ARefusedMatchLoginLeadsToALateJoin) {
    const Strings lateJoin{"FUNC_ANS_LOGIN", "FUNC_ANS_INTRUSION_START"};
    const Strings backToRoomList{"FUNC_ANS_LOGIN", "FUNC_UPDATE_LEAVE_WAITING_ROOM", "FUNC_ANS_ROOM_LIST"};
    const struct {
        const char* answer;
        Strings callbacks, sentMethods;
    } cases[] = {{R"({"loginResult":false})", {"cancel", "room"}, lateJoin},
                 {"", {"cancel", "room"}, lateJoin},
                 {R"({"loginResult":true})", {}, backToRoomList}};
    for (const auto& testCase : cases) {
        servers.answers["FUNC_ANS_LOGIN"] = testCase.answer;
        Push("SYNC_GAME_START", R"({"UED":[{"UKey":"me"},{"UKey":"other"}]})");
        stage.RunFrames(1);
        EXPECT_EQ(TakeCalledHandlers(), testCase.callbacks) << testCase.answer;
        EXPECT_EQ(TakeSentMethods(), testCase.sentMethods) << testCase.answer;
    }
    EXPECT_EQ(GameRoom::GetUEDList().size(), 2u);
    stage.TakeLog();
}

// A line that the player is writing to his team must not go to his enemies after the change.
TEST_F(GameRooms, AChangeToAModeWithoutTeamsKeepsTheChatType) {
    auto& chat = ChattingManager::Instance();
    chat.ChangeChattingType_Command(ChattingType::GroupMessage);
    EXPECT_EQ(Push("SYNC_CHANGE_WAITING_ROOM_INFO", R"({"RN":5,"eMI":2,"MI":64,"RO":{}})"),
              (Strings{"room", "mode"}));
    EXPECT_EQ(chat.CurrentChattingType(), ChattingType::GroupMessage);
    EXPECT_FALSE(ChattingManager::HasRecipients(ChattingType::GroupMessage))
        << "a line to the team would be sent in a death match";
}

// Messages about the old room can still arrive after the player has left it over a slow connection.
TEST_F(GameRooms, DelayedMessagesAboutTheOldRoomAreIgnored) {
    for (const auto& leaveRoom : {&GameRoom::ClearRoom, &GameRoom::CreateTrainingRoom}) {
        leaveRoom();
        TakeSentMethods();
        for (const auto& [message, json] :
             {std::pair("SYNC_CHANGE_WAITING_ROOM_INFO", R"({"RN":5,"eMI":8,"MI":65,"RO":{"GK":3}})"),
              {"SYNC_CHANGE_WAITING_ROOM_PASSWORD", R"({"PW":"99"})"},
              {"SYNC_CHANGE_ROOM_ALLOW_TYPE", R"({"RAT":0,"AF":1})"},
              {"SYNC_GAME_START_GAME_COUNT", "{}"},
              {"SYNC_GAME_START_CANCEL", R"({"Reason":1})"},
              {"SYNC_GAME_START", R"({"MI":65,"eMI":8})"}})
            EXPECT_EQ(Push(message, json), Strings()) << message;
        EXPECT_NE(GameRoom::currentRoomInfo().eMI, 8);
        EXPECT_EQ(GameRoom::currentRoomInfo().HasPW, 0);
        EXPECT_EQ(TakeSentMethods(), Strings());
    }
}

TEST_F(GameRooms, BotsFillTheTrainingRoom) {
    ServiceManager::Instance().platformConfig.AIPlayerCount = "5";
    GameRoom::CreateTrainingRoom();
    std::string usersAndSlots;
    for (const int team : {0, 1, 2})
        for (const auto& user : GameRoom::GetTeamToList(team))
            usersAndSlots += user.UKey + " " + std::to_string(user.SI) + ", ";
    EXPECT_EQ(usersAndSlots,
              "me 0, botUkey_red_1 6, botUkey_red_2 7, botUkey_red_3 8, botUkey_red_4 9, botUkey_blue_0 1, "
              "botUkey_blue_1 2, botUkey_blue_2 3, botUkey_blue_3 4, botUkey_blue_4 5, ");
    EXPECT_EQ(DescribeRules(GameRoom::currentRoomInfo()), "mode 6 map 63 time 300 kills 20 rounds 5");

    GameRoom::update_game_start_count();
    EXPECT_EQ(TakeCalledHandlers(), Strings{"countdown"});
    EXPECT_EQ(TakeSentMethods(), Strings());
    GameRoom::update_game_start();
    // The five bots of the blue team come first, then the player's four mates, then the player.
    const auto equipment = GameRoom::GetUEDList();
    ASSERT_EQ(equipment.size(), 10u);
    EXPECT_EQ(equipment[0].BID.size(), 5u);
    EXPECT_NE(equipment[0].BID[0], equipment[1].BID[0]);
    for (std::size_t enemy = 1; enemy < 5; ++enemy)
        EXPECT_EQ(equipment[enemy].BID[0], equipment[enemy + 4].BID[0])
            << "the teams have different main weapons";
    EXPECT_EQ(GameMode::playerDatas().at("botUkey_blue_0")._characterID, equipment[0].CID);
    GameRoom::update_training_mode(eStartType::eGameEnd, ModeIndex_Training);
    EXPECT_EQ(calledHandlers, Strings{"exit"});
}

TEST(GameSetting, TimesAreWrittenInMinutes) {
    for (const auto& [seconds, text] : {std::pair(300, "5:00"), {95, "1:35"}, {45, "45"}, {5, "05"}}) {
        EXPECT_EQ(GameSettingBase::GetTimeStirng(seconds), text);
        EXPECT_EQ(GameSettingBase::GetTimeSeconds(text), seconds);
    }
    EXPECT_EQ(GameSettingBase::GetTimeSeconds("soon"), 0);
}

}  // namespace
