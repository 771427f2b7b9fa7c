// The game: starts the servers, unless they run already, and a client that plays on them.
#include <SDL.h>
#include <malloc.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "app/command_line.h"
#include "app/data_owner.h"
#include "app/desktop.h"
#include "app/game_session.h"
#include "app/loading_window.h"
#include "app/servers.h"
#include "app/shader_warmup.h"
#include "app/tour_session.h"
#include "engine/core/date.h"
#include "engine/core/files.h"
#include "host/host.h"
#include "tools/other_player.h"
#include "tools/pack.h"
#include "tools/tour.h"

using namespace engine;
namespace fs = std::filesystem;

namespace {

// Returns the name of the player's profile. It is also the name of the profile's folder, so that only letters
// and digits are allowed.
std::string ProfileName(const CommandLine& options) {
    const std::string name = options.Has("profile") ? options["profile"] : "me";
    const auto isAllowed = [](unsigned char letter) { return std::isalnum(letter); };
    if (name.empty() || !std::ranges::all_of(name, isAllowed))
        throw std::runtime_error("A profile's name has only letters and digits.");
    return name;
}

// Reads a phone's screen like "1280x720,40,20": the size in pixels, and how many of them a notch at the left
// and a bar at the bottom hide.
PhoneScreen ParsePhoneScreen(const std::string& text) {
    PhoneScreen screen;
    if (text.empty()) return screen;
    const int count = std::sscanf(text.c_str(), "%dx%d,%f,%f", &screen.size.x, &screen.size.y,
                                  &screen.hidden.x, &screen.hidden.y);
    if (count < 2) throw std::runtime_error(CommandLine::kHelp);
    return screen;
}

// ---- preparation ----

// XDG_RUNTIME_DIR still names another user's folder after `su`, or once the game continues as the data
// folder's owner. The sound library would log errors about that all the time.
void IgnoreForeignRuntimeFolder() {
    const char* const folder = getenv("XDG_RUNTIME_DIR");
    if (folder && access(folder, W_OK) != 0) unsetenv("XDG_RUNTIME_DIR");
}

// Creates the data folder, in which the game keeps all its files. Throws if they can't be written there.
void CreateDataFolder(const fs::path& dataFolder) {
    std::error_code error;
    fs::create_directories(dataFolder, error);
    if (!error && access(dataFolder.c_str(), W_OK | X_OK) != 0) error = {errno, std::generic_category()};
    if (error)
        throw std::runtime_error("The game can't keep its files in " + dataFolder.string() + ": " +
                                 error.message() + ". You can name another folder in XDG_DATA_HOME.");
}

// The first start takes longer and needs more disk space, because it packs all of the content.
bool IsFirstStart(const fs::path& packedContent) { return !fs::exists(packedContent / "state"); }

void CheckDiskSpace(const fs::path& dataFolder, bool isFirstStart) {
    constexpr std::uintmax_t kMegabyte = 1 << 20;
    const std::uintmax_t needed = (isFirstStart ? 100 : 5) * kMegabyte;
    std::error_code error;
    const std::uintmax_t available = fs::space(dataFolder, error).available;
    if (!error && available < needed)
        throw std::runtime_error("The disk is full: the game needs " + std::to_string(needed / kMegabyte) +
                                 " MB in " + dataFolder.string() + ", and " +
                                 std::to_string(available / kMegabyte) + " are free.");
}

void PrintProblems(const tools::PackReport& report) {
    for (const auto* lines : {&report.warnings, &report.errors})
        for (const std::string& line : *lines) std::fprintf(stderr, "%s\n", line.c_str());
}

// Packs the content while a window shows that the game is starting. If shaders are compiled meanwhile, also
// waits for them.
tools::PackReport PackBehindWindow(const fs::path& content, const fs::path& packedContent,
                                   std::optional<ShaderWarmup>& shaderWarmup) {
    const LoadingWindow loadingWindow(content / "waiting.png");
    const tools::PackReport report = tools::Pack(content, packedContent);
    constexpr int kLongestWait = 10;  // seconds; the remaining shaders are compiled while the player signs in
    if (shaderWarmup) shaderWarmup->Await(kLongestWait);
    return report;
}

// Packs the content into the folder `packedContent`, from which the servers and the client read it. Prints
// errors in the content, and returns false if the game can't be played because of them.
bool PackContent(const fs::path& content, const fs::path& packedContent, bool hasWindow,
                 std::optional<ShaderWarmup>& shaderWarmup) {
    const tools::PackReport report = hasWindow ? PackBehindWindow(content, packedContent, shaderWarmup)
                                               : tools::Pack(content, packedContent);
    PrintProblems(report);
    return report.errors.empty();
}

// ---- tours, in which the game plays by itself and takes screenshots ----

// Creates an empty folder for a tour's screenshots. Deletes the files in it only if an earlier tour has left
// its mark there, because the user may have named a folder with other files by mistake.
void CreateEmptyTourFolder(const fs::path& folder) {
    constexpr const char* kMark = "This folder is emptied when the next tour begins.\n";
    const fs::path markFile = folder / "tour";
    const bool isFromTour = fs::is_regular_file(markFile) && ReadFile(markFile) == kMark;
    const bool isFree = !fs::exists(folder) || (fs::is_directory(folder) && fs::is_empty(folder));
    if (!isFromTour && !isFree)
        throw std::runtime_error(folder.string() + " has other files than a tour's. Choose a new folder.");
    fs::remove_all(folder);
    WriteFile(markFile, kMark);
}

unsigned short PortOf(const std::string& serverUrl) {
    return static_cast<unsigned short>(std::stoi(serverUrl.substr(serverUrl.rfind(':') + 1)));
}

// The other players of a tour. Each has a process of its own, because the client's objects are global and a
// process can only contain one client. The process starts with the player's first step.
class OtherPlayers {
public:
    // From now on, the tour's steps can let other players do something. `command` starts the process of such
    // a player.
    OtherPlayers(tools::Tour& tour, std::vector<std::string> command)
        : tour_(tour), command_(std::move(command)) {
        tour_.playAsOtherPlayer = [this](const std::string& player, const std::string& step) {
            return Play(player, step);
        };
    }
    OtherPlayers(const OtherPlayers&) = delete;

    // Ends all games. Returns false if one of them has failed.
    bool End() {
        bool isGood = true;
        for (const auto& [name, player] : players_) {
            if (player->Stop()) continue;
            isGood = false;
            tour_.print("The game of player " + name + " has failed.");
        }
        return isGood;
    }

private:
    bool Play(const std::string& name, const std::string& step) {
        auto& player = players_[name];
        if (!player) {
            std::vector<std::string> command = command_;
            command.insert(command.end(), {"--profile", name});
            player = std::make_unique<tools::OtherPlayerProcess>(std::move(command));
        }
        return player->PlayStep(step, [this] { tour_.RunFrame(); }, tour_.print);
    }

    tools::Tour& tour_;
    const std::vector<std::string> command_;
    std::map<std::string, std::unique_ptr<tools::OtherPlayerProcess>> players_;
};

// The servers of a tour. Its steps can stop, freeze or close them, to test what players see then.
class TourServers {
public:
    TourServers(tools::Tour& tour, fs::path packedContent, fs::path dataFolder)
        : tour_(tour), packedContent_(std::move(packedContent)), dataFolder_(std::move(dataFolder)) {
        constexpr unsigned short kAnyPort = 0;
        Start(kAnyPort);
        url = host_->Address();
        AddActions();
    }
    TourServers(const TourServers&) = delete;

    std::string url;  // stays the same when a step starts the servers again

private:
    void Start(unsigned short port) {
        host_ = StartServers(packedContent_, dataFolder_, port,
                             [&tour = tour_](const std::string& line) { tour.Log("host: " + line); });
    }

    void AddActions() {
        tour_.actions["stop the servers"] = [this] { host_.reset(); };
        tour_.actions["start the servers"] = [this] { Start(PortOf(url)); };
        tour_.actions["freeze the servers"] = [this] { host_->SetFrozen(true); };
        tour_.actions["thaw the servers"] = [this] { host_->SetFrozen(false); };
        tour_.actions["start maintenance"] = [this] { host_->SetMaintenance(/*isClosed=*/true); };
        tour_.actions["announce maintenance"] = [this] {
            constexpr int kNoticeSeconds = 60;
            host_->SetMaintenance(/*isClosed=*/true, kNoticeSeconds);
        };
        tour_.actions["end maintenance"] = [this] { host_->SetMaintenance(/*isClosed=*/false); };
    }

    tools::Tour& tour_;
    const fs::path packedContent_, dataFolder_;
    std::unique_ptr<host::Host> host_;
};

// Returns the file with the tour's steps, or a folder with several such files.
fs::path FindStepsPath(const CommandLine& options) {
    const fs::path defaultSteps = options.Path("content").parent_path() / "app/tour";
    return options.Has("steps") ? options.Path("steps") : defaultSteps;
}

// Returns the command that starts this program as another player of the tour, see RunOtherPlayer(). The name
// of the player's profile is appended later.
std::vector<std::string> OtherPlayerCommand(const CommandLine& options, const std::string& serverUrl,
                                            const fs::path& tourFolder) {
    const fs::path program = fs::read_symlink("/proc/self/exe");
    return {program,    "--content", options["content"], "--data",  options["data"],
            "--server", serverUrl,   "--follow",         tourFolder};
}

// Plays the steps that the options name. Returns whether all have passed.
bool PlayTourSteps(tools::Tour& tour, const CommandLine& options) {
    const fs::path stepsPath = FindStepsPath(options);
    return fs::is_directory(stepsPath) ? tour.PlayAll(stepsPath) : tour.Play(stepsPath);
}

// Plays a tour, a scripted playthrough: the game plays by itself, as a new player on new servers, and takes
// screenshots. Other players can take part, each in a process of its own. Returns the exit code.
int PlayTour(const CommandLine& options, const fs::path& packedContent, const fs::path& tourFolder) {
    const fs::path sourceContent = options.Path("content");
    const fs::path dataFolder = tourFolder / "data";
    CreateEmptyTourFolder(tourFolder);
    Date::UseTimeZoneWhereItIsNoon();  // keeps the date from changing during the tour
    tools::Tour tour(tourFolder);
    // The servers and the games run as long as these objects exist. All games end before their servers.
    TourServers servers(tour, packedContent, dataFolder);
    const TourSession runningGame(tour, sourceContent, packedContent, dataFolder / "player", servers.url,
                                  ParsePhoneScreen(options["phone"]));
    OtherPlayers otherPlayers(tour, OtherPlayerCommand(options, servers.url, tourFolder));
    const bool haveAllStepsPassed = PlayTourSteps(tour, options);
    const bool haveOtherPlayersPassed = otherPlayers.End();
    return haveAllStepsPassed && haveOtherPlayersPassed ? 0 : 1;
}

// The action "stall" of a tour, which freezes the game for some seconds, like on a slow machine. With it,
// tours test what happens if a match ends while a player still loads it.
class FreezeAction {
public:
    explicit FreezeAction(tools::Tour& tour) {
        tour.actions["stall"] = [this] { isRequested_ = true; };
    }
    FreezeAction(const FreezeAction&) = delete;

    // Call this before each frame. The action itself only requests the freeze, because the main process waits
    // for the end of each action. So the tour goes on in the main process while this game is frozen.
    void FreezeIfRequested() {
        if (!isRequested_) return;
        isRequested_ = false;
        constexpr Uint32 kFreezeMs = 10'000;
        SDL_Delay(kFreezeMs);
    }

private:
    bool isRequested_ = false;
};

// Plays one of the other players in a tour, which is a scripted test of the game. Each player has a process
// of its own, to which the main process sends the player's steps over standard input.
void RunOtherPlayer(const CommandLine& options, const fs::path& packedContent) {
    const fs::path tourFolder = options.Path("follow");
    tools::Tour tour(tourFolder);
    const fs::path sourceContent = options.Path("content");
    const fs::path playerFolder = tourFolder / "data" / ProfileName(options);
    // The game runs as long as this object exists.
    const TourSession runningGame(tour, sourceContent, packedContent, playerFolder, options["server"]);
    FreezeAction freezeAction(tour);  // lets a step of the tour freeze this game, like on a slow machine
    const auto playStep = [&](const std::string& step) { return tour.Play(FromJson<tools::TourStep>(step)); };
    const auto runFrameWhileWaiting = [&] {
        freezeAction.FreezeIfRequested();
        tour.RunFrame();
    };
    tools::OtherPlayerProcess::PlayStepsFromInput(playStep, runFrameWhileWaiting);
}

// ---- only the servers ----

// Whether the program was started with this signal turned off.
bool IsIgnored(int signal) {
    struct sigaction action{};
    sigaction(signal, nullptr, &action);
    return action.sa_handler == SIG_IGN;
}

// Blocks the signals that end the program, so that sigwait() can wait for them. Has to be called before other
// threads start, because only new threads block the same signals as this one.
sigset_t BlockTerminationSignals() {
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGINT);
    sigaddset(&signals, SIGTERM);
    // If the program was started with `nohup`, the servers must go on when the terminal is closed.
    if (!IsIgnored(SIGHUP)) sigaddset(&signals, SIGHUP);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    return signals;
}

// Tells the players that the servers close soon, and waits for that time or for another signal.
void WarnPlayersAndGiveThemTime(host::Host& servers, sigset_t terminationSignals) {
    constexpr timespec kNotice{.tv_sec = 20, .tv_nsec = 0};
    std::printf("Players are online. The servers close in 20 seconds, or at once with another Ctrl+C.\n");
    std::fflush(stdout);
    servers.SetMaintenance(/*isClosed=*/true, static_cast<int>(kNotice.tv_sec));
    sigdelset(&terminationSignals, SIGHUP);  // a terminal that closes sends it several times
    sigtimedwait(&terminationSignals, nullptr, &kNotice);
}

// Starts the servers, which run as long as the returned object exists. Throws if they run already.
std::unique_ptr<Servers> StartPermanentServers(const fs::path& packedContent, const fs::path& dataFolder) {
    auto servers = std::make_unique<Servers>(packedContent, dataFolder, Servers::Permanent);
    if (!servers->AreInThisProcess())
        throw std::runtime_error("The servers run already, at " + servers->address);
    return servers;
}

// Runs the servers until a signal ends them. If players are online, the first signal only announces the end,
// and the servers close 20 seconds later or with the second signal.
void RunServers(const fs::path& packedContent, const fs::path& dataFolder) {
    // Otherwise SIGPIPE would end the servers when the program that reads their output, like `tee`, ends.
    std::signal(SIGPIPE, SIG_IGN);
    const sigset_t terminationSignals = BlockTerminationSignals();  // before the servers start their threads
    const auto servers = StartPermanentServers(packedContent, dataFolder);
    const std::string hubAddress = servers->address + "hub";
    std::printf("content %s\nhub %s\n", servers->address.c_str(), hubAddress.c_str());
    std::fflush(stdout);

    int signal = 0;
    sigwait(&terminationSignals, &signal);
    if (servers->localServers->PlayerCount() > 0)
        WarnPlayersAndGiveThemTime(*servers->localServers, terminationSignals);
}

// ---- the game in a window ----

volatile std::sig_atomic_t hasTerminationSignal = 0;

// A signal ends the whole program in good order, also if it only runs the servers for other games.
void HandleTerminationSignals() {
    for (const int signal : {SIGINT, SIGTERM, SIGHUP})
        if (!IsIgnored(signal)) std::signal(signal, [](int) { hasTerminationSignal = 1; });
    std::signal(SIGPIPE, SIG_IGN);  // the program goes on when nobody reads its output any more
}

void PrintThatOthersStillPlay() {
    std::fprintf(stderr,
                 "Others still play on this program's servers. It ends with the last of them, "
                 "or at once with Ctrl+C.\n");
}

// If this program runs the servers, which have threads of their own, waits until the last of the other games
// has ended.
void ServeUntilLastGameEnds(const Servers& servers) {
    if (!servers.AreInThisProcess()) return;
    SDL_QuitSubSystem(SDL_INIT_VIDEO);  // otherwise the display keeps sending events that nobody reads
    constexpr int kPollIntervalMs = 50;
    // After this time, the servers have surely noticed that this player has left. Before, they may count this
    // player as another game.
    constexpr int kDisconnectNoticedMs = 2000;
    for (int waited = 0; !hasTerminationSignal && servers.HasOtherGames(); waited += kPollIntervalMs) {
        if (waited == kDisconnectNoticedMs) PrintThatOthersStillPlay();
        SDL_Delay(kPollIntervalMs);
    }
}

// Starts the game in a window. If the game can't open one, mostly because the machine has no display, prints
// the reason and returns null.
std::unique_ptr<GameSession> StartGameInWindow(const fs::path& packedContent, const fs::path& profileFolder,
                                               const std::string& serverUrl) {
    try {
        return std::make_unique<GameSession>(packedContent, profileFolder, serverUrl, Window::Shown);
    } catch (const std::system_error&) {
        throw;  // the player's files can't be used, with or without a window
    } catch (const std::exception& error) {
        std::fprintf(stderr, "Can't open a window: %s.\n", error.what());
        return nullptr;
    }
}

// Runs the game until the player closes its window, or until a signal ends the program. `servers` is null if
// the game uses servers elsewhere.
void RunGameLoop(GameSession& game, std::optional<Servers>& servers) {
    HandleTerminationSignals();
    while (game.Program().RunFrame()) {
        if (servers) servers->TakeOverIfAbandoned();  // if the game that ran the servers has ended
        if (hasTerminationSignal) Application::Instance().Quit();
    }
}

// Plays a tour, because the game can't open a window. Ends `servers`, because the tour starts its own.
int PlayTourInstead(const CommandLine& options, const fs::path& packedContent, const fs::path& dataFolder,
                    std::optional<Servers>& servers) {
    const fs::path screenshots = dataFolder / "tour";
    std::fprintf(stderr, "The game plays by itself instead, and saves screenshots in %s.\n",
                 screenshots.c_str());
    servers.reset();
    return PlayTour(options, packedContent, screenshots);
}

// Plays in a window until the player closes it. If no window can be opened, plays a tour
// instead.
//
// Without the option "server", all games that use the same data folder share their servers. The first game
// runs them until the last game has ended.
int Play(const CommandLine& options, const fs::path& packedContent, const fs::path& dataFolder) {
    const fs::path profileFolder = dataFolder / "players" / ProfileName(options);
    std::optional<Servers> servers;
    if (!options.Has("server")) servers.emplace(packedContent, dataFolder, Servers::UntilLastGameEnds);
    const std::string serverUrl = servers ? servers->address : options["server"];
    std::unique_ptr<GameSession> game = StartGameInWindow(packedContent, profileFolder, serverUrl);
    if (!game) return PlayTourInstead(options, packedContent, dataFolder, servers);

    RunGameLoop(*game, servers);  // also takes over the servers if the game that runs them is killed
    game.reset();                 // closes the window, and disconnects the player
    if (servers) ServeUntilLastGameEnds(*servers);
    return 0;
}

// If an administrator has started the game, changes the process to the player's user, so that all new files
// belong to the player.
void SwitchToPlayersUser(const fs::path& dataFolder) {
    DropRootToFolderOwner(dataFolder);
    IgnoreForeignRuntimeFolder();  // the line above may have changed the user
}

// Whether this process plays one of the other players in a tour, see RunOtherPlayer().
bool IsOtherPlayerOfTour(const CommandLine& options) { return options.Has("follow"); }

// Whether the player sees the game in a window. Tours and servers need none.
bool HasWindow(const CommandLine& options) {
    return !options.Has("host") && !options.Has("tour") && !IsOtherPlayerOfTour(options);
}

// Has to be called before the first window opens. Without a window, only the handling of signals matters.
void PrepareWindowSystem(const fs::path& sourceContent, const fs::path& dataFolder, bool hasWindow) {
    // By default, SDL would only close the window when a signal ends the program.
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
    if (hasWindow) SetDesktopNameAndIcon(sourceContent, dataFolder);
}

// Runs what the options ask for: the game, only its servers, a tour, or one of the other players in a tour.
int RunSelectedMode(const CommandLine& options, const fs::path& packedContent, const fs::path& dataFolder) {
    if (IsOtherPlayerOfTour(options)) {
        RunOtherPlayer(options, packedContent);
        return 0;
    }
    if (options.Has("tour")) return PlayTour(options, packedContent, options.Path("tour"));
    // The program may have been started with the right to read all files. Only tours still need it, because
    // they read the original content again.
    DropReadPrivilege();
    if (options.Has("host")) {
        RunServers(packedContent, dataFolder);
        return 0;
    }
    return Play(options, packedContent, dataFolder);
}

// Packs the content, and then runs the game or the mode that the options choose. Returns the exit code.
int Run(const CommandLine& options) {
    const fs::path dataFolder = options.Path("data");
    const fs::path packedContent = dataFolder / "packed";
    SwitchToPlayersUser(dataFolder);
    CreateDataFolder(dataFolder);
    const bool isFirstStart = IsFirstStart(packedContent);
    const bool hasWindow = HasWindow(options);
    CheckDiskSpace(dataFolder, isFirstStart);
    if (isFirstStart)
        std::fprintf(stderr, "Creating textures and sounds. At the first start this takes a moment.\n");

    const fs::path sourceContent = options.Path("content");
    PrepareWindowSystem(sourceContent, dataFolder, hasWindow);
    std::optional<ShaderWarmup> shaderWarmup;
    // Starts a process that compiles shaders while the content is packed. If it started after the loading
    // window has opened, it would inherit the window's pipe, and keep the window open.
    if (isFirstStart && hasWindow) shaderWarmup.emplace();
    if (!PackContent(sourceContent, packedContent, hasWindow, shaderWarmup)) return 1;
    return RunSelectedMode(options, packedContent, dataFolder);
}

// Makes the allocator return the memory of a match to the system when the match ends. By default it would
// keep hundreds of megabytes.
void LimitKeptMemory() {
    mallopt(M_MMAP_THRESHOLD, 256 << 10);
    mallopt(M_TRIM_THRESHOLD, 4 << 20);
}

}  // namespace

int main(int argc, char** argv) {
    LimitKeptMemory();
    try {
        return Run(CommandLine(argc, argv));
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
