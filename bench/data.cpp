// How fast the client takes over its data.
//
// "all tables": reading the texts of all tables into records. The baseline is the JSON parser alone.
// "1,000 look-ups among 10,000 rows": the baseline is the standard library's map.
// "queue of 1,000 bundles": opening as many that share dependencies. Ten queues of 100 have to
// take as long.
#include <benchmark/benchmark.h>
#include <simdjson.h>

#include <unordered_map>

#include "client/core/define.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/bundle_patcher.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/aes.h"
#include "client/data/tables/game_data.h"
#include "client/login/service_manager.h"
#include "engine/application/application.h"
#include "engine/assets/bundle.h"
#include "engine/assets/manifest.h"
#include "engine/core/files.h"
#include "engine/core/process_state.h"
#include "engine/net/http.h"
#include "engine/scene/world.h"
#include "tools/pack.h"

using QivData::GameData;
namespace fs = std::filesystem;

namespace {

// ---- tables ----

struct TableText {
    DownloadFileSettingInfo file;
    std::string text;
};

const std::vector<TableText>& TableTexts() {
    static const std::vector<TableText> all = [] {
        const fs::path packed = fs::temp_directory_path() / "packed-for-measurements";
        tools::Pack("content", packed);
        ServiceManager::Instance().localizing.SetLocalizingType(eLocalizing::en);
        std::vector<TableText> tables;
        for (const auto& file : BundlePatcher::AllFiles()) {
            if (!file.IsEncrypt) continue;
            std::string text = engine::ReadFile(packed / "files" / file.FileName).value();
            Utils::AES::Decrypt(text);
            tables.push_back({file, std::move(text)});
        }
        return tables;
    }();
    return all;
}

void AllTables(benchmark::State& state) {
    const auto& tables = TableTexts();
    for (auto _ : state) {
        state.PauseTiming();
        engine::ProcessState::ResetGame();  // a start finds no older tables to throw away
        state.ResumeTiming();
        for (const auto& table : tables) table.file.OnHandleDownloadData(table.text);
    }
}
BENCHMARK(AllTables)->Name("all tables")->Unit(benchmark::kMicrosecond);

void ParserAlone(benchmark::State& state) {
    const auto& tables = TableTexts();
    simdjson::dom::parser parser;
    for (auto _ : state)
        for (const auto& table : tables) benchmark::DoNotOptimize(parser.parse(table.text).error());
}
BENCHMARK(ParserAlone)->Name("all tables/baseline")->Unit(benchmark::kMicrosecond);

constexpr int kRows = 10'000;

void LookUp(benchmark::State& state) {
    std::string text = "[";
    for (int id = 0; id < kRows; ++id) text += (id ? ",{\"ID\":" : "{\"ID\":") + std::to_string(id) + "}";
    GameData::SetItemInfoTable(text + "]");
    const auto* items = GameData::getItemInfoTable();
    items->GetItem(0);  // makes the index
    for (int id = 0; auto _ : state)
        for (int i = 0; i < 1000; ++i) {
            benchmark::DoNotOptimize(items->GetItem(id));
            id = (id + 7) % kRows;
        }
}
BENCHMARK(LookUp)->Name("1,000 look-ups among 10,000 rows");

void LookUpInMap(benchmark::State& state) {
    std::unordered_map<int, int> rows;
    for (int id = 0; id < kRows; ++id) rows[id] = id;
    for (int id = 0; auto _ : state)
        for (int i = 0; i < 1000; ++i) {
            benchmark::DoNotOptimize(rows.find(id));
            id = (id + 7) % kRows;
        }
}
BENCHMARK(LookUpInMap)->Name("1,000 look-ups among 10,000 rows/baseline");

// ---- bundles ----

// Each needs five of those before it, so that most are shared by many.
class Queue {
public:
    explicit Queue(int bundles) {
        engine::Application::Instance().dataFolder = folder_;
        auto manifest = std::make_shared<engine::Manifest>();
        std::string map = "[";
        for (int i = 0; i < bundles; ++i) {
            const std::string name = "b" + std::to_string(i);
            auto& needs = manifest->needs[name];
            for (int other = i / 2; other < i && needs.size() < 5; ++other)
                if (other % 10 == 0) needs.push_back("b" + std::to_string(other));
            files_[name] = engine::Bundle::Write({{"asset " + name, "text", name}});
            map += (i ? ",{\"Name\":\"asset " : "{\"Name\":\"asset ") + name + R"(","QivABData":")" + name +
                   R"(","Manifest":")" + engine::Bundle::HashIn(files_[name]) + "\"}";
        }
        GameData::SetDataInfoTable(map + "]");
        AssetBundles::AssetBundleManager::SetManifest(manifest);
        engine::Http::SetMockServer([this](const engine::HttpRequest& request) {
            return engine::HttpResponse{.status = 200,
                                        .body = files_.at(request.url.substr(0, request.url.find('?')))};
        });
    }
    ~Queue() {
        engine::ProcessState::ResetAll();
        fs::remove_all(folder_);
    }
    void Run() {
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        auto& loader = *Define::QivDataLoader();
        loader.PreLoadBundle();
        while (loader.IsDownloading()) world_.Frame(world_.clock.realTime + 0.01);
        if (AssetBundles::AssetBundleManager::GetErrorKey() > 0) std::abort();
    }

private:
    const fs::path folder_ = fs::temp_directory_path() / "queue-for-measurements";
    engine::World world_{[](const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); }};
    std::map<std::string, std::string> files_;
};

template <int bundles, int queues>
void Queues(benchmark::State& state) {
    for (auto _ : state)
        for (int i = 0; i < queues; ++i) {
            state.PauseTiming();
            auto queue = std::make_unique<Queue>(bundles);
            state.ResumeTiming();
            queue->Run();
            state.PauseTiming();
            queue.reset();
            state.ResumeTiming();
        }
}
BENCHMARK(Queues<1000, 1>)->Name("queue of 1,000 bundles")->Unit(benchmark::kMillisecond);
BENCHMARK(Queues<100, 10>)->Name("ten queues of 100 bundles")->Unit(benchmark::kMillisecond);

}  // namespace
