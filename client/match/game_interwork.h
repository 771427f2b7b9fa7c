// The match's messages to the game server. Each function fills the message of its name and sends it.
#pragma once

#include <cstdint>
#include <functional>
#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>
#include <string>
#include <vector>

#include "client/net/protocol/mode_index.h"
#include "engine/net/hub_client.h"

namespace QivServerCommon::GameProtocol {
struct FIREBULLETINFO;
}

class Game_Interwork {
public:
    using Bullets = std::vector<QivServerCommon::GameProtocol::FIREBULLETINFO>;
    using OnRecevieSuccessGetDropItemFunc =
        std::function<void(int resultCode, int guid, int weaponItemID, int slot, int maxAmmo, int currAmmo,
                           int magazine, bool change)>;

    // ---- entering and leaving the match ----

    static void request_Login(const std::string& nickname, int mapIndex, eModeIndex mode, int team,
                              int roomNumber, int characterID, engine::Handler<> onSuccess,
                              engine::Handler<> onRefused = {});
    // Tells the server that this client has loaded a match that was already running. The handler gets the
    // server's answer with the state of the match, the JSON of ANS_INTRUSION_LOADING_END.
    static void REQ_INTRUSION_LOADING_END(engine::Handler<const std::string&> answer);
    static void update_ENTER_WORLD();
    static void update_EXIT_WORLD();
    static void update_LOADING_END();

    // ---- movement and animation ----

    static void update_VELOCITY_ROTATION(const glm::vec3& position, const glm::vec3& velocity,
                                         const glm::quat& viewRotation);
    static void update_PLAYER_POS_STATE(int pose);
    static void update_SYNC_GV_ANIM_TYPE(int type);
    static void update_USER_ZOOM_STEP(int zoomStep);
    static void update_RADIO_MESSAGE(int category, int type);

    // ---- fighting ----

    static void update_START_BATTLE_ENGAGEMENT();  // the player joins the fight; sent once in each match
    static void update_FIRE2(int weaponItemID, const Bullets& bullets);
    static void update_KNIFE_ATTACK(int attackType, int weaponItemID, int victimIndex, int hitBoxType,
                                    const glm::vec3& direction);
    static void update_THROW_GRENADE(int weaponItemID, const glm::vec3& position, const glm::vec3& velocity);
    static void update_HIT_GRENADE(int attackerIndex, const glm::vec3& explosion, int weaponItemID,
                                   int victimIndex);
    static void update_FIRE_LAUNCHER(int weaponItemID, const glm::vec3& start, const glm::vec3& target);
    static void update_EXPLOSION_LAUNCHER(int weaponItemID, const glm::vec3& position,
                                          const std::vector<int>& victimIndices);
    static void update_SUICIDE();
    static void update_BREAK_OBJECT(int objectNumber);
    static void update_USE_OBJECT(int objectNumber, int state);
    static void update_RELOAD();
    static void update_reload_finish(int characterIndex);
    static void update_CHANGE_WEAPON_SLOT(int slot);
    static void update_CHANGE_DEVMODE_WEAPON(int weaponItemID);  // a cheat for developers: any weapon at once

    // ---- items ----

    static void update_DROP_ITEM(int nextSlot, int droppedSlot, const glm::vec3& position,
                                 const glm::vec3& velocity, const glm::quat& rotation, int reserveAmmo,
                                 int ammo);
    static void req_get_drop_item(int itemUid, int slot, bool equip,
                                  OnRecevieSuccessGetDropItemFunc callback);
    static void req_use_supply_item(int actionType, std::int64_t itemUid, int playerIndex);

    // Called with the answer to req_use_supply_item: onLifeChange when a player was healed, and onRevival
    // when a revival was allowed or refused.
    static engine::Handler<int /*charIdx*/, int /*value*/, std::int64_t /*itemUID*/>& onLifeChange();
    static engine::Handler<int /*charIdx*/, int /*result*/, int /*value*/>& onRevival();

    // ---- the older raid mode, ABRGameMode ----

    static void update_UPDATE_RAID_DAMAGE(int zombieUid, int damage, int victimIndex);
    static void update_UPDATE_MONSTER_SUICIDE(int zombieUid);
    static void update_UPDATE_RAID_FIRE(int shooterIndex, int weaponItemID,
                                        const std::vector<std::int16_t>& zombieUids, const Bullets& bullets);
    static void update_UPDATE_SUPLY(int type, int supplyNumber, int weaponItemID);

    // ---- the bomb ----

    static void update_START_SETUP_C4(int bombSite, const glm::vec3& position, const glm::vec3& rotation);
    static void update_CANCEL_SETUP_C4(int bombSite);
    static void update_FINISH_SETUP_C4(const glm::vec3& position, const glm::vec3& rotation, int bombSite);
    static void update_START_DEFUSE_C4(int bombSite);
    static void update_CANCEL_DEFUSE_C4(int bombSite);
    static void update_FINISH_DEFUSE_C4(int bombSite);
    static void update_GET_DROP_C4();
    static void update_DROP_C4(int playerIndex, const glm::vec3& position, const glm::vec3& velocity,
                               const glm::quat& rotation);
    static void update_FIND_OUT_C4(int bombSite, const glm::vec3& position, const glm::vec3& rotation);
};
