#include "client/lobby/rooms/game_room.h"

#include "client/core/qiv_client.h"
#include "client/core/ui/contents_info.h"
#include "client/core/ui/message_manager.h"
#include "client/data/tables/game_data.h"
#include "client/items/events/notification.h"
#include "client/lobby/rooms/game_room_ui.h"
#include "client/login/my_info.h"
#include "client/login/options/game_option.h"
#include "client/login/service_manager.h"
#include "client/match/game_mode.h"
#include "client/net/connection_popups.h"
#include "client/net/game_hub.h"
#include "client/net/manager.h"
#include "client/net/protocol/room_protocol.h"
#include "client/social/chat/chatting_manager.h"
#include "client/world/sound/scene_sounds.h"
#include "engine/assets/bundle.h"
#include "tests/mock_hub_server.h"
#include "tests/test_app.h"
#include "tools/sources.h"

using namespace QivSignalR;
using QivData::GameData;
using Lines = std::vector<std::string>;
using Setting = RoomSettingCategory;

namespace {

// In room 5 with its master; "me" is one of the two.
struct Rooms : testing::Test, engine::Object {
    engine::MockHubServer servers;
    engine::TestApp stage;
    Lines calledHandlers;

    Rooms() {
        GameData::SetModeInfoTable(R"([
            {"ID":0,"ModeType":0,"UseMode":true,"MapList":"63,64","DefaultOptionGoal":"40","DefaultOptionTime":"300"},
            {"ID":2,"ModeType":2,"UseMode":true,"MapList":"64","DefaultOptionGoal":"20","DefaultOptionTime":"180"},
            {"ID":6,"ModeType":6,"UseMode":true,"MapList":"63","DefaultOptionGoal":"20","DefaultOptionTime":"300","OptionTime":"300,600"},
            {"ID":8,"ModeType":8,"UseMode":true,"MapList":"65","DefaultOptionGoal":"3,4","DefaultOptionTime":"120"}])");
        Manager::Init();
        Manager::AddConnectAddress(eConnectAddressType::game, "game_server", "http://game_server");
        GameHub::Connecting({}, {});
        stage.RunFrames(1);
        GameHub::SetSyncLobby();
        MyInfo::Instance().UKey = "me";
        auto& room = GameRoom::currentRoomInfo();
        room.RN = 5;
        room.MI = 63;
        AddUser("me", 0, true);
        AddUser("other", 1, false);
        for (const auto& [hook, name] : {std::pair(&GameRoom::onRefreshUserList, "users"),
                                         {&GameRoom::onChangeRoomMaster, "master"},
                                         {&GameRoom::onGameStartCount, "count"},
                                         {&GameRoom::onGameStartCancel, "cancel"},
                                         {&GameRoom::onChangeTeam, "team"},
                                         {&GameRoom::onChangeRoomInfo, "room"},
                                         {&GameRoom::onChangeMode, "mode"},
                                         {&GameRoom::onExitRoom, "exit"}})
            hook() = {this, [this, name] { calledHandlers.push_back(name); }};
        GameRoom::onChangeAllowObserver() = {
            this, [this](bool yes) { calledHandlers.push_back(yes ? "watch" : "no watch"); }};
        GameRoom::onChangeAllowIntrusion() = {
            this, [this](bool yes) { calledHandlers.push_back(yes ? "late" : "no late"); }};
    }
    void AddUser(const std::string& key, int team, bool master) {
        GameRoom::User user;
        user.UKey = user.NN = key;
        user.TI = static_cast<std::uint8_t>(team);
        user.RM = master;
        GameRoom::sData().Set(key, user);
    }
    Lines Push(const std::string& push, const std::string& json) {
        servers.Push("GameHub", push, json);
        stage.RunFrames(1);
        return std::exchange(calledHandlers, {});
    }
    Lines Sent() {
        Lines methods;
        for (const auto& sent : std::exchange(servers.requests, {})) methods.push_back(sent.method);
        return methods;
    }
};

std::string Rules(const GameRoom::RoomInfo& room) {
    const auto& rules = room.RO;
    return "mode " + std::to_string(room.eMI) + " map " + std::to_string(room.MI) + " time " +
           std::to_string(rules.GT) + " kills " + std::to_string(rules.GK) + " rounds " +
           std::to_string(rules.GRW) + (rules.TC ? " sides" : "") +
           (rules.SPW ? " only " + std::to_string(rules.SPWT) : "");
}

// Each change follows on the one before.
TEST_F(Rooms, TheMasterChangesTheRules) {
    GameRoom::currentRoomInfo().RN = GameRoom::sAIRoomNo;  // no server has to agree
    const struct {
        Setting what;
        int value;
        const char* rules;
    } changes[] = {
        {Setting::Mode, 8, "mode 8 map 65 time 120 kills 3 rounds 3"},
        {Setting::ChangeRule, 0, "mode 8 map 65 time 120 kills 4 rounds 4 sides"},
        {Setting::Mode, 8, "mode 8 map 65 time 120 kills 4 rounds 4 sides"},  // it was that already
        {Setting::ChangeRule, 1, "mode 8 map 65 time 120 kills 3 rounds 3"},
        {Setting::Mode, 12, "mode 0 map 63 time 300 kills 40 rounds 40 only 4"},
        {Setting::CustomWeapon, 2, "mode 0 map 63 time 300 kills 40 rounds 40 only 7"},
        {Setting::CustomWeapon, 3, "mode 0 map 63 time 300 kills 40 rounds 40 only 7"},
        {Setting::Mode, 12, "mode 0 map 63 time 300 kills 40 rounds 40 only 7"},
        {Setting::SpecialWarfereMode, 2, "mode 2 map 64 time 180 kills 20 rounds 40 only 7"},
        {Setting::Mode, 0, "mode 0 map 64 time 300 kills 40 rounds 40"},  // that mode has the map, too
        {Setting::Map, 63, "mode 0 map 63 time 300 kills 40 rounds 40"},
        {Setting::Time, 180, "mode 0 map 63 time 180 kills 40 rounds 40"},
        {Setting::GoalKill, 60, "mode 0 map 63 time 180 kills 60 rounds 60"},
        {Setting::Mode, 99, "mode 99 map 63 time 180 kills 60 rounds 60"},
    };
    for (const auto& change : changes) {
        GameRoom::ChangeRoomInfo(change.value, change.what);
        EXPECT_EQ(Rules(GameRoom::currentRoomInfo()), change.rules);
    }
    EXPECT_EQ(Sent(), Lines());
}

TEST_F(Rooms, ChangesHoldOnceTheServerAgrees) {
    for (const auto& [answer, mode, told] : {std::tuple(R"({"RS":2033})", 0, Lines{"room", "users"}),
                                             {"", 0, Lines{"room", "users"}},
                                             {R"({"RS":0})", 8, Lines{"room", "mode", "users"}}}) {
        servers.answers["FUNC_ANS_CHANGE_WAITING_ROOM_INFO"] = answer;
        GameRoom::ChangeRoomInfo(8, Setting::Mode);
        EXPECT_EQ(GameRoom::currentRoomInfo().eMI, 0);
        stage.RunFrames(1);
        EXPECT_EQ(GameRoom::currentRoomInfo().eMI, mode);
        EXPECT_EQ(std::exchange(calledHandlers, {}), told) << answer;
    }
    GameRoom::me()->RM = false;
    Sent();
    GameRoom::ChangeRoomInfo(0, Setting::Mode);
    EXPECT_EQ(Sent(), Lines()) << "only the master asks";
    stage.TakeLog();
}

TEST_F(Rooms, PushesChangeOnlyTheirRoomAndItsUsers) {
    const struct {
        const char *push, *json;
        Lines told;
    } pushes[] = {
        {"SYNC_WATING_ROOM_USER_INFO", R"({"RN":6,"RUI":[{"UKey":"x"}]})", {}},
        {"SYNC_WATING_ROOM_USER_INFO", R"({"RN":5,"RUI":[{"UKey":"new","TI":1}]})", {"users"}},
        {"SYNC_CHANGE_TEAM", R"({"RN":6,"UKey":"new","TI":2})", {}},
        {"SYNC_CHANGE_TEAM", R"({"RN":5,"UKey":"new","TI":2})", {"team"}},
        {"SYNC_CHANGE_TEAM", R"({"RN":5,"UKey":"nobody","TI":2})", {"team"}},
        {"SYNC_LEAVE_WAITING_ROOM", R"({"RN":5,"UKey":"me","RMU":"other"})", {}},
        {"SYNC_LEAVE_WAITING_ROOM", R"({"RN":5,"UKey":"other","RMU":"me"})", {"master", "users"}},
        {"SYNC_INTRUSION_START", R"({"RN":5,"UKey":"new"})", {"users"}},
        {"SYNC_CHANGE_ROOM_ALLOW_TYPE", R"({"RAT":0,"AF":1})", {"watch"}},
        {"SYNC_CHANGE_ROOM_ALLOW_TYPE", R"({"RAT":1,"AF":0})", {"no late"}},
        {"SYNC_CHANGE_ROOM_ALLOW_TYPE", R"({"RAT":2,"AF":1})", {}},
        {"SYNC_CHANGE_WAITING_ROOM_INFO", R"({"RN":5,"RT":"a","eMI":0,"MI":64,"RO":{"GT":60}})", {"room"}},
        {"SYNC_CHANGE_WAITING_ROOM_INFO", R"({"RN":5,"eMI":0,"MI":64,"RO":{"SPW":true}})", {"room", "mode"}},
        {"SYNC_CHANGE_WAITING_ROOM_INFO", R"({"RN":5,"RT":"a","eMI":8,"MI":64,"RO":{}})", {"room", "mode"}},
        {"SYNC_GAME_START_GAME_COUNT", "{}", {"count"}},
        {"SYNC_GAME_START_CANCEL", R"({"Reason":1})", {"cancel"}},
    };
    for (const auto& [push, json, told] : pushes) EXPECT_EQ(Push(push, json), told) << push << json;
    EXPECT_EQ(GameRoom::sData().ToArrayKey(), (Lines{"me", "new"}));
    EXPECT_EQ(GameRoom::sData().Find("new")->TI, 2);
    EXPECT_EQ(GameRoom::sData().Find("new")->ST, 2);

    GameRoom::sData().Clear();  // outside a room
    Push("SYNC_GAME_START", R"({"UED":[]})");
    EXPECT_EQ(Sent(), Lines());
}

TEST_F(Rooms, WhoseMatchHasBegunWithoutHimComesLate) {
    const Lines late{"FUNC_ANS_LOGIN", "FUNC_ANS_INTRUSION_START"};
    for (const auto& [answer, told, next] :
         {std::tuple(R"({"loginResult":false})", Lines{"cancel", "room"}, late),
          {"", Lines{"cancel", "room"}, late},
          {R"({"loginResult":true})", Lines{},
           Lines{"FUNC_ANS_LOGIN", "FUNC_UPDATE_LEAVE_WAITING_ROOM", "FUNC_ANS_ROOM_LIST"}}}) {
        servers.answers["FUNC_ANS_LOGIN"] = answer;
        Push("SYNC_GAME_START", R"({"UED":[{"UKey":"me"},{"UKey":"other"}]})");
        stage.RunFrames(1);
        EXPECT_EQ(std::exchange(calledHandlers, {}), told) << answer;
        EXPECT_EQ(Sent(), next) << "without the loading scene it is back to the list";
    }
    EXPECT_EQ(GameRoom::GetUEDList().size(), 2u);
    stage.TakeLog();
}

TEST_F(Rooms, WhatIsBeingWrittenToATeamGoesToNobodyElseWhenTheModeHasNone) {
    auto& chat = ChattingManager::Instance();
    chat.ChangeChattingType_Command(ChattingType::GroupMessage);
    EXPECT_EQ(Push("SYNC_CHANGE_WAITING_ROOM_INFO", R"({"RN":5,"eMI":2,"MI":64,"RO":{}})"),
              (Lines{"room", "mode"}));
    EXPECT_EQ(chat.CurrentChattingType(), ChattingType::GroupMessage);
    EXPECT_FALSE(ChattingManager::HasRecipients(ChattingType::GroupMessage)) << "so it isn't sent";
}

// His line stood still while he left: what he hears then is older.
TEST_F(Rooms, WhoHasLeftHearsNothingOfTheRoomBefore) {
    for (const auto& leave : {&GameRoom::ClearRoom, &GameRoom::CreateTrainingRoom}) {
        leave();
        Sent();
        for (const auto& [push, json] :
             {std::pair("SYNC_CHANGE_WAITING_ROOM_INFO", R"({"RN":5,"eMI":8,"MI":65,"RO":{"GK":3}})"),
              {"SYNC_CHANGE_WAITING_ROOM_PASSWORD", R"({"PW":"99"})"},
              {"SYNC_CHANGE_ROOM_ALLOW_TYPE", R"({"RAT":0,"AF":1})"},
              {"SYNC_GAME_START_GAME_COUNT", "{}"},
              {"SYNC_GAME_START_CANCEL", R"({"Reason":1})"},
              {"SYNC_GAME_START", R"({"MI":65,"eMI":8})"}})
            EXPECT_EQ(Push(push, json), Lines()) << push;
        EXPECT_NE(GameRoom::currentRoomInfo().eMI, 8);
        EXPECT_EQ(GameRoom::currentRoomInfo().HasPW, 0);
        EXPECT_EQ(Sent(), Lines());
    }
}

TEST_F(Rooms, BotsFillTheTrainingRoom) {
    ServiceManager::Instance().platformConfig.AIPlayerCount = "5";
    GameRoom::CreateTrainingRoom();
    std::string places;
    for (const int team : {0, 1, 2})
        for (const auto& user : GameRoom::GetTeamToList(team))
            places += user.UKey + " " + std::to_string(user.SI) + ", ";
    EXPECT_EQ(places,
              "me 0, botUkey_red_1 6, botUkey_red_2 7, botUkey_red_3 8, botUkey_red_4 9, botUkey_blue_0 1, "
              "botUkey_blue_1 2, botUkey_blue_2 3, botUkey_blue_3 4, botUkey_blue_4 5, ");
    EXPECT_EQ(Rules(GameRoom::currentRoomInfo()), "mode 6 map 63 time 300 kills 20 rounds 5");

    GameRoom::update_game_start_count();
    EXPECT_EQ(std::exchange(calledHandlers, {}), Lines{"count"});
    EXPECT_EQ(Sent(), Lines());
    GameRoom::update_game_start();
    const auto equipped = GameRoom::GetUEDList();
    ASSERT_EQ(equipped.size(), 10u);
    EXPECT_EQ(equipped[0].BID.size(), 5u);
    EXPECT_NE(equipped[0].BID[0], equipped[1].BID[0]);
    for (std::size_t foe = 1; foe < 5; ++foe)
        EXPECT_EQ(equipped[foe].BID[0], equipped[foe + 4].BID[0]) << "one of his mates has the same";
    EXPECT_EQ(GameMode::playerDatas().at("botUkey_blue_0")._characterID, equipped[0].CID);
    GameRoom::update_training_mode(eStartType::eGameEnd, ModeIndex_Training);
    EXPECT_EQ(calledHandlers, Lines{"exit"});
}

// The page as the lobby opens it.
struct WaitingRoom : Rooms {
    ContentsInfo info{eLoadContents::joinroom, "gameroom_new", "", ""};
    engine::Ref<GameRoomUi> page;

    WaitingRoom() {
        GameRoom::currentRoomInfo().S = 1;
        const auto layout = tools::ReadSourceLayout("content", "rooms/gameroom_new");
        page = engine::Copy(layout.get())->Get<GameRoomUi>();
        stage.TakeLog();  // pictures that only the program has
        page->Enter(&info, {});
        stage.RunFrames(20);
    }
    bool Shows(const engine::Ref<engine::Button>& button) { return button->Owner().IsActive(); }
};

TEST_F(WaitingRoom, TheCountLeavesNobodyLockedIn) {
    const float music = GameOption::Current().BgmSound;
    const struct {
        const char* login;  // what the server answers; none: no match comes at all
        double seconds;     // until the player is free again
    } ends[] = {{nullptr, 36}, {R"({"loginResult":false})", 1}};
    for (const auto& end : ends) {
        Sent();
        Push("SYNC_GAME_START_GAME_COUNT", "{}");
        EXPECT_EQ(stage.ui.modalObjects.size(), 1u);
        EXPECT_TRUE(Shows(page->CancleButton) && PopupManager::IsActiveIssueToken());
        stage.Advance(4.5);
        EXPECT_EQ(BGMPlayer::FadeVolume(), 0);
        stage.Advance(1);
        EXPECT_EQ(Sent(), Lines{"FUNC_UPDATE_GAME_START"});
        EXPECT_EQ(BGMPlayer::FadeVolume(), 1);
        EXPECT_FALSE(Shows(page->CancleButton) || page->_ownerStarts->Owner().IsActive());
        if (end.login) {
            servers.answers["FUNC_ANS_LOGIN"] = end.login;
            Push("SYNC_GAME_START", "{}");
        }
        stage.Advance(end.seconds);
        EXPECT_TRUE(stage.ui.modalObjects.empty());
        EXPECT_TRUE(Shows(page->StartButton) && !PopupManager::IsActiveIssueToken());
    }
    EXPECT_EQ(GameOption::Current().BgmSound, music);
    stage.TakeLog();
}

// What each mode of the game lets its master choose.
TEST_F(WaitingRoom, EachModeHasItsOwnRules) {
    GameData::SetModeInfoTable(R"([
        {"ModeType":0,"UseMode":true,"OptionGoal":"20,40,60","OptionTime":"180,300,600","CanObserver":true},
        {"ModeType":2,"UseMode":true,"OptionGoal":"10,20,30","OptionTime":"180,300,600"},
        {"ModeType":8,"UseMode":true,"OptionGoal":"3,4,5,6","OptionTime":"90,120"},
        {"ModeType":13,"UseMode":true,"OptionGoal":"3,4,5,6","OptionTime":"45,120"},
        {"ModeType":14,"UseMode":true,"OptionGoal":"1","OptionTime":"600"}])");
    GameData::SetStringInfoTable(
        R"([{"Index":110667,"Value":"Easy"},{"Index":110668,"Value":"Normal"},{"Index":110669,"Value":"Hard"}])");
    GameRoom::RoomInfo& room = GameRoom::currentRoomInfo();
    const auto rules = page->Owner().FindDescendant("rules");
    const auto choices = [](const engine::Ref<engine::SceneObject>& panel) {
        std::string all;
        for (const char* name : {"time", "goal", "hard"}) {
            const auto list = panel->FindDescendant(name);
            if (!list) continue;
            for (const auto& line : list->Get<UIDropDown>()->Values) all += " " + line.text;
        }
        return all;
    };
    const struct {
        int mode;
        bool sides, oneWeapon;
        std::string offers;
    } modes[] = {
        {0, false, false, "kills 3:00 5:00 10:00 20 40 60"},
        {0, false, true, "kills 3:00 5:00 10:00 20 40 60 weapon"},
        {2, false, false, "kills 3:00 5:00 10:00 10 20 30"},
        {8, false, false, "bombs 1:30 2:00 3 5"},
        {8, true, false, "bombs 1:30 2:00 4 6"},
        {13, false, false, "rounds 45 2:00 3 5"},
        {14, false, false, "raid Easy Normal Hard"},
    };
    for (const auto& mode : modes) {
        room.eMI = mode.mode;
        room.RO.TC = mode.sides;
        room.RO.SPW = mode.oneWeapon;
        GameRoom::onChangeRoomInfo()();
        std::string offers;
        for (const char* name : {"kills", "bombs", "rounds", "raid"})
            if (const auto panel = rules->FindDescendant(name); panel->IsActive())
                offers += name + choices(panel);
        if (rules->FindDescendant("special")->IsActive()) offers += " weapon";
        if (rules->FindDescendant("sides")->IsActive())
            EXPECT_EQ(rules->FindDescendant("on")->FindDescendant("mark")->IsLocallyActive(), mode.sides)
                << "whoever looks at it";
        EXPECT_EQ(offers, mode.offers);
    }

    const auto header = rules->FindDescendant("mode")->FindDescendant("header")->Get<engine::Button>();
    EXPECT_TRUE(header->IsEnabled());
    GameRoom::me()->RM = false;
    GameRoom::onChangeRoomInfo()();
    EXPECT_FALSE(header->IsEnabled()) << "the others only watch";
    stage.TakeLog();
}

// Also if he is the first to come back to it.
TEST_F(WaitingRoom, WhoBecameTheMasterOfARunningMatchCanStillJoinIt) {
    GameRoom::currentRoomInfo().S = 2;
    Push("SYNC_LEAVE_WAITING_ROOM", R"({"RN":5,"UKey":"other","RMU":"me"})");
    ASSERT_TRUE(GameRoom::GetTeamToList(1).empty());
    GameRoom::onChangeRoomMaster()();
    ASSERT_TRUE(GameRoom::IsMaster());
    stage.Advance(2);  // the button fills
    Sent();
    stage.Tap(page->StartButton);
    EXPECT_EQ(Sent(), Lines{"FUNC_ANS_INTRUSION_START"});
}

TEST_F(WaitingRoom, OnlyWhereThereAreTeamsBothNeedSomebody) {
    GameRoom::sData().Find("other")->TI = 0;
    for (const auto& [mode, sent] : {std::pair(0, Lines{}), {2, Lines{"FUNC_UPDATE_GAME_START_COUNT"}}}) {
        GameRoom::currentRoomInfo().eMI = mode;
        page->UiBtn_ClickStartBtn();
        EXPECT_EQ(Sent(), sent) << mode;
    }
    stage.TakeLog();
}

TEST_F(WaitingRoom, ARunningMatchHasItsLockAlsoAfterATraining) {
    info.openEvent = eLoadContents::training;
    page->Enter(&info, {});
    EXPECT_FALSE(page->passwordRoot->IsActive());
    page->Exit();
    GameRoom::RoomInfo& room = GameRoom::currentRoomInfo();
    room.RN = 5, room.eMI = 0, room.S = 2;
    info.openEvent = eLoadContents::joinroom;
    page->Enter(&info, {});
    EXPECT_TRUE(page->passwordRoot->IsActive());
    stage.TakeLog();
}

TEST_F(WaitingRoom, ARunningSpecialWarfareIsCalledSo) {
    GameRoom::RoomInfo& room = GameRoom::currentRoomInfo();
    room.S = 2, room.RO.SPW = true;
    const auto mode = stage.AddLayout(R"({"name":"mode","Label":{}})")->Get<engine::Label>();
    page->_gameProgressInfo->_gameModeLabel = mode;  // the page has its rules beside it, and leaves it out
    GameRoom::onChangeRoomInfo()();
    EXPECT_EQ(mode->text, UILabelEx::GetString(109));
}

TEST_F(WaitingRoom, EverybodyReadsThatTheModeHasChanged) {
    GameData::SetMapInfoTable(R"([{"ID":63,"Use":true}])");
    engine::Copy(tools::ReadSourceLayout("content", "parts/messages").get());
    const auto message = engine::World::current->Find<MessageElement>(engine::ObjectFilter::All);
    for (const auto& [rules, says] : {std::pair(R"("eMI":0,"RO":{"SPW":true,"SPWT":4})", "No Message100418"),
                                      {R"("eMI":2,"RO":{"SPW":true,"SPWT":4})", "No Message100973"},
                                      {R"("eMI":2,"RO":{"SPW":false})", "No Message100973"}}) {
        message->m_Label->text = "";
        Push("SYNC_CHANGE_WAITING_ROOM_INFO", R"({"RN":5,"MI":63,)" + std::string(rules) + "}");
        stage.Advance(1.5);
        EXPECT_EQ(message->m_Label->text, says) << rules;
    }
    stage.TakeLog();
}

TEST_F(WaitingRoom, ClosingServersStartNoMatch) {
    Push("SYNC_GAME_START_GAME_COUNT", "{}");
    Notification::CurrentState().isServerClosing = true;
    stage.Advance(1.1);
    EXPECT_TRUE(stage.ui.modalObjects.empty());
    EXPECT_EQ(Sent().back(), "FUNC_UPDATE_GAME_START_CANCEL");
    stage.TakeLog();
}

// A count may begin by itself, just before he does it: also by mouse, which stops a training's count
// elsewhere.
TEST_F(WaitingRoom, WhoeverPressesStartDuringTheCountStopsNothing) {
    GameRoom::User me;
    me.UKey = MyInfo::Instance().UKey;
    me.RM = true;
    GameRoom::sData().Set(me.UKey, me);
    for (const bool isTraining : {false, true}) {
        if (isTraining) {
            ServiceManager::Instance().platformConfig.AIPlayerCount = "5";
            info.openEvent = eLoadContents::training;
            info.argm = GameRoomUi::kAutoStart;
            page->Enter(&info, {});
            stage.Advance(2.6);
        } else {
            Push("SYNC_GAME_START_GAME_COUNT", "{}");
        }
        Sent();
        for (const double later : {0.1, 1.0, 1.5}) {
            stage.Advance(later);
            stage.Tap(page->StartButton);
            EXPECT_TRUE(Shows(page->CancleButton));
        }
        EXPECT_EQ(Sent(), Lines{});
        isTraining ? stage.Tap(page->CancleButton) : stage.SendKey(engine::keys::Escape, true);
        stage.RunFrames(1);
        EXPECT_EQ(Sent(), isTraining ? Lines{} : Lines{"FUNC_UPDATE_GAME_START_CANCEL"});
        if (!isTraining) Push("SYNC_GAME_START_CANCEL", "{}");
        EXPECT_FALSE(Shows(page->CancleButton));
    }
    stage.TakeLog();
}

TEST_F(WaitingRoom, TheCountBeforeATrainingStopsForWhoeverReachesForItsRules) {
    ServiceManager::Instance().platformConfig.AIPlayerCount = "5";
    info.openEvent = eLoadContents::training;
    page->Enter(&info, {});
    page->UiBtn_ClickStartBtn();
    stage.Advance(1);
    EXPECT_TRUE(Shows(page->CancleButton));
    stage.Tap(page->CancleButton);
    EXPECT_FALSE(Shows(page->CancleButton));
    page->UiBtn_ClickStartBtn();
    stage.Advance(1);
    const auto times = page->Owner()
                           .FindDescendant("halves")
                           ->FindDescendant("time")
                           ->FindDescendant("header")
                           ->Get<engine::Button>();
    EXPECT_FALSE(times->IsEnabled());
    stage.Tap(times);
    stage.RunFrames(2);
    EXPECT_TRUE(!Shows(page->CancleButton) && times->IsEnabled());
    const auto modes =
        page->Owner().FindDescendant("rules")->FindDescendant("mode")->FindDescendant("header");
    EXPECT_FALSE(modes->Get<engine::Button>()->IsEnabled() || modes->FindDescendant("icon")->IsActive())
        << "there is one";
    stage.Advance(6);
    EXPECT_TRUE(times->IsEnabled()) << "no match begins";
    stage.TakeLog();
}

// Only the cancel button takes touches then.
TEST_F(WaitingRoom, APopupDuringTheCountCanBeAnswered) {
    engine::Create("GameMain")->Add<QivClient>();
    auto popup = std::make_shared<engine::Template>();
    popup->root = tools::ReadSourceLayout("content", "ui_core/commonpopup");
    const_cast<engine::Bundle&>(engine::Bundle::BuiltIn()).Add("commonpopup", popup);
    const auto modes = page->Owner().FindDescendant("rules")->FindDescendant("mode");
    stage.Tap(modes->FindDescendant("header")->Get<engine::Button>());
    EXPECT_TRUE(modes->FindDescendant("entry1")->IsActive());
    Push("SYNC_GAME_START_GAME_COUNT", "{}");
    stage.Advance(1);
    EXPECT_FALSE(modes->FindDescendant("entry1")->IsActive()) << "nobody could close that list now";
    EXPECT_FALSE(stage.ui.modalObjects.empty());
    QivSignalR::ShowConnectionClosed(false, SignalR::Reason::ReconnectFail);
    stage.RunFrames(2);
    EXPECT_TRUE(PopupManager::IsShowingPopup());
    EXPECT_TRUE(stage.ui.modalObjects.empty());
    PopupManager::HideCommomPopup();
    stage.RunFrames(2);
    EXPECT_TRUE(stage.ui.modalObjects.empty()) << "the others have heard that it stopped";

    ServiceManager::Instance().platformConfig.AIPlayerCount = "5";
    info.openEvent = eLoadContents::training;
    page->Enter(&info, {});
    page->UiBtn_ClickStartBtn();
    stage.Advance(1);
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, 620, "Somebody waits", {}, {});
    stage.Advance(9);
    EXPECT_TRUE(stage.ui.modalObjects.empty());
    PopupManager::HideCommomPopup();
    stage.RunFrames(2);
    EXPECT_FALSE(stage.ui.modalObjects.empty()) << "he has gone, and the training begins";
    stage.TakeLog();
}

TEST_F(WaitingRoom, WhoLeavesTellsTheServerOnce) {
    Sent();
    page->Exit();
    EXPECT_EQ(Sent(), Lines{"FUNC_UPDATE_LEAVE_WAITING_ROOM"});
    EXPECT_EQ(GameRoom::currentRoomInfo().RN, 0);
    EXPECT_EQ(GameRoom::sData().Count(), 0u);
    Push("SYNC_GAME_START_GAME_COUNT", "{}");
    EXPECT_TRUE(stage.ui.modalObjects.empty()) << "it counts no more";
    stage.TakeLog();
}

TEST(GameSetting, TimesAreWrittenInMinutes) {
    for (const auto& [seconds, text] : {std::pair(300, "5:00"), {95, "1:35"}, {45, "45"}, {5, "05"}}) {
        EXPECT_EQ(GameSettingBase::GetTimeStirng(seconds), text);
        EXPECT_EQ(GameSettingBase::GetTimeSeconds(text), seconds);
    }
    EXPECT_EQ(GameSettingBase::GetTimeSeconds("soon"), 0);
}

}  // namespace
