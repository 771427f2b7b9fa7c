// The maps of the co-operative raid, from "json/PVEMapData.json". Each map has several stages, and each stage
// has spawn points and goals. The server chooses which monsters and boxes appear at the spawn points.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "engine/core/fields.h"

namespace MapTool {

enum class eSpawnType : int { none, player, staticMonster, spawnMonster, staticItem };
enum class eStageClearCondition : int {
    none,
    outTime,           // the players have to survive for a time
    limitTime,         // the players lose when the time is up
    monsterKillCount,  // a number of monsters has to die
    tagetMonsterKill   // the boss has to die
};

// A condition that ends a stage.
struct StageClearConditionInfo {
    eStageClearCondition _scc = eStageClearCondition::none;
    int _vbscc = 0;  // seconds, number of monsters, or the boss's row in ZombieInfoTable, depending on _scc
    HAS_FIELDS(StageClearConditionInfo)
    bool operator==(const StageClearConditionInfo&) const = default;
};

struct Position {
    float x = 0, y = 0, z = 0;
    HAS_FIELDS(Position)
    bool operator==(const Position&) const = default;
};

struct SpawnPointData {
    int _index = 0;                       // the number by which messages refer to the point
    eSpawnType _type = eSpawnType::none;  // what appears here
    Position _pos;
    std::vector<int> _monsters;  // rows in ZombieInfoTable; the first is the monster that appears here
    int _vbspt = 0;              // if a player starts here: his character index
    HAS_FIELDS(SpawnPointData)
    bool operator==(const SpawnPointData&) const = default;
};

// An order in which a map's stages can be played. Only the map editor reads it.
struct MapVariationElement {
    int _id = 0;
    std::vector<int> _sl;  // ids of the stages
    HAS_FIELDS(MapVariationElement)
    bool operator==(const MapVariationElement&) const = default;
};

namespace DataV2 {

struct DropItemInfo {
    int _itemID = 0;
    int _rate = 0;  // chance of the item in percent; has no effect
    HAS_FIELDS(DropItemInfo)
    bool operator==(const DropItemInfo&) const = default;
};

struct StageData {
    int _id = 0;
    int _stageNumber = 0;  // the stage's position on the map, from 0
    int _stageType = 0;    // 1: the stage has a boss
    std::vector<StageClearConditionInfo> _stageClearCondList;
    std::vector<SpawnPointData> _spawnPointDataList;
    std::string _stageStartAnimation;  // comma list of map animations, like doors that open

    // The stage's boxes and what they can contain. Only the map editor reads these fields.
    std::vector<DropItemInfo> _dropItemInfoList;
    int _fixedBoxCount = 0, _spawnBoxCount = 0;
    HAS_FIELDS(StageData)
    bool operator==(const StageData& other) const;  // ignores _stageType

    // How many monsters have to die for the goal, if `monsterCount` have appeared in the stage.
    int RequiredKills(const StageClearConditionInfo& goal, std::size_t monsterCount) const;
};

struct MapDataElement {
    int _mapID = -1;
    std::vector<int> _ratio;  // percent of the monsters that appear for one player, for two, and so on
    std::vector<StageData> _stageDataList;
    std::vector<MapVariationElement> _mapVariation;
    HAS_FIELDS(MapDataElement)
    bool operator==(const MapDataElement&) const = default;

    const StageData* Find(int stageID) const;  // null for an unknown stage
    void Add(StageData stageData);             // replaces the stage with the same id
};

// The list of all raid maps, as the file contains it.
class MapDataManager {
public:
    std::vector<MapDataElement> _dataList;
    HAS_FIELDS(MapDataManager)
    bool operator==(const MapDataManager&) const = default;

    const MapDataElement* Find(int mapID) const;  // null for an unknown map
    MapDataElement& Add(int mapID);

    // Replaces the loaded maps. Throws an engine::JsonError if the text is damaged.
    static void LoadDone(const std::string& json);
    // Finds a stage of the loaded maps. An unknown one is logged, and the answer is null.
    static const StageData* FindStage(int mapID, int stageID);
};

}  // namespace DataV2

}  // namespace MapTool
