// The world of a raid: its stages, its monsters, the clock of the stage, and what is to happen when.
//
// Monsters are made once for all stages; a stage switches its own on. One client, the leader's, thinks for
// them; what it decides comes back from the server to everybody, a little ahead of its time, and waits here
// for it.
#pragma once

#include <functional>
#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>
#include <string>
#include <vector>

#include "client/ai/raid/sync_info.h"
#include "client/ai/raid/sync_object.h"
#include "client/core/singleton.h"
#include "client/data/tables/map_data_manager.h"

namespace QivServerCommon::GameProtocol {
struct BoxInfo;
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

    enum Result : int { kDone, kNoSuchStage, kNoSuchMapData };
    static constexpr int kClosedBoxItemId = 1210000003;  // the item that all look like until they are open

    Manager();
    ~Manager() override;

    // ---- a match, and its stages ----

    void Init();
    int Setup(int startStageID, const std::vector<StageInfo>& stages,
              const std::vector<engine::Ref<Game3rdPlayer>>& players);
    int StageChange(int stageID);
    void ApplySnapshot(const QivServerCommon::GameProtocol::RaidSnapshotInfo& now);  // who comes late
    void Update(float dt);
    void SetPause(bool value);
    void Release();

    const StageInfo* GetStageInfoByID(int id) const;
    const StageData* playingStageData() const { return _playingStageData; }
    const StageInfo* playingStageInfo() const { return _playingStageInfo; }
    std::pair<int, int> StageProgress() const;  // the stage that is played, from 1, and how many there are
    float StageTime() const { return _gameFrame - _stageStartTime; }  // of this stage, in seconds
    float ExtraSightRange() const;  // so much farther than usual monsters find players, in metres

    float _gameFrame = 0;  // the stage's clock, in seconds

    // ---- what is to happen ----

    void AddSyncInfo(Sync record);

    // ---- who is there ----

    void ActiveNPC(int uid);
    void DeactiveNPC(int uid);
    Npc GetLiveNpc(int uid) const;  // who takes part, or does from the next update on: no sleepers
    const std::vector<Npc>& GetLiveNpcList() const { return _activeNpcList; }
    Npc GetBossNpc() const;
    Player* GetPlayer(int index) const;
    const PlayerList& Players() const { return _playerList; }

    // ---- places and things ----

    bool GetSpawnPoint(eSpawnType type, int index, glm::vec3& position) const;
    void ClearSpawnArea(const glm::vec3& place);         // for somebody who comes back there
    glm::quat GetLookRot(const glm::vec3& place) const;  // from there to the monsters
    void ActiveInteractItem(int stageID, int uid, int getCost);
    void MonsterDropItem(int uid, const glm::vec3& position);

    std::function<void(int uid, int id, const glm::vec3& position)> onCreateFieldItem;
    std::function<void(int stageID, int spawnIndex, const glm::vec3& position, const glm::quat& rotation,
                       const std::string& modelName)>
        onCreateInteractItem;
    std::function<void(int stageID, int spawnIndex, int uid, int id, int getCost)> onInteractItemActive;

private:
    using Agent = engine::Ref<engine::NavAgent>;

    void MakeStaticNpcs(const StageInfo& stage);
    void MakeStaticItems(const StageInfo& stage);
    void ClearStage();
    void AddPlayer(const StageInfo& first, const engine::Ref<Game3rdPlayer>& player);
    void ActiveStaticItems(const StageInfo& stage, const StageData& data, int getCost);
    void ApplySyncFrameEvent();
    void Apply(const Sync& record, NPC& monster);
    void SeparateMonsters(float dt);
    void CreateNavMeshPool();
    Agent GetNavMesh();
    void ReleaseNavMesh(const Agent& agent);

    std::vector<Sync> _syncList;  // by time
    PlayerList _playerList;
    bool _isSetup = false, _isPause = true;
    std::vector<engine::Ref<engine::NavObstacle>> _navMeshObstaclePool;
    std::vector<engine::Owned<NPC>> _npcList;  // of every stage
    std::vector<Npc> _activeNpcList;
    std::vector<Npc> _waitNpcList;  // take part from the next update on
    engine::Ref<engine::SceneObject> _navRoot;
    std::vector<Agent> _navMeshAgentPool;  // free ones
    std::vector<StageInfo> _stageInfoList;
    const StageInfo* _playingStageInfo = nullptr;
    const StageData* _playingStageData = nullptr;
    float _stageStartTime = 0;  // by its clock
};

}  // namespace PVE
