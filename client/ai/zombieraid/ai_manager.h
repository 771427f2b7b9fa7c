// The zombies of a raid's map: where they come from, who lives, and which wave comes next. The server says
// who comes, who is hurt and who dies, to all clients alike.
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

    std::vector<Ref<StrategicPoint>> _SpawnList;  // by number
    Ref<engine::SceneObject> PathRoot;            // has the way points
    HAS_FIELDS(AIManager)
    AIManager();
    ~AIManager() override;

    static Ref<AIManager> Instance();  // the map's; none if it has none
    static int& CurrentRound();        // from 1; 0 before the first

    void Init();  // on entering the world
    void OnExitWorld();

    // ---- waves ----

    engine::Coroutine DoOneRound(std::vector<Monster_Info> MobList);           // the server's
    engine::Coroutine Round(int waveIndex, float ForceTime, bool isLastWave);  // the wave table's
    void SpawnAI(int AIIndex, int AiType, int SpawnPos, int TargetPlayerIDX);
    void SpawnAI(int AIIndex, int AiType, int SpawnPos);  // in groups, where its kind has them

    int remainEnemy = 0;  // announced and not yet dead
    float MultiZombieHP = 1, MultiZombieAttack = 1;

    // ---- what the server tells ----

    void OnZombieGotDamage(int ZombieUID, int Attacker, int Damage, int RemainHP, int WeaponIndex);
    void OnDieZombie(int ZombieUID);
    void ChangeMonsterPic(const std::vector<Monster_Pick_Info>& infs);
    void SetPos(int UID, float x, float y, float z, float _time);  // moves a goal; the room master's stays

    // ---- who is there ----

    const std::map<int, Zombie>& GetZombieDict() const { return EnemyList; }
    Zombie GetZombieByUID(int UID) const;
    void RemoveZombie(int UID, int ZombieType);
    void RemoveAllZombie();

    // ---- places; none on a map without way points ----

    Ref<StrategicPoint> GetMostShortPosition(const glm::vec3& pos) const;
    Ref<StrategicPoint> GetRandomPos() const;

    // ---- supplies that come with a wave ----

    static void AddRoundStartObject(int showRound, const Ref<ABRSupply>& target);
    static void RemoveSupply(int index);

    // ---- lists in texts ----

    static void StringToUniqueIntList(const std::string& st, std::vector<int>& res, bool isUnique);
    static std::vector<std::string> StringToStringList(const std::string& st);
    static void IntListToString(const std::vector<int>& Lis, std::string& res);

private:
    void OnCreated() override;
    engine::Coroutine WaitForEnd(float ForceTime);
    static void ShowSupplies(int wave);
    Zombie CreateZombie(int AIIndex, int AiType);
    void StartZombie(const Zombie& zombie, int SpawnPos);
    void AnnounceAndSpawn(int kind, int place);

    std::map<int, Zombie> EnemyList;  // by their numbers
    std::map<int, Ref<StrategicPoint>> Spawns;
    std::vector<Ref<StrategicPoint>> Paths;
    std::map<int, std::map<int, std::vector<Monster_Info>>> RoundInfomation;  // by round and wave
    int udx = 0;       // the next number of a zombie that no server has announced
    int ZacoIDX = -1;  // the leader whose group still takes members
};
