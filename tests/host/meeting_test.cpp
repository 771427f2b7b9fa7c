// Two players meet in a room and log in to a match: every message, over real connections, to a host that
// can't see whose client this is.
#include <future>

#include "client/net/protocol/room_protocol.h"
#include "host/bonus.h"
#include "tests/host/offline_host.h"

namespace {

struct RoomsAndChat : TestHost {
    static constexpr auto kRules =
        R"("RO":{"GK":40,"GT":300,"GRW":40,"TB":false,"TC":false,"SPW":false,"SPWT":0,"D":0})";

    std::vector<std::pair<std::string, std::string>> keys;

    static std::string Events() {
        std::string all;
        for (const auto& event : host::Bonus(engine::Date::LocalNow()).events)
            all += (all.empty() ? "[" : ",") + engine::ToJson(event);
        return all + "]";
    }
    // With a1 for Anna's key and b2 for Bruno's.
    std::string Plain(std::string text) const {
        for (const auto& [key, name] : keys)
            for (std::size_t at; !key.empty() && (at = text.find(key)) != text.npos;)
                text.replace(at, key.size(), name);
        return text;
    }
};

TEST_F(RoomsAndChat, ANewPlayerComesAsFarAsTheLobby) {
    RawClient auth(port, "AuthHub"), lobby(port, "LobbyHub");
    const std::string device = R"({"UKey":"","H":0,"Platform":1,"UDID":"dev-anna"})";
    EXPECT_EQ(auth.Call("ANS_CHECK_EXIST_GUEST", device), R"({"RS":106,"UKey":""})");
    const std::string key = FindJsonValue(auth.Call("ANS_CREATE_GUEST", device), "UKey");
    EXPECT_EQ(key.size(), 32u);
    const std::string in = auth.Call("ANS_GUEST_LOGIN", device), token = FindJsonValue(in, "Token");
    keys = {{key, "a1"}, {token, "t-a"}};
    EXPECT_EQ(Plain(in), R"({"RS":0,"UKey":"a1","Token":"t-a"})");
    const std::string me = "{\"UKey\":\"" + key + "\",\"H\":0";
    const std::string entered = auth.Call("ANS_XJ_AUTH_ENTER", me + "}"),
                      hash = FindJsonValue(entered, "HashKey");
    keys.emplace_back(hash, "h-a");
    EXPECT_EQ(Plain(entered), R"({"RS":2505,"NN":"","HashKey":"h-a","BT":"","DebugMsg":""})");
    EXPECT_EQ(auth.Call("ANS_XJ_SET_NICKNAME", me + R"(,"NN":"Anna"})"), R"({"RS":0,"DebugMsg":""})");
    const std::string hubs = host->Address() + "hub";
    EXPECT_EQ(auth.Call("ANS_GAME_CHANNEL_LIST", me + "}"),
              R"({"RS":0,"ChList":[{"SvrGroup":1,"ChNum":1,"ChName":"Harbour","LobbyURL":")" + hubs +
                  R"(","GameURL":")" + hubs + R"(","ChatURL":")" + hubs + R"(","MU":0,"CCU":0,"State":0}]})");
    const std::string entry =
        lobby.Call("ANS_XJ_LOBBY_ENTER", me + ",\"XjToken\":\"" + token + "\",\"HashKey\":\"" + hash + "\"}");
    EXPECT_EQ(
        Plain(entry),
        R"({"RS":0,"NN":"Anna","GI":{"LBP":0,"K":0,"D":0,"A":0,"CUID":1,"INM":1,"CU":""},"OD":{"GQ":0,"BM":255,"FE":0,"BT":0,"GBGM":0,"GS":0,"BMS":0,"AMS":0},"MD":[{"ID":1,"V":0,"IC":false},{"ID":2,"V":0,"IC":false}],"CSM":[],"BT":"","GD":[0,5000,100,0,0,3,0,0,0,0,0,0,0],"IL":[)"
        R"({"UID":1,"ID":1131000014,"C":1,"RemainTime":-1,"IA":true,"EH":-1},{"UID":2,"ID":1131000015,"C":1,"RemainTime":-1,"IA":true,"EH":-1},)"
        R"({"UID":3,"ID":1110000005,"C":1,"RemainTime":-1,"IA":true,"EH":-1},{"UID":4,"ID":1110000011,"C":1,"RemainTime":-1,"IA":true,"EH":-1},)"
        R"({"UID":5,"ID":1110000006,"C":1,"RemainTime":-1,"IA":true,"EH":-1},{"UID":6,"ID":1110000007,"C":1,"RemainTime":-1,"IA":true,"EH":-1},)"
        R"({"UID":7,"ID":1110000008,"C":1,"RemainTime":-1,"IA":true,"EH":-1},{"UID":8,"ID":1110000007,"C":1,"RemainTime":-1,"IA":true,"EH":-1},)"
        R"({"UID":9,"ID":1110000007,"C":1,"RemainTime":-1,"IA":true,"EH":-1},{"UID":10,"ID":1110000007,"C":1,"RemainTime":-1,"IA":true,"EH":-1}],)"
        R"("BPL":[{"Idx":0,"UID":[3,4,5,6,7,0,0,0,0]},{"Idx":1,"UID":[0,0,0,8,0,0,0,0,0]},{"Idx":2,"UID":[0,0,0,9,0,0,0,0,0]},{"Idx":3,"UID":[0,0,0,10,0,0,0,0,0]}],)"
        R"("SvrDT":"","SPT":0,"ES":)" +
            Events() + R"(,"VIP":0,"XjCode":0,"XjBalance":0,"XjTokenNew":"","DebugMsg":""})");
    EXPECT_EQ(lobby.Call("ANS_PACKAGE_INFO", me + "}"),
              R"({"RS":0,"PC":[],"ICP":[],"LPT":621355968000000000})");
    EXPECT_EQ(FindJsonValue(lobby.Call("ANS_SERVER_TIME", me + "}"), "dt").size(), 19u);
    EXPECT_EQ(lobby.Call("ANS_INVENTORY_NEW_ITEM", me + "}"), R"({"RS":0,"NewItemList":[]})");
    EXPECT_EQ(lobby.Call("ANS_USER_BLOB_DATA", me + "}"), R"({"RS":0,"BSB":[4],"BPB":[0]})");
    EXPECT_EQ(lobby.Call("ANS_LATENCY_CHECK", me + "}"), R"({"RS":0})");
    EXPECT_EQ(TakeLog(), std::vector<std::string>());
}

// It knows the protocol's public rules, and shares no code or habit with our client.
TEST_F(RoomsAndChat, AClientOfAnotherMakeIsToldTheTime) {
    const std::string call = "/usr/bin/python3 tests/host/other_client.py " + host->Address() + "hub 2>&1";
    std::string said;
    FILE* client = popen(call.c_str(), "r");
    for (char text[512]; fgets(text, sizeof text, client);) said += text;
    EXPECT_EQ(pclose(client), 0) << said;
    EXPECT_EQ(said.find(R"({"RS": 0, "dt": "20)"), 0u) << said;
    EXPECT_EQ(TakeLog(), std::vector<std::string>(3, "FUNC_ANS_SERVER_TIME can't be read")) << "strangers'";
}

TEST_F(RoomsAndChat, TwoPlayersMeetInARoomAndStart) {
    GameClient anna(port, "Anna"), bruno(port, "Bruno");
    keys = {{anna.userKey, "a1"}, {bruno.userKey, "b2"}};
    const std::string info = std::string(R"(,"PW":"","HasPW":0,"AO":0,"AI":1,"PV":0,)") + kRules + "}";
    const auto room = [&](int players) {
        return R"({"RN":1,"RT":"Anna","eMI":0,"S":1,"OC":0,"MOC":4,"MC":)" + std::to_string(players) +
               R"(,"MMC":10,"MI":63)" + info;
    };
    const auto user = [](const char* key, int number, const char* name) {
        const std::string n = std::to_string(number), master = number == 0 ? "true" : "false";
        return "{\"TI\":" + n + ",\"UKey\":\"" + key + "\",\"SI\":" + n + ",\"ST\":1,\"RM\":" + master +
               ",\"NN\":\"" + name + "\",\"TE\":0,\"VIP\":0}";
    };

    EXPECT_EQ(anna.CallGame("ANS_ROOM_LIST"), R"({"RS":0,"RC":0,"RIL":[]})");
    EXPECT_EQ(Plain(anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)")),
              R"({"RS":0,"RI":)" + room(1) + ",\"RUI\":" + user("a1", 0, "Anna") + "}");
    EXPECT_EQ(
        bruno.CallGame("ANS_ROOM_LIST"),
        R"({"RS":0,"RC":1,"RIL":[{"RN":1,"RT":"Anna","Mode":0,"ST":1,"MC":1,"MMC":10,"OC":0,"MOC":4,"Map":63,"HasPW":0,"SPW":false,"SPWT":0,"GST":2,"AO":0,"AI":1,"PV":0}]})");
    EXPECT_EQ(Plain(bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")")),
              R"({"RS":0,"RI":)" + room(2) + ",\"UL\":[" + user("p1", 0, "Anna") + "," +
                  user("b2", 1, "Bruno") + "]}");
    EXPECT_EQ(Plain(anna.game->ReadPush()),
              R"(SYNC_WATING_ROOM_USER_INFO {"RN":1,"RUI":[)" + user("p2", 1, "Bruno") + "]}");
    bruno.chat->Send("UPDATE_USER_CHAT", bruno.RequestJson(R"("CT":1,"_msg":"hi","UN":"")"));
    EXPECT_EQ(anna.chat->ReadPush(), R"(SYNC_USER_CHAT {"CT":1,"NN":"Bruno","_msg":"hi"})");

    const std::string shorter =
        R"("RO":{"GK":40,"GT":180,"GRW":40,"TB":false,"TC":false,"SPW":false,"SPWT":0,"D":0})";
    EXPECT_EQ(anna.CallGame("ANS_CHANGE_WAITING_ROOM_INFO", R"("RN":1,"eMI":0,"MI":63,)" + shorter),
              R"({"RS":0})");
    EXPECT_EQ(
        bruno.game->ReadPush(),
        R"(SYNC_CHANGE_WAITING_ROOM_INFO {"RN":1,"RT":"Anna","eMI":0,"MI":63,)" + shorter + ",\"AO\":0}");

    // A first count is called off, a second one runs out.
    anna.SendToGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
    for (GameClient* each : {&anna, &bruno})
        EXPECT_EQ(each->game->ReadPush(), "SYNC_GAME_START_GAME_COUNT {}");
    bruno.SendToGame("UPDATE_GAME_START_CANCEL", "\"RN\":1");  // it isn't his
    EXPECT_TRUE(bruno.game->HasNoPush());
    anna.SendToGame("UPDATE_GAME_START_CANCEL", "\"RN\":1");
    for (GameClient* each : {&anna, &bruno})
        EXPECT_EQ(each->game->ReadPush(), R"(SYNC_GAME_START_CANCEL {"Reason":0})");
    anna.SendToGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
    for (GameClient* each : {&anna, &bruno}) {
        EXPECT_EQ(each->game->ReadPush(), "SYNC_GAME_START_GAME_COUNT {}");
        each->SendToGame("UPDATE_GAME_START", "\"RN\":1");
    }
    const std::string kit =
        R"("BID":[1110000005,1110000011,1110000006,1110000007,1110000008,0,0,0,0],"CID":1131000014})";
    const std::string start = R"(SYNC_GAME_START {"MI":63,"eMI":0,"T":0,"GI":0,"GCI":0,"UED":[{"UKey":")";
    EXPECT_EQ(Plain(anna.game->ReadPush()), start + "a1\"," + kit + ",{\"UKey\":\"p2\"," + kit + "]}");
    EXPECT_EQ(Plain(bruno.game->ReadPush()), start + "p1\"," + kit + ",{\"UKey\":\"b2\"," + kit + "]}");
    const std::string match =
        R"("roomID":1,"nickName":"x","team":0,"MT":0,"mapIndex":63,"characterID":1131000014,"CurRoomUserCount":0)";
    EXPECT_EQ(anna.CallGame("ANS_LOGIN", match),
              R"({"RS":0,"loginResult":true,"mapIndex":63,"team":0,"modeType":0,"loadEndUser":[]})");
    EXPECT_EQ(bruno.CallGame("ANS_LOGIN", match),
              R"({"RS":0,"loginResult":true,"mapIndex":63,"team":1,"modeType":0,"loadEndUser":[]})");

    bruno.SendToGame("UPDATE_PLAYER_POS_STATE", "\"state\":3");
    EXPECT_EQ(anna.game->ReadPush(), R"(SYNC_PLAYER_POS_STATE {"charIndex":8,"state":3})");
    EXPECT_TRUE(anna.game->HasNoPush() && bruno.game->HasNoPush());
    EXPECT_EQ(TakeLog(), std::vector<std::string>());
}

TEST_F(RoomsAndChat, TwoWhoWantAQuickMatchAtTheSameTimeMeet) {
    GameClient anna(port, "Anna"), bruno(port, "Bruno"), clara(port, "Clara");
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");  // her last match was for pistols
    bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    anna.CallGame("ANS_CHANGE_WAITING_ROOM_INFO",
                  R"("RN":1,"eMI":0,"MI":63,"RO":{"GK":20,"GT":300,"GRW":1,"SPW":true})");
    anna.SendToGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
    for (GameClient* each : {&anna, &bruno}) each->SendToGame("UPDATE_GAME_START", "\"RN\":1");
    while (!anna.game->ReadPush().starts_with("SYNC_GAME_START ")) {
    }
    anna.SendToGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    for (auto* line : {&bruno.game, &bruno.lobby}) line->reset();  // with him she would play on as before

    auto first = std::async(std::launch::async, [&] { return clara.CallGame("ANS_QUICK_JOIN"); });
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    const std::string second = anna.CallGame("ANS_QUICK_JOIN");
    EXPECT_EQ(FindJsonValue(first.get(), "RS") + FindJsonValue(second, "RS"), "00");
    const std::string rooms = anna.CallGame("ANS_ROOM_LIST");
    EXPECT_EQ(FindJsonValue(rooms, "MC") + FindJsonValue(rooms, "SPW"), "2false");
}

TEST_F(RoomsAndChat, RoomsKeepTheirRules) {
    GameClient anna(port, "Anna"), bruno(port, "Bruno"), clara(port, "Clara");
    const auto code = [&](const std::string& answer) { return FindJsonValue(answer, "RS"); };
    EXPECT_EQ(code(anna.CallGame("ANS_QUICK_JOIN")), "2052");
    EXPECT_EQ(code(anna.CallGame("ANS_MAKE_ROOM", R"("PW":"1234567","AO":0)")), "2036");
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"123","AO":1)");
    EXPECT_EQ(code(bruno.CallGame("ANS_JOIN_ROOM", R"("RN":2,"PW":"")")), "7");
    EXPECT_EQ(code(bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")")), "4");
    EXPECT_EQ(code(bruno.CallGame("ANS_QUICK_JOIN")), "2052") << "it is locked";
    EXPECT_EQ(code(anna.CallGame("ANS_CHANGE_WAITING_ROOM_PASSWORD", R"("RN":1,"PW":"123")")), "2039");
    EXPECT_EQ(code(anna.CallGame("ANS_CHANGE_WAITING_ROOM_PASSWORD", R"("RN":1,"PW":"")")), "0");
    EXPECT_EQ(code(bruno.CallGame("ANS_QUICK_JOIN")), "0");
    anna.game->ReadPush();

    const std::string rules = kRules;
    EXPECT_EQ(code(bruno.CallGame("ANS_CHANGE_WAITING_ROOM_INFO", R"("RN":1,"eMI":0,"MI":63,)" + rules)),
              "2032");
    EXPECT_EQ(code(clara.CallGame("ANS_CHANGE_WAITING_ROOM_INFO", R"("RN":1,"eMI":0,"MI":63,)" + rules)),
              "2040");
    for (const char* odd :
         {R"("RN":1,"eMI":0,"MI":64,)", R"("RN":1,"eMI":6,"MI":63,)", R"("RN":1,"eMI":-1,"MI":63,)"})
        EXPECT_EQ(code(anna.CallGame("ANS_CHANGE_WAITING_ROOM_INFO", odd + rules)), "2006") << odd;

    // With an observer there is nobody to play against, and no raid, which nobody can watch.
    bruno.SendToGame("UPDATE_CHANGE_TEAM", R"("RN":1,"TI":2)");
    EXPECT_EQ(bruno.game->ReadPush(),
              "SYNC_CHANGE_TEAM {\"RN\":1,\"TI\":2,\"UKey\":\"" + bruno.userKey + "\"}");
    EXPECT_EQ(anna.game->ReadPush(), R"(SYNC_CHANGE_TEAM {"RN":1,"TI":2,"UKey":"p2"})");
    anna.SendToGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
    EXPECT_EQ(anna.game->ReadPush(), R"(SYNC_GAME_START_CANCEL {"Reason":3})");
    EXPECT_EQ(code(anna.CallGame("ANS_CHANGE_WAITING_ROOM_INFO", R"("RN":1,"eMI":14,"MI":75,)" + rules)),
              "2041");
    EXPECT_EQ(code(anna.CallGame("ANS_CHANGE_ROOM_ALLOW_TYPE", R"("RN":1,"RAT":0,"AF":0)")), "2041");
    bruno.SendToGame("UPDATE_CHANGE_TEAM", R"("RN":1,"TI":1)");
    bruno.game->ReadPush();
    anna.game->ReadPush();

    // Who is lost in the middle of a count ends it; the next one becomes master.
    anna.SendToGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
    bruno.game->ReadPush();
    EXPECT_EQ(code(clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")")), "8");
    anna.game.reset();
    EXPECT_EQ(bruno.game->ReadPush(), R"(SYNC_GAME_START_CANCEL {"Reason":1})");
    EXPECT_EQ(bruno.game->ReadPush(),
              "SYNC_LEAVE_WAITING_ROOM {\"RN\":1,\"UKey\":\"p1\",\"RMU\":\"" + bruno.userKey + "\"}");
    EXPECT_TRUE(bruno.game->ReadPush().starts_with(R"(SYNC_CHANGE_WAITING_ROOM_INFO {"RN":1,"RT":"Bruno")"));
    EXPECT_EQ(code(bruno.CallGame("ANS_CHANGE_WAITING_ROOM_INFO", R"("RN":1,"eMI":14,"MI":75,)" + rules)),
              "0");
    EXPECT_EQ(bruno.game->ReadPush(), R"(SYNC_CHANGE_ROOM_ALLOW_TYPE {"RAT":0,"AF":0})")
        << "nobody can watch it";
    EXPECT_EQ(code(bruno.CallGame("ANS_CHANGE_WAITING_ROOM_INFO", R"("RN":1,"eMI":0,"MI":63,)" + rules)),
              "0");
    bruno.game->ReadPush();  // raiders are all in one team
    EXPECT_EQ(bruno.game->ReadPush(), R"(SYNC_CHANGE_ROOM_ALLOW_TYPE {"RAT":0,"AF":1})") << "as she wished";
    bruno.SendToGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    EXPECT_EQ(FindJsonValue(bruno.CallGame("ANS_ROOM_LIST"), "RC"), "0");
}

TEST_F(RoomsAndChat, ChatReachesWhomItIsMeantFor) {
    GameClient anna(port, "Anna"), bruno(port, "Bruno"), clara(port, "Clara");
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    const auto say = [&](GameClient& who, int kind, const std::string& line, const std::string& to = "") {
        who.chat->Send("UPDATE_USER_CHAT", who.RequestJson("\"CT\":" + std::to_string(kind) + ",\"_msg\":\"" +
                                                           line + "\",\"UN\":\"" + to + "\""));
    };
    say(bruno, 0, "lobby");  // a bad line may bring both at once
    say(bruno, 4, "psst", "anna");
    EXPECT_EQ(clara.chat->ReadPush(), R"(SYNC_USER_CHAT {"CT":0,"NN":"Bruno","_msg":"lobby"})");
    EXPECT_EQ(anna.chat->ReadPush(), R"(SYNC_USER_CHAT {"CT":4,"NN":"Bruno","_msg":"psst"})");
    say(bruno, 4, "psst", "Nobody");
    EXPECT_TRUE(bruno.chat->ReadPush().starts_with(R"(SYNC_USER_CHAT {"CT":5,"NN":"")")) << "he is told";
    say(bruno, 5, "I am the system");
    say(bruno, 0, std::string(51, 'x'));
    say(bruno, 1, "no room");
    for (GameClient* each : {&anna, &bruno, &clara}) EXPECT_TRUE(each->chat->HasNoPush());
}

// He is back, still loads, and the others have left: his place is where he is.
TEST_F(OfflineHost, AQuickMatchFromTheRoomThatKeepsHisPlaceStaysThere) {
    TestPlayer anna(*this, "Anna");
    auto bruno = std::make_unique<TestPlayer>(*this, "Bruno");
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    bruno->CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    anna.CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
    for (TestPlayer* each : {&anna, bruno.get()}) each->CallGame("UPDATE_GAME_START", "\"RN\":1");
    bruno.reset();
    bruno = std::make_unique<TestPlayer>(*this, "Bruno");
    EXPECT_EQ(TestHost::FindJsonValue(bruno->CallGame("ANS_QUICK_JOIN"), "MC"), "2");
    anna.CallGame("UPDATE_EXIT_WORLD");
    EXPECT_EQ(TestHost::FindJsonValue(bruno->CallGame("ANS_QUICK_JOIN"), "MC"), "1");
}

TEST_F(OfflineHost, WhoWantsToFightHisFriendsAfterARaidMeetsThemInTwoTeams) {
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
    const auto change = [&](const char* mode) {
        anna.CallGame("ANS_CHANGE_WAITING_ROOM_INFO",
                      mode + std::string(R"("RN":1,"RO":{"GK":40,"GT":300,"GRW":3})"));
        return bruno.LastPush("SYNC_CHANGE_TEAM");
    };
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    change(R"("eMI":14,"MI":75,)");
    bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    EXPECT_EQ(change(R"("eMI":0,"MI":63,)"),
              "SYNC_CHANGE_TEAM {\"RN\":1,\"TI\":1,\"UKey\":\"" + bruno.userKey + "\"}");
}

struct QuickMatch : OfflineHost {
    static std::string Search(TestPlayer& who, const char* field) {  // he looks for a moment
        EXPECT_THROW(who.CallGame("ANS_QUICK_JOIN"), host::RetryLater);
        who.host.Advance(2);
        return TestHost::FindJsonValue(who.CallGame("ANS_QUICK_JOIN"), field);
    }
};

TEST_F(QuickMatch, WhoWarmsUpAloneIsWaitedForByTheNextWhoWantsAMatch) {
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno"), clara(*this, "Clara");
    const auto search = [&](TestPlayer& who) { return Search(who, "RS"); };
    {
        TestPlayer dora(*this, "Dora");
        EXPECT_EQ(search(dora), "2052");
    }
    EXPECT_EQ(search(anna), "2052") << "who has gone wants none any more";
    const auto looks = [&] { return TestHost::FindJsonValue(anna.CallGame("ANS_ROOM_LIST"), "RT"); };
    for (const double pause : {3, 20, 3}) Advance(pause), looks();  // her line was dead for a while
    EXPECT_EQ(search(bruno), "0") << "he waits where she finds him";
    EXPECT_EQ(looks(), "Bruno") << "her client looks there";
    bruno.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    Advance(100);  // her phone rings
    EXPECT_EQ(looks(), "");
    EXPECT_EQ(search(clara), "0") << "she still looks";
    EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame("ANS_QUICK_JOIN"), "MC"), "2");

    for (TestPlayer* each : {&anna, &clara}) each->CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    looks();
    EXPECT_EQ(search(bruno), "2052") << "she only looks at the list";
}

TEST_F(QuickMatch, NobodyIsLedAgainAndAgainToAnOwnerWhoDoesntStart) {
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
    const auto mark = [](TestPlayer& who) {
        return TestHost::FindJsonValue(who.CallGame("ANS_ROOM_LIST"), "GST");
    };
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    const auto visit = [&](TestPlayer& who, int times, double stays) {
        for (int time = 0; time < times; ++time) {
            EXPECT_EQ(mark(who), "2");
            EXPECT_EQ(TestHost::FindJsonValue(who.CallGame("ANS_QUICK_JOIN"), "RT"), "Anna")
                << "it is the only room";
            Advance(stays);
            who.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
        }
    };
    visit(bruno, 4, 10);  // nobody else is here
    TestPlayer clara(*this, "Clara"), dora(*this, "Dora");
    visit(clara, 4, 5);  // she only changes her settings
    visit(clara, 2, 10);
    EXPECT_EQ(Search(bruno, "RS"), "2052");
    EXPECT_EQ(mark(bruno), "0") << "nor is he asked to go there";
    EXPECT_EQ(Search(clara, "RT"), "Clara") << "he will find her";
    clara.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":2");
    FakeConnection annas("buddyhub"), claras("buddyhub");
    anna.Call(annas, "ANS_LOGIN", R"("NN":"Anna")");
    clara.Call(claras, "ANS_LOGIN", R"("NN":"Clara")");
    anna.Call(annas, "ANS_REQUEST_BUDDY", R"("NN":"Clara")");
    clara.Call(claras, "ANS_PROCESS_BUDDY_REQUEST", R"("NN":"Anna","R":1)");
    EXPECT_EQ(mark(clara), "2") << "a friend waits for her";
    for (FakeConnection* line : {&annas, &claras}) hubs->OnDisconnected(*line);

    dora.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    anna.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    EXPECT_EQ(mark(bruno) + mark(anna), "22") << "Dora may start";
}

TEST_F(OfflineHost, ALineASecondIsHeard) {
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
    FakeConnection hers("lobbychathub"), his("lobbychathub");
    anna.Call(hers, "ANS_LOBBY_CHAT_LOGIN", R"("NN":"Anna")");
    bruno.Call(his, "ANS_LOBBY_CHAT_LOGIN", R"("NN":"Bruno")");
    for (int second = 0; second < 100; ++second) {
        anna.Call(hers, "UPDATE_USER_CHAT", R"("CT":0,"_msg":"hi")");
        Advance(1);
    }
    EXPECT_EQ(his.pushes.size(), 100u);
    for (FakeConnection* line : {&hers, &his}) hubs->OnDisconnected(*line);
}

TEST_F(OfflineHost, WhoWhispersToSomebodyWithoutALineIsTold) {
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
    FakeConnection hers("lobbychathub");
    anna.Call(hers, "ANS_LOBBY_CHAT_LOGIN", R"("NN":"Anna")");
    anna.Call(hers, "UPDATE_USER_CHAT", R"("CT":4,"_msg":"psst","UN":"Bruno")");
    ASSERT_EQ(hers.pushes.size(), 1u);
    EXPECT_TRUE(hers.pushes[0].starts_with(R"(SYNC_USER_CHAT {"CT":5,"NN":"")"));
    hubs->OnDisconnected(hers);
}

}  // namespace
