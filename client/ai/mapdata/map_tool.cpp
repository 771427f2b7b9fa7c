#include "client/ai/mapdata/map_tool.h"

#include <algorithm>
#include <optional>
#include <tuple>

#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "engine/assets/text_file.h"
#include "engine/core/files.h"
#include "engine/core/maths.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/input/keys.h"
#include "engine/render/camera.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
namespace fs = std::filesystem;

namespace MapTool {

FIELDS(CamController, void, speedKey, mouseSensitivity, yaw, pitch)
REGISTER_COMPONENT(CamController)

namespace {

constexpr const char* kLoaderName = "MapTool.DataV1.StageDataLoader";  // for log messages

fs::path RaidMapFolder() { return fs::current_path() / "Assets/MapData/PVE"; }

// Returns the contents of a text file in an asset bundle, or an empty text if the bundle doesn't have it.
std::string ReadTextAsset(const std::string& asset, const std::string& bundle) {
    const auto file = std::dynamic_pointer_cast<TextFile>(Define::QivDataLoader()->GetAsset(asset, bundle));
    return file ? file->text : "";
}

// These two functions return whether the bracket at `index` begins or ends an empty list or object.
// PrettyPrintJson() writes such a pair of brackets without a line break between them.
bool BeginsEmptyBlock(const std::string& json, std::size_t index) {
    return json[index + 1] == '}' || json[index + 1] == ']';
}
bool EndsEmptyBlock(const std::string& json, std::size_t index) {
    return json[index - 1] == '{' || json[index - 1] == '[';
}

// Returns the text that begins with the quotation mark at `index`, including both quotation marks.
std::string QuotedTextAt(const std::string& json, std::size_t index) {
    std::string text(1, json[index]);
    for (++index; index < json.size(); ++index) {
        text += json[index];
        if (json[index] == '"') break;
        const bool isEscaped = json[index] == '\\';  // An escaped quotation mark doesn't end the text.
        if (isEscaped) text += json[++index];
    }
    return text;
}

// Returns the text in quotation marks, or else the single character, at `index`.
std::string TokenAt(const std::string& json, std::size_t index) {
    return json[index] == '"' ? QuotedTextAt(json, index) : std::string(1, json[index]);
}

// Adds line breaks and indentation to JSON, so that people can read it. Outside of texts in quotation marks,
// `json` must not contain spaces or line breaks yet.
std::string PrettyPrintJson(const std::string& json) {
    constexpr std::size_t kIndentation = 4;
    std::string out;
    std::size_t depth = 0;
    const auto startNewLine = [&] { out += '\n' + std::string(depth * kIndentation, ' '); };
    for (std::size_t i = 0; i < json.size();) {
        const std::string token = TokenAt(json, i);
        const bool beginsFilledBlock = (token == "{" || token == "[") && !BeginsEmptyBlock(json, i);
        const bool endsFilledBlock = (token == "}" || token == "]") && !EndsEmptyBlock(json, i);
        if (beginsFilledBlock) ++depth;
        if (endsFilledBlock) {
            --depth;
            startNewLine();
        }
        out += token == ":" ? ": " : token;
        if (beginsFilledBlock || token == ",") startNewLine();
        i += token.size();
    }
    return out;
}

template <class T>
T ReadOrEmpty(const fs::path& file) {
    const auto text = ReadFile(file);
    return text ? FromJson<T>(*text) : T();
}

}  // namespace

// ---- the old file format ----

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

// ---- the new file format ----

namespace DataV2 {

std::string GetSceneName() { return World::current->Scene().name; }

namespace {

// Returns the id of the map that the current scene shows, or nothing if the map table doesn't have it.
std::optional<int> FindMapIdOfScene() {
    const auto* table = QivData::GameData::getMapInfoTable();
    if (!table) return std::nullopt;
    const auto& rows = table->Infos.Info;
    const auto row = std::ranges::find(rows, GetSceneName(), &QivData::MapInfoTable::Info::MapData);
    return row == rows.end() ? std::nullopt : std::optional(row->ID);
}

}  // namespace

// Empties the record, and gives it the id of the current scene's map. If the map table has no such map, the
// record keeps its id.
void Clear(MapDataElement& map) {
    constexpr int kAllMonsters = 100;  // percentage of a stage's monsters that appear
    map._mapID = FindMapIdOfScene().value_or(map._mapID);
    map._stageDataList.clear();
    map._mapVariation.clear();
    std::ranges::fill(map._ratio, kAllMonsters);  // _ratio[i] is for matches with i + 1 players
}

void Clear(MapDataManager& maps) {
    for (MapDataElement& map : maps._dataList) Clear(map);
}

// The file with the list of all raid maps.
std::string GetFileName() { return "PVEMapData.json"; }
fs::path GetFilePath() { return RaidMapFolder() / GetFileName(); }

// Loads the list of all raid maps. The list is empty if there is no file yet.
MapDataManager Load() { return ReadOrEmpty<MapDataManager>(GetFilePath()); }

void Save(const MapDataManager& maps) { WriteFile(GetFilePath(), PrettyPrintJson(ToJson(maps))); }

StageData Upgrade(const DataV1::StageData& old) { return old.ToNewFormat(); }

// Converts the only map that exists in the old file format, and saves the result as the file of all maps.
MapDataManager Upgrade() {
    constexpr int kIsolationAreaMapId = 75;
    const fs::path folder = RaidMapFolder() / "Isolation_Area";
    MapDataManager maps;
    MapDataElement& map = maps.Add(kIsolationAreaMapId);
    map._mapVariation = DataV1::MapDataManager::LoadFile(folder / etc::fileName_map)._mdel;
    DataV1::StageDataLoader oldStages;
    oldStages.Load(folder, /*isExpanded=*/false, /*excludedPathPart=*/etc::fileName_map);
    for (const auto& [name, stage] : oldStages._files) map._stageDataList.push_back(stage.ToNewFormat());
    Save(maps);
    return maps;
}

}  // namespace DataV2

// ---- the camera ----

void CamController::OnCreated() { _camera = Owner().Get<Camera>(); }

void CamController::myUpdate() {
    const bool isActive = Controls::Instance().isCursorLocked && _camera;
    if (!isActive) return;
    const auto deltaTime = static_cast<float>(World::current->clock.deltaTime);
    TurnWithMouse(deltaTime);
    MoveWithKeys(deltaTime);
}

void CamController::TurnWithMouse(float deltaTime) {
    const Controls& controls = Controls::Instance();
    yaw += controls.Axis("Mouse X") * mouseSensitivity * deltaTime;
    pitch -= controls.Axis("Mouse Y") * mouseSensitivity * deltaTime;
    _camera->Owner().SetRotation(FromEuler({pitch, yaw, 0}));
}

// Moves the free camera while keys are held: W and S along its view, A and D sideways, E up and Q down.
// With Shift, it moves three times as fast.
void CamController::MoveWithKeys(float deltaTime) {
    const Controls& controls = Controls::Instance();
    const float metresPerSecond = speedKey;
    const float shiftFactor = controls.IsHeld(keys::LeftShift) ? 3.0f : 1.0f;
    const float distance = metresPerSecond * deltaTime * shiftFactor;
    SceneObject& camera = _camera->Owner();
    const glm::quat rotation = camera.WorldPose().rotation;
    const glm::vec3 forward = rotation * glm::vec3(0, 0, 1);
    const glm::vec3 right = rotation * glm::vec3(1, 0, 0);
    const glm::vec3 up(0, 1, 0);
    const std::pair<int, glm::vec3> directionByKey[] = {{'w', forward}, {'s', -forward}, {'d', right},
                                                        {'a', -right},  {'e', up},       {'q', -up}};
    glm::vec3 position = camera.WorldPose().position;
    for (const auto& [key, direction] : directionByKey)
        if (controls.IsHeld(key)) position += direction * distance;
    camera.SetPosition(position);
}

}  // namespace MapTool
