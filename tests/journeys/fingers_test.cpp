// Players whose fingers press anything: real games on a real host, over lines that delay and break. It must
// not come to an error in the log, to touches that stay blocked, to a screen without a way out, or to a
// client that shows something else than the servers know.
//
//     SEED=7 STEPS=3000 ./check Fingers     one seed, for longer; see also tests/seeds.h
#include <sys/wait.h>

#include <cstdlib>
#include <random>

#include "app/playing.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "engine/core/files.h"
#include "engine/net/hub_link.h"
#include "engine/ui/input.h"
#include "tests/engine/net/relay.h"
#include "tests/host/raw_client.h"
#include "tests/host/small_host.h"
#include "tests/packed.h"
#include "tests/seeds.h"
#include "tests/stage.h"
#include "tools/sight.h"
#include "tools/tour.h"

using namespace engine;
namespace fs = std::filesystem;

namespace {

constexpr double kPatience = 15;  // seconds that touches may stay blocked on a line that works
constexpr double kWayHome = 120;  // the same, from anywhere to the lobby

// From a steady clock, so changes to the system time don't disturb the limits. Only differences
// between two values mean anything.
double Now() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

// A variable that is set but empty counts as given and yields "".
const char* Setting(const char* name, const char* otherwise) {
    const char* const given = std::getenv(name);
    return given ? given : otherwise;
}

// Thrown by Judge and GoHome, often from deep within Frames. The test of the single player catches
// it and reports it together with Story.
struct Lost : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// A player's way to the servers.
class Line {
public:
    // Sends the game's connections through the relay by replacing the port: ":5000/hub" becomes
    // ":6001/hub" if the relay listens on 6001. The address needs a port and a path after it. The
    // dial keeps a pointer to this Line, so the Line must stay while games connect.
    explicit Line(unsigned short port) : relay_(port) {
        HubLink::dial = [this](const std::string& url, const auto& hubs, const auto& query) {
            const auto colon = url.rfind(':'), slash = url.find('/', colon);
            return HubLink::OverSocket(
                url.substr(0, colon + 1) + std::to_string(relay_.Port()) + url.substr(slash), hubs, query);
        };
    }
    ~Line() { HubLink::dial = &HubLink::OverSocket; }
    Line(const Line&) = delete;

    void Trouble(std::minstd_rand& random) {
        relay_.Delay(std::chrono::milliseconds(random() % 50),
                     std::chrono::milliseconds(50 + random() % 150));
        // One case in four each: cut the connection but let the game reconnect at once; cut it and
        // refuse new ones; kill it and refuse new ones; change nothing but the delays.
        switch (random() % 4) {
            case 0:
                return relay_.Cut();
            case 1:
                relay_.Refuse(true);
                relay_.Cut();
                break;
            case 2:
                relay_.Refuse(true);
                relay_.Kill();  // he doesn't know yet that it is dead
                break;
            default:
                return;
        }
        // Reached only if new connections are refused. Go lifts that after 0 to 9 seconds; further
        // trouble of this kind sets a new time.
        isWhole_ = false;
        mends_ = Now() + random() % 10;
    }
    void Go() {
        if (!isWhole_ && Now() > mends_) Mend();
    }
    void Mend() {
        // Mending a line that is whole must not touch whole_, or the time limits that count from
        // it would start again.
        if (std::exchange(isWhole_, true)) return;
        relay_.Refuse(false);
        whole_ = Now();
    }
    // While the line is broken this is the present moment, so limits measured from it can't run
    // out. They start afresh when it is mended.
    double WorksSince() const { return isWhole_ ? whole_ : Now(); }

private:
    Relay relay_;
    bool isWhole_ = true;
    double whole_ = 0, mends_ = 0;
};

class Player {
public:
    // The port is read from servers_, since the parameter has been moved from by then. That works
    // because servers_ is declared before line_, and members are initialised in the order of their
    // declaration.
    Player(std::string name, std::string servers, fs::path folder, unsigned seed)
        : name_(std::move(name)),
          servers_(std::move(servers)),
          folder_(std::move(folder)),
          random_(seed),
          line_(static_cast<unsigned short>(std::stoi(servers_.substr(servers_.rfind(':') + 1)))) {
        Start();
    }

    void PressAnything() {
        if (random_() % 60 == 0) Say("the line", ""), line_.Trouble(random_);
        const auto all = tools::AllTouchable();
        const unsigned kind = random_() % 100;
        // A locked mouse is taken as the sign that a match is being played.
        const bool plays = Controls::Now().locked;
        // With fewer than two things to touch, seven times in eight he just waits two seconds; the
        // eighth goes on, so that such screens are tried as well.
        if (all.size() < 2 && random_() % 8) return Frames(2);  // a count runs, or something loads
        // Kinds 0 and 1 press Escape, 2 to 7 another key, 8 to 17 drag and the rest tap. In play,
        // keys reach up to 69, and every third kind is the mouse button: 12 drags in a menu but
        // shoots in play. The string has 23 characters, with w, a, s and d twice, so walking is
        // twice as likely as any other key.
        if (kind < 2)
            Key(keys::Escape, 0.05);
        else if (kind < 8 || (plays && kind < 70))
            Key(plays && kind % 3 == 0 ? keys::Mouse0 : "wasdwasdrfge12345q \tzxc"[random_() % 23],
                plays ? 0.1 * (random_() % 10) : 0.05);
        else if (!all.empty())
            Touch(Choose(all), kind < 18);
        if (plays) Controls::Now().TakeMouse({static_cast<int>(random_() % 800) - 400, 0}, 0);
        Frames(0.03 + 0.01 * (random_() % 40));
    }

    // As somebody goes who has had enough.
    void GoHome() {
        Say("goes home", "");
        const double begin = Now();
        // `tried` is when something last moved on: a way was tapped, or touches were blocked
        // because something was under way. Escape is pressed only after four seconds without
        // either, lest it close what is just opening.
        for (double tried = begin; !IsHome(); Frames(0.5)) {
            constexpr double kWait = 4;  // for what may still load
            // Counts from the later of the start and the mending of the line. If he sets out at
            // 100 and the line is mended at 150, he has until 270.
            if (Now() - std::max(begin, line_.WorksSince()) > kWayHome) throw Lost("there is no way home");
            const auto all = tools::AllTouchable();
            if (!all.empty() && random_() % 6 == 0) Touch(Choose(all), false);  // not always the same ways
            if (TryWay() || stage_->ui.blocked)
                tried = Now();
            else if (Now() - tried > kWait)
                Key(keys::Escape, 0.05), tried = Now();
        }
    }
    void MendLine() { line_.Mend(); }

    // Ends the old game before the new one is set up. The line, the random numbers and the story
    // carry on, so the new game uses the same relay.
    void Restart() {
        stage_.reset();
        Start();
    }
    void Frames(double seconds) {
        const double end = Now() + seconds;
        // Runs at least one frame, even for 0 seconds; Touch relies on this between the moves of a
        // drag.
        do {
            line_.Go();
            std::this_thread::sleep_for(std::chrono::milliseconds(30));
            const double now = Now();
            // Passes on the real time since the last frame, and last_ moves along with it.
            stage_->Frames(1, now - std::exchange(last_, now));
            Judge(now);
        } while (Now() < end);
        // Pressing anything may also quit the game. A new one then starts here, so whoever calls
        // Frames may find another stage afterwards, with nothing of the old screen.
        if (Application::Now().Quitting()) Restart();
    }

    // What he sees of his account.
    std::string Account() const {
        // The test compares this text before and after a restart, so it may only hold what the
        // servers keep. Items are sorted because their order may change with loading.
        std::string all = MyInfo::Instance().NickName + ", " + std::to_string(MyInfo::Instance().CurExp);
        const ItemManager& mine = ItemManager::Instance();
        std::vector<std::string> items;
        for (const auto& item : mine.All())
            if (item->ItemCount > 0)  // the others are places for what he may get
                items.push_back(std::to_string(item->itemID) + " x" + std::to_string(item->ItemCount));
        std::ranges::sort(items);
        for (const auto& item : items) all += "\n  " + item;
        all += "\n  takes along";
        for (const int item : mine.GetAllEqupItemIDs()) all += " " + std::to_string(item);
        return all;
    }

    std::string Story() const {
        std::string all;
        for (const auto& line : story_) all += line + "\n";
        return all + tools::WhatShows();
    }

private:
    void Start() {
        FindGame(Packed(), folder_ / name_, servers_);
        // Links count as opened, but no browser starts.
        Application::Now().browser = [](const std::string&) { return true; };
        stage_.emplace();
        // Otherwise the first frame after a restart would also cover the time that the restart
        // took.
        last_ = Now();
        BeginGame(stage_->world);
    }

    void Say(const std::string& what, const std::string& whom) {
        story_.push_back(what + " " + whom);
        // Keeps the last 60 entries, enough to see what led to a failure.
        if (story_.size() > 60) story_.pop_front();
    }

    // Runs after each frame. Taking the log out means that each line is judged once. Blocked
    // touches count from when they were last free or the line was mended, whichever is later:
    // blocked from 100 and mended at 110, the player is lost after 125.
    void Judge(double now) {
        for (const std::string& line : std::exchange(stage_->log, {})) {
            Say("   log:", line);
            if (tools::Tour::TellsOfFault(line)) throw Lost("in the log: " + line);
        }
        if (!stage_->ui.blocked) free_ = now;
        if (now - std::max(free_, line_.WorksSince()) > kPatience) throw Lost("touches stay blocked");
    }

    // What was pressed least comes first.
    glm::vec2 Choose(const std::vector<tools::Touchable>& all) {
        // The weight is 1 / (1 + presses): something new has 1, something pressed three times
        // 0.25, so it is still chosen now and then. `all` must not be empty, which both callers
        // check.
        std::vector<double> weights;
        for (const auto& one : all) weights.push_back(1.0 / (1 + pressed_[one.area->Owner().Path()]));
        // Between 0.2 and 0.8 of the width and height, away from the edges.
        const auto part = [&] { return 0.2f + 0.6f * static_cast<float>(random_() % 100) / 100; };
        std::discrete_distribution<std::size_t> choice(weights.begin(), weights.end());
        glm::vec2 place{0, 0};
        // After ten attempts the last place is used even if something covers it. Touch looks up
        // what really lies there.
        for (int attempt = 0; attempt < 10; ++attempt) {
            const auto& one = all[choice(random_)];
            place = one.place.At({part(), part()});
            if (stage_->ui.At(place) == one.area) break;  // nothing lies over it there
        }
        return place;
    }
    void Touch(glm::vec2 place, bool drags) {
        // Counts what is hit, not what was chosen, so something that covers others soon loses
        // weight in Choose.
        const auto what = stage_->ui.At(place);
        const std::string path = what ? what->Owner().Path() : "nothing";
        ++pressed_[path];
        Say(drags ? "drags" : "taps", path);
        stage_->Touch(0, engine::Touch::Phase::Down, place);
        // Five moves of up to 40 units each way, with a frame after each so that the game sees
        // them one by one.
        for (int move = 0; drags && move < 5; ++move) {
            place += glm::vec2(static_cast<int>(random_() % 80) - 40, static_cast<int>(random_() % 80) - 40);
            stage_->Move(place);
            Frames(0);
        }
        // Without this, a tap goes down and up before the next frame, which the game has to cope
        // with too.
        if (random_() % 2) Frames(0.05);
        if (!stage_) return;
        stage_->Release(place);
        // The touch may have put the focus on a text field; then he writes in it at once.
        const auto selected = stage_->ui.Selected();
        const auto field = selected ? selected->Get<Input>() : nullptr;
        if (field && field->Focused()) Write(*field);
    }
    void Write(Input& field) {
        // Digits, quotes, a format placeholder, characters of several bytes and too long a text:
        // what fields and messages might stumble over.
        static constexpr const char* kTexts[] = {
            "7",
            "4711",
            "Heron",
            "heron@example.org",
            "\"'; --{0}",
            "delete",
            "\xe3\x83\x9b\xf0\x9f\x90\xa6",
            "a rather long text that no field of a game has the room for"};
        const char* const text = kTexts[random_() % std::size(kTexts)];
        Say("writes", text);
        field.Type(text);
        if (random_() % 3 == 0) field.Submit();
    }
    // Frames runs at least one frame, so the game sees the key held. If the game restarts
    // meanwhile, the release goes to the new one.
    void Key(int key, double seconds) {
        Say("key", std::to_string(key));
        stage_->Key(key, true);
        Frames(seconds);
        stage_->Key(key, false);
    }

    // Both buttons have to be within reach, so a window that covers one of them means that he
    // isn't home yet.
    bool IsHome() const { return !stage_->ui.blocked && tools::Reach("BtnQp") && tools::Reach("BtnRooms"); }

    bool TryWay() {
        struct Way {
            const char* tap;
            const char* unless = "";
        };
        // The first way within reach is taken, so the order is a ranking: confirming and signing
        // in come before leaving, closing and going back. A box is passed over while its check
        // shows; otherwise it would be tapped again and again and the later ways would never get
        // their turn.
        static constexpr Way kWays[] = {{"BTNOkay"},
                                        {"terms/box", "terms/box/check"},
                                        {"privacy/box", "privacy/box/check"},
                                        {"confirm"},
                                        {"dialog/create/okay"},
                                        {"fail/okay"},
                                        {"GuestloginBTN"},
                                        {"startgiftpopup_new/take"},
                                        {"one/okay"},
                                        {"two/okay"},
                                        {"rows/row1"},
                                        {"windows/create/cancel"},
                                        {"leave"},
                                        {"close"},
                                        {"back"},
                                        {"okay"},
                                        {"no"},
                                        {"ExitBTN"},
                                        {"ButtonCancel"}};
        for (const Way& way : kWays) {
            const auto place =
                *way.unless && tools::Showing(way.unless) ? std::nullopt : tools::Reach(way.tap);
            if (!place) continue;
            // Writes the player's own name into the field just before it is confirmed, in place of
            // whatever random typing left there.
            if (std::string_view(way.tap) == "dialog/create/okay")
                if (const auto name = tools::Showing("dialog/create/name")) name->Get<Input>()->text = name_;
            Say("taps", way.tap);
            stage_->Touch(0, engine::Touch::Phase::Down, *place);
            Frames(0.06);
            stage_->Release(*place);
            return true;
        }
        return false;
    }

    const std::string name_, servers_;
    const fs::path folder_;
    std::minstd_rand random_;
    Line line_;
    std::optional<Stage> stage_;
    std::deque<std::string> story_;
    std::map<std::string, int> pressed_;
    double last_ = 0, free_ = 0;
};

struct Fingers : testing::Test {
    // The process id keeps test runs at the same time out of each other's folders.
    const fs::path folder = fs::path(testing::TempDir()) / ("fingers" + std::to_string(getpid()));

    Fingers() { fs::remove_all(folder), fs::create_directories(folder); }
    ~Fingers() override { fs::remove_all(folder); }

    // Plays in a process of its own.
    pid_t Begin(const std::string& name, const std::string& servers, int seed) const {
        // The client keeps its state in singletons, so each player needs a process. The child
        // starts the test program anew rather than going on with a copy of the host.
        const pid_t player = fork();
        if (player != 0) return player;
        // With these inherited, the child might assign its only test to another shard, run nothing
        // and still report success.
        for (const char* share : {"GTEST_TOTAL_SHARDS", "GTEST_SHARD_INDEX"}) unsetenv(share);
        setenv("SEED", std::to_string(seed).c_str(), 1);
        setenv("FINGERS_NAME", name.c_str(), 1);
        setenv("FINGERS_SERVERS", servers.c_str(), 1);
        setenv("FINGERS_FOLDER", folder.c_str(), 1);
        execl("/proc/self/exe", "tests", "--gtest_filter=OnePlayer.*", "--gtest_also_run_disabled_tests",
              "--gtest_brief=1", nullptr);
        // Reached only if the program can't be started. _exit skips the parent's cleanup in this
        // copy, and 127 fails the check in the parent.
        _exit(127);
    }
};

TEST_F(Fingers, PressAnything) {
    for (const int seed : Seeds(2)) {
        const host::Host host({.packed = Packed(), .data = folder / std::to_string(seed)});
        std::map<pid_t, std::string> players;
        // All three start before any is waited for, so they play at the same time on one host. The
        // map's size gives each a seed of its own: seed 7 leads to 70, 71 and 72.
        for (const char* name : {"Anna", "Bruno", "Carla"})
            players[Begin(name + std::to_string(seed), host.Address(),
                          seed * 10 + static_cast<int>(players.size()))] = name;
        for (const auto& [player, name] : players) {
            int ended = -1;
            waitpid(player, &ended, 0);
            // The status is 0 only after a normal end with exit code 0, so a crash fails here as
            // well.
            EXPECT_EQ(ended, 0) << name << " with SEED=" << seed << ": see above";
        }
    }
}

// Runs only when the test above starts it.
TEST(OnePlayer, DISABLED_PressesAnything) {
    const int steps = std::atoi(Setting("STEPS", "40"));
    const std::string name = Setting("FINGERS_NAME", "");
    Player player(name, Setting("FINGERS_SERVERS", ""), Setting("FINGERS_FOLDER", ""),
                  static_cast<unsigned>(std::atoi(Setting("SEED", "1"))));
    // Declared outside the try block so that the failure message can name the step.
    int step = 0;
    try {
        player.GoHome();
        for (; step < steps; ++step) {
            // At steps 199, 399 and so on, to leave places that he wouldn't get out of by chance.
            // The default of 40 steps never gets there.
            if (step % 200 == 199) player.GoHome();
            player.PressAnything();
        }
        // Only PressAnything makes trouble, so from here on the line stays whole and the
        // comparison isn't disturbed.
        player.MendLine();
        player.GoHome();
        const std::string before = player.Account();
        // The new game has to load the account from the servers, so a difference shows what the
        // old one had wrong or never passed on.
        player.Restart();
        player.GoHome();
        EXPECT_EQ(player.Account(), before) << "what he saw, and what the servers know";
    } catch (const Lost& why) {
        ADD_FAILURE() << name << ", step " << step << ": " << why.what() << "\n" << player.Story();
    }
    // Ends the process without destructors or further output. The exit code is what the waiting
    // test checks.
    std::_Exit(testing::Test::HasFailure() ? 1 : 0);  // the rest of the log is of no interest
}

}  // namespace
