#include "client/ai/mapdata/map_tool.h"

#include <algorithm>
#include <optional>

#include "client/ai/mapdata/map_files.h"
#include "client/data/tables/game_data.h"
#include "engine/core/files.h"
#include "engine/core/maths.h"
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

// ---- the file with all raid maps ----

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
