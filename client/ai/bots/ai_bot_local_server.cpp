#include "client/ai/bots/ai_bot_local_server.h"

#include <algorithm>

#include "client/ai/bots/ai_bot_players.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/tables/damage_rules.h"
#include "client/data/tables/game_data.h"
#include "client/lobby/rooms/game_room.h"
#include "client/match/game_mode.h"
#include "client/match/qiv_scene_manager.h"
#include "client/net/manager.h"
#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/drop_item.h"
#include "client/net/protocol/round_protocol.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/map/qiv_world.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using QivData::GameData;
namespace MaliciousClients = QivData::DamageRules;

namespace {

std::int16_t Short(int number) { return static_cast<std::int16_t>(number); }

}  // namespace

// ---- the match ----

void AIBotLocalServer::Initialize(GameMode& mode) {
    _gameMode = &mode;
    if (const auto world = Define::QivClient()->QivSceneManager().qivWorld)
        for (const int team : {0, 1})
            for (const auto& point : team == 0 ? world->StartPointTeamA : world->StartPointTeamB)
                if (point) _spawnPlaces[team].push_back(point->Global().position);
    GoalKill = GameRoom::currentRoomInfo().RO.GK;
}

void AIBotLocalServer::GameStart(float gameTime, Handler<> onGameEnd) {
    _onGameTimeOver = std::move(onGameEnd);
    _startTime = World::current->clock.realTime;
    _gameEndTime = _startTime + gameTime;
}

double AIBotLocalServer::MatchTime() const { return World::current->clock.realTime - _startTime; }

glm::vec3 AIBotLocalServer::GetSpawnPos(int team) {
    const int side = team == 0 ? 0 : 1;
    const auto& places = _spawnPlaces[side];
    return places.empty() ? glm::vec3(0) : places[_nextSpawn[side]++ % places.size()];
}

void AIBotLocalServer::OnPhysicsStep() {
    const double now = World::current->clock.realTime;
    if (_gameEndTime && *_gameEndTime <= now) {
        _gameEndTime.reset();
        _onGameTimeOver();
    }
    while (!sendEventList.empty() && sendEventList.begin()->first <= now) {
        auto [key, json] = std::move(sendEventList.extract(sendEventList.begin()).mapped());
        SendNow(key, std::move(json));
    }
}

// All its handlers have run when this returns: the rules go by what they have changed.
void AIBotLocalServer::SendNow(const std::string& key, std::string json) {
    QivSignalR::Manager::PushFakeMessage(QivSignalR::eHubType::game, key, std::move(json));
}

void AIBotLocalServer::SendLater(double waitTime, std::string key, std::string json) {
    sendEventList.emplace(World::current->clock.realTime + waitTime,
                          std::pair(std::move(key), std::move(json)));
}

AIBotLocalServer::Player AIBotLocalServer::FindPlayer(int charIndex) const {
    return dynamic_cast<AIBotGame3rdPlayer*>(_gameMode->Get3rdPlayer(charIndex).Get());
}

// ---- hits ----

void AIBotLocalServer::HitCharacter(const Player& attacker, const Player& victim, int weaponIndex,
                                    int hitNode) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponIndex);
    if (!weapon || !attacker || !victim) return;
    const float distance = glm::distance(attacker->GetPos(), victim->GetPos());
    Damage(victim, attacker, WeaponButeManager::GetDamage(*weapon, distance, hitNode), weaponIndex, hitNode);
}

void AIBotLocalServer::HitKnife(const Game3rdPlayer& sender, int attackType, int weaponIndex,
                                int hitCharIndex, int hitNode) {
    SYNC_KNIFE_ATTACK attack;
    attack.charIndex = Short(sender.playerIndex);
    attack.attackType = Short(attackType);
    attack.weaponIndex = weaponIndex;
    Send(attack);

    const Player attacker = FindPlayer(sender.playerIndex), victim = FindPlayer(hitCharIndex);
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponIndex);
    if (!weapon || !attacker || !victim) return;
    Damage(victim, attacker, WeaponButeManager::GetKnifeDamage(*weapon, attackType, hitNode), weaponIndex,
           hitNode);
}

void AIBotLocalServer::HitGrenade(const Player& attacker, const Player& victim, const glm::vec3& boomPos,
                                  int weaponIndex) {
    constexpr int kBody = static_cast<int>(eHitBoxType::Body);
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponIndex);
    if (!weapon || !attacker || !victim) return;
    const float distance = glm::distance(boomPos, victim->GetPos());
    Damage(victim, attacker, WeaponButeManager::GetDamage(*weapon, distance, kBody), weaponIndex, kBody);
}

void AIBotLocalServer::Damage(const Player& victim, const Player& attacker, double damage, int weaponIndex,
                              int hitNode) {
    const auto kind =
        MaliciousClients::AttackKindOf(WeaponButeManager::GetWeaponInfo(weaponIndex)->nWeaponClass);
    if (_gameMode->IsSameTeam(*attacker, *victim)) damage *= MaliciousClients::FriendlyFireFactor(kind);
    if (damage <= 0 || victim->IsDead || victim->IsSuperMode() || IsRoundOver(_gameMode->phase)) return;
    const Player& before = victim->LastAttacker;
    if (before && !_gameMode->IsSameTeam(*before, *victim))  // neither a mate nor he himself helps an enemy
        victim->SetAssistant(before);
    victim->LastAttacker = attacker;
    const int health = victim->replicationData._hp;
    const int worn =
        GameMode::playerDatas()[victim->ukey].GetCostumeItemID(MaliciousClients::ArmourSlotFor(hitNode));
    const MaliciousClients::DamageResult wound =
        MaliciousClients::ApplyArmour(GameData::CostumeOf(worn), victim->replicationData._ap, kind, damage);
    const int dealt = std::min(health, static_cast<int>(wound.damage));
    SYNC_DAMAGE push;
    push.victimCharIndex = Short(victim->playerIndex);
    push.attackerIndex = Short(attacker->playerIndex);
    push.damage = Short(dealt);
    push.hitNodeType = Short(hitNode);  // it is heard where he was hit
    push.health = Short(std::max(0, health - dealt));
    push.WID = weaponIndex;
    push.AC = static_cast<std::uint8_t>(std::clamp(wound.armour, 0, 255));
    Send(push);
    if (victim && attacker && victim->replicationData._hp <= 0) Die(victim, attacker, weaponIndex, hitNode);
}

// ---- death and score ----

void AIBotLocalServer::Suicide() {
    const auto local = _gameMode ? _gameMode->GetGamePlayer() : nullptr;
    if (const Player mine = local ? FindPlayer(local->GetPlayerIndex()) : nullptr)
        Die(mine, mine, 0, static_cast<int>(eHitBoxType::Body));
}

DropItem AIBotLocalServer::CreateDropItem(int itemID, int seconds, const glm::vec3& pos, const glm::vec3& vel,
                                          const glm::quat& rot) {
    DropItem drop;
    drop.GUID = dropGUID++;
    drop.ID = itemID;
    drop.RM = seconds;
    drop.pos.vP = pos;
    drop.pos.vVel = vel;
    drop.pos.rot = rot;
    _drops[drop.GUID] = itemID;
    return drop;
}

void AIBotLocalServer::Die(const Player& victim, const Player& attacker, int weaponIndex, int hitNode) {
    if (victim->IsDead) return;
    Player helper = victim->PriveusAttacker ? victim->PriveusAttacker : victim->LastAttacker;
    if (!helper) helper = attacker;
    SYNC_DIE die;
    die.charIndex = Short(victim->playerIndex);
    die.killerIndex = Short(attacker->playerIndex);
    die.killWeaponIndex = weaponIndex;
    die.hitNode = Short(hitNode);
    die.assistCharIndex = Short(helper->playerIndex);
    const auto& slots = *victim->weaponSlotMgr;
    const auto weapon = slots.GetPlayerWeapon(slots.GetFirstEquipSlot());
    die.dp = CreateDropItem(weapon ? weapon->weaponItemID : 0, 20, victim->GetPos(), {0, -1, 0},
                            victim->Gv_LookRot());
    Send(die);

    SYNC_GAME_REPLICATION_INFO score;  // for the other team, whoever did it
    score.type = victim->team != 0 ? 0 : 1;
    score.value1 = (victim->team != 0 ? _gameMode->RedTeamScore : _gameMode->BlueTeamScore) + 1;
    Send(score);
    if (victim && attacker) Count(victim, attacker);
}

void AIBotLocalServer::SendReplicationInfo(const Game3rdPlayer& player, int type, int value) {
    SYNC_USER_REPLICATION_INFO info;
    info.charIndex = Short(player.playerIndex);
    info.type = Short(type);
    info.value = value;
    Send(info);
}

void AIBotLocalServer::Count(const Player& victim, const Player& killer) {
    const auto tellScore = [this](const Player& player) {
        const ReplicationData& data = player->replicationData;
        SendReplicationInfo(*player, Score, MaliciousClients::Score(data._kill, data._assist));
    };
    if (killer != victim && !_gameMode->IsSameTeam(*killer, *victim))  // a mate's death is no feat
        SendReplicationInfo(*killer, Kill, killer->replicationData._kill + 1);
    if (const Player helper = victim->PriveusAttacker; helper && helper != killer) {
        SendReplicationInfo(*helper, Assist, helper->replicationData._assist + 1);
        tellScore(helper);
    }
    tellScore(killer);
    SendReplicationInfo(*victim, Health, 0);
    SendReplicationInfo(*victim, Death, victim->replicationData._death + 1);
    SendReplicationInfo(*victim, DeadState, 1);
    SendReplicationInfo(*victim, Health, 100);
    SendReplicationInfo(*victim, DeadState, 0);

    SYNC_RESPAWN respawn;
    respawn.charIndex = Short(victim->playerIndex);
    respawn.vPos = victim->mySpawnPos;
    respawn.superModeTime = 3;
    PacketSendTimer(2, respawn);
}

// ---- weapons ----

void AIBotLocalServer::Fire(int charIndex, int weaponIndex, const Bullets& bulletList) {
    SYNC_FIRE fire;
    fire.charIndex = Short(charIndex);
    fire.weaponIndex = weaponIndex;
    for (const FIREBULLETINFO& bullet : bulletList) fire.shotDirList.push_back(bullet.shotDir);
    Send(fire);
    Fire2(charIndex, weaponIndex, bulletList);
}

void AIBotLocalServer::Fire2(int charIndex, int weaponIndex, const Bullets& bulletList) {
    for (const FIREBULLETINFO& bullet : Bullets(bulletList))
        HitCharacter(FindPlayer(charIndex), FindPlayer(bullet.hitCharIndex), weaponIndex, bullet.hitNodeType);
}

void AIBotLocalServer::ChangeWeapon(const Game3rdPlayer& sender, eEquipSlot slot) {
    const auto weapon = sender.weaponSlotMgr->GetPlayerWeapon(slot);
    if (!weapon) return;
    SYNC_WEAPON_INFO info;
    info.charIndex = Short(sender.playerIndex);
    info.weaponIndex = weapon->weaponItemID;
    info.WS = static_cast<int>(slot);
    Send(info);
}

void AIBotLocalServer::SendDropItem(const Game3rdPlayer& sender, eEquipSlot next, eEquipSlot drop,
                                    const glm::vec3& pos, const glm::vec3& vel, const glm::quat& rot) {
    const auto itemIn = [&](eEquipSlot slot) {
        const auto weapon = sender.weaponSlotMgr->GetPlayerWeapon(slot);
        return weapon ? weapon->weaponItemID : 0;
    };
    SYNC_DROP_ITEM push;
    push.charIndex = Short(sender.playerIndex);
    push.WID = itemIn(next);
    push.NEWSI = static_cast<int>(next);
    push.dropWSI = static_cast<int>(drop);
    push.dp = CreateDropItem(itemIn(drop), 1000, pos, vel, rot);
    Send(push);
}

void AIBotLocalServer::SendGetDropItem(int guid, eEquipSlot slot, bool change,
                                       const OnGetDropItem& onResult) {
    const auto drop = _drops.find(guid);
    const int item = drop == _drops.end() ? 0 : drop->second;
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(item);
    if (!weapon) return;
    _drops.erase(drop);
    PlayerWeapon::SetAmmoByLocalData(*weapon, [&](int maxAmmo, int curAmmo, int magazine) {
        onResult(0, guid, item, static_cast<int>(slot), maxAmmo, curAmmo, magazine, change);
    });
    SYNC_REMOVE_DROP_ITEM removed;
    removed.GUID = guid;
    Send(removed);
}
