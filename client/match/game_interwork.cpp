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
        item->ItemCount = answer.C;
        const int actionType = answer.T, resultCode = answer.RS, characterIndex = answer.CI, value = answer.V;
        if (actionType == Heal && resultCode == 0) onLifeChange(characterIndex, value, item->UID);
        if (actionType == Revive) onRevival(characterIndex, resultCode, value);
    }
};

// Sends a message, unless the mode simulates its match without a server.
template <class Message>
void Send(Message message) {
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

void Game_Interwork::update_ENTER_WORLD() { Send(UPDATE_ENTER_WORLD()); }
void Game_Interwork::update_EXIT_WORLD() { Send(UPDATE_EXIT_WORLD()); }
void Game_Interwork::update_LOADING_END() { Send(UPDATE_LOADING_END()); }

// ---- movement and animation ----

void Game_Interwork::update_VELOCITY_ROTATION(const glm::vec3& _pos, const glm::vec3& _vel,
                                              const glm::quat& _rot) {
    UPDATE_VELOCITY_ROTATION update;
    update.vPos = _pos;
    update.vVel = _vel;
    update.rot = _rot;
    Send(update);
}

void Game_Interwork::update_PLAYER_POS_STATE(int _poseState) {
    UPDATE_PLAYER_POS_STATE update;
    update.state = ToInt16(_poseState);
    Send(update);
}

void Game_Interwork::update_SYNC_GV_ANIM_TYPE(int _type) {
    UPDATE_SYNC_GV_ANIM_TYPE update;
    update.animType = _type;
    Send(update);
}

void Game_Interwork::update_USER_ZOOM_STEP(int _zoomStep) {
    UPDATE_USER_ZOOM_STEP update;
    update.zoomStep = ToInt16(_zoomStep);
    Send(update);
}

void Game_Interwork::update_RADIO_MESSAGE(int _category, int _type) {
    UPDATE_RADIO_MESSAGE update;
    update.voiceCategory = ToInt16(_category);
    update.voiceType = ToInt16(_type);
    Send(update);
}

// ---- fighting ----

void Game_Interwork::update_START_BATTLE_ENGAGEMENT() {
    const auto client = Define::QivClient();
    GamePlayer* const player = client ? client->GetGamePlayer() : nullptr;
    if (!player || player->isStartEnGagement) return;
    player->isStartEnGagement = true;
    UPDATE_START_BATTLE_ENGAGEMENT update;
    if (const auto slots = player->weaponSlotMgr()) update.EquipSlot = static_cast<int>(slots->curSlot);
    Send(update);
}

void Game_Interwork::update_FIRE2(int weaponIndex, const Bullets& bulletList) {
    UPDATE_FIRE update;
    update.weaponIndex = weaponIndex;
    update.bulletList = bulletList;
    Send(update);
}

void Game_Interwork::update_KNIFE_ATTACK(int _attackType, int _weaponItemID, int _hitCharIndex, int _hitNode,
                                         const glm::vec3& _shotDir) {
    UPDATE_KNIFE_ATTACK update;
    update.attackType = ToInt16(_attackType);
    update.weaponIndex = _weaponItemID;
    update.hitCharIndex = ToInt16(_hitCharIndex);
    update.hitNodeType = ToInt16(_hitNode);
    update.shotDir = _shotDir;
    Send(update);
}

void Game_Interwork::update_THROW_GRENADE(int _weaponItemID, const glm::vec3& _pos, const glm::vec3& _vel) {
    UPDATE_THROW_GRENADE update;
    update.weaponIndex = _weaponItemID;
    update.shotPos = _pos;
    update.shotVel = _vel;
    Send(update);
}

void Game_Interwork::update_HIT_GRENADE(int /*AttackerIndex*/, const glm::vec3& boomPos, int weaponIndex,
                                        int hitCharIndex) {
    UPDATE_HIT_GRENADE update;
    update.weaponIndex = weaponIndex;
    update.hitCharIndex = ToInt16(hitCharIndex);
    update.boomPos = boomPos;
    Send(update);
}

void Game_Interwork::update_FIRE_LAUNCHER(int _weaponItemID, const glm::vec3& _from, const glm::vec3& _to) {
    UPDATE_FIRE_LAUNCHER update;
    update.WI = _weaponItemID;
    update.SP = _from;  // start
    update.DP = _to;    // target
    Send(update);
}

void Game_Interwork::update_EXPLOSION_LAUNCHER(int _weaponItemID, const glm::vec3& _pos,
                                               const std::vector<int>& hitCharIndex) {
    UPDATE_EXPLOSION_LAUNCHER update;
    update.WI = _weaponItemID;
    update.EP = _pos;  // centre of the explosion
    for (const int index : hitCharIndex) update.CIL.push_back(ToInt16(index));
    Send(update);
}

void Game_Interwork::update_SUICIDE() { Send(UPDATE_SUICIDE()); }
void Game_Interwork::update_RELOAD() { Send(UPDATE_RELOAD()); }

void Game_Interwork::update_BREAK_OBJECT(int objectNumber) {
    UPDATE_BREAK_OBJECT update;
    update.ON = objectNumber;
    Send(update);
}

void Game_Interwork::update_USE_OBJECT(int objectNumber, int state) {
    UPDATE_USE_OBJECT update;
    update.ON = objectNumber;
    update.S = state;
    Send(update);
}

void Game_Interwork::update_reload_finish(int characterIndex) {
    UPDATE_RELOAD_FINISH update;
    update.characterIndex = characterIndex;
    Send(update);
}

void Game_Interwork::update_CHANGE_DEVMODE_WEAPON(int _weaponIdx) {
    UPDATE_CHANGE_DEVMODE_WEAPON update;
    update.weaponIdx = _weaponIdx;
    Send(update);
}

void Game_Interwork::update_CHANGE_WEAPON_SLOT(int slot) {
    UPDATE_CHANGE_WEAPON_SLOT update;
    update.slot = slot;
    Send(update);
}

// ---- items ----

// Drops the weapon of `_dropSlot`. The player then holds the one of `_nextEquipSlot`.
void Game_Interwork::update_DROP_ITEM(int _nextEquipSlot, int _dropSlot, const glm::vec3& _pos,
                                      const glm::vec3& _vel, const glm::quat& _rot, int maxAmmo,
                                      int curAmmo) {
    UPDATE_DROP_ITEM update;
    update.NEWSI = _nextEquipSlot;
    update.SI = _dropSlot;
    update.MA = maxAmmo;  // reserve ammunition
    update.CA = curAmmo;  // ammunition in the magazine
    update.pos = MakeInGamePos(_pos, _vel, _rot);
    Send(update);
}

// Asks for an item on the ground. `_change`: the player wants to hold it at once.
void Game_Interwork::req_get_drop_item(int _guid, int _slot, bool _change,
                                       OnRecevieSuccessGetDropItemFunc callback) {
    REQ_GET_DROP_ITEM request;
    request.WS = _slot;
    request.GUID = _guid;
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
    REQ_USE_SUPPLY_ITEM request;
    request.T = static_cast<std::uint8_t>(_actionType);
    request.GI = isFixedItem ? fixedItemIndex : static_cast<int>(_uid);
    request.C = item->ItemCount;
    request.CI = _charIdx;  // the player whom the item helps
    AnswerHandlers& handlers = AnswerHandlers::Instance();
    Manager::Request<ANS_USE_SUPPLY_ITEM>(eHubType::game, request,
                                          {&handlers, &AnswerHandlers::OnUseSupplyItem}, kBlocksInput);
}

engine::Handler<int, int, std::int64_t>& Game_Interwork::onLifeChange() {
    return AnswerHandlers::Instance().onLifeChange;
}
engine::Handler<int, int, int>& Game_Interwork::onRevival() { return AnswerHandlers::Instance().onRevival; }

// ---- the older raid mode, ABRGameMode ----

void Game_Interwork::update_UPDATE_RAID_DAMAGE(int AiIndex, int Damage, int VictimeIndex) {
    UPDATE_RAID_DAMAGE update;
    update.AI = ToInt16(AiIndex);  // number of the zombie
    update.D = ToInt16(Damage);
    update.VI = ToInt16(VictimeIndex);  // index of the player
    Send(update);
}

void Game_Interwork::update_UPDATE_MONSTER_SUICIDE(int ZombieUID) {
    UPDATE_RAID_MONSTER_SUICIDE update;
    update.UID = ToInt16(ZombieUID);
    Send(update);
}

void Game_Interwork::update_UPDATE_RAID_FIRE(int Shooter, int weaponIndex,
                                             const std::vector<std::int16_t>& ZombieUID,
                                             const Bullets& _bulletList) {
    UPDATE_RAID_FIRE update;
    update.ml = ZombieUID;  // zombies that were hit
    update.weaponIndex = weaponIndex;
    update.UID = ToInt16(Shooter);  // index of the player who fires
    update.bulletList = _bulletList;
    update.shotCount = static_cast<int>(_bulletList.size());
    Send(update);
}

void Game_Interwork::update_UPDATE_SUPLY(int SupplyType, int SupplyIndex, int V1) {
    UPDATE_RAID_SUPPLY update;
    update.T = static_cast<std::uint8_t>(SupplyType);
    update.V = SupplyIndex;
    update.V1 = V1;
    Send(update);
}

// ---- the bomb ----

namespace {

template <class Update>
void SendBombSite(int site) {
    Update update;
    update.SI = site;
    Send(update);
}

template <class Update>
void SendBombSiteAndPosition(int site, const glm::vec3& position, const glm::vec3& rotation) {
    Update update;
    update.SI = site;
    update.Pos = position;
    update.Rot = rotation;
    Send(update);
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
void Game_Interwork::update_GET_DROP_C4() { Send(UPDATE_GET_DROP_C4()); }

void Game_Interwork::update_DROP_C4(int charIndex, const glm::vec3& _pos, const glm::vec3& _vel,
                                    const glm::quat& _rot) {
    UPDATE_DROP_C4_POS update;
    update.CI = ToInt16(charIndex);
    update.Pos = MakeInGamePos(_pos, _vel, _rot);
    Send(update);
}

void Game_Interwork::update_FIND_OUT_C4(int bombSite, const glm::vec3& pos, const glm::vec3& rot) {
    SendBombSiteAndPosition<UPDATE_FIND_OUT_C4>(bombSite, pos, rot);
}
