// The stages of the co-operative raid: where players start, where monsters and boxes may stand, what ends a
// stage. One file for all raid maps; the server says who stands where.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "engine/core/fields.h"

namespace MapTool {

enum class eSpawnType : int { none, player, staticMonster, spawnMonster, staticItem };
enum class eStageClearCondition : int { none, outTime, limitTime, monsterKillCount, tagetMonsterKill };

struct StageClearConditionInfo {
    eStageClearCondition _scc = eStageClearCondition::none;
    int _vbscc = 0;  // seconds, kills or the monster's row
    HAS_FIELDS(StageClearConditionInfo)
    bool operator==(const StageClearConditionInfo&) const = default;
};

struct Position {
    float x = 0, y = 0, z = 0;
    HAS_FIELDS(Position)
    bool operator==(const Position&) const = default;
};

struct SpawnPointData {
    int _index = 0;  // servers name the place by it
    eSpawnType _type = eSpawnType::none;
    Position _pos;
    std::vector<int> _monsters;
    int _vbspt = 0;  // of a player's place: his number
    HAS_FIELDS(SpawnPointData)
    bool operator==(const SpawnPointData&) const = default;
};

struct MapVariationElement {
    int _id = 0;
    std::vector<int> _sl;  // stages, in their order
    HAS_FIELDS(MapVariationElement)
    bool operator==(const MapVariationElement&) const = default;
};

namespace DataV2 {

struct DropItemInfo {
    int _itemID = 0, _rate = 0;
    HAS_FIELDS(DropItemInfo)
    bool operator==(const DropItemInfo&) const = default;
};

struct StageData {
    int _id = 0, _stageNumber = 0;
    int _stageType = 0;  // 1: with a boss
    std::vector<StageClearConditionInfo> _stageClearCondList;
    std::vector<SpawnPointData> _spawnPointDataList;
    std::string _stageStartAnimation;  // a comma list

    // Notes of the map's makers.
    std::vector<DropItemInfo> _dropItemInfoList;
    int _fixedBoxCount = 0, _spawnBoxCount = 0;
    HAS_FIELDS(StageData)
    bool operator==(const StageData& other) const;  // of whatever type

    // Of so many monsters as large a part as the goal is of all that can stand there.
    int RequiredKills(const StageClearConditionInfo& goal, std::size_t monsters) const;
};

struct MapDataElement {
    int _mapID = -1;
    std::vector<int> _ratio;  // of its monsters, in percent, so many come for one player, two …
    std::vector<StageData> _stageDataList;
    std::vector<MapVariationElement> _mapVariation;
    HAS_FIELDS(MapDataElement)
    bool operator==(const MapDataElement&) const = default;

    const StageData* Find(int stageID) const;  // the first of that id; none if there is none
    void Add(StageData stageData);             // in place of the first of its id
};

class MapDataManager {
public:
    std::vector<MapDataElement> _dataList;
    HAS_FIELDS(MapDataManager)
    bool operator==(const MapDataManager&) const = default;

    const MapDataElement* Find(int mapID) const;
    MapDataElement& Add(int mapID);

    // Takes the place of what was loaded before. Throws engine::JsonError for what can't be read.
    static void LoadDone(const std::string& json);
    static const StageData* FindStage(int mapID, int stageID);  // none is logged
};

}  // namespace DataV2

}  // namespace MapTool
