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
namespace DamageRules = QivData::DamageRules;

namespace {

constexpr int kFullHealth = 100;

std::int16_t ToInt16(int number) { return static_cast<std::int16_t>(number); }

int ItemIdInSlot(const Game3rdPlayer& player, eEquipSlot slot) {
    const auto weapon = player.weaponSlotMgr->GetPlayerWeapon(slot);
    return weapon ? weapon->weaponItemID : 0;
}

}  // namespace

// ---- the match ----

// Remembers the spawn points of the map for both teams, because this object replaces the game server, which
// otherwise chooses where players spawn.
void AIBotLocalServer::Initialize(GameMode& mode) {
    _gameMode = &mode;
    if (const auto world = Define::QivClient()->QivSceneManager().qivWorld)
        for (const int team : {0, 1})
            for (const auto& point : team == 0 ? world->StartPointTeamA : world->StartPointTeamB)
                if (point) _spawnPositions[team].push_back(point->WorldPose().position);
    GoalKill = GameRoom::currentRoomInfo().Rules().KillsToWin();
}

void AIBotLocalServer::GameStart(float gameTime, Handler<> onGameEnd) {
    _onGameTimeOver = std::move(onGameEnd);
    _startTime = World::current->clock.realTime;
    _gameEndTime = _startTime + gameTime;
}

double AIBotLocalServer::MatchTime() const { return World::current->clock.realTime - _startTime; }

// Returns the team's next spawn point. After the last spawn point, the first one follows again.
glm::vec3 AIBotLocalServer::GetSpawnPos(int team) {
    const int teamIndex = team == 0 ? 0 : 1;
    const auto& positions = _spawnPositions[teamIndex];
    if (positions.empty()) return glm::vec3(0);
    const std::size_t spawnIndex = _nextSpawnIndex[teamIndex]++;
    return positions[spawnIndex % positions.size()];
}

// Ends the match when its time is over, and sends the delayed messages that are due.
void AIBotLocalServer::OnPhysicsStep() {
    const double now = World::current->clock.realTime;
    if (_gameEndTime && *_gameEndTime <= now) {
        _gameEndTime.reset();
        _onGameTimeOver();
    }
    while (!sendEventList.empty() && sendEventList.begin()->first <= now) {
        auto [messageName, json] = std::move(sendEventList.extract(sendEventList.begin()).mapped());
        SendNow(messageName, std::move(json));
    }
}

// Delivers a message to the client as if the game server had sent it. The client handles it before this
// function returns, so the caller can read the new health and scores immediately.
void AIBotLocalServer::SendNow(const std::string& messageName, std::string json) {
    QivSignalR::Manager::PushFakeMessage(QivSignalR::eHubType::game, messageName, std::move(json));
}

void AIBotLocalServer::SendLater(double waitTime, std::string messageName, std::string json) {
    sendEventList.emplace(World::current->clock.realTime + waitTime,
                          std::pair(std::move(messageName), std::move(json)));
}

AIBotLocalServer::Player AIBotLocalServer::FindPlayer(int charIndex) const {
    return dynamic_cast<AIBotGame3rdPlayer*>(_gameMode->Get3rdPlayer(charIndex).Get());
}

// ---- hits ----

// Applies the damage of a bullet, which depends on the distance and on the body part that it hits.
void AIBotLocalServer::HitCharacter(const Player& attacker, const Player& victim, int weaponItemID,
                                    int hitBoxType) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponItemID);
    if (!weapon || !attacker || !victim) return;
    const float distance = glm::distance(attacker->GetPos(), victim->GetPos());
    const double damage = WeaponButeManager::GetDamage(*weapon, distance, hitBoxType);
    DamagePlayer(victim, attacker, damage, weaponItemID, hitBoxType);
}

// Lets the client show that a player attacks with a melee weapon.
void AIBotLocalServer::ShowMeleeAttack(int attackerIndex, int attackType, int weaponItemID) {
    SYNC_KNIFE_ATTACK attack;
    attack.charIndex = ToInt16(attackerIndex);
    attack.attackType = ToInt16(attackType);
    attack.weaponIndex = weaponItemID;
    Send(attack);
}

// A player attacks with a melee weapon: shows the attack, and applies its damage if it hits another player.
void AIBotLocalServer::HitKnife(const Game3rdPlayer& attackingPlayer, int attackType, int weaponItemID,
                                int victimIndex, int hitBoxType) {
    const int attackerIndex = attackingPlayer.playerIndex;
    ShowMeleeAttack(attackerIndex, attackType, weaponItemID);
    const Player attacker = FindPlayer(attackerIndex);
    const Player victim = FindPlayer(victimIndex);
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponItemID);
    if (!weapon || !attacker || !victim) return;
    const double damage = WeaponButeManager::GetKnifeDamage(*weapon, attackType, hitBoxType);
    DamagePlayer(victim, attacker, damage, weaponItemID, hitBoxType);
}

// Applies the damage of an explosion, which depends on the victim's distance from it.
void AIBotLocalServer::HitGrenade(const Player& attacker, const Player& victim, const glm::vec3& explosion,
                                  int weaponItemID) {
    constexpr int kBody = static_cast<int>(eHitBoxType::Body);
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponItemID);
    if (!weapon || !attacker || !victim) return;
    const float distance = glm::distance(explosion, victim->GetPos());
    const double damage = WeaponButeManager::GetDamage(*weapon, distance, kBody);
    DamagePlayer(victim, attacker, damage, weaponItemID, kBody);
}

namespace {

// Returns how much damage the victim's armour lets through, and how much armour is left. Which piece
// protects the victim depends on the part of the body that is hit.
DamageRules::DamageResult ReduceByArmour(const Game3rdPlayer& victim, int hitBoxType,
                                         DamageRules::AttackKind attackKind, double damage) {
    const eEquipSlot armourSlot = DamageRules::ArmourSlotFor(hitBoxType);
    const int armourItemId = GameMode::playerDatas()[victim.ukey].GetCostumeItemID(armourSlot);
    const auto* armourItem = GameData::FindCostume(armourItemId);
    return DamageRules::ApplyArmour(armourItem, victim.replicationData._ap, attackKind, damage);
}

int HealthOf(const Game3rdPlayer& player) { return player.replicationData._hp; }

// Returns whether a player can lose health. Dead players can't, and nobody can after the end of a round or in
// the first seconds after a respawn.
bool CanLoseHealth(const Game3rdPlayer& player, const GameMode& mode) {
    const bool isSpawnProtected = player.IsSuperMode();
    return !player.IsDead && !isSpawnProtected && !IsRoundOver(mode.phase);
}

// Returns whether two players are still in the match. Players can leave while the client handles a message,
// and references to them then become null.
bool AreStillInMatch(const AIBotLocalServer::Player& a, const AIBotLocalServer::Player& b) { return a && b; }

}  // namespace

// Takes health and armour from a player who was hit, and kills a player without any health left. Teammates
// do little or no damage to each other. `weaponItemID` has to be the id of a known weapon.
void AIBotLocalServer::DamagePlayer(const Player& victim, const Player& attacker, double damage,
                                    int weaponItemID, int hitBoxType) {
    const WEAPONINFO& weapon = *WeaponButeManager::GetWeaponInfo(weaponItemID);
    const auto attackKind = DamageRules::AttackKindOf(weapon.nWeaponClass);
    const bool isFriendlyFire = _gameMode->IsSameTeam(*attacker, *victim);
    if (isFriendlyFire) damage *= DamageRules::FriendlyFireFactor(attackKind);
    if (damage <= 0 || !CanLoseHealth(*victim, *_gameMode)) return;
    RememberAttacker(*victim, attacker);  // An attacker who doesn't kill the victim may get an assist.

    const auto [damageToHealth, armourLeft] = ReduceByArmour(*victim, hitBoxType, attackKind, damage);
    const int lostHealth = std::min(HealthOf(*victim), static_cast<int>(damageToHealth));
    ApplyDamage(*victim, *attacker, lostHealth, armourLeft, weaponItemID, hitBoxType);
    if (!AreStillInMatch(victim, attacker)) return;
    if (HealthOf(*victim) <= 0) Die(victim, attacker, weaponItemID, hitBoxType);
}

// Sends the client a player's new health and armour. The client stores them before this function returns.
void AIBotLocalServer::ApplyDamage(const AIBotGame3rdPlayer& victim, const AIBotGame3rdPlayer& attacker,
                                   int lostHealth, int armourLeft, int weaponItemID, int hitBoxType) {
    SYNC_DAMAGE message;
    message.victimCharIndex = ToInt16(victim.playerIndex);
    message.attackerIndex = ToInt16(attacker.playerIndex);
    message.damage = ToInt16(lostHealth);
    message.hitNodeType = ToInt16(hitBoxType);  // selects the hit sound that the client plays
    message.health = ToInt16(std::max(0, victim.replicationData._hp - lostHealth));
    message.SetWeapon(weaponItemID);
    message.SetArmour(std::clamp(armourLeft, 0, 255));
    Send(message);
}

// Stores who hit the victim last. If an enemy had hit the victim before, that enemy may get an assist;
// teammates, and the victim itself, never do.
void AIBotLocalServer::RememberAttacker(AIBotGame3rdPlayer& victim, const Player& attacker) {
    const Player& previousAttacker = victim.LastAttacker;
    if (previousAttacker && !_gameMode->IsSameTeam(*previousAttacker, victim))
        victim.SetAssistant(previousAttacker);
    victim.LastAttacker = attacker;
}

// ---- death and score ----

// Kills the local player, who has fallen out of the map or given up. Victim and killer are the same,
// so nobody gets a kill.
void AIBotLocalServer::Suicide() {
    const auto localPlayer = _gameMode ? _gameMode->GetGamePlayer() : nullptr;
    const Player player = localPlayer ? FindPlayer(localPlayer->GetPlayerIndex()) : nullptr;
    constexpr int kNoWeapon = 0;
    if (player) Die(player, player, kNoWeapon, static_cast<int>(eHitBoxType::Body));
}

// Creates a weapon that lies on the ground for some seconds.
DropItem AIBotLocalServer::CreateDropItem(int itemID, int seconds, const glm::vec3& pos, const glm::vec3& vel,
                                          const glm::quat& rotation) {
    DropItem item;
    item.SetItem(dropGUID++, itemID);
    item.SetSecondsLeft(seconds);
    item.pos.SetPosition(pos);
    item.pos.vVel = vel;
    item.pos.rot = rotation;
    _droppedItems[item.Uid()] = itemID;
    return item;
}

namespace {

// Returns the player whom the death message names as assistant. If nobody assisted, that is the last
// attacker, because the message can't leave the assistant out.
AIBotLocalServer::Player AssistantOrLastAttacker(const AIBotGame3rdPlayer& victim,
                                                 const AIBotLocalServer::Player& killer) {
    // PriveusAttacker hit the victim before the killer did.
    if (victim.PriveusAttacker) return victim.PriveusAttacker;
    return victim.LastAttacker ? victim.LastAttacker : killer;
}

// Creates the message that a player has died. The caller adds the weapon that the player drops.
SYNC_DIE DeathMessage(const Game3rdPlayer& victim, const Game3rdPlayer& killer,
                      const Game3rdPlayer& assistant, int weaponItemID, int hitBoxType) {
    SYNC_DIE message;
    message.charIndex = ToInt16(victim.playerIndex);
    message.killerIndex = ToInt16(killer.playerIndex);
    message.killWeaponIndex = weaponItemID;
    message.hitNode = ToInt16(hitBoxType);
    message.assistCharIndex = ToInt16(assistant.playerIndex);
    return message;
}

}  // namespace

void AIBotLocalServer::Die(const Player& victim, const Player& attacker, int weaponItemID, int hitBoxType) {
    if (!victim->IsDead) KillPlayer(victim, attacker, weaponItemID, hitBoxType);
}

// Kills a player: the other team gets a point, and the victim respawns later.
void AIBotLocalServer::KillPlayer(const Player& victim, const Player& killer, int weaponItemID,
                                  int hitBoxType) {
    SendDeath(*victim, killer, weaponItemID, hitBoxType);  // The client marks the victim as dead.
    AddPointAgainst(victim->team);
    if (!AreStillInMatch(victim, killer)) return;
    SendStatisticsOfKill(victim, killer);
    ScheduleRespawn(*victim);
}

// Tells the client that a player has died and has dropped the first of his weapons.
void AIBotLocalServer::SendDeath(const AIBotGame3rdPlayer& victim, const Player& killer, int weaponItemID,
                                 int hitBoxType) {
    const Player assistant = AssistantOrLastAttacker(victim, killer);
    SYNC_DIE message = DeathMessage(victim, *killer, *assistant, weaponItemID, hitBoxType);
    message.DroppedWeapon() = DropFirstWeapon(victim);
    Send(message);
}

DropItem AIBotLocalServer::DropFirstWeapon(const AIBotGame3rdPlayer& victim) {
    constexpr int kLifetime = 20;  // seconds
    constexpr glm::vec3 kFalling{0, -1, 0};
    const int firstWeapon = ItemIdInSlot(victim, victim.weaponSlotMgr->GetFirstEquipSlot());
    return CreateDropItem(firstWeapon, kLifetime, victim.GetPos(), kFalling, victim.Gv_LookRot());
}

// Gives a point to the opponents of a victim's team, even if the victim was killed by a teammate.
void AIBotLocalServer::AddPointAgainst(int victimTeam) {
    const bool blueScores = victimTeam == 0;
    SYNC_GAME_REPLICATION_INFO score;
    score.type = blueScores ? eChangeBTeamScore : eChangeATeamScore;
    score.value1 = (blueScores ? _gameMode->BlueTeamScore : _gameMode->RedTeamScore) + 1;
    Send(score);
}

// Tells the client a new value of a player, like the number of kills.
void AIBotLocalServer::SendPlayerValue(const Game3rdPlayer& player, int type, int value) {
    SYNC_USER_REPLICATION_INFO info;
    info.charIndex = ToInt16(player.playerIndex);
    info.type = ToInt16(type);
    info.value = value;
    Send(info);
}

void AIBotLocalServer::SendScore(const Game3rdPlayer& player) {
    const ReplicationData& data = player.replicationData;
    SendPlayerValue(player, Score, DamageRules::Score(data._kill, data._assist));
}

// Sends the new numbers of kills, assists and deaths after a player's death. Killing a teammate or oneself
// doesn't count as a kill.
void AIBotLocalServer::SendStatisticsOfKill(const Player& victim, const Player& killer) {
    if (killer != victim && !_gameMode->IsSameTeam(*killer, *victim))
        SendPlayerValue(*killer, Kill, killer->replicationData._kill + 1);
    const Player assistant = victim->PriveusAttacker;  // the player who hit the victim before the killer did
    if (assistant && assistant != killer) {
        SendPlayerValue(*assistant, Assist, assistant->replicationData._assist + 1);
        SendScore(*assistant);
    }
    SendScore(*killer);
    SendDeathAndRecovery(victim);
}

// Tells the client that a player has died, and immediately afterwards that the player is alive with full
// health, because the respawn message, which comes later, doesn't contain these values.
void AIBotLocalServer::SendDeathAndRecovery(const Player& victim) {
    constexpr int kDead = 1, kAlive = 0;
    SendPlayerValue(*victim, Health, 0);
    SendPlayerValue(*victim, Death, victim->replicationData._death + 1);
    SendPlayerValue(*victim, DeadState, kDead);
    SendPlayerValue(*victim, Health, kFullHealth);
    SendPlayerValue(*victim, DeadState, kAlive);
}

// Lets a dead player spawn again after a moment, with the message that a game server would send.
void AIBotLocalServer::ScheduleRespawn(const AIBotGame3rdPlayer& player) {
    constexpr double kRespawnDelay = 2;        // seconds
    constexpr float kSpawnProtectionTime = 3;  // seconds
    SYNC_RESPAWN respawn;
    respawn.charIndex = ToInt16(player.playerIndex);
    respawn.vPos = player.mySpawnPos;
    respawn.superModeTime = kSpawnProtectionTime;
    PacketSendTimer(kRespawnDelay, respawn);
}

// ---- weapons ----

// Shows a bot's shot on the screen, and applies its damage.
void AIBotLocalServer::Fire(int charIndex, int weaponItemID, const Bullets& bulletList) {
    SYNC_FIRE fire;
    fire.charIndex = ToInt16(charIndex);
    fire.weaponIndex = weaponItemID;
    for (const FIREBULLETINFO& bullet : bulletList) fire.shotDirList.push_back(bullet.shotDir);
    Send(fire);
    Fire2(charIndex, weaponItemID, bulletList);
}

// Applies the damage of a shot without showing the shot. The client has already shown the local player's
// shots, so this is enough for them.
void AIBotLocalServer::Fire2(int charIndex, int weaponItemID, const Bullets& bulletList) {
    for (const FIREBULLETINFO& bullet : bulletList)
        HitCharacter(FindPlayer(charIndex), FindPlayer(bullet.hitCharIndex), weaponItemID,
                     bullet.hitNodeType);
}

// Shows that a player now holds the weapon from the slot `slot`.
void AIBotLocalServer::ChangeWeapon(const Game3rdPlayer& sender, eEquipSlot slot) {
    const auto weapon = sender.weaponSlotMgr->GetPlayerWeapon(slot);
    if (!weapon) return;
    SYNC_WEAPON_INFO info;
    info.charIndex = ToInt16(sender.playerIndex);
    info.weaponIndex = weapon->weaponItemID;
    info.SetSlot(static_cast<int>(slot));
    Send(info);
}

// Drops the weapon in the slot `drop` on the ground, and takes the weapon in the slot `next` in hand.
void AIBotLocalServer::SendDropItem(const Game3rdPlayer& sender, eEquipSlot next, eEquipSlot drop,
                                    const glm::vec3& pos, const glm::vec3& vel, const glm::quat& rotation) {
    constexpr int kDroppedWeaponLifetime = 1000;  // seconds
    SYNC_DROP_ITEM message;
    message.charIndex = ToInt16(sender.playerIndex);
    message.SetNewWeapon(ItemIdInSlot(sender, next), static_cast<int>(next));
    const int droppedItemID = ItemIdInSlot(sender, drop);
    message.SetDroppedWeapon(CreateDropItem(droppedItemID, kDroppedWeaponLifetime, pos, vel, rotation),
                             static_cast<int>(drop));
    Send(message);
}

namespace {

struct Ammo {
    int reserve = 0, loaded = 0, magazineSize = 0;
};

// Returns the ammunition that a weapon has at the start of a match.
Ammo GetFullAmmo(const WEAPONINFO& weapon) {
    Ammo full;
    PlayerWeapon::SetAmmoByLocalData(weapon, [&full](int reserve, int loaded, int magazineSize) {
        full = {reserve, loaded, magazineSize};
    });
    return full;
}

}  // namespace

// Removes a dropped weapon from the ground, and calls `onResult`, which gives it to the local player with
// full ammunition. Does nothing if the weapon has already disappeared.
void AIBotLocalServer::PickUpWeapon(int itemUid, eEquipSlot slot, bool equipsImmediately,
                                    const OnWeaponPickedUp& onResult) {
    const auto dropped = _droppedItems.find(itemUid);
    if (dropped == _droppedItems.end()) return;
    const int weaponItemId = dropped->second;
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponItemId);
    if (!weapon) return;
    _droppedItems.erase(dropped);
    const Ammo ammo = GetFullAmmo(*weapon);
    constexpr int kSuccess = 0;
    onResult(kSuccess, itemUid, weaponItemId, static_cast<int>(slot), ammo.reserve, ammo.loaded,
             ammo.magazineSize, equipsImmediately);
    SYNC_REMOVE_DROP_ITEM removed;
    removed.SetItemUid(itemUid);
    Send(removed);
}
