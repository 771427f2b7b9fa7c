// The game: its servers, unless others run already, and a client that plays on them.
#include <SDL.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <map>
#include <optional>
#include <string>

#include "app/playing.h"
#include "app/self_play.h"
#include "host/host.h"
#include "tools/other_player.h"
#include "tools/pack.h"
#include "tools/tour.h"

using namespace engine;
namespace fs = std::filesystem;

namespace {

constexpr unsigned short kPort = 8400;

constexpr const char* kHelp = R"(play --content DIR --data DIR [OPTIONS]
  --profile NAME   another player on this machine
  --server URL     plays on the servers there, in place of its own
  --host           only the servers
  --tour DIR       plays by itself, without a window; a line and a picture a step
  --steps FILE     the steps of that tour, in place of all in app/tour
)";

struct Choices {
    std::map<std::string, std::string> given;

    Choices(int count, char** words) {
        for (int i = 1; i < count; ++i) {
            const std::string word = words[i];
            const bool alone = word == "--host" || word == "--help";
            if (!word.starts_with("--") || (!alone && i + 1 == count)) throw std::runtime_error(kHelp);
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

std::unique_ptr<host::Host> OpenHost(const fs::path& packed, const fs::path& data, unsigned short port) {
    return std::make_unique<host::Host>(
        host::HostSettings{.packed = packed, .data = data / "host", .port = port});
}

// It becomes a folder's.
std::string ProfileName(const Choices& choices) {
    const std::string name = choices.Has("profile") ? choices["profile"] : "me";
    if (name.empty() || !std::ranges::all_of(name, [](unsigned char letter) { return std::isalnum(letter); }))
        throw std::runtime_error("A profile's name has only letters and digits.");
    return name;
}

// ---- playing by itself ----

class Touring {
public:
    Touring(fs::path packed, fs::path player, std::string servers, const fs::path& pictures)
        : packed_(std::move(packed)),
          player_(std::move(player)),
          servers_(std::move(servers)),
          tour(pictures) {
        Restart();
        tour.program = [this]() -> Program& { return playing_->Now(); };
        tour.print = [](const std::string& line) { std::printf("%s\n", line.c_str()), std::fflush(stdout); };
        tour.deeds["restart"] = [this] { Restart(); };
        using Deed = SelfPlay::Deed;
        for (const auto& [name, deed] : {std::pair("fight", Deed::Fight),
                                         {"fight well", Deed::FightWell},
                                         {"meet them", Deed::Meet},
                                         {"plant the bomb", Deed::Plant},
                                         {"defuse the bomb", Deed::Defuse},
                                         {"open boxes", Deed::Collect},
                                         {"stand still", Deed::Stand}})
            tour.deeds[name] = [deed] { SelfPlay::Begin(deed); };
    }

private:
    void Restart() {
        playing_.reset();
        playing_.emplace(packed_, player_, servers_, Window::Hidden);
    }

    const fs::path packed_, player_;
    const std::string servers_;
    std::optional<Playing> playing_;

public:
    tools::Tour tour;
};

// A new player on new servers, and as many others as the steps name.
int Tour(const Choices& choices, const fs::path& packed, const fs::path& folder) {
    const fs::path data = folder / "data";
    fs::remove_all(folder);
    auto host = OpenHost(packed, data, 0);
    const std::string servers = host->Address();
    const auto port = static_cast<unsigned short>(std::stoi(servers.substr(servers.rfind(':') + 1)));

    Touring touring(packed, data / "player", servers, folder);
    tools::Tour& tour = touring.tour;
    tour.deeds["stop the servers"] = [&] { host.reset(); };
    tour.deeds["start the servers"] = [&] { host = OpenHost(packed, data, port); };
    tour.deeds["freeze the servers"] = [&] { host->Hang(true); };
    tour.deeds["thaw the servers"] = [&] { host->Hang(false); };
    tour.deeds["close the servers"] = [&] { host->CloseForMaintenance(true); };
    tour.deeds["open the servers"] = [&] { host->CloseForMaintenance(false); };
    std::map<std::string, std::unique_ptr<tools::OtherPlayer>> others;
    tour.elsewhere = [&](const std::string& player, const std::string& step) {
        auto& other = others[player];
        if (!other)
            other = std::make_unique<tools::OtherPlayer>(std::vector<std::string>{
                fs::read_symlink("/proc/self/exe"), "--content", choices["content"], "--data",
                choices["data"], "--profile", player, "--server", servers, "--follow", folder});
        return other->Play(step, [&] { tour.Frame(); }, tour.print);
    };
    if (choices.Has("steps")) return tour.Play(fs::path(choices["steps"])) ? 0 : 1;
    return tour.PlayAll(choices.Folder("content").parent_path() / "app/tour") ? 0 : 1;
}

int Follow(const Choices& choices, const fs::path& packed) {
    const fs::path pictures = choices.Folder("follow");
    Touring touring(packed, pictures / "data" / ProfileName(choices), choices["server"], pictures);
    tools::OtherPlayer::Follow(
        [&](const std::string& step) { return touring.tour.Play(FromJson<tools::TourStep>(step)); },
        [&] { touring.tour.Frame(); });
    return 0;
}

int Run(const Choices& choices) {
    const fs::path data = choices.Folder("data"), packed = data / "packed";
    const tools::PackReport report = tools::Pack(choices.Folder("content"), packed);
    for (const auto& line : report.mistakes) std::fprintf(stderr, "%s\n", line.c_str());
    if (!report.mistakes.empty()) return 1;

    if (choices.Has("follow")) return Follow(choices, packed);
    if (choices.Has("tour")) return Tour(choices, packed, choices.Folder("tour"));
    sigset_t ending;  // asked to end, the servers do so in good order
    sigemptyset(&ending);
    sigaddset(&ending, SIGINT);
    sigaddset(&ending, SIGTERM);
    if (choices.Has("host")) pthread_sigmask(SIG_BLOCK, &ending, nullptr);
    std::unique_ptr<host::Host> host;
    std::string servers = choices["server"];
    if (servers.empty()) {
        try {
            host = OpenHost(packed, data, kPort);
            servers = host->Address();
        } catch (const std::exception&) {
            if (choices.Has("host")) throw;
            servers = "http://127.0.0.1:" + std::to_string(kPort) + "/";  // another player's, on this machine
        }
    }
    if (choices.Has("host")) {
        std::printf("content %s\nhub %shub\n", servers.c_str(), servers.c_str());
        std::fflush(stdout);
        int signal = 0;
        return sigwait(&ending, &signal), 0;
    }
    const fs::path profile = data / "players" / ProfileName(choices);
    std::optional<Playing> playing;
    try {
        playing.emplace(packed, profile, servers, Window::Shown);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "No window can be opened here (%s). The game plays by itself instead.\n",
                     error.what());
        host.reset();
        return Tour(choices, packed, data / "tour");
    }
    playing->Now().Run();
    return 0;
}

}  // namespace

int main(int count, char** words) {
    try {
        return Run(Choices(count, words));
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
