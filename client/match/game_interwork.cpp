#include "client/match/game_interwork.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/items/model/item_manager.h"
#include "client/match/game_mode.h"
#include "client/net/manager.h"
#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/bomb_protocol.h"
#include "client/net/protocol/drop_item.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/zombie_raid_protocol.h"
#include "client/player/game_player.h"
#include "client/player/weapons/game_weapon_slot_mgr.h"
#include "engine/core/process_state.h"

using namespace QivServerCommon::GameProtocol;
using QivSignalR::eHubType;
using QivSignalR::Manager;

namespace {

constexpr bool kBlocksInput = true;  // the player can do nothing else until the answer arrives

// Handlers of the answers that a match waits for.
struct AnswerHandlers : engine::Object {
    engine::Handler<> onLogin, onLoginRefused;                   // for the last login
    Game_Interwork::OnRecevieSuccessGetDropItemFunc onDropItem;  // for the last item that was requested
    engine::Handler<int, int, std::int64_t> onLifeChange;
    engine::Handler<int, int, int> onRevival;

    static AnswerHandlers& Instance() { return engine::ProcessState::Get<AnswerHandlers>(); }

    void OnLogin(const ANS_LOGIN& answer) {
        if (answer.loginResult)
            onLogin();
        else
            onLoginRefused();
    }

    void OnGetDropItem(const ANS_GET_DROP_ITEM& answer) {
        const auto handler = std::exchange(onDropItem, nullptr);  // the handler may request the next item
        if (!handler) return;
        const int resultCode = answer.RS, itemUid = answer.GUID, weaponItemID = answer.ID, slot = answer.WS;
        const int reserveAmmo = answer.MA, ammo = answer.CA, magazineSize = answer.MZ;
        const bool takeInHand = answer.ISCW;
        handler(resultCode, itemUid, weaponItemID, slot, reserveAmmo, ammo, magazineSize, takeInHand);
    }

    // The answer to req_use_supply_item: updates how many of the item are left, and reports its effect.
    void OnUseSupplyItem(const ANS_USE_SUPPLY_ITEM& answer) {
        enum ActionType { Heal = 1, Revive };
        auto& items = ItemManager::Instance();
        const auto itemIndexOrUid = answer.GI;
        auto item = items.GetFixedItemBaseByIdx(itemIndexOrUid);
        if (!item) item = items.GetItem(itemIndexOrUid);
        if (!item) return;
        const int itemsLeft = answer.C;
        item->ItemCount = itemsLeft;
        const int actionType = answer.T, resultCode = answer.RS, characterIndex = answer.CI, value = answer.V;
        if (actionType == Heal && resultCode == 0) onLifeChange(characterIndex, value, item->UID);
        if (actionType == Revive) onRevival(characterIndex, resultCode, value);
    }
};

// Sends a message to the game server, unless the mode simulates its match without a server.
template <class Message>
void SendToGameServer(Message message) {
    const auto client = Define::QivClient();
    const auto* mode = client ? client->GetGameMode() : nullptr;
    if (!mode || mode->SendsToServer()) Manager::Notify(eHubType::game, std::move(message));
}

template <class Number>
std::int16_t ToInt16(Number number) {
    return static_cast<std::int16_t>(number);
}

InGamePos MakeInGamePos(const glm::vec3& position, const glm::vec3& velocity, const glm::quat& rotation) {
    InGamePos result;
    result.vP = position;
    result.vVel = velocity;
    result.rot = rotation;
    return result;
}

}  // namespace

// ---- entering and leaving the match ----

// Enters the match of a room. Without a room, as in the training match, nothing is sent.
void Game_Interwork::request_Login(const std::string& _nickName, int _mapIdx, eModeIndex _modeType,
                                   int _teamIdx, int _roomNo, int _characterID,
                                   engine::Handler<> _onRecevieSuccessCallBack, engine::Handler<> onRefused) {
    AnswerHandlers& handlers = AnswerHandlers::Instance();
    handlers.onLogin = std::move(_onRecevieSuccessCallBack);
    handlers.onLoginRefused = std::move(onRefused);
    REQ_LOGIN login;
    login.nickName = _nickName;
    login.mapIndex = static_cast<std::int16_t>(_mapIdx);
    login.MT = _modeType;  // the game mode
    login.team = static_cast<std::uint8_t>(_teamIdx);
    login.roomID = static_cast<std::int16_t>(_roomNo);
    login.characterID = _characterID;
    if (login.roomID > 0)
        Manager::Request<ANS_LOGIN>(eHubType::game, login, {&handlers, &AnswerHandlers::OnLogin},
                                    kBlocksInput);
}

void Game_Interwork::REQ_INTRUSION_LOADING_END(engine::Handler<const std::string&> answer) {
    const auto onAnswer = [answer](engine::HubProxy&, const engine::HubMessage&, const std::string& json) {
        answer(json);
    };
    Manager::Request(eHubType::game, "ANS_INTRUSION_LOADING_END",
                     QivServerCommon::GameProtocol::REQ_INTRUSION_LOADING_END(),
                     {&AnswerHandlers::Instance(), onAnswer}, kBlocksInput);
}

void Game_Interwork::update_ENTER_WORLD() { SendToGameServer(UPDATE_ENTER_WORLD()); }
void Game_Interwork::update_EXIT_WORLD() { SendToGameServer(UPDATE_EXIT_WORLD()); }
void Game_Interwork::update_LOADING_END() { SendToGameServer(UPDATE_LOADING_END()); }

// ---- movement and animation ----

// Tells the game server where the local player is, how the player moves and where the player looks.
void Game_Interwork::update_VELOCITY_ROTATION(const glm::vec3& _pos, const glm::vec3& _vel,
                                              const glm::quat& _rot) {
    UPDATE_VELOCITY_ROTATION update;
    update.vPos = _pos;
    update.vVel = _vel;
    update.rot = _rot;
    SendToGameServer(update);
}

// Tells the game server that the local player stands, crouches, walks or runs now.
void Game_Interwork::update_PLAYER_POS_STATE(int _poseState) {
    UPDATE_PLAYER_POS_STATE update;
    update.state = ToInt16(_poseState);
    SendToGameServer(update);
}

// Tells the game server which animation others have to see of the local player.
void Game_Interwork::update_SYNC_GV_ANIM_TYPE(int _type) {
    UPDATE_SYNC_GV_ANIM_TYPE update;
    update.animType = _type;
    SendToGameServer(update);
}

// Tells the game server how much the scope of the local player magnifies. 0 means that none is used.
void Game_Interwork::update_USER_ZOOM_STEP(int _zoomStep) {
    UPDATE_USER_ZOOM_STEP update;
    update.zoomStep = ToInt16(_zoomStep);
    SendToGameServer(update);
}

// Sends a radio message of the local player to the team. `_category` is the menu's tab with the message.
void Game_Interwork::update_RADIO_MESSAGE(int _category, int _type) {
    UPDATE_RADIO_MESSAGE update;
    update.voiceCategory = ToInt16(_category);
    update.voiceType = ToInt16(_type);
    SendToGameServer(update);
}

// ---- fighting ----

// Tells the game server that the local player attacks for the first time in this match.
void Game_Interwork::update_START_BATTLE_ENGAGEMENT() {
    const auto client = Define::QivClient();
    GamePlayer* const player = client ? client->GetGamePlayer() : nullptr;
    if (!player || player->isStartEnGagement) return;
    player->isStartEnGagement = true;
    UPDATE_START_BATTLE_ENGAGEMENT update;
    if (const auto slots = player->weaponSlotMgr()) update.EquipSlot = static_cast<int>(slots->curSlot);
    SendToGameServer(update);
}

// Tells the game server that the local player has fired a gun, and whom each bullet has hit.
void Game_Interwork::update_FIRE2(int weaponIndex, const Bullets& bulletList) {
    UPDATE_FIRE update;
    update.weaponIndex = weaponIndex;
    update.bulletList = bulletList;
    SendToGameServer(update);
}

// Tells the game server that the local player has attacked with a melee weapon, and whom it has hit.
void Game_Interwork::update_KNIFE_ATTACK(int _attackType, int _weaponItemID, int _hitCharIndex, int _hitNode,
                                         const glm::vec3& _shotDir) {
    UPDATE_KNIFE_ATTACK update;
    update.attackType = ToInt16(_attackType);
    update.weaponIndex = _weaponItemID;
    update.hitCharIndex = ToInt16(_hitCharIndex);
    update.hitNodeType = ToInt16(_hitNode);
    update.shotDir = _shotDir;
    SendToGameServer(update);
}

// Tells the game server that the local player has thrown a grenade.
void Game_Interwork::update_THROW_GRENADE(int _weaponItemID, const glm::vec3& _pos, const glm::vec3& _vel) {
    UPDATE_THROW_GRENADE update;
    update.weaponIndex = _weaponItemID;
    update.shotPos = _pos;
    update.shotVel = _vel;
    SendToGameServer(update);
}

// Tells the game server that a grenade of the local player has exploded close to somebody.
void Game_Interwork::update_HIT_GRENADE(int /*AttackerIndex*/, const glm::vec3& boomPos, int weaponIndex,
                                        int hitCharIndex) {
    UPDATE_HIT_GRENADE update;
    update.weaponIndex = weaponIndex;
    update.hitCharIndex = ToInt16(hitCharIndex);
    update.boomPos = boomPos;
    SendToGameServer(update);
}

// Tells the game server that the local player has fired a launcher.
void Game_Interwork::update_FIRE_LAUNCHER(int _weaponItemID, const glm::vec3& _from, const glm::vec3& _to) {
    UPDATE_FIRE_LAUNCHER update;
    update.WI = _weaponItemID;  // item id of the weapon
    update.SP = _from;          // start
    update.DP = _to;            // target
    SendToGameServer(update);
}

// Tells the game server that a projectile of the local player's launcher has exploded, and whom it has hit.
void Game_Interwork::update_EXPLOSION_LAUNCHER(int _weaponItemID, const glm::vec3& _pos,
                                               const std::vector<int>& hitCharIndex) {
    UPDATE_EXPLOSION_LAUNCHER update;
    update.WI = _weaponItemID;  // item id of the weapon
    update.EP = _pos;           // centre of the explosion
    std::vector<std::int16_t>& hitPlayers = update.CIL;
    for (const int index : hitCharIndex) hitPlayers.push_back(ToInt16(index));
    SendToGameServer(update);
}

void Game_Interwork::update_SUICIDE() { SendToGameServer(UPDATE_SUICIDE()); }
void Game_Interwork::update_RELOAD() { SendToGameServer(UPDATE_RELOAD()); }

// Tells the game server that the local player has broken an object of the map, like a window.
void Game_Interwork::update_BREAK_OBJECT(int objectNumber) {
    UPDATE_BREAK_OBJECT update;
    update.ON = objectNumber;  // the map numbers its objects
    SendToGameServer(update);
}

// Tells the game server that the local player has moved an object of the map, like a door.
void Game_Interwork::update_USE_OBJECT(int objectNumber, int state) {
    UPDATE_USE_OBJECT update;
    update.ON = objectNumber;  // the map numbers its objects
    update.S = state;          // the object's new state
    SendToGameServer(update);
}

void Game_Interwork::update_reload_finish(int characterIndex) {
    UPDATE_RELOAD_FINISH update;
    update.characterIndex = characterIndex;
    SendToGameServer(update);
}

void Game_Interwork::update_CHANGE_DEVMODE_WEAPON(int _weaponIdx) {
    UPDATE_CHANGE_DEVMODE_WEAPON update;
    update.weaponIdx = _weaponIdx;
    SendToGameServer(update);
}

// Tells the game server that the local player takes the weapon of another slot in hand.
void Game_Interwork::update_CHANGE_WEAPON_SLOT(int slot) {
    UPDATE_CHANGE_WEAPON_SLOT update;
    update.slot = slot;
    SendToGameServer(update);
}

// ---- items ----

// Tells the game server that the local player drops the weapon of `_dropSlot`, and then holds the one of
// `_nextEquipSlot`.
void Game_Interwork::update_DROP_ITEM(int _nextEquipSlot, int _dropSlot, const glm::vec3& _pos,
                                      const glm::vec3& _vel, const glm::quat& _rot, int maxAmmo,
                                      int curAmmo) {
    UPDATE_DROP_ITEM update;
    update.NEWSI = _nextEquipSlot;  // slot of the weapon that is in hand now
    update.SI = _dropSlot;          // slot of the dropped weapon
    update.MA = maxAmmo;            // reserve ammunition
    update.CA = curAmmo;            // ammunition in the magazine
    update.pos = MakeInGamePos(_pos, _vel, _rot);
    SendToGameServer(update);
}

// Asks the game server for an item on the ground. `_change`: the player wants to hold it at once.
void Game_Interwork::req_get_drop_item(int _guid, int _slot, bool _change,
                                       OnRecevieSuccessGetDropItemFunc callback) {
    REQ_GET_DROP_ITEM request;
    request.WS = _slot;      // slot for the weapon
    request.GUID = _guid;    // number of the item in this match
    request.ISCW = _change;  // whether the player takes it in hand
    AnswerHandlers& handlers = AnswerHandlers::Instance();
    handlers.onDropItem = std::move(callback);
    Manager::Request<ANS_GET_DROP_ITEM>(eHubType::game, request, {&handlers, &AnswerHandlers::OnGetDropItem});
}

// Uses an item that heals or revives a player. The server names fixed items by their index, others by their
// id.
void Game_Interwork::req_use_supply_item(int _actionType, std::int64_t _uid, int _charIdx) {
    auto& items = ItemManager::Instance();
    const auto item = items.GetItem(_uid);
    if (!item) return;
    const int fixedItemIndex = items.GetFixedItemIndexByUID(_uid);
    const bool isFixedItem = fixedItemIndex != -1;
    const int itemIndexOrUid = isFixedItem ? fixedItemIndex : static_cast<int>(_uid);
    REQ_USE_SUPPLY_ITEM request;
    request.T = static_cast<std::uint8_t>(_actionType);  // whether the item heals or revives
    request.GI = itemIndexOrUid;
    request.C = item->ItemCount;  // how many such items the local player has
    request.CI = _charIdx;        // the player whom the item helps
    AnswerHandlers& handlers = AnswerHandlers::Instance();
    Manager::Request<ANS_USE_SUPPLY_ITEM>(eHubType::game, request,
                                          {&handlers, &AnswerHandlers::OnUseSupplyItem}, kBlocksInput);
}

engine::Handler<int, int, std::int64_t>& Game_Interwork::onLifeChange() {
    return AnswerHandlers::Instance().onLifeChange;
}
engine::Handler<int, int, int>& Game_Interwork::onRevival() { return AnswerHandlers::Instance().onRevival; }

// ---- the older raid mode, ABRGameMode ----

// Tells the game server that a zombie has hurt a player.
void Game_Interwork::update_UPDATE_RAID_DAMAGE(int AiIndex, int Damage, int VictimeIndex) {
    UPDATE_RAID_DAMAGE update;
    update.AI = ToInt16(AiIndex);  // number of the zombie
    update.D = ToInt16(Damage);
    update.VI = ToInt16(VictimeIndex);  // index of the player who was hurt
    SendToGameServer(update);
}

// Tells the game server that a zombie has blown itself up.
void Game_Interwork::update_UPDATE_MONSTER_SUICIDE(int ZombieUID) {
    UPDATE_RAID_MONSTER_SUICIDE update;
    update.UID = ToInt16(ZombieUID);  // number of the zombie
    SendToGameServer(update);
}

// Tells the game server that a player has attacked, and which zombies were hit.
void Game_Interwork::update_UPDATE_RAID_FIRE(int Shooter, int weaponIndex,
                                             const std::vector<std::int16_t>& ZombieUID,
                                             const Bullets& _bulletList) {
    UPDATE_RAID_FIRE update;
    update.ml = ZombieUID;  // zombies that were hit
    update.weaponIndex = weaponIndex;
    update.UID = ToInt16(Shooter);  // index of the player who fires
    update.bulletList = _bulletList;
    update.shotCount = static_cast<int>(_bulletList.size());
    SendToGameServer(update);
}

// Tells the game server that the local player has used a supply of the map.
void Game_Interwork::update_UPDATE_SUPLY(int SupplyType, int SupplyIndex, int V1) {
    UPDATE_RAID_SUPPLY update;
    update.T = static_cast<std::uint8_t>(SupplyType);
    update.V = SupplyIndex;  // number of the supply, or item id of the weapon that got ammunition
    update.V1 = V1;          // item id of a special weapon that the supply contained, otherwise 0
    SendToGameServer(update);
}

// ---- the bomb ----

namespace {

// Tells the game server that the local player has begun, cancelled or finished something at a bomb site. The
// type of the message, `Update`, says what.
template <class Update>
void SendBombSite(int site) {
    Update update;
    update.SI = site;  // bomb site
    SendToGameServer(update);
}

// Tells the game server the same with a message that also contains where the bomb lies.
template <class Update>
void SendBombSiteAndPosition(int site, const glm::vec3& position, const glm::vec3& rotation) {
    Update update;
    update.SI = site;  // bomb site
    update.Pos = position;
    update.Rot = rotation;
    SendToGameServer(update);
}

}  // namespace

void Game_Interwork::update_START_SETUP_C4(int Site, const glm::vec3& pos, const glm::vec3& rotation) {
    SendBombSiteAndPosition<UPDATE_START_SETUP_C4>(Site, pos, rotation);
}
void Game_Interwork::update_CANCEL_SETUP_C4(int site) { SendBombSite<UPDATE_CANCEL_SETUP_C4>(site); }
void Game_Interwork::update_FINISH_SETUP_C4(const glm::vec3& Pos, const glm::vec3& Rot, int BombSite) {
    SendBombSiteAndPosition<UPDATE_FINISH_SETUP_C4>(BombSite, Pos, Rot);
}
void Game_Interwork::update_START_DEFUSE_C4(int Site) { SendBombSite<UPDATE_START_DEFUSE_C4>(Site); }
void Game_Interwork::update_CANCEL_DEFUSE_C4(int Site) { SendBombSite<UPDATE_CANCEL_DEFUSE_C4>(Site); }
void Game_Interwork::update_FINISH_DEFUSE_C4(int Site) { SendBombSite<UPDATE_FINISH_DEFUSE_C4>(Site); }
void Game_Interwork::update_GET_DROP_C4() { SendToGameServer(UPDATE_GET_DROP_C4()); }

// Tells the game server that the local player has dropped or thrown the bomb.
void Game_Interwork::update_DROP_C4(int charIndex, const glm::vec3& _pos, const glm::vec3& _vel,
                                    const glm::quat& _rot) {
    UPDATE_DROP_C4_POS update;
    update.CI = ToInt16(charIndex);  // index of the player
    update.Pos = MakeInGamePos(_pos, _vel, _rot);
    SendToGameServer(update);
}

void Game_Interwork::update_FIND_OUT_C4(int bombSite, const glm::vec3& pos, const glm::vec3& rot) {
    SendBombSiteAndPosition<UPDATE_FIND_OUT_C4>(bombSite, pos, rot);
}
