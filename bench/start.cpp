// Measures the time from the first frame to the login scene. The window is open already, because the driver's
// time for that doesn't depend on the game.
//
// "cold start": nothing has been downloaded yet. The connection has 100 Mbit/s and a latency of 20 ms.
// "cold start, local server": the files come at once, so this is the client's own work. A software renderer
// needs long for its first frames. "download only": downloads the same files and does nothing else, which no
// start can beat. "warm start": everything has been downloaded before. The baseline only reads the files.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <thread>

#include "app/game_session.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/login/xj_login_scene.h"
#include "engine/core/files.h"
#include "engine/net/http.h"
#include "host/host.h"
#include "tools/pack.h"

using namespace engine;
namespace fs = std::filesystem;

namespace {

// Two servers with the same content.
struct Servers {
    const fs::path folder = fs::temp_directory_path() / "qiv-start";
    const fs::path packed = folder / "packed", playerData = folder / "player";
    std::vector<std::string> files;  // names of everything that clients can download
    std::unique_ptr<host::Host> local, distant;

    // The distant server delivers files as slowly as a connection with 100 Mbit/s and a latency of 20 ms.
    Servers() {
        tools::Pack("content", packed);
        local = std::make_unique<host::Host>(host::HostSettings{.packedContent = packed, .dataFolder = folder / "near"});
        distant = std::make_unique<host::Host>(
            host::HostSettings{.packedContent = packed,
                               .dataFolder = folder / "far",
                               .limits = {.fileBytesPerSecond = 12.5e6, .latency = 0.02}});
        for (const auto& file : fs::recursive_directory_iterator(packed / "files"))
            if (file.is_regular_file()) files.push_back(file.path().lexically_relative(packed / "files"));
    }
    static Servers& Instance() {
        static Servers servers;
        return servers;
    }
};

using ServerMember = std::unique_ptr<host::Host> Servers::*;  // &Servers::local or &Servers::distant

std::string AddressOf(ServerMember server) { return (Servers::Instance().*server)->Address(); }

// Starts the game as a player who has chosen region and language before, and returns the time until the login
// scene appears.
double SecondsToLogin(ServerMember server) {
    Servers& servers = Servers::Instance();
    WriteFile(servers.playerData / "settings.json", R"({"USER_REGION":"US","USER_LOCALIZING":"2"})");
    GameSession session(servers.packed, servers.playerData, AddressOf(server), Window::Headless);
    const auto begin = std::chrono::steady_clock::now();
    while (!session.Program().world.Find<XJLoginScene>()) {
        const bool continues = session.Program().RunFrame();
        if (!continues) std::exit(1);  // the measurement was interrupted
    }
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

template <ServerMember server>
void ColdStart(benchmark::State& state) {
    for (auto _ : state) {
        fs::remove_all(Servers::Instance().playerData);
        state.SetIterationTime(SecondsToLogin(server));
    }
}
BENCHMARK(ColdStart<&Servers::distant>)->Name("cold start")->Unit(benchmark::kMillisecond)->UseManualTime();
BENCHMARK(ColdStart<&Servers::local>)
    ->Name("cold start, local server")
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime();

// Measures how long it takes to download all files at once, without anything else. No cold start can be
// faster. Frames run until the last file has come, because responses are handled in frames.
template <ServerMember server>
void DownloadFiles(benchmark::State& state) {
    Servers& servers = Servers::Instance();
    for (auto _ : state) {
        World world([](const std::string&) {});
        Object owner;
        std::size_t finishedCount = 0;
        for (const auto& file : servers.files)
            Http::Get({.url = AddressOf(server) + file},
                      {&owner, [&](const HttpResponse&) { ++finishedCount; }});
        for (double time = 0; finishedCount < servers.files.size(); time += 0.001) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            world.RunFrame(time);
        }
    }
    ProcessState::ResetAll();  // closes the connections, so that the next measurement opens new ones
}
BENCHMARK(DownloadFiles<&Servers::distant>)
    ->Name("cold start, download only")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(DownloadFiles<&Servers::local>)
    ->Name("cold start, local server, download only")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

void WarmStart(benchmark::State& state) {
    SecondsToLogin(&Servers::local);  // downloads everything
    for (auto _ : state) state.SetIterationTime(SecondsToLogin(&Servers::local));
}
BENCHMARK(WarmStart)->Name("warm start")->Unit(benchmark::kMillisecond)->UseManualTime();

void ReadFiles(benchmark::State& state) {
    const Servers& servers = Servers::Instance();
    for (auto _ : state)
        for (const auto& file : servers.files)
            benchmark::DoNotOptimize(ReadFile(servers.packed / "files" / file));
}
BENCHMARK(ReadFiles)->Name("warm start/baseline")->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
