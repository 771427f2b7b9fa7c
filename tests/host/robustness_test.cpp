// Invalid requests, sign-ins on several devices, damaged accounts, a full disk, and servers that are killed.
#include <signal.h>
#include <sys/wait.h>

#include <regex>
#include <thread>

#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/item_protocol.h"
#include "client/net/protocol/mail_protocol.h"
#include "client/net/protocol/raid_protocol.h"
#include "client/net/protocol/room_protocol.h"
#include "client/net/protocol/shop_protocol.h"
#include "client/net/protocol/zombie_raid_protocol.h"
#include "tests/host/full_disk.h"
#include "tests/host/offline_host.h"

namespace {

using HostRobustness = TestHost;
using LogLines = std::vector<std::string>;

// Each case misbehaves in one way, often several times, and must leave exactly one line in the
// log. In between, Anna's requests show that the servers still work for others.
TEST_F(HostRobustness, InvalidRequestsAreRefusedAndLoggedOnce) {
    LobbyClient anna(port, "Anna"), mallory(port, "Mallory");
    // Carries Anna's key, but is sent over Mallory's connection below.
    const std::string annasRequest = anna.RequestJson();
    struct {
        const char* description;
        std::function<void()> sendRequest;
        const char* expectedLog;
    } const cases[] = {
        {"another player's key",
         [&] {
             // Every attempt gets the same refusal, but only the first may be logged. The
             // different method below must not add a line either.
             for (int i = 0; i < 3; ++i)
                 EXPECT_EQ(mallory.lobby->Call("ANS_USER_PROFILE", annasRequest),
                           R"({"RS":2503})");  // eRtn_Req_UKey_OutUKey_Not_Same
             mallory.lobby->Send("UPDATE_CHANGE_BAGPACK", anna.RequestJson("\"Idx\":3"));
         },
         "FUNC_ANS_USER_PROFILE has another player's key"},
        {"another player's key at the game hub",
         [&] {
             // The constructor does the whole handshake, so a refusal at any of its steps shows up
             // as an exception. The type is left open because the JSON library throws its own.
             EXPECT_THROW(RawClient(port, "GameHub", "&ukey=" + anna.userKey + "&nick=Mallory"),
                          std::exception);
         },
         "a client that isn't in the lobby asked for the game hub"},
        {"a message that can't be parsed",
         [&] {
             RawClient client(port, "LobbyHub");
             // In turn: nothing at all, an object that is cut off, a list instead of an object, a
             // number as the key, and a number far beyond the range of integers.
             for (const char* text : {"", "{", "[]", R"({"UKey":7})", R"({"UKey":"x","LUID":1e99})"})
                 EXPECT_EQ(client.Call("ANS_MAILBOX_LIST", text), R"({"RS":2506})") << text;
         },
         "FUNC_ANS_MAILBOX_LIST can't be read"},
        {"a frame that isn't a call",
         [&] {
             RawClient client(port, "LobbyHub");
             // Here the frame itself is broken, not the argument inside a valid call as in the
             // case before. Hence the answer is an error message without the number of a call, and
             // Call couldn't wait for it.
             client.SendFrame("{\"H\":");
             EXPECT_NE(client.ReadFrame().find("\"E\":"), std::string::npos);
         },
         "a client sent an invalid call"},
        {"a message that is too long",
         [&] {
             RawClient client(port, "LobbyHub");
             // 70,000 bytes exceed the limit of 65,536 in the log text. ReadFrame returns "" once
             // the server closes the connection.
             client.SendFrame(std::string(70'000, 'x'));
             EXPECT_EQ(client.ReadFrame(), "");
         },
         "a client sent a message of more than 65536 bytes"},
        {"too many messages",
         [&] {
             RawClient client(port, "LobbyHub");
             const auto before = std::chrono::steady_clock::now();
             // Send doesn't wait, so these 500 go out as fast as possible. The Call after them
             // returns only when its own answer arrives, which makes the measured time cover the
             // whole queue.
             for (int i = 0; i < 500; ++i) client.Send("UPDATE_PONG", "{}");
             client.Call("ANS_NOTHING", "{}");
             EXPECT_GT(std::chrono::steady_clock::now() - before, std::chrono::milliseconds(400));
         },
         "a client sends too many messages"},
        {"bytes that aren't an HTTP request",
         [&] {
             RawSocket socket(port);
             socket.Send("\x16\x03\x01 hello?\r\n\r\n");
             // IsClosed throws if the server keeps the connection open, so the case can't pass by
             // accident.
             EXPECT_TRUE(socket.IsClosed());
         },
         "a client sent an invalid request"},
    };
    for (const auto& [description, sendRequest, expectedLog] : cases) {
        SCOPED_TRACE(description);
        sendRequest();
        // Shows that the servers still answer another client after the bad request, before the log
        // is examined.
        EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_SERVER_TIME"), "RS"), "0");
        const LogLines log = TakeLog();
        // ASSERT rather than EXPECT, because log[0] is read next and doesn't exist in an empty
        // log.
        ASSERT_EQ(log.size(), 1u) << (log.empty() ? "" : log.back());
        // Position 0 means that the line begins with the expected text; what follows may vary.
        EXPECT_EQ(log[0].find(expectedLog), 0u) << log[0];
    }
    // Ways to leave the served folder: plain dots, dots and a slash in percent encoding (%2e and
    // %2f), and a double slash that could be read as an absolute path. The bare root has nothing
    // to serve either.
    for (const char* path :
         {"/../packed/host.json", "/%2e%2e/host.json", "/..%2fhost.json", "//etc/passwd", "/"})
        EXPECT_EQ(RawClient::Get(port, path), "404") << path;
    // %FF stands for the byte 0xFF, which never occurs in valid UTF-8.
    EXPECT_EQ(RawClient::Get(port, "/hub/negotiate?connectionData=%5B%5D&udid=%FF"), "400")
        << "a parameter that isn't valid text was accepted";
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_USER_PROFILE"), "NN"), "Anna");
}

// Two clients sign in under one name. The first must be told on both of its hubs and then be
// refused, while the second goes on undisturbed.
TEST_F(HostRobustness, ANewSignInEndsTheOldSession) {
    LobbyClient first(port, "Anna");
    LobbyClient second(port, "Anna");
    EXPECT_EQ(first.auth->ReadPush(), "SYNC_DUPLICATE_AUTH {}");
    EXPECT_EQ(first.lobby->ReadPush(), "SYNC_DUPLICATE_LOGIN {}");
    EXPECT_EQ(first.CallLobby("ANS_SERVER_TIME"), R"({"RS":2013})");  // eRtn_User_Duplicate_Connection
    EXPECT_EQ(FindJsonValue(second.CallLobby("ANS_SERVER_TIME"), "RS"), "0");

    // The player returns to the list of channels on a new connection. This works only once.
    EXPECT_EQ(second.CallLobby("ANS_CHANNEL_LEAVE"), R"({"RS":0})");
    // A fresh connection, as a real client would open it; it is recognized by the fields from
    // second.RequestJson, not by the connection.
    RawClient auth(port, "AuthHub");
    const std::string returned =
        auth.Call("ANS_CHANNEL_MOVER_ENTRY", second.RequestJson(R"("SKey":"","ChNum":0)"));
    EXPECT_EQ(FindJsonValue(returned, "RS"), "0");
    EXPECT_EQ(auth.Call("ANS_CHANNEL_MOVER_ENTRY", second.RequestJson(R"("SKey":"","ChNum":0)")),
              R"({"RS":2017})");  // eRtn_User_Invalid_Session
    EXPECT_EQ(FindJsonValue(auth.Call("ANS_GAME_CHANNEL_LIST", second.RequestJson()), "CCU"), "0");
    RawClient lobby(port, "LobbyHub");
    // Tries to enter the lobby with the given key and returns the status. Both attempts below use
    // the same connection, so a refused attempt must not spoil the next one.
    const auto enter = [&](const std::string& key) {
        return FindJsonValue(
            lobby.Call("ANS_XJ_LOBBY_ENTER", second.RequestJson("\"XjToken\":\"" + second.token +
                                                                "\",\"HashKey\":\"" + key + "\"")),
            "RS");
    };
    // The key of the earlier entry no longer works after the channel was left; only the HashKey
    // from the answer to the return does.
    EXPECT_EQ(enter(second.lobbyToken), "2013");  // eRtn_User_Duplicate_Connection
    EXPECT_EQ(enter(FindJsonValue(returned, "HashKey")), "0");
}

TEST_F(HostRobustness, EmailAddressAndPasswordOpenAnAccount) {
    RawClient auth(port, "AuthHub");
    // Joins both status fields with a space, for example "2511 5". Where the answer has no XjCode,
    // as in "112 ", the space stays at the end.
    const auto answer = [&](const std::string& method, const std::string& address,
                            const std::string& password, const std::string& name = "") {
        const std::string json =
            auth.Call(method, "{\"UKey\":\"\",\"Email\":\"" + address + "\",\"PW\":\"" + password +
                                  "\",\"NN\":\"" + name + "\",\"Platform\":1}");
        return FindJsonValue(json, "RS") + " " + FindJsonValue(json, "XjCode");
    };
    // The order matters: the same sign-in fails before the registration and works after it. An
    // unknown address and a wrong password share the status 2511 and differ only in the second
    // number.
    EXPECT_EQ(answer("ANS_XJ_AUTH", "a@b.example", "secret"), "2511 5");
    EXPECT_EQ(answer("ANS_XJ_REGISTER", "a@b.example", "secret", "Anna"), "0 0");
    EXPECT_EQ(answer("ANS_XJ_REGISTER", "A@b.example", "secret", "Berta"), "112 ");
    EXPECT_EQ(answer("ANS_XJ_REGISTER", "b@b.example", "secret", "anna"), "110 ");
    EXPECT_EQ(answer("ANS_XJ_AUTH", "a@b.example", "Secret"), "2511 100");
    EXPECT_EQ(answer("ANS_XJ_AUTH", "A@B.example", "secret"), "0 0");
    // Searches the raw bytes of the stored files, while the servers are running, to make sure that
    // the password isn't saved as plain text.
    for (const auto& entry : std::filesystem::directory_iterator(folder / "data")) {
        std::ifstream file(entry.path(), std::ios::binary);
        const std::string bytes{std::istreambuf_iterator(file), {}};
        EXPECT_EQ(bytes.find("secret"), bytes.npos) << entry.path();
    }
}

// Returns the message with one element in each of its lists.
std::string FillLists(std::string message) {
    using namespace QivServerCommon;
    // Lists whose elements are objects, with the text that stands before their brackets. Lists
    // that aren't named here get a 0.
    const std::pair<std::string, std::string> kRecords[] = {
        {"\"bulletList\":", engine::ToJson(GameProtocol::FIREBULLETINFO())},
        {"\"mm\":", engine::ToJson(GameProtocol::MONSERT_MOVE())},
        {"\"mpi\":", engine::ToJson(GameProtocol::Monster_Pick_Info())},
        {"\"EL\":", engine::ToJson(LobbyProtocol::BagPackEvent())},
        {"\"MD\":", engine::ToJson(BaseProtocol::MissionData())}};
    // The search goes on just behind the opening bracket, so it also visits the record that was
    // inserted and fills the empty lists in it.
    for (std::size_t position = 0; (position = message.find("[]", position)) != message.npos; ++position) {
        const auto isForList = [&](const auto& listRecord) {
            return message.substr(0, position).ends_with(listRecord.first);
        };
        const auto record = std::ranges::find_if(kRecords, isForList);
        message.insert(position + 1, record == std::end(kRecords) ? "0" : record->second);
    }
    return message;
}

// Lets a manipulated client call every method with extreme numbers.
struct ExtremeNumbers : OfflineHost {
    // A player who is connected to all hubs.
    struct ConnectedPlayer : TestPlayer {
        // The base class is set up first and the three additional connections next, so the logins
        // here can use all of them.
        ConnectedPlayer(OfflineHost& host, const std::string& name) : TestPlayer(host, name) {
            const std::string nickname = "\"NN\":\"" + name + "\"";
            Call(chat, "ANS_LOBBY_CHAT_LOGIN", nickname), Call(clan, "ANS_LOGIN", nickname),
                Call(buddy, "ANS_LOGIN", nickname);
        }
        ~ConnectedPlayer() {
            // The hubs are told while the connections still exist; the members are destroyed only
            // after this body.
            for (FakeConnection* connection : {&chat, &clan, &buddy}) host.hubs->OnDisconnected(*connection);
        }
        FakeConnection& ConnectionTo(const std::string& hub) {
            FakeConnection* const connections[] = {&auth, &lobby, &game, &chat, &clan, &buddy};
            // Compares the first hub name of each connection. The name must be one of these six,
            // since the result of the search is used without a check for the end.
            return **std::ranges::find(connections, hub,
                                       [](const FakeConnection* connection) { return connection->hubs[0]; });
        }
        FakeConnection chat{"lobbychathub"}, clan{"clanhub"}, buddy{"buddyhub"};
    };
    // Optional, so that StartMode can remove both players and create them again with new servers.
    std::optional<ConnectedPlayer> anna, bruno;

    // Whether both players are still in the match, or in the room if `mode` is empty.
    bool AreStillIn(const std::string& mode) {
        // Sends one request that matters in a match and one that matters in a room. Only the push
        // that fits the mode is counted, and it must reach Bruno, so both players have to be
        // there.
        anna->CallGame("UPDATE_USER_ZOOM_STEP", "\"zoomStep\":0");
        anna->CallGame("ANS_CHANGE_ROOM_ALLOW_TYPE", R"("RN":1,"RAT":0,"AF":1)");
        return bruno->CountNewPushes(mode.empty() ? "SYNC_CHANGE_ROOM_ALLOW_TYPE" : "SYNC_USER_ZOOM_STEP") >
               0;
    }
    // Puts both players into a match of that mode, or into a room if `mode` is empty.
    void StartMode(const std::string& mode) {
        // The players' destructors call the hubs, so they must run before Start sets up the
        // servers anew.
        anna.reset(), bruno.reset();
        Start();
        anna.emplace(*this, "Anna"), bruno.emplace(*this, "Bruno");
        // A match needs no room calls, so this returns early. Otherwise Anna's room is the first
        // on fresh servers, and Bruno can join it as number 1.
        if (!mode.empty()) return StartMatch({&*anna, &*bruno}, mode + R"(,"RO":{"GK":5,"GT":600,"GRW":1})");
        anna->CallGame("ANS_MAKE_ROOM");
        bruno->CallGame("ANS_JOIN_ROOM", "\"RN\":1");
    }
    // Calls a method by its full name, for example "gamehub.FUNC_ANS_MAKE_ROOM".
    void Call(const std::string& fullName, const std::string& json) {
        // Splits at the first dot: "gamehub.FUNC_ANS_MAKE_ROOM" becomes "gamehub" and
        // "FUNC_ANS_MAKE_ROOM".
        const std::string hub = fullName.substr(0, fullName.find('.')),
                          method = fullName.substr(hub.size() + 1);
        // The two exceptions caught below are legitimate outcomes of a call. Any other one leaves
        // this method and fails the test.
        try {
            const auto answer = hubs->Call(anna->ConnectionTo(hub), hub, method, json);
            // Methods that start with FUNC_ANS_ must return an answer, and all others must not.
            EXPECT_EQ(answer.has_value(), method.starts_with("FUNC_ANS_")) << fullName << json;
        } catch (const host::RetryLater&) {
        } catch (const host::NeedsBackgroundWork&) {
        }
    }
};

// Each method is called in a room and in a match of each mode, with numbers from the limits of its fields,
// one at a time and all at once. Every request must be answered, and the sanitizers must find no error.
TEST_F(ExtremeNumbers, AreAnsweredByEveryMethod) {
    // Matches a 0 or 1 only if it is a whole value: after a colon or an opening bracket, and
    // before a comma or a closing one. Group 1 is the character before it, group 2 the digit.
    const std::regex kNumber(R"(([:\[])(0|1)(?=[,}\]]))");
    const auto methods = hubs->GetMethods().ByFullName();
    for (const char* mode : {"", R"("eMI":0)", R"("eMI":8)", R"("eMI":14,"MI":75)"}) {
        StartMode(mode);
        for (const auto& [fullName, method] : methods) {
            if (!AreStillIn(mode)) StartMode(mode);  // an earlier call has removed them from the match
            // "$01" is group 1 with two digits, and the last 1 is plain text; "$11" could be read
            // as group 11. So "RN":0 becomes "RN":1, and each number can still be matched by
            // kNumber later.
            std::string message = std::regex_replace(FillLists(method.emptyMessage), kNumber, "$011");
            // Puts the values between the quotes of the empty fields. The key is read anew for
            // each method, because StartMode may have replaced Anna.
            for (const auto& [field, value] :
                 {std::pair("\"UKey\":\"", anna->userKey), {"\"NN\":\"", "Anna"}})
                if (const auto position = message.find(field); position != message.npos)
                    message.insert(position + std::string_view(field).size(), value);
            Call(fullName, message);
            // Each client logs only its first error, which isn't of interest here.
            anna->ConnectionTo(fullName.substr(0, fullName.find('.'))).hasLoggedError = true;
            for (const char* extreme :
                 {"-1", "0", "3", "14", "127", "255", "32767", "-32768", "2147483647", "-2147483648"}) {
                // All numbers at once. The two-digit "$01" is needed here, too, because the
                // extreme may start with a digit.
                Call(fullName, std::regex_replace(message, kNumber, std::string("$01") + extreme));
                // One number at a time. The iterator walks through the unchanged message and each
                // replacement is made in a copy, so the positions stay valid. With -1,
                // {"a":1,"b":1} gives {"a":-1,"b":1} and then {"a":1,"b":-1}.
                for (std::sregex_iterator number(message.begin(), message.end(), kNumber), end; number != end;
                     ++number)
                    Call(fullName, std::string(message).replace(static_cast<std::size_t>(number->position(2)),
                                                                1, extreme));
            }
        }
    }
}

// The servers in a process of their own, which can be killed.
struct KillableHost {
    // Forks a child that runs the servers on the given folder and reports its port through a pipe.
    explicit KillableHost(const std::filesystem::path& folder) {
        int pipeEnds[2];
        if (pipe(pipeEnds) != 0) throw std::runtime_error("no pipe");
        process = fork();
        if (process == 0) {
            host::Host host({.packedContent = folder / "packed", .dataFolder = folder / "data"});
            const int port = std::stoi(host.Address().substr(17));
            if (write(pipeEnds[1], &port, sizeof port) != sizeof port) _exit(1);
            // The child must never return from here, or it would go on with the rest of the test
            // program. It waits until it is killed.
            for (;;) pause();
        }
        // Blocks until the child has created its servers and knows their port.
        if (read(pipeEnds[0], &port, sizeof port) != sizeof port) port = 0;
        close(pipeEnds[0]);
        close(pipeEnds[1]);
    }
    ~KillableHost() {
        // SIGKILL leaves the servers no chance to save or clean up. The test may have killed the
        // process before, but its number stays reserved until waitpid, so this can't hit another
        // one.
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);
    }
    pid_t process = 0;
    int port = 0;
};

// Buys an item as a marker, then ruins the file in four ways. After each, the marker must be back
// and the log must name the cause in a single line.
TEST_F(HostRobustness, DamagedOrMissingAccountsAreRestoredFromTheBackup) {
    namespace fs = std::filesystem;
    const fs::path accounts = folder / "data/accounts.db";
    const std::string backup = accounts.string() + ".copy";
    const auto damage = [&] { fs::resize_file(accounts, 20'000); };  // the first pages stay intact
    const auto damageHeader = [&] {
        constexpr int kSchemaFormat = 47;  // the offset of this number in the file's header
        // Opened for reading as well, because opening it only for writing would empty the file.
        // Just one byte changes, so the size gives no hint of the damage.
        std::fstream file(accounts, std::ios::in | std::ios::out | std::ios::binary);
        file.seekp(kSchemaFormat).put('\t');
    };
    // A file of zero bytes is expected to be reported like one that doesn't exist.
    const struct {
        std::function<void()> damageFile;
        const char* expectedLog;
    } losses[] = {{damage, "accounts.db.damaged"},
                  {damageHeader, "accounts.db.damaged"},
                  {[&] { fs::remove(accounts); }, "was missing"},
                  {[&] { fs::resize_file(accounts, 0); }, "was missing"}};
    EXPECT_EQ(FindJsonValue(LobbyClient(port, "Anna").CallLobby("ANS_BUY_ITEM", "\"ID\":5"), "ID"),
              "1110000012");
    for (const auto& loss : losses) {
        SCOPED_TRACE(loss.expectedLog);
        // The servers must be stopped first, so that they don't use the file while it is being
        // damaged. A copy with the purchase has to exist by then.
        host.reset();
        loss.damageFile();
        // Discards what was logged up to now, so that the count below covers only the new start
        // and the sign-in.
        TakeLog();
        Start();
        EXPECT_NE(LobbyClient(port, "Anna").lobbyEntryAnswer.find("1110000012"), std::string::npos);
        const LogLines log = TakeLog();
        ASSERT_EQ(log.size(), 1u);
        EXPECT_NE(log[0].find(loss.expectedLog), std::string::npos) << log[0];
    }

    // If the backup is damaged, too, the servers start without accounts. The next backup doesn't replace the
    // damaged one, because something might be saved from it.
    host.reset();
    damage();
    // Replaces the backup's content with these 7 bytes, a size by which the file is recognized
    // below.
    std::ofstream(backup) << "nothing";
    Start();
    EXPECT_EQ(LobbyClient(port, "Anna").lobbyEntryAnswer.find("1110000012"), std::string::npos);
    host.reset();
    EXPECT_EQ(TakeLog().size(), 1u);
    // The damaged backup has been kept under a new name, with its 7 bytes, and a new and larger
    // one has taken its place.
    EXPECT_EQ(fs::file_size(backup + "1"), 7u);
    EXPECT_GT(fs::file_size(backup), 7u);
}

using HostBackups = OfflineHost;

TEST_F(HostBackups, AreMadeEveryDayAndSoonAfterTheFirstPlayers) {
    namespace fs = std::filesystem;
    const fs::path backup = folder / "data/accounts.db.copy";
    // Waits, and returns whether a backup was made meanwhile.
    const auto isBackedUp = [&] {
        // Dating the old backup back by an hour makes a new one recognizable by its time, even if
        // both are made within the same moment.
        const fs::file_time_type anHourAgo = fs::file_time_type::clock::now() - std::chrono::hours(1);
        if (fs::exists(backup)) fs::last_write_time(backup, anHourAgo);
        Advance(601);
        return fs::exists(backup) && fs::last_write_time(backup) > anHourAgo;
    };
    // The first two players each lead to a backup, the third doesn't. Repeating the check after
    // Anna shows that time alone isn't enough while the backup is recent.
    EXPECT_FALSE(isBackedUp()) << "a backup was made without any players";
    const TestPlayer anna(*this, "Anna");
    EXPECT_TRUE(isBackedUp());
    EXPECT_FALSE(isBackedUp());
    const TestPlayer bruno(*this, "Bruno");
    EXPECT_TRUE(isBackedUp());
    const TestPlayer clara(*this, "Clara");
    EXPECT_FALSE(isBackedUp());
    for (const int hours : {25, -25}) {  // -25: made tomorrow, by a clock that was ahead
        const auto lastBackup = fs::file_time_type::clock::now() - std::chrono::hours(hours);
        fs::last_write_time(backup, lastBackup);
        Advance(601);
        // Tests for a change rather than a later time: for -25, the new backup is dated earlier
        // than the one it replaces.
        EXPECT_NE(fs::last_write_time(backup), lastBackup) << hours;
    }
}

// After a month, a player has expired mails, missions and items, and gets new recommended friends. All these
// changes can be saved on a later visit.
TEST_F(HostRobustness, ReadOnlyRequestsWorkWhileTheDiskIsFull) {
    const std::string registration =
        R"({"UKey":"","Email":"b@b.example","PW":"secret","NN":"Bruno","Platform":1})";
    {
        // This block prepares the data, and its end closes the connections before the date moves.
        // The item is also equipped, so that its expiry affects the bag, too.
        LobbyClient anna(port, "Anna");
        RawClient clan(port, "ClanHub"), auth(port, "AuthHub");
        clan.Call("ANS_LOGIN", anna.RequestJson(R"("NN":"Anna")"));
        clan.Call(
            "ANS_CLAN_CREATE",
            anna.RequestJson(R"("CN":"Yard","DSC":"All are welcome","JT":1,"MI":{"M":1,"BG":2,"F":3})"));
        const std::string uid = FindJsonValue(anna.CallLobby("ANS_BUY_ITEM", "\"ID\":7"), "UID");
        anna.CallLobby("ANS_BAGPACK_EVENT",
                       R"("EL":[{"bagpackIndex":0,"slotIndex":3,"equip":true,"uid":)" + uid + "}]");
        auth.Call("ANS_XJ_REGISTER", registration);
    }
    // The offset is in seconds: 31 days of 86,400.
    host->SetDateOffset(31 * 86'400.0);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    std::vector<std::pair<std::string, std::string>> answers;
    // Sends all requests that only read something, and stores their answers with their names.
    const auto sendRequests = [&] {
        LobbyClient anna(port, "Anna");
        // Assigns instead of appending, so the second round starts afresh. The checks below use
        // fixed positions: 0 is the lobby, 1 and 2 are the logins, 3 is the buddy list. New
        // requests belong after these.
        answers = {{"the lobby", anna.lobbyEntryAnswer}};
        const auto request = [&](RawClient& hub, const std::string& method, const std::string& fields) {
            answers.emplace_back(method, hub.Call(method, anna.RequestJson(fields)));
        };
        RawClient buddy(port, "BuddyHub"), clan(port, "ClanHub"), auth(port, "AuthHub", "&udid=new");
        for (RawClient* const hub : {&buddy, &clan}) request(*hub, "ANS_LOGIN", R"("NN":"Anna")");
        request(buddy, "ANS_BUDDY_LIST", "");
        request(buddy, "ANS_REFRESH_RECOMMEND_FRIEND", "");
        for (const char* method : {"ANS_USER_BLOB_DATA", "ANS_ATTENDANCE_EVENT_LIST", "ANS_USER_SHOP_INFO"})
            request(*anna.lobby, method, "");
        for (const char* method : {"ANS_MAILBOX_LIST", "ANS_NOTEBOX_LIST"})
            request(*anna.lobby, method, R"("LUID":0,"MT":0)");
        answers.emplace_back("a new device", auth.Call("ANS_XJ_AUTH", registration));
    };
    const auto has = [&](std::size_t index, const std::string& part) {
        return answers[index].second.find(part) != std::string::npos;
    };
    const std::string rentedKnife = "\"EH\":24}";
    {
        // Lives only in this block, so the second round runs with a working disk again.
        const FullDisk disk;
        sendRequests();
    }
    // Requests that only read must succeed although the changes due after a month can't be saved.
    for (const auto& [method, answer] : answers)
        EXPECT_EQ(FindJsonValue(answer, "RS"), "0") << method << answer;
    // While nothing can be saved, the expired knife is still reported. After the round with a
    // working disk it must be gone.
    EXPECT_TRUE(has(0, "\"CU\":\"c1\"") && has(0, rentedKnife)) << answers[0].second;
    EXPECT_TRUE(has(3, "\"NN\":\"Bruno\"")) << answers[3].second;
    // The players notice nothing, but the log must have recorded something.
    EXPECT_FALSE(TakeLog().empty());
    sendRequests();
    for (const auto& [method, answer] : answers)
        EXPECT_EQ(FindJsonValue(answer, "RS"), "0") << method << answer;
    EXPECT_FALSE(has(0, rentedKnife)) << answers[0].second;
}

// Each purchase costs one gold for one grenade. Both changes are saved, or neither.
TEST_F(HostRobustness, KillingTheServersNeitherLosesNorDoublesAPurchase) {
    // Stops the fixture's own servers, so that only the child process works with the folder.
    host.reset();
    // The purchases known to be saved: those found at the start of a round, plus those answered
    // during it.
    int acknowledged = 0;
    // On a busy machine, the servers are often killed before the first purchase, so that more rounds are
    // needed.
    const auto hasNextRound = [&acknowledged](int round) {
        // At least 6 rounds, and up to 60 as long as no purchase has been acknowledged.
        return round < 6 || (acknowledged == 0 && round < 60);
    };
    for (int round = 0; hasNextRound(round); ++round) {
        // Each round starts new servers on the same folder, so the lobby's answer shows what
        // survived the last kill.
        KillableHost servers(folder);
        ASSERT_GT(servers.port, 0);
        LobbyClient anna(servers.port, "Anna"), bruno(servers.port, "Bruno");
        const std::string &entry = bruno.lobbyEntryAnswer, grenade = R"("ID":1110000012,)";
        int bought = 0;
        for (std::size_t i = 0; (i = entry.find(grenade, i)) != entry.npos; ++i) ++bought;
        // All purchases that were answered are saved, and at most one more, whose answer was on its way.
        EXPECT_TRUE(bought == acknowledged || bought == acknowledged + 1) << bought << " of " << acknowledged;
        // With 3 grenades, the gold must read "GD":[0,4997, and the comma keeps a longer number
        // from matching.
        EXPECT_NE(bruno.lobbyEntryAnswer.find("\"GD\":[0," + std::to_string(5000 - bought) + ","),
                  bruno.lobbyEntryAnswer.npos);
        // Includes a purchase whose answer was lost, so that the next round counts from what was
        // really saved.
        acknowledged = bought;

        // The mail's gold and its mark belong together: Anna has 6000 exactly if the mail is
        // marked as taken.
        const std::string mails = anna.CallLobby("ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
        const bool isTaken = mails.find("\"IT\":1") != mails.npos;
        EXPECT_EQ(anna.lobbyEntryAnswer.find("\"GD\":[0,6000,") != anna.lobbyEntryAnswer.npos, isTaken)
            << anna.lobbyEntryAnswer << mails;

        std::thread killer([&] {
            // From 3 ms in round 0 to 38 ms in round 5, so that the kill strikes at different
            // points of the work.
            std::this_thread::sleep_for(std::chrono::milliseconds(7 * round + 3));
            kill(servers.process, SIGKILL);
        });
        // Sent without waiting for the answer, so that the kill after 24 ms may fall into the
        // middle of this request.
        if (round == 3) anna.lobby->Send("ANS_TAKE_MAILBOX", anna.RequestJson(R"("UID":1,"MT":0)"));
        try {
            // The count rises only after an answer has arrived. The kill makes the pending call
            // throw, which ends the loop without counting it.
            for (;; ++acknowledged) bruno.CallLobby("ANS_BUY_ITEM", "\"ID\":5");
        } catch (const std::exception&) {
        }
        // A thread must be joined before it is destroyed, or the program is terminated.
        killer.join();
    }
    // Without any acknowledged purchase, the comparisons above would have proved nothing.
    EXPECT_GT(acknowledged, 0);
}

}  // namespace
