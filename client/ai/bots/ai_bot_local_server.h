// Plays the game server for the training room: keeps the match's clock and rules, and answers what players do
// with the pushes that a server would send.
#pragma once

#include <functional>
#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "client/net/protocol/weapon_types.h"
#include "engine/core/fields.h"
#include "engine/scene/component.h"

namespace QivServerCommon::GameProtocol {
struct DropItem;
struct FIREBULLETINFO;
}  // namespace QivServerCommon::GameProtocol
class AIBotGame3rdPlayer;
class Game3rdPlayer;
class GameMode;
struct WEAPONINFO;

class AIBotLocalServer : public engine::Component {
public:
    using Player = engine::Ref<AIBotGame3rdPlayer>;
    using Bullets = std::vector<QivServerCommon::GameProtocol::FIREBULLETINFO>;
    using OnGetDropItem = std::function<void(int resultCode, int guid, int weaponItemID, int slot,
                                             int maxAmmo, int currAmmo, int magazine, bool change)>;

    void Initialize(GameMode& mode);
    void GameStart(float gameTime, engine::Handler<> onGameEnd);  // in seconds
    glm::vec3 GetSpawnPos(int team);                              // the team's next place

    // ---- what players do ----

    void ChangeWeapon(const Game3rdPlayer& sender, eEquipSlot slot);
    void Fire(int charIndex, int weaponIndex, const Bullets& bulletList);   // a bot
    void Fire2(int charIndex, int weaponIndex, const Bullets& bulletList);  // the player: he has seen it
    void HitKnife(const Game3rdPlayer& sender, int attackType, int weaponIndex, int hitCharIndex,
                  int hitNode);
    void HitGrenade(const Player& attacker, const Player& victim, const glm::vec3& boomPos, int weaponIndex);
    void Suicide();  // the player has fallen out of the map, or given up
    void SendDropItem(const Game3rdPlayer& sender, eEquipSlot next, eEquipSlot drop, const glm::vec3& pos,
                      const glm::vec3& vel, const glm::quat& rot);
    void SendGetDropItem(int guid, eEquipSlot slot, bool change, const OnGetDropItem& onResult);

    // ---- pushes: now, or after so many seconds ----

    template <engine::HasFields Push>
    void Send(const Push& push) {
        SendNow(std::string(Push::Fields().name), engine::ToJson(push));
    }
    template <engine::HasFields Push>
    void PacketSendTimer(double waitTime, const Push& push) {
        SendLater(waitTime, std::string(Push::Fields().name), engine::ToJson(push));
    }

    double MatchTime() const;  // seconds

    int GoalKill = 0;

private:
    void OnPhysicsStep() override;
    void SendNow(const std::string& key, std::string json);
    void SendLater(double waitTime, std::string key, std::string json);

    Player FindPlayer(int charIndex) const;
    void HitCharacter(const Player& attacker, const Player& victim, int weaponIndex, int hitNode);
    void Damage(const Player& victim, const Player& attacker, double damage, int weaponIndex, int hitNode);
    void Die(const Player& victim, const Player& attacker, int weaponIndex, int hitNode);
    void Count(const Player& victim, const Player& killer);
    void SendReplicationInfo(const Game3rdPlayer& player, int type, int value);
    QivServerCommon::GameProtocol::DropItem CreateDropItem(int itemID, int seconds, const glm::vec3& pos,
                                                           const glm::vec3& vel, const glm::quat& rot);

    engine::Ref<GameMode> _gameMode;
    std::vector<glm::vec3> _spawnPlaces[2];
    std::size_t _nextSpawn[2]{};
    std::map<int, int> _drops;  // what lies on the ground: items by number
    int dropGUID = 1;
    double _startTime = 0;  // real time, as below
    std::optional<double> _gameEndTime;
    engine::Handler<> _onGameTimeOver;
    std::multimap<double, std::pair<std::string, std::string>> sendEventList;
};
