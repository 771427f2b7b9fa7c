// Measures how fast the client reads tables and downloads bundles.
//
// "parse all tables": the baseline is the JSON parser without the client's records.
// "1,000 lookups in a table": the baseline is the standard library's hash map.
// "download 1,000 bundles": from a server in the same process. Ten times 100 bundles have to take as long,
// otherwise the time grows faster than the number of bundles.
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
#include "engine/core/global_objects.h"
#include "engine/net/http.h"
#include "engine/scene/world.h"
#include "tools/pack.h"

using QivData::GameData;
namespace fs = std::filesystem;

namespace {

// ---- tables ----

struct DecryptedTable {
    DownloadFileSettingInfo file;
    std::string json;
};

// Packs the content, and returns all tables as clients have them after decryption.
std::vector<DecryptedTable> PackAndDecryptTables() {
    const fs::path packedFolder = fs::temp_directory_path() / "packed-for-measurements";
    tools::Pack("content", packedFolder);
    // StartupFiles() contains the texts of this language.
    ServiceManager::Instance().localizing.SetLocalizingType(eLocalizing::en);
    std::vector<DecryptedTable> tables;
    for (const auto& file : BundlePatcher::StartupFiles()) {
        const bool isTable = file.IsEncrypt;  // only tables are encrypted
        if (!isTable) continue;
        std::string text = engine::ReadFile(packedFolder / "files" / file.FileName).value();
        Utils::AES::Decrypt(text);
        tables.push_back({file, std::move(text)});
    }
    return tables;
}

const std::vector<DecryptedTable>& AllTables() {
    static const std::vector<DecryptedTable> tables = PackAndDecryptTables();
    return tables;
}

// Measures how long a starting client needs for its tables.
void ParseTables(benchmark::State& state) {
    const auto& tables = AllTables();
    for (auto _ : state) {
        state.PauseTiming();
        engine::GlobalObjects::ResetGame();  // a starting game has no older tables to replace
        state.ResumeTiming();
        for (const auto& table : tables) table.file.OnHandleDownloadData(table.json);
    }
}
BENCHMARK(ParseTables)->Name("parse all tables")->Unit(benchmark::kMicrosecond);

void ParseJsonOnly(benchmark::State& state) {
    const auto& tables = AllTables();
    simdjson::dom::parser parser;
    for (auto _ : state)
        for (const auto& table : tables) benchmark::DoNotOptimize(parser.parse(table.json).error());
}
BENCHMARK(ParseJsonOnly)->Name("parse all tables/baseline")->Unit(benchmark::kMicrosecond);

constexpr int kRowCount = 10'000, kLookupsPerIteration = 1000;
// The ids of successive lookups are this far apart. So the lookups reach all parts of the table, as in the
// game, and not only rows that are in the processor's cache already. This number and kRowCount must have no
// common factor, because otherwise some rows would never be looked up.
constexpr int kIdStride = 7;

// Returns a table in JSON.
std::string JoinRows(const std::vector<std::string>& rows) {
    std::string list;
    for (const std::string& row : rows) list += (list.empty() ? "" : ",") + row;
    return "[" + list + "]";
}

// Measures how long the client needs to look up rows of the item table by their id.
void LookUpItems(benchmark::State& state) {
    std::vector<std::string> rows;
    for (int id = 0; id < kRowCount; ++id) rows.push_back(R"({"ID":)" + std::to_string(id) + "}");
    GameData::SetItemInfoTable(JoinRows(rows));
    const auto* items = GameData::getItemInfoTable();
    items->GetItem(0);  // the first lookup creates the table's index
    int id = 0;
    for (auto _ : state)
        for (int i = 0; i < kLookupsPerIteration; ++i) {
            benchmark::DoNotOptimize(items->GetItem(id));
            // Not the next row, which may be in the processor's cache already.
            id = (id + kIdStride) % kRowCount;
        }
}
BENCHMARK(LookUpItems)->Name("1,000 lookups in a table");

// Measures the lookups of LookUpItems() in a std::unordered_map, for comparison.
void LookUpInMap(benchmark::State& state) {
    std::unordered_map<int, int> rows;
    for (int id = 0; id < kRowCount; ++id) rows[id] = id;
    int id = 0;
    for (auto _ : state)
        for (int i = 0; i < kLookupsPerIteration; ++i) {
            benchmark::DoNotOptimize(rows.find(id));
            id = (id + kIdStride) % kRowCount;
        }
}
BENCHMARK(LookUpInMap)->Name("1,000 lookups in a table/baseline");

// ---- bundles ----

std::string BundleName(int bundleIndex) { return "b" + std::to_string(bundleIndex); }

// Returns up to five bundles that a bundle depends on. Only every tenth bundle is a dependency of others, so
// that many bundles share the same dependencies.
std::vector<std::string> DependenciesOf(int bundleIndex) {
    std::vector<std::string> names;
    for (int other = bundleIndex / 2; other < bundleIndex && names.size() < 5; ++other)
        if (other % 10 == 0) names.push_back(BundleName(other));
    return names;
}

// Returns a row of the table by which clients find out which bundle contains an asset. The column "QivABData"
// has the bundle's name, and "Manifest" its hash.
std::string AssetRow(const std::string& assetName, const std::string& bundleName,
                     const std::string& bundleHash) {
    return R"({"Name":")" + assetName + R"(","QivABData":")" + bundleName + R"(","Manifest":")" + bundleHash +
           R"("})";
}

// A mock server with bundles that depend on each other, and a client that downloads them.
class MockBundleServer {
public:
    // Creates the bundles, gives the client the table and the manifest in which it looks them up, and answers
    // its downloads from now on.
    explicit MockBundleServer(int bundleCount) {
        engine::Application::Instance().dataFolder = clientFolder_;
        const auto manifest = std::make_shared<engine::Manifest>();
        std::vector<std::string> assetRows;
        for (int bundleIndex = 0; bundleIndex < bundleCount; ++bundleIndex)
            AddBundle(bundleIndex, *manifest, assetRows);
        GameData::SetDataInfoTable(JoinRows(assetRows));
        AssetBundles::AssetBundleManager::SetManifest(manifest);
        engine::Http::SetMockServer(  // until the destructor resets the process
            [this](const engine::HttpRequest& request) { return HandleRequest(request); });
    }
    ~MockBundleServer() {
        engine::GlobalObjects::ResetAll();
        fs::remove_all(clientFolder_);
    }

    // Lets the client download all bundles, and returns when it has them.
    void DownloadAll() {
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        auto& loader = *Define::QivDataLoader();
        loader.PreLoadBundle();
        while (loader.IsDownloading()) world_.RunFrame(world_.clock.realTime + 0.01);
        if (AssetBundles::AssetBundleManager::GetErrorKey() > 0) std::abort();
    }

private:
    // Creates a small bundle with one asset. Adds the bundle's dependencies to the manifest, and a row that
    // says which bundle contains the asset.
    void AddBundle(int bundleIndex, engine::Manifest& manifest, std::vector<std::string>& assetRows) {
        const std::string bundleName = BundleName(bundleIndex), assetName = "asset " + bundleName;
        const std::string bundleBytes = engine::Bundle::Write(
            {{.name = assetName, .kind = "text", .bytes = bundleName}});  // any text would do
        manifest.directDependencies[bundleName] = DependenciesOf(bundleIndex);
        assetRows.push_back(AssetRow(assetName, bundleName, engine::Bundle::ReadHash(bundleBytes)));
        bytesByBundleName_[bundleName] = bundleBytes;
    }

    // Sends the bundle that the client asks for. No server has been configured, so the URL is only the
    // bundle's name and a query.
    engine::HttpResponse HandleRequest(const engine::HttpRequest& request) const {
        const std::string bundleName = request.url.substr(0, request.url.find('?'));
        return {.status = 200, .body = bytesByBundleName_.at(bundleName)};
    }

    // The client keeps the downloaded bundles here.
    const fs::path clientFolder_ = fs::temp_directory_path() / "queue-for-measurements";
    engine::World world_{[](const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); }};
    std::map<std::string, std::string> bytesByBundleName_;
};

// Measures only the downloads. Preparing and removing the server's files doesn't count.
template <int bundleCount, int repetitions>
void DownloadBundles(benchmark::State& state) {
    for (auto _ : state)
        for (int i = 0; i < repetitions; ++i) {
            state.PauseTiming();
            auto server = std::make_unique<MockBundleServer>(bundleCount);
            state.ResumeTiming();
            server->DownloadAll();
            state.PauseTiming();
            server.reset();
            state.ResumeTiming();
        }
}
BENCHMARK(DownloadBundles<1000, 1>)->Name("download 1,000 bundles")->Unit(benchmark::kMillisecond);
BENCHMARK(DownloadBundles<100, 10>)->Name("download 100 bundles, ten times")->Unit(benchmark::kMillisecond);

}  // namespace
