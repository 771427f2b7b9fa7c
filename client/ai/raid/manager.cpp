#include "client/ai/raid/manager.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "client/ai/monsters/melee_range.h"
#include "client/ai/monsters/npc.h"
#include "client/ai/raid/cut_scene_sequencer.h"
#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/data/tables/game_data.h"
#include "client/lobby/rooms/game_room.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/raid_protocol.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/navigation/nav_agent.h"
#include "engine/navigation/navigation.h"
#include "engine/physics/casts.h"
#include "engine/scene/scene_object.h"
#include "engine/scene/world.h"

using namespace engine;
using MapTool::SpawnPointData;
using QivData::GameData;
using QivServerCommon::GameProtocol::MonsterAction;
using QivServerCommon::GameProtocol::MonsterInfo;
using QivServerCommon::GameProtocol::MonsterSnapshotInfo;

namespace PVE {

namespace {

const MapTool::DataV2::StageData* FindStageData(int stageID) {
    const int mapID = GameRoom::currentRoomInfo().MapID();
    return MapTool::DataV2::MapDataManager::FindStage(mapID, stageID);
}

constexpr glm::quat kNoRotation{1, 0, 0, 0};

glm::vec3 PositionOf(const SpawnPointData& point) { return {point._pos.x, point._pos.y, point._pos.z}; }

// Returns the first element whose `field` has the value, or null.
template <class List, class Value, class Field>
auto* FindBy(List& list, const Value& value, Field field) {
    const auto found = std::ranges::find(list, value, field);
    return found == list.end() ? nullptr : &*found;
}

// Returns the rotation that looks horizontally in a direction, or the identity if the direction is vertical.
glm::quat HorizontalRotation(const glm::vec3& direction) {
    const glm::vec3 horizontal(direction.x, 0, direction.z);
    return glm::length(horizontal) > 0.01f ? RotationFacing(horizontal) : kNoRotation;
}

// Monsters look to where the players start, because the players come from there.
glm::quat RotationToPlayerStart(const MapTool::DataV2::StageData& stage, const glm::vec3& position) {
    const auto* start =
        FindBy(stage._spawnPointDataList, MapTool::eSpawnType::player, &SpawnPointData::_type);
    return start ? HorizontalRotation(PositionOf(*start) - position) : kNoRotation;
}

const SpawnPointData* FindMonsterSpawnPoint(const MapTool::DataV2::StageData& stage, int index) {
    const auto* point = FindBy(stage._spawnPointDataList, index, &SpawnPointData::_index);
    return point && point->_type == MapTool::eSpawnType::staticMonster ? point : nullptr;
}

std::string ClosedBoxModel() {
    const auto* row = GameData::FindConsumable(Manager::kClosedBoxItemId);
    return row ? row->Model : "";
}

}  // namespace

Manager::Manager() = default;
Manager::~Manager() = default;

// ---- the raid ----

void Manager::Init() {
    Release();
    AddAgentsToPool();
    if (const auto cutScenes = CutSceneSequencer::Instance()) cutScenes->Init();
}

// Creates the players, and the monsters and boxes of all stages, then starts a stage. Further calls for the
// same raid do nothing.
Manager::Result Manager::Setup(int startStageID, const std::vector<StageInfo>& stages,
                               const std::vector<Ref<Game3rdPlayer>>& players) {
    if (_isSetup) return kSuccess;
    _isSetup = true;
    _stageInfoList = stages;
    if (stages.empty()) return kNoSuchStage;
    for (const StageInfo& stage : stages) {
        CreateMonsters(stage);
        CreateLootBoxes(stage);
    }
    for (const auto& player : players) AddPlayer(stages.front(), player);
    return StartStage(startStageID);  // A running raid may be at a later stage.
}

// Removes everything that belongs to the current raid.
void Manager::Release() {
    _isSetup = false;
    SetPause(true);  // until PVEMode::StageStart()
    DeactivateAllMonsters();
    _npcList.clear();
    _playerList.clear();
    DestroyAgentsAndObstacles();
    _playingStageInfo = nullptr;
    _playingStageData = nullptr;
    _stageInfoList.clear();
    _gameFrame = 0;
    onCreateFieldItem = {};
    onCreateInteractItem = {};
}

// ---- creating monsters, boxes and players ----

// Creates the monsters of a stage. StartStage() activates them.
void Manager::CreateMonsters(const StageInfo& stage) {
    const StageData* data = FindStageData(stage.StageId());
    if (!data) return;
    for (const int uid : stage.InitialMonsterUids())
        if (const MonsterInfo* info = FindBy(stage.Monsters(), uid, &MonsterInfo::Uid)) MakeNpc(*data, *info);
}

// Creates one monster of a stage at its spawn point.
void Manager::MakeNpc(const StageData& stage, const MonsterInfo& info) {
    const int monsterTypeID = info.TypeId(), spawnPointIndex = info.SpawnPoint();
    const auto* monsterTable = GameData::getZombieInfoTable();
    const auto* row = monsterTable ? monsterTable->GetItem(monsterTypeID) : nullptr;
    const auto* spawnPoint = FindMonsterSpawnPoint(stage, spawnPointIndex);
    if (!row || !spawnPoint) return;

    const std::string& className = row->ScriptName;
    Owned<NPC> monster = NPC::Make(className);
    if (!monster) return QivLog::LogError("unknown monster class: " + className);
    const glm::vec3 position = PositionOf(*spawnPoint);
    monster->_uid = info.Uid();
    monster->_id = monsterTypeID;
    monster->_stageIndex = stage._id;
    monster->_spawnIndex = spawnPointIndex;
    monster->_maxHp = info.Health();
    monster->_pos = position;
    monster->_rot = ToEuler(RotationToPlayerStart(stage, position));
    monster->Init();
    _npcList.push_back(std::move(monster));
}

// Places the closed boxes of a stage.
void Manager::CreateLootBoxes(const StageInfo& stage) {
    const StageData* data = FindStageData(stage.StageId());
    if (!data) return;
    const std::string model = ClosedBoxModel();
    for (const SpawnPointData& point : data->_spawnPointDataList) {
        const bool isBox = point._type == eSpawnType::staticItem;
        if (isBox) PlaceClosedBox(stage.StageId(), point, model);
    }
}

// Places a box at a spawn point, with an obstacle that keeps monsters from walking through it.
void Manager::PlaceClosedBox(int stageID, const SpawnPointData& point, const std::string& model) {
    const auto obstacle = Create("_navObstacle" + std::to_string(point._index));
    obstacle->SetPosition(PositionOf(point));
    _navMeshObstaclePool.push_back(obstacle->Add<NavObstacle>());
    if (onCreateInteractItem)
        onCreateInteractItem(stageID, point._index, PositionOf(point), kNoRotation, model);
}

namespace {

// Returns the spawn point where a player starts a stage, or null.
const SpawnPointData* FindStartOfPlayer(const MapTool::DataV2::StageData& stage, int playerIndex) {
    for (const SpawnPointData& point : stage._spawnPointDataList) {
        const int startingPlayerIndex = point._vbspt;
        if (point._type == MapTool::eSpawnType::player && startingPlayerIndex == playerIndex) return &point;
    }
    return nullptr;
}

// Returns a player's entry in the list. Players who left before the raid began keep an empty entry.
Player& FindOrAddEntry(PlayerList& players, int playerIndex) {
    while (static_cast<int>(players.size()) <= playerIndex) players.emplace_back(new Player);
    return *players[playerIndex];
}

}  // namespace

// Adds a player at his start position in the first stage.
void Manager::AddPlayer(const StageInfo& firstStage, const Ref<Game3rdPlayer>& character) {
    const StageData* data = FindStageData(firstStage.StageId());
    if (!data) return QivLog::LogError("not found DataV2.StageData");
    const int index = character->playerIndex;
    const SpawnPointData* start = FindStartOfPlayer(*data, index);
    if (!start) return QivLog::LogError("not found player spawn data");
    if (index >= Define::PLAYER_MAX) return;
    Player& entry = FindOrAddEntry(_playerList, index);
    entry._pos = PositionOf(*start);
    entry._g3p = character;
}

// ---- stages ----

void Manager::DeactivateAllMonsters() {
    for (const auto* list : {&_activeNpcList, &_waitNpcList})
        for (const Npc& monster : std::vector(*list)) DeactivateMonster(monster->_uid);
}

namespace {

// Returns what it costs to open a box, in points. In the first stage, the points that players start with are
// enough for one box. Boxes of later stages are free.
int BoxPrice(const MapTool::DataV2::StageData& stage) {
    constexpr int kFirstStagePrice = 1000, kFree = 0;
    const bool isFirstStage = stage._stageNumber == 0;
    return isFirstStage ? kFirstStagePrice : kFree;
}

}  // namespace

// Replaces the current stage: its remaining monsters disappear, and the monsters and boxes of the new stage
// become active. An unknown stage changes nothing.
Manager::Result Manager::StartStage(int stageID) {
    const StageInfo* const serverInfo = GetStageInfoByID(stageID);
    if (!serverInfo) return kNoSuchStage;
    const StageData* const mapData = FindStageData(stageID);
    if (!mapData) return kNoSuchMapData;
    DeactivateAllMonsters();
    _playingStageInfo = serverInfo;
    _playingStageData = mapData;
    _stageStartTime = Now();
    for (const int uid : serverInfo->InitialMonsterUids()) ActivateMonster(uid);
    EnableBoxes(*serverInfo, *mapData, BoxPrice(*mapData));
    return kSuccess;
}

// Brings the monsters and the clock of the current stage up to date for a player who joins a running raid.
void Manager::ApplySnapshot(const QivServerCommon::GameProtocol::RaidSnapshotInfo& raid) {
    for (const int uid : _playingStageInfo->InitialMonsterUids()) {
        const Npc monster = GetLiveNpc(uid);
        if (!monster) continue;  // The monster isn't active on this client.
        const auto* snapshot = FindBy(raid.LivingMonsters(), uid, &MonsterSnapshotInfo::MonsterId);
        const bool isDead = !snapshot;
        if (isDead)
            DeactivateMonster(uid);
        else
            ApplyMonsterSnapshot(*snapshot, *monster);
    }
    const auto secondsSinceStart = static_cast<float>(raid.SecondsSinceStageStart());
    _stageStartTime = Now() - secondsSinceStart;
}

// Gives a monster the health, the position and the destination of the snapshot, and lets it continue its
// attack.
void Manager::ApplyMonsterSnapshot(const MonsterSnapshotInfo& snapshot, NPC& monster) {
    constexpr float kAtOnce = 0;  // a time on the stage's clock that has passed already
    monster._hp = snapshot.Health();
    monster._navMeshAgent->Warp(snapshot.vPos);
    const std::int16_t action = snapshot.Action();
    // The server also sends kEndWhirl for a monster that hasn't attacked yet.
    const bool isAttacking = action != MonsterAction::kEndWhirl;
    if (isAttacking) QueueAction(monster._uid, action);
    QueueMove(monster._uid, kAtOnce, snapshot.vPos, snapshot.vToPos);
}

// Returns the number of the current stage, counted from 1, and the number of stages.
std::pair<int, int> Manager::StageProgress() const {
    const int stageCount = static_cast<int>(_stageInfoList.size());
    if (!_playingStageInfo) return {0, stageCount};
    const auto stageIndex = _playingStageInfo - _stageInfoList.data();
    return {static_cast<int>(stageIndex) + 1, stageCount};
}

// In stages that players win by surviving for some time, monsters find them from farther away with each
// second. Otherwise players could hide until the time is up.
float Manager::ExtraSightRange() const {
    constexpr float kGrowthPerSecond = 1.5f;  // metres
    if (!_playingStageData) return 0;
    const auto* survivalGoal =
        FindBy(_playingStageData->_stageClearCondList, MapTool::eStageClearCondition::outTime,
               &MapTool::StageClearConditionInfo::_scc);
    return survivalGoal ? kGrowthPerSecond * StageTime() : 0;
}

const Manager::StageInfo* Manager::GetStageInfoByID(int id) const {
    return FindBy(_stageInfoList, id, &StageInfo::StageId);
}

// ---- boxes and dropped items ----

// Lets players open the boxes of a stage. `price` is what each box costs, in points.
void Manager::EnableBoxes(const StageInfo& stage, const StageData& data, int price) const {
    for (const int uid : stage.InitialBoxUids()) ActivateItem(stage, data, uid, price);
}

// Puts an item that the server has chosen into the box at the item's spawn point. `uid` is the number of the
// item, and `getCost` its price in points.
void Manager::ActivateItem(const StageInfo& stage, const StageData& data, int uid, int getCost) const {
    const BoxInfo* box = FindBy(stage.Boxes(), uid, &BoxInfo::Uid);
    if (!box) return;
    const int spawnPointIndex = box->SpawnPoint();
    const auto* spawnPoint = FindBy(data._spawnPointDataList, spawnPointIndex, &SpawnPointData::_index);
    if (spawnPoint && onInteractItemActive)
        onInteractItemActive(stage.StageId(), spawnPoint->_index, uid, box->ItemId(), getCost);
}

// Fills a box again that a player has opened. `price` is what the new item costs, in points.
void Manager::RefillBox(int stageID, int itemUid, int price) {
    const StageInfo* stage = GetStageInfoByID(stageID);
    const StageData* data = stage ? FindStageData(stageID) : nullptr;
    if (data) ActivateItem(*stage, *data, itemUid, price);
}

// Places the item that a dead monster has dropped. No item has uid 0, which stands for "nothing dropped".
void Manager::MonsterDropItem(int uid, const glm::vec3& position) {
    for (const StageInfo& stage : _stageInfoList) {
        const BoxInfo* item = FindBy(stage.Boxes(), uid, &BoxInfo::Uid);
        if (!item) continue;
        if (onCreateFieldItem) onCreateFieldItem(item->Uid(), item->ItemId(), position);
        return;
    }
}

// ---- spawn points ----

namespace {

// For error messages.
const char* NameOf(MapTool::eSpawnType type) {
    static constexpr const char* kNames[] = {"none", "player", "staticMonster", "spawnMonster", "staticItem"};
    return kNames[static_cast<int>(type)];
}

}  // namespace

// Returns the position of a spawn point of the current stage, or nothing if the stage has no such point. For
// the type `player`, `index` is the player's index.
std::optional<glm::vec3> Manager::FindSpawnPoint(eSpawnType type, int index) const {
    if (_playingStageData)
        for (const SpawnPointData& point : _playingStageData->_spawnPointDataList) {
            const int pointIndex = point._vbspt;
            if (point._type == type && pointIndex == index) return PositionOf(point);
        }
    QivLog::LogError(std::string("Not Found SpawnPointData ") + NameOf(type) + " - value - " +
                     std::to_string(index));
    return std::nullopt;
}

bool Manager::GetSpawnPoint(eSpawnType type, int index, glm::vec3& position) const {
    const auto found = FindSpawnPoint(type, index);
    position = found.value_or(glm::vec3(0));
    return found.has_value();
}

namespace {

constexpr float kSpawnAreaRadius = 15;  // free of monsters when a player respawns

// Finds a new position for a monster that is too near to a respawning player. The position is at the edge of
// the spawn area, as near as possible to the preferred direction. If the path from the player to the position
// is much longer than the area's radius, there is a wall between them, and the position isn't used.
std::optional<glm::vec3> FindPositionAtEdgeOfSpawnArea(const glm::vec3& playerPosition,
                                                       const glm::quat& preferredRotation) {
    constexpr float kSearchRadius = 2;
    constexpr float kMaxPathLength = 1.5f * kSpawnAreaRadius;
    for (const float angle : {0, 45, -45, 90, -90, 135, -135, 180}) {
        const glm::quat rotation = preferredRotation * FromEuler({0, angle, 0});
        const glm::vec3 positionAtEdge = playerPosition + rotation * glm::vec3(0, 0, kSpawnAreaRadius);
        const auto ground = NearestGround(positionAtEdge, kSearchRadius);
        if (!ground) continue;
        const NavPath path = FindPath(playerPosition, *ground);
        if (path.status == NavPath::Complete && path.Length() <= kMaxPathLength) return ground;
    }
    return std::nullopt;
}

}  // namespace

// Moves monsters away from where a player respawns, because those that have killed the player may still
// stand there.
void Manager::ClearSpawnArea(const glm::vec3& position) {
    for (const auto& monster : _npcList) {
        const Agent& agent = monster->_navMeshAgent;
        if (!agent || monster->_isDead) continue;
        const glm::vec3 monsterPosition = agent->NextPosition();
        if (glm::distance(monsterPosition, position) >= kSpawnAreaRadius) continue;
        const glm::quat away = HorizontalRotation(monsterPosition - position);
        if (const auto destination = FindPositionAtEdgeOfSpawnArea(position, away)) agent->Warp(*destination);
    }
}

// Returns the position of the nearest living monster, or `position` itself if there is none.
glm::vec3 Manager::NearestMonsterPosition(const glm::vec3& position) const {
    glm::vec3 nearest = position;
    for (const auto& monster : _npcList) {
        if (!monster->_navMeshAgent || monster->_isDead) continue;
        const glm::vec3 candidate = monster->GetPos();
        const bool isFirst = nearest == position;
        if (isFirst || glm::distance(position, candidate) < glm::distance(position, nearest))
            nearest = candidate;
    }
    return nearest;
}

namespace {

// Returns the last corner of a path that a player who stands at `position` sees, or nothing if he sees none.
std::optional<glm::vec3> LastVisibleCorner(const glm::vec3& position, const std::vector<glm::vec3>& corners) {
    constexpr glm::vec3 kEyeHeight{0, 3.5f, 0};
    const LayerMask walls = World::current->layers.Mask({"WorldModel"});
    const auto isVisible = [&](const glm::vec3& corner) {
        const glm::vec3 direction = corner - position;
        return !CastRay(position + kEyeHeight, direction, glm::distance(position, corner), walls);
    };
    const auto lastVisible = std::find_if(corners.rbegin(), corners.rend(), isVisible);
    return lastVisible == corners.rend() ? std::nullopt : std::optional(*lastVisible);
}

}  // namespace

// Returns the rotation in which a player spawns: he looks along the path to the nearest monster, because a
// straight line to the monster may end at a wall.
glm::quat Manager::SpawnRotation(const glm::vec3& position) const {
    const glm::vec3 monster = NearestMonsterPosition(position);
    const auto corner = LastVisibleCorner(position, FindPath(position, monster).corners);
    return HorizontalRotation(corner.value_or(monster) - position);
}

// ---- the stage's clock ----

// Carries out the decisions that are due, and moves all active monsters. The client of one player, the host,
// decides what monsters do, and the server sends its decisions to all clients.
void Manager::Update(float dt) {
    if (!_isSetup || _isPause) return;
    _gameFrame += dt;  // the stage's clock, in seconds
    CarryOutDueDecisions();
    _activeNpcList.insert(_activeNpcList.end(), _waitNpcList.begin(), _waitNpcList.end());
    _waitNpcList.clear();  // monsters that have become active since the last update
    for (const Npc& monster : std::vector(_activeNpcList)) monster->Update(_playerList, dt);
    SeparateMonsters(dt);
}

// Pausing stops all monsters, and drops the decisions that were queued for them.
void Manager::SetPause(bool isPaused) {
    _isPause = isPaused;
    if (isPaused) _syncList.clear();
    for (const Npc& monster : _activeNpcList) {
        const Agent agent = monster->_navMeshAgent;
        const bool isDead = !agent || !agent->IsEnabled();
        if (isDead) continue;
        if (isPaused) monster->InitState();
        agent->isStopped = isPaused;
    }
}

// Queues what a monster has to do, sorted by the time at which it is due.
void Manager::QueueDecision(HostDecision decision) {
    if (!_isSetup) return;
    const auto next = std::ranges::upper_bound(_syncList, decision->_frame, {}, &SyncInfo::_frame);
    _syncList.insert(next, std::move(decision));
}

void Manager::QueueMove(int uid, float startTime, const glm::vec3& from, const glm::vec3& to) {
    QueueDecision(std::make_shared<SyncMove>(uid, startTime, from, to));
}

void Manager::QueueAction(int uid, std::int16_t action) {
    QueueDecision(std::make_shared<SyncState>(uid, action));
}

// Carries out all decisions that are due. Each can add others that are due immediately, so the list is read
// anew after each one.
void Manager::CarryOutDueDecisions() {
    const auto isFirstDue = [this] {
        if (_syncList.empty()) return false;
        const float dueTime = _syncList.front()->_frame;
        return dueTime <= Now();
    };
    while (isFirstDue()) {
        const HostDecision decision = _syncList.front();
        _syncList.erase(_syncList.begin());
        if (const Npc monster = GetLiveNpc(decision->_uid)) ApplyDecision(decision, *monster);
    }
}

// Applies a decision of the host to a monster. The end of a stage removes all monsters.
void Manager::ApplyDecision(const HostDecision& decision, NPC& monster) {
    using enum eSyncFrameEvent;
    switch (decision->_type) {
        case state:  // queues an attack, or starts or ends the boss's whirlwind
            return monster.SetState(decision);
        case move:
        case attack:  // a queued attack that is due
        case dead:
            return monster.SyncFrameState(decision->_type, decision);
        case destroy:
            return DeactivateMonster(monster._uid);
        case stage_end:
            return DeactivateAllMonsters();
        case create:
        case stage_start:
            return;  // Setup() creates all monsters, and StartStage() starts stages.
    }
}

// ---- distance between monsters and players ----

namespace {

// Dead monsters stay where they are, because their agents are disabled.
bool CanBePushed(const NPC& monster) { return monster._navMeshAgent && monster._navMeshAgent->IsEnabled(); }

// Returns the horizontal movement that brings an object at `position` as far as `minDistance` away from
// `other`: zero if it is far enough away, or on a different floor.
glm::vec3 OffsetToKeepDistance(const glm::vec3& position, const glm::vec3& other, float minDistance) {
    constexpr float kFloorHeight = 4, kMinDistanceForDirection = 0.01f;
    constexpr glm::vec3 kFallbackDirection(1, 0, 0);
    const glm::vec3 difference = position - other;
    const glm::vec3 horizontal(difference.x, 0, difference.z);
    const float distance = glm::length(horizontal);
    if (distance >= minDistance || std::abs(difference.y) >= kFloorHeight) return glm::vec3(0);
    const glm::vec3 direction =
        distance > kMinDistanceForDirection ? horizontal / distance : kFallbackDirection;
    return direction * (minDistance - distance);
}

// Returns how far a monster has to move so that it doesn't touch a player. The result is zero if they don't
// touch each other.
glm::vec3 OffsetFromTouch(const NPC& monster, const glm::vec3& player) {
    constexpr float kPlayerRadius = 0.8f;
    return OffsetToKeepDistance(monster._navMeshAgent->NextPosition(), player,
                                monster.BodyRadius() + kPlayerRadius);
}

// Returns how far a monster has to step back from a player. It normally keeps a distance from which the
// player sees all of it. A monster that attacks, or that couldn't hit the player from that distance, may
// stand closer as long as it doesn't touch the player.
glm::vec3 OffsetFromPlayer(const NPC& monster, const glm::vec3& player) {
    const glm::vec3 position = monster._navMeshAgent->NextPosition();
    const glm::vec3 stepBack = OffsetToKeepDistance(position, player, monster.DistanceToKeep());
    const bool isTooClose = stepBack != glm::vec3(0);
    if (isTooClose && !monster._isAttacking) {
        const glm::vec3 destination = MoveAlongGround(position, position + stepBack);
        if (CanAttack(*monster._monsterData, player, destination)) return stepBack;
    }
    return OffsetFromTouch(monster, player);
}

// Returns how far a monster has to move away from another monster, which moves as far in the other
// direction. Both also move sideways, because they would otherwise form a queue in front of a player instead
// of surrounding the player.
glm::vec3 OffsetFromMonster(const NPC& monster, const NPC& other) {
    const float minDistance = monster.BodyRadius() + other.BodyRadius();
    const glm::vec3 apart = OffsetToKeepDistance(monster._navMeshAgent->NextPosition(),
                                                 other._navMeshAgent->NextPosition(), minDistance) /
                            2.0f;
    const glm::vec3 sideways(apart.z, 0, -apart.x);
    return apart + sideways;
}

bool IsLivingPlayer(const Player& player) { return player._g3p && !player._g3p->IsDead; }

bool TouchesAnyPlayer(const NPC& monster, const PlayerList& players) {
    return std::ranges::any_of(players, [&](const auto& player) {
        return IsLivingPlayer(*player) && OffsetFromTouch(monster, player->GetPos()) != glm::vec3(0);
    });
}

glm::vec3 OffsetFromPlayers(const NPC& monster, const PlayerList& players) {
    glm::vec3 offset(0);
    for (const auto& player : players)
        if (IsLivingPlayer(*player)) offset += OffsetFromPlayer(monster, player->GetPos());
    return offset;
}

}  // namespace

// Returns how far a monster has to move to stand neither inside players nor inside other monsters.
glm::vec3 Manager::SeparationOffset(const Npc& monster) const {
    glm::vec3 offset = OffsetFromPlayers(*monster, _playerList);
    // A monster that touches a player moves away even if other monsters are in the way, so that the player
    // can push through a crowd.
    if (TouchesAnyPlayer(*monster, _playerList)) return offset;
    for (const Npc& other : _activeNpcList)
        if (other != monster && CanBePushed(*other)) offset += OffsetFromMonster(*monster, *other);
    return offset;
}

// Pushes monsters apart that crowd around the same player, and away from players whom they touch.
void Manager::SeparateMonsters(float dt) {
    constexpr float kPushSpeed = 3;  // metres per second
    for (const Npc& monster : _activeNpcList) {
        if (!CanBePushed(*monster)) continue;
        const glm::vec3 offset = SeparationOffset(monster);
        const float distance = glm::length(offset);
        if (distance < 0.001f) continue;
        monster->MoveBy(offset * std::min(1.0f, kPushSpeed * dt / distance));
    }
}

// ---- active monsters ----

// Puts a monster into the current stage, where it acts from the next update on. Does nothing if the monster
// is active already.
void Manager::ActivateMonster(int uid) {
    const auto found = std::ranges::find(_npcList, uid, [](const auto& monster) { return monster->_uid; });
    if (found == _npcList.end()) return;
    NPC& monster = **found;
    if (monster._navMeshAgent) return;  // only active monsters have an agent
    _waitNpcList.push_back(&monster);
    monster.LinkModelToAgent(TakeAgent());
    monster.InitState();
}

// Takes a monster out of the stage, and drops the queued decisions about it.
void Manager::DeactivateMonster(int uid) {
    const Npc monster = GetLiveNpc(uid);
    if (!monster) return;
    std::erase(_activeNpcList, monster);
    std::erase(_waitNpcList, monster);
    std::erase_if(_syncList, [uid](const HostDecision& decision) { return decision->_uid == uid; });
    const Agent agent = monster->_navMeshAgent;
    monster->UnLinkModelToAgent();  // The monster forgets its agent.
    ReturnAgent(agent);
}

Manager::Npc Manager::GetLiveNpc(int uid) const {
    for (const auto* list : {&_activeNpcList, &_waitNpcList})
        for (const Npc& monster : *list)
            if (monster->_uid == uid) return monster;
    return nullptr;
}

Manager::Npc Manager::GetBossNpc() const {
    const auto isBoss = [](const auto& monster) {
        return monster->_monsterData && monster->_monsterData->isBoss;
    };
    const auto found = std::ranges::find_if(_npcList, isBoss);
    return found == _npcList.end() ? nullptr : found->get();
}

Player* Manager::GetPlayer(int index) const {
    const bool isValid = index >= 0 && index < static_cast<int>(_playerList.size());
    return isValid ? _playerList[index].get() : nullptr;
}

// ---- navigation agents ----

// Adds navigation agents to the pool. Active monsters borrow them to find their way.
void Manager::AddAgentsToPool() {
    constexpr int kAgentsPerBatch = 20;
    if (!_navRoot) _navRoot = Create("navRoot");
    for (int i = 0; i < kAgentsPerBatch; ++i) {
        const auto object = Create("navAgent_" + std::to_string(i), _navRoot);
        object->SetActive(false);
        const auto agent = object->Add<NavAgent>();
        agent->radius = 1;
        agent->height = 4;
        agent->turnSpeed = 720;  // degrees per second
        _navMeshAgentPool.push_back(agent);
    }
}

void Manager::DestroyAgentsAndObstacles() {
    for (const auto& obstacle : _navMeshObstaclePool)
        if (obstacle) Destroy(&obstacle->Owner());
    _navMeshObstaclePool.clear();
    _navMeshAgentPool.clear();
    if (_navRoot) Destroy(_navRoot);  // and the agents, which are its children
    _navRoot = nullptr;
}

// Takes an agent out of the pool.
Manager::Agent Manager::TakeAgent() {
    if (_navMeshAgentPool.empty()) AddAgentsToPool();
    const Agent agent = _navMeshAgentPool.front();
    _navMeshAgentPool.erase(_navMeshAgentPool.begin());
    return agent;
}

// Returns an agent to the pool.
void Manager::ReturnAgent(const Agent& agent) {
    if (!agent) return;
    agent->SetEnabled(false);
    agent->Owner().SetActive(false);
    _navMeshAgentPool.push_back(agent);
}

}  // namespace PVE
