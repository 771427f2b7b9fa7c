// Tools for the designers of raid maps, to be used by a future map editor. The game itself doesn't need them.
#pragma once

#include <filesystem>
#include <string>

#include "client/data/tables/map_data_manager.h"
#include "engine/scene/component.h"

namespace engine {
class Camera;
}

namespace MapTool {

// ---- the file with all raid maps ----

namespace DataV2 {

std::string GetSceneName();       // the name of the current scene
void Clear(MapDataElement& map);  // empties the record, and gives it the id of the current scene's map
void Clear(MapDataManager& maps);

std::string GetFileName();
std::filesystem::path GetFilePath();
MapDataManager Load();
void Save(const MapDataManager& maps);

}  // namespace DataV2

// ---- the editor ----

enum class eMode : int { none, camMove, spawnPoint, max };
enum class eItemType : int { none, box, drop };
enum class eStagePlayingState : int { eDontReachedClear, eSuccessClear, eFailClear };

// A mode of the map editor, like moving the camera or placing spawn points.
class IMode {
public:
    virtual ~IMode() = default;
    virtual eMode GetType() const = 0;
    virtual std::string GetName() const = 0;
    virtual void Init() = 0;
    virtual void Enter() = 0;
    virtual bool UpdateInput() = 0;
    virtual bool IsExit() const = 0;
    virtual void Update() = 0;
    virtual void OnDrawEditorWindow() = 0;
    virtual void Save(DataV2::StageData& stage) = 0;
    virtual void Load(const DataV2::StageData& stage) = 0;
    virtual void Clear() = 0;
};

// A free camera, controlled with the mouse and the keys W, A, S, D, E (up) and Q (down) while the cursor is
// locked. Shift makes it faster.
class CamController : public engine::Component {
public:
    float speedKey = 10;           // metres per second
    float mouseSensitivity = 100;  // degrees per second if the mouse moves one unit per frame
    float yaw = 0, pitch = 0;      // degrees
    HAS_FIELDS(CamController)

    const engine::Ref<engine::Camera>& GetCam() const { return _camera; }
    void myUpdate();

private:
    void OnCreated() override;
    void TurnWithMouse(float deltaTime);
    void MoveWithKeys(float deltaTime);

    engine::Ref<engine::Camera> _camera;
};

}  // namespace MapTool
