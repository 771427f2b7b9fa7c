// From the first frame to the login scene, with and without the content on this machine. The window is open
// by then: what the driver takes for that isn't ours.
//
// "cold start": over a line as players have it, 100 Mbit/s and 20 ms away. "Files alone" fetches the same
// ones and does nothing with them: what is left when all else takes no time. "cold start beside the host":
// the files come at once; what is left is the client's own work, and its first pictures, which a software
// driver takes long to draw.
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

struct Service {
    const fs::path folder = fs::temp_directory_path() / "qiv-start";
    std::vector<std::string> files;
    std::unique_ptr<host::Host> near, far;

    Service() {
        tools::Pack("content", folder / "packed");
        near = std::make_unique<host::Host>(
            host::HostSettings{.packed = folder / "packed", .data = folder / "near"});
        far = std::make_unique<host::Host>(
            host::HostSettings{.packed = folder / "packed",
                               .data = folder / "far",
                               .limits = {.fileBytesPerSecond = 12.5e6, .latency = 0.02}});
        for (const auto& file : fs::recursive_directory_iterator(folder / "packed/files"))
            if (file.is_regular_file())
                files.push_back(file.path().lexically_relative(folder / "packed/files"));
    }
    static Service& Now() {
        static Service service;
        return service;
    }
};

using Where = std::unique_ptr<host::Host> Service::*;

double SecondsToLogin(Where host) {
    Service& service = Service::Now();
    const fs::path player = service.folder / "player";
    WriteFile(player / "settings.json", R"({"USER_REGION":"US","USER_LOCALIZING":"2"})");
    GameSession playing(service.folder / "packed", player, (service.*host)->Address(), Window::Headless);
    const auto begin = std::chrono::steady_clock::now();
    while (!playing.Now().world.Find<XJLoginScene>())
        if (!playing.Now().Frame()) std::exit(1);  // somebody ends the measurement
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

template <Where host>
void ColdStart(benchmark::State& state) {
    Service& service = Service::Now();
    for (auto _ : state) {
        fs::remove_all(service.folder / "player");
        state.SetIterationTime(SecondsToLogin(host));
    }
}
BENCHMARK(ColdStart<&Service::far>)->Name("cold start")->Unit(benchmark::kMillisecond)->UseManualTime();
BENCHMARK(ColdStart<&Service::near>)
    ->Name("cold start beside the host")
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime();

template <Where host>
void Fetching(benchmark::State& state) {
    Service& service = Service::Now();
    for (auto _ : state) {
        World world([](const std::string&) {});
        Object owner;
        std::size_t come = 0;
        for (const auto& file : service.files)
            Http::Get({.url = (service.*host)->Address() + file},
                      {&owner, [&](const HttpResponse&) { ++come; }});
        for (double time = 0; come < service.files.size(); time += 0.001) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            world.Frame(time);
        }
    }
    ProcessState::ResetAll();
}
BENCHMARK(Fetching<&Service::far>)
    ->Name("cold start, files alone")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(Fetching<&Service::near>)
    ->Name("cold start beside the host, files alone")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

void WarmStart(benchmark::State& state) {
    SecondsToLogin(&Service::near);
    for (auto _ : state) state.SetIterationTime(SecondsToLogin(&Service::near));
}
BENCHMARK(WarmStart)->Name("warm start")->Unit(benchmark::kMillisecond)->UseManualTime();

void Reading(benchmark::State& state) {
    Service& service = Service::Now();
    for (auto _ : state)
        for (const auto& file : service.files)
            benchmark::DoNotOptimize(ReadFile(service.folder / "packed/files" / file));
}
BENCHMARK(Reading)->Name("warm start/baseline")->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
