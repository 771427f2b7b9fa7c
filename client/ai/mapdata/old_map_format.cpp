#include "client/ai/mapdata/old_map_format.h"

#include <algorithm>
#include <tuple>

#include "client/ai/mapdata/map_files.h"
#include "client/ai/mapdata/map_tool.h"
#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/data/qiv_data_loader.h"
#include "engine/assets/text_file.h"
#include "engine/core/files.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
namespace fs = std::filesystem;

namespace MapTool {

namespace {

constexpr const char* kLoaderName = "MapTool.DataV1.StageDataLoader";  // for log messages

// Returns the contents of a text file in an asset bundle, or an empty text if the bundle doesn't have it.
std::string ReadTextAsset(const std::string& asset, const std::string& bundle) {
    const auto file = std::dynamic_pointer_cast<TextFile>(Define::QivDataLoader()->GetAsset(asset, bundle));
    return file ? file->text : "";
}

}  // namespace

namespace DataV1 {

FIELDS(MapDataManager, void, _mdel)
FIELDS(StageData, void, _id, _sn, _bs, _sccl, _spdl, _ssa, _dil, _fixedBoxCount, _spawnBoxCount)

MapDataManager MapDataManager::LoadFile(const fs::path& filename) {
    return ReadOrEmpty<MapDataManager>(filename);
}

bool StageData::operator==(const StageData& other) const {
    const auto comparedFields = [](const StageData& stage) {
        return std::tie(stage._id, stage._sn, stage._sccl, stage._spdl, stage._ssa, stage._dil,
                        stage._fixedBoxCount, stage._spawnBoxCount);
    };
    return comparedFields(*this) == comparedFields(other);
}

StageData StageData::LoadFile(const fs::path& filename) { return ReadOrEmpty<StageData>(filename); }
std::string StageData::ExportToJson(const StageData& stageData) {
    return PrettyPrintJson(engine::ToJson(stageData));
}

namespace {

// Loads a stage. If its file contains no goal, a goal of the type `none` is added.
StageData LoadStage(const fs::path& file) {
    StageData stage = StageData::LoadFile(file);
    auto& goals = stage._sccl;
    if (goals.empty()) goals.emplace_back();
    return stage;
}

// `excludedPathPart` mustn't be empty, because every path contains an empty text.
bool IsStageFile(const fs::path& path, const std::string& excludedPathPart) {
    return path.extension() == ".json" && path.string().find(excludedPathPart) == std::string::npos;
}

}  // namespace

// Loads all stages of a folder and its subfolders, except files whose path contains `excludedPathPart`.
// `isExpanded` says whether an editor shows the contents of the folders.
void StageDataLoader::Load(const fs::path& folder, bool isExpanded, const std::string& excludedPathPart) {
    _workingDirectory = folder;
    _foldout = isExpanded;
    RemoveAllStages();
    if (!fs::is_directory(folder)) return QivLog::LogError("Not Found Directory : " + folder.string());
    for (const auto& entry : fs::directory_iterator(folder)) {
        const fs::path& path = entry.path();
        if (entry.is_directory())
            _dirs.emplace_back().Load(path, isExpanded, excludedPathPart);
        else if (IsStageFile(path, excludedPathPart))
            _files.emplace_back(path.filename().string(), LoadStage(path));
    }
}

// Loads all stages of the map that is in a bundle. A variation of a map is an order in which its stages can
// be played.
void StageDataLoader::LoadFromBundle(const std::string& bundleName) {
    _files.clear();
    const std::string mapJson = ReadTextAsset("map", bundleName);
    if (mapJson.empty())
        return QivLog::LogError(std::string(kLoaderName) + ".LoadFromBundle() mapJsonOri is null");
    const auto mapVariations = FromJson<MapDataManager>(mapJson)._mdel;
    for (const auto& variation : mapVariations) {
        const std::vector<int>& stageIds = variation._sl;
        for (const int stageId : stageIds)
            AddStageFromBundle("stagedata_" + std::to_string(stageId), bundleName);
    }
}

// Loads a stage, unless another variation of the map has already loaded it.
void StageDataLoader::AddStageFromBundle(const std::string& name, const std::string& bundleName) {
    const bool isLoaded = std::ranges::any_of(_files, [&](const auto& file) { return file.first == name; });
    if (isLoaded) return;
    const std::string stageJson = ReadTextAsset(name, bundleName);
    if (stageJson.empty())
        return QivLog::LogError(
            Format("{0}.LoadFromBundle() stageJsonOri is null [ {1} - {2}]", kLoaderName, name, bundleName));
    _files.emplace_back(name, FromJson<StageData>(stageJson));
}

// Writes a stage to the folder, and loads the folder again.
void StageDataLoader::Save(const fs::path& root, const StageData& stageData) {
    ToJson(root, stageData);
    Load(root, _foldout, etc::fileName_map);
}

void StageDataLoader::ToJson(const fs::path& rootPath, const StageData& stageData) {
    WriteFile(rootPath / Format(etc::fileName_Stage, stageData._id), StageData::ExportToJson(stageData));
}

// Searches the folder first, then its subfolders.
const StageData* StageDataLoader::FindStage(int id) const {
    for (const auto& [name, stage] : _files)
        if (stage._id == id) return &stage;
    for (const StageDataLoader& subfolder : _dirs)
        if (const StageData* stage = subfolder.FindStage(id)) return stage;
    if (_dirs.empty()) QivLog::LogError("Not Found Stage ID : " + std::to_string(id));
    return nullptr;
}

void StageDataLoader::Release() { RemoveAllStages(); }

void StageDataLoader::RemoveAllStages() {
    _dirs.clear();
    _files.clear();
}

}  // namespace DataV1

// ---- conversion into the present format ----

namespace DataV2 {

StageData Upgrade(const DataV1::StageData& old) { return old.ToNewFormat(); }

namespace {

std::vector<MapVariationElement> ReadOldVariations(const fs::path& mapFolder) {
    return DataV1::MapDataManager::LoadFile(mapFolder / etc::fileName_map)._mdel;
}

// Reads the stages of a map and converts them. Stages in subfolders are left out.
std::vector<StageData> ConvertOldStages(const fs::path& mapFolder) {
    DataV1::StageDataLoader oldStages;
    oldStages.Load(mapFolder, /*isExpanded=*/false, /*excludedPathPart=*/etc::fileName_map);
    std::vector<StageData> stages;
    for (const auto& [name, oldStage] : oldStages._files) stages.push_back(oldStage.ToNewFormat());
    return stages;
}

}  // namespace

// Converts the only map that exists in the old file format, and saves the result as the file of all maps.
MapDataManager Upgrade() {
    constexpr int kIsolationAreaMapId = 75;
    const fs::path mapFolder = RaidMapFolder() / "Isolation_Area";
    MapDataManager maps;
    MapDataElement& map = maps.Add(kIsolationAreaMapId);
    map._mapVariation = ReadOldVariations(mapFolder);
    map._stageDataList = ConvertOldStages(mapFolder);
    Save(maps);
    return maps;
}

}  // namespace DataV2

}  // namespace MapTool
