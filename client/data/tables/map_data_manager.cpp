#include "client/data/tables/map_data_manager.h"

#include <algorithm>
#include <tuple>

#include "engine/core/global_objects.h"
#include "engine/core/log.h"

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
const T* FindById(const std::vector<T>& elements, int id, int T::* idField) {
    const auto found = std::ranges::find(elements, id, idField);
    return found == elements.end() ? nullptr : &*found;
}

}  // namespace

// Compares all fields except _stageType.
bool StageData::operator==(const StageData& other) const {
    const auto comparedFields = [](const StageData& stage) {
        return std::tie(stage._id, stage._stageNumber, stage._stageClearCondList, stage._spawnPointDataList,
                        stage._stageStartAnimation, stage._dropItemInfoList, stage._fixedBoxCount,
                        stage._spawnBoxCount);
    };
    return comparedFields(*this) == comparedFields(other);
}

// Returns how many monsters the team has to kill. The number in `goal` assumes that a monster appears at
// every spawn point. For small teams fewer monsters appear, so the number is reduced in proportion.
int StageData::RequiredKills(const StageClearConditionInfo& goal, std::size_t monsterCount) const {
    const auto& killsForFullTeam = goal._vbscc;
    const auto spawnPointCount = static_cast<std::size_t>(
        std::ranges::count(_spawnPointDataList, eSpawnType::staticMonster, &SpawnPointData::_type));
    if (monsterCount == 0 || monsterCount >= spawnPointCount) return killsForFullTeam;
    const auto fullGoal = static_cast<std::size_t>(std::max(killsForFullTeam, 0));
    return std::max(static_cast<int>(fullGoal * monsterCount / spawnPointCount), 1);
}

const StageData* MapDataElement::Find(int stageID) const {
    return FindById(_stageDataList, stageID, &StageData::_id);
}

void MapDataElement::Add(StageData stageData) {
    const auto existing = std::ranges::find(_stageDataList, stageData._id, &StageData::_id);
    if (existing != _stageDataList.end()) _stageDataList.erase(existing);
    _stageDataList.push_back(std::move(stageData));
}

const MapDataElement* MapDataManager::Find(int mapID) const {
    return FindById(_dataList, mapID, &MapDataElement::_mapID);
}

// Adds an empty map, on which all monsters appear however many players there are.
MapDataElement& MapDataManager::Add(int mapID) {
    constexpr std::size_t kMaxPlayers = 4;
    MapDataElement& map = _dataList.emplace_back();
    map._mapID = mapID;
    map._ratio.assign(kMaxPlayers, 100);  // percent of the monsters, by the number of players
    map._mapVariation.emplace_back();
    return map;
}

void MapDataManager::LoadDone(const std::string& json) {
    MapDataManager loaded;
    engine::ReadRecord(Fields(), &loaded, json);
    engine::GlobalObjects::Get<MapDataManager>() = std::move(loaded);
}

// Returns a stage of a raid's map. Null if the downloaded data lack it, which is logged as an error.
const StageData* MapDataManager::FindStage(int mapID, int stageID) {
    const MapDataElement* map = engine::GlobalObjects::Get<MapDataManager>().Find(mapID);
    if (!map) {
        engine::Log("error: not found map data : " + std::to_string(mapID));
        return nullptr;
    }
    const StageData* stage = map->Find(stageID);
    if (!stage) engine::Log("error: not found stage data : " + std::to_string(stageID));
    return stage;
}

}  // namespace DataV2

}  // namespace MapTool
