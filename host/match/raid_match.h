// A raid: all players fight together against monsters, in one stage after the other.
//
// The client of one player, the monster controller, moves the monsters and decides whom they attack. The
// server decides about all damage, the end of each stage, and revivals.
#pragma once

#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/raid_protocol.h"
#include "host/match/match.h"

namespace host {

class RaidMatch : public Match {
public:
    RaidMatch(ServerContext& server, Room& room);
    void SendPreloadInfo() override;
    int Progress() const override;
    void DeclineRejoin(Player& player) override;
    std::vector<game::PlayerLoadingInfo> LoadingInfoFor(Player& joiner) override;
    game::ANS_INTRUSION_LOADING_END Join(Player& player, int team) override;

    // ---- reports of clients ----
    void HandleClientFrame(Fighter& fighter, const game::UPDATE_GAME_FRAME& report);
    void HandlePong(Fighter& fighter, const game::UPDATE_PONG& report);
    void MoveMonster(Fighter& sender, const game::UPDATE_MONSTER_VELOCITY_ROTATION& report);
    void ChangeMonsterState(Fighter& sender, const game::UPDATE_MONSTER_CHANGE_STATE& report);
    void HandleMonsterAttack(Fighter& sender, const game::UPDATE_MONSTER_ATTACK_PLAYER& report);
    void Fire(Fighter& shooter, const game::UPDATE_FIRE& report) override;
    void HitMonsters(Fighter& attacker, const game::UPDATE_PLAYER_ATTACK_MONSTER& report);
    void PickUpSupply(Fighter& fighter, const game::UPDATE_STAGE_GET_ITEM& report);
    game::ANS_GET_DROP_ITEM PickUpWeapon(Fighter& fighter, const game::REQ_GET_DROP_ITEM& request) override;
    game::ANS_PLAYER_REVIVAL HandleRevivalDecision(Fighter& fighter, const game::REQ_PLAYER_REVIVAL& request);

private:
    using MonsterData = QivData::ZombieInfoTable::Info;
    using Supply = QivData::ConsumableInfo::Info;

    // Monsters and boxes have ids, by which messages identify them.
    struct Monster {
        const MonsterData* data = nullptr;
        int health = 0, damage = 0;
        glm::vec3 walkStart{}, walkEnd{};  // the monster's current walk, in a straight line
        double walkStartedAt = 0;
        int droppedBoxId = 0;                         // id of the box that the monster leaves behind; 0: none
        std::map<int, double> nextAttackAllowedAt{};  // by the victim's index
        bool isWhirling = false;  // a whirling boss walks faster, and hits everybody around it
    };
    struct SupplyBox {
        const Supply* supply = nullptr;
        glm::vec3 position{};
        bool isFull = false;
    };
    struct Stage {
        const MapTool::DataV2::StageData* data = nullptr;
        game::StageInfo info;  // the description for clients
        std::map<int, Monster> monsters;
    };
    // What the stages are filled with, and how strong the monsters are. This depends on the room's difficulty
    // and players.
    struct StageSetup {
        std::vector<const Supply*> supplies;
        std::vector<int> guns, launchers;  // item ids
        double monsterHealthFactor = 1, monsterDamageFactor = 1;
        double monsterFraction = 1;  // how many of the map's monsters appear
    };

    // ---- what this mode does differently ----
    void StartMatch() override;
    void SendPlayerList(const Fighter&) override {}  // the list of stages contains the players
    void OnFighterRemoved(int index) override;
    bool CanReviveWithItem() const override { return false; }
    void BroadcastDisconnect(const Fighter& fighter) override;
    void Equip(Fighter& fighter) override;
    void DealDamage(Fighter&, Fighter&, double, int, int) override {}  // players can't hurt each other
    void DieWithoutKiller(Fighter& victim) override;
    void CheckForWinner() override;
    bool EndsSoon() const override { return true; }
    std::optional<Winner> WinnerWithoutOpponents() const override;
    std::vector<int> VictoryStatisticIndices() const override { return {}; }
    int ScorePerExperiencePoint() const override { return kRaidScorePerExperiencePoint; }
    double LoserRewardFraction() const override;
    std::vector<Gift> PrizesFor(const Fighter& fighter, bool hasWon) const override;
    std::vector<const Fighter*> PlayersToRankAmong(const Fighter& fighter) const;
    int RankOf(const Fighter& fighter) const;
    bool WasImpossiblyFast() const;

    // ---- stages ----
    static constexpr int kNoSpawnPoint = -1;  // for a box that appears when its monster dies
    std::vector<const Supply*> BoxSupplies() const;
    std::vector<int> MainWeaponsNobodyHas() const;
    void AddStage(const MapTool::DataV2::StageData& data, const StageSetup& setup);
    void AddBoxAt(const MapTool::SpawnPointData& point, Stage& stage, const StageSetup& setup);
    int AddSupplyBox(int spawnPoint, const glm::vec3& position, Stage& stage, const StageSetup& setup);
    int AddGunBox(int spawnPoint, const glm::vec3& position, Stage& stage, const StageSetup& setup);
    const MonsterData* MonsterAt(const MapTool::SpawnPointData& point) const;
    void GiveBoxIfThirdMonster(Monster& monster, Stage& stage, const StageSetup& setup);
    void AddMonster(const MonsterData& data, const MapTool::SpawnPointData& point, Stage& stage,
                    const StageSetup& setup);
    static int FullHealthOf(const MonsterData& data, const StageSetup& setup);
    static void ShowHealthBarIfObjective(int monsterId, const MonsterData& data, int health, Stage& stage);
    const Stage& CurrentStage() const { return stages_[stageIndex_]; }
    void StartStage();
    void EndStage();
    void CheckTimeConditions();
    void EndSurvivalStage();
    bool IsStageClockPaused() const { return fighters_.empty(); }
    double ElapsedStageTime() const;  // seconds since the stage began, without pauses
    double TimeLeftToRevive() const;  // infinite if the players needn't survive the stage for a certain time
    bool IsMetByKill(const MapTool::StageClearConditionInfo& condition, int killedMonsterId) const;
    bool DoesKillClearStage(int killedMonsterId) const;

    // ---- players ----
    // Returns all fighters with their account ids, also the disconnected ones.
    std::vector<std::pair<std::int64_t, Fighter*>> AllFighters() const;
    game::SYNC_STAGE_LIST_INFO StagesAndPlayersFor(const Player& viewer);
    static game::RaiderSnapshotInfo RaiderSnapshot(const Fighter& fighter);
    game::MonsterSnapshotInfo MonsterSnapshot(int monsterId, const Monster& monster) const;
    game::RaidSnapshotInfo RaidSnapshot() const;
    void SetMonsterController(const Fighter& fighter);
    Fighter& AddReturningFighter(Player& player, int team);
    void ResumeStageClock();
    void SendOpenedBoxes(Player& player) const;
    bool IsAnybodyAlive() const;  // disconnected players count, too
    void RestoreHealth(Fighter& fighter) const;
    void HealAfterStage(Fighter& fighter);
    void SpawnAtStageStart(Fighter& fighter);
    glm::vec3 StartPosition(const Fighter& fighter) const;
    void ReviveOrOfferRevival(Fighter& fighter);
    void AddOwnPointsAndWeapons(Fighter& fighter, game::RaidSnapshotInfo& snapshot);

    // ---- death and revival ----
    static game::SYNC_DIE DeathMessage(const Fighter& fighter);
    void OfferRevival(Fighter& fighter);
    void RepeatRevivalTime(const Fighter& fighter);
    double SendRevivalTime(const Fighter& fighter) const;  // returns the seconds that are left to decide
    bool IsRevivalPossible(const Fighter& fighter) const;
    bool TryPayForRevival(Fighter& fighter);
    void GiveUpRevival(Fighter& fighter);
    void Revive(Fighter& fighter);
    // The client of `excluded` gets no message about the revival.
    void PlaceAtSafePosition(Fighter& fighter, const Player* excluded = nullptr);
    void BroadcastRevival(const Fighter& fighter, const Player* excluded);
    bool IsOccupied(const glm::vec3& position, const Fighter& fighter) const;
    float DistanceToNearestMonster(const glm::vec3& position) const;
    std::vector<glm::vec3> PossibleRevivalPositions(const Fighter& fighter) const;
    glm::vec3 RevivalPosition(const Fighter& fighter) const;

    // ---- monsters ----
    Monster* FindLivingMonster(int monsterId);  // in the current stage; null if it is dead
    glm::vec3 PositionOf(const Monster& monster) const;
    double SecondsToDodge(const Fighter& victim) const;
    bool CanReach(const Monster& monster, const glm::vec3& monsterPosition, const Fighter& victim) const;
    bool HasClearPath(const glm::vec3& monster, const glm::vec3& victim) const;
    void TryDamagePlayer(int monsterId, const glm::vec3& monsterPosition, Fighter& victim);
    void DamagePlayer(int monsterId, int monsterDamage, Fighter& victim);
    void BroadcastMonsterWalk(int monsterId, const Monster& monster);
    void BroadcastMonsterAttack(int monsterId, const Fighter& victim);
    // What one attack does to a monster.
    struct MonsterHit {
        std::int16_t damage = 0;             // sum of all pellets
        std::vector<std::uint8_t> hitBoxes;  // where each pellet has hit
    };
    static double DamageOfHit(const Fighter& attacker, const WeaponData& weapon, float distance, int hitBox);
    static int HitBoxOfPellet(const game::UPDATE_PLAYER_ATTACK_MONSTER& report, std::size_t pellet);
    std::map<int, MonsterHit> SumValidHitsByMonster(const Fighter& attacker, const WeaponData& weapon,
                                                    const game::UPDATE_PLAYER_ATTACK_MONSTER& report);
    void DamageMonstersByWeapon(Fighter& attacker, const game::UPDATE_PLAYER_ATTACK_MONSTER& report);
    void DamageMonstersByExplosion(Fighter& thrower, const std::vector<std::int16_t>& hitMonsters);
    void DamageMonsterByExplosion(Fighter& thrower, int monsterId);
    void RetryDamageAtNextExplosion(Fighter& thrower, int monsterId);
    void BroadcastMonsterDamage(const Fighter& attacker, int monsterId, int weaponId, const MonsterHit& hit,
                                int remainingHealth);
    void DamageMonster(Fighter& attacker, int monsterId, int weaponId, const MonsterHit& hit);
    glm::vec3 PlaceDroppedBox(const Monster& monster);  // returns the box's position
    void BroadcastMonsterDeath(int monsterId, int droppedBoxId, const glm::vec3& boxPosition);
    void CountMonsterKill(Fighter& attacker);

    // Monsters killed in all stages, which clients show as the score.
    int TotalKills() const { return score_[0]; }

    // ---- boxes ----
    SupplyBox* FindFullBoxInReach(int boxId, const Fighter& fighter);
    static int ApplySupply(const Supply& supply, Fighter& fighter);
    bool IsBoxOfMap(int boxId) const;  // not one that a monster has left
    bool IsBoxFull(int boxId) const;
    void BroadcastPickUp(int boxId, const Fighter& fighter, const Supply& supply, int shownValue);
    void SpendPointsOnFirstOpening(int boxId, Fighter& finder);
    void ScheduleRefill(int boxId, std::function<void()> refill);
    game::SYNC_ITEM_RESPAWN RefillMessage(int boxId) const;
    void RejectPickUp(const Fighter& fighter, int boxId) const;

    std::vector<Stage> stages_;
    std::size_t stageIndex_ = 0;
    double stageStartedAt_ = 0;
    double emptySince_ = 0;           // when the last player left; without players, the stage is paused
    int stageKills_ = 0;              // in the current stage
    std::map<int, SupplyBox> boxes_;  // boxes with supplies, by id; those with guns are in droppedWeapons_
    std::set<int> openedBoxes_;       // boxes of the map that were opened at least once
    int nextMonsterOrBoxId_;
    int monsterControllerIndex_ = 0;  // index of the player whose client moves the monsters
};

}  // namespace host
