// Waits for an editor of raid maps; the game reads `content/tables/raid_maps.json`.
//
// For the makers of raid maps: the older form of their stages, a folder for each map and a file for each
// stage, and its conversion into the one file that the game reads; and a camera that flies over the map.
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
    virtual const MapTool::DataV1::StageData* FindStage(int id) const = 0;
    virtual void Release() = 0;
};

}  // namespace PVE

namespace MapTool {

namespace etc {
inline constexpr const char* fileName_map = "map.json";
inline constexpr const char* fileName_Stage = "StageData_{0}.json";
}  // namespace etc

// ---- the older form ----

namespace DataV1 {

struct MapDataManager {
    std::vector<MapVariationElement> _mdel;
    HAS_FIELDS(MapDataManager)
    bool operator==(const MapDataManager&) const = default;

    static MapDataManager LoadFile(const std::filesystem::path& filename);  // empty without the file
};

struct StageData {
    int _id = 0, _sn = 0;
    int _bs = 0;  // 1: with a boss
    std::vector<StageClearConditionInfo> _sccl;
    std::vector<SpawnPointData> _spdl;
    std::string _ssa;
    std::vector<int> _dil;
    int _fixedBoxCount = 0, _spawnBoxCount = 0;
    HAS_FIELDS(StageData)
    bool operator==(const StageData& other) const;  // with a boss or without

    static StageData LoadFile(const std::filesystem::path& filename);
    static std::string ExportToJson(const StageData& stageData);
};

// The stages of a folder and of the folders in it, or those of a bundle.
class StageDataLoader : public PVE::IMapLoader {
public:
    using Files = std::vector<std::pair<std::string, StageData>>;  // by name, as they were found

    void Load(const std::filesystem::path& root, bool foldState, const std::string& exceptName);
    void LoadFromBundle(const std::string& mapDataABName);
    void Save(const std::filesystem::path& root, const StageData& stageData);
    static void ToJson(const std::filesystem::path& rootPath, const StageData& stageData);
    const StageData* FindStage(int id) const override;
    void Release() override;

    bool _foldout = false;
    std::filesystem::path _workingDirectory;
    std::vector<StageDataLoader> _dirs;
    Files _files;
};

}  // namespace DataV1

namespace DataV2 {

std::string GetSceneName();       // of the map that is open
void Clear(MapDataElement& map);  // becomes that one, and empty
void Clear(MapDataManager& maps);

std::string GetFileName();
std::filesystem::path GetFilePath();  // where the makers keep the game's file
MapDataManager Load();
void Save(const MapDataManager& maps);
StageData Upgrade(const DataV1::StageData& old);
MapDataManager Upgrade();  // the one map that has the older form; saved, too

}  // namespace DataV2

// ---- the tool ----

enum class eMode : int { none, camMove, spawnPoint, max };
enum class eItemType : int { none, box, drop };
enum class eStagePlayingState : int { eDontReachedClear, eSuccessClear, eFailClear };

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

// Flies by W, A, S, D, E and Q while the cursor is locked; faster with Shift.
class CamController : public engine::Component {
public:
    float speedKey = 10, mouseSensitivity = 100;
    float yaw = 0, pitch = 0;
    HAS_FIELDS(CamController)

    const engine::Ref<engine::Camera>& GetCam() const { return _camera; }
    void myUpdate();

private:
    void OnCreated() override;

    engine::Ref<engine::Camera> _camera;
};

}  // namespace MapTool
