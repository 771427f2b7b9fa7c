#include "client/data/tables/map_data_manager.h"

#include <algorithm>

#include "client/core/qiv_log.h"
#include "engine/core/process_state.h"

namespace MapTool {

FIELDS(StageClearConditionInfo, void, _scc, _vbscc)
FIELDS(Position, void, x, y, z)
FIELDS(SpawnPointData, void, _index, _type, _pos, _monsters, _vbspt)

namespace DataV2 {

FIELDS(StageData, void, _id, _stageNumber, _stageType, _stageClearCondList, _spawnPointDataList,
       _stageStartAnimation)
FIELDS(MapDataElement, void, _mapID, _stageDataList)
FIELDS(MapDataManager, void, _dataList)

void MapDataManager::LoadDone(const std::string& json) {
    MapDataManager fresh;
    engine::ReadRecord(Fields(), &fresh, json);
    engine::ProcessState::Of<MapDataManager>() = std::move(fresh);
}

const StageData* MapDataManager::FindStage(int mapID, int stageID) {
    const auto& maps = engine::ProcessState::Of<MapDataManager>()._dataList;
    const auto map = std::ranges::find(maps, mapID, &MapDataElement::_mapID);
    if (map == maps.end()) {
        QivLog::LogError("not found map data : " + std::to_string(mapID));
        return nullptr;
    }
    const auto stage = std::ranges::find(map->_stageDataList, stageID, &StageData::_id);
    if (stage != map->_stageDataList.end()) return &*stage;
    QivLog::LogError("not found stage data : " + std::to_string(stageID));
    return nullptr;
}

}  // namespace DataV2

}  // namespace MapTool
