// A raid: the players of a room together against the monsters of a map, stage by stage.
//
// The server decides all that counts. One client, the host, thinks for the monsters and tells the server.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "client/match/game_mode.h"
#include "client/net/protocol/return_type.h"

enum class ItemFuncType : int;
class SoundObject;
namespace MapTool::DataV2 {
struct StageData;
}
namespace QivServerCommon::GameProtocol {
struct ANS_GET_DROP_ITEM;
struct ANS_PLAYER_REVIVAL;
struct RaidSnapshotInfo;
struct RaiderSnapshotInfo;
struct SYNC_MONSTER_DIE;
struct SYNC_STAGE_GET_ITEM;
struct SYNC_STAGE_LIST_INFO;
}  // namespace QivServerCommon::GameProtocol

namespace PVE {

enum class RaidResapwnType : std::uint8_t { eGameOver, eCashCoin };

class PVEMode : public GameMode {
public:
    static constexpr int cStartPvePoint = 1000;
    using OnRevival = engine::Handler<eReturnType, int, int>;  // and: what was asked, the coins left

    static PVEMode* Current();  // none outside a raid

    // Who takes part and who leads, from the start of the match on. Both change already while it loads.
    static QivServerCommon::GameProtocol::SYNC_STAGE_LIST_INFO& _ansSYNC_STAGE_LIST_INFO();
    static void FUNC_SYNC_CHANGE_HOST(Hub& hub, const Push& push);
    static void FUNC_SYNC_PLAYER_OUT(Hub& hub, const Push& push);

    void AddGamePlayerComponent(engine::SceneObject& object) override;
    engine::Owned<Game3rdPlayer> Create3rdPlayer() override;
    bool HasTeams() const override { return false; }
    using GameMode::Create3rdPlayer;
    void Initialize() override;
    void EnterWorld() override;
    void ExitWorld() override;
    void Update() override;
    void DownloadResource(const QivData::MapInfoTable::Info& map) override;
    void RegisterPacketMessages() override;

    // ---- the host's decisions about monsters; from others they go nowhere ----

    bool IsHost() const;
    void SendMoveMonster(int uid, const glm::vec3& from, const glm::vec3& to);
    void SendMonsterState(int uid, std::int16_t state);
    void SendMonsterAttack(int uid, const std::string& ukey);

    // ---- players ----

    void RequestPlayerRevival(RaidResapwnType respawnType, OnRevival onResult);
    void GiveUpRevival();                                 // for good: from now on he watches the others
    std::vector<Player> GetUserRank() const;              // the best first
    bool SendGetGameConsumable(int uid, int points = 0);  // false while he is taking something else
    bool HasMonsters() const override { return true; }
    std::vector<std::int16_t> CheckAIBomb(int attacker, const WEAPONINFO& wi,
                                          const glm::vec3& Expos) override;
    void SendKnifeAttack(Game3rdPlayer& sender, int attackType, int weaponIndex, int hitCharIndex,
                         int hitNode, const glm::vec3& shotDir) override;

    // ---- pushes ----

    void OnMsgSCReplicationInfo(Hub& hub, const Push& push) override;
    void OnSYNC_REMOVE_DROP_ITEM(Hub& hub, const Push& push) override;
    void OnMsgSCDie(Hub& hub, const Push& push) override;
    void OnRecevieSetPlayerOut(int charIndex) override;
    void OnRecevieSetRespawn(int charIndex, const glm::vec3& vPos, float superModeTime) override;
    void OnRecevieSetDie(int charIndex, int killerIndex, int killWeaponIndex, int hitNode) override;
    void OnRecevieSetGameReplicationInfo(int type, int value1, int value2) override;
    void OnReceiveGameEnd(int winTeam) override;
    void OnReceiveIntrusionLoadingEnd(const std::string& answer) override;

    int StageReady(float waitTime, int startStageID);  // answers as the manager does
    void StageStart();
    int StageEnd(int NextStageID);  // and what comes next; after 0 the match ends
    void DamageUpdate(int uid, int charIndex, int damage, const std::vector<std::uint8_t>& hitList,
                      int monsterHp);  // -1: it is not known

    // What a stage is about: texts and a mark. False if it can't be said.
    static bool GetStageInfoMessage(const MapTool::DataV2::StageData& stage, int& titleID, int& messageID,
                                    std::string& iconName);

private:
    using StageData = MapTool::DataV2::StageData;

    void CreateModels();
    int MapSetup(int startStageID);
    void OpenGates(int startStageID);
    void SpawnPlayers();
    void ShowArms();  // the local player's
    void PlayMusic();
    void ApplyRaidSnapshot(const QivServerCommon::GameProtocol::RaidSnapshotInfo& now);
    void ApplyRaidSnapshot(const QivServerCommon::GameProtocol::RaiderSnapshotInfo& raider,
                           const QivServerCommon::GameProtocol::RaidSnapshotInfo& now);
    void RestoreWeapons(const std::vector<QivServerCommon::GameProtocol::ANS_GET_DROP_ITEM>& weapons,
                        eEquipSlot held);
    void OnCutSceneEnd();
    void SendGameFrame(float dt);
    void OnRevivalAnswer(const QivServerCommon::GameProtocol::ANS_PLAYER_REVIVAL& answer);
    void OnPlayerRevival(int charIndex);

    // ---- who has fallen for good watches the others ----

    void ObserveAfterDeath(const Player& killer) override;

    // ---- monsters, and what lies about ----

    void OnMonsterDie(const QivServerCommon::GameProtocol::SYNC_MONSTER_DIE& push);
    void OnStageGetItem(const QivServerCommon::GameProtocol::SYNC_STAGE_GET_ITEM& push);
    void RemoveItem(int uid);
    void SpendPoints(int points) override;
    void HealEffect(int playerIndex, int changeValue);
    void AmmoPackEffect(int playerIndex);

    // ---- the HUD ----

    void StageChangeUI(int stageID);  // 0: none
    void ShowStageStartUi(const StageData& stage);
    void ResetScoreBoard();
    void InitScoreBoardUi(const StageData& stage);
    void UpdateScoreBoardGoalKil(int killCount);
    void UpdateScoreBoardTeamKillCount(int myKillCount, int allKillCount);  // below 0: as it was
    void UpdateRanks();
    void CheckBossStage(const StageData& stage);
    void ShowBossHPUi(int curHP, int maxHP);
    void HideBossHPUi();
    void ShowHitUi(int characterIndex, int attackerIndex, int damage);
    void ShowReviveMenuUi(float dieWaitTime);

    float _updateSendingTime = 0, _lastSendingTime = 0;  // of the stage's clock, to the server
    OnRevival _onReciveRevivalPlayer;                    // of the last one who asked
    bool _isEliminated = false;                          // he only watches
    engine::Ref<SoundObject> _music;
};

}  // namespace PVE
