#include "client/player/weapons/grenade.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/match/match_view.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/blast.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/map/breakables.h"
#include "client/world/models/qiv_gv_grenade_object.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_model_object.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/maths.h"
#include "engine/physics/casts.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

REGISTER_COMPONENT(Grenade)

namespace {

constexpr glm::vec3 kDown{0, -1, 0};

GameMode& Mode() { return *Define::QivClient()->GetGameMode(); }

// The game may be slowed down; a fuse is not.
Routine RealSeconds(double seconds) {
    const double end = World::now->clock.real + seconds;
    while (World::now->clock.real < end) co_await NextFrame();
}

}  // namespace

void Grenade::Throw(int throwIndex, int weaponItemID, const glm::vec3& pos, const glm::vec3& vel) {
    constexpr float kFuse = 3;
    if (WeaponButeManager::GetWeaponInfo(weaponItemID))
        engine::Create("grenade")->Add<Grenade>()->Create(throwIndex, weaponItemID, pos, vel, kFuse);
}

void Grenade::Create(int throwIndex, int itemID, const glm::vec3& pos, const glm::vec3& vel, float fuse) {
    m_nThrowIndex = throwIndex;
    weaponItemID = itemID;
    _WeaponInfo = WeaponButeManager::GetWeaponInfo(itemID);
    _ModelObj = Define::QivGVModelFactory().GetWeaponObject(*_WeaponInfo);
    if (!_ModelObj) return Destroy(&Owner());
    SceneObject& model = _ModelObj->Owner();
    model.SetParent({});
    model.SetActive(true);
    model.layer = World::now->layers.Number("Default");
    _flight = model.Get<QivGVGrenadeObject>();
    if (!_flight) _flight = model.Add<QivGVGrenadeObject>();
    _flight->Throw(pos, vel);
    Define::SoundMgr().PlaySound("throw_grenade", pos);
    Mode().IgnoreOwnsHitBoxes(throwIndex, _flight->Ball());
    switch (_WeaponInfo->grenadeType) {
        case GRENADE_TYPE_EXPLOSION:
            StartRoutine(Boom(fuse));
            break;
        case GRENADE_TYPE_SMOKE:
            StartRoutine(SmokeThrow());
            break;
        case GRENADE_TYPE_FLASH_BANG:
            StartRoutine(FlashBang());
            break;
        default:
            break;
    }
}

void Grenade::End() { Destroy(&Owner()); }

void Grenade::OnDestroyed() {
    if (!_ModelObj) return;
    if (_flight) _flight->SetActiveThrow(false);
    if (_WeaponInfo) Define::QivGVModelFactory().RemoveWeapon(_WeaponInfo->_GVWeaponModel, _ModelObj);
}

// ---- explosion ----

Routine Grenade::Boom(float fuse) {
    StartRoutine(WarnOfIt());
    co_await RealSeconds(fuse);
    const glm::vec3 place = _ModelObj->Owner().Global().position;
    Define::EffectManager().Spawn(eEventName::GrenadeExplosion, place, {1, 0, 0, 0}, 1);
    Define::SoundMgr().PlaySound("sound_exp_drum", place);
    const auto player = Mode().GetGamePlayer();
    if (player && player->IsPlayer(m_nThrowIndex)) CheckBoom(place);

    constexpr float kFelt = 1000;  // the square of the distance
    const auto mine = player ? player->GetMy3rdPlayer() : nullptr;
    const glm::vec3 way = mine ? mine->GetPos() - place : glm::vec3(kFelt);
    if (glm::dot(way, way) < kFelt)
        GameCameraManager::Instance().ShakeGameCamera(
            {0.1f, -0.1f, 0.05f, 0, -0.05f, -0.1f, 0.05f, 0, -0.05f, 0.1f},
            {-0.1f, 0.05f, 0, -0.05f, 0.1f, -0.05f, 0.1f, -0.1f, 0.05f, 0}, 0.05f);
    End();
}

// Mates call out what they throw. Whoever has an enemy's grenade beside him sees it himself.
Routine Grenade::WarnOfIt() {
    constexpr double kLooks = 0.2;  // seconds apart
    for (;;) {
        co_await Seconds(kLooks);
        const auto player = Mode().GetGamePlayer();
        const auto mine = player ? player->GetMy3rdPlayer() : nullptr,
                   thrower = Mode().Get3rdPlayer(m_nThrowIndex);
        if (!mine || !thrower || thrower == mine || Mode().IsSameTeam(*mine, *thrower)) co_return;
        const glm::vec3 place = _ModelObj->Owner().Global().position;
        if (mine->IsDead || glm::distance(place, mine->GetEyePos()) > _WeaponInfo->fRange ||
            !CanHitGrenade(place, *mine))
            continue;
        co_return mine->WarnOfGrenade();
    }
}

void Grenade::CheckBoom(const glm::vec3& place) {
    QivBreakableObject::BlowAt(*_WeaponInfo, place);
    if (Mode().HasMonsters()) {
        if (!Mode().CheckAIBomb(m_nThrowIndex, *_WeaponInfo, place).empty()) MatchView::Now().hits(false);
        return;
    }
    const auto players = Mode().Get3rdPlayerDictionary();
    for (const auto& [index, player] : players) {
        if (!player || player->IsDead || !player->isParticipate) continue;
        const float distance = glm::distance(place, player->GetEyePos());
        if (distance > _WeaponInfo->fRange || !DealsBlastDamage(*_WeaponInfo, distance) ||
            !CanHitGrenade(place, *player))
            continue;
        MatchView::Now().hits(false);
        Mode().SendHitGrenade(m_nThrowIndex, place, weaponItemID, index);
    }
}

bool Grenade::CanHitGrenade(const glm::vec3& place, const Game3rdPlayer& player) {
    const LayerMask inTheWay = World::now->layers.Mask({"WorldModel", "Default"});
    const bool ducks = player.PoseState == CharPoseState::Pose_Sit;
    return std::ranges::any_of(QivData::Harm::HeadAndChest(ducks), [&](float high) {
        const glm::vec3 way = player.GetPos() + glm::vec3(0, high, 0) - place;
        return !BlocksBlast(CastRay(place, way, glm::length(way), inTheWay));
    });
}

// ---- smoke and flash ----

// It goes off where it has come to the ground, but not in the thrower's hand.
Routine Grenade::UntilItLies() {
    constexpr float kNear = 0.5f, kDeepest = -50;
    const LayerMask ground = World::now->layers.Mask({"WorldModel", "Character_Collider"});
    co_await RealSeconds(1.8);
    while (!CastRay(_ModelObj->Owner().Global().position, kDown, kNear, ground)) {
        if (_ModelObj->Owner().Global().position.y < kDeepest) End();  // it has left the map
        co_await NextFrame();
    }
}

Routine Grenade::SmokeThrow() {
    co_await UntilItLies();
    const glm::vec3 place = _ModelObj->Owner().Global().position;
    Define::EffectManager().Spawn(eEventName::Smoke, place, {1, 0, 0, 0}, 27);
    Define::SoundMgr().PlaySound("grenade_smokes", place);
    End();
}

float Grenade::GetBlindSeconds(float squaredDistance, float range, bool isSeen) {
    static constexpr struct {
        float share, seconds;
    } kRows[] = {{1, 0}, {0.8f, 1}, {0.6f, 3.4f}, {0.4f, 5.1f}, {0.2f, 6.8f}, {0, 8.5f}};
    const float reach = range * range;
    for (const auto& row : kRows)
        if (squaredDistance > row.share * reach || row.share == 0)
            return isSeen || row.seconds <= 1 ? row.seconds : row.seconds / 2;
    return 0;
}

Routine Grenade::FlashBang() {
    co_await UntilItLies();
    const glm::vec3 place = _ModelObj->Owner().Global().position;
    const auto player = Mode().GetGamePlayer();
    const auto mine = player ? player->GetMy3rdPlayer() : nullptr;
    float blind = 0;
    if (mine && !mine->IsDead && CanHitGrenade(place, *mine)) {
        const glm::vec3 way = (mine->GetPos() - place) * glm::vec3(1, 0, 1);
        blind = GetBlindSeconds(glm::dot(way, way), _WeaponInfo->fRange, _ModelObj->IsVisible());
    }
    Define::EffectManager().Spawn(eEventName::FlashBangExplosion, place, {1, 0, 0, 0}, 3);
    Define::SoundMgr().PlaySound("sound_exp_drum", place);
    co_await Seconds(0.02);
    if (blind > 0) MatchView::Now().blinded(blind);
    End();
}
