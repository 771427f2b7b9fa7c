// Rooms and chat: all messages of two players who meet in a room and start a match, over real connections.
#include <future>

#include "client/net/protocol/room_protocol.h"
#include "host/bonus.h"
#include "tests/host/offline_host.h"

namespace {

using HostChat = OfflineHost;
using HostRoomRules = OfflineHost;

// Checks what the host answers and pushes by comparing whole JSON texts, so a changed field, order
// or number shows up. The tests on this fixture run a real host from TestHost and reach it with
// raw connections or GameClient. Pushes wait in order on their connection, so a test must read or
// skip the earlier ones before it can check a later one. The tests on OfflineHost at the end call
// the hubs directly and move the clock themselves, which makes a hundred seconds cheap.
struct RoomsAndChat : TestHost {
    // A JSON fragment without outer braces, so it can end the description of a room as well as a
    // request. It holds the rules that a new room is expected to have; GK 40 and GT 300 are also
    // the defaults of mode 0 in the test tables.
    static constexpr auto kRules =
        R"("RO":{"GK":40,"GT":300,"GRW":40,"TB":false,"TC":false,"SPW":false,"SPWT":0,"D":0})";

    // Random keys, and the short names that Shorten() replaces them with.
    std::vector<std::pair<std::string, std::string>> shortNames;

    // The events depend on the date, so the expected text is computed for the current local time
    // and can't be written out like the rest of the lobby answer.
    static std::string BonusEvents() {
        std::string json;
        for (const auto& event : host::Bonus(engine::Date::LocalNow()).events)
            json += (json.empty() ? "[" : ",") + engine::ToJson(event);
        return json + "]";
    }
    // Replaces random keys, for example Anna's by "a1" and Bruno's by "b2".
    std::string Shorten(std::string text) const {
        // An empty key is skipped because find() would match it at position 0 again and again. The
        // search starts over after each replacement, so a short name must not contain the key it
        // stands for.
        for (const auto& [key, name] : shortNames)
            for (std::size_t at; !key.empty() && (at = text.find(key)) != text.npos;)
                text.replace(at, key.size(), name);
        return text;
    }
};

TEST_F(RoomsAndChat, ANewPlayerEntersTheLobby) {
    RawClient auth(port, "AuthHub"), lobby(port, "LobbyHub");
    const std::string device = R"({"UKey":"","H":0,"Platform":1,"UDID":"dev-anna"})";
    // The device is asked about before its account exists, which gives code 106 and no key.
    EXPECT_EQ(auth.Call("ANS_CHECK_EXIST_GUEST", device), R"({"RS":106,"UKey":""})");
    const std::string key = FindJsonValue(auth.Call("ANS_CREATE_GUEST", device), "UKey");
    EXPECT_EQ(key.size(), 32u);
    const std::string signIn = auth.Call("ANS_GUEST_LOGIN", device), token = FindJsonValue(signIn, "Token");
    // Key and token are random and known only from this point, so they have to be registered
    // before Shorten() can make the answer comparable.
    shortNames = {{key, "a1"}, {token, "t-a"}};
    EXPECT_EQ(Shorten(signIn), R"({"RS":0,"UKey":"a1","Token":"t-a"})");
    // The brace stays open: a request either closes it at once or adds its own fields first.
    const std::string requestStart = "{\"UKey\":\"" + key + "\",\"H\":0";
    const std::string authEntry = auth.Call("ANS_XJ_AUTH_ENTER", requestStart + "}"),
                      lobbyToken = FindJsonValue(authEntry, "HashKey");
    shortNames.emplace_back(lobbyToken, "h-a");
    // NN is empty because the account has no nickname until the next request sets one. The same
    // answer carries the HashKey that the lobby asks for.
    EXPECT_EQ(Shorten(authEntry), R"({"RS":2505,"NN":"","HashKey":"h-a","BT":"","DebugMsg":""})");
    EXPECT_EQ(auth.Call("ANS_XJ_SET_NICKNAME", requestStart + R"(,"NN":"Anna"})"),
              R"({"RS":0,"DebugMsg":""})");
    const std::string hubs = host->Address() + "hub";
    EXPECT_EQ(auth.Call("ANS_GAME_CHANNEL_LIST", requestStart + "}"),
              R"({"RS":0,"ChList":[{"SvrGroup":1,"ChNum":1,"ChName":"Harbour","LobbyURL":")" + hubs +
                  R"(","GameURL":")" + hubs + R"(","ChatURL":")" + hubs + R"(","MU":0,"CCU":0,"State":0}]})");
    // Entering the lobby takes two proofs from two answers: the Token of the guest login and the
    // HashKey of the auth entry.
    const std::string entry = lobby.Call("ANS_XJ_LOBBY_ENTER", requestStart + ",\"XjToken\":\"" + token +
                                                                   "\",\"HashKey\":\"" + lobbyToken + "\"}");
    // IL gives the items of a new player their UIDs, and BPL refers to these by position. In bag
    // 0, UIDs 3 to 7 are the two rifles, the pistol, the knife and the grenade. Bags 1 to 3 hold
    // just a knife, and each has its own copy (UID 8, 9 and 10), which is why item 1110000007 is
    // listed four times.
    EXPECT_EQ(
        Shorten(entry),
        R"({"RS":0,"NN":"Anna","GI":{"LBP":0,"K":0,"D":0,"A":0,"CUID":1,"INM":1,"CU":""},"OD":{"GQ":0,"BM":255,"FE":0,"BT":0,"GBGM":0,"GS":0,"BMS":0,"AMS":0},"MD":[{"ID":1,"V":0,"IC":false},{"ID":2,"V":0,"IC":false}],"CSM":[],"BT":"","GD":[0,5000,100,0,0,3,0,0,0,0,0,0,0],"IL":[)"
        R"({"UID":1,"ID":1131000014,"C":1,"RemainTime":-1,"IA":true,"EH":-1},{"UID":2,"ID":1131000015,"C":1,"RemainTime":-1,"IA":true,"EH":-1},)"
        R"({"UID":3,"ID":1110000005,"C":1,"RemainTime":-1,"IA":true,"EH":-1},{"UID":4,"ID":1110000011,"C":1,"RemainTime":-1,"IA":true,"EH":-1},)"
        R"({"UID":5,"ID":1110000006,"C":1,"RemainTime":-1,"IA":true,"EH":-1},{"UID":6,"ID":1110000007,"C":1,"RemainTime":-1,"IA":true,"EH":-1},)"
        R"({"UID":7,"ID":1110000008,"C":1,"RemainTime":-1,"IA":true,"EH":-1},{"UID":8,"ID":1110000007,"C":1,"RemainTime":-1,"IA":true,"EH":-1},)"
        R"({"UID":9,"ID":1110000007,"C":1,"RemainTime":-1,"IA":true,"EH":-1},{"UID":10,"ID":1110000007,"C":1,"RemainTime":-1,"IA":true,"EH":-1}],)"
        R"("BPL":[{"Idx":0,"UID":[3,4,5,6,7,0,0,0,0]},{"Idx":1,"UID":[0,0,0,8,0,0,0,0,0]},{"Idx":2,"UID":[0,0,0,9,0,0,0,0,0]},{"Idx":3,"UID":[0,0,0,10,0,0,0,0,0]}],)"
        R"("SvrDT":"","SPT":0,"ES":)" +
            BonusEvents() + R"(,"VIP":0,"XjCode":0,"XjBalance":0,"XjTokenNew":"","DebugMsg":""})");
    EXPECT_EQ(lobby.Call("ANS_PACKAGE_INFO", requestStart + "}"),
              R"({"RS":0,"PC":[],"ICP":[],"LPT":621355968000000000})");
    // The time itself changes, so only its length is checked: "2020-01-01 00:00:00" has 19
    // characters.
    EXPECT_EQ(FindJsonValue(lobby.Call("ANS_SERVER_TIME", requestStart + "}"), "dt").size(), 19u);
    EXPECT_EQ(lobby.Call("ANS_INVENTORY_NEW_ITEM", requestStart + "}"), R"({"RS":0,"NewItemList":[]})");
    EXPECT_EQ(lobby.Call("ANS_USER_BLOB_DATA", requestStart + "}"), R"({"RS":0,"BSB":[4],"BPB":[0]})");
    EXPECT_EQ(lobby.Call("ANS_LATENCY_CHECK", requestStart + "}"), R"({"RS":0})");
    EXPECT_EQ(TakeLog(), std::vector<std::string>());
}

// This client knows only the public rules of the protocol, and shares no code with ours.
TEST_F(RoomsAndChat, AnIndependentClientCanUseTheServers) {
    // The path of the script is relative, so the test has to run in the folder that contains
    // tests/. Errors of the script are merged into its output, to appear in the message of a
    // failed check.
    const std::string command = "/usr/bin/python3 tests/host/other_client.py " + host->Address() + "hub 2>&1";
    std::string output;
    FILE* client = popen(command.c_str(), "r");
    // Reads until the script closes its end of the pipe. Lines longer than 511 characters arrive
    // in pieces and are joined again here.
    for (char text[512]; fgets(text, sizeof text, client);) output += text;
    // pclose() waits for the script and returns 0 only if it ended normally with exit code 0.
    EXPECT_EQ(pclose(client), 0) << output;
    // Position 0 means that the output starts with this text. The spaces after the colons are the
    // script's own JSON style, and "20" is the start of the year.
    EXPECT_EQ(output.find(R"({"RS": 0, "dt": "20)"), 0u) << output;
    // Exactly three lines are expected. Taking them also empties the log, otherwise the destructor
    // of TestHost would report them as failures.
    EXPECT_EQ(TakeLog(), std::vector<std::string>(3, "FUNC_ANS_SERVER_TIME can't be read"))
        << "the invalid requests of unknown clients aren't logged";
}

TEST_F(RoomsAndChat, TwoPlayersMeetInARoomAndStartAMatch) {
    GameClient anna(port, "Anna"), bruno(port, "Bruno");
    // Players see their own key, but others as "p" and a number: Bruno sees Anna as "p1", and she
    // sees him as "p2". Shorten() leaves those alone, so the texts below also prove that no
    // foreign key is sent.
    shortNames = {{anna.userKey, "a1"}, {bruno.userKey, "b2"}};
    const std::string info = std::string(R"(,"PW":"","HasPW":0,"AO":0,"AI":1,"PV":0,)") + kRules + "}";
    const auto room = [&](int players) {
        return R"({"RN":1,"RT":"Anna","eMI":0,"S":1,"OC":0,"MOC":4,"MC":)" + std::to_string(players) +
               R"(,"MMC":10,"MI":63)" + info;
    };
    // One number serves as team, seat and sign of the master. For example, user("b2", 1, "Bruno")
    // gives TI 1, SI 1 and RM false.
    const auto user = [](const char* key, int number, const char* name) {
        const std::string index = std::to_string(number), isMaster = number == 0 ? "true" : "false";
        return "{\"TI\":" + index + ",\"UKey\":\"" + key + "\",\"SI\":" + index +
               ",\"ST\":1,\"RM\":" + isMaster + ",\"NN\":\"" + name + "\",\"TE\":0,\"VIP\":0}";
    };

    EXPECT_EQ(anna.CallGame("ANS_ROOM_LIST"), R"({"RS":0,"RC":0,"RIL":[]})");
    EXPECT_EQ(Shorten(anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)")),
              R"({"RS":0,"RI":)" + room(1) + ",\"RUI\":" + user("a1", 0, "Anna") + "}");
    // The list describes the same room with other names than the room info does: the map is "Map"
    // here and "MI" there. MC is still 1, as Bruno hasn't joined yet.
    EXPECT_EQ(
        bruno.CallGame("ANS_ROOM_LIST"),
        R"({"RS":0,"RC":1,"RIL":[{"RN":1,"RT":"Anna","Mode":0,"ST":1,"MC":1,"MMC":10,"OC":0,"MOC":4,"Map":63,"HasPW":0,"SPW":false,"SPWT":0,"GST":2,"AO":0,"AI":1,"PV":0}]})");
    EXPECT_EQ(Shorten(bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")")),
              R"({"RS":0,"RI":)" + room(2) + ",\"UL\":[" + user("p1", 0, "Anna") + "," +
                  user("b2", 1, "Bruno") + "]}");
    // Anna already knows the room, so the push holds just the newcomer.
    EXPECT_EQ(Shorten(anna.game->ReadPush()),
              R"(SYNC_WATING_ROOM_USER_INFO {"RN":1,"RUI":[)" + user("p2", 1, "Bruno") + "]}");
    // Type 1 goes to the players in the sender's room. The name of the sender isn't in the
    // request; the host adds it.
    bruno.chat->Send("UPDATE_USER_CHAT", bruno.RequestJson(R"("CT":1,"_msg":"hi","UN":"")"));
    EXPECT_EQ(anna.chat->ReadPush(), R"(SYNC_USER_CHAT {"CT":1,"NN":"Bruno","_msg":"hi"})");

    // Differs from kRules in GT alone, 180 and not 300, so the push below can't pass with the old
    // rules.
    const std::string shorterMatch =
        R"("RO":{"GK":40,"GT":180,"GRW":40,"TB":false,"TC":false,"SPW":false,"SPWT":0,"D":0})";
    EXPECT_EQ(anna.CallGame("ANS_CHANGE_WAITING_ROOM_INFO", R"("RN":1,"eMI":0,"MI":63,)" + shorterMatch),
              R"({"RS":0})");
    // The master gets a plain answer, the other player the new rules as a push.
    EXPECT_EQ(bruno.game->ReadPush(),
              R"(SYNC_CHANGE_WAITING_ROOM_INFO {"RN":1,"RT":"Anna","eMI":0,"MI":63,)" + shorterMatch +
                  ",\"AO\":0}");

    // The first countdown is cancelled, the second one runs out.
    anna.SendToGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
    // The countdown is pushed to both, including the player who started it.
    for (GameClient* client : {&anna, &bruno})
        EXPECT_EQ(client->game->ReadPush(), "SYNC_GAME_START_GAME_COUNT {}");
    bruno.SendToGame("UPDATE_GAME_START_CANCEL", "\"RN\":1");  // only the master can do this
    // This has to be checked before Anna cancels, as her cancellation is pushed to Bruno too.
    EXPECT_TRUE(bruno.game->HasNoPush());
    anna.SendToGame("UPDATE_GAME_START_CANCEL", "\"RN\":1");
    // Reason 0 stands for a cancellation by the master. RoomsKeepTheirRules meets two others: 1
    // when a player disconnects, and 3 when there is no opponent.
    for (GameClient* client : {&anna, &bruno})
        EXPECT_EQ(client->game->ReadPush(), R"(SYNC_GAME_START_CANCEL {"Reason":0})");
    anna.SendToGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
    for (GameClient* client : {&anna, &bruno}) {
        EXPECT_EQ(client->game->ReadPush(), "SYNC_GAME_START_GAME_COUNT {}");
        // Both players ask for the start after they have seen the countdown. The start itself is
        // read after the loop, when both requests are sent.
        client->SendToGame("UPDATE_GAME_START", "\"RN\":1");
    }
    // These are the items of bag 0 from the lobby entry, now by item ID and not by UID, and the
    // first character. Both players are new, so they have the same ones.
    const std::string loadout =
        R"("BID":[1110000005,1110000011,1110000006,1110000007,1110000008,0,0,0,0],"CID":1131000014})";
    const std::string start = R"(SYNC_GAME_START {"MI":63,"eMI":0,"T":0,"GI":0,"GCI":0,"UED":[{"UKey":")";
    EXPECT_EQ(Shorten(anna.game->ReadPush()),
              start + "a1\"," + loadout + ",{\"UKey\":\"p2\"," + loadout + "]}");
    // The order of the players is the same for both receivers; what differs is whose key is
    // replaced by a "p" number.
    EXPECT_EQ(Shorten(bruno.game->ReadPush()),
              start + "p1\"," + loadout + ",{\"UKey\":\"b2\"," + loadout + "]}");
    // Both players send team 0 and the nickname "x". Bruno is still answered with team 1, so the
    // host goes by the room and not by what the client claims.
    const std::string match =
        R"("roomID":1,"nickName":"x","team":0,"MT":0,"mapIndex":63,"characterID":1131000014,"CurRoomUserCount":0)";
    EXPECT_EQ(anna.CallGame("ANS_LOGIN", match),
              R"({"RS":0,"loginResult":true,"mapIndex":63,"team":0,"modeType":0,"loadEndUser":[]})");
    EXPECT_EQ(bruno.CallGame("ANS_LOGIN", match),
              R"({"RS":0,"loginResult":true,"mapIndex":63,"team":1,"modeType":0,"loadEndUser":[]})");

    bruno.SendToGame("UPDATE_PLAYER_POS_STATE", "\"state\":3");
    // Bruno sends no index of his own. The host adds charIndex, which tells the receiver who has
    // moved.
    EXPECT_EQ(anna.game->ReadPush(), R"(SYNC_PLAYER_POS_STATE {"charIndex":8,"state":3})");
    // Bruno doesn't get his own state back.
    EXPECT_TRUE(anna.game->HasNoPush() && bruno.game->HasNoPush());
    EXPECT_EQ(TakeLog(), std::vector<std::string>());
}

TEST_F(RoomsAndChat, TwoPlayersWhoSearchAtTheSameTimeMeet) {
    GameClient anna(port, "Anna"), bruno(port, "Bruno"), clara(port, "Clara");
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");  // Anna's last match allows only pistols
    bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    anna.CallGame("ANS_CHANGE_WAITING_ROOM_INFO",
                  R"("RN":1,"eMI":0,"MI":63,"RO":{"GK":20,"GT":300,"GRW":1,"SPW":true})");
    anna.SendToGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
    for (GameClient* client : {&anna, &bruno}) client->SendToGame("UPDATE_GAME_START", "\"RN\":1");
    // Skips the pushes about joining and the countdown. The space at the end matters: without it,
    // SYNC_GAME_START_GAME_COUNT would end the loop too early.
    while (!anna.game->ReadPush().starts_with("SYNC_GAME_START ")) {
    }
    anna.SendToGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    for (auto* connection : {&bruno.game, &bruno.lobby})
        connection->reset();  // otherwise she would get a room with the same rules again, for both of them

    // A search alone isn't answered at once, so Clara's needs its own thread. Without
    // launch::async it could be put off until get(), after Anna's search, and the two wouldn't
    // overlap.
    auto firstAnswer = std::async(std::launch::async, [&] { return clara.CallGame("ANS_QUICK_JOIN"); });
    // Gives Clara's request time to arrive, so that Anna is the second to search.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    const std::string secondAnswer = anna.CallGame("ANS_QUICK_JOIN");
    // get() waits for Clara's answer. Two successful codes "0" are joined to "00".
    EXPECT_EQ(FindJsonValue(firstAnswer.get(), "RS") + FindJsonValue(secondAnswer, "RS"), "00");
    const std::string rooms = anna.CallGame("ANS_ROOM_LIST");
    // Two players in the first room of the list show that they met, and SPW false that Anna's
    // pistol rules weren't carried over. The search for "MC" doesn't stop at "MMC", because the
    // opening quote is part of what is searched.
    EXPECT_EQ(FindJsonValue(rooms, "MC") + FindJsonValue(rooms, "SPW"), "2false");
}

TEST_F(RoomsAndChat, RoomsKeepTheirRules) {
    GameClient anna(port, "Anna"), bruno(port, "Bruno"), clara(port, "Clara");
    const auto code = [&](const std::string& answer) { return FindJsonValue(answer, "RS"); };
    EXPECT_EQ(code(anna.CallGame("ANS_QUICK_JOIN")), "2052");  // eRtn_Room_User_Go_To_Training
    // Seven characters are too long; the three of the next request are accepted.
    EXPECT_EQ(code(anna.CallGame("ANS_MAKE_ROOM", R"("PW":"1234567","AO":0)")),
              "2036");  // eRtn_Room_Password_Len_Error
    // AO 1 allows observers. The end of this test depends on it, when the room comes back from a
    // raid.
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"123","AO":1)");
    EXPECT_EQ(code(bruno.CallGame("ANS_JOIN_ROOM", R"("RN":2,"PW":"")")), "7");  // eRtn_JoinRoom_EmptyRoom
    EXPECT_EQ(code(bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")")),
              "4");  // eRtn_JoinRoom_WrongPassword
    EXPECT_EQ(code(bruno.CallGame("ANS_QUICK_JOIN")), "2052") << "quick join led to a room with a password";
    EXPECT_EQ(code(anna.CallGame("ANS_CHANGE_WAITING_ROOM_PASSWORD", R"("RN":1,"PW":"123")")),
              "2039");  // eRtn_Room_Password_Not_Changes
    EXPECT_EQ(code(anna.CallGame("ANS_CHANGE_WAITING_ROOM_PASSWORD", R"("RN":1,"PW":"")")), "0");
    // The same request failed while the room had a password, so removing the password is what
    // opened it.
    EXPECT_EQ(code(bruno.CallGame("ANS_QUICK_JOIN")), "0");
    // Drops the push about Bruno's arrival, so that the later reads find what they expect.
    anna.game->ReadPush();

    const std::string rules = kRules;
    EXPECT_EQ(code(bruno.CallGame("ANS_CHANGE_WAITING_ROOM_INFO", R"("RN":1,"eMI":0,"MI":63,)" + rules)),
              "2032");  // eRtn_User_is_Not_RoomMaster
    // Bruno is in the room but isn't its master, while Clara isn't in it at all; the codes tell
    // these cases apart.
    EXPECT_EQ(code(clara.CallGame("ANS_CHANGE_WAITING_ROOM_INFO", R"("RN":1,"eMI":0,"MI":63,)" + rules)),
              "2040");  // eRtn_Room_Not_Your_Room
    // Each text has one wrong value: map 64 isn't in the tables, mode 6 is there without UseMode,
    // and mode -1 doesn't exist.
    for (const char* invalidRules :
         {R"("RN":1,"eMI":0,"MI":64,)", R"("RN":1,"eMI":6,"MI":63,)", R"("RN":1,"eMI":-1,"MI":63,)"})
        EXPECT_EQ(code(anna.CallGame("ANS_CHANGE_WAITING_ROOM_INFO", invalidRules + rules)), "2006")
            << invalidRules;

    // If one of two players observes, there is nobody to play against. A raid can't be observed.
    bruno.SendToGame("UPDATE_CHANGE_TEAM", R"("RN":1,"TI":2)");
    // TI 2 makes Bruno an observer. He gets the push as well, with his own key, while Anna's names
    // him "p2".
    EXPECT_EQ(bruno.game->ReadPush(),
              "SYNC_CHANGE_TEAM {\"RN\":1,\"TI\":2,\"UKey\":\"" + bruno.userKey + "\"}");
    EXPECT_EQ(anna.game->ReadPush(), R"(SYNC_CHANGE_TEAM {"RN":1,"TI":2,"UKey":"p2"})");
    anna.SendToGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
    EXPECT_EQ(anna.game->ReadPush(), R"(SYNC_GAME_START_CANCEL {"Reason":3})");
    EXPECT_EQ(code(anna.CallGame("ANS_CHANGE_WAITING_ROOM_INFO", R"("RN":1,"eMI":14,"MI":75,)" + rules)),
              "2041");  // eRtn_Room_Exist_Observer
    // Like the change to a raid, forbidding observers is refused while somebody observes.
    EXPECT_EQ(code(anna.CallGame("ANS_CHANGE_ROOM_ALLOW_TYPE", R"("RN":1,"RAT":0,"AF":0)")),
              "2041");  // eRtn_Room_Exist_Observer
    bruno.SendToGame("UPDATE_CHANGE_TEAM", R"("RN":1,"TI":1)");
    // Both pushes about Bruno's return to team 1 are dropped here.
    bruno.game->ReadPush();
    anna.game->ReadPush();

    // A player who disconnects during the countdown ends it. The other one becomes the master.
    anna.SendToGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
    bruno.game->ReadPush();
    EXPECT_EQ(code(clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")")),
              "8");  // eRtn_JoinRoom_Already_Started
    // Only the connection to the game hub ends; this is enough to lose the place in the room. Her
    // unread countdown push goes with it.
    anna.game.reset();
    EXPECT_EQ(bruno.game->ReadPush(), R"(SYNC_GAME_START_CANCEL {"Reason":1})");
    // The pushes come in this order: the end of the countdown, then who left and who is the master
    // now (RMU), then the room under its new name.
    EXPECT_EQ(bruno.game->ReadPush(),
              "SYNC_LEAVE_WAITING_ROOM {\"RN\":1,\"UKey\":\"p1\",\"RMU\":\"" + bruno.userKey + "\"}");
    EXPECT_TRUE(bruno.game->ReadPush().starts_with(R"(SYNC_CHANGE_WAITING_ROOM_INFO {"RN":1,"RT":"Bruno")"));
    EXPECT_EQ(code(bruno.CallGame("ANS_CHANGE_WAITING_ROOM_INFO", R"("RN":1,"eMI":14,"MI":75,)" + rules)),
              "0");
    EXPECT_EQ(bruno.game->ReadPush(), R"(SYNC_CHANGE_ROOM_ALLOW_TYPE {"RAT":0,"AF":0})")
        << "a raid can be observed";
    EXPECT_EQ(code(bruno.CallGame("ANS_CHANGE_WAITING_ROOM_INFO", R"("RN":1,"eMI":0,"MI":63,)" + rules)),
              "0");
    bruno.game->ReadPush();  // the new distribution of the teams
    EXPECT_EQ(bruno.game->ReadPush(), R"(SYNC_CHANGE_ROOM_ALLOW_TYPE {"RAT":0,"AF":1})")
        << "observers aren't allowed again, as the first master wanted";
    bruno.SendToGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    EXPECT_EQ(FindJsonValue(bruno.CallGame("ANS_ROOM_LIST"), "RC"), "0");
}

// Anna is in a room while Bruno and Clara stay in the lobby, so the types of messages have
// different audiences.
TEST_F(RoomsAndChat, MessagesReachTheRightPlayers) {
    GameClient anna(port, "Anna"), bruno(port, "Bruno"), clara(port, "Clara");
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    const auto say = [&](GameClient& sender, int type, const std::string& text,
                         const std::string& receiver = "") {
        sender.chat->Send("UPDATE_USER_CHAT",
                          sender.RequestJson("\"CT\":" + std::to_string(type) + ",\"_msg\":\"" + text +
                                             "\",\"UN\":\"" + receiver + "\""));
    };
    say(bruno, 0, "lobby");  // a slow connection can deliver both together
    say(bruno, 4, "psst", "anna");
    // Type 0 goes to the lobby. Anna's first push is the whisper, so she didn't get this one in
    // her room.
    EXPECT_EQ(clara.chat->ReadPush(), R"(SYNC_USER_CHAT {"CT":0,"NN":"Bruno","_msg":"lobby"})");
    // Bruno wrote "anna" in small letters: names are matched without regard to case.
    EXPECT_EQ(anna.chat->ReadPush(), R"(SYNC_USER_CHAT {"CT":4,"NN":"Bruno","_msg":"psst"})");
    say(bruno, 4, "psst", "Nobody");
    EXPECT_TRUE(bruno.chat->ReadPush().starts_with(R"(SYNC_USER_CHAT {"CT":5,"NN":"")"))
        << "he isn't told that there is no such player";
    // The next three messages are dropped without an answer: type 5 is for messages of the host,
    // 51 characters are too many, and Bruno is in no room that type 1 could reach.
    say(bruno, 5, "I am the system");
    say(bruno, 0, std::string(51, 'x'));
    say(bruno, 1, "no room");
    // Also shows that Bruno got no copies of his own messages, and that Clara didn't get the
    // whisper.
    for (GameClient* client : {&anna, &bruno, &clara}) EXPECT_TRUE(client->chat->HasNoPush());
}

TEST_F(HostRoomRules, ChangingFromARaidToAnotherModeFormsTwoTeams) {
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
    const auto change = [&](const char* mode) {
        anna.CallGame("ANS_CHANGE_WAITING_ROOM_INFO",
                      mode + std::string(R"("RN":1,"RO":{"GK":40,"GT":300,"GRW":3})"));
        return bruno.LastPush("SYNC_CHANGE_TEAM");
    };
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    // The result isn't used, as Bruno joins only afterwards, when the room is already a raid.
    change(R"("eMI":14,"MI":75,)");
    bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    // TI 1 puts Bruno against Anna once the mode has two teams.
    EXPECT_EQ(change(R"("eMI":0,"MI":63,)"),
              "SYNC_CHANGE_TEAM {\"RN\":1,\"TI\":1,\"UKey\":\"" + bruno.userKey + "\"}");
}

TEST_F(HostChat, OneMessagePerSecondIsAllowed) {
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
    FakeConnection annasChat("lobbychathub"), brunosChat("lobbychathub");
    anna.Call(annasChat, "ANS_LOBBY_CHAT_LOGIN", R"("NN":"Anna")");
    bruno.Call(brunosChat, "ANS_LOBBY_CHAT_LOGIN", R"("NN":"Bruno")");
    for (int second = 0; second < 100; ++second) {
        // The messages are exactly one second apart, the closest that must still pass, and none of
        // the 100 may be lost.
        anna.Call(annasChat, "UPDATE_USER_CHAT", R"("CT":0,"_msg":"hi")");
        Advance(1);
    }
    EXPECT_EQ(brunosChat.pushes.size(), 100u);
    // The connections are local and end before the hubs do, so the hubs have to let go of them
    // first.
    for (FakeConnection* connection : {&annasChat, &brunosChat}) hubs->OnDisconnected(*connection);
}

TEST_F(HostChat, WhisperingToAPlayerWithoutAChatConnectionIsAnswered) {
    // Bruno exists and is signed in, unlike "Nobody" above, but has no line that could take the
    // whisper.
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
    FakeConnection annasChat("lobbychathub");
    anna.Call(annasChat, "ANS_LOBBY_CHAT_LOGIN", R"("NN":"Anna")");
    anna.Call(annasChat, "UPDATE_USER_CHAT", R"("CT":4,"_msg":"psst","UN":"Bruno")");
    // An ASSERT, because the next line reads the first push and must not run without one.
    ASSERT_EQ(annasChat.pushes.size(), 1u);
    EXPECT_TRUE(annasChat.pushes[0].starts_with(R"(SYNC_USER_CHAT {"CT":5,"NN":"")"));
    hubs->OnDisconnected(annasChat);
}

}  // namespace
