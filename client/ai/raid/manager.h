// The stages, the monsters and the clock of a raid.
//
// All monsters of a raid are created at its beginning, and each stage activates its own. The host's client
// decides what the monsters do. The server sends its decisions to all clients a little ahead of time, and
// the manager keeps them until they are due, so that monsters do the same on all clients.
#pragma once

#include <functional>
#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>
#include <optional>
#include <string>
#include <vector>

#include "client/ai/raid/sync_info.h"
#include "client/ai/raid/sync_object.h"
#include "client/core/singleton.h"
#include "client/data/tables/map_data_manager.h"

namespace QivServerCommon::GameProtocol {
struct BoxInfo;
struct MonsterInfo;
struct MonsterSnapshotInfo;
struct RaidSnapshotInfo;
struct StageInfo;
}  // namespace QivServerCommon::GameProtocol
namespace engine {
class NavAgent;
class NavObstacle;
class SceneObject;
}  // namespace engine

namespace PVE {

class NPC;

class Manager : public Singleton<Manager> {
public:
    using StageInfo = QivServerCommon::GameProtocol::StageInfo;
    using BoxInfo = QivServerCommon::GameProtocol::BoxInfo;
    using StageData = MapTool::DataV2::StageData;
    using eSpawnType = MapTool::eSpawnType;
    using Npc = engine::Ref<NPC>;

    enum Result : int { kSuccess, kNoSuchStage, kNoSuchMapData };
    static constexpr int kClosedBoxItemId = 1210000003;  // All closed boxes look like this item.

    Manager();
    ~Manager() override;

    // ---- the raid and its stages ----

    void Init();
    Result Setup(int startStageID, const std::vector<StageInfo>& stages,
                 const std::vector<engine::Ref<Game3rdPlayer>>& players);
    Result StageChange(int stageID) { return StartStage(stageID); }
    Result StartStage(int stageID);  // replaces the current stage
    void ApplySnapshot(const QivServerCommon::GameProtocol::RaidSnapshotInfo& raid);
    void Update(float dt);
    void SetPause(bool isPaused);
    void Release();

    const StageInfo* GetStageInfoByID(int id) const;
    const StageData* playingStageData() const { return _playingStageData; }
    const StageInfo* playingStageInfo() const { return _playingStageInfo; }
    // Returns the current stage's number, counted from 1, and how many stages there are.
    std::pair<int, int> StageProgress() const;
    float Now() const { return _gameFrame; }                     // seconds on the stage's clock
    float StageTime() const { return Now() - _stageStartTime; }  // seconds since the stage began
    float ExtraSightRange() const;  // metres that are added to the sight range of all monsters

    float _gameFrame = 0;  // the stage's clock, in seconds

    // ---- decisions about monsters, which are queued until their time has come ----

    void AddSyncInfo(HostDecision record) { QueueDecision(std::move(record)); }
    void QueueDecision(HostDecision decision);
    void QueueMove(int uid, float startTime, const glm::vec3& from, const glm::vec3& to);
    void QueueAction(int uid, std::int16_t action);  // a value of MonsterAction

    // ---- monsters and players ----

    void ActiveNPC(int uid) { ActivateMonster(uid); }
    void DeactiveNPC(int uid) { DeactivateMonster(uid); }
    void ActivateMonster(int uid);
    void DeactivateMonster(int uid);
    Npc GetLiveNpc(int uid) const;  // null unless the monster is active
    const std::vector<Npc>& GetLiveNpcList() const { return _activeNpcList; }
    Npc GetBossNpc() const;
    Player* GetPlayer(int index) const;
    const PlayerList& Players() const { return _playerList; }

    // ---- spawn points and items ----

    // Finds a spawn point of the current stage. If there is none, sets `position` to zero and returns false.
    bool GetSpawnPoint(eSpawnType type, int index, glm::vec3& position) const;
    std::optional<glm::vec3> FindSpawnPoint(eSpawnType type, int index) const;
    void ClearSpawnArea(const glm::vec3& position);
    glm::quat GetLookRot(const glm::vec3& position) const { return SpawnRotation(position); }
    glm::quat SpawnRotation(const glm::vec3& position) const;
    void ActiveInteractItem(int stageID, int uid, int getCost) { RefillBox(stageID, uid, getCost); }
    void RefillBox(int stageID, int itemUid, int price);
    void MonsterDropItem(int uid, const glm::vec3& position);

    std::function<void(int uid, int id, const glm::vec3& position)> onCreateFieldItem;
    std::function<void(int stageID, int spawnIndex, const glm::vec3& position, const glm::quat& rotation,
                       const std::string& modelName)>
        onCreateInteractItem;
    std::function<void(int stageID, int spawnIndex, int uid, int id, int getCost)> onInteractItemActive;

private:
    using Agent = engine::Ref<engine::NavAgent>;

    void MakeStaticNpcs(const StageInfo& stage) { CreateMonsters(stage); }
    void CreateMonsters(const StageInfo& stage);
    void MakeNpc(const StageData& stage, const QivServerCommon::GameProtocol::MonsterInfo& info);
    void MakeStaticItems(const StageInfo& stage) { CreateLootBoxes(stage); }
    void CreateLootBoxes(const StageInfo& stage);
    void DeactivateAllMonsters();
    void PlaceClosedBox(int stageID, const MapTool::SpawnPointData& point, const std::string& model);
    void AddPlayer(const StageInfo& firstStage, const engine::Ref<Game3rdPlayer>& character);
    void ApplyMonsterSnapshot(const QivServerCommon::GameProtocol::MonsterSnapshotInfo& snapshot,
                              NPC& monster);
    void ActiveStaticItems(const StageInfo& stage, const StageData& data, int getCost) const {
        EnableBoxes(stage, data, getCost);
    }
    void EnableBoxes(const StageInfo& stage, const StageData& data, int price) const;
    void ActivateItem(const StageInfo& stage, const StageData& data, int uid, int getCost) const;
    void ApplySyncFrameEvent() { CarryOutDueDecisions(); }
    void CarryOutDueDecisions();
    void ApplyDecision(const HostDecision& decision, NPC& monster);
    void SeparateMonsters(float dt);
    glm::vec3 SeparationOffset(const Npc& monster) const;
    glm::vec3 NearestMonsterPosition(const glm::vec3& position) const;
    void CreateNavMeshPool() { AddAgentsToPool(); }
    Agent GetNavMesh() { return TakeAgent(); }
    void ReleaseNavMesh(const Agent& agent) { ReturnAgent(agent); }
    void AddAgentsToPool();
    void DestroyAgentsAndObstacles();
    Agent TakeAgent();
    void ReturnAgent(const Agent& agent);

    std::vector<HostDecision> _syncList;  // queued decisions about monsters, sorted by time
    PlayerList _playerList;
    bool _isSetup = false, _isPause = true;
    std::vector<engine::Ref<engine::NavObstacle>> _navMeshObstaclePool;
    std::vector<engine::Owned<NPC>> _npcList;  // the monsters of all stages
    std::vector<Npc> _activeNpcList;
    std::vector<Npc> _waitNpcList;  // monsters that become active in the next update
    engine::Ref<engine::SceneObject> _navRoot;
    std::vector<Agent> _navMeshAgentPool;  // agents that no monster uses
    std::vector<StageInfo> _stageInfoList;
    const StageInfo* _playingStageInfo = nullptr;  // what the server has sent about the current stage
    const StageData* _playingStageData = nullptr;  // what the map's file contains about the current stage
    float _stageStartTime = 0;                     // on the stage's clock
};

}  // namespace PVE
