// Measures how many players the servers can carry: load_test [PLAYERS] [SECONDS]
//
// The players are in full rooms of ten, and each sends its position 20 times a second. Prints how many
// messages get lost or arrive out of order, how long they take, and how much time and memory the servers'
// process needs.
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <memory>
#include <optional>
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

constexpr int kMaxPlayersPerRoom = 10;
constexpr double kUpdateInterval = 0.05;  // seconds between two positions of a player
// How far a player moves between two positions. The servers refuse players who move faster than they can
// walk.
constexpr float kStepLength = 0.25f;

// Returns the time on the clock since the first call.
double SecondsSinceStart() {
    using namespace std::chrono;
    static const auto start = steady_clock::now();
    return duration<double>(steady_clock::now() - start).count();
}

// What all clients share: the world that receives their messages, and the statistics.
struct LoadTest : Object {
    World world{[](const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); }};
    std::string hubUrl;
    long received = 0, lost = 0, outOfOrder = 0;
    std::vector<float> delays;  // in seconds, one for each received message

    // Runs frames, in which messages arrive, until the condition is met.
    template <class Condition>
    void WaitUntil(Condition condition) {
        constexpr double kTimeout = 60;  // seconds
        const double end = SecondsSinceStart() + kTimeout;
        while (!condition()) {
            if (SecondsSinceStart() > end) throw std::runtime_error("the servers don't respond");
            world.RunFrame(SecondsSinceStart());
        }
    }

    // Runs frames for this time.
    void Wait(double seconds) {
        const double end = SecondsSinceStart() + seconds;
        WaitUntil([&] { return SecondsSinceStart() > end; });
    }
};

// Returns the name of a method of the servers. Each method is named after the type of message that it returns
// or, if it returns nothing, after the type that it gets.
template <class Message>
std::string MethodName() {
    const std::string typeName(Message::Fields().name);
    return "FUNC_" + typeName;
}

// A player who signs in and enters the lobby. In the match, the player walks in a straight line, so that the
// receivers can calculate the number of each message from its position.
struct Client : Object {
    Client(LoadTest& test, int number)
        : test(test), authConnection(test.hubUrl, {&auth}), lobbyConnection(test.hubUrl, {&lobby}) {
        const std::string deviceId = "load-" + std::to_string(number);
        const std::string nickname = "Load" + std::to_string(number);
        authConnection.Open();
        lobbyConnection.Open();
        CreateGuestAccount(deviceId);
        const std::string token = LogIn(deviceId);
        const std::string hashKey = RequestHashKey();
        SetNickname(nickname);
        authConnection.Close();
        EnterLobby(token, hashKey);
        ConnectToGame(nickname);
    }

    // Creates an account that belongs to the device and needs no password.
    void CreateGuestAccount(const std::string& deviceId) {
        AuthProtocol::REQ_CREATE_GUEST guest;
        guest.UDID = deviceId;
        Request<AuthProtocol::ANS_CREATE_GUEST>(auth, guest);
    }

    // Stores the key that all later messages contain, and returns the token that the lobby asks for.
    std::string LogIn(const std::string& deviceId) {
        AuthProtocol::REQ_GUEST_LOGIN login;
        login.UDID = deviceId;
        const auto answer = Request<AuthProtocol::ANS_GUEST_LOGIN>(auth, login);
        userKey = answer.UKey;
        return answer.Token;
    }

    // Returns the hash key, which the lobby asks for in addition to the token.
    std::string RequestHashKey() {
        return Request<AuthProtocol::ANS_XJ_AUTH_ENTER>(auth, AuthProtocol::REQ_XJ_AUTH_ENTER()).HashKey;
    }

    void SetNickname(const std::string& nickname) {
        AuthProtocol::REQ_XJ_SET_NICKNAME request;
        request.NN = nickname;
        Request<AuthProtocol::ANS_XJ_SET_NICKNAME>(auth, request);
    }

    // Enters the lobby. The token and the hash key show that the player has signed in.
    void EnterLobby(const std::string& token, const std::string& hashKey) {
        LobbyProtocol::REQ_XJ_LOBBY_ENTER enter;
        enter.XjToken = token;
        enter.HashKey = hashKey;
        Request<LobbyProtocol::ANS_XJ_LOBBY_ENTER>(lobby, enter);
    }

    // Opens the connection for rooms and matches.
    void ConnectToGame(const std::string& nickname) {
        gameConnection = std::make_unique<HubConnection>(test.hubUrl, std::vector{&game});
        gameConnection->query = {{"ukey", userKey}, {"nick", nickname}};
        game.On("FUNC_SYNC_VELOCITY_ROTATION", {this, &Client::OnPlayerMoved});
        game.On("FUNC_SYNC_GAME_START", {this, [this](HubProxy&, const HubMessage&) { isPlaying = true; }});
        gameConnection->Open();
    }

    // Sends a message as soon as the hub is connected, and returns the answer. Throws if none comes in time.
    // The type `Answer` determines which method of the servers is called, see MethodName().
    template <class Answer, class Message>
    Answer Request(HubProxy& hub, Message message) {
        message.UKey = userKey;
        const auto answer = std::make_shared<std::optional<Answer>>();  // may arrive after the timeout
        const auto storeAnswer = [answer](HubProxy&, const HubMessage&, const std::string& text) {
            *answer = FromJson<Answer>(text);
        };
        const auto throwError = [](HubProxy&, const HubMessage&, const std::string& error) {
            throw std::runtime_error(error);  // the hub catches and logs it
        };
        const auto trySend = [&] {  // returns false while the hub isn't connected
            return hub.Call(MethodName<Answer>(), {ToJson(message)}, {this, storeAnswer}, {this, throwError});
        };
        test.WaitUntil(trySend);
        test.WaitUntil([&] { return answer->has_value(); });
        return **answer;
    }

    // Sends a message that has no answer.
    template <class Message>
    void Notify(Message message) {
        message.UKey = userKey;
        game.Call(MethodName<Message>(), {ToJson(message)});
    }

    // Sends a position to the other players in the room. Its x coordinate numbers the message, and its y
    // coordinate holds the time, so that the receivers can measure losses and delays.
    void SendPositionUpdate() {
        GameProtocol::UPDATE_VELOCITY_ROTATION move;
        move.vPos.x = static_cast<float>(++sentUpdateCount) * kStepLength;
        move.vPos.y = static_cast<float>(SecondsSinceStart());
        move.vVel.x = kStepLength / static_cast<float>(kUpdateInterval);  // velocity
        move.rot.w = 1;
        Notify(move);
    }

    // Receives a position that another player has sent with SendPositionUpdate(), and adds it to the
    // statistics.
    void OnPlayerMoved(HubProxy&, const HubMessage& message) {
        const auto move = FromJson<GameProtocol::SYNC_VELOCITY_ROTATION>(message.arguments.at(0));
        int& lastNumber = lastUpdateNumbers.at(move.charIndex);
        const int number = static_cast<int>(move.vPos.x / kStepLength);
        ++test.received;
        if (number <= lastNumber)
            ++test.outOfOrder;
        else
            test.lost += number - lastNumber - 1;
        lastNumber = std::max(lastNumber, number);
        test.delays.push_back(static_cast<float>(SecondsSinceStart()) - move.vPos.y);
    }

    LoadTest& test;
    HubProxy auth{"AuthHub"}, lobby{"LobbyHub"}, game{"GameHub"};
    HubConnection authConnection, lobbyConnection;
    std::unique_ptr<HubConnection> gameConnection;
    std::string userKey;
    int sentUpdateCount = 0;
    bool isPlaying = false;
    std::array<int, 32> lastUpdateNumbers{};  // by the sender's index in the room
};
using Clients = std::vector<std::unique_ptr<Client>>;

struct ProcessUsage {
    double cpuSeconds = 0;
    long memoryInKilobytes = 0;
};

// Returns how much processor time a process has used, and how much memory it uses now. Both are 0 if the
// system has no information about the process.
ProcessUsage MeasureProcess(pid_t process) {
    constexpr std::size_t kUserTime = 13, kSystemTime = 14, kResidentPages = 23;  // indices of fields
    std::ifstream stat("/proc/" + std::to_string(process) + "/stat");
    const std::vector<std::string> fields(std::istream_iterator<std::string>(stat), {});
    if (fields.size() <= kResidentPages) return {};
    const auto ticksPerSecond = static_cast<double>(sysconf(_SC_CLK_TCK));
    const long kilobytesPerPage = sysconf(_SC_PAGESIZE) / 1024;
    return {.cpuSeconds = std::stod(fields[kUserTime]) / ticksPerSecond +
                          std::stod(fields[kSystemTime]) / ticksPerSecond,
            .memoryInKilobytes = std::stol(fields[kResidentPages]) * kilobytesPerPage};
}

// Creates a room, and returns its number.
int CreateRoom(Client& client) {
    const auto answer =
        client.Request<LobbyProtocol::ANS_MAKE_ROOM>(client.game, LobbyProtocol::REQ_MAKE_ROOM());
    const auto& room = answer.RI;
    return room.RN;
}

void JoinRoom(Client& client, int roomNumber) {
    LobbyProtocol::REQ_JOIN_ROOM join;
    join.RN = roomNumber;
    client.Request<LobbyProtocol::ANS_JOIN_ROOM>(client.game, join);
}

// Puts all clients into rooms, because only players in a match send positions.
void FillRooms(const Clients& clients) {
    int roomNumber = 0;
    for (std::size_t i = 0; i < clients.size(); ++i) {
        const bool isFirstInRoom = i % kMaxPlayersPerRoom == 0;
        if (isFirstInRoom)
            roomNumber = CreateRoom(*clients[i]);
        else
            JoinRoom(*clients[i], roomNumber);
    }
}

// Begins the countdown to the match. Then requests the list of rooms, only to wait: its answer shows that the
// servers have handled the message before it.
void BeginCountdown(Client& client, int roomNumber) {
    LobbyProtocol::UPDATE_GAME_START_COUNT countdown;
    countdown.RN = roomNumber;
    client.Notify(countdown);
    client.Request<LobbyProtocol::ANS_ROOM_LIST>(client.game, LobbyProtocol::REQ_ROOM_LIST());
}

void ReportCountdownEnd(Client& client, int roomNumber) {
    LobbyProtocol::UPDATE_GAME_START countdownEnd;
    countdownEnd.RN = roomNumber;
    client.Notify(countdownEnd);
}

// Starts a match in each room, and waits until all have begun. The clients report at once that their
// countdown is over. The servers accept that, because each client counts for itself.
void StartMatches(LoadTest& test, const Clients& clients) {
    for (std::size_t i = 0; i < clients.size(); ++i) {
        const int roomNumber = static_cast<int>(i) / kMaxPlayersPerRoom + 1;
        const bool isFirstInRoom = i % kMaxPlayersPerRoom == 0;
        if (isFirstInRoom) BeginCountdown(*clients[i], roomNumber);
        ReportCountdownEnd(*clients[i], roomNumber);
    }
    test.WaitUntil([&] { return std::ranges::all_of(clients, &Client::isPlaying); });
    for (const auto& client : clients) client->Notify(GameProtocol::UPDATE_LOADING_END());
}

// Lets the clients send their positions in turn, evenly distributed over the time.
class UpdateSender {
public:
    explicit UpdateSender(const Clients& clients) : clients_(clients) {}

    // Sends all updates that are due by now.
    void SendDueUpdates() {
        const double timeBetweenUpdates = kUpdateInterval / static_cast<double>(clients_.size());
        while (start_ + static_cast<double>(sentCount_) * timeBetweenUpdates <= SecondsSinceStart()) {
            clients_[static_cast<std::size_t>(sentCount_) % clients_.size()]->SendPositionUpdate();
            ++sentCount_;
        }
    }

private:
    const Clients& clients_;
    const double start_ = SecondsSinceStart();
    long sentCount_ = 0;
};

// Lets all clients send and receive positions. Prints how much memory the servers use meanwhile.
void ExchangePositionsAndPrintMemory(LoadTest& test, const Clients& clients, double playSeconds,
                                     pid_t serverProcess) {
    constexpr double kPrintIntervalSeconds = 10;
    const double playStart = SecondsSinceStart();
    double nextPrint = playStart + kPrintIntervalSeconds;
    UpdateSender sender(clients);
    while (SecondsSinceStart() < playStart + playSeconds) {
        sender.SendDueUpdates();
        test.world.RunFrame(SecondsSinceStart());  // in which the clients receive the positions of the others
        if (SecondsSinceStart() < nextPrint) continue;
        nextPrint += kPrintIntervalSeconds;
        std::printf("  %3.0f s: %ld MB\n", SecondsSinceStart() - playStart,
                    MeasureProcess(serverProcess).memoryInKilobytes / 1024);
    }
}

// Returns how many positions would have arrived if none had been lost. Everybody in a room receives each
// position of all others.
long CountExpectedUpdates(const Clients& clients) {
    long expected = 0;
    for (std::size_t i = 0; i < clients.size(); ++i) {
        const std::size_t firstInRoom = i / kMaxPlayersPerRoom * kMaxPlayersPerRoom;  // i, rounded down
        const std::size_t playersInRoom =
            std::min<std::size_t>(clients.size() - firstInRoom, kMaxPlayersPerRoom);
        expected += static_cast<long>(clients[i]->sentUpdateCount) * static_cast<long>(playersInRoom - 1);
    }
    return expected;
}

// Prints how many messages have arrived, and how long they took.
void PrintMessageStatistics(LoadTest& test, const Clients& clients) {
    std::ranges::sort(test.delays);
    const auto delay = [&](double fraction) {  // in milliseconds; that fraction of all messages was faster
        const double index = fraction * static_cast<double>(test.delays.size() - 1);
        return 1000 * test.delays.at(static_cast<std::size_t>(index));
    };
    std::printf("received %ld of %ld messages, %ld out of order\n", test.received,
                CountExpectedUpdates(clients), test.outOfOrder);
    std::printf("delay: half of them %.1f ms or less, 99 of 100 %.1f ms or less\n", delay(0.5), delay(0.99));
}

// Creates the players, who sign in one after the other.
Clients SignInPlayers(LoadTest& test, int playerCount) {
    Clients clients;
    for (int i = 0; i < playerCount; ++i) clients.push_back(std::make_unique<Client>(test, i));
    std::printf("%d players are in the lobby after %.1f s\n", playerCount, SecondsSinceStart());
    return clients;
}

// Lets the players sign in and play, and prints the results.
void RunLoadTest(const std::string& address, pid_t serverProcess, int playerCount, double playSeconds) {
    LoadTest test;
    test.hubUrl = address + "hub";
    const Clients clients = SignInPlayers(test, playerCount);
    FillRooms(clients);
    StartMatches(test, clients);

    const double playStart = SecondsSinceStart();
    const ProcessUsage before = MeasureProcess(serverProcess);
    ExchangePositionsAndPrintMemory(test, clients, playSeconds, serverProcess);
    const ProcessUsage after = MeasureProcess(serverProcess);
    const double measuredSeconds = SecondsSinceStart() - playStart;

    constexpr double kDeliveryTime = 1;  // seconds until the last messages have arrived
    test.Wait(kDeliveryTime);
    PrintMessageStatistics(test, clients);
    std::printf("the servers used %.0f %% of one processor core, and %ld MB before, %ld MB after\n",
                100 * (after.cpuSeconds - before.cpuSeconds) / measuredSeconds,
                before.memoryInKilobytes / 1024, after.memoryInKilobytes / 1024);
}

// Runs the servers until the process is killed. Writes their address into the pipe.
[[noreturn]] void RunServers(const fs::path& folder, int addressPipe) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);  // ends the servers with the load test, even if that crashes
    const host::Host host({.packedContent = folder, .dataFolder = folder / "data"});
    char address[64] = {};
    host.Address().copy(address, sizeof address - 1);
    if (write(addressPipe, address, sizeof address) < 0) _exit(1);
    for (;;) pause();
}

struct ServerProcess {
    pid_t id;
    int addressPipe;  // to read the servers' address from
};

// Starts a process for the servers. RunServers() never returns, so that only the load test's own process
// goes on behind this function. Returns null if the system has no pipe left.
std::optional<ServerProcess> StartServerProcess(const fs::path& folder) {
    int pipeEnds[2];  // to read from and to write to
    if (pipe(pipeEnds) != 0) return std::nullopt;
    const pid_t process = fork();
    const bool isNewProcess = process == 0;
    if (isNewProcess) RunServers(folder, pipeEnds[1]);
    return ServerProcess{.id = process, .addressPipe = pipeEnds[0]};
}

// Waits until the servers have written their address into the pipe.
std::string ReadAddress(int addressPipe) {
    char address[64] = {};
    if (read(addressPipe, address, sizeof address) < 0) throw std::runtime_error("the servers didn't start");
    return address;
}

// The only table that the servers need here: a game mode whose matches don't end during the measurement.
void WriteGameData(const fs::path& folder) {
    fs::create_directories(folder / "files");
    std::ofstream(folder / "host.json")
        << R"({"ModeInfoTable":[{"ModeType":0,"DefaultOptionTime":"3600","DefaultOptionGoal":"9"}]})";
}

// Runs the load test on the servers of that process. Prints the reason and returns false if it fails.
bool TryRunLoadTest(const ServerProcess& servers, int playerCount, double playSeconds) {
    try {
        RunLoadTest(ReadAddress(servers.addressPipe), servers.id, playerCount, playSeconds);
        return true;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return false;
    }
}

}  // namespace

// Measures the load of the servers while many simulated players play. The servers run in a process of their
// own, so that their time and memory can be measured.
int main(int argc, char** argv) {
    const int playerCount = argc > 1 ? std::atoi(argv[1]) : 200;
    const double playSeconds = argc > 2 ? std::atof(argv[2]) : 60;
    // A single player in the last room would have nobody to send positions to.
    const bool isLastPlayerAlone = playerCount % kMaxPlayersPerRoom == 1;
    if (playerCount < 2 || isLastPlayerAlone || playSeconds <= 0) {
        std::fprintf(stderr,
                     "load_test [PLAYERS] [SECONDS]: rooms hold %d players, and nobody may be alone\n",
                     kMaxPlayersPerRoom);
        return 2;
    }
    const fs::path folder = fs::temp_directory_path() / ("load_test" + std::to_string(getpid()));
    WriteGameData(folder);
    const auto serverProcess = StartServerProcess(folder);
    if (!serverProcess) return 1;
    const bool hasSucceeded = TryRunLoadTest(*serverProcess, playerCount, playSeconds);
    kill(serverProcess->id, SIGKILL);
    waitpid(serverProcess->id, nullptr, 0);
    fs::remove_all(folder);
    return hasSucceeded ? 0 : 1;
}
