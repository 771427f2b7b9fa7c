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

    static void request_Login(const std::string& _nickName, int _mapIdx, eModeIndex _modeType, int _teamIdx,
                              int _roomNo, int _characterID, engine::Handler<> _onRecevieSuccessCallBack,
                              engine::Handler<> onRefused = {});
    // This client has loaded a running match. The answer is the JSON of ANS_INTRUSION_LOADING_END.
    static void REQ_INTRUSION_LOADING_END(engine::Handler<const std::string&> answer);
    static void update_ENTER_WORLD();
    static void update_EXIT_WORLD();
    static void update_LOADING_END();

    // ---- movement and animation ----

    static void update_VELOCITY_ROTATION(const glm::vec3& _pos, const glm::vec3& _vel, const glm::quat& _rot);
    static void update_PLAYER_POS_STATE(int _poseState);
    static void update_SYNC_GV_ANIM_TYPE(int _type);
    static void update_USER_ZOOM_STEP(int _zoomStep);
    static void update_RADIO_MESSAGE(int _category, int _type);

    // ---- fighting ----

    static void update_START_BATTLE_ENGAGEMENT();  // the player joins the fight; sent once in each match
    static void update_FIRE2(int weaponIndex, const Bullets& bulletList);
    static void update_KNIFE_ATTACK(int _attackType, int _weaponItemID, int _hitCharIndex, int _hitNode,
                                    const glm::vec3& _shotDir);
    static void update_THROW_GRENADE(int _weaponItemID, const glm::vec3& _pos, const glm::vec3& _vel);
    static void update_HIT_GRENADE(int AttackerIndex, const glm::vec3& boomPos, int weaponIndex,
                                   int hitCharIndex);
    static void update_FIRE_LAUNCHER(int _weaponItemID, const glm::vec3& _from, const glm::vec3& _to);
    static void update_EXPLOSION_LAUNCHER(int _weaponItemID, const glm::vec3& _pos,
                                          const std::vector<int>& hitCharIndex);
    static void update_SUICIDE();
    static void update_BREAK_OBJECT(int objectNumber);
    static void update_USE_OBJECT(int objectNumber, int state);
    static void update_RELOAD();
    static void update_reload_finish(int characterIndex);
    static void update_CHANGE_WEAPON_SLOT(int slot);
    static void update_CHANGE_DEVMODE_WEAPON(int _weaponIdx);  // a cheat for developers: any weapon at once

    // ---- items ----

    static void update_DROP_ITEM(int _nextEquipSlot, int _dropSlot, const glm::vec3& _pos,
                                 const glm::vec3& _vel, const glm::quat& _rot, int maxAmmo, int curAmmo);
    static void req_get_drop_item(int _guid, int _slot, bool _change,
                                  OnRecevieSuccessGetDropItemFunc callback);
    static void req_use_supply_item(int _actionType, std::int64_t _uid, int _charIdx);

    // Called when the server has allowed a supply item: onLifeChange with the healed player's new health,
    // onRevival with the revived player.
    static engine::Handler<int /*charIdx*/, int /*value*/, std::int64_t /*itemUID*/>& onLifeChange();
    static engine::Handler<int /*charIdx*/, int /*result*/, int /*value*/>& onRevival();

    // ---- the older raid mode, ABRGameMode ----

    static void update_UPDATE_RAID_DAMAGE(int AiIndex, int Damage, int VictimeIndex);
    static void update_UPDATE_MONSTER_SUICIDE(int ZombieUID);
    static void update_UPDATE_RAID_FIRE(int Shooter, int weaponIndex,
                                        const std::vector<std::int16_t>& ZombieUID,
                                        const Bullets& _bulletList);
    static void update_UPDATE_SUPLY(int SupplyType, int SupplyIndex, int V1);

    // ---- the bomb ----

    static void update_START_SETUP_C4(int Site, const glm::vec3& pos, const glm::vec3& rotation);
    static void update_CANCEL_SETUP_C4(int site);
    static void update_FINISH_SETUP_C4(const glm::vec3& Pos, const glm::vec3& Rot, int BombSite);
    static void update_START_DEFUSE_C4(int Site);
    static void update_CANCEL_DEFUSE_C4(int Site);
    static void update_FINISH_DEFUSE_C4(int Site);
    static void update_GET_DROP_C4();
    static void update_DROP_C4(int charIndex, const glm::vec3& _pos, const glm::vec3& _vel,
                               const glm::quat& _rot);
    static void update_FIND_OUT_C4(int bombSite, const glm::vec3& pos, const glm::vec3& rot);
};
