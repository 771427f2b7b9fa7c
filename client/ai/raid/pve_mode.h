// The match mode of a raid: the players of a room fight together against the monsters of a map, stage by
// stage.
//
// The server decides about damage, deaths, items and the end of stages. The client of one player, the host,
// decides where monsters go and whom they attack, and reports that to the server.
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
struct AIGameUserData;
struct ANS_GET_DROP_ITEM;
struct ANS_PLAYER_REVIVAL;
struct RaidSnapshotInfo;
struct RaiderSnapshotInfo;
struct SYNC_MONSTER_ATTACK_PLAYER;
struct SYNC_MONSTER_DIE;
struct SYNC_STAGE_GET_ITEM;
struct SYNC_STAGE_LIST_INFO;
}  // namespace QivServerCommon::GameProtocol

namespace PVE {

// What a dead player has decided: to give up, or to pay a coin for his revival.
enum class RaidResapwnType : std::uint8_t { eGameOver, eCashCoin };

class PVEMode : public GameMode {
public:
    static constexpr int cStartPvePoint = 1000;
    using OnRevival = engine::Handler<eReturnType, int, int>;  // result, RaidResapwnType, coins left

    static PVEMode* Current();  // null outside a raid

    // What the server has sent about the raid's stages, players and host.
    static QivServerCommon::GameProtocol::SYNC_STAGE_LIST_INFO& _ansSYNC_STAGE_LIST_INFO();
    // Players can leave and the host can change while the match still loads, so these two handlers are
    // registered before it starts.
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

    // ---- decisions about monsters: only the host's client sends them ----

    bool IsHost() const;  // whether the local player is the host
    void SendMoveMonster(int uid, const glm::vec3& from, const glm::vec3& to);
    void SendMonsterState(int uid, std::int16_t state);
    void SendMonsterAttack(int uid, const std::string& ukey);

    // ---- players ----

    void RequestPlayerRevival(RaidResapwnType respawnType, OnRevival onResult);
    void GiveUpRevival();
    std::vector<Player> GetUserRank() const;             // sorted by score, the best first
    bool SendGetGameConsumable(int uid, int price = 0);  // false while another pickup is pending
    bool HasMonsters() const override { return true; }
    std::vector<std::int16_t> CheckAIBomb(int attacker, const WEAPONINFO& weapon,
                                          const glm::vec3& explosion) override;
    void SendKnifeAttack(Game3rdPlayer& sender, int attackType, int weaponIndex, int hitCharIndex,
                         int hitNode, const glm::vec3& shotDir) override;

    // ---- pushes ----

    void OnMsgSCReplicationInfo(Hub& hub, const Push& push) override;
    void OnSYNC_REMOVE_DROP_ITEM(Hub& hub, const Push& push) override;
    void OnMsgSCDie(Hub& hub, const Push& push) override;
    void OnRecevieSetPlayerOut(int charIndex) override;
    void OnRecevieSetRespawn(int charIndex, const glm::vec3& position, float protectionTime) override;
    void OnRecevieSetDie(int charIndex, int killerIndex, int killWeaponIndex, int hitNode) override;
    void OnRecevieSetGameReplicationInfo(int type, int value1, int value2) override;
    void OnReceiveGameEnd(int winningTeam) override;
    void OnReceiveIntrusionLoadingEnd(const std::string& answer) override;

    int StageReady(float waitTime, int startStageID);  // returns a Manager::Result
    void StageStart();
    int StageEnd(int NextStageID);  // returns a Manager::Result, or -1 after the last stage
    void DamageUpdate(int monsterUid, int attackerIndex, int damage,
                      const std::vector<std::uint8_t>& hitBoxes, int healthLeft) {
        OnMonsterHit(monsterUid, attackerIndex, damage, hitBoxes, healthLeft);
    }

    static bool GetStageInfoMessage(const MapTool::DataV2::StageData& stage, int& titleID, int& messageID,
                                    std::string& iconName);

private:
    using StageData = MapTool::DataV2::StageData;
    static constexpr int kUnchanged = -1;  // for UpdateScoreBoardTeamKillCount()

    // Readable names for functions of the base class GameMode, whose own names don't say what they do.
    void ShowHud() { SetGameHudRootAlpha(true, /*duration=*/0); }
    void HideHud() { SetGameHudRootAlpha(false, /*duration=*/0); }
    void StartCountdown(float seconds) { OnRecevieSetRoundStartReady(seconds); }
    // Does everything that StartCountdown() does, such as removing old items from the map, but without a
    // countdown.
    void PrepareMapWithoutCountdown() { StartCountdown(0); }
    void ConfirmPickup(int itemUid) { FinishPickup(itemUid, /*isGranted=*/true); }
    void RefusePickup(int itemUid) { FinishPickup(itemUid, /*isGranted=*/false); }
    Player FindPlayer(int index) const { return Get3rdPlayer(index); }
    void StartDeathCamera(const Player& killer) { StartDieCamera(killer); }
    void SpawnPlayer(int playerIndex, const glm::vec3& position, float protectionTime) {
        OnRecevieSetRespawn(playerIndex, position, protectionTime);
    }

    struct RaidPushHandlers;  // unpack the server's messages, and call the functions below
    void SubscribeToStagePushes();
    void SubscribeToMonsterPushes();
    void SubscribeToItemPushes();

    void AddPlayer(const QivServerCommon::GameProtocol::AIGameUserData& user);
    void CreateModels();
    void SetUpLocalPlayer(const Player& player);
    int MapSetup(int startStageID);
    void RestoreGates(int startStageID);
    void SpawnPlayers();
    void ShowArms();
    void PlayMusic();
    int ContinueWithStage(int stageID);
    void PlayCutSceneOf(int stageID);
    void OnCutSceneEnd();
    void StartBossFight();
    void StopMusicForGood();
    void SendGameFrame(float dt);

    // ---- joining a running raid ----

    void ApplyRaidSnapshot(const QivServerCommon::GameProtocol::RaidSnapshotInfo& raid);
    bool RestoreStage(const QivServerCommon::GameProtocol::RaidSnapshotInfo& raid);
    void RestoreHud(const QivServerCommon::GameProtocol::RaidSnapshotInfo& raid);
    void ApplyPlayerSnapshot(const QivServerCommon::GameProtocol::RaiderSnapshotInfo& snapshot,
                             const QivServerCommon::GameProtocol::RaidSnapshotInfo& raid);
    void RestoreLocalPlayer(const QivServerCommon::GameProtocol::RaiderSnapshotInfo& snapshot,
                            const QivServerCommon::GameProtocol::RaidSnapshotInfo& raid);
    void RestoreOwnScore(int kills, bool hasPaidForBox);
    void RemovePlayersWhoLeft(
        const std::vector<QivServerCommon::GameProtocol::RaiderSnapshotInfo>& remainingPlayers);
    void RespawnLocalPlayer(const QivServerCommon::GameProtocol::RaiderSnapshotInfo& snapshot,
                            const QivServerCommon::GameProtocol::RaidSnapshotInfo& raid);
    void RespawnFromSnapshot(const QivServerCommon::GameProtocol::RaiderSnapshotInfo& snapshot);
    void RestoreWeapons(const std::vector<QivServerCommon::GameProtocol::ANS_GET_DROP_ITEM>& weapons,
                        eEquipSlot activeSlot);
    void GiveWeapon(const QivServerCommon::GameProtocol::ANS_GET_DROP_ITEM& weapon);

    // ---- death and revival ----

    void OnRevivalAnswer(const QivServerCommon::GameProtocol::ANS_PLAYER_REVIVAL& answer);
    void OnPlayerRevival(int charIndex);
    void ObserveAfterDeath(const Player& killer) override;
    void ShowPlayerDeath(int playerIndex, int killerWeaponID, int hitBoxType);
    void EndControlOfCharacter(const Player& localPlayer, int killerWeaponID);
    void ObserveRespawnedPlayer(int playerIndex);
    void OnLocalPlayerRespawned(const glm::vec3& position, float protectionTime);

    // ---- monsters and items ----

    std::vector<std::int16_t> ReportExplosionHits(const WEAPONINFO& weapon, const glm::vec3& explosion);
    void OnMonsterHit(int monsterUid, int attackerIndex, int damage,
                      const std::vector<std::uint8_t>& hitBoxes, int healthLeft);
    void OnMonsterAttackPlayer(const QivServerCommon::GameProtocol::SYNC_MONSTER_ATTACK_PLAYER& push);
    void OnMonsterDie(const QivServerCommon::GameProtocol::SYNC_MONSTER_DIE& push);
    void OnBoxRefilled(int stageID, int itemUid);
    void OnItemTaken(const QivServerCommon::GameProtocol::SYNC_STAGE_GET_ITEM& push);
    void ApplyItemEffect(int finderIndex, ItemFuncType effect, int newHealth);
    void PlayPickupSound(const char* sound, int finderIndex);
    void RemoveItem(int uid);
    void SpendPoints(int points) override;
    void HealEffect(int playerIndex, int changeValue) { HealPlayer(playerIndex, changeValue); }
    void HealPlayer(int playerIndex, int newHealth);
    void AmmoPackEffect(int playerIndex) { RefillGuns(playerIndex); }
    void RefillGuns(int playerIndex);

    // ---- the HUD ----

    void StageChangeUI(int stageID);  // 0 clears what the HUD shows of a stage
    void ShowStageStartUi(const StageData& stage);
    void ResetScoreBoard();
    void InitScoreBoardUi(const StageData& stage) { ShowGoals(stage); }
    void ShowGoals(const StageData& stage);
    void UpdateScoreBoardGoalKil(int killCount);
    void ShowKillsInStage(int kills) { UpdateScoreBoardGoalKil(kills); }
    // A number that is kUnchanged stays as it is on the HUD.
    void UpdateScoreBoardTeamKillCount(int myKillCount, int allKillCount);
    void ShowOwnKills(int kills) { UpdateScoreBoardTeamKillCount(kills, kUnchanged); }
    void ShowTeamKills(int kills) { UpdateScoreBoardTeamKillCount(kUnchanged, kills); }
    void UpdateRanks();
    void CheckBossStage(const StageData& stage) { UpdateBossHealthBar(stage); }
    void UpdateBossHealthBar(const StageData& stage);
    void ShowBossHealth(int health);
    void ShowBossHPUi(int curHP, int maxHP);
    void HideBossHPUi();
    void ShowHitUi(int characterIndex, int attackerIndex, int damage);
    void ShowReviveMenuUi(float dieWaitTime);

    float _updateSendingTime = 0;  // seconds that the match has run
    float _lastSendingTime = 0;    // the value of _updateSendingTime at which the next report is due
    OnRevival _onReciveRevivalPlayer;
    bool _isEliminated = false;  // the local player is dead and only observes the others
    engine::Ref<SoundObject> _music;
};

}  // namespace PVE
