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

struct Callbacks : engine::Object {
    engine::Handler<> onLogin, onRefused;  // of the last login

    Game_Interwork::OnRecevieSuccessGetDropItemFunc onDropItem;  // of the last one asked for

    engine::Handler<int, int, std::int64_t> onLifeChange;
    engine::Handler<int, int, int> onRevival;

    void OnLogin(const ANS_LOGIN& answer) { (answer.loginResult ? onLogin : onRefused)(); }
    void OnGetDropItem(const ANS_GET_DROP_ITEM& answer) {
        if (const auto callback = std::exchange(onDropItem, nullptr))
            callback(answer.RS, answer.GUID, answer.ID, answer.WS, answer.MA, answer.CA, answer.MZ,
                     answer.ISCW);
    }
    void OnUseSupplyItem(const ANS_USE_SUPPLY_ITEM& answer) {
        auto& items = ItemManager::Instance();
        auto item = items.GetFixedItemBaseByIdx(answer.GI);
        if (!item) item = items.GetItem(answer.GI);
        if (!item) return;
        item->ItemCount = answer.C;
        enum { Heal = 1, Revive };
        if (answer.T == Heal && answer.RS == 0) onLifeChange(answer.CI, answer.V, item->UID);
        if (answer.T == Revive) onRevival(answer.CI, answer.RS, answer.V);
    }
    static Callbacks& Now() { return engine::ProcessState::Of<Callbacks>(); }
};

template <class Message>
void Tell(Message message) {
    const auto client = Define::QivClient();
    const auto* mode = client ? client->GetGameMode() : nullptr;
    if (!mode || mode->SendsToServer()) Manager::Notify(eHubType::game, std::move(message));
}

template <class Number>
std::int16_t Short(Number number) {
    return static_cast<std::int16_t>(number);
}

InGamePos Place(const glm::vec3& place, const glm::vec3& velocity, const glm::quat& rotation) {
    InGamePos pos;
    pos.vP = place;
    pos.vVel = velocity;
    pos.rot = rotation;
    return pos;
}

}  // namespace

// ---- into the match and out ----

void Game_Interwork::request_Login(const std::string& _nickName, int _mapIdx, eModeIndex _modeType,
                                   int _teamIdx, int _roomNo, int _characterID,
                                   engine::Handler<> _onRecevieSuccessCallBack, engine::Handler<> onRefused) {
    Callbacks& callbacks = Callbacks::Now();
    callbacks.onLogin = std::move(_onRecevieSuccessCallBack);
    callbacks.onRefused = std::move(onRefused);
    REQ_LOGIN login;
    login.nickName = _nickName;
    login.mapIndex = static_cast<std::int16_t>(_mapIdx);
    login.MT = _modeType;
    login.team = static_cast<std::uint8_t>(_teamIdx);
    login.roomID = static_cast<std::int16_t>(_roomNo);
    login.characterID = _characterID;
    if (login.roomID > 0)
        Manager::Request<ANS_LOGIN>(eHubType::game, login, {&callbacks, &Callbacks::OnLogin}, true);
}

void Game_Interwork::REQ_INTRUSION_LOADING_END(engine::Handler<const std::string&> answer) {
    const auto pass = [answer](engine::HubProxy&, const engine::HubMessage&, const std::string& text) {
        answer(text);
    };
    Manager::Request(eHubType::game, "ANS_INTRUSION_LOADING_END",
                     QivServerCommon::GameProtocol::REQ_INTRUSION_LOADING_END(), {&Callbacks::Now(), pass},
                     true);
}

void Game_Interwork::update_ENTER_WORLD() { Tell(UPDATE_ENTER_WORLD()); }
void Game_Interwork::update_EXIT_WORLD() { Tell(UPDATE_EXIT_WORLD()); }
void Game_Interwork::update_LOADING_END() { Tell(UPDATE_LOADING_END()); }

// ---- movement and looks ----

void Game_Interwork::update_VELOCITY_ROTATION(const glm::vec3& _pos, const glm::vec3& _vel,
                                              const glm::quat& _rot) {
    UPDATE_VELOCITY_ROTATION update;
    update.vPos = _pos;
    update.vVel = _vel;
    update.rot = _rot;
    Tell(update);
}

void Game_Interwork::update_PLAYER_POS_STATE(int _poseState) {
    UPDATE_PLAYER_POS_STATE update;
    update.state = Short(_poseState);
    Tell(update);
}

void Game_Interwork::update_SYNC_GV_ANIM_TYPE(int _type) {
    UPDATE_SYNC_GV_ANIM_TYPE update;
    update.animType = _type;
    Tell(update);
}

void Game_Interwork::update_USER_ZOOM_STEP(int _zoomStep) {
    UPDATE_USER_ZOOM_STEP update;
    update.zoomStep = Short(_zoomStep);
    Tell(update);
}

void Game_Interwork::update_RADIO_MESSAGE(int _category, int _type) {
    UPDATE_RADIO_MESSAGE update;
    update.voiceCategory = Short(_category);
    update.voiceType = Short(_type);
    Tell(update);
}

// ---- fighting ----

void Game_Interwork::update_START_BATTLE_ENGAGEMENT() {
    const auto client = Define::QivClient();
    GamePlayer* const player = client ? client->GetGamePlayer() : nullptr;
    if (!player || std::exchange(player->isStartEnGagement, true)) return;
    UPDATE_START_BATTLE_ENGAGEMENT update;
    if (const auto slots = player->weaponSlotMgr()) update.EquipSlot = static_cast<int>(slots->curSlot);
    Tell(update);
}

void Game_Interwork::update_FIRE2(int weaponIndex, const Bullets& bulletList) {
    UPDATE_FIRE update;
    update.weaponIndex = weaponIndex;
    update.bulletList = bulletList;
    Tell(update);
}

void Game_Interwork::update_KNIFE_ATTACK(int _attackType, int _weaponItemID, int _hitCharIndex, int _hitNode,
                                         const glm::vec3& _shotDir) {
    UPDATE_KNIFE_ATTACK update;
    update.attackType = Short(_attackType);
    update.weaponIndex = _weaponItemID;
    update.hitCharIndex = Short(_hitCharIndex);
    update.hitNodeType = Short(_hitNode);
    update.shotDir = _shotDir;
    Tell(update);
}

void Game_Interwork::update_THROW_GRENADE(int _weaponItemID, const glm::vec3& _pos, const glm::vec3& _vel) {
    UPDATE_THROW_GRENADE update;
    update.weaponIndex = _weaponItemID;
    update.shotPos = _pos;
    update.shotVel = _vel;
    Tell(update);
}

void Game_Interwork::update_HIT_GRENADE(int /*AttackerIndex*/, const glm::vec3& boomPos, int weaponIndex,
                                        int hitCharIndex) {
    UPDATE_HIT_GRENADE update;
    update.weaponIndex = weaponIndex;
    update.hitCharIndex = Short(hitCharIndex);
    update.boomPos = boomPos;
    Tell(update);
}

void Game_Interwork::update_FIRE_LAUNCHER(int _weaponItemID, const glm::vec3& _from, const glm::vec3& _to) {
    UPDATE_FIRE_LAUNCHER update;
    update.WI = _weaponItemID;
    update.SP = _from;
    update.DP = _to;
    Tell(update);
}

void Game_Interwork::update_EXPLOSION_LAUNCHER(int _weaponItemID, const glm::vec3& _pos,
                                               const std::vector<int>& hitCharIndex) {
    UPDATE_EXPLOSION_LAUNCHER update;
    update.WI = _weaponItemID;
    update.EP = _pos;
    for (const int index : hitCharIndex) update.CIL.push_back(Short(index));
    Tell(update);
}

void Game_Interwork::update_SUICIDE() { Tell(UPDATE_SUICIDE()); }
void Game_Interwork::update_RELOAD() { Tell(UPDATE_RELOAD()); }

void Game_Interwork::update_BREAK_OBJECT(int number) {
    UPDATE_BREAK_OBJECT update;
    update.ON = number;
    Tell(update);
}

void Game_Interwork::update_USE_OBJECT(int number, int state) {
    UPDATE_USE_OBJECT update;
    update.ON = number;
    update.S = state;
    Tell(update);
}

void Game_Interwork::update_reload_finish(int characterIndex) {
    UPDATE_RELOAD_FINISH update;
    update.characterIndex = characterIndex;
    Tell(update);
}

void Game_Interwork::update_CHANGE_DEVMODE_WEAPON(int _weaponIdx) {
    UPDATE_CHANGE_DEVMODE_WEAPON update;
    update.weaponIdx = _weaponIdx;
    Tell(update);
}

void Game_Interwork::update_CHANGE_WEAPON_SLOT(int _weaponIdx) {
    UPDATE_CHANGE_WEAPON_SLOT update;
    update.slot = _weaponIdx;
    Tell(update);
}

// ---- things on the ground ----

void Game_Interwork::update_DROP_ITEM(int _nextEquipSlot, int _dropSlot, const glm::vec3& _pos,
                                      const glm::vec3& _vel, const glm::quat& _rot, int maxAmmo,
                                      int curAmmo) {
    UPDATE_DROP_ITEM update;
    update.NEWSI = _nextEquipSlot;
    update.SI = _dropSlot;
    update.MA = maxAmmo;
    update.CA = curAmmo;
    update.pos = Place(_pos, _vel, _rot);
    Tell(update);
}

void Game_Interwork::req_get_drop_item(int _guid, int _slot, bool _change,
                                       OnRecevieSuccessGetDropItemFunc callback) {
    REQ_GET_DROP_ITEM request;
    request.WS = _slot;
    request.GUID = _guid;
    request.ISCW = _change;
    Callbacks& callbacks = Callbacks::Now();
    callbacks.onDropItem = std::move(callback);
    Manager::Request<ANS_GET_DROP_ITEM>(eHubType::game, request, {&callbacks, &Callbacks::OnGetDropItem});
}

void Game_Interwork::req_use_supply_item(int _actionType, std::int64_t _uid, int _charIdx) {
    auto& items = ItemManager::Instance();
    const auto item = items.GetItem(_uid);
    if (!item) return;
    const int counter = items.GetFixedItemIndexByUID(_uid);
    REQ_USE_SUPPLY_ITEM request;
    request.T = static_cast<std::uint8_t>(_actionType);
    request.GI = counter == -1 ? static_cast<int>(_uid) : counter;
    request.C = item->ItemCount;
    request.CI = _charIdx;
    Callbacks& callbacks = Callbacks::Now();
    Manager::Request<ANS_USE_SUPPLY_ITEM>(eHubType::game, request, {&callbacks, &Callbacks::OnUseSupplyItem},
                                          true);
}

engine::Handler<int, int, std::int64_t>& Game_Interwork::onLifeChange() {
    return Callbacks::Now().onLifeChange;
}
engine::Handler<int, int, int>& Game_Interwork::onRevival() { return Callbacks::Now().onRevival; }

// ---- the older raid ----

void Game_Interwork::update_UPDATE_RAID_DAMAGE(int AiIndex, int Damage, int VictimeIndex) {
    UPDATE_RAID_DAMAGE update;
    update.AI = Short(AiIndex);
    update.D = Short(Damage);
    update.VI = Short(VictimeIndex);
    Tell(update);
}

void Game_Interwork::update_UPDATE_MONSTER_SUICIDE(int ZombieUID) {
    UPDATE_RAID_MONSTER_SUICIDE update;
    update.UID = Short(ZombieUID);
    Tell(update);
}

void Game_Interwork::update_UPDATE_RAID_FIRE(int Shooter, int weaponIndex,
                                             const std::vector<std::int16_t>& ZombieUID,
                                             const Bullets& _bulletList) {
    UPDATE_RAID_FIRE update;
    update.ml = ZombieUID;
    update.weaponIndex = weaponIndex;
    update.UID = Short(Shooter);
    update.bulletList = _bulletList;
    update.shotCount = static_cast<int>(_bulletList.size());
    Tell(update);
}

void Game_Interwork::update_UPDATE_SUPLY(int SupplyType, int SupplyIndex, int V1) {
    UPDATE_RAID_SUPPLY update;
    update.T = static_cast<std::uint8_t>(SupplyType);
    update.V = SupplyIndex;
    update.V1 = V1;
    Tell(update);
}

// ---- the bomb ----

namespace {

template <class Update>
void TellOfSite(int site) {
    Update update;
    update.SI = site;
    Tell(update);
}

template <class Update>
void TellOfPlace(int site, const glm::vec3& place, const glm::vec3& rotation) {
    Update update;
    update.SI = site;
    update.Pos = place;
    update.Rot = rotation;
    Tell(update);
}

}  // namespace

void Game_Interwork::update_START_SETUP_C4(int Site, const glm::vec3& pos, const glm::vec3& rotation) {
    TellOfPlace<UPDATE_START_SETUP_C4>(Site, pos, rotation);
}
void Game_Interwork::update_CANCEL_SETUP_C4(int site) { TellOfSite<UPDATE_CANCEL_SETUP_C4>(site); }
void Game_Interwork::update_FINISH_SETUP_C4(const glm::vec3& Pos, const glm::vec3& Rot, int BombSite) {
    TellOfPlace<UPDATE_FINISH_SETUP_C4>(BombSite, Pos, Rot);
}
void Game_Interwork::update_START_DEFUSE_C4(int Site) { TellOfSite<UPDATE_START_DEFUSE_C4>(Site); }
void Game_Interwork::update_CANCEL_DEFUSE_C4(int Site) { TellOfSite<UPDATE_CANCEL_DEFUSE_C4>(Site); }
void Game_Interwork::update_FINISH_DEFUSE_C4(int Site) { TellOfSite<UPDATE_FINISH_DEFUSE_C4>(Site); }
void Game_Interwork::update_GET_DROP_C4() { Tell(UPDATE_GET_DROP_C4()); }

void Game_Interwork::update_DROP_C4(int charIndex, const glm::vec3& _pos, const glm::vec3& _vel,
                                    const glm::quat& _rot) {
    UPDATE_DROP_C4_POS update;
    update.CI = Short(charIndex);
    update.Pos = Place(_pos, _vel, _rot);
    Tell(update);
}

void Game_Interwork::update_FIND_OUT_C4(int bombSite, const glm::vec3& pos, const glm::vec3& rot) {
    TellOfPlace<UPDATE_FIND_OUT_C4>(bombSite, pos, rot);
}
