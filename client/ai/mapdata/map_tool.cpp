#include "client/ai/mapdata/map_tool.h"

#include <algorithm>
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

constexpr const char* kLoader = "MapTool.DataV1.StageDataLoader";

fs::path Folder() { return fs::current_path() / "Assets/MapData/PVE"; }

std::string TextOf(const std::string& asset, const std::string& bundle) {
    const auto file = std::dynamic_pointer_cast<TextFile>(Define::QivDataLoader()->GetAsset(asset, bundle));
    return file ? file->text : "";
}

// For people to read.
std::string Indented(const std::string& json) {
    std::string out;
    int depth = 0;
    bool isText = false;
    const auto line = [&] { out += '\n' + std::string(static_cast<std::size_t>(depth) * 4, ' '); };
    for (std::size_t i = 0; i < json.size(); ++i) {
        const char letter = json[i];
        if (isText && letter == '\\') {
            out += letter;
            out += json[++i];
            continue;
        }
        if (letter == '"') isText = !isText;
        const bool opens = !isText && (letter == '{' || letter == '[');
        const bool closes = !isText && (letter == '}' || letter == ']');
        const bool isEmpty = closes && (json[i - 1] == '{' || json[i - 1] == '[');
        depth += opens - closes;
        if (closes && !isEmpty) line();
        out += letter;
        if (!isText && letter == ':') out += ' ';
        if ((opens && json[i + 1] != '}' && json[i + 1] != ']') || (!isText && letter == ',')) line();
    }
    return out;
}

template <class T>
T ReadOrEmpty(const fs::path& file) {
    const auto text = ReadFile(file);
    return text ? FromJson<T>(*text) : T();
}

}  // namespace

// ---- the older form ----

namespace DataV1 {

FIELDS(MapDataManager, void, _mdel)
FIELDS(StageData, void, _id, _sn, _bs, _sccl, _spdl, _ssa, _dil, _fixedBoxCount, _spawnBoxCount)

MapDataManager MapDataManager::LoadFile(const fs::path& filename) {
    return ReadOrEmpty<MapDataManager>(filename);
}
bool StageData::operator==(const StageData& other) const {
    const auto all = [](const StageData& stage) {
        return std::tie(stage._id, stage._sn, stage._sccl, stage._spdl, stage._ssa, stage._dil,
                        stage._fixedBoxCount, stage._spawnBoxCount);
    };
    return all(*this) == all(other);
}

StageData StageData::LoadFile(const fs::path& filename) { return ReadOrEmpty<StageData>(filename); }
std::string StageData::ExportToJson(const StageData& stageData) {
    return Indented(engine::ToJson(stageData));
}

void StageDataLoader::Load(const fs::path& root, bool foldState, const std::string& exceptName) {
    _workingDirectory = root;
    _foldout = foldState;
    Release();
    if (!fs::is_directory(root)) return QivLog::LogError("Not Found Directory : " + root.string());
    for (const auto& entry : fs::directory_iterator(root)) {
        const fs::path& path = entry.path();
        if (entry.is_directory()) {
            _dirs.emplace_back().Load(path, foldState, exceptName);
        } else if (path.extension() == ".json" && path.string().find(exceptName) == std::string::npos) {
            StageData stage = StageData::LoadFile(path);
            if (stage._sccl.empty()) stage._sccl.emplace_back();
            _files.emplace_back(path.filename().string(), std::move(stage));
        }
    }
}

void StageDataLoader::LoadFromBundle(const std::string& mapDataABName) {
    _files.clear();
    const std::string map = TextOf("map", mapDataABName);
    if (map.empty()) return QivLog::LogError(std::string(kLoader) + ".LoadFromBundle() mapJsonOri is null");
    for (const auto& variation : FromJson<MapDataManager>(map)._mdel)
        for (const int id : variation._sl) {
            const std::string name = "stagedata_" + std::to_string(id);
            if (std::ranges::count(_files, name, &Files::value_type::first) > 0) continue;
            const std::string stage = TextOf(name, mapDataABName);
            if (stage.empty())
                QivLog::LogError(Format("{0}.LoadFromBundle() stageJsonOri is null [ {1} - {2}]", kLoader,
                                        name, mapDataABName));
            else
                _files.emplace_back(name, FromJson<StageData>(stage));
        }
}

void StageDataLoader::Save(const fs::path& root, const StageData& stageData) {
    ToJson(root, stageData);
    Load(root, _foldout, etc::fileName_map);
}

void StageDataLoader::ToJson(const fs::path& rootPath, const StageData& stageData) {
    WriteFile(rootPath / Format(etc::fileName_Stage, stageData._id), StageData::ExportToJson(stageData));
}

const StageData* StageDataLoader::FindStage(int id) const {
    const auto own =
        std::ranges::find(_files, id, [](const Files::value_type& file) { return file.second._id; });
    if (own != _files.end()) return &own->second;
    for (const StageDataLoader& dir : _dirs)
        if (const StageData* found = dir.FindStage(id)) return found;
    if (_dirs.empty()) QivLog::LogError("Not Found Stage ID : " + std::to_string(id));
    return nullptr;
}

void StageDataLoader::Release() {
    _dirs.clear();
    _files.clear();
}

}  // namespace DataV1

// ---- the file of today, and the conversion ----

namespace DataV2 {

std::string GetSceneName() { return World::current->Scene().name; }

void Clear(MapDataElement& map) {
    if (const auto* table = QivData::GameData::getMapInfoTable()) {
        const auto& rows = table->Infos.Info;
        const auto row = std::ranges::find(rows, GetSceneName(), &QivData::MapInfoTable::Info::MapData);
        if (row != rows.end()) map._mapID = row->ID;
    }
    map._stageDataList.clear();
    map._mapVariation.clear();
    std::ranges::fill(map._ratio, 100);
}
void Clear(MapDataManager& maps) {
    for (MapDataElement& map : maps._dataList) Clear(map);
}

std::string GetFileName() { return "PVEMapData.json"; }
fs::path GetFilePath() { return Folder() / GetFileName(); }
MapDataManager Load() { return ReadOrEmpty<MapDataManager>(GetFilePath()); }
void Save(const MapDataManager& maps) { WriteFile(GetFilePath(), Indented(ToJson(maps))); }

StageData Upgrade(const DataV1::StageData& old) {
    constexpr int kRate = 30;
    StageData stage;
    stage._id = old._id;
    stage._stageNumber = old._sn;
    stage._stageType = old._bs;
    stage._stageClearCondList = old._sccl;
    stage._spawnPointDataList = old._spdl;
    stage._stageStartAnimation = old._ssa;
    for (const int item : old._dil) stage._dropItemInfoList.push_back({item, kRate});
    stage._fixedBoxCount = old._fixedBoxCount;
    stage._spawnBoxCount = old._spawnBoxCount;
    return stage;
}

MapDataManager Upgrade() {
    constexpr int kMap = 75;
    const fs::path folder = Folder() / "Isolation_Area";
    MapDataManager maps;
    MapDataElement& map = maps.Add(kMap);
    map._mapVariation = DataV1::MapDataManager::LoadFile(folder / etc::fileName_map)._mdel;
    DataV1::StageDataLoader old;
    old.Load(folder, false, etc::fileName_map);
    for (const auto& [name, stage] : old._files) map._stageDataList.push_back(Upgrade(stage));
    Save(maps);
    return maps;
}

}  // namespace DataV2

// ---- the camera ----

void CamController::OnCreated() { _camera = Owner().Get<Camera>(); }

void CamController::myUpdate() {
    const Controls& controls = Controls::Instance();
    if (!controls.isCursorLocked || !_camera) return;
    const auto seconds = static_cast<float>(World::current->clock.delta);
    yaw += controls.Axis("Mouse X") * mouseSensitivity * seconds;
    pitch -= controls.Axis("Mouse Y") * mouseSensitivity * seconds;
    SceneObject& camera = _camera->Owner();
    camera.SetRotation(FromEuler({pitch, yaw, 0}));
    const float way = speedKey * seconds * (controls.Held(keys::LeftShift) ? 3.0f : 1.0f);
    const glm::quat turn = camera.Global().rotation;
    const std::pair<int, glm::vec3> directions[] = {{'w', turn * glm::vec3(0, 0, 1)},
                                                    {'s', turn * glm::vec3(0, 0, -1)},
                                                    {'d', turn * glm::vec3(1, 0, 0)},
                                                    {'a', turn * glm::vec3(-1, 0, 0)},
                                                    {'e', {0, 1, 0}},
                                                    {'q', {0, -1, 0}}};
    glm::vec3 place = camera.Global().position;
    for (const auto& [key, direction] : directions)
        if (controls.Held(key)) place += direction * way;
    camera.SetPosition(place);
}

}  // namespace MapTool
