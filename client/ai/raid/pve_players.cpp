#include "client/ai/raid/pve_players.h"

#include "client/ai/monsters/npc.h"
#include "client/ai/raid/manager.h"
#include "client/core/define.h"
#include "client/match/attack_ray_result.h"
#include "client/match/match_events.h"
#include "client/net/manager.h"
#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/drop_item.h"
#include "client/net/protocol/raid_protocol.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/scene/world.h"

using namespace QivServerCommon::GameProtocol;

// ---- the local player ----

namespace {

// Shows the hit marker of the HUD, and blood, if a pellet has hit a monster.
void ShowMonsterHit(const AttackRayResult& hit, int monsterUid, const glm::vec3& from) {
    const auto& layers = engine::World::current->layers;
    const bool isHitBox =
        hit.hitLayer == layers.IndexOf("HitBox_BL") || hit.hitLayer == layers.IndexOf("HitBox_GR");
    if (!isHitBox) return;
    constexpr bool kWasKill = false;  // the server tells later whether the monster has died
    MatchEvents::Instance().hitConfirmed(kWasKill);
    const auto monster = PVE::Manager::Instance().GetLiveNpc(monsterUid);
    if (auto* zombie = dynamic_cast<PVE::NormalZombieSyncObject*>(monster.Get()))
        zombie->SpawnBloodEffect(from, hit.point);
}

}  // namespace

// Remembers which monster a pellet has hit, and shows the hit. `bullet.hitCharIndex` is only for players, so
// it is set to NOBODY. SendFire() sends the monster's uid separately, with one entry for each pellet, also
// for those that have hit nothing.
void PVEGamePlayer::OnPelletTraced(const AttackRayResult& hit, const glm::vec3& from,
                                   FIREBULLETINFO& bullet) {
    const std::int16_t monsterUid = hit.hitCharIndex;
    bullet.hitCharIndex = AttackRayResult::NOBODY;
    uidList.push_back(monsterUid);
    ShowMonsterHit(hit, monsterUid, from);
}

// Sends two messages for each shot: the one that all game modes send, so that other players see and hear the
// shot, and one that lists the monsters that were hit, so that the server hurts them.
void PVEGamePlayer::SendFire(int weaponItemID, const Bullets& bulletList) {
    GamePlayer::SendFire(weaponItemID, bulletList);
    UPDATE_PLAYER_ATTACK_MONSTER attack;
    attack.weaponIndex = weaponItemID;
    attack.shotCount = static_cast<int>(bulletList.size());
    attack.bulletList = bulletList;
    attack.SetHitMonsters(std::exchange(uidList, {}));  // the monster that each bullet has hit
    QivSignalR::Manager::Notify(QivSignalR::eHubType::game, attack);
}

namespace PVE {

// ---- players as monsters see them ----

// Returns the player's current position, or his spawn position if he has left.
glm::vec3 Player::GetPos() const { return _g3p ? _g3p->GetPos() : _pos; }

}  // namespace PVE
