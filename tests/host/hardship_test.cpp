// Clients that cheat, break off or flood, sign-ins from elsewhere, and a host that is killed.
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
using Lines = std::vector<std::string>;

// Each case misbehaves in one way, often several times, and may leave only one line in the log,
// beginning with its complaint. After each of them Anna, who is signed in all the while, still has
// to get her answer.
TEST_F(HostRobustness, WhoCheatsIsRefusedAndNobodyElseNotices) {
    LobbyClient anna(port, "Anna"), mallory(port, "Mallory");
    const std::string asAnna = anna.RequestJson();
    struct {
        const char* what;
        std::function<void()> act;
        const char* complaint;
    } const cases[] = {
        {"another one's key",
         [&] {
             // Mallory sends Anna's key over his own connection. These three calls and the message
             // after them are four offences, but the log names just the first.
             for (int i = 0; i < 3; ++i)
                 EXPECT_EQ(mallory.lobby->Call("ANS_USER_PROFILE", asAnna), R"({"RS":2503})");
             mallory.lobby->Send("UPDATE_CHANGE_BAGPACK", anna.RequestJson("\"Idx\":3"));
         },
         "FUNC_ANS_USER_PROFILE has another player's key"},
        {"another one's key at the game hub",
         [&] {
             EXPECT_THROW(RawClient(port, "GameHub", "&ukey=" + anna.userKey + "&nick=Mallory"),
                          std::exception);
         },
         "a client that isn't in the lobby asked for the game hub"},
        {"a text that is no record",
         [&] {
             RawClient client(port, "LobbyHub");
             for (const char* text : {"", "{", "[]", R"({"UKey":7})", R"({"UKey":"x","LUID":1e99})"})
                 EXPECT_EQ(client.Call("ANS_MAILBOX_LIST", text), R"({"RS":2506})") << text;
         },
         "FUNC_ANS_MAILBOX_LIST can't be read"},
        {"a frame that is no call",
         [&] {
             RawClient client(port, "LobbyHub");
             client.SendFrame("{\"H\":");
             EXPECT_NE(client.ReadFrame().find("\"E\":"), std::string::npos);
         },
         "a client sent an invalid call"},
        {"a giant",
         [&] {
             RawClient client(port, "LobbyHub");
             client.SendFrame(std::string(70'000, 'x'));
             EXPECT_EQ(client.ReadFrame(), "");
         },
         "a client sent a message of more than 65536 bytes"},
        {"a flood",
         [&] {
             RawClient client(port, "LobbyHub");
             const auto before = std::chrono::steady_clock::now();
             // The 500 messages are sent without waiting. The call behind them is answered after
             // them, so the time until then shows that the host slows the sender down instead of
             // throwing him out.
             for (int i = 0; i < 500; ++i) client.Send("UPDATE_PONG", "{}");
             client.Call("ANS_NOTHING", "{}");
             EXPECT_GT(std::chrono::steady_clock::now() - before, std::chrono::milliseconds(400));
         },
         "a client sends too many messages"},
        {"no request at all",
         [&] {
             RawSocket socket(port);
             // The blank line ends what would be the head of a request, so the host has no reason
             // to wait for more and can close at once.
             socket.Send("\x16\x03\x01 hello?\r\n\r\n");
             EXPECT_TRUE(socket.IsClosed());
         },
         "a client sent an invalid request"},
    };
    for (const auto& [what, act, complaint] : cases) {
        SCOPED_TRACE(what);
        act();
        EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_SERVER_TIME"), "RS"), "0");
        const Lines log = TakeLog();
        // TakeLog empties the log, so the lines of one case can't be counted in the next.
        ASSERT_EQ(log.size(), 1u) << (log.empty() ? "" : log.back());
        EXPECT_EQ(log[0].find(complaint), 0u) << log[0];
    }
    // Ways out of the served folder, plain and percent-encoded. They have to look like any file
    // that isn't there.
    for (const char* path :
         {"/../packed/host.json", "/%2e%2e/host.json", "/..%2fhost.json", "//etc/passwd", "/"})
        EXPECT_EQ(RawClient::Get(port, path), "404") << path;
    // %FF becomes a byte that never occurs in UTF-8.
    EXPECT_EQ(RawClient::Get(port, "/hub/negotiate?connectionData=%5B%5D&udid=%FF"), "400") << "no text";
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_USER_PROFILE"), "NN"), "Anna");
}

TEST_F(HostRobustness, TheNewestSignInWins) {
    LobbyClient first(port, "Anna");
    LobbyClient second(port, "Anna");
    EXPECT_EQ(first.auth->ReadPush(), "SYNC_DUPLICATE_AUTH {}");
    EXPECT_EQ(first.lobby->ReadPush(), "SYNC_DUPLICATE_LOGIN {}");
    EXPECT_EQ(first.CallLobby("ANS_SERVER_TIME"), R"({"RS":2013})");
    EXPECT_EQ(FindJsonValue(second.CallLobby("ANS_SERVER_TIME"), "RS"), "0");

    // From the channel back to the list, over a new connection, once.
    EXPECT_EQ(second.CallLobby("ANS_CHANNEL_LEAVE"), R"({"RS":0})");
    RawClient auth(port, "AuthHub");
    // Leaving the channel makes the old lobby key worthless. This answer brings a new HashKey, and
    // a second request gets 2017. Below, the old key is refused with 2013 and the new one lets her
    // in.
    const std::string back =
        auth.Call("ANS_CHANNEL_MOVER_ENTRY", second.RequestJson(R"("SKey":"","ChNum":0)"));
    EXPECT_EQ(FindJsonValue(back, "RS"), "0");
    EXPECT_EQ(auth.Call("ANS_CHANNEL_MOVER_ENTRY", second.RequestJson(R"("SKey":"","ChNum":0)")),
              R"({"RS":2017})");
    EXPECT_EQ(FindJsonValue(auth.Call("ANS_GAME_CHANNEL_LIST", second.RequestJson()), "CCU"), "0");
    RawClient lobby(port, "LobbyHub");
    const auto enter = [&](const std::string& hash) {
        return FindJsonValue(
            lobby.Call("ANS_XJ_LOBBY_ENTER", second.RequestJson("\"XjToken\":\"" + second.token +
                                                                "\",\"HashKey\":\"" + hash + "\"")),
            "RS");
    };
    EXPECT_EQ(enter(second.lobbyKey), "2013");
    EXPECT_EQ(enter(FindJsonValue(back, "HashKey")), "0");
}

TEST_F(HostRobustness, AddressAndPasswordOpenAnAccount) {
    RawClient auth(port, "AuthHub");
    // Joins RS and XjCode with a space. An answer without XjCode leaves the space at the end, as
    // in "112 ".
    const auto answer = [&](const std::string& method, const std::string& mail, const std::string& password,
                            const std::string& name = "") {
        const std::string said =
            auth.Call(method, "{\"UKey\":\"\",\"Email\":\"" + mail + "\",\"PW\":\"" + password +
                                  "\",\"NN\":\"" + name + "\",\"Platform\":1}");
        return FindJsonValue(said, "RS") + " " + FindJsonValue(said, "XjCode");
    };
    EXPECT_EQ(answer("ANS_XJ_AUTH", "a@b.example", "secret"), "2511 5");
    EXPECT_EQ(answer("ANS_XJ_REGISTER", "a@b.example", "secret", "Anna"), "0 0");
    EXPECT_EQ(answer("ANS_XJ_REGISTER", "A@b.example", "secret", "Berta"), "112 ");
    EXPECT_EQ(answer("ANS_XJ_REGISTER", "b@b.example", "secret", "anna"), "110 ");
    EXPECT_EQ(answer("ANS_XJ_AUTH", "a@b.example", "Secret"), "2511 100");
    EXPECT_EQ(answer("ANS_XJ_AUTH", "A@B.example", "secret"), "0 0");
    // Looks through the raw bytes of the files in the data folder, where the password mustn't
    // appear as it was typed.
    for (const auto& entry : std::filesystem::directory_iterator(folder / "data")) {
        std::ifstream file(entry.path(), std::ios::binary);
        const std::string bytes{std::istreambuf_iterator(file), {}};
        EXPECT_EQ(bytes.find("secret"), bytes.npos) << entry.path();
    }
}

// The same message with something in each of its lists.
std::string Filled(std::string message) {
    using namespace QivServerCommon;
    // Lists whose elements are records, by key, with an empty record for each. A list not named
    // here gets a plain 0.
    const std::pair<std::string, std::string> kRecords[] = {
        {"\"bulletList\":", engine::ToJson(GameProtocol::FIREBULLETINFO())},
        {"\"mm\":", engine::ToJson(GameProtocol::MONSERT_MOVE())},
        {"\"mpi\":", engine::ToJson(GameProtocol::Monster_Pick_Info())},
        {"\"EL\":", engine::ToJson(LobbyProtocol::BagPackEvent())},
        {"\"MD\":", engine::ToJson(BaseProtocol::MissionData())}};
    // The search goes on right behind the opening bracket, so the lists inside a record just
    // inserted are filled as well. A message {"a":[]} becomes {"a":[0]}.
    for (std::size_t at = 0; (at = message.find("[]", at)) != message.npos; ++at) {
        const auto ofList = [&](const auto& one) { return message.substr(0, at).ends_with(one.first); };
        const auto record = std::ranges::find_if(kRecords, ofList);
        message.insert(at + 1, record == std::end(kRecords) ? "0" : record->second);
    }
    return message;
}

struct ExtremeNumbers : OfflineHost {
    // A player with a connection to each of six hubs, so that a method of any of them can be
    // called in her name.
    struct Everywhere : TestPlayer {
        Everywhere(OfflineHost& host, const std::string& name) : TestPlayer(host, name) {
            const std::string as = "\"NN\":\"" + name + "\"";
            Call(chat, "ANS_LOBBY_CHAT_LOGIN", as), Call(clan, "ANS_LOGIN", as), Call(buddy, "ANS_LOGIN", as);
        }
        ~Everywhere() {
            // These three lines belong to this class, so it has to report their end itself, while
            // they and the hubs still exist.
            for (FakeConnection* line : {&chat, &clan, &buddy}) host.hubs->OnDisconnected(*line);
        }
        FakeConnection& To(const std::string& hub) {
            // The hub has to be the first name of one of these lines; there is no answer for
            // another.
            FakeConnection* const all[] = {&auth, &lobby, &game, &chat, &clan, &buddy};
            return **std::ranges::find(all, hub, [](const FakeConnection* line) { return line->hubs[0]; });
        }
        FakeConnection chat{"lobbychathub"}, clan{"clanhub"}, buddy{"buddyhub"};
    };
    std::optional<Everywhere> anna, bruno;

    // Without a mode they still sit in the room.
    bool AreIn(const std::string& mode) {
        // Anna makes two harmless calls, one that is passed on in a match and one that is passed
        // on in a room. If Bruno hears the one that fits the mode, both are still where they
        // should be.
        anna->CallGame("UPDATE_USER_ZOOM_STEP", "\"zoomStep\":0");
        anna->CallGame("ANS_CHANGE_ROOM_ALLOW_TYPE", R"("RN":1,"RAT":0,"AF":1)");
        return bruno->CountNewPushes(mode.empty() ? "SYNC_CHANGE_ROOM_ALLOW_TYPE" : "SYNC_USER_ZOOM_STEP") >
               0;
    }
    void Begin(const std::string& mode) {
        // The players have to go before Start replaces the hubs, since their destructors still use
        // them.
        anna.reset(), bruno.reset();
        Start();
        anna.emplace(*this, "Anna"), bruno.emplace(*this, "Bruno");
        if (!mode.empty()) return StartMatch({&*anna, &*bruno}, mode + R"(,"RO":{"GK":5,"GT":600,"GRW":1})");
        anna->CallGame("ANS_MAKE_ROOM");
        bruno->CallGame("ANS_JOIN_ROOM", "\"RN\":1");
    }
    void Call(const std::string& place, const std::string& text) {
        const std::string hub = place.substr(0, place.find('.')), method = place.substr(hub.size() + 1);
        try {
            // A method whose name begins with FUNC_ANS_ has to return an answer, and another one
            // mustn't. The two exceptions below are proper outcomes as well; one of another type
            // fails the test.
            const auto answer = hubs->Call(anna->To(hub), hub, method, text);
            EXPECT_EQ(answer.has_value(), method.starts_with("FUNC_ANS_")) << place << text;
        } catch (const host::RetryLater&) {
        } catch (const host::BackgroundWork&) {
        }
    }
};

// In a room and in a match of each kind every method gets numbers from the edges of what its fields can hold,
// one at a time and all at once. Whatever it makes of them, it answers, and the sanitizers stay silent.
TEST_F(ExtremeNumbers, HurtNobody) {
    // Finds a lone 0 or 1 behind a colon or an opening bracket. Group 1 is the character before
    // it, group 2 the digit. The character after it is only looked at, so it stays in place.
    const std::regex kNumber(R"(([:\[])(0|1)(?=[,}\]]))");
    const auto methods = hubs->GetMethods().ByFullName();
    for (const char* mode : {"", R"("eMI":0)", R"("eMI":8)", R"("eMI":14,"MI":75)"}) {
        Begin(mode);
        for (const auto& [place, method] : methods) {
            if (!AreIn(mode)) Begin(mode);  // what came before has led her out
            // "$01" is group 1 written with two digits, and the last 1 is text, so {"RN":0}
            // becomes {"RN":1}, the number of the room they sit in. With "$1" the digits behind it
            // could be read as part of the group's number.
            std::string usual = std::regex_replace(Filled(method.emptyMessage), kNumber, "$011");
            // The key is looked up for each method, since Begin may have replaced Anna by one with
            // another key.
            for (const auto& [field, value] :
                 {std::pair("\"UKey\":\"", anna->userKey), {"\"NN\":\"", "Anna"}})
                if (const auto at = usual.find(field); at != usual.npos)
                    usual.insert(at + std::string_view(field).size(), value);
            Call(place, usual);
            anna->To(place.substr(0, place.find('.'))).hasLoggedError =
                true;  // what can't be read is said once
            // The ends of signed and unsigned numbers of 8, 16 and 32 bits, and some small ones.
            for (const char* odd :
                 {"-1", "0", "3", "14", "127", "255", "32767", "-32768", "2147483647", "-2147483648"}) {
                Call(place, std::regex_replace(usual, kNumber, std::string("$01") + odd));
                // The matches are positions in the unchanged message, and each call gets a fresh
                // copy with one digit replaced. A message with 4 numbers thus leads to 1 + 10 * (1
                // + 4) = 51 calls.
                for (std::sregex_iterator at(usual.begin(), usual.end(), kNumber), end; at != end; ++at)
                    Call(place,
                         std::string(usual).replace(static_cast<std::size_t>(at->position(2)), 1, odd));
            }
        }
    }
}

// A host in a process of its own, that can be killed.
struct KillableHost {
    explicit KillableHost(const std::filesystem::path& folder) {
        int ends[2];
        if (pipe(ends) != 0) throw std::runtime_error("no pipe");
        // The child runs the host and sends its port through the pipe, and the parent waits for it
        // in read. A port of 0 tells the test that this failed.
        process = fork();
        if (process == 0) {
            host::Host host({.packed = folder / "packed", .data = folder / "data"});
            const int port = std::stoi(host.Address().substr(17));
            // _exit leaves without running the exit handlers and flushing the buffers that the
            // child has inherited from the test.
            if (write(ends[1], &port, sizeof port) != sizeof port) _exit(1);
            // pause returns when a signal has been handled, hence the loop. The child must never
            // get back into the test's code.
            for (;;) pause();
        }
        if (read(ends[0], &port, sizeof port) != sizeof port) port = 0;
        close(ends[0]);
        close(ends[1]);
    }
    ~KillableHost() {
        // The test may have killed it already. Until waitpid collects it the process number stays
        // taken, so a second signal can't hit a stranger.
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);
    }
    pid_t process = 0;
    int port = 0;
};

TEST_F(HostRobustness, LostAccountsAreAsTheyWereLastTime) {
    namespace fs = std::filesystem;
    const fs::path accounts = folder / "data/accounts.db";
    const std::string copy = accounts.string() + ".copy";
    const auto damage = [&] { fs::resize_file(accounts, 20'000); };  // its first pages are whole
    const auto damageHead = [&] {
        constexpr int kFormat = 47;
        // Opened for reading too, because writing alone would empty the file. Here one byte
        // changes and the length stays, so the size gives no hint of the damage.
        std::fstream file(accounts, std::ios::in | std::ios::out | std::ios::binary);
        file.seekp(kFormat).put('\t');
    };
    const struct {
        std::function<void()> how;
        const char* complaint;
    } losses[] = {{damage, "accounts.db.damaged"},
                  {damageHead, "accounts.db.damaged"},
                  {[&] { fs::remove(accounts); }, "was missing"},
                  {[&] { fs::resize_file(accounts, 0); }, "was missing"}};
    EXPECT_EQ(FindJsonValue(LobbyClient(port, "Anna").CallLobby("ANS_BUY_ITEM", "\"ID\":5"), "ID"),
              "1110000012");
    for (const auto& loss : losses) {
        SCOPED_TRACE(loss.complaint);
        // The host has to be down before its file is touched. Each round ends with the accounts
        // restored, so the next loss again hits a whole file.
        host.reset();
        loss.how();
        TakeLog();
        Start();
        EXPECT_NE(LobbyClient(port, "Anna").lobbyEntryAnswer.find("1110000012"), std::string::npos);
        const Lines log = TakeLog();
        ASSERT_EQ(log.size(), 1u);
        EXPECT_NE(log[0].find(loss.complaint), std::string::npos) << log[0];
    }

    // What begins anew takes no copy's place from which something might still be had.
    host.reset();
    damage();
    // Now the copy is useless too, and she begins without her grenade. The spoilt copy, 7 bytes
    // long like "nothing", has to be kept under another name, while a new and longer one takes its
    // place.
    std::ofstream(copy) << "nothing";
    Start();
    EXPECT_EQ(LobbyClient(port, "Anna").lobbyEntryAnswer.find("1110000012"), std::string::npos);
    host.reset();
    EXPECT_EQ(TakeLog().size(), 1u);
    EXPECT_EQ(fs::file_size(copy + "1"), 7u);
    EXPECT_GT(fs::file_size(copy), 7u);
}

TEST_F(OfflineHost, AccountsAreCopiedEveryDayAndSoonAfterTheFirstPlayersHaveCome) {
    namespace fs = std::filesystem;
    const fs::path copy = folder / "data/accounts.db.copy";
    const auto isCopied = [&] {  // since the last time
        // Dating the copy back by an hour makes a new one recognisable, yet leaves it too young
        // for the daily copy. Without this, two copies made in quick succession could hardly be
        // told apart.
        const fs::file_time_type before = fs::file_time_type::clock::now() - std::chrono::hours(1);
        if (fs::exists(copy)) fs::last_write_time(copy, before);
        Advance(601);
        return fs::exists(copy) && fs::last_write_time(copy) > before;
    };
    EXPECT_FALSE(isCopied()) << "there is nobody";
    const TestPlayer anna(*this, "Anna");
    EXPECT_TRUE(isCopied());
    EXPECT_FALSE(isCopied());
    const TestPlayer bruno(*this, "Bruno");
    EXPECT_TRUE(isCopied());
    const TestPlayer clara(*this, "Clara");
    EXPECT_FALSE(isCopied());
    // One copy is older than a day, the other is dated 25 hours ahead. If only age counted, the
    // second would block new copies until its date had passed.
    for (const int hours : {25, -25}) {  // also one of tomorrow, by a clock that was ahead
        const auto made = fs::file_time_type::clock::now() - std::chrono::hours(hours);
        fs::last_write_time(copy, made);
        Advance(601);
        EXPECT_NE(fs::last_write_time(copy), made) << hours;
    }
}

// Who comes back after a month has old mails, missions and rented things, and a friend to find: all that
// could be written down the next time.
TEST_F(HostRobustness, WhoOnlyLooksNeedsNoDisk) {
    const std::string mail = R"({"UKey":"","Email":"b@b.example","PW":"secret","NN":"Bruno","Platform":1})";
    {
        LobbyClient anna(port, "Anna");
        RawClient clan(port, "ClanHub"), auth(port, "AuthHub");
        clan.Call("ANS_LOGIN", anna.RequestJson(R"("NN":"Anna")"));
        clan.Call(
            "ANS_CLAN_CREATE",
            anna.RequestJson(R"("CN":"Yard","DSC":"All are welcome","JT":1,"MI":{"M":1,"BG":2,"F":3})"));
        const std::string uid = FindJsonValue(anna.CallLobby("ANS_BUY_ITEM", "\"ID\":7"), "UID");
        anna.CallLobby("ANS_BAGPACK_EVENT",
                       R"("EL":[{"bagpackIndex":0,"slotIndex":3,"equip":true,"uid":)" + uid + "}]");
        auth.Call("ANS_XJ_REGISTER", mail);
    }
    host->SetDateOffset(31 * 86'400.0);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    std::vector<std::pair<std::string, std::string>> seen;
    // Fills seen anew, in a fixed order that has() relies on: place 0 is the entry to the lobby, 1
    // and 2 are the logins, and 3 is the list of buddies.
    const auto look = [&] {
        LobbyClient anna(port, "Anna");
        seen = {{"the lobby", anna.lobbyEntryAnswer}};
        const auto ask = [&](RawClient& line, const std::string& method, const std::string& more) {
            seen.emplace_back(method, line.Call(method, anna.RequestJson(more)));
        };
        RawClient buddy(port, "BuddyHub"), clan(port, "ClanHub"), auth(port, "AuthHub", "&udid=new");
        for (RawClient* const line : {&buddy, &clan}) ask(*line, "ANS_LOGIN", R"("NN":"Anna")");
        ask(buddy, "ANS_BUDDY_LIST", "");
        ask(buddy, "ANS_REFRESH_RECOMMEND_FRIEND", "");
        for (const char* method : {"ANS_USER_BLOB_DATA", "ANS_ATTENDANCE_EVENT_LIST", "ANS_USER_SHOP_INFO"})
            ask(*anna.lobby, method, "");
        for (const char* method : {"ANS_MAILBOX_LIST", "ANS_NOTEBOX_LIST"})
            ask(*anna.lobby, method, R"("LUID":0,"MT":0)");
        seen.emplace_back("a new device", auth.Call("ANS_XJ_AUTH", mail));
    };
    const auto has = [&](std::size_t place, const std::string& part) {
        return seen[place].second.find(part) != std::string::npos;
    };
    const std::string knife = "\"EH\":24}";
    {
        // The limit holds for the whole process, and the host runs in it, so it can't write
        // either.
        const FullDisk disk;
        look();
    }
    for (const auto& [what, answer] : seen) EXPECT_EQ(FindJsonValue(answer, "RS"), "0") << what << answer;
    // The knife ran out long ago, but that can't be written down, so she is still shown it. Once
    // the disk has room again, the second look has to be without it.
    EXPECT_TRUE(has(0, "\"CU\":\"c1\"") && has(0, knife)) << seen[0].second;
    EXPECT_TRUE(has(3, "\"NN\":\"Bruno\"")) << seen[3].second;
    EXPECT_FALSE(TakeLog().empty());
    look();
    for (const auto& [what, answer] : seen) EXPECT_EQ(FindJsonValue(answer, "RS"), "0") << what << answer;
    EXPECT_FALSE(has(0, knife)) << seen[0].second;
}

// Gold becomes grenades, one for one: all of it, or nothing.
TEST_F(HostRobustness, AKilledHostLosesAndDoublesNothing) {
    // The fixture's host has to leave the data folder first, since the killable ones work on the
    // same files.
    host.reset();
    int known = 0;
    const auto goesOn = [&known](int round) {  // a busy machine dies more often before it has sold anything
        // Six rounds at least, and up to 60 as long as nothing has been sold.
        return round < 6 || (known == 0 && round < 60);
    };
    for (int round = 0; goesOn(round); ++round) {
        KillableHost mortal(folder);
        ASSERT_GT(mortal.port, 0);
        LobbyClient anna(mortal.port, "Anna"), bruno(mortal.port, "Bruno");
        int bought = 0;
        for (std::size_t at = 0;
             (at = bruno.lobbyEntryAnswer.find(R"("ID":1110000012,)", at)) != bruno.lobbyEntryAnswer.npos;
             ++at)
            ++bought;
        // All that were acknowledged, and at most the one that was on its way.
        EXPECT_TRUE(bought == known || bought == known + 1) << bought << " of " << known;
        // Bruno began with 5000 gold. If 12 grenades are in his bag, 4988 must be left, so goods
        // and payment were saved together or not at all.
        EXPECT_NE(bruno.lobbyEntryAnswer.find("\"GD\":[0," + std::to_string(5000 - bought) + ","),
                  bruno.lobbyEntryAnswer.npos);
        known = bought;

        const std::string mails = anna.CallLobby("ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
        const bool isTaken = mails.find("\"IT\":1") != mails.npos;
        // The gift is worth 1000 gold. She has 6000 if and only if the mail is marked as taken,
        // whichever moment the host died at.
        EXPECT_EQ(anna.lobbyEntryAnswer.find("\"GD\":[0,6000,") != anna.lobbyEntryAnswer.npos, isTaken)
            << anna.lobbyEntryAnswer << mails;

        std::thread killer([&] {
            // From round to round the host lives 7 milliseconds longer, 3, 10, 17 and so on, so it
            // dies at different points of its work.
            std::this_thread::sleep_for(std::chrono::milliseconds(7 * round + 3));
            kill(mortal.process, SIGKILL);
        });
        // Sent without waiting for an answer, so the kill may come before, during or after it. The
        // rounds that follow show what became of it.
        if (round == 3) anna.lobby->Send("ANS_TAKE_MAILBOX", anna.RequestJson(R"("UID":1,"MT":0)"));
        try {
            // known grows only after an answer has come. The loop has no other end than the
            // exception when the connection breaks.
            for (;; ++known) bruno.CallLobby("ANS_BUY_ITEM", "\"ID\":5");
        } catch (const std::exception&) {
        }
        // The thread uses mortal, so it has to be done before that is destroyed.
        killer.join();
    }
    // Without a single sale the comparisons above would have proved nothing.
    EXPECT_GT(known, 0);
}

}  // namespace
