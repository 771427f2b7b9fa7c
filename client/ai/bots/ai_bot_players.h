// The players of a training match.
#pragma once

#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"

class AIBotController;

// The visible body of a player. In a training match, all players except the local one are bots, and an
// AIBotController moves each of them.
class AIBotGame3rdPlayer : public Game3rdPlayer {
public:
    using Player = engine::Ref<AIBotGame3rdPlayer>;

    using Game3rdPlayer::Game3rdPlayer;
    ~AIBotGame3rdPlayer() override;

    void CreateModel(bool checkCreatingList) override;
    void OnRespawn(const glm::vec3& pos, const glm::quat& rotation) override;
    void OnDie(const glm::vec3& attackPos, int attackWeaponIndex, int HitNode) override;
    void Update(float deltaTime) override;

    void AddEnemyPlayer(const Player& player);

    // Remembers for some seconds who gets an assist if another attacker kills this player.
    void SetAssistant(const Player& attacker);

    engine::Ref<AIBotController> AIController;  // null for the local player
    glm::vec3 mySpawnPos{0};                    // where this player respawns: its first spawn position
    std::vector<Player> enemyPlayerList;
    Player LastAttacker;

    // The enemy who gets an assist if another player kills this one. Becomes null some seconds after
    // SetAssistant().
    Player PriveusAttacker;

private:
    float AssistTime = 0;  // seconds since SetAssistant()
};

// The local player. Sends its actions to the local server instead of a real one.
class AIBotGamePlayer : public GamePlayer {
public:
    void OnRespawn(const glm::vec3& pos, const glm::quat& rotation) override;
    void SendReloadFinish() override;
    void SendFire(int weaponIndex, const Bullets& bulletList) override;
    void SendThrowGrenade(int weaponItemID, const glm::vec3& pos, const glm::vec3& vel) override;
};
