// Players whose fingers press anything: real games on a real host, over lines that delay and break. It must
// not come to an error in the log, to touches that stay blocked, to a screen without a way out, or to a
// client that shows something else than the servers know.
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
#include "tests/journeys/monkey_player.h"
#include "tests/packed_content.h"
#include "tests/seeds.h"

using namespace engine;
namespace fs = std::filesystem;

namespace {

const char* Setting(const char* name, const char* otherwise) {
    const char* const given = std::getenv(name);
    return given ? given : otherwise;
}

// Where the players and who watches them wait for each other, and leave what they have seen.
class SyncPoints {
public:
    explicit SyncPoints(fs::path folder) : folder_(std::move(folder)) {}

    void Arrive(const std::string& to, const std::string& who, const std::string& says = "") const {
        fs::create_directories(folder_ / to);
        const fs::path whole = folder_ / (to + " " + who);  // nobody reads the half of it
        WriteFile(whole, says);
        fs::rename(whole, folder_ / to / who);
    }
    void Disperse() const { Arrive("nowhere", "anybody"); }  // somebody will never come
    bool HaveArrived(const std::string& place, int all) const {
        std::error_code none;
        return fs::exists(folder_ / "nowhere") ||
               std::distance(fs::directory_iterator(folder_ / place, none), {}) >= all;
    }
    bool IsAnybodyAt(const std::string& place) const { return fs::exists(folder_ / place); }
    std::string MessageOf(const std::string& place, const std::string& who) const {
        return ReadFile(folder_ / place / who).value_or("");
    }

private:
    const fs::path folder_;
};

// Lines that only one of them has.
std::string Difference(const std::string& seen, const std::string& known) {
    std::string all;
    const auto add = [&](const std::string& lines, const std::string& others, const char* mark) {
        std::istringstream each(lines);
        for (std::string line; std::getline(each, line);)
            if (("\n" + others + "\n").find("\n" + line + "\n") == std::string::npos) all += mark + line;
    };
    add(seen, known, "\n  seen:  ");
    add(known, seen, "\n  known: ");
    return all;
}

// What somebody has seen twice and somebody else neither time: all else may just have changed.
std::string LinesOnlyOneSees(const std::array<std::string, 2>& his,
                             const std::array<std::string, 2>& others) {
    std::string all;
    if (his[1].empty() || others[0].empty() || others[1].empty()) return all;
    std::istringstream each(his[0]);
    const auto has = [](const std::string& lines, const std::string& line) {
        return ("\n" + lines).find("\n" + line + "\n") != lines.npos;
    };
    for (std::string line; std::getline(each, line);)
        if (has(his[1], line) && !has(others[0], line) && !has(others[1], line)) all += "\n  " + line;
    return all;
}

constexpr const char* kAway = "away";  // at the login, for instance
constexpr const char* kNames[] = {"Anna", "Bruno", "Carla"};

// Three players on a host of their own.
class MonkeySession {
public:
    MonkeySession(const fs::path& folder, int seed)
        : folder_(folder),
          seed_(seed),
          meetings_(folder),
          host_({.packed = PackedContentFolder(),
                 .data = folder / "host",
                 .limits = {.reconnectTimeout = 30 * kTimeScale, .timeScale = kTimeScale},
                 .log = [this](const std::string& line) { Note(line); }}) {
        for (const char* name : kNames) players_[Begin(name)] = name;
    }

    ~MonkeySession() {
        while (!players_.empty() && !meetings_.HaveArrived("waiting", 3)) Update();
        if (players_.size() == 3) CompareRooms("waiting");
        meetings_.Arrive("waiting", "watcher");
        while (!players_.empty()) Update();
    }

private:
    // What players can do nothing about. It stops when the first of them waits to be compared.
    void CauseServerEvent() {
        if (meetings_.IsAnybodyAt("home") ||
            (meetings_.IsAnybodyAt("still") && !meetings_.IsAnybodyAt("room")) ||
            (meetings_.IsAnybodyAt("match") && !meetings_.IsAnybodyAt("second look")))
            return host_.CloseForMaintenance(false);
        const double now = std::chrono::duration<double>(std::chrono::steady_clock::now() - began_).count();
        if (now * kTimeScale < next_) return;
        next_ = now * kTimeScale + 10 + random_() % 20;
        if (std::exchange(isClosed_, false)) return host_.CloseForMaintenance(false);
        switch (random_() % 6) {
            case 0:
                isClosed_ = true;
                return host_.CloseForMaintenance(true, random_() % 2 * 8);
            case 1:
                days_ += random_() % 2 ? 1 : 7;
                host_.SetDateOffset(days_ * 86'400);
                return meetings_.Arrive("calendar", "days", std::to_string(days_));
            case 2:
                host_.SetFrozen(true);
                std::this_thread::sleep_for(std::chrono::seconds(1));
                return host_.SetFrozen(false);
        }
    }

    // Plays in a process of its own.
    pid_t Begin(const std::string& name) const {
        const pid_t player = fork();
        if (player != 0) return player;
        for (const char* share : {"GTEST_TOTAL_SHARDS", "GTEST_SHARD_INDEX"}) unsetenv(share);
        setenv("SEED", std::to_string(seed_).c_str(), 1);
        setenv("FINGERS_NAME", name.c_str(), 1);
        setenv("FINGERS_SERVERS", host_.Address().c_str(), 1);
        setenv("FINGERS_FOLDER", folder_.c_str(), 1);
        execl("/proc/self/exe", "tests", "--gtest_filter=OnePlayer.*", "--gtest_also_run_disabled_tests",
              "--gtest_brief=1", nullptr);
        _exit(127);
    }

    void Update() {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        CauseServerEvent();
        std::erase_if(players_, [this](const auto& one) {
            int ended = -1;
            if (waitpid(one.first, &ended, WNOHANG) == 0) return false;
            EXPECT_EQ(ended, 0) << one.second << " with SEED=" << seed_ << ": see above";
            if (ended != 0) meetings_.Disperse();
            return true;
        });
    }

    void CompareRooms(const std::string& step) {
        GameClient judge(std::stoi(host_.Address().substr(host_.Address().rfind(':') + 1)), "Judge");
        const auto list =
            FromJson<QivServerCommon::LobbyProtocol::ANS_ROOM_LIST>(judge.CallGame("ANS_ROOM_LIST"));
        std::map<std::string, std::string> seen;
        std::set<std::string> played;  // whoever comes back to a match sits in its room first
        constexpr int kWaits = 1;
        for (const auto& room : list.RIL) {
            seen[SummariseRoom(room)] = "";
            if (room.ST != kWaits) played.insert(SummariseRoom(room));
        }
        bool isAnybodyAway = false;  // the servers wait for him in his room
        bool isRight = true;
        const auto expect = [&](bool good, const std::string& otherwise) {
            EXPECT_TRUE(good) << otherwise << "\nSEED=" << seed_;
            isRight = isRight && good;
        };
        for (const char* name : kNames) {
            const std::string room = meetings_.MessageOf(step, name);
            isAnybodyAway |= room == kAway;
            if (room.empty() || room == kAway) continue;
            const auto known = seen.find(room.substr(0, room.find('\n')));
            expect(known != seen.end(), name + (" sees a room that the servers don't know:\n" + room));
            if (known == seen.end()) continue;
            expect(room.find("without him") == room.npos, name + (" isn't in his room:\n" + room));
            if (known->second.empty()) known->second = room;
            expect(room == known->second,
                   name + (" sees another room than others:\n" + room + "\n" + known->second));
        }
        for (const auto& [outline, room] : seen)
            expect(!room.empty() || isAnybodyAway || played.contains(outline), "nobody sees " + outline);
        if (!isRight) meetings_.Arrive("trouble", "rooms");  // they tell what they have done
    }

    void Note(const std::string& line) {
        ADD_FAILURE() << "host with SEED=" << seed_ << ": " << line;
        meetings_.Arrive("trouble", "host");
    }

    const fs::path folder_;
    const int seed_;
    const SyncPoints meetings_;
    host::Host host_;
    std::map<pid_t, std::string> players_;
    std::minstd_rand random_{static_cast<unsigned>(seed_)};
    const std::chrono::steady_clock::time_point began_ = std::chrono::steady_clock::now();
    double next_ = 20;  // seconds after that
    bool isClosed_ = false;
    int days_ = 0;  // that the calendar is ahead
};

struct MonkeyTest : testing::Test {
    const fs::path folder = fs::path(testing::TempDir()) / ("fingers" + std::to_string(getpid()));

    MonkeyTest() { fs::remove_all(folder), fs::create_directories(folder); }
    ~MonkeyTest() override { fs::remove_all(folder); }
};

TEST_F(MonkeyTest, PressAnything) {
    PackedContentFolder();  // its pictures are taken by a window, which belongs to this thread
    const std::vector<int> seeds = Seeds(2);
    std::atomic<std::size_t> next = 0;
    const auto play = [&] {
        for (std::size_t i = next++; i < seeds.size(); i = next++)
            const MonkeySession evening(folder / std::to_string(seeds[i]), seeds[i]);
    };
    std::vector<std::jthread> atOnce(std::max(std::thread::hardware_concurrency() / 2, 1u));
    for (auto& evenings : atOnce) evenings = std::jthread(play);
}

// Runs only when the test above starts it.
TEST(OnePlayer, DISABLED_PressesAnything) {
    const std::string name = Setting("FINGERS_NAME", ""), folder = Setting("FINGERS_FOLDER", "");
    const int steps = std::atoi(Setting("STEPS", "10")), seed = std::atoi(Setting("SEED", "1"));
    const SyncPoints meetings(folder);
    MonkeyPlayer player(name, Setting("FINGERS_SERVERS", ""), folder,
                        static_cast<unsigned>(seed * 10 + name[0]));
    int step = 0;
    const auto press = [&](const std::string& page = "") {
        for (int i = 0; i < steps; ++i, ++step) player.SendRandomInput(page);
    };
    const auto meet = [&](const std::string& place, int all, const std::string& says = "") {
        meetings.Arrive(place, name, says);
        while (!meetings.HaveArrived(place, all)) player.RunFrames(0.1);
    };
    const bool isFirst = name == kNames[0];
    try {
        player.GoToLobby();
        press();

        player.GoToLobby();
        if (isFirst) player.CreateRoom();
        meet("lobby", 3);
        if (!isFirst) player.JoinRoom();
        press("gameroom_new");
        player.WaitForConnection();
        meet("still", 3);
        player.RunFrames(5);
        meet("waiting", 4, LobbyScene::instance() ? MonkeyPlayer::DescribeRoom() : kAway);
        if (fs::exists(fs::path(folder) / "trouble")) throw JourneyError("somebody complains");

        player.GoToLobby();
        if (isFirst) player.CreateRoom();
        meet("room", 3);
        player.EnterMatch();
        press();
        player.StandStill();
        meet("match", 3);
        for (const char* look : {"first look", "second look"}) {
            player.RunFrames(3);
            meet(look, 3, MonkeyPlayer::DescribeMatch());
        }
        const auto saw = [&](const char* who) {
            return std::array{meetings.MessageOf("first look", who), meetings.MessageOf("second look", who)};
        };
        for (const char* other : kNames)
            if (const std::string more = LinesOnlyOneSees(saw(name.c_str()), saw(other)); !more.empty()) {
                meetings.Arrive("trouble", name);
                throw JourneyError(std::string("in the match he sees what isn't so to ") + other + ":" +
                                   more);
            }
        isFirst ? player.WaitForMatchEnd() : player.GoToLobby();

        player.GoToLobby();
        player.WaitForConnection();
        player.GoToLobby(false);
        meet("home", 3);
        player.RunFrames(10);  // what a new day changes is there
        const std::string before = MonkeyPlayer::DescribeAccount();
        player.Restart();
        player.GoToLobby(false);
        player.RunFrames(5);
        if (const std::string other = Difference(before, MonkeyPlayer::DescribeAccount()); !other.empty())
            throw JourneyError("he saw what the servers don't know, or not what they know:" + other);
        if (fs::exists(fs::path(folder) / "trouble")) throw JourneyError("somebody complains");
    } catch (const JourneyError& why) {
        ADD_FAILURE() << name << ", step " << step << ": " << why.what() << "\n" << player.History();
    }
    std::_Exit(testing::Test::HasFailure() ? 1 : 0);  // the rest of the log is of no interest
}

}  // namespace
