// Puts the host under load: players in full rooms, each sending where he is 20 times a second. Counts what
// gets lost or out of order, and shows what the host's process needs for it.
//
//     load_host [PLAYERS] [SECONDS]
//
// Ten share a room, and nobody may be alone in his.
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <thread>

#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/auth_protocol.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/lobby_protocol.h"
#include "client/net/protocol/room_protocol.h"
#include "engine/net/hub_client.h"
#include "engine/scene/world.h"
#include "host/host.h"

using namespace engine;
using namespace QivServerCommon;
namespace fs = std::filesystem;

namespace {

constexpr int kRoomHolds = 10;
constexpr double kGap = 0.05;
constexpr float kStep = 0.25f;  // he walks no faster than others: the host would doubt it

double Now() {
    using namespace std::chrono;
    static const auto start = steady_clock::now();
    return duration<double>(steady_clock::now() - start).count();
}

struct Load : Object {
    World world{[](const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); }};
    std::string hubs;
    long heard = 0, lost = 0, swapped = 0;
    std::vector<float> delays;

    template <class Condition>
    void Until(Condition condition) {
        for (const double end = Now() + 60; !condition(); world.Frame(Now()))
            if (Now() > end) throw std::runtime_error("the host doesn't answer");
    }
};

struct Client : Object {
    Client(Load& load, int number)
        : load(load), number(number), authLine(load.hubs, {&auth}), lobbyLine(load.hubs, {&lobby}) {
        authLine.Open();
        lobbyLine.Open();
        AuthProtocol::REQ_CREATE_GUEST guest;
        guest.UDID = "load-" + std::to_string(number);
        Ask<AuthProtocol::ANS_CREATE_GUEST>(auth, guest);
        AuthProtocol::REQ_GUEST_LOGIN in;
        in.UDID = guest.UDID;
        const auto signedIn = Ask<AuthProtocol::ANS_GUEST_LOGIN>(auth, in);
        key = signedIn.UKey;
        const std::string hash =
            Ask<AuthProtocol::ANS_XJ_AUTH_ENTER>(auth, AuthProtocol::REQ_XJ_AUTH_ENTER()).HashKey;
        AuthProtocol::REQ_XJ_SET_NICKNAME name;
        name.NN = "Load" + std::to_string(number);
        Ask<AuthProtocol::ANS_XJ_SET_NICKNAME>(auth, name);
        authLine.Close();
        LobbyProtocol::REQ_XJ_LOBBY_ENTER enter;
        enter.XjToken = signedIn.Token;
        enter.HashKey = hash;
        Ask<LobbyProtocol::ANS_XJ_LOBBY_ENTER>(lobby, enter);
        gameLine = std::make_unique<HubConnection>(load.hubs, std::vector{&game});
        gameLine->query = {{"ukey", key}, {"nick", name.NN}};
        game.On("FUNC_SYNC_VELOCITY_ROTATION", {this, &Client::Hear});
        game.On("FUNC_SYNC_GAME_START", {this, [this](HubProxy&, const HubMessage&) { plays = true; }});
        gameLine->Open();
    }

    template <class Answer, class Request>
    Answer Ask(HubProxy& hub, Request request) {
        request.UKey = key;
        std::optional<Answer> answer;
        const auto take = [&](HubProxy&, const HubMessage&, const std::string& text) {
            answer = FromJson<Answer>(text);
        };
        const auto fail = [](HubProxy&, const HubMessage&, const std::string& why) {
            throw std::runtime_error(why);
        };
        load.Until([&] {
            return hub.Call("FUNC_" + std::string(Answer::Fields().name), {ToJson(request)}, {this, take},
                            {this, fail});
        });
        load.Until([&] { return answer.has_value(); });
        return *answer;
    }
    template <class Notice>
    void Tell(Notice notice) {
        notice.UKey = key;
        game.Call("FUNC_" + std::string(Notice::Fields().name), {ToJson(notice)});
    }

    void Move() {
        GameProtocol::UPDATE_VELOCITY_ROTATION notice;
        notice.vPos.x = static_cast<float>(++sent) * kStep;
        notice.vPos.y = static_cast<float>(Now());
        notice.vVel.x = kStep / static_cast<float>(kGap);
        notice.rot.w = 1;
        Tell(notice);
    }
    void Hear(HubProxy&, const HubMessage& push) {
        const auto move = FromJson<GameProtocol::SYNC_VELOCITY_ROTATION>(push.arguments.at(0));
        int& last = lastOf.at(move.charIndex);
        const int now = static_cast<int>(move.vPos.x / kStep);
        ++load.heard;
        if (now <= last)
            ++load.swapped;
        else
            load.lost += now - last - 1;
        last = std::max(last, now);
        load.delays.push_back(static_cast<float>(Now()) - move.vPos.y);
    }

    Load& load;
    const int number;
    HubProxy auth{"AuthHub"}, lobby{"LobbyHub"}, game{"GameHub"};
    HubConnection authLine, lobbyLine;
    std::unique_ptr<HubConnection> gameLine;
    std::string key;
    int sent = 0;
    bool plays = false;
    std::array<int, 32> lastOf{};
};

struct Process {
    double seconds = 0;  // of computing
    long kilobytes = 0;
};
Process Look(pid_t process) {
    Process seen;
    std::ifstream stat("/proc/" + std::to_string(process) + "/stat");
    std::string word;
    for (int i = 1; i <= 24 && stat >> word; ++i) {
        if (i == 14 || i == 15) seen.seconds += std::stod(word) / static_cast<double>(sysconf(_SC_CLK_TCK));
        if (i == 24) seen.kilobytes = std::stol(word) * (sysconf(_SC_PAGESIZE) / 1024);
    }
    return seen;
}

void Run(const std::string& address, pid_t process, int players, double seconds) {
    Load load;
    load.hubs = address + "hub";
    std::vector<std::unique_ptr<Client>> clients;
    for (int i = 0; i < players; ++i) clients.push_back(std::make_unique<Client>(load, i));
    std::printf("%d players are in the lobby after %.1f s\n", players, Now());

    int room = 0;
    for (int i = 0; i < players; ++i) {
        if (i % kRoomHolds == 0) {
            room = clients[i]
                       ->Ask<LobbyProtocol::ANS_MAKE_ROOM>(clients[i]->game, LobbyProtocol::REQ_MAKE_ROOM())
                       .RI.RN;
            continue;
        }
        LobbyProtocol::REQ_JOIN_ROOM join;
        join.RN = room;
        clients[i]->Ask<LobbyProtocol::ANS_JOIN_ROOM>(clients[i]->game, join);
    }
    for (int i = 0; i < players; ++i) {
        LobbyProtocol::UPDATE_GAME_START_COUNT count;
        LobbyProtocol::UPDATE_GAME_START start;
        count.RN = start.RN = i / kRoomHolds + 1;
        if (i % kRoomHolds == 0) {
            clients[i]->Tell(count);
            clients[i]->Ask<LobbyProtocol::ANS_ROOM_LIST>(clients[i]->game, LobbyProtocol::REQ_ROOM_LIST());
        }
        clients[i]->Tell(start);
    }
    load.Until([&] { return std::ranges::all_of(clients, &Client::plays); });
    for (const auto& client : clients) client->Tell(GameProtocol::UPDATE_LOADING_END());

    const double start = Now();
    const Process before = Look(process);
    double nextLine = start + 10;
    for (long move = 0; Now() < start + seconds;) {
        // One after the other, evenly over the time between two moves.
        for (; start + move * kGap / players <= Now(); ++move) clients[move % players]->Move();
        load.world.Frame(Now());
        if (Now() < nextLine) continue;
        nextLine += 10;
        std::printf("  %3.0f s: %ld MB\n", Now() - start, Look(process).kilobytes / 1024);
    }
    const Process after = Look(process);
    const double took = Now() - start;
    const double end = Now() + 1;
    load.Until([&] { return Now() > end; });

    long expected = 0;
    for (int i = 0; i < players; ++i) {
        const int first = i / kRoomHolds * kRoomHolds, size = std::min(players - first, kRoomHolds);
        expected += static_cast<long>(clients[i]->sent) * (size - 1);
    }
    std::ranges::sort(load.delays);
    const auto delay = [&](double part) {
        return 1000 * load.delays.at(static_cast<std::size_t>(part * (load.delays.size() - 1)));
    };
    std::printf("%ld messages heard of %ld, %ld out of order\n", load.heard, expected, load.swapped);
    std::printf("on the way: half of them %.1f ms, 99 of 100 at most %.1f ms\n", delay(0.5), delay(0.99));
    std::printf("the host took %.0f %% of one core, and %ld MB before, %ld MB after\n",
                100 * (after.seconds - before.seconds) / took, before.kilobytes / 1024,
                after.kilobytes / 1024);
}

}  // namespace

int main(int count, char** words) {
    const int players = count > 1 ? std::atoi(words[1]) : 200;
    const double seconds = count > 2 ? std::atof(words[2]) : 60;
    if (players < 2 || players % kRoomHolds == 1 || seconds <= 0)
        return std::fprintf(stderr, "load_host [PLAYERS] [SECONDS]: nobody may be alone in a room of %d\n",
                            kRoomHolds), 2;
    const fs::path folder = fs::temp_directory_path() / ("load_host" + std::to_string(getpid()));
    fs::create_directories(folder / "files");
    std::ofstream(folder / "host.json")
        << R"({"ModeInfoTable":[{"ModeType":0,"DefaultOptionTime":"3600","DefaultOptionGoal":"9"}]})";
    int ends[2];
    if (pipe(ends) != 0) return 1;
    const pid_t process = fork();
    if (process == 0) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        const host::Host host({.packed = folder, .data = folder / "data"});
        char address[64] = {};
        host.Address().copy(address, sizeof address - 1);
        if (write(ends[1], address, sizeof address) < 0) _exit(1);
        for (;;) pause();
    }
    int result = 0;
    try {
        char address[64] = {};
        if (read(ends[0], address, sizeof address) < 0) throw std::runtime_error("no host");
        Run(address, process, players, seconds);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        result = 1;
    }
    kill(process, SIGKILL);
    waitpid(process, nullptr, 0);
    fs::remove_all(folder);
    return result;
}
