// From the first request to everything loaded, against the game's own servers on this machine.
//
// "cold start": nothing is here yet. The baseline fetches the same files and throws them away.
// "warm start": all bundles were kept. The baseline reads the same files from the disk.
#include <benchmark/benchmark.h>

#include <chrono>
#include <set>

#include "client/core/define.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/bundle_patcher.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/login/service_manager.h"
#include "engine/application/application.h"
#include "engine/core/files.h"
#include "engine/core/process_state.h"
#include "engine/net/http.h"
#include "engine/scene/world.h"
#include "host/host.h"
#include "tools/pack.h"

using namespace engine;
namespace fs = std::filesystem;

namespace {

class Start : public Object {
public:
    Start() {
        tools::Pack("content", packed_);
        Application::Now().dataFolder = folder_ / "player";
        host_ = std::make_unique<host::Host>(host::HostSettings{.packed = packed_, .data = folder_ / "host"});
        Load();  // tells which files there are
        files_.insert(AssetBundles::Utility::GetPlatformName());
        for (const auto& file : BundlePatcher::AllFiles()) files_.insert(file.FileName);
        for (const auto& row : QivData::GameData::getResourcesTable()->GetDataList())
            files_.insert(row.QivABData);
    }
    ~Start() override {
        host_.reset();
        ProcessState::ResetAll();
        fs::remove_all(folder_);
    }

    void Forget(bool bundlesToo) {
        ProcessState::ResetGame();
        if (bundlesToo) fs::remove_all(folder_ / "player");
    }
    void Load() {
        ServiceManager::Instance().localizing.SetLocalizingType(eLocalizing::en);
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        BundlePatcher::CreateBundlePatcher(eDataLoaderType::Predownload);
        BundlePatcher& patcher = *BundlePatcher::Instance();
        patcher.Init(host_->Address());
        bool done = false;
        const Handler<> next(this, [&done] { done = true; });
        patcher.StartDownloadConfig(scene_, next, [this](const std::string&) {
            ServiceManager::Instance().serverURL.AssetURL = host_->Address();
            ServiceManager::Instance().platformConfig.TableVersion = "1";
        });
        FramesUntil([&] { return done; });
        done = false;
        patcher.StartBundlePreDownload(scene_, next, {});
        FramesUntil([&] { return done; });
        const auto manifest = scene_->StartRoutine(patcher.DownloadAssetBundleManifest());
        FramesUntil([&] { return !manifest.Running(); });
        Define::QivDataLoader()->PreLoadBundle();
        FramesUntil([] { return !Define::QivDataLoader()->IsDownloading(); });
    }

    void FetchOnly() {
        std::size_t left = files_.size();
        for (const std::string& file : files_)
            Http::Get({.url = host_->Address() + file}, {this, [&left](const HttpAnswer&) { --left; }});
        FramesUntil([&] { return left == 0; });
    }
    void ReadOnly() {
        for (const std::string& file : files_) benchmark::DoNotOptimize(ReadFile(packed_ / "files" / file));
    }

private:
    template <class Condition>
    void FramesUntil(Condition condition) {
        while (!condition())
            world_.Frame(std::chrono::duration<double>(std::chrono::steady_clock::now() - start_).count());
    }

    const fs::path packed_ = fs::temp_directory_path() / "packed-for-measurements",
                   folder_ = fs::temp_directory_path() / "start-for-measurements";
    const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
    World world_{[](const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); }};
    Ref<Component> scene_ = Create("scene")->Add<Component>();
    std::unique_ptr<host::Host> host_;
    std::set<std::string> files_;
};

template <bool kCold>
void Loaded(benchmark::State& state) {
    Start start;
    for (auto _ : state) {
        state.PauseTiming();
        start.Forget(kCold);
        state.ResumeTiming();
        start.Load();
    }
}
template <void (Start::*kOnly)()>
void Only(benchmark::State& state) {
    Start start;
    for (auto _ : state) (start.*kOnly)();
}
BENCHMARK(Loaded<true>)->Name("cold start")->Unit(benchmark::kMillisecond);
BENCHMARK(Only<&Start::FetchOnly>)->Name("cold start/baseline")->Unit(benchmark::kMillisecond);
BENCHMARK(Loaded<false>)->Name("warm start")->Unit(benchmark::kMillisecond);
BENCHMARK(Only<&Start::ReadOnly>)->Name("warm start/baseline")->Unit(benchmark::kMillisecond);

}  // namespace
