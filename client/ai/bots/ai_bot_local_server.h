// Replaces the game server in training matches. It keeps the time and the rules of the match, and answers the
// actions of players with the messages that a server would send.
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
    using OnWeaponPickedUp = std::function<void(int resultCode, int guid, int weaponItemID, int slot,
                                                int maxAmmo, int currAmmo, int magazine, bool change)>;

    void Initialize(GameMode& mode);
    void GameStart(float gameTime, engine::Handler<> onGameEnd);  // `gameTime` in seconds
    glm::vec3 GetSpawnPos(int team);                              // cycles through the team's spawn points

    // ---- actions of players ----

    void ChangeWeapon(const Game3rdPlayer& sender, eEquipSlot slot);
    void Fire(int charIndex, int weaponItemID, const Bullets& bulletList);   // shots of bots
    void Fire2(int charIndex, int weaponItemID, const Bullets& bulletList);  // shots of the local player
    void HitKnife(const Game3rdPlayer& attackingPlayer, int attackType, int weaponItemID, int victimIndex,
                  int hitBoxType);
    void HitGrenade(const Player& attacker, const Player& victim, const glm::vec3& explosion,
                    int weaponItemID);
    void Suicide();  // kills the local player
    void SendDropItem(const Game3rdPlayer& sender, eEquipSlot next, eEquipSlot drop, const glm::vec3& pos,
                      const glm::vec3& vel, const glm::quat& rotation);
    void SendGetDropItem(int itemUid, eEquipSlot slot, bool equip, const OnWeaponPickedUp& onResult) {
        PickUpWeapon(itemUid, slot, equip, onResult);
    }
    void PickUpWeapon(int itemUid, eEquipSlot slot, bool equipsImmediately, const OnWeaponPickedUp& onResult);

    // ---- messages to the client ----

    template <engine::HasFields Push>
    void Send(const Push& push) {
        SendNow(std::string(Push::Fields().name), engine::ToJson(push));
    }
    // Sends the message after `waitTime` seconds.
    template <engine::HasFields Push>
    void PacketSendTimer(double waitTime, const Push& push) {
        SendLater(waitTime, std::string(Push::Fields().name), engine::ToJson(push));
    }

    double MatchTime() const;  // seconds since GameStart()

    int GoalKill = 0;  // points of one team that win the match

private:
    void OnPhysicsStep() override;
    void SendNow(const std::string& messageName, std::string json);
    void SendLater(double waitTime, std::string messageName, std::string json);

    Player FindPlayer(int charIndex) const;
    void HitCharacter(const Player& attacker, const Player& victim, int weaponItemID, int hitBoxType);
    void ShowMeleeAttack(int attackerIndex, int attackType, int weaponItemID);
    void Damage(const Player& victim, const Player& attacker, double damage, int weaponItemID,
                int hitBoxType) {
        DamagePlayer(victim, attacker, damage, weaponItemID, hitBoxType);
    }
    void DamagePlayer(const Player& victim, const Player& attacker, double damage, int weaponItemID,
                      int hitBoxType);
    void ApplyDamage(const AIBotGame3rdPlayer& victim, const AIBotGame3rdPlayer& attacker, int lostHealth,
                     int armourLeft, int weaponItemID, int hitBoxType);
    void RememberAttacker(AIBotGame3rdPlayer& victim, const Player& attacker);
    void Die(const Player& victim, const Player& attacker, int weaponItemID, int hitBoxType);
    void KillPlayer(const Player& victim, const Player& killer, int weaponItemID, int hitBoxType);
    void SendDeath(const AIBotGame3rdPlayer& victim, const Player& killer, int weaponItemID, int hitBoxType);
    QivServerCommon::GameProtocol::DropItem DropFirstWeapon(const AIBotGame3rdPlayer& victim);
    void AddPointAgainst(int victimTeam);
    void SendStatisticsOfKill(const Player& victim, const Player& killer);
    void SendDeathAndRecovery(const Player& victim);
    void ScheduleRespawn(const AIBotGame3rdPlayer& player);
    void SendPlayerValue(const Game3rdPlayer& player, int type, int value);
    void SendScore(const Game3rdPlayer& player);
    QivServerCommon::GameProtocol::DropItem CreateDropItem(int itemID, int seconds, const glm::vec3& pos,
                                                           const glm::vec3& vel, const glm::quat& rotation);

    engine::Ref<GameMode> _gameMode;
    std::vector<glm::vec3> _spawnPositions[2];  // by team
    std::size_t _nextSpawnIndex[2]{};           // by team
    std::map<int, int> _droppedItems;           // the item ids of the dropped weapons, by GUID
    int dropGUID = 1;                           // the GUID of the next dropped weapon

    // All times are real time in seconds.
    double _startTime = 0;
    std::optional<double> _gameEndTime;
    engine::Handler<> _onGameTimeOver;
    // Delayed messages (name and JSON), sorted by the time at which they are sent.
    std::multimap<double, std::pair<std::string, std::string>> sendEventList;
};
