// Manages the zombies of a map: it creates them, wave by wave, and passes on to them what the server decides.
//
// The server decides which zombies come, who is hurt and who dies, so that all clients have the same zombies.
#pragma once

#include <glm/vec3.hpp>
#include <map>
#include <string>
#include <vector>

#include "engine/scene/component.h"

namespace QivServerCommon::GameProtocol {
struct Monster_Info;
struct Monster_Pick_Info;
}  // namespace QivServerCommon::GameProtocol
class ABRSamZacoZombie;
class ABRSupply;
class AIZombieBase;
class StrategicPoint;

class AIManager : public engine::Component {
public:
    template <class T>
    using Ref = engine::Ref<T>;
    using Zombie = Ref<AIZombieBase>;
    using Monster_Info = QivServerCommon::GameProtocol::Monster_Info;
    using Monster_Pick_Info = QivServerCommon::GameProtocol::Monster_Pick_Info;

    std::vector<Ref<StrategicPoint>> _SpawnList;  // spawn points; messages contain their indices
    Ref<engine::SceneObject> PathRoot;            // the parent of all way points
    HAS_FIELDS(AIManager)
    AIManager();
    ~AIManager() override;

    static Ref<AIManager> Instance();  // null if the map has no manager
    static int& CurrentRound();        // from 1; 0 before the first round

    void Init();
    void OnExitWorld();

    // ---- waves ----

    engine::Coroutine DoOneRound(std::vector<Monster_Info> announcedZombies);
    engine::Coroutine Round(int waveIndex, float timeLimit, bool isLastWave) {
        return RunWave(waveIndex, timeLimit, isLastWave);
    }
    engine::Coroutine RunWave(int waveID, float timeLimit, bool isLastWaveOfRound);
    void SpawnAI(int uid, int zombieTypeID, int spawnIndex, int targetPlayer);
    void SpawnAI(int uid, int zombieTypeID, int spawnIndex);

    int remainEnemy = 0;                             // announced zombies that aren't dead yet
    float MultiZombieHP = 1, MultiZombieAttack = 1;  // factors for the zombies' health and damage

    // ---- decisions of the server ----

    void OnZombieGotDamage(int ZombieUID, int Attacker, int Damage, int RemainHP, int WeaponIndex);
    void OnDieZombie(int ZombieUID);
    void ChangeMonsterPic(const std::vector<Monster_Pick_Info>& infs) { ChangeTargets(infs); }
    void ChangeTargets(const std::vector<Monster_Pick_Info>& newTargets);
    void SetPos(int UID, float x, float y, float z, float _time);

    // ---- zombies ----

    const std::map<int, Zombie>& GetZombieDict() const { return EnemyList; }
    Zombie GetZombieByUID(int UID) const;
    void RemoveZombie(int UID, int ZombieType);
    void RemoveAllZombie();

    // ---- way points: null if the map has none ----

    Ref<StrategicPoint> GetMostShortPosition(const glm::vec3& pos) const;
    Ref<StrategicPoint> FindNearestWayPoint(const glm::vec3& position) const;
    Ref<StrategicPoint> GetRandomPos() const;

    // ---- supplies that appear with a wave ----

    static void AddRoundStartObject(int showRound, const Ref<ABRSupply>& target);
    static void RemoveSupply(int index);

    // ---- comma-separated lists ----

    static void StringToUniqueIntList(const std::string& st, std::vector<int>& res, bool isUnique);
    static std::vector<std::string> StringToStringList(const std::string& st);
    static void IntListToString(const std::vector<int>& Lis, std::string& res);

private:
    void OnCreated() override;
    void CollectWayPointsAndSpawnPoints();
    void ForgetZombies();
    void ChooseMapVariant();
    bool AddToWaves(int round, const std::vector<Monster_Info>& monsters);
    engine::Coroutine WaitForEndOfWave(float timeLimit);
    static void ShowSupplies(int waveNumber);
    void SpawnWave(std::vector<Monster_Info> zombies);
    engine::Coroutine SpawnZombies(int zombieTypeID, int count, std::vector<int> spawnPoints);
    void SpawnZombieOrGroup(int zombieTypeID, int spawnPoint);
    void AnnounceAndSpawn(int zombieTypeID, int spawnPoint);
    Zombie PrepareZombie(int uid, int zombieTypeID);
    void StartZombie(const Zombie& zombie, int spawnIndex);
    void JoinOrStartGroup(ABRSamZacoZombie& zombie);

    std::map<int, Zombie> EnemyList;  // by uid
    std::map<int, Ref<StrategicPoint>> Spawns;
    std::vector<Ref<StrategicPoint>> Paths;                                   // way points
    std::map<int, std::map<int, std::vector<Monster_Info>>> RoundInfomation;  // by round and wave
    int udx = 0;       // uid of the next zombie that this client announces itself
    int ZacoIDX = -1;  // uid of the leader whose group still needs members
};
