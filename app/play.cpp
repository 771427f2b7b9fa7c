// The game: its servers, unless others run already, and a client that plays on them.
#include <SDL.h>
#include <grp.h>
#include <linux/capability.h>
#include <malloc.h>
#include <pwd.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <map>
#include <optional>
#include <string>

#include "app/auto_player.h"
#include "app/desktop.h"
#include "app/game_session.h"
#include "app/servers.h"
#include "app/shader_warmup.h"
#include "app/tour_conditions.h"
#include "app/waiting_window.h"
#include "engine/core/date.h"
#include "engine/core/files.h"
#include "engine/core/log.h"
#include "host/host.h"
#include "tools/json_node.h"
#include "tools/other_player.h"
#include "tools/pack.h"
#include "tools/tour.h"

using namespace engine;
namespace fs = std::filesystem;

namespace {

constexpr std::uintmax_t kFirstSpace = 100 << 20, kLaterSpace = 5 << 20;  // bytes

constexpr const char* kHelp = R"(play --content DIR --data DIR [OPTIONS]
  --profile NAME   another player on this machine
  --server URL     plays on the servers there, in place of its own
  --host           only the servers
  --tour DIR       plays by itself, without a window; a line and a picture a step
  --steps PATH     the steps of that tour, one file or a folder of them, in place of app/tour
  --follow DIR     plays the steps for somebody else in a tour, as they are read from the standard input
  --phone SHAPE    its screen, and what is hidden at the left and below: 1600x720,96,40
)";

struct Choices {
    std::map<std::string, std::string> given;

    Choices(int count, char** words) {
        for (int i = 1; i < count; ++i) {
            const std::string word = words[i];
            const bool alone = word == "--host";
            const bool isKnown =
                word.starts_with("--") && std::string_view(kHelp).find(word + ' ') != std::string_view::npos;
            if (!isKnown || (!alone && i + 1 == count)) throw std::runtime_error(kHelp);
            given[word.substr(2)] = alone ? "yes" : words[++i];
        }
    }
    bool Has(const std::string& name) const { return given.contains(name); }
    std::string operator[](const std::string& name) const { return Has(name) ? given.at(name) : ""; }
    fs::path Folder(const std::string& name) const {
        if (!Has(name)) throw std::runtime_error(kHelp);
        return fs::absolute(given.at(name));
    }
};

// Whether he who began as an administrator still reads what is closed to others.
bool KeepReading(bool keeps) {
    __user_cap_header_struct version{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct rights[_LINUX_CAPABILITY_U32S_3]{};
    if (keeps) rights[0].effective = rights[0].permitted = 1u << CAP_DAC_READ_SEARCH;
    return syscall(SYS_capset, &version, rights) == 0;
}

// What an administrator leaves there would be closed to the player whose files they are. But the program's
// own folder may be closed to that player.
void BecomeOwner(const fs::path& data) {
    if (geteuid() != 0) return;
    fs::path place = data;
    struct stat kept;
    while (stat(place.c_str(), &kept) != 0) place = place.parent_path();
    if (kept.st_uid == 0) return;
    const passwd* const owner = getpwuid(kept.st_uid);
    prctl(PR_SET_KEEPCAPS, 1);
    const int joined = owner ? initgroups(owner->pw_name, owner->pw_gid) : setgroups(0, nullptr);
    if (joined != 0 || setgid(owner ? owner->pw_gid : kept.st_gid) != 0 || setuid(kept.st_uid) != 0)
        throw std::system_error(errno, std::generic_category(),
                                "nobody can play for the owner of " + place.string());
    if (!KeepReading(true)) KeepReading(false);
    if (owner) setenv("HOME", owner->pw_dir, 1);
}

// The sound's library complains of another's without end.
void LeaveOthersSession() {
    const char* const session = getenv("XDG_RUNTIME_DIR");
    if (session && access(session, W_OK) != 0) unsetenv("XDG_RUNTIME_DIR");
}

// Everything that the game writes lies in it.
void CheckFolder(const fs::path& data) {
    std::error_code error;
    fs::create_directories(data, error);
    if (!error && access(data.c_str(), W_OK | X_OK) != 0) error = {errno, std::generic_category()};
    if (error)
        throw std::runtime_error("The game can't keep its files in " + data.string() + ": " +
                                 error.message() + ". Another place can be named in XDG_DATA_HOME.");
    const bool isNew = !fs::exists(data / "packed/state");
    const auto needed = isNew ? kFirstSpace : kLaterSpace, free = fs::space(data, error).available;
    if (!error && free < needed)
        throw std::runtime_error("The disk is full: the game needs " + std::to_string(needed >> 20) +
                                 " MB in " + data.string() + ", and " + std::to_string(free >> 20) +
                                 " are free.");
    if (isNew) std::fprintf(stderr, "Pictures and sounds are made. That takes a moment, this first time.\n");
}

// It becomes a folder's.
std::string ProfileName(const Choices& choices) {
    const std::string name = choices.Has("profile") ? choices["profile"] : "me";
    if (name.empty() || !std::ranges::all_of(name, [](unsigned char letter) { return std::isalnum(letter); }))
        throw std::runtime_error("A profile's name has only letters and digits.");
    return name;
}

PhoneShape ShapeOf(const Choices& choices) {
    PhoneShape shape;
    auto& [size, hidden] = shape;
    const std::string text = choices["phone"];
    if (!text.empty() && std::sscanf(text.c_str(), "%dx%d,%f,%f", &size.x, &size.y, &hidden.x, &hidden.y) < 2)
        throw std::runtime_error(kHelp);
    return shape;
}

// ---- playing by itself ----

class Touring {
public:
    Touring(tools::Tour& tour, const fs::path& content, fs::path packed, fs::path player, std::string servers,
            const PhoneShape& shape = {})
        : tour_(tour),
          shape_(shape),
          packed_(std::move(packed)),
          player_(std::move(player)),
          servers_(std::move(servers)) {
        Restart();
        tour.program = [this]() -> Program& { return playing_->Now(); };
        tour.print = [](const std::string& line) { std::printf("%s\n", line.c_str()), std::fflush(stdout); };
        tour.actions["restart"] = [this] { Restart(); };
        using Deed = AutoPlayer::Activity;
        for (const auto& [name, deed] : {std::pair("fight", Deed::Fight),
                                         {"fight well", Deed::FightWell},
                                         {"meet them", Deed::Meet},
                                         {"plant the bomb", Deed::Plant},
                                         {"defuse the bomb", Deed::Defuse},
                                         {"open boxes", Deed::Collect},
                                         {"stand still", Deed::Stand}})
            tour.actions[name] = [deed] { AutoPlayer::Begin(deed); };
        for (const auto& [name, what, key] : {std::tuple("climb a ladder", "ladder", static_cast<int>('w')),
                                              {"move the crane", "crane switch", 'e'},
                                              {"blow up a barrel", "fuel barrel", keys::Mouse0},
                                              {"go through the turnstile", "turnstile", 'w'},
                                              {"go through a door", "swing doors", 'w'},
                                              {"take a can", "vending machine", 'e'}})
            tour.actions[name] = [what, key] { AutoPlayer::Begin(Deed::Use, what, key); };
        tour.actions["look at the crane"] = [] { AutoPlayer::Begin(Deed::Watch, "load"); };
        tour.conditions["an enemy in the picture"] = [this] { return facts_.SeesAnEnemy(); };
        tour.conditions["the world in the picture"] = [this] { return facts_.SeesTheWorld(); };
        tour.conditions["the world through another's eyes"] = [this] { return facts_.SeesThroughAnother(); };
        tour.conditions["the ladder below him"] = [] { return TourConditions::IsUp(); };
        tour.conditions["the load come down"] = [this] { return facts_.IsLoadLowered(); };
        tour.actions["send the bots away"] = [] { AutoPlayer::BotsStandStill(false); };
        for (const auto& file : fs::directory_iterator(content / "weapons")) {
            const auto id = tools::ParseSource(file.path(), tools::ReadFile(file.path())).Number("id");
            tour.actions["hold " + file.path().stem().string()] = [id] {
                AutoPlayer::Hold(static_cast<int>(id));
            };
        }
    }

private:
    void Restart() {
        playing_.reset();
        playing_.emplace(
            packed_, player_, servers_, Window::Headless,
            [this](const std::string& line) { tour_.Log(line); }, shape_);
    }

    tools::Tour& tour_;
    const PhoneShape shape_;
    const fs::path packed_, player_;
    const std::string servers_;
    std::optional<GameSession> playing_;
    TourConditions facts_{[this] {
        tour_.Frame();
        return playing_->Now().Screenshot();
    }};
};

// Only what an earlier tour left may go: its mark says so, and not just by its name.
void Empty(const fs::path& folder) {
    constexpr const char* kMark = "This folder is emptied when the next tour begins.\n";
    const fs::path mark = folder / "tour";
    const bool isOurs = fs::is_regular_file(mark) && ReadFile(mark) == kMark;
    if (fs::exists(folder) && !isOurs && !(fs::is_directory(folder) && fs::is_empty(folder)))
        throw std::runtime_error(folder.string() + " holds something else than a tour: name a new folder.");
    fs::remove_all(folder);
    WriteFile(mark, kMark);
}

// A new player on new servers, and as many others as the steps name.
int Tour(const Choices& choices, const fs::path& packed, const fs::path& folder) {
    const fs::path data = folder / "data";
    Empty(folder);
    Date::MoveToNoon();
    tools::Tour tour(folder);
    const host::Log log = [&tour](const std::string& line) { tour.Log("host: " + line); };
    auto host = OpenHost(packed, data, 0, log);
    const std::string servers = host->Address();
    const auto port = static_cast<unsigned short>(std::stoi(servers.substr(servers.rfind(':') + 1)));

    Touring touring(tour, choices.Folder("content"), packed, data / "player", servers, ShapeOf(choices));
    tour.actions["stop the servers"] = [&] { host.reset(); };
    tour.actions["start the servers"] = [&] { host = OpenHost(packed, data, port, log); };
    tour.actions["freeze the servers"] = [&] { host->Hang(true); };
    tour.actions["thaw the servers"] = [&] { host->Hang(false); };
    tour.actions["close the servers"] = [&] { host->CloseForMaintenance(true); };
    tour.actions["say that the servers close"] = [&] { host->CloseForMaintenance(true, 60); };
    tour.actions["open the servers"] = [&] { host->CloseForMaintenance(false); };
    std::map<std::string, std::unique_ptr<tools::OtherPlayer>> others;
    tour.elsewhere = [&](const std::string& player, const std::string& step) {
        auto& other = others[player];
        if (!other)
            other = std::make_unique<tools::OtherPlayer>(std::vector<std::string>{
                fs::read_symlink("/proc/self/exe"), "--content", choices["content"], "--data",
                choices["data"], "--profile", player, "--server", servers, "--follow", folder});
        return other->Play(step, [&] { tour.Frame(); }, tour.print);
    };
    const fs::path steps =
        choices.Has("steps") ? choices.Folder("steps") : choices.Folder("content").parent_path() / "app/tour";
    bool isGood = fs::is_directory(steps) ? tour.PlayAll(steps) : tour.Play(steps);
    for (const auto& [name, other] : others)
        if (!other->End()) isGood = false, tour.print("The game of player " + name + " ended with a fault.");
    return isGood ? 0 : 1;
}

int Follow(const Choices& choices, const fs::path& packed) {
    const fs::path pictures = choices.Folder("follow");
    tools::Tour tour(pictures);
    Touring touring(tour, choices.Folder("content"), packed, pictures / "data" / ProfileName(choices),
                    choices["server"]);
    bool stalls = false;  // after this step, as slow machines do
    tour.actions["stall"] = [&] { stalls = true; };
    tools::OtherPlayer::Follow(
        [&](const std::string& step) { return tour.Play(FromJson<tools::TourStep>(step)); },
        [&] {
            if (std::exchange(stalls, false)) SDL_Delay(10'000);
            tour.Frame();
        });
    return 0;
}

// ---- on this machine ----

// Says what is wrong with the content; answers whether it can be played. What is left to do for `programs` is
// done as long as they live.
bool Pack(const Choices& choices, const fs::path& packed, bool isSeen,
          std::optional<ShaderWarmup>& programs) {
    if (isSeen && !fs::exists(packed / "state"))
        programs.emplace();  // first: else it would hold on to the window's line, which then never ends
    std::optional<WaitingWindow> waiting;
    if (isSeen) waiting.emplace(choices.Folder("content") / "waiting.png");
    const tools::PackReport report = tools::Pack(choices.Folder("content"), packed);
    constexpr int kPatience = 10;  // seconds
    if (programs) programs->Await(kPatience);
    waiting.reset();
    for (const auto* lines : {&report.missing, &report.errors})
        for (const auto& line : *lines) std::fprintf(stderr, "%s\n", line.c_str());
    return report.errors.empty();
}

// Only the servers. Asked to end, they do so in good order.
int Serve(const fs::path& packed, const fs::path& data) {
    sigset_t ending;
    sigemptyset(&ending);
    sigaddset(&ending, SIGINT);
    sigaddset(&ending, SIGTERM);
    std::signal(SIGPIPE, SIG_IGN);  // whoever reads what it says, as `tee` does, may end before it
    // A terminal that closes says so more than once. After `nohup` that means nothing.
    if (std::signal(SIGHUP, [](int) {}) == SIG_IGN)
        std::signal(SIGHUP, SIG_IGN);
    else
        sigaddset(&ending, SIGHUP);
    pthread_sigmask(SIG_BLOCK, &ending, nullptr);

    const Servers servers(packed, data, Servers::Lasting);
    const char* const address = servers.address.c_str();
    if (!servers.own) throw std::runtime_error("The servers run already, at " + servers.address);
    std::printf("content %s\nhub %shub\n", address, address);
    std::fflush(stdout);
    int signal = 0;
    sigwait(&ending, &signal);
    if (servers.own->Players() == 0) return 0;
    constexpr timespec kNotice{.tv_sec = 20, .tv_nsec = 0};
    std::printf("Somebody plays: the servers close in 20 seconds, or when they are asked again.\n");
    std::fflush(stdout);
    servers.own->CloseForMaintenance(true, static_cast<int>(kNotice.tv_sec));
    sigdelset(&ending, SIGHUP);
    sigtimedwait(&ending, nullptr, &kNotice);
    return 0;
}

volatile std::sig_atomic_t isAskedToEnd = 0;

// A signal ends the whole program, in good order; a closed window only the game.
void HeedSignals() {
    for (const int signal : {SIGINT, SIGTERM, SIGHUP})
        if (std::signal(signal, [](int) { isAskedToEnd = 1; }) == SIG_IGN) std::signal(signal, SIG_IGN);
    std::signal(SIGPIPE, SIG_IGN);  // others may still play when nobody reads what it says
}

// He has left, and others may still play on his servers.
void ServeGuests(const Servers& servers) {
    SDL_QuitSubSystem(SDL_INIT_VIDEO);  // the display would go on telling news that nobody takes
    constexpr int kPause = 50, kNoticed = 2000;  // ms; by then the servers know that he isn't there
    for (int waited = 0; !isAskedToEnd && servers.HaveGuests(); waited += kPause) {
        if (waited == kNoticed)
            std::fprintf(stderr, "Others still play on this program's servers. It ends with the last of them, "
                                 "or at once with Ctrl+C.\n");
        SDL_Delay(kPause);
    }
}

int Play(const Choices& choices, const fs::path& packed, const fs::path& data) {
    const fs::path profile = data / "players" / ProfileName(choices);
    std::optional<Servers> servers;
    if (!choices.Has("server")) servers.emplace(packed, data, Servers::OfAPlayer);
    std::optional<GameSession> playing;
    try {
        playing.emplace(packed, profile, servers ? servers->address : choices["server"], Window::Shown);
    } catch (const std::system_error&) {  // his files
        throw;
    } catch (const std::exception& error) {
        const fs::path pictures = data / "tour";
        std::fprintf(stderr,
                     "No window can be opened here: %s.\nThe game plays by itself, with pictures in %s.\n",
                     error.what(), pictures.c_str());
        servers.reset();
        return Tour(choices, packed, pictures);
    }
    HeedSignals();
    while (playing->Now().Frame()) {
        if (servers) servers->TakeOver();
        if (isAskedToEnd) Application::Instance().Quit();
    }
    playing.reset();
    if (servers && servers->own) ServeGuests(*servers);
    return 0;
}

int Run(const Choices& choices) {
    const fs::path data = choices.Folder("data"), packed = data / "packed";
    BecomeOwner(data);
    LeaveOthersSession();
    CheckFolder(data);
    const bool isSeen = !choices.Has("host") && !choices.Has("tour") && !choices.Has("follow");
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");  // else a signal would only close the window
    if (isSeen) TellDesktop(choices.Folder("content"), data);
    std::optional<ShaderWarmup> programs;  // some are still made while he signs in
    if (!Pack(choices, packed, isSeen, programs)) return 1;
    if (choices.Has("follow")) return Follow(choices, packed);
    if (choices.Has("tour")) return Tour(choices, packed, choices.Folder("tour"));
    if (geteuid() != 0) KeepReading(false);
    return choices.Has("host") ? Serve(packed, data) : Play(choices, packed, data);
}

}  // namespace

int main(int count, char** words) {
    // What a match needed goes back to the machine when it ends: left alone, the allocator keeps hundreds of
    // megabytes.
    mallopt(M_MMAP_THRESHOLD, 256 << 10);
    mallopt(M_TRIM_THRESHOLD, 4 << 20);
    try {
        return Run(Choices(count, words));
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
