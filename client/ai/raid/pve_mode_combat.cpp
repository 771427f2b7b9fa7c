// What players and monsters do to each other, and what players find.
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

NormalZombieSyncObject* Zombie(const Manager::Npc& npc) {
    return dynamic_cast<NormalZombieSyncObject*>(npc.Get());
}

// To come back for a coin: not once he has decided, or if he has no coin.
bool MayComeBack() {
    const auto menu = RaidEvents::Instance().reviveMenu;
    return menu && menu->IsRevivePopupActive();
}

void TellOfHits(int weaponIndex, std::vector<std::int16_t> monsters) {
    UPDATE_PLAYER_ATTACK_MONSTER hits;
    hits.weaponIndex = weaponIndex;
    hits.shotCount = 1;
    hits.ml = std::move(monsters);
    QivSignalR::Manager::Notify(eHubType::game, hits);
}

// The same for everybody, though it falls somewhere else on each screen. Servers know no walls.
glm::vec3 PlaceOfDrop(const SYNC_MONSTER_DIE& push, const NPC& monster) {
    constexpr float kAside = 8;
    const glm::vec3 place = push.DP;
    if (place == glm::vec3()) return monster.GetPos();
    return NearestGround(place, kAside).value_or(place);
}

}  // namespace

// ---- monsters suffer ----

void PVEMode::DamageUpdate(int uid, int charIndex, int damage, const std::vector<std::uint8_t>& hitList,
                           int monsterHp) {
    const auto monster = Manager::Instance().GetLiveNpc(uid);
    if (!monster) return;
    if (auto* zombie = Zombie(monster)) zombie->Hit(charIndex, damage, hitList);
    monster->_hp = monsterHp != -1 ? monsterHp : monster->_hp - damage;
    const auto* stage = Manager::Instance().playingStageInfo();
    if (monster->_monsterData && monster->_monsterData->isBoss && stage)
        ShowBossHPUi(monster->_hp, stage->TGMH);
}

void PVEMode::OnMonsterDie(const SYNC_MONSTER_DIE& push) {
    Manager& stages = Manager::Instance();
    const auto monster = stages.GetLiveNpc(push.UID);
    if (!monster) return;
    const glm::vec3 place = PlaceOfDrop(push, *monster);
    if (auto* zombie = Zombie(monster)) zombie->UpdateDead();
    stages.MonsterDropItem(push.DropItemUID, place);
    UpdateScoreBoardGoalKil(push.MDC);
}

// ---- players suffer ----

void PVEMode::OnMsgSCDie(Hub&, const Push& push) {
    const auto die = QivSignalR::ReadPush<SYNC_DIE>(push);
    OnRecevieSetDie(die.charIndex, die.killerIndex, die.killWeaponIndex, die.hitNode);
    if (IsLocalPlayer(die.charIndex)) ShowReviveMenuUi(die.RDW);
}

// He falls where he stands: what has killed him is no player.
void PVEMode::OnRecevieSetDie(int charIndex, int /*killerIndex*/, int killWeaponIndex, int hitNode) {
    const Player victim = Get3rdPlayer(charIndex);
    if (!victim) return;
    if (IsLocalPlayer(charIndex) || Cameras::Instance().currentPlayer == charIndex) StartDieCamera({});
    if (IsLocalPlayer(charIndex)) {
        OnVisibleGVModel(victim, true);
        _gamePlayer->OnDie();
        MatchEvents::Instance().crossHairVisibilityChanged(false, killWeaponIndex);
        victim->replicationData._hp = 0;
    } else {
        constexpr int kHasFallen = 110674;
        AddSystemChatMessage(kHasFallen, victim->strUserName);
    }
    victim->OnDie(victim->GetPos(), killWeaponIndex, hitNode);
    if (_gameHud) UpdateRanks();
}

void PVEMode::OnRecevieSetPlayerOut(int charIndex) {
    GameMode::OnRecevieSetPlayerOut(charIndex);
    if (_gameHud) UpdateRanks();  // it may still load
}

// ---- who has fallen for good watches the others ----

void PVEMode::ObserveAfterDeath(const Player&) {
    if (MayComeBack()) return;
    _isEliminated = true;
    if (ObserveNextPlayer()) MatchEvents::Instance().observingStarted();
}

void PVEMode::GiveUpRevival() {
    if (MayComeBack()) RaidEvents::Instance().reviveWithdrawn();
    ObserveAfterDeath({});
}

void PVEMode::OnRecevieSetRespawn(int charIndex, const glm::vec3& vPos, float superModeTime) {
    GameMode::OnRecevieSetRespawn(charIndex, vPos, superModeTime);
    Manager::Instance().ClearSpawnArea(vPos);
    if (_gameHud) UpdateRanks();
    if (auto* const player = Manager::Instance().GetPlayer(charIndex))
        player->_unseenUntil = World::current->clock.gameTime + superModeTime;
    if (IsLocalPlayer(charIndex)) {
        _isEliminated = false;
        _gamePlayer->Face(Manager::Instance().GetLookRot(vPos));
        GetPvPlayerViewer().SetSuperMode(superModeTime);
        if (MayComeBack()) RaidEvents::Instance().reviveWithdrawn();
        return;
    }
    if (!_isEliminated) return;
    if (Cameras::Instance().currentState != Cameras::CameraState::ObservePV) {
        _coDieCamera.Stop();
        ObserveNextPlayer(charIndex);
    }
    MatchEvents::Instance().observingStarted();
}

// ---- who does how well ----

std::vector<GameMode::Player> PVEMode::GetUserRank() const {
    std::vector<Player> rank;
    for (const auto& [index, player] : _3rdPlayers) rank.push_back(player);
    std::ranges::sort(rank, std::greater(),
                      [](const Player& player) { return player->replicationData._score; });
    return rank;
}

void PVEMode::OnMsgSCReplicationInfo(Hub& hub, const Push& push) {
    GameMode::OnMsgSCReplicationInfo(hub, push);
    const auto info = QivSignalR::ReadPush<SYNC_USER_REPLICATION_INFO>(push);
    if (info.type == Score || info.type == Death) UpdateRanks();
    if (info.type == Kill && IsLocalPlayer(info.charIndex)) UpdateScoreBoardTeamKillCount(info.value, -1);
}

void PVEMode::OnRecevieSetGameReplicationInfo(int type, int value1, int value2) {
    constexpr int kTeamKills = 0;
    GameMode::OnRecevieSetGameReplicationInfo(type, value1, value2);
    if (type == kTeamKills) UpdateScoreBoardTeamKillCount(-1, value1);
    if (type == eRevivalRemainTime) RaidEvents::Instance().reviveTimeUpdated(value1);
}

// ---- finds ----

bool PVEMode::SendGetGameConsumable(int uid, int points) {
    if (_pendingPickup) return false;
    _pendingPickup = {.uid = uid, .points = points, .isWeapon = false};
    UPDATE_STAGE_GET_ITEM take;
    take.UID = uid;
    QivSignalR::Manager::Notify(eHubType::game, take);
    return true;
}

void PVEMode::OnStageGetItem(const SYNC_STAGE_GET_ITEM& push) {
    const auto effect = static_cast<ItemFuncType>(push.FT);
    const bool isWatched = Cameras::Instance().currentPlayer == push.CI;
    const Player finder = Get3rdPlayer(push.CI);
    const auto play = [&](const char* sound) {
        isWatched || !finder ? Define::SoundMgr().PlaySound(sound, nullptr, false)
                             : Define::SoundMgr().PlaySound(sound, finder->GetPos());
    };
    if (isWatched) RaidEvents::Instance().consumableFound(effect);
    if (effect == ItemFuncType::AllAmmoRefill) {
        AmmoPackEffect(push.CI);
        play("drop_item_magazine");
    }
    if (effect == ItemFuncType::HealPlayer_Absolute) {
        HealEffect(push.CI, push.TV);
        play("drop_item_hp");
    }
    if (IsLocalPlayer(push.CI)) FinishPickup(push.UID, true);
    RemoveItem(push.UID);
}

void PVEMode::OnSYNC_REMOVE_DROP_ITEM(Hub&, const Push& push) {
    RemoveItem(QivSignalR::ReadPush<SYNC_REMOVE_DROP_ITEM>(push).GUID);
}

// Somebody has it, or nobody gets it any more.
void PVEMode::RemoveItem(int uid) {
    if (!InteractItemElement::Deactivate(uid)) DropItemElement::Remove(uid);
    if (_pendingPickup && !_pendingPickup->isWeapon) FinishPickup(uid, false);
}

void PVEMode::SpendPoints(int points) {
    const auto mine = _gamePlayer ? _gamePlayer->GetMy3rdPlayer() : nullptr;
    if (auto* const record = dynamic_cast<PVE3rdPlayer*>(mine.Get())) record->_pvePoint -= points;
}

void PVEMode::HealEffect(int playerIndex, int changeValue) {
    const Player player = Get3rdPlayer(playerIndex);
    if (!player) return;
    player->replicationData._hp = changeValue;
    if (IsLocalPlayer(playerIndex))
        _pvPlayerViewer->PlayHealEffect();
    else if (const auto figure = player->GetTrans())
        Define::EffectManager().Spawn(eEventName::GVHeal_Target, figure, 3);
}

// As full as at the beginning, and never less than before.
void PVEMode::AmmoPackEffect(int playerIndex) {
    using enum eEquipSlot;
    const Player player = Get3rdPlayer(playerIndex);
    if (!player) return;
    for (const auto slot : {WEAPONSLOT_MAIN_1, WEAPONSLOT_MAIN_2, WEAPONSLOT_PISTOL})
        if (const auto weapon = player->weaponSlotMgr->GetPlayerWeapon(slot); weapon && weapon->weaponInfo)
            PlayerWeapon::SetAmmoByLocalData(
                *weapon->weaponInfo, [&](int maxAmmo, int curAmmo, int magazine) {
                    const int atFirst = player->weaponSlotMgr->InitialReserveAmmo(slot);
                    weapon->SetAmmo(std::max({maxAmmo, atFirst, weapon->CurMaxAmmo}), curAmmo, magazine);
                });
    if (IsLocalPlayer(playerIndex)) _pvPlayerViewer->PlayHealEffect();
}

// ---- knives and explosions ----

void PVEMode::SendKnifeAttack(Game3rdPlayer&, int, int weaponIndex, int hitCharIndex, int, const glm::vec3&) {
    TellOfHits(weaponIndex, {static_cast<std::int16_t>(hitCharIndex)});
}

// The server takes hits without a weapon for an explosion's.
std::vector<std::int16_t> PVEMode::CheckAIBomb(int attacker, const WEAPONINFO& wi, const glm::vec3& Expos) {
    constexpr glm::vec3 kUp{0, 1, 0};
    std::vector<std::int16_t> hurt;
    if (!IsLocalPlayer(attacker)) return hurt;
    const auto& layers = World::current->layers;
    const LayerMask inTheWay =
        layers.Mask({"WorldModel"}) | static_cast<LayerMask>(_gamePlayer->GetEnemyHitBoxLayer());
    for (const auto& monster : Manager::Instance().GetLiveNpcList()) {
        if (!monster || monster->_isDead) continue;
        const glm::vec3 way = monster->GetPos() - Expos, aim = way + 1.5f * kUp;
        float square = glm::dot(way, way);
        for (const auto type :
             {eHitBoxType::Body, eHitBoxType::Head}) {  // tall ones are hit far from their feet
            const auto box = monster->_modelObj ? monster->_modelObj->GetHitBox(type) : nullptr;
            const glm::vec3 gap = box ? box->Owner().Global().position - Expos : way;
            square = std::min(square, glm::dot(gap, gap));
        }
        if (square > wi.fRange + 5) continue;  // the square is meant: monsters suffer only near a blast
        const Hit hit = CastRay(Expos + kUp, aim, glm::length(aim), inTheWay);
        if (!BlocksBlast(hit) && DealsBlastDamage(wi, std::sqrt(square)))
            hurt.push_back(static_cast<std::int16_t>(monster->_uid));
    }
    if (!hurt.empty()) TellOfHits(0, hurt);
    return hurt;
}

}  // namespace PVE
