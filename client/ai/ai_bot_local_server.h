// Plays the game server for the training room: answers the match's sends with pushes of its own.
#pragma once

#include <cstdint>
#include <functional>
#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>
#include <string>
#include <vector>

#include "client/player/weapons/weapon_types.h"
#include "engine/scene/component.h"

namespace QivServerCommon::GameProtocol {
// A declaration is enough here because Fire() only takes a reference to a vector of this type.
// Code that creates or reads such a vector needs the full definition.
struct FIREBULLETINFO;
}
class Game3rdPlayer;
class GameMode;

// The ammunition of everybody in the training room.
class LocalServerWeaponManager {
public:
    void ClearPlayerWeaponInfo();
};

class AIBotLocalServer : public engine::Component {
public:
    using Player = Game3rdPlayer;
    using OnGetDropItem = std::function<void(int resultCode, int guid, int weaponItemID, int slot,
                                             int maxAmmo, int currAmmo, int magazine, bool change)>;

    void Initialize(GameMode& mode);
    void GameStart(float gameTime, engine::Handler<> onGameEnd);
    glm::vec3 GetSpawnPos(int team);

    void ChangeWeapon(Player& sender, eEquipSlot slot);
    void Fire(int charIndex, int weaponIndex,
              const std::vector<QivServerCommon::GameProtocol::FIREBULLETINFO>& bulletList);
    // The attacker is passed as an object but the victim as an index, whereas HitGrenade() takes
    // indices for both.
    void HitKnife(Player& sender, int attackType, int weaponIndex, int hitCharIndex, int hitNode);
    void HitGrenade(int attacker, int victim, const glm::vec3& boomPos, int weaponIndex);
    // Both slots have the same type, so swapping them still compiles.
    void SendDropItem(Player& sender, eEquipSlot next, eEquipSlot drop, const glm::vec3& pos,
                      const glm::vec3& vel, const glm::quat& rot, int maxAmmo, int curAmmo);
    // The first seven arguments of onResult are all int, so the compiler can't notice a wrong
    // order.
    void SendGetDropItem(Player& sender, int guid, eEquipSlot slot, bool change, OnGetDropItem onResult);

    // Both strings are references that may end before the wait does, so anything used after it
    // needs its own copy.
    void PacketSendTimer(float waitTime, const std::string& key,
                         const std::string& json);  // a push after a while

    int HostCharIndex = 0;
    int GoalKill = 0;
    LocalServerWeaponManager localServerWeaponManager;
};
