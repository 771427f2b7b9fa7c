// Damage, deaths and revivals in a raid, and the items that players find.
#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

#include "client/ai/monsters/display_attribute.h"
#include "client/ai/monsters/npc.h"
#include "client/ai/raid/manager.h"
#include "client/ai/raid/pve_mode.h"
#include "client/ai/raid/pve_players.h"
#include "client/ai/raid/raid_events.h"
#include "client/core/define.h"
#include "client/data/tables/game_data.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/match_events.h"
#include "client/net/manager.h"
#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/raid_protocol.h"
#include "client/net/protocol/round_protocol.h"
#include "client/player/pv_player_viewer.h"
#include "client/player/weapons/blast.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/map/drop_item_element.h"
#include "client/world/map/interact_item_element.h"
#include "client/world/sound/bullet_sounds.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/navigation/navigation.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using QivSignalR::eHubType;

namespace PVE {

namespace {

using Cameras = GameCameraManager;

NormalZombieSyncObject* AsZombie(const Manager::Npc& monster) {
    return dynamic_cast<NormalZombieSyncObject*>(monster.Get());
}

// Whether the dead local player can still decide to pay for his revival.
bool IsRevivalOffered() {
    const auto menu = RaidEvents::Instance().reviveMenu;
    return menu && menu->IsRevivePopupActive();
}

// Tells the server which monsters the local player has hit without a gun.
void SendMonsterHits(int weaponItemID, std::vector<std::int16_t> monsterUids) {
    UPDATE_PLAYER_ATTACK_MONSTER attack;
    attack.weaponIndex = weaponItemID;
    attack.shotCount = 1;
    attack.SetHitMonsters(std::move(monsterUids));
    QivSignalR::Manager::Notify(eHubType::game, attack);
}

// Returns where the item of a dead monster lies: on the ground nearest to the position that the server has
// sent. The server doesn't know the walls, so its position may be inside one. The monster's own position
// isn't used, because it differs a little from client to client.
glm::vec3 DropPosition(const SYNC_MONSTER_DIE& push, const NPC& monster) {
    constexpr float kSearchRadius = 8;
    const glm::vec3 position = push.BoxPosition();
    const bool isUnknown = position == glm::vec3();
    if (isUnknown) return monster.GetPos();
    return NearestGround(position, kSearchRadius).value_or(position);
}

}  // namespace

// ---- damage and death of monsters ----

// A player has hit a monster: shows the hit, and updates the monster's health. `healthLeft` is -1 if the
// server hasn't sent it. If the monster is the boss, the health bar on the HUD follows.
void PVEMode::OnMonsterHit(int monsterUid, int attackerIndex, int damage,
                           const std::vector<std::uint8_t>& hitBoxes, int healthLeft) {
    const auto monster = Manager::Instance().GetLiveNpc(monsterUid);
    if (!monster) return;
    if (auto* zombie = AsZombie(monster)) zombie->Hit(attackerIndex, damage, hitBoxes);
    const bool hasServerHealth = healthLeft != -1;
    monster->_hp = hasServerHealth ? healthLeft : monster->_hp - damage;
    const bool isBoss = monster->_monsterData && monster->_monsterData->isBoss;
    if (isBoss) ShowBossHealth(monster->_hp);
}

// A monster has died: lets it fall, places the item that it drops, and updates the number of kills.
void PVEMode::OnMonsterDie(const SYNC_MONSTER_DIE& push) {
    const int monsterUid = push.MonsterUid(), killsInStage = push.KillsInStage();
    Manager& manager = Manager::Instance();
    const auto monster = manager.GetLiveNpc(monsterUid);
    if (!monster) return;
    const glm::vec3 dropPosition = DropPosition(push, *monster);
    if (auto* zombie = AsZombie(monster)) zombie->UpdateDead();
    manager.MonsterDropItem(push.DropItemUID, dropPosition);
    ShowKillsInStage(killsInStage);
}

// ---- damage and death of players ----

// Shows the hit to the player whom a monster has struck, and plays the sound of the hit at the monster.
void PVEMode::OnMonsterAttackPlayer(const SYNC_MONSTER_ATTACK_PLAYER& push) {
    constexpr int kShownDamage = 10;  // the message doesn't contain the damage
    const int monsterUid = push.MonsterUid(), victimIndex = push.VictimIndex();
    ShowHitUi(victimIndex, monsterUid, kShownDamage);
    if (!IsLocalPlayer(victimIndex)) return;
    const auto monster = Manager::Instance().GetLiveNpc(monsterUid);
    PlayHitSound("player_hit", monster ? monster->GetPos() : GameCameraManager::ViewPosition());
}

void PVEMode::OnMsgSCDie(Hub&, const Push& push) {
    const auto death = QivSignalR::ReadPush<SYNC_DIE>(push);
    OnRecevieSetDie(death.charIndex, death.killerIndex, death.killWeaponIndex, death.hitNode);
    if (IsLocalPlayer(death.charIndex)) ShowReviveMenuUi(static_cast<float>(death.RevivalDecisionTime()));
}

// The killer's index is ignored, because the killer is a monster.
void PVEMode::OnRecevieSetDie(int charIndex, int /*killerIndex*/, int killWeaponItemID, int hitBoxType) {
    ShowPlayerDeath(charIndex, killWeaponItemID, hitBoxType);
}

// Lets a player's body fall. The local player loses control of his own character, and reads in the chat about
// the deaths of others.
void PVEMode::ShowPlayerDeath(int playerIndex, int killerWeaponID, int hitBoxType) {
    constexpr int kPlayerHasFallen = 110674;  // "{0} has fallen."
    const Player victim = FindPlayer(playerIndex);
    if (!victim) return;
    const bool isLocalPlayer = IsLocalPlayer(playerIndex);
    const bool isWatched = Cameras::Instance().currentPlayer == playerIndex;
    const Player noKiller;  // The killer is a monster, which the camera doesn't show.
    if (isLocalPlayer || isWatched) StartDeathCamera(noKiller);
    if (isLocalPlayer)
        EndControlOfCharacter(victim, killerWeaponID);
    else
        AddSystemChatMessage(kPlayerHasFallen, victim->strUserName);
    victim->OnDie(/*attackPos=*/victim->GetPos(), killerWeaponID, hitBoxType);
    if (_gameHud) UpdateRanks();
}

// Ends the local player's control of his character, whose body he now sees from outside.
void PVEMode::EndControlOfCharacter(const Player& localPlayer, int killerWeaponID) {
    SetPlayerModelVisible(localPlayer, true);
    _gamePlayer->OnDie();
    MatchEvents::Instance().crossHairVisibilityChanged(false, killerWeaponID);
    localPlayer->replicationData._hp = 0;
}

void PVEMode::OnRecevieSetPlayerOut(int charIndex) {
    GameMode::OnRecevieSetPlayerOut(charIndex);
    if (_gameHud) UpdateRanks();  // null while the match loads
}

// ---- revival ----

// Lets the dead local player observe the others, unless he can still decide about his revival.
void PVEMode::ObserveAfterDeath(const Player&) {
    if (IsRevivalOffered()) return;
    _isEliminated = true;
    if (ObserveNextPlayer()) MatchEvents::Instance().observingStarted();
}

// Ends the offer of a revival. From now on, the local player observes the others.
void PVEMode::GiveUpRevival() {
    if (IsRevivalOffered()) RaidEvents::Instance().reviveOfferEnded();
    ObserveAfterDeath({});
}

// Spawns a player. Monsters leave the area, and ignore him for `protectionTime` seconds.
void PVEMode::OnRecevieSetRespawn(int charIndex, const glm::vec3& position, float protectionTime) {
    GameMode::OnRecevieSetRespawn(charIndex, position, protectionTime);
    Manager& manager = Manager::Instance();
    manager.ClearSpawnArea(position);
    if (_gameHud) UpdateRanks();
    if (auto* const player = manager.GetPlayer(charIndex))
        player->_ignoredByMonstersUntil = World::current->clock.gameTime + protectionTime;
    if (IsLocalPlayer(charIndex))
        OnLocalPlayerRespawned(position, protectionTime);
    else if (_isEliminated)
        ObserveRespawnedPlayer(charIndex);
}

// An eliminated local player can only watch. If he watches nobody yet, he now observes the player who has
// respawned.
void PVEMode::ObserveRespawnedPlayer(int playerIndex) {
    const bool isObserving = Cameras::Instance().currentState == Cameras::CameraState::ObservePV;
    if (!isObserving) {
        _coDieCamera.Stop();
        ObserveNextPlayer(playerIndex);
    }
    MatchEvents::Instance().observingStarted();
}

void PVEMode::OnLocalPlayerRespawned(const glm::vec3& position, float protectionTime) {
    _isEliminated = false;
    _gamePlayer->SetViewDirection(Manager::Instance().SpawnRotation(position));
    GetPvPlayerViewer().SetSuperMode(protectionTime);
    if (IsRevivalOffered()) RaidEvents::Instance().reviveOfferEnded();
}

// ---- scores ----

std::vector<GameMode::Player> PVEMode::GetUserRank() const {
    std::vector<Player> rank;
    for (const auto& [index, player] : _3rdPlayers) rank.push_back(player);
    const auto scoreOf = [](const Player& player) { return player->replicationData._score; };
    std::ranges::sort(rank, std::greater(), scoreOf);
    return rank;
}

// Updates the HUD when one of a player's values has changed.
void PVEMode::OnMsgSCReplicationInfo(Hub& hub, const Push& push) {
    GameMode::OnMsgSCReplicationInfo(hub, push);
    const auto change = QivSignalR::ReadPush<SYNC_USER_REPLICATION_INFO>(push);
    if (change.type == Score || change.type == Death) UpdateRanks();
    if (change.type == Kill && IsLocalPlayer(change.charIndex)) ShowOwnKills(change.value);
}

// Updates the HUD when one of the match's values has changed.
void PVEMode::OnRecevieSetGameReplicationInfo(int type, int value1, int value2) {
    constexpr int kTeamKills = eChangeATeamScore;  // all players are in team A
    GameMode::OnRecevieSetGameReplicationInfo(type, value1, value2);
    if (type == kTeamKills) ShowTeamKills(value1);
    if (type == eRevivalRemainTime) RaidEvents::Instance().reviveTimeUpdated(value1);
}

// ---- items ----

// Asks the server for an item that the local player wants to take. `price` is in points.
bool PVEMode::SendGetGameConsumable(int uid, int price) {
    if (_pendingPickup) return false;
    _pendingPickup = {.uid = uid, .price = price, .isWeapon = false};
    UPDATE_STAGE_GET_ITEM pickup;
    pickup.SetBoxUid(uid);
    QivSignalR::Manager::Notify(eHubType::game, pickup);
    return true;
}

// A box has a new item, which is free: players pay only for the first one in a box. If the local player was
// just asking for the old item, his request has failed.
void PVEMode::OnBoxRefilled(int stageID, int itemUid) {
    RefusePickup(itemUid);
    constexpr int kFree = 0;
    Manager::Instance().RefillBox(stageID, itemUid, kFree);
}

// A player has taken an item: applies its effect, and removes it from the stage.
void PVEMode::OnItemTaken(const SYNC_STAGE_GET_ITEM& push) {
    const int finderIndex = push.PlayerIndex(), newHealth = push.NewHealth(), itemUid = push.BoxUid();
    const auto effect = static_cast<ItemFuncType>(push.Effect());
    const bool isWatched = Cameras::Instance().currentPlayer == finderIndex;
    if (isWatched) RaidEvents::Instance().consumableFound(effect);  // The HUD shows what it was.
    ApplyItemEffect(finderIndex, effect, newHealth);
    if (IsLocalPlayer(finderIndex)) ConfirmPickup(itemUid);
    RemoveItem(itemUid);
}

// Applies the effect of an item to the player who has found it. `newHealth` is his health after an item that
// heals.
void PVEMode::ApplyItemEffect(int finderIndex, ItemFuncType effect, int newHealth) {
    if (effect == ItemFuncType::AllAmmoRefill) {
        RefillGuns(finderIndex);
        PlayPickupSound("drop_item_magazine", finderIndex);
    }
    if (effect == ItemFuncType::HealPlayer_Absolute) {
        HealPlayer(finderIndex, newHealth);
        PlayPickupSound("drop_item_hp", finderIndex);
    }
}

// Plays a sound at the position of the player who has found an item, or everywhere if the camera shows the
// match through this player's eyes.
void PVEMode::PlayPickupSound(const char* sound, int finderIndex) {
    const bool isWatched = Cameras::Instance().currentPlayer == finderIndex;
    const Player finder = FindPlayer(finderIndex);
    if (isWatched || !finder)
        Define::SoundMgr().PlaySound(sound, nullptr, false);
    else
        Define::SoundMgr().PlaySound(sound, finder->GetPos());
}

void PVEMode::OnSYNC_REMOVE_DROP_ITEM(Hub&, const Push& push) {
    RemoveItem(QivSignalR::ReadPush<SYNC_REMOVE_DROP_ITEM>(push).ItemUid());
}

// Removes an item that has been taken or has expired. If the local player has asked for it, his request
// ends, and he pays nothing.
void PVEMode::RemoveItem(int uid) {
    const bool wasInBox = InteractItemElement::Deactivate(uid);
    if (!wasInBox) DropItemElement::Remove(uid);
    if (_pendingPickup && !_pendingPickup->isWeapon) RefusePickup(uid);
}

void PVEMode::SpendPoints(int points) {
    const auto localPlayer = _gamePlayer ? _gamePlayer->GetMy3rdPlayer() : nullptr;
    if (auto* const raidPlayer = dynamic_cast<PVE3rdPlayer*>(localPlayer.Get()))
        raidPlayer->_pvePoint -= points;
}

// Sets the health of a player who has taken a medicine pack, and shows the effect.
void PVEMode::HealPlayer(int playerIndex, int newHealth) {
    const Player player = FindPlayer(playerIndex);
    if (!player) return;
    player->replicationData._hp = newHealth;
    if (IsLocalPlayer(playerIndex))
        _pvPlayerViewer->PlayHealEffect();
    else if (const auto model = player->GetTrans())
        Define::EffectManager().Spawn(eEventName::GVHeal_Target, model, 3);  // 3 seconds
}

namespace {

// Fills the magazine of a gun. The reserve becomes as large as at the beginning of the match. If the player
// already has more than that, the reserve doesn't change.
void RefillGun(PlayerWeapon& gun, int initialReserve) {
    const auto refill = [&](int fullReserve, int loadedAmmo, int magazineSize) {
        const int currentReserve = gun.CurMaxAmmo;
        gun.SetAmmo(std::max({fullReserve, initialReserve, currentReserve}), loadedAmmo, magazineSize);
    };
    PlayerWeapon::SetAmmoByLocalData(*gun.weaponInfo, refill);  // calls refill with full ammunition
}

}  // namespace

// Refills all guns of a player who has taken an ammunition pack.
void PVEMode::RefillGuns(int playerIndex) {
    using enum eEquipSlot;
    const Player player = FindPlayer(playerIndex);
    if (!player) return;
    for (const auto slot : {WEAPONSLOT_MAIN_1, WEAPONSLOT_MAIN_2, WEAPONSLOT_PISTOL}) {
        const auto gun = player->weaponSlotMgr->GetPlayerWeapon(slot);
        if (gun && gun->weaponInfo) RefillGun(*gun, player->weaponSlotMgr->InitialReserveAmmo(slot));
    }
    // Ammunition packs show the same visual effect as medicine packs.
    if (IsLocalPlayer(playerIndex)) _pvPlayerViewer->PlayHealEffect();
}

// ---- knives and explosions ----

// Reports a hit with a melee weapon. Players fight only monsters here, so `hitCharIndex` is the uid of a
// monster, not the index of a player.
void PVEMode::SendKnifeAttack(Game3rdPlayer&, int, int weaponItemID, int hitCharIndex, int,
                              const glm::vec3&) {
    const auto monsterUid = static_cast<std::int16_t>(hitCharIndex);
    SendMonsterHits(weaponItemID, {monsterUid});
}

namespace {

// Returns the squared distance from an explosion to the nearest point that counts: the monster's feet, its
// body or its head. Tall monsters are hit far above their feet.
float SquaredBlastDistance(const NPC& monster, const glm::vec3& explosion) {
    const glm::vec3 toFeet = monster.GetPos() - explosion;
    float nearest = glm::dot(toFeet, toFeet);
    if (!monster._modelObj) return nearest;
    for (const auto type : {eHitBoxType::Body, eHitBoxType::Head}) {
        const auto hitBox = monster._modelObj->GetHitBox(type);
        if (!hitBox) continue;
        const glm::vec3 toHitBox = hitBox->Owner().WorldPose().position - explosion;
        nearest = std::min(nearest, glm::dot(toHitBox, toHitBox));
    }
    return nearest;
}

// Returns whether an explosion is near enough to hurt a monster, and no obstacle protects the monster.
//
// The weapon's range is compared with the squared distance, so that explosions hurt monsters only within a
// few metres.
bool IsHurtByExplosion(const NPC& monster, const glm::vec3& explosion, const WEAPONINFO& weapon,
                       LayerMask obstacles) {
    constexpr glm::vec3 kChestHeight{0, 1.5f, 0};
    constexpr glm::vec3 kRayHeight{0, 1, 0};  // above the explosion, so that the ray doesn't hit the ground
    constexpr float kExtraRange = 5;
    const float squaredDistance = SquaredBlastDistance(monster, explosion);
    if (squaredDistance > weapon.fRange + kExtraRange) return false;
    const glm::vec3 toChest = monster.GetPos() - explosion + kChestHeight;
    const Hit hit = CastRay(explosion + kRayHeight, toChest, glm::length(toChest), obstacles);
    return !BlocksBlast(hit) && DealsBlastDamage(weapon, std::sqrt(squaredDistance));
}

// Returns what can stop the ray from an explosion to a monster: walls, and monsters themselves. If the ray
// passed through the monster, it could hit a wall behind, which would wrongly count as cover.
LayerMask ExplosionObstacles(const GamePlayer& localPlayer) {
    const auto monsterHitBoxes = static_cast<LayerMask>(localPlayer.GetEnemyHitBoxLayer());
    return World::current->layers.Mask({"WorldModel"}) | monsterHitBoxes;
}

}  // namespace

// Returns the uids of the monsters that an explosion hurts. Returns none for explosions of other players,
// because the client of each player reports whom his explosions hurt.
std::vector<std::int16_t> PVEMode::CheckAIBomb(int attacker, const WEAPONINFO& weapon,
                                               const glm::vec3& explosionCentre) {
    if (!IsLocalPlayer(attacker)) return {};
    return ReportExplosionHits(weapon, explosionCentre);
}

// Tells the server which monsters an explosion of the local player hurts, and returns their uids.
std::vector<std::int16_t> PVEMode::ReportExplosionHits(const WEAPONINFO& weapon,
                                                       const glm::vec3& explosionCentre) {
    constexpr int kExplosionWeaponID = 0;
    const LayerMask obstacles = ExplosionObstacles(*_gamePlayer);
    std::vector<std::int16_t> hurtMonsters;
    for (const auto& monster : Manager::Instance().GetLiveNpcList()) {
        const bool isAlive = monster && !monster->_isDead;
        if (isAlive && IsHurtByExplosion(*monster, explosionCentre, weapon, obstacles))
            hurtMonsters.push_back(static_cast<std::int16_t>(monster->_uid));
    }
    if (!hurtMonsters.empty()) SendMonsterHits(kExplosionWeaponID, hurtMonsters);
    return hurtMonsters;
}

}  // namespace PVE
