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

// Returns the names of all files in a folder and its subfolders.
std::vector<std::string> FindFiles(const fs::path& folder) {
    std::vector<std::string> names;
    for (const auto& file : fs::recursive_directory_iterator(folder))
        if (file.is_regular_file()) names.push_back(file.path().lexically_relative(folder));
    return names;
}

// Two servers with the same content.
struct TestServers {
    const fs::path folder = fs::temp_directory_path() / "qiv-start";
    const fs::path packed = folder / "packed", playerFolder = folder / "player";
    std::vector<std::string> files;  // names of everything that clients can download
    std::unique_ptr<host::Host> local, distant;

    // The distant server delivers files as slowly as a connection with 100 Mbit/s and a latency of 20 ms.
    TestServers() {
        tools::Pack("content", packed);
        local = std::make_unique<host::Host>(
            host::HostSettings{.packedContent = packed, .dataFolder = folder / "near"});
        distant = std::make_unique<host::Host>(
            host::HostSettings{.packedContent = packed,
                               .dataFolder = folder / "far",
                               .limits = {.simulatedBytesPerSecond = 12.5e6, .simulatedLatency = 0.02}});
        files = FindFiles(packed / "files");
    }
    static TestServers& Instance() {
        static TestServers servers;
        return servers;
    }
};

enum class Server { Local, Distant };

std::string UrlOf(Server server) {
    const TestServers& servers = TestServers::Instance();
    return (server == Server::Local ? servers.local : servers.distant)->Address();
}

// Stores the choice of region and language, because a new player would have to make it before the login.
void WritePlayerSettings(const fs::path& playerFolder) {
    WriteFile(playerFolder / "settings.json", R"({"USER_REGION":"US","USER_LOCALIZING":"2"})");
}

// Starts the game, and returns the seconds until the login scene appears.
double SecondsToLogin(Server server) {
    TestServers& servers = TestServers::Instance();
    WritePlayerSettings(servers.playerFolder);
    GameSession session(servers.packed, servers.playerFolder, UrlOf(server), Window::Headless);
    const auto begin = std::chrono::steady_clock::now();  // the window is open already
    while (!session.Program().world.Find<XJLoginScene>()) {
        const bool isRunning = session.Program().RunFrame();
        if (!isRunning) std::exit(1);  // the measurement was interrupted
    }
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

template <Server server>
void ColdStart(benchmark::State& state) {
    for (auto _ : state) {
        fs::remove_all(TestServers::Instance().playerFolder);
        state.SetIterationTime(SecondsToLogin(server));
    }
}
BENCHMARK(ColdStart<Server::Distant>)->Name("cold start")->Unit(benchmark::kMillisecond)->UseManualTime();
BENCHMARK(ColdStart<Server::Local>)
    ->Name("cold start, local server")
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime();

// Downloads all files from a server at once, and waits until the last one has come. The world's frames call
// the functions that handle the responses.
void DownloadAllFiles(const std::string& serverUrl, const std::vector<std::string>& files) {
    constexpr double kFrameSeconds = 0.001;
    World world([](const std::string&) {});
    Object callbackOwner;  // callbacks are only called as long as their owner exists
    std::size_t finishedCount = 0;
    for (const auto& file : files)
        Http::Get({.url = serverUrl + file}, {&callbackOwner, [&](const HttpResponse&) { ++finishedCount; }});
    for (double time = 0; finishedCount < files.size(); time += kFrameSeconds) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));  // leaves the processor to the downloads
        world.RunFrame(time);
    }
}

// Measures how long a client needs to download all files, if it does nothing else. The first start of the
// game ("cold start") also has to download them, so it can't be faster.
template <Server server>
void DownloadFiles(benchmark::State& state) {
    const TestServers& servers = TestServers::Instance();
    for (auto _ : state) DownloadAllFiles(UrlOf(server), servers.files);
    GlobalObjects::ResetAll();  // closes the connections, so that the next measurement opens new ones
}
BENCHMARK(DownloadFiles<Server::Distant>)
    ->Name("cold start, download only")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(DownloadFiles<Server::Local>)
    ->Name("cold start, local server, download only")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

void WarmStart(benchmark::State& state) {
    SecondsToLogin(Server::Local);  // downloads everything
    for (auto _ : state) state.SetIterationTime(SecondsToLogin(Server::Local));
}
BENCHMARK(WarmStart)->Name("warm start")->Unit(benchmark::kMillisecond)->UseManualTime();

void ReadFiles(benchmark::State& state) {
    const TestServers& servers = TestServers::Instance();
    for (auto _ : state)
        for (const auto& file : servers.files)
            benchmark::DoNotOptimize(ReadFile(servers.packed / "files" / file));
}
BENCHMARK(ReadFiles)->Name("warm start/baseline")->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
