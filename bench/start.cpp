// From the first frame to the login scene, with and without the content on this machine. The window is open
// by then: what the driver takes for that isn't ours.
#include <benchmark/benchmark.h>

#include <cstdlib>

#include "app/playing.h"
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
    std::unique_ptr<host::Host> host;

    Service() {
        tools::Pack("content", folder / "packed");
        host = std::make_unique<host::Host>(
            host::HostSettings{.packed = folder / "packed", .data = folder / "host"});
        for (const auto& file : fs::recursive_directory_iterator(folder / "packed/files"))
            if (file.is_regular_file())
                files.push_back(file.path().lexically_relative(folder / "packed/files"));
    }
    static Service& Now() {
        static Service service;
        return service;
    }
};

double SecondsToLogin() {
    Service& service = Service::Now();
    const fs::path player = service.folder / "player";
    WriteFile(player / "settings.json", R"({"USER_REGION":"US","USER_LOCALIZING":"2"})");
    Playing playing(service.folder / "packed", player, service.host->Address(), Window::Hidden);
    const auto begin = std::chrono::steady_clock::now();
    while (!playing.Now().world.Find<XJLoginScene>())
        if (!playing.Now().Frame()) std::exit(1);  // somebody ends the measurement
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

void ColdStart(benchmark::State& state) {
    Service& service = Service::Now();
    for (auto _ : state) {
        fs::remove_all(service.folder / "player");
        state.SetIterationTime(SecondsToLogin());
    }
}
BENCHMARK(ColdStart)->Name("cold start")->Unit(benchmark::kMillisecond)->UseManualTime();

// The same files, with nothing done to them.
void Fetching(benchmark::State& state) {
    Service& service = Service::Now();
    for (auto _ : state) {
        World world([](const std::string&) {});
        Object owner;
        std::size_t come = 0;
        for (const auto& file : service.files)
            Http::Get({.url = service.host->Address() + file}, {&owner, [&](const HttpAnswer&) { ++come; }});
        for (double time = 0; true; time += 0.001) {
            world.Frame(time);
            if (come == service.files.size()) break;
        }
    }
    ProcessState::ResetAll();
}
BENCHMARK(Fetching)->Name("cold start/baseline")->Unit(benchmark::kMillisecond)->UseRealTime();

void WarmStart(benchmark::State& state) {
    SecondsToLogin();
    for (auto _ : state) state.SetIterationTime(SecondsToLogin());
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
