// Players who tap, type and shoot at random, with real games and real servers, over connections that break. A
// test fails at an error in the log, at touches that stay blocked, at a screen without a way out, and when a
// game shows something else than the servers and the other games know.
//
//     SEED=7 STEPS=3000 ./check Monkey     one seed, for longer; see also tests/seeds.h
#include <sys/wait.h>

#include <array>
#include <atomic>
#include <cstdlib>
#include <random>
#include <thread>

#include "client/lobby/lobby_scene.h"
#include "client/net/protocol/room_protocol.h"
#include "engine/core/files.h"
#include "engine/core/log.h"
#include "tests/host/test_host.h"
#include "tests/journeys/client_state.h"
#include "tests/journeys/game_clock.h"
#include "tests/journeys/monkey_player.h"
#include "tests/packed_content.h"
#include "tests/seeds.h"

using namespace engine;
namespace fs = std::filesystem;

namespace {

constexpr const char* kPlayerNames[] = {"Anna", "Bruno", "Carla"};
constexpr int kPlayers = 3;

// ---- how the processes wait for each other ----

// Points at which the players' processes wait for each other, in the order of the journey.
constexpr const char* kRoomCreated = "room created";
constexpr const char* kRoomAtRest = "room at rest";       // all have stopped changing the room
constexpr const char* kRoomDescribed = "room described";  // the session compares the descriptions
constexpr const char* kMatchRoomCreated = "match room created";
constexpr const char* kMatchAtRest = "match at rest";
constexpr const char* kMatchDescribed = "match described";
constexpr const char* kMatchDescribedAgain = "match described again";
constexpr const char* kBackInLobby = "back in the lobby";

constexpr const char* kTrouble =
    "trouble";  // a fault was found, so all players stop and print their histories

// Lets processes wait for each other and exchange messages. Each point is a folder, with a file for everybody
// who has reached it.
class SyncPoints {
public:
    explicit SyncPoints(fs::path folder) : folder_(std::move(folder)) {}

    void Arrive(const std::string& point, const std::string& name, const std::string& message = "") const {
        fs::create_directories(folder_ / point);
        const fs::path file = folder_ / (point + " " + name);
        WriteFile(file, message);
        fs::rename(file, folder_ / point / name);  // otherwise others could read an unfinished file
    }
    // Lets nobody wait any more, because one of the processes has failed and will never arrive.
    void Abort() const { Arrive(kAborted, "anybody"); }

    bool HaveArrived(const std::string& point, int count) const {
        std::error_code ignored;  // the folder is missing until the first one arrives
        return IsReached(kAborted) ||
               std::distance(fs::directory_iterator(folder_ / point, ignored), {}) >= count;
    }
    bool IsReached(const std::string& point) const { return fs::exists(folder_ / point); }
    std::string MessageOf(const std::string& point, const std::string& name) const {
        return ReadFile(folder_ / point / name).value_or("");
    }

private:
    static constexpr const char* kAborted = "aborted";

    const fs::path folder_;
};

// ---- comparing descriptions ----

bool HasLine(const std::string& text, const std::string& line) {
    return ("\n" + text + "\n").find("\n" + line + "\n") != std::string::npos;
}

// Returns the lines that only one of the two descriptions has.
std::string Difference(const std::string& before, const std::string& after) {
    std::string difference;
    const auto addMissingLines = [&](const std::string& text, const std::string& other, const char* title) {
        std::istringstream lines(text);
        for (std::string line; std::getline(lines, line);)
            if (!HasLine(other, line)) difference += title + line;
    };
    addMissingLines(before, after, "\n  before: ");
    addMissingLines(after, before, "\n  after:  ");
    return difference;
}

using TwoDescriptions =
    std::array<std::string, 2>;  // what a player sees of a match, twice within some seconds

// Returns the lines that one player has seen both times, and another one neither time. A line that is missing
// only once may just have changed at that moment.
std::string LinesOnlyOneSees(const TwoDescriptions& player, const TwoDescriptions& other) {
    std::string result;
    if (player[1].empty() || other[0].empty() || other[1].empty()) return result;
    std::istringstream lines(player[0]);
    for (std::string line; std::getline(lines, line);) {
        const bool isStable = HasLine(player[1], line);
        const bool isKnownToOther = HasLine(other[0], line) || HasLine(other[1], line);
        if (isStable && !isKnownToOther) result += "\n  " + line;
    }
    return result;
}

constexpr const char* kNotInLobby = "not in the lobby";  // instead of a room's description

// ---- the servers and three players ----

// Runs servers and three players, each in a process of its own, until all players have finished the journey.
class MonkeySession {
public:
    MonkeySession(const fs::path& folder, int seed)
        : folder_(folder),
          seed_(seed),
          syncPoints_(folder),
          host_({.packedContent = PackedContentFolder(),
                 .dataFolder = folder / "host",
                 .limits = {.reconnectTimeout = 30 * kTimeScale, .timeScale = kTimeScale},
                 .log = [this](const std::string& line) { OnServerError(line); }}) {
        for (const char* name : kPlayerNames) players_[StartPlayer(name)] = name;
    }

    ~MonkeySession() {
        while (!players_.empty() && !syncPoints_.HaveArrived(kRoomDescribed, kPlayers)) Update();
        if (players_.size() == kPlayers) CompareRooms();
        syncPoints_.Arrive(kRoomDescribed, "session");
        while (!players_.empty()) Update();
    }

private:
    // Starts this program again, with only the test that plays as one player.
    pid_t StartPlayer(const std::string& name) const {
        const pid_t process = fork();
        if (process != 0) return process;
        for (const char* variable : {"GTEST_TOTAL_SHARDS", "GTEST_SHARD_INDEX"}) unsetenv(variable);
        setenv("SEED", std::to_string(seed_).c_str(), 1);
        setenv("MONKEY_NAME", name.c_str(), 1);
        setenv("MONKEY_SERVERS", host_.Address().c_str(), 1);
        setenv("MONKEY_FOLDER", folder_.c_str(), 1);
        execl("/proc/self/exe", "tests", "--gtest_filter=MonkeyProcess.*", "--gtest_also_run_disabled_tests",
              "--gtest_brief=1", nullptr);
        constexpr int kCommandNotFound = 127;
        _exit(kCommandNotFound);
    }

    void Update() {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        CauseServerEvent();
        std::erase_if(players_, [this](const auto& player) {
            const auto& [process, name] = player;
            int status = -1;
            const bool hasEnded = waitpid(process, &status, WNOHANG) != 0;
            if (!hasEnded) return false;
            EXPECT_EQ(status, 0) << name << " with SEED=" << seed_ << " has failed, see above";
            if (status != 0) syncPoints_.Abort();
            return true;
        });
    }

    // Whether players describe what they see. Events would change that between two descriptions.
    bool IsComparing() const {
        const bool comparesRooms =
            syncPoints_.IsReached(kRoomAtRest) && !syncPoints_.IsReached(kMatchRoomCreated);
        const bool comparesMatches =
            syncPoints_.IsReached(kMatchAtRest) && !syncPoints_.IsReached(kMatchDescribedAgain);
        return comparesRooms || comparesMatches || syncPoints_.IsReached(kBackInLobby);
    }

    // From time to time, closes the servers, starts a new day or stops answering for a second.
    void CauseServerEvent() {
        if (IsComparing()) return host_.SetMaintenance(false);
        const double now = GameSeconds() - startTime_;
        if (now < nextEvent_) return;
        nextEvent_ = now + 10 + random_() % 20;
        if (isClosed_) {
            isClosed_ = false;
            return host_.SetMaintenance(false);
        }
        switch (random_() % 6) {
            case 0: {
                const int warningSeconds = random_() % 2 * 8;
                isClosed_ = true;
                return host_.SetMaintenance(true, warningSeconds);
            }
            case 1: {
                constexpr int kSecondsPerDay = 86'400;
                daysAhead_ += random_() % 2 ? 1 : 7;
                host_.SetDateOffset(daysAhead_ * kSecondsPerDay);
                return syncPoints_.Arrive("calendar", "days",
                                          std::to_string(daysAhead_));  // see MonkeyPlayer
            }
            case 2:
                host_.SetFrozen(true);
                std::this_thread::sleep_for(std::chrono::seconds(1));
                return host_.SetFrozen(false);
        }
    }

    // Compares the room that each player sees with the servers' list of rooms, and with what others see of
    // the same room.
    void CompareRooms() {
        GameClient observer(std::stoi(host_.Address().substr(host_.Address().rfind(':') + 1)), "Judge");
        const auto list =
            FromJson<QivServerCommon::LobbyProtocol::ANS_ROOM_LIST>(observer.CallGame("ANS_ROOM_LIST"));
        std::map<std::string, std::string>
            descriptions;                    // by the room's summary; empty until a player sees the room
        std::set<std::string> roomsInMatch;  // players who return to a match sit in its room first
        for (const auto& room : list.RIL) {
            descriptions[SummariseRoom(room)] = "";
            if (room.ST != eRoom_Waiting) roomsInMatch.insert(SummariseRoom(room));
        }
        bool isAnybodyAway = false;  // the servers keep the place of such a player in the room
        bool isGood = true;
        const auto check = [&](bool isTrue, const std::string& fault) {
            EXPECT_TRUE(isTrue) << fault << "\nSEED=" << seed_;
            isGood = isGood && isTrue;
        };
        for (const std::string name : kPlayerNames) {
            const std::string room = syncPoints_.MessageOf(kRoomDescribed, name);
            if (room == kNotInLobby) isAnybodyAway = true;
            if (room.empty() || room == kNotInLobby) continue;
            const auto known = descriptions.find(room.substr(0, room.find('\n')));
            check(known != descriptions.end(), name + " sees a room that the servers don't know:\n" + room);
            if (known == descriptions.end()) continue;
            const bool isInRoom = room.find("without this player") == room.npos;
            check(isInRoom, name + " isn't in the list of players of this room:\n" + room);
            if (known->second.empty()) known->second = room;
            check(room == known->second,
                  name + " sees the room differently from others:\n" + room + "\n" + known->second);
        }
        for (const auto& [summary, description] : descriptions)
            check(!description.empty() || isAnybodyAway || roomsInMatch.contains(summary),
                  "no player sees the room " + summary);
        if (!isGood) syncPoints_.Arrive(kTrouble, "rooms");
    }

    void OnServerError(const std::string& line) {
        ADD_FAILURE() << "servers with SEED=" << seed_ << ": " << line;
        syncPoints_.Arrive(kTrouble, "host");
    }

    const fs::path folder_;
    const int seed_;
    const SyncPoints syncPoints_;
    host::Host host_;
    std::map<pid_t, std::string> players_;  // names of the players who still play, by process
    std::minstd_rand random_{static_cast<unsigned>(seed_)};
    const double startTime_ = GameSeconds();
    double nextEvent_ = 20;  // seconds after the start
    bool isClosed_ = false;  // the last event has closed the servers
    int daysAhead_ = 0;      // how far the servers' calendar is ahead
};

struct MonkeyPlayers : testing::Test {
    const fs::path folder = fs::path(testing::TempDir()) / ("monkeys" + std::to_string(getpid()));

    MonkeyPlayers() {
        fs::remove_all(folder);
        fs::create_directories(folder);
    }
    ~MonkeyPlayers() override { fs::remove_all(folder); }
};

TEST_F(MonkeyPlayers, FindNoFaultsWithRandomInput) {
    PackedContentFolder();  // packs the content in this thread, which owns the window for its photos
    const std::vector<int> seeds = Seeds(2);
    std::atomic<std::size_t> nextSeed = 0;
    const auto runSessions = [&] {
        for (std::size_t i = nextSeed++; i < seeds.size(); i = nextSeed++)
            const MonkeySession session(folder / std::to_string(seeds[i]), seeds[i]);
    };
    std::vector<std::jthread> threads(std::max(std::thread::hardware_concurrency() / 2, 1u));
    for (auto& thread : threads) thread = std::jthread(runSessions);
}

// ---- one player ----

std::string EnvironmentVariable(const char* name, const char* defaultValue = "") {
    const char* const value = std::getenv(name);
    return value ? value : defaultValue;
}

// What one player does, in a process of its own. All players go through the same functions at the same time.
class Journey {
public:
    Journey()
        : name_(EnvironmentVariable("MONKEY_NAME")),
          inputsPerPage_(std::stoi(EnvironmentVariable("STEPS", "10"))),
          syncPoints_(EnvironmentVariable("MONKEY_FOLDER")),
          player_(name_, EnvironmentVariable("MONKEY_SERVERS"), EnvironmentVariable("MONKEY_FOLDER"),
                  static_cast<unsigned>(std::stoi(EnvironmentVariable("SEED", "1")) * 10 + name_[0])) {}

    void Run() {
        try {
            player_.GoToLobby();
            SendRandomInput();
            PlayInRoom();
            PlayMatch();
            CompareAccountAfterRestart();
        } catch (const JourneyError& error) {
            ADD_FAILURE() << name_ << ", input " << inputCount_ << ": " << error.what() << "\n"
                          << player_.History();
        }
    }

private:
    bool IsFirst() const { return name_ == kPlayerNames[0]; }

    void SendRandomInput(const std::string& page = "") {
        for (int i = 0; i < inputsPerPage_; ++i, ++inputCount_) player_.SendRandomInput(page);
    }

    void WaitForOthers(const std::string& point, int count = kPlayers, const std::string& message = "") {
        syncPoints_.Arrive(point, name_, message);
        while (!syncPoints_.HaveArrived(point, count)) player_.RunFrames(0.1);
    }

    // Ends this player's journey if another one or the session has found a fault, to print what this player
    // did.
    void CheckForTrouble() const {
        if (syncPoints_.IsReached(kTrouble)) throw JourneyError("another player or the servers had a fault");
    }

    // All players press anything in one room. Then the session compares what they see.
    void PlayInRoom() {
        player_.GoToLobby();
        if (IsFirst()) player_.CreateRoom();
        WaitForOthers(kRoomCreated);
        if (!IsFirst()) player_.JoinRoom();
        SendRandomInput("gameroom_new");
        player_.WaitForConnection();
        WaitForOthers(kRoomAtRest);
        player_.RunFrames(5);
        const std::string room = LobbyScene::instance() ? DescribeRoom() : kNotInLobby;
        WaitForOthers(kRoomDescribed, kPlayers + 1,
                      room);  // the session arrives when it has compared the rooms
        CheckForTrouble();
    }

    // All players fight in a match, and then compare it with what the others see.
    void PlayMatch() {
        player_.GoToLobby();
        if (IsFirst()) player_.CreateRoom();
        WaitForOthers(kMatchRoomCreated);
        player_.EnterMatch();
        SendRandomInput();
        player_.StandStill();
        WaitForOthers(kMatchAtRest);
        for (const char* point : {kMatchDescribed, kMatchDescribedAgain}) {
            player_.RunFrames(3);
            WaitForOthers(point, kPlayers, DescribeMatch());
        }
        for (const char* other : kPlayerNames) CompareMatchWith(other);
        if (IsFirst())
            player_.WaitForMatchEnd();
        else
            player_.GoToLobby();
    }

    void CompareMatchWith(const std::string& other) const {
        const auto descriptionsOf = [&](const std::string& name) {
            return TwoDescriptions{syncPoints_.MessageOf(kMatchDescribed, name),
                                   syncPoints_.MessageOf(kMatchDescribedAgain, name)};
        };
        const std::string lines = LinesOnlyOneSees(descriptionsOf(name_), descriptionsOf(other));
        if (lines.empty()) return;
        syncPoints_.Arrive(kTrouble, name_);
        throw JourneyError("in the match, this player sees what isn't true for " + other + ":" + lines);
    }

    // After a restart, the game shows what the servers know. It has to be what the game showed before.
    void CompareAccountAfterRestart() {
        player_.GoToLobby();
        player_.WaitForConnection();
        player_.GoToLobby(false);
        WaitForOthers(kBackInLobby);
        player_.RunFrames(10);  // until the changes of a new day have arrived
        const std::string before = DescribeAccount();
        player_.Restart();
        player_.GoToLobby(false);
        player_.RunFrames(5);
        const std::string difference = Difference(before, DescribeAccount());
        if (!difference.empty()) throw JourneyError("a restart has changed the account:" + difference);
        CheckForTrouble();
    }

    const std::string name_;
    const int inputsPerPage_;  // random inputs in each part of the journey
    const SyncPoints syncPoints_;
    MonkeyPlayer player_;
    int inputCount_ = 0;
};

// Plays as one player. MonkeySession starts it, so it is disabled otherwise.
TEST(MonkeyProcess, DISABLED_FindsNoFaultsWithRandomInput) {
    Journey journey;
    journey.Run();
    std::_Exit(
        testing::Test::HasFailure() ? 1 : 0);  // at once, without reporting what the game logs when it ends
}

}  // namespace
