// Tools for the designers of raid maps, to be used by a future map editor. The game itself doesn't need them.
//
// The old file format (DataV1) has a folder for each map and a file for each stage. It can be converted into
// the new format (DataV2), one file for all maps. CamController is a camera that flies over the map.
#pragma once

#include <filesystem>
#include <string>
#include <utility>
#include <vector>

#include "client/data/tables/map_data_manager.h"
#include "engine/scene/component.h"

namespace engine {
class Camera;
}

namespace MapTool {

namespace DataV1 {
struct StageData;
}

}  // namespace MapTool

namespace PVE {

class IMapLoader {
public:
    virtual ~IMapLoader() = default;
    // Returns null if there is no such stage.
    virtual const MapTool::DataV1::StageData* FindStage(int id) const = 0;
    virtual void Release() = 0;
};

}  // namespace PVE

namespace MapTool {

namespace etc {
inline constexpr const char* fileName_map = "map.json";
inline constexpr const char* fileName_Stage = "StageData_{0}.json";
}  // namespace etc

// ---- the old file format ----

namespace DataV1 {

// The file map.json: the variations of a map, each with a list of its stages.
struct MapDataManager {
    std::vector<MapVariationElement> _mdel;  // the variations of the map
    HAS_FIELDS(MapDataManager)
    bool operator==(const MapDataManager&) const = default;

    // Returns an empty record if the file doesn't exist.
    static MapDataManager LoadFile(const std::filesystem::path& filename);
};

struct StageData {
    int _id = 0;
    int _sn = 0;                                 // stage number within the map, from 0
    int _bs = 0;                                 // stage type: 1 with a boss, otherwise 0
    std::vector<StageClearConditionInfo> _sccl;  // what players have to do to clear the stage
    std::vector<SpawnPointData> _spdl;           // spawn points
    std::string _ssa;       // animations that play when the stage starts, as a comma list
    std::vector<int> _dil;  // ids of items that can drop
    int _fixedBoxCount = 0, _spawnBoxCount = 0;  // only for the designers; the game ignores them
    HAS_FIELDS(StageData)
    bool operator==(const StageData& other) const;  // ignores the stage type

    DataV2::StageData ToNewFormat() const {
        constexpr int kDefaultDropRatePercent = 30;  // The old format has no drop rates.
        DataV2::StageData stage;
        stage._id = _id;
        stage._stageNumber = _sn;
        stage._stageType = _bs;
        stage._stageClearCondList = _sccl;
        stage._spawnPointDataList = _spdl;
        stage._stageStartAnimation = _ssa;
        stage._fixedBoxCount = _fixedBoxCount;
        stage._spawnBoxCount = _spawnBoxCount;
        for (const int itemId : _dil) stage._dropItemInfoList.push_back({itemId, kDefaultDropRatePercent});
        return stage;
    }

    // Returns an empty record if the file doesn't exist.
    static StageData LoadFile(const std::filesystem::path& filename);
    static std::string ExportToJson(const StageData& stageData);
};

// Loads and saves stages: those of a folder and its subfolders, or those of an asset bundle.
class StageDataLoader : public PVE::IMapLoader {
public:
    using Files = std::vector<std::pair<std::string, StageData>>;  // file names and their stages

    // Skips files whose path contains `excludedPathPart`.
    void Load(const std::filesystem::path& folder, bool isExpanded, const std::string& excludedPathPart);
    void LoadFromBundle(const std::string& bundleName);
    void Save(const std::filesystem::path& root, const StageData& stageData);
    static void ToJson(const std::filesystem::path& rootPath, const StageData& stageData);
    const StageData* FindStage(int id) const override;
    void Release() override;

    bool _foldout = false;  // whether an editor shows the folder unfolded
    std::filesystem::path _workingDirectory;
    std::vector<StageDataLoader> _dirs;  // the subfolders
    Files _files;

private:
    void RemoveAllStages();
    void AddStageFromBundle(const std::string& name, const std::string& bundleName);
};

}  // namespace DataV1

// ---- the new file format ----

namespace DataV2 {

std::string GetSceneName();       // the name of the current scene
void Clear(MapDataElement& map);  // empties the record, and gives it the id of the current scene's map
void Clear(MapDataManager& maps);

std::string GetFileName();
std::filesystem::path GetFilePath();
MapDataManager Load();
void Save(const MapDataManager& maps);
StageData Upgrade(const DataV1::StageData& old);
MapDataManager Upgrade();  // converts the only map in the old format, and saves the result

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
