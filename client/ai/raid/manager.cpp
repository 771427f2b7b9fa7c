#include "client/ai/raid/manager.h"

#include <algorithm>
#include <cmath>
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

namespace PVE {

namespace {

const MapTool::DataV2::StageData* DataOf(int stageID) {
    return MapTool::DataV2::MapDataManager::FindStage(GameRoom::currentRoomInfo().MI, stageID);
}

glm::vec3 PlaceOf(const SpawnPointData& point) { return {point._pos.x, point._pos.y, point._pos.z}; }

template <class List, class Value, class Key>
auto* Find(List& list, const Value& value, Key key) {
    const auto found = std::ranges::find(list, value, key);
    return found == list.end() ? nullptr : &*found;
}

glm::quat Towards(const glm::vec3& way) {
    const glm::vec3 flat(way.x, 0, way.z);
    return glm::length(flat) > 0.01f ? RotationFacing(flat) : glm::quat(1, 0, 0, 0);
}

// Monsters wait for who comes.
glm::quat TowardsStart(const MapTool::DataV2::StageData& stage, const glm::vec3& place) {
    const auto* start = Find(stage._spawnPointDataList, MapTool::eSpawnType::player, &SpawnPointData::_type);
    return start ? Towards(PlaceOf(*start) - place) : glm::quat(1, 0, 0, 0);
}

std::string ModelOfBoxes() {
    const auto* row = GameData::ConsumableOf(Manager::kClosedBoxItemId);
    return row ? row->Model : "";
}

}  // namespace

Manager::Manager() = default;
Manager::~Manager() = default;

// ---- a match ----

void Manager::Init() {
    Release();
    CreateNavMeshPool();
    if (const auto cutScenes = CutSceneSequencer::Instance()) cutScenes->Init();
}

int Manager::Setup(int startStageID, const std::vector<StageInfo>& stages,
                   const std::vector<Ref<Game3rdPlayer>>& players) {
    if (std::exchange(_isSetup, true)) return kDone;
    _stageInfoList = stages;
    for (const StageInfo& stage : _stageInfoList) {
        MakeStaticNpcs(stage);
        MakeStaticItems(stage);
    }
    if (!_stageInfoList.empty())
        for (const auto& player : players) AddPlayer(_stageInfoList.front(), player);
    return StageChange(startStageID);
}

void Manager::Release() {
    _isSetup = false;
    SetPause(true);
    ClearStage();
    _npcList.clear();
    _playerList.clear();
    for (const auto& obstacle : std::exchange(_navMeshObstaclePool, {}))
        if (obstacle) Destroy(&obstacle->Owner());
    _navMeshAgentPool.clear();
    if (const auto root = std::exchange(_navRoot, nullptr)) Destroy(root);
    _playingStageInfo = nullptr;
    _playingStageData = nullptr;
    _stageInfoList.clear();
    _gameFrame = 0;
    onCreateFieldItem = {};
    onCreateInteractItem = {};
}

// ---- what stands in a stage ----

void Manager::MakeStaticNpcs(const StageInfo& stage) {
    const auto* data = DataOf(stage.ID);
    const auto* kinds = GameData::getZombieInfoTable();
    if (!data || !kinds) return;
    for (const int uid : stage.sml) {
        const auto* info = Find(stage.mil, uid, &QivServerCommon::GameProtocol::MonsterInfo::UID);
        const auto* point =
            info ? Find(data->_spawnPointDataList, info->RP, &SpawnPointData::_index) : nullptr;
        const auto* row = info ? kinds->GetItem(info->ID) : nullptr;
        if (!row || !point || point->_type != eSpawnType::staticMonster) continue;
        Owned<NPC> monster = NPC::Make(row->ScriptName);
        if (!monster) {
            QivLog::LogError("no such monster : " + row->ScriptName);
            continue;
        }
        monster->_uid = uid;
        monster->_pos = PlaceOf(*point);
        monster->_rot = ToEuler(TowardsStart(*data, monster->_pos));
        monster->_stageIndex = stage.ID;
        monster->_id = info->ID;
        monster->_fullHp = info->HP;
        monster->_spawnIndex = point->_index;
        monster->Init();
        _npcList.push_back(std::move(monster));
    }
}

void Manager::MakeStaticItems(const StageInfo& stage) {
    const auto* data = DataOf(stage.ID);
    if (!data) return;
    const std::string model = ModelOfBoxes();
    for (const SpawnPointData& point : data->_spawnPointDataList) {
        if (point._type != eSpawnType::staticItem) continue;
        const auto obstacle = Create("_navObstacle" + std::to_string(point._index));
        obstacle->SetPosition(PlaceOf(point));
        _navMeshObstaclePool.push_back(obstacle->Add<NavObstacle>());
        if (onCreateInteractItem)
            onCreateInteractItem(stage.ID, point._index, PlaceOf(point), {1, 0, 0, 0}, model);
    }
}

// Everybody talks of players by their index, so whoever left before the match keeps an empty place.
void Manager::AddPlayer(const StageInfo& first, const Ref<Game3rdPlayer>& player) {
    const auto* data = DataOf(first.ID);
    if (!data) return QivLog::LogError("not found DataV2.StageData");
    const int index = player->playerIndex;
    const auto& points = data->_spawnPointDataList;
    const auto start = std::ranges::find_if(points, [&](const SpawnPointData& point) {
        return point._type == eSpawnType::player && point._vbspt == index;
    });
    if (start == points.end()) return QivLog::LogError("not found player spawn data");
    if (index < static_cast<int>(_playerList.size()) || index >= Define::PLAYER_MAX) return;
    while (static_cast<int>(_playerList.size()) <= index) _playerList.emplace_back(new Player);
    Player& record = *_playerList.back();
    record._pos = PlaceOf(*start);
    record._g3p = player;
}

// ---- stages ----

void Manager::ClearStage() {
    for (const auto* list : {&_activeNpcList, &_waitNpcList})
        for (const Npc& monster : std::vector(*list)) DeactiveNPC(monster->_uid);
}

int Manager::StageChange(int stageID) {
    const StageInfo* const info = GetStageInfoByID(stageID);
    const StageData* const data = info ? DataOf(stageID) : nullptr;
    if (!data) return info ? kNoSuchMapData : kNoSuchStage;
    ClearStage();  // the server has no more to say of the monsters that are left
    _playingStageInfo = info;
    _playingStageData = data;
    _stageStartTime = _gameFrame;
    for (const int uid : _playingStageInfo->sml) ActiveNPC(uid);
    constexpr int kCostAtFirst = 1000;
    ActiveStaticItems(*_playingStageInfo, *_playingStageData,
                      _playingStageData->_stageNumber == 0 ? kCostAtFirst : 0);
    return kDone;
}

// Only what lives stands there, and where it is.
void Manager::ApplySnapshot(const QivServerCommon::GameProtocol::RaidSnapshotInfo& now) {
    for (const int uid : _playingStageInfo->sml) {
        const auto* as = Find(now.ML, uid, &QivServerCommon::GameProtocol::MonsterSnapshotInfo::UID);
        const Npc monster = GetLiveNpc(uid);
        if (!as || !monster) {
            DeactiveNPC(uid);
            continue;
        }
        monster->_hp = as->HP;
        monster->_navMeshAgent->Warp(as->vPos);
        if (as->S != 0) AddSyncInfo(std::make_shared<SyncState>(uid, as->S));
        AddSyncInfo(std::make_shared<SyncMove>(uid, 0.0f, as->vPos, as->vToPos));
    }
    _stageStartTime = _gameFrame - static_cast<float>(now.ST);
}

void Manager::ActiveStaticItems(const StageInfo& stage, const StageData& data, int getCost) {
    for (const int uid : stage.sbil) {
        const auto* box = Find(stage.bil, uid, &BoxInfo::UID);
        const auto* point = box ? Find(data._spawnPointDataList, box->SP, &SpawnPointData::_index) : nullptr;
        if (point && onInteractItemActive)
            onInteractItemActive(stage.ID, point->_index, uid, box->ID, getCost);
    }
}

void Manager::ActiveInteractItem(int stageID, int uid, int getCost) {
    const StageInfo* stage = GetStageInfoByID(stageID);
    const StageData* data = stage ? DataOf(stageID) : nullptr;
    if (!data) return;
    StageInfo only;
    only.ID = stage->ID;
    only.bil = stage->bil;
    only.sbil = {uid};
    ActiveStaticItems(only, *data, getCost);
}

void Manager::MonsterDropItem(int uid, const glm::vec3& position) {
    for (const StageInfo& stage : _stageInfoList)
        if (const auto* box = Find(stage.bil, uid, &BoxInfo::UID)) {
            if (onCreateFieldItem) onCreateFieldItem(box->UID, box->ID, position);
            return;
        }
}

std::pair<int, int> Manager::StageProgress() const {
    const int count = static_cast<int>(_stageInfoList.size());
    return {_playingStageInfo ? static_cast<int>(_playingStageInfo - _stageInfoList.data()) + 1 : 0, count};
}

// Nobody sits out a stage that only time ends: from ever farther away they come, one after another.
float Manager::ExtraSightRange() const {
    constexpr float kSpreads = 1.5f;  // metres a second
    const bool isSiege = _playingStageData &&
                         Find(_playingStageData->_stageClearCondList, MapTool::eStageClearCondition::outTime,
                              &MapTool::StageClearConditionInfo::_scc);
    return isSiege ? kSpreads * StageTime() : 0;
}

const Manager::StageInfo* Manager::GetStageInfoByID(int id) const {
    return Find(_stageInfoList, id, &StageInfo::ID);
}

bool Manager::GetSpawnPoint(eSpawnType type, int index, glm::vec3& position) const {
    static constexpr const char* kTypes[] = {"none", "player", "staticMonster", "spawnMonster", "staticItem"};
    position = {0, 0, 0};
    if (_playingStageData)
        for (const SpawnPointData& point : _playingStageData->_spawnPointDataList)
            if (point._type == type && point._vbspt == index) {
                position = PlaceOf(point);
                return true;
            }
    QivLog::LogError(std::string("Not Found SpawnPointData ") + kTypes[static_cast<int>(type)] +
                     " - value - " + std::to_string(index));
    return false;
}

// Monsters stand where they have felled him. None ends up behind a wall.
void Manager::ClearSpawnArea(const glm::vec3& place) {
    constexpr float kRoom = 15;
    for (const auto& monster : _npcList) {
        const Agent& agent = monster->_navMeshAgent;
        if (!agent || monster->_isDead || glm::distance(agent->NextPosition(), place) >= kRoom) continue;
        const glm::quat away = Towards(agent->NextPosition() - place);
        for (const float turn : {0, 45, -45, 90, -90, 135, -135, 180}) {
            const glm::vec3 aside = away * FromEuler({0, turn, 0}) * glm::vec3(0, 0, kRoom);
            const auto there = NearestGround(place + aside, 2);
            const NavPath way = there ? FindPath(place, *there) : NavPath();
            if (way.status != NavPath::Complete || way.Length() > 1.5f * kRoom) continue;
            agent->Warp(*there);
            break;
        }
    }
}

// As far along the way to them as one can see from there.
glm::quat Manager::GetLookRot(const glm::vec3& place) const {
    constexpr glm::vec3 kEyes{0, 3.5f, 0};
    glm::vec3 nearest = place;
    for (const auto& monster : _npcList) {
        if (!monster->_navMeshAgent || monster->_isDead) continue;
        const glm::vec3 there = monster->GetPos();
        if (nearest == place || glm::distance(place, there) < glm::distance(place, nearest)) nearest = there;
    }
    const auto& corners = FindPath(place, nearest).corners;
    const LayerMask walls = World::current->layers.Mask({"WorldModel"});
    const auto isSeen = [&](const glm::vec3& corner) {
        return !CastRay(place + kEyes, corner - place, glm::distance(place, corner), walls);
    };
    const auto last = std::find_if(corners.rbegin(), corners.rend(), isSeen);
    return Towards((last == corners.rend() ? nearest : *last) - place);
}

// ---- time ----

void Manager::Update(float dt) {
    if (!_isSetup || _isPause) return;
    _gameFrame += dt;
    ApplySyncFrameEvent();
    for (const Npc& monster : std::exchange(_waitNpcList, {})) _activeNpcList.push_back(monster);
    for (const Npc& monster : std::vector(_activeNpcList)) monster->Update(_playerList, dt);
    SeparateMonsters(dt);
}

// All go for the same player: each wants a place of its own, and none stands in him.
void Manager::SeparateMonsters(float dt) {
    constexpr float kHaste = 3, kTall = 4, kShoulders = 0.8f;
    const auto away = [](const NavAgent& agent, const glm::vec3& other, float room) {
        glm::vec3 way = agent.NextPosition() - other;
        const float up = std::exchange(way.y, 0.0f), distance = glm::length(way);
        if (distance >= room || std::abs(up) >= kTall) return glm::vec3(0);
        return (distance > 0.01f ? way / distance : glm::vec3(1, 0, 0)) * (room - distance);
    };
    for (const Npc& monster : _activeNpcList) {
        const Agent& agent = monster->_navMeshAgent;
        if (!agent || !agent->IsEnabled()) continue;
        const float room = monster->BodyRadius(), wide = monster->DistanceToKeep();
        const glm::vec3 here = agent->NextPosition();
        glm::vec3 way(0);
        bool isPushed = false;  // he gets through, however many stand behind it
        for (const auto& player : _playerList) {
            if (!player->_g3p || player->_g3p->IsDead) continue;
            const glm::vec3 place = player->GetPos(), touched = away(*agent, place, room + kShoulders),
                            off = away(*agent, place, wide);
            const bool keepsOff =  // it comes nearer where only that helps
                !monster->_isAttacking && off != glm::vec3(0) &&
                CanAttack(*monster->_monsterData, place, MoveAlongGround(here, here + off));
            way += keepsOff ? off : touched;
            isPushed = isPushed || touched != glm::vec3(0);
        }
        for (const Npc& other : _activeNpcList) {
            if (isPushed || other == monster || !other->_navMeshAgent || !other->_navMeshAgent->IsEnabled())
                continue;
            const glm::vec3 off =
                away(*agent, other->_navMeshAgent->NextPosition(), room + other->BodyRadius()) / 2.0f;
            way += off + glm::vec3(off.z, 0, -off.x);  // aside, too, or they queue before him
        }
        const float length = glm::length(way);
        if (length < 0.001f) continue;
        monster->MoveBy(way * std::min(1.0f, kHaste * dt / length));
    }
}

void Manager::SetPause(bool value) {
    _isPause = value;
    if (value) _syncList.clear();
    for (const Npc& monster : _activeNpcList) {
        const Agent agent = monster->_navMeshAgent;
        if (!agent || !agent->IsEnabled()) continue;  // it is dead
        if (value) monster->InitState();
        agent->stopped = value;
    }
}

void Manager::AddSyncInfo(Sync record) {
    if (!_isSetup) return;
    const auto later = std::ranges::upper_bound(_syncList, record->_frame, {}, &SyncInfo::_frame);
    _syncList.insert(later, std::move(record));
}

// What one record leads to may be due at once as well.
void Manager::ApplySyncFrameEvent() {
    while (!_syncList.empty() && _syncList.front()->_frame <= _gameFrame) {
        const Sync record = _syncList.front();
        _syncList.erase(_syncList.begin());
        if (const Npc monster = GetLiveNpc(record->_uid)) Apply(record, *monster);
    }
}

void Manager::Apply(const Sync& record, NPC& monster) {
    using enum eSyncFrameEvent;
    switch (record->_type) {
        case state:
            return monster.SetState(record);
        case move:
        case attack:
        case dead:
            return monster.SyncFrameState(record->_type, record);
        case destroy:
            return DeactiveNPC(record->_uid);
        case stage_end:
            return ClearStage();
        case create:  // it is there already
        case stage_start:
            return;
    }
}

// ---- who takes part ----

void Manager::ActiveNPC(int uid) {
    const auto found = std::ranges::find(_npcList, uid, [](const auto& monster) { return monster->_uid; });
    if (found == _npcList.end() || (*found)->_navMeshAgent) return;
    _waitNpcList.push_back(found->get());
    (*found)->LinkModelToAgent(GetNavMesh());
    (*found)->InitState();
}

void Manager::DeactiveNPC(int uid) {
    const auto is = [uid](const Npc& monster) { return monster->_uid == uid; };
    for (auto* list : {&_activeNpcList, &_waitNpcList}) {
        const auto found = std::ranges::find_if(*list, is);
        if (found == list->end()) continue;
        const Npc monster = *found;
        list->erase(found);
        std::erase_if(_syncList, [uid](const Sync& record) { return record->_uid == uid; });
        const Agent agent = monster->_navMeshAgent;
        monster->UnLinkModelToAgent();
        ReleaseNavMesh(agent);
        return;
    }
}

Manager::Npc Manager::GetLiveNpc(int uid) const {
    for (const auto* list : {&_activeNpcList, &_waitNpcList})
        for (const Npc& monster : *list)
            if (monster->_uid == uid) return monster;
    return nullptr;
}

Manager::Npc Manager::GetBossNpc() const {
    const auto found = std::ranges::find_if(
        _npcList, [](const auto& monster) { return monster->_monsterData && monster->_monsterData->isBoss; });
    return found == _npcList.end() ? nullptr : found->get();
}

Player* Manager::GetPlayer(int index) const {
    return index >= 0 && index < static_cast<int>(_playerList.size()) ? _playerList[index].get() : nullptr;
}

// ---- the agents they walk with ----

void Manager::CreateNavMeshPool() {
    constexpr int kCount = 20;
    if (!_navRoot) _navRoot = Create("navRoot");
    for (int i = 0; i < kCount; ++i) {
        const auto object = Create("navAgent_" + std::to_string(i), _navRoot);
        object->SetActive(false);
        const auto agent = object->Add<NavAgent>();
        agent->radius = 1;
        agent->height = 4;
        agent->turnSpeed = 720;
        _navMeshAgentPool.push_back(agent);
    }
}

Manager::Agent Manager::GetNavMesh() {
    if (_navMeshAgentPool.empty()) CreateNavMeshPool();
    const Agent agent = _navMeshAgentPool.front();
    _navMeshAgentPool.erase(_navMeshAgentPool.begin());
    return agent;
}

void Manager::ReleaseNavMesh(const Agent& agent) {
    if (!agent) return;
    agent->SetEnabled(false);
    agent->Owner().SetActive(false);
    _navMeshAgentPool.push_back(agent);
}

}  // namespace PVE
