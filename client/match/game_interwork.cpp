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
#include "engine/core/global_objects.h"

using namespace QivServerCommon::GameProtocol;
using QivSignalR::eHubType;
using QivSignalR::Manager;

namespace {

constexpr bool kBlocksInput = true;  // the player can do nothing else until the answer arrives

// Finds the item that the answer to req_use_supply_item() is about. `indexOrUid` is an eFixedItem for counted
// items, like revival coins, and a uid for all other items.
ItemManager::Item FindItemByIndexOrUid(int indexOrUid) {
    const auto& items = ItemManager::Instance();
    const auto fixedItem = items.GetFixedItemBaseByIdx(indexOrUid);
    return fixedItem ? fixedItem : items.GetItem(indexOrUid);
}

// Handlers of the answers that a match waits for.
struct AnswerHandlers : engine::Object {
    engine::Handler<> onJoined, onJoinRefused;                   // for the latest request to join a match
    Game_Interwork::OnRecevieSuccessGetDropItemFunc onDropItem;  // for the last item that was requested
    engine::Handler<int, int, std::int64_t> onLifeChange;
    engine::Handler<int, int, int> onRevival;

    static AnswerHandlers& Instance() { return engine::GlobalObjects::Get<AnswerHandlers>(); }

    void OnJoinAnswer(const ANS_LOGIN& answer) {
        if (answer.loginResult)
            onJoined();
        else
            onJoinRefused();
    }

    void OnGetDropItem(const ANS_GET_DROP_ITEM& answer) {
        // Cleared before the call, because the handler may request the next item and so set a new handler.
        const auto handler = std::exchange(onDropItem, nullptr);
        if (!handler) return;
        const int resultCode = answer.ResultCode();
        handler(resultCode, answer.ItemUid(), answer.WeaponId(), answer.Slot(), answer.ReserveAmmo(),
                answer.MagazineAmmo(), answer.MagazineSize(), answer.IsTakenInHand());
    }

    // The answer to req_use_supply_item: updates how many of the item are left, and reports its effect. A
    // refused revival is reported, too.
    void OnUseSupplyItem(const ANS_USE_SUPPLY_ITEM& answer) {
        enum ActionType { Heal = 1, Revive };
        const auto item = FindItemByIndexOrUid(answer.ItemIndexOrUid());
        if (!item) return;
        item->ItemCount = answer.ItemsLeft();
        const int actionType = answer.Effect(), resultCode = answer.ResultCode();
        const int playerIndex = answer.TargetIndex(), newHealth = answer.NewHealth();
        if (actionType == Heal && resultCode == 0) onLifeChange(playerIndex, newHealth, item->UID);
        if (actionType == Revive) onRevival(playerIndex, resultCode, newHealth);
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
    result.SetPosition(position);
    result.vVel = velocity;
    result.rot = rotation;
    return result;
}

}  // namespace

// ---- entering and leaving the match ----

// Makes the request to join a match. In spite of the request's name, the account is logged in already.
static REQ_LOGIN MakeJoinRequest(const std::string& nickname, int mapIndex, eModeIndex mode, int team,
                                 int roomNumber, int characterID) {
    REQ_LOGIN request;
    request.nickName = nickname;
    request.mapIndex = ToInt16(mapIndex);
    request.SetMode(mode);
    request.team = static_cast<std::uint8_t>(team);
    request.roomID = ToInt16(roomNumber);
    request.characterID = characterID;
    return request;
}

// Asks the game server to let the local player into the match of a room. Outside a room, there is no match to
// join. Then nothing is sent, and no handler is called.
static void JoinMatch(const REQ_LOGIN& joinRequest, engine::Handler<> onJoined, engine::Handler<> onRefused) {
    AnswerHandlers& handlers = AnswerHandlers::Instance();
    handlers.onJoined = std::move(onJoined);
    handlers.onJoinRefused = std::move(onRefused);
    const bool isInRoom = joinRequest.roomID > 0;
    if (!isInRoom) return;
    Manager::Request<ANS_LOGIN>(eHubType::game, joinRequest, {&handlers, &AnswerHandlers::OnJoinAnswer},
                                kBlocksInput);
}

// Joins the match of a room. The account is logged in already.
void Game_Interwork::request_Login(const std::string& nickname, int mapIndex, eModeIndex mode, int team,
                                   int roomNumber, int characterID, engine::Handler<> onSuccess,
                                   engine::Handler<> onRefused) {
    const auto joinRequest = MakeJoinRequest(nickname, mapIndex, mode, team, roomNumber, characterID);
    JoinMatch(joinRequest, std::move(onSuccess), std::move(onRefused));
}

// Tells the game server that this client has loaded a match that was already running. "Intrusion" means
// joining late. `answer` gets the present state of the match as JSON.
void Game_Interwork::REQ_INTRUSION_LOADING_END(engine::Handler<const std::string&> answer) {
    const auto onAnswer = [answer](engine::HubProxy&, const engine::HubMessage&, const std::string& json) {
        answer(json);
    };
    Manager::Request(eHubType::game, "ANS_INTRUSION_LOADING_END",
                     QivServerCommon::GameProtocol::REQ_INTRUSION_LOADING_END(),
                     {&AnswerHandlers::Instance(), onAnswer}, kBlocksInput);
}

// Tells the game server that the local player has entered the match.
void Game_Interwork::update_ENTER_WORLD() { SendToGameServer(UPDATE_ENTER_WORLD()); }

// Tells the game server that the local player has left the match.
void Game_Interwork::update_EXIT_WORLD() { SendToGameServer(UPDATE_EXIT_WORLD()); }

// Tells the game server that this client has loaded the character models of all players.
void Game_Interwork::update_LOADING_END() { SendToGameServer(UPDATE_LOADING_END()); }

// ---- movement and animation ----

// Tells the game server where the local player is, how the player moves and where the player looks.
void Game_Interwork::update_VELOCITY_ROTATION(const glm::vec3& position, const glm::vec3& velocity,
                                              const glm::quat& viewRotation) {
    UPDATE_VELOCITY_ROTATION movement;
    movement.vPos = position;
    movement.vVel = velocity;
    movement.rot = viewRotation;
    SendToGameServer(movement);
}

// Tells the game server that the local player stands, crouches, walks or runs now.
void Game_Interwork::update_PLAYER_POS_STATE(int pose) {
    UPDATE_PLAYER_POS_STATE update;
    update.state = ToInt16(pose);
    SendToGameServer(update);
}

// Tells the game server which animation others have to see of the local player.
void Game_Interwork::update_SYNC_GV_ANIM_TYPE(int type) {
    UPDATE_SYNC_GV_ANIM_TYPE update;
    update.animType = type;
    SendToGameServer(update);
}

// Tells the game server how much the scope of the local player magnifies. 0 means that none is used.
void Game_Interwork::update_USER_ZOOM_STEP(int zoomStep) {
    UPDATE_USER_ZOOM_STEP update;
    update.zoomStep = ToInt16(zoomStep);
    SendToGameServer(update);
}

// Sends a radio message of the local player to the team. `category` is the menu's tab with the message.
void Game_Interwork::update_RADIO_MESSAGE(int category, int type) {
    UPDATE_RADIO_MESSAGE update;
    update.voiceCategory = ToInt16(category);
    update.voiceType = ToInt16(type);
    SendToGameServer(update);
}

// ---- fighting ----

// Tells the game server that the local player has joined the fight, by an attack or by planting the bomb.
// Only the first call in a match sends something.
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
void Game_Interwork::update_FIRE2(int weaponItemID, const Bullets& bullets) {
    UPDATE_FIRE update;
    update.weaponIndex = weaponItemID;
    update.bulletList = bullets;
    SendToGameServer(update);
}

// Tells the game server that the local player has attacked with a melee weapon, and whom it has hit.
void Game_Interwork::update_KNIFE_ATTACK(int attackType, int weaponItemID, int victimIndex, int hitBoxType,
                                         const glm::vec3& direction) {
    UPDATE_KNIFE_ATTACK update;
    update.attackType = ToInt16(attackType);
    update.weaponIndex = weaponItemID;
    update.hitCharIndex = ToInt16(victimIndex);
    update.hitNodeType = ToInt16(hitBoxType);
    update.shotDir = direction;
    SendToGameServer(update);
}

// Tells the game server that the local player has thrown a grenade.
void Game_Interwork::update_THROW_GRENADE(int weaponItemID, const glm::vec3& position,
                                          const glm::vec3& velocity) {
    UPDATE_THROW_GRENADE update;
    update.weaponIndex = weaponItemID;
    update.shotPos = position;
    update.shotVel = velocity;
    SendToGameServer(update);
}

// Tells the game server that a grenade of the local player has exploded close to a player.
void Game_Interwork::update_HIT_GRENADE(int /*attackerIndex*/, const glm::vec3& explosion, int weaponItemID,
                                        int victimIndex) {
    UPDATE_HIT_GRENADE update;
    update.weaponIndex = weaponItemID;
    update.hitCharIndex = ToInt16(victimIndex);
    update.boomPos = explosion;
    SendToGameServer(update);
}

// Tells the game server that the local player has fired a launcher.
void Game_Interwork::update_FIRE_LAUNCHER(int weaponItemID, const glm::vec3& start, const glm::vec3& target) {
    UPDATE_FIRE_LAUNCHER update;
    update.SetShot(weaponItemID, start, target);
    SendToGameServer(update);
}

// Tells the game server that a projectile of the local player's launcher has exploded, and whom it has hit.
void Game_Interwork::update_EXPLOSION_LAUNCHER(int weaponItemID, const glm::vec3& position,
                                               const std::vector<int>& victimIndices) {
    UPDATE_EXPLOSION_LAUNCHER update;
    update.SetWeapon(weaponItemID);
    update.SetPosition(position);
    for (const int index : victimIndices) update.AddHitPlayer(index);
    SendToGameServer(update);
}

void Game_Interwork::update_SUICIDE() { SendToGameServer(UPDATE_SUICIDE()); }
void Game_Interwork::update_RELOAD() { SendToGameServer(UPDATE_RELOAD()); }

// Tells the game server that the local player has broken an object of the map, like a window.
void Game_Interwork::update_BREAK_OBJECT(int objectNumber) {
    UPDATE_BREAK_OBJECT update;
    update.SetObjectNumber(objectNumber);
    SendToGameServer(update);
}

// Tells the game server that the local player has moved an object of the map, like a door.
void Game_Interwork::update_USE_OBJECT(int objectNumber, int state) {
    UPDATE_USE_OBJECT update;
    update.SetObjectNumber(objectNumber);
    update.SetState(state);
    SendToGameServer(update);
}

void Game_Interwork::update_reload_finish(int characterIndex) {
    UPDATE_RELOAD_FINISH update;
    update.characterIndex = characterIndex;
    SendToGameServer(update);
}

void Game_Interwork::update_CHANGE_DEVMODE_WEAPON(int weaponItemID) {
    UPDATE_CHANGE_DEVMODE_WEAPON update;
    update.weaponIdx = weaponItemID;
    SendToGameServer(update);
}

// Tells the game server that the local player takes the weapon of another slot in hand.
void Game_Interwork::update_CHANGE_WEAPON_SLOT(int slot) {
    UPDATE_CHANGE_WEAPON_SLOT update;
    update.slot = slot;
    SendToGameServer(update);
}

// ---- items ----

// Tells the game server that the local player drops the weapon of `droppedSlot`, and then holds the one of
// `nextSlot`.
void Game_Interwork::update_DROP_ITEM(int nextSlot, int droppedSlot, const glm::vec3& position,
                                      const glm::vec3& velocity, const glm::quat& rotation, int reserveAmmo,
                                      int ammo) {
    UPDATE_DROP_ITEM update;
    update.SetSlots(nextSlot, droppedSlot);
    update.SetAmmo(ammo, reserveAmmo);
    update.pos = MakeInGamePos(position, velocity, rotation);
    SendToGameServer(update);
}

// Asks the game server for an item on the ground. `equip`: the player wants to hold the item at once.
void Game_Interwork::req_get_drop_item(int itemUid, int slot, bool equip,
                                       OnRecevieSuccessGetDropItemFunc callback) {
    REQ_GET_DROP_ITEM request;
    request.SetSlot(slot);
    request.SetItemUid(itemUid);
    request.SetTakenInHand(equip);
    AnswerHandlers& handlers = AnswerHandlers::Instance();
    handlers.onDropItem = std::move(callback);
    Manager::Request<ANS_GET_DROP_ITEM>(eHubType::game, request, {&handlers, &AnswerHandlers::OnGetDropItem});
}

namespace {

// Returns the number by which the server knows an item that can be used in a match. Fixed items, like revival
// coins, exist once in every account and are known by their index, all others by their uid.
int ItemIndexOrUid(std::int64_t itemUid) {
    const int fixedItemIndex = ItemManager::Instance().GetFixedItemIndexByUID(itemUid);
    const bool isFixedItem = fixedItemIndex != -1;
    return isFixedItem ? fixedItemIndex : static_cast<int>(itemUid);
}

}  // namespace

// Asks the game server to use an item that heals or revives a player.
void Game_Interwork::req_use_supply_item(int actionType, std::int64_t itemUid, int playerIndex) {
    const auto item = ItemManager::Instance().GetItem(itemUid);
    if (!item) return;
    REQ_USE_SUPPLY_ITEM request;
    request.SetEffect(actionType);  // whether the item heals or revives
    request.SetItem(ItemIndexOrUid(itemUid), item->ItemCount);
    request.SetTargetIndex(playerIndex);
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
void Game_Interwork::update_UPDATE_RAID_DAMAGE(int zombieUid, int damage, int victimIndex) {
    UPDATE_RAID_DAMAGE update;
    update.SetZombieUid(zombieUid);
    update.SetDamage(damage);
    update.SetVictimIndex(victimIndex);
    SendToGameServer(update);
}

// Tells the game server that a zombie has blown itself up.
void Game_Interwork::update_UPDATE_MONSTER_SUICIDE(int zombieUid) {
    UPDATE_RAID_MONSTER_SUICIDE update;
    update.SetZombieUid(zombieUid);
    SendToGameServer(update);
}

// Tells the game server that a player has attacked, and which zombies were hit.
void Game_Interwork::update_UPDATE_RAID_FIRE(int shooterIndex, int weaponItemID,
                                             const std::vector<std::int16_t>& zombieUids,
                                             const Bullets& bullets) {
    UPDATE_RAID_FIRE update;
    update.SetHitZombies(zombieUids);
    update.weaponIndex = weaponItemID;
    update.SetShooterIndex(shooterIndex);
    update.bulletList = bullets;
    update.shotCount = static_cast<int>(bullets.size());
    SendToGameServer(update);
}

// Tells the game server that the local player has used one of the supplies on the map of a raid, which give
// ammunition or a special weapon.
void Game_Interwork::update_UPDATE_SUPLY(int type, int supplyNumber, int weaponItemID) {
    UPDATE_RAID_SUPPLY update;
    update.SetSupply(type, supplyNumber);  // for ammunition, the number is the weapon's item id
    update.SetWeapon(weaponItemID);  // item id of a special weapon that the supply contained, otherwise 0
    SendToGameServer(update);
}

// ---- the bomb ----

namespace {

// Tells the game server that the local player has cancelled planting the bomb, or has begun, cancelled or
// finished defusing it. The type of the message, `Update`, says which.
template <class Update>
void SendBombSite(int bombSite) {
    Update update;
    update.SetBombSite(bombSite);
    SendToGameServer(update);
}

// Sends a message with a bomb site and the position of the bomb: the local player has begun to plant the
// bomb, has planted it, or has seen the planted bomb. The type of the message, `Update`, says which.
template <class Update>
void SendBombSiteAndPosition(int bombSite, const glm::vec3& position, const glm::vec3& rotation) {
    Update update;
    update.SetBombSite(bombSite);
    update.Pos = position;
    update.Rot = rotation;
    SendToGameServer(update);
}

}  // namespace

void Game_Interwork::update_START_SETUP_C4(int bombSite, const glm::vec3& position,
                                           const glm::vec3& rotation) {
    SendBombSiteAndPosition<UPDATE_START_SETUP_C4>(bombSite, position, rotation);
}
void Game_Interwork::update_CANCEL_SETUP_C4(int bombSite) { SendBombSite<UPDATE_CANCEL_SETUP_C4>(bombSite); }
void Game_Interwork::update_FINISH_SETUP_C4(const glm::vec3& position, const glm::vec3& rotation,
                                            int bombSite) {
    SendBombSiteAndPosition<UPDATE_FINISH_SETUP_C4>(bombSite, position, rotation);
}
void Game_Interwork::update_START_DEFUSE_C4(int bombSite) { SendBombSite<UPDATE_START_DEFUSE_C4>(bombSite); }
void Game_Interwork::update_CANCEL_DEFUSE_C4(int bombSite) {
    SendBombSite<UPDATE_CANCEL_DEFUSE_C4>(bombSite);
}
void Game_Interwork::update_FINISH_DEFUSE_C4(int bombSite) {
    SendBombSite<UPDATE_FINISH_DEFUSE_C4>(bombSite);
}
void Game_Interwork::update_GET_DROP_C4() { SendToGameServer(UPDATE_GET_DROP_C4()); }

// Tells the game server that the local player has dropped or thrown the bomb.
void Game_Interwork::update_DROP_C4(int playerIndex, const glm::vec3& position, const glm::vec3& velocity,
                                    const glm::quat& rotation) {
    UPDATE_DROP_C4_POS update;
    update.SetPlayerIndex(playerIndex);
    update.Pos = MakeInGamePos(position, velocity, rotation);
    SendToGameServer(update);
}

void Game_Interwork::update_FIND_OUT_C4(int bombSite, const glm::vec3& position, const glm::vec3& rotation) {
    SendBombSiteAndPosition<UPDATE_FIND_OUT_C4>(bombSite, position, rotation);
}
