// The players of a training match. Each of them but the local player is a bot and has a controller.
#pragma once

#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"

class AIBotController;

class AIBotGame3rdPlayer : public Game3rdPlayer {
public:
    using Player = engine::Ref<AIBotGame3rdPlayer>;

    using Game3rdPlayer::Game3rdPlayer;
    ~AIBotGame3rdPlayer() override;

    void CreateModel(bool checkCreatingList) override;
    void OnRespawn(const glm::vec3& pos, const glm::quat& rot) override;
    void OnDie(const glm::vec3& attackPos, int attackWeaponIndex, int HitNode) override;
    void Update(float deltaTime) override;

    void AddEnemyPlayer(const Player& player);

    // Whoever hit him before the last one has helped to kill him, if it was not long ago.
    void SetAssistant(const Player& attacker) { PriveusAttacker = attacker, AssistTime = 0; }

    engine::Ref<AIBotController> AIController;
    glm::vec3 mySpawnPos{0};  // he always comes back there
    std::vector<Player> enemyPlayerList;
    Player LastAttacker, PriveusAttacker;

private:
    float AssistTime = 0;
};

// The local player: what he does goes to the local server.
class AIBotGamePlayer : public GamePlayer {
public:
    void OnRespawn(const glm::vec3& pos, const glm::quat& rot) override;
    void SendReloadFinish() override;
    void SendFire(int weaponIndex, const Bullets& bulletList) override;
    void SendThrowGrenade(int weaponItemID, const glm::vec3& pos, const glm::vec3& vel) override;
};
