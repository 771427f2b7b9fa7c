// The training match: a team deathmatch against bots. AIBotLocalServer takes the place of the game server,
// and answers with the same messages.
#pragma once

#include "client/ai/bots/ai_bot_local_server.h"
#include "client/match/game_mode.h"

namespace QivServerCommon::GameProtocol {
struct ANS_TRAINING_GAME_END;
}

enum class eAIBotLevel : int;

class GameMode_AI_TD : public GameMode {
public:
    using Bullets = AIBotLocalServer::Bullets;

    GameMode_AI_TD();
    eAIBotLevel BotLevel(int team) const;  // how well the bots of a team play

    void AddGamePlayerComponent(engine::SceneObject& object) override;
    engine::Owned<Game3rdPlayer> Create3rdPlayer() override;
    using GameMode::Create3rdPlayer;
    void Initialize() override;
    void ExitWorld() override;

    void OnRecevieSetEnterWorld(const std::vector<std::string>& ukeys) override;
    void OnRecevieSetEnterMyInfo(int charIndex, int team, const std::string& nickName) override;
    void OnRecevieSetPlayerIn(const std::string& userKey, int playerIndex, int characterItemID, int team,
                              const std::string& nickname, int respawnMilliseconds,
                              const WeaponList& weapons) override;
    void OnRecevieSetRoundStart() override;
    void OnRecevieSetRespawn(int charIndex, const glm::vec3& position, float superModeTime) override;
    bool SendsToServer() const override { return !_aiLocalServer; }
    bool HasInfiniteReserveAmmo() const override { return true; }
    void OnRecevieSetGameReplicationInfo(int type, int value1, int value2) override;

    void SendEnterWorld() override;
    void SendLoadingEnd() override;
    void SendChangeWeaponSlot(Game3rdPlayer& sender, eEquipSlot _weaponSlot) override;
    void SendHitGrenade(int AttackerIndex, const glm::vec3& boomPos, int weaponIndex,
                        int hitCharIndex) override;
    void SendKnifeAttack(Game3rdPlayer& sender, int attackType, int weaponIndex, int hitCharIndex,
                         int hitNode, const glm::vec3& shotDir) override;
    void SendDropItem(Game3rdPlayer& sender, eEquipSlot _nextEquipSlot, eEquipSlot _dropSlot,
                      const glm::vec3& _pos, const glm::vec3& _vel, const glm::quat& _rot, int maxAmmo,
                      int curAmmo) override;
    bool SendGetDropItem(Game3rdPlayer& sender, int _guid, eEquipSlot _slot, bool _change,
                         int price) override;
    void SendExplosion(int weaponItemID, const glm::vec3& position,
                       const std::vector<int>& hitCharIndices) override;
    void SendSuicide() override;

    void SendProcFire(int charIndex, int weaponIndex, const Bullets& bulletList);   // a bot has fired
    void SendProcFire2(int charIndex, int weaponIndex, const Bullets& bulletList);  // the player has fired

private:
    void req_training_end();
    void ShowResultAfterTimeout();
    void RequestRewards(const Game3rdPlayer& localPlayer);
    QivServerCommon::GameProtocol::SYNC_GAME_END MakeMatchResult(
        const QivServerCommon::GameProtocol::ANS_TRAINING_GAME_END& answer) const;
    int WinningTeam() const;
    void OnGameEnd(const QivServerCommon::GameProtocol::ANS_TRAINING_GAME_END& answer);
    void AdaptSkillToResult(int winningTeam) const;
    void AddToListsOfEnemies(const AIBotLocalServer::Player& newPlayer, int team);

    engine::Ref<AIBotLocalServer> _aiLocalServer;
    std::vector<std::string> _playMembers;  // user keys by character index
    bool _isResultRequested = false;        // the game server has been asked for the rewards
    bool _hasResult = false;                // the match has ended for the player
};
