// Clients that cheat, break off or flood, sign-ins from elsewhere, and a host that is killed.
#include <signal.h>
#include <sys/wait.h>

#include <sstream>
#include <thread>

#include "client/net/protocol/mail_protocol.h"
#include "client/net/protocol/room_protocol.h"
#include "client/net/protocol/shop_protocol.h"
#include "tests/host/still_host.h"

namespace {

using Hardship = SmallHost;
using Lines = std::vector<std::string>;

TEST_F(Hardship, WhoCheatsIsRefusedAndNobodyElseNotices) {
    Guest anna(port, "Anna"), mallory(port, "Mallory");
    const std::string asAnna = anna.Said();
    struct {
        const char* what;
        std::function<void()> act;
        const char* complaint;
    } const cases[] = {
        {"another one's key",
         [&] {
             for (int i = 0; i < 3; ++i)
                 EXPECT_EQ(mallory.lobby->Ask("ANS_USER_PROFILE", asAnna), R"({"RS":2503})");
             mallory.lobby->Tell("UPDATE_CHANGE_BAGPACK", anna.Said("\"Idx\":3"));
         },
         "FUNC_ANS_USER_PROFILE came with somebody else's key"},
        {"another one's key at the game hub",
         [&] {
             EXPECT_THROW(RawClient(port, "GameHub", "&ukey=" + anna.key + "&nick=Mallory"), std::exception);
         },
         "somebody who isn't in the lobby asks for the game hub"},
        {"a text that is no record",
         [&] {
             RawClient client(port, "LobbyHub");
             for (const char* text : {"", "{", "[]", R"({"UKey":7})", R"({"UKey":"x","LUID":1e99})"})
                 EXPECT_EQ(client.Ask("ANS_MAILBOX_LIST", text), R"({"RS":2506})") << text;
         },
         "FUNC_ANS_MAILBOX_LIST can't be read"},
        {"a frame that is no call",
         [&] {
             RawClient client(port, "LobbyHub");
             client.SendFrame("{\"H\":");
             EXPECT_NE(client.ReadFrame().find("\"E\":"), std::string::npos);
         },
         "a client sent what is no call"},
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
             for (int i = 0; i < 1000; ++i) client.Tell("UPDATE_PONG", "{}");
             EXPECT_THROW(client.Ask("ANS_SERVER_TIME", "{}"), std::exception);
         },
         "a client sends too many messages"},
        {"no request at all",
         [&] {
             RawSocket socket(port);
             socket.Send("\x16\x03\x01 hello?\r\n\r\n");
             EXPECT_TRUE(socket.IsClosed());
         },
         "a client sent what is no request"},
    };
    for (const auto& [what, act, complaint] : cases) {
        SCOPED_TRACE(what);
        act();
        EXPECT_EQ(Field(anna.Lobby("ANS_SERVER_TIME"), "RS"), "0");
        const Lines log = TakeLog();
        ASSERT_EQ(log.size(), 1u) << (log.empty() ? "" : log.back());
        EXPECT_EQ(log[0].find(complaint), 0u) << log[0];
    }
    for (const char* path :
         {"/../packed/host.json", "/%2e%2e/host.json", "/..%2fhost.json", "//etc/passwd", "/"})
        EXPECT_EQ(RawClient::Get(port, path), "404") << path;
    EXPECT_EQ(Field(anna.Lobby("ANS_USER_PROFILE"), "NN"), "Anna");
}

TEST_F(Hardship, TheNewestSignInWins) {
    Guest first(port, "Anna");
    Guest second(port, "Anna");
    EXPECT_EQ(first.auth->Push(), "SYNC_DUPLICATE_AUTH {}");
    EXPECT_EQ(first.lobby->Push(), "SYNC_DUPLICATE_LOGIN {}");
    EXPECT_EQ(first.Lobby("ANS_SERVER_TIME"), R"({"RS":2013})");
    EXPECT_EQ(Field(second.Lobby("ANS_SERVER_TIME"), "RS"), "0");

    // From the channel back to the list, over a new connection, once.
    EXPECT_EQ(second.Lobby("ANS_CHANNEL_LEAVE"), R"({"RS":0})");
    RawClient auth(port, "AuthHub");
    const std::string back = auth.Ask("ANS_CHANNEL_MOVER_ENTRY", second.Said(R"("SKey":"","ChNum":0)"));
    EXPECT_EQ(Field(back, "RS"), "0");
    EXPECT_EQ(auth.Ask("ANS_CHANNEL_MOVER_ENTRY", second.Said(R"("SKey":"","ChNum":0)")), R"({"RS":2017})");
    EXPECT_EQ(Field(auth.Ask("ANS_GAME_CHANNEL_LIST", second.Said()), "CCU"), "0");
    RawClient lobby(port, "LobbyHub");
    const auto enter = [&](const std::string& hash) {
        return Field(lobby.Ask("ANS_XJ_LOBBY_ENTER", second.Said("\"XjToken\":\"" + second.token +
                                                                 "\",\"HashKey\":\"" + hash + "\"")),
                     "RS");
    };
    EXPECT_EQ(enter(second.lobbyKey), "2013");
    EXPECT_EQ(enter(Field(back, "HashKey")), "0");
}

TEST_F(Hardship, AddressAndPasswordOpenAnAccount) {
    RawClient auth(port, "AuthHub");
    const auto answer = [&](const std::string& method, const std::string& mail, const std::string& password,
                            const std::string& name = "") {
        const std::string said =
            auth.Ask(method, "{\"UKey\":\"\",\"Email\":\"" + mail + "\",\"PW\":\"" + password +
                                 "\",\"NN\":\"" + name + "\",\"Platform\":1}");
        return Field(said, "RS") + " " + Field(said, "XjCode");
    };
    EXPECT_EQ(answer("ANS_XJ_AUTH", "a@b.example", "secret"), "2511 5");
    EXPECT_EQ(answer("ANS_XJ_REGISTER", "a@b.example", "secret", "Anna"), "0 0");
    EXPECT_EQ(answer("ANS_XJ_REGISTER", "A@b.example", "secret", "Berta"), "112 ");
    EXPECT_EQ(answer("ANS_XJ_REGISTER", "b@b.example", "secret", "anna"), "110 ");
    EXPECT_EQ(answer("ANS_XJ_AUTH", "a@b.example", "Secret"), "2511 100");
    EXPECT_EQ(answer("ANS_XJ_AUTH", "A@B.example", "secret"), "0 0");
    for (const auto& entry : std::filesystem::directory_iterator(folder / "data")) {
        std::ifstream file(entry.path(), std::ios::binary);
        const std::string bytes{std::istreambuf_iterator(file), {}};
        EXPECT_EQ(bytes.find("secret"), bytes.npos) << entry.path();
    }
}

// Every method gets numbers from the edges of what its fields can hold. Whatever it makes of them, it
// answers, and the sanitizers stay silent.
TEST_F(Hardship, OddNumbersHurtNobody) {
    constexpr std::pair<const char*, const char*> kMethods[] = {
        {"LobbyHub",
         "ANS_ATTENDANCE_EVENT_LIST ANS_BAGPACK_EVENT ANS_BUY_ITEM ANS_CHANGE_CHARACTER "
         "ANS_CHANGE_USER_BLOB_DATA ANS_CHANNEL_LEAVE ANS_CHECK_ATTENDANCE_EVENT ANS_COUPON_REWARD "
         "ANS_DELETE_EXPIRE_ITEM ANS_DELETE_MAILBOX ANS_INVENTORY_NEW_ITEM ANS_ITEM_PERIOD_EXTENTION "
         "ANS_KT_REWARD ANS_MAILBOX_LIST ANS_MISSION_REWARD ANS_NOTEBOX_LIST ANS_PACKAGE_INFO "
         "ANS_PACKAGE_REWARD "
         "ANS_PLAYER_DEFAULT_ITEM ANS_PRE_REGISTER_REWARD ANS_REFERRAL_REWARD ANS_SEND_NOTE ANS_SERVER_TIME "
         "ANS_TAKE_MAILBOX ANS_USER_BLOB_DATA ANS_USER_PROFILE ANS_USER_SHOP_INFO ANS_XJ_LOBBY_ENTER "
         "UPDATE_CHANGE_BAGPACK UPDATE_GAME_OPTION UPDATE_INVENTORY_NEW_ITEM UPDATE_MISSION_DATA"},
        {"GameHub",
         "ANS_CHANGE_ROOM_ALLOW_TYPE ANS_CHANGE_WAITING_ROOM_INFO ANS_CHANGE_WAITING_ROOM_PASSWORD "
         "ANS_GET_DROP_ITEM ANS_INTRUSION_LOADING_END ANS_INTRUSION_START ANS_JOIN_ROOM ANS_LOGIN "
         "ANS_MAKE_ROOM ANS_QUICK_JOIN ANS_ROOM_LIST ANS_TRAINING_GAME_END UPDATE_CANCEL_DEFUSE_C4 "
         "UPDATE_CHANGE_TEAM UPDATE_CHANGE_WEAPON_SLOT UPDATE_DROP_C4_POS UPDATE_DROP_ITEM "
         "UPDATE_ENTER_WORLD UPDATE_EXIT_WORLD UPDATE_FIND_OUT_C4 UPDATE_FINISH_DEFUSE_C4 "
         "UPDATE_FINISH_SETUP_C4 UPDATE_FIRE UPDATE_GAME_START UPDATE_GAME_START_CANCEL "
         "UPDATE_GAME_START_COUNT UPDATE_GET_DROP_C4 UPDATE_HIT_GRENADE UPDATE_KNIFE_ATTACK "
         "UPDATE_LEAVE_WAITING_ROOM UPDATE_LOADING_END UPDATE_PLAYER_POS_STATE UPDATE_RADIO_MESSAGE "
         "UPDATE_RELOAD UPDATE_RELOAD_FINISH UPDATE_START_DEFUSE_C4 UPDATE_START_SETUP_C4 UPDATE_SUICIDE "
         "UPDATE_SYNC_GV_ANIM_TYPE UPDATE_THROW_GRENADE UPDATE_USER_ZOOM_STEP UPDATE_VELOCITY_ROTATION"},
        {"LobbyChatHub", "UPDATE_USER_CHAT"},
    };
    constexpr const char* kNumbers[] = {"RN",
                                        "eMI",
                                        "MI",
                                        "TI",
                                        "Idx",
                                        "UID",
                                        "MT",
                                        "RT",
                                        "ID",
                                        "IUID",
                                        "SIID",
                                        "GID",
                                        "LV",
                                        "LUID",
                                        "ReqType",
                                        "EventID",
                                        "AttendanceTurn",
                                        "blobIndex",
                                        "slot",
                                        "SI",
                                        "NEWSI",
                                        "CA",
                                        "MA",
                                        "GUID",
                                        "WS",
                                        "weaponIndex",
                                        "hitCharIndex",
                                        "hitNodeType",
                                        "attackType",
                                        "voiceType",
                                        "RAT",
                                        "AF",
                                        "Kill",
                                        "Death",
                                        "roomID",
                                        "CT"};
    const auto fields = [&](const std::string& value) {
        std::string text;
        for (const char* name : kNumbers)
            text += std::string(text.empty() ? "\"" : ",\"") + name + "\":" + value;
        return text + ",\"bulletList\":[{\"hitCharIndex\":" + value + ",\"hitNodeType\":" + value +
               "}],\"EL\":[{\"bagpackIndex\":" + value + ",\"slotIndex\":" + value +
               ",\"uid\":3,\"equip\":true}],\"RO\":{\"GK\":" + value + ",\"GRW\":" + value +
               ",\"GT\":" + value + "},\"NewItemList\":[" + value + "],\"vPos\":{\"x\":1e38}";
    };
    Start({.callsPerSecond = 1e6, .hurry = 20});
    Visitor anna(port, "Anna"), bruno(port, "Bruno");
    for (const bool inMatch : {false, true}) {
        const std::string room = "\"RN\":" + Field(anna.Game("ANS_MAKE_ROOM", R"("PW":"","AO":1)"), "RN");
        bruno.Game("ANS_QUICK_JOIN");
        if (inMatch) {
            anna.Tell("UPDATE_GAME_START_COUNT", room);
            anna.Game("ANS_ROOM_LIST");
            for (Visitor* each : {&anna, &bruno}) each->Tell("UPDATE_GAME_START", room);
            for (Visitor* each : {&anna, &bruno}) each->Game("ANS_ROOM_LIST");  // it has begun for both
            for (Visitor* each : {&anna, &bruno}) each->Tell("UPDATE_LOADING_END", "\"UT\":0");
            while (!bruno.game->Push().starts_with("SYNC_ROUND_START ")) {
            }
        }
        for (const char* value :
             {"-1", "0", "1", "3", "14", "127", "255", "32767", "-32768", "2147483647", "-2147483648"})
            for (const auto& [hub, methods] : kMethods) {
                RawClient& client = *(hub == std::string("LobbyHub")  ? anna.lobby
                                      : hub == std::string("GameHub") ? anna.game
                                                                      : anna.chat);
                std::istringstream names(methods);
                for (std::string method; names >> method;) {
                    if (method == "ANS_CHANNEL_LEAVE" || method == "ANS_XJ_LOBBY_ENTER" ||
                        method == "UPDATE_EXIT_WORLD")
                        continue;
                    const std::string answer = client.Ask(method, anna.Said(fields(value)));
                    EXPECT_EQ(answer.empty(), method.starts_with("UPDATE_")) << method << " " << value;
                    EXPECT_NE(Field(answer, "RS"), "1002") << method << " " << value;
                }
            }
    }
    EXPECT_EQ(Field(bruno.Lobby("ANS_SERVER_TIME"), "RS"), "0");
    for (const std::string& line : TakeLog()) EXPECT_NE(line.find("can't be read"), line.npos) << line;
}

// A host in a process of its own, that can be killed.
struct Mortal {
    explicit Mortal(const std::filesystem::path& folder) {
        int ends[2];
        if (pipe(ends) != 0) throw std::runtime_error("no pipe");
        process = fork();
        if (process == 0) {
            host::Host host({.packed = folder / "packed", .data = folder / "data"});
            const int port = std::stoi(host.Address().substr(17));
            if (write(ends[1], &port, sizeof port) != sizeof port) _exit(1);
            for (;;) pause();
        }
        if (read(ends[0], &port, sizeof port) != sizeof port) port = 0;
        close(ends[0]);
        close(ends[1]);
    }
    ~Mortal() {
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);
    }
    pid_t process = 0;
    int port = 0;
};

TEST_F(Hardship, LostAccountsAreAsTheyWereLastTime) {
    namespace fs = std::filesystem;
    const fs::path accounts = folder / "data/accounts.db";
    const std::string copy = accounts.string() + ".copy";
    const auto damage = [&] { fs::resize_file(accounts, 20'000); };  // its first pages are whole
    const struct {
        std::function<void()> how;
        const char* complaint;
    } losses[] = {{damage, "accounts.db.damaged"},
                  {[&] { fs::remove(accounts); }, "were missing"},
                  {[&] { fs::resize_file(accounts, 0); }, "were missing"}};
    EXPECT_EQ(Field(Guest(port, "Anna").Lobby("ANS_BUY_ITEM", "\"ID\":5"), "ID"), "1110000012");
    for (const auto& loss : losses) {
        SCOPED_TRACE(loss.complaint);
        host.reset();
        loss.how();
        TakeLog();
        Start();
        EXPECT_NE(Guest(port, "Anna").entry.find("1110000012"), std::string::npos);
        const Lines log = TakeLog();
        ASSERT_EQ(log.size(), 1u);
        EXPECT_NE(log[0].find(loss.complaint), std::string::npos) << log[0];
    }

    // What begins anew takes no copy's place from which something might still be had.
    host.reset();
    damage();
    std::ofstream(copy) << "nothing";
    Start();
    EXPECT_EQ(Guest(port, "Anna").entry.find("1110000012"), std::string::npos);
    host.reset();
    EXPECT_EQ(TakeLog().size(), 1u);
    EXPECT_EQ(fs::file_size(copy + "1"), 7u);
    EXPECT_GT(fs::file_size(copy), 7u);
}

TEST_F(StillHost, AccountsAreCopiedEveryDay) {
    namespace fs = std::filesystem;
    const fs::path copy = folder / "data/accounts.db.copy";
    Start();  // what ran before has left one
    const auto yesterday = fs::file_time_type::clock::now() - std::chrono::hours(25);
    fs::last_write_time(copy, yesterday);
    Wait(3601);
    EXPECT_GT(fs::last_write_time(copy), yesterday);
}

// Gold becomes grenades, one for one: all of it, or nothing.
TEST_F(Hardship, AKilledHostLosesAndDoublesNothing) {
    host.reset();
    int known = 0;
    for (int round = 0; round < 6; ++round) {
        Mortal mortal(folder);
        ASSERT_GT(mortal.port, 0);
        Guest anna(mortal.port, "Anna"), bruno(mortal.port, "Bruno");
        int bought = 0;
        for (std::size_t at = 0; (at = bruno.entry.find(R"("ID":1110000012,)", at)) != bruno.entry.npos; ++at)
            ++bought;
        // All that were acknowledged, and at most the one that was on its way.
        EXPECT_TRUE(bought == known || bought == known + 1) << bought << " of " << known;
        EXPECT_NE(bruno.entry.find("\"GD\":[0," + std::to_string(5000 - bought) + ","), bruno.entry.npos);
        known = bought;

        const std::string mails = anna.Lobby("ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
        const bool isTaken = mails.find("\"IT\":1") != mails.npos;
        EXPECT_EQ(anna.entry.find("\"GD\":[0,6000,") != anna.entry.npos, isTaken) << anna.entry << mails;

        std::thread killer([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(7 * round + 3));
            kill(mortal.process, SIGKILL);
        });
        if (round == 3) anna.lobby->Tell("ANS_TAKE_MAILBOX", anna.Said(R"("UID":1,"MT":0)"));
        try {
            for (;; ++known) bruno.Lobby("ANS_BUY_ITEM", "\"ID\":5");
        } catch (const std::exception&) {
        }
        killer.join();
    }
    EXPECT_GT(known, 0);
}

}  // namespace
