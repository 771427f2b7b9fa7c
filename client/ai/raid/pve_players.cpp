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

// The server looks for the monster, not for a player.
void PVEGamePlayer::OnPelletTraced(const AttackRayResult& hit, const glm::vec3& from,
                                   FIREBULLETINFO& bullet) {
    constexpr std::int16_t kNoPlayer = 99;
    bullet.hitCharIndex = kNoPlayer;
    uidList.push_back(hit.hitCharIndex);
    const auto& layers = engine::World::current->layers;
    if (hit.hitLayer != layers.Number("HitBox_BL") && hit.hitLayer != layers.Number("HitBox_GR")) return;
    MatchEvents::Instance().hitConfirmed(false);
    const auto monster = PVE::Manager::Instance().GetLiveNpc(hit.hitCharIndex);
    if (auto* zombie = dynamic_cast<PVE::NormalZombieSyncObject*>(monster.Get()))
        zombie->SpawnBloodEffect(from, hit.point);
}

void PVEGamePlayer::SendFire(int weaponIndex, const Bullets& bulletList) {
    GamePlayer::SendFire(weaponIndex, bulletList);
    UPDATE_PLAYER_ATTACK_MONSTER hits;
    hits.weaponIndex = weaponIndex;
    hits.shotCount = static_cast<int>(bulletList.size());
    hits.bulletList = bulletList;
    hits.ml = std::exchange(uidList, {});
    QivSignalR::Manager::Notify(QivSignalR::eHubType::game, hits);
}

namespace PVE {

// ---- as monsters see him ----

glm::vec3 Player::GetPos() const { return _g3p ? _g3p->GetPos() : _pos; }

}  // namespace PVE
