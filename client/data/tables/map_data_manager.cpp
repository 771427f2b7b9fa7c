#include "client/data/tables/map_data_manager.h"

#include <algorithm>
#include <tuple>

#include "engine/core/log.h"
#include "engine/core/process_state.h"

namespace MapTool {

FIELDS(StageClearConditionInfo, void, _scc, _vbscc)
FIELDS(Position, void, x, y, z)
FIELDS(SpawnPointData, void, _index, _type, _pos, _monsters, _vbspt)
FIELDS(MapVariationElement, void, _id, _sl)

namespace DataV2 {

FIELDS(DropItemInfo, void, _itemID, _rate)
FIELDS(StageData, void, _id, _stageNumber, _stageType, _stageClearCondList, _spawnPointDataList,
       _stageStartAnimation, _dropItemInfoList, _fixedBoxCount, _spawnBoxCount)
FIELDS(MapDataElement, void, _mapID, _ratio, _stageDataList, _mapVariation)
FIELDS(MapDataManager, void, _dataList)

namespace {

template <class T>
const T* FirstOf(const std::vector<T>& all, int id, int T::*key) {
    const auto found = std::ranges::find(all, id, key);
    return found == all.end() ? nullptr : &*found;
}

}  // namespace

bool StageData::operator==(const StageData& other) const {
    const auto all = [](const StageData& stage) {
        return std::tie(stage._id, stage._stageNumber, stage._stageClearCondList, stage._spawnPointDataList,
                        stage._stageStartAnimation, stage._dropItemInfoList, stage._fixedBoxCount,
                        stage._spawnBoxCount);
    };
    return all(*this) == all(other);
}

int StageData::RequiredKills(const StageClearConditionInfo& goal, std::size_t monsters) const {
    const auto all = static_cast<std::size_t>(
        std::ranges::count(_spawnPointDataList, eSpawnType::staticMonster, &SpawnPointData::_type));
    if (monsters == 0 || monsters >= all) return goal._vbscc;
    return std::max(static_cast<int>(static_cast<std::size_t>(std::max(goal._vbscc, 0)) * monsters / all), 1);
}

const StageData* MapDataElement::Find(int stageID) const {
    return FirstOf(_stageDataList, stageID, &StageData::_id);
}

void MapDataElement::Add(StageData stageData) {
    const auto old = std::ranges::find(_stageDataList, stageData._id, &StageData::_id);
    if (old != _stageDataList.end()) _stageDataList.erase(old);
    _stageDataList.push_back(std::move(stageData));
}

const MapDataElement* MapDataManager::Find(int mapID) const {
    return FirstOf(_dataList, mapID, &MapDataElement::_mapID);
}

MapDataElement& MapDataManager::Add(int mapID) {
    MapDataElement& map = _dataList.emplace_back();
    map._mapID = mapID;
    map._ratio.assign(4, 100);
    map._mapVariation.emplace_back();
    return map;
}

void MapDataManager::LoadDone(const std::string& json) {
    MapDataManager fresh;
    engine::ReadRecord(Fields(), &fresh, json);
    engine::ProcessState::Of<MapDataManager>() = std::move(fresh);
}

const StageData* MapDataManager::FindStage(int mapID, int stageID) {
    const MapDataElement* map = engine::ProcessState::Of<MapDataManager>().Find(mapID);
    const StageData* stage = map ? map->Find(stageID) : nullptr;
    if (!map)
        engine::Log("error: not found map data : " + std::to_string(mapID));
    else if (!stage)
        engine::Log("error: not found stage data : " + std::to_string(stageID));
    return stage;
}

}  // namespace DataV2

}  // namespace MapTool
