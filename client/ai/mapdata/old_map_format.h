// The old file format of raid maps (DataV1): a folder for each map, with a file for each stage. Upgrade()
// converts it into the present format (DataV2), one file for all maps.
#pragma once

#include <filesystem>
#include <string>
#include <utility>
#include <vector>

#include "client/data/tables/map_data_manager.h"

namespace MapTool::DataV1 {
struct StageData;
}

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

namespace DataV2 {

StageData Upgrade(const DataV1::StageData& old);
MapDataManager Upgrade();  // converts the only map in the old format, and saves the result

}  // namespace DataV2

}  // namespace MapTool
