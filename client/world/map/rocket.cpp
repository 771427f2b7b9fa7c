#include "client/world/map/rocket.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/qiv_data_loader.h"
#include "client/match/game_mode.h"
#include "client/match/match_events.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "engine/assets/template.h"
#include "engine/core/maths.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(QivRoketObject, QivExplosionObject, _TrailRenderer, _TrailTime)
FIELDS(QivBulletObject, void)
FIELDS(QivTarget, void, isdead, isShowTarget, IsActive, WaitTime)
REGISTER_COMPONENT(QivRoketObject)
REGISTER_COMPONENT(QivBulletObject)
REGISTER_COMPONENT(QivTarget)

void QivRoketObject::Launch(int weaponID, int Index, const glm::vec3& from, const glm::vec3& to) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponID);
    const auto client = Define::QivClient();
    const auto* mode = client ? client->GetGameMode() : nullptr;
    auto* const loader = Define::QivDataLoader();
    const auto shape = weapon && loader ? loader->GetAsset<Template>(weapon->Projectile) : nullptr;
    if (!mode || !shape) return;
    const auto rocket = Copy(shape->root.get())->Get<QivRoketObject>();
    if (!rocket) return;
    const auto player = mode->GetGamePlayer();
    rocket->Init(weaponID, {rocket.Get(), [](QivRoketObject& done) { Destroy(&done.Owner()); }}, Index,
                 player && player->IsPlayer(Index));
    const glm::vec3 way = Normalised(to - from);
    if (weapon->fGravity > 0)
        rocket->Move(from, weapon->fThrowVelocity, way);
    else
        rocket->MoveStraight(from, weapon->fThrowVelocity, way);
}

void QivRoketObject::End(int Index, const glm::vec3& place) {
    constexpr float kNear = 20;  // he may have fired another one since
    for (const auto& one : World::current->FindAll<QivRoketObject>())
        if (one->shooter && one->shooter->playerIndex == Index &&
            glm::distance(one->Owner().Global().position, place) < kNear)
            return one->CompulsionExplosion(place);
}

CastFilter QivRoketObject::Obstacles(int enemyHitBoxes) {
    return {World::current->layers.Mask({"WorldModel"}) | static_cast<LayerMask>(enemyHitBoxes),
            Triggers::Hit};
}

void QivRoketObject::Init(int weaponID, Handler<QivRoketObject&> destroyThis, int Index, bool doExplosion) {
    if (_TrailRenderer) {
        _TrailRenderer->Clear();
        _TrailRenderer->SetEnabled(true);
        _TrailRenderer->startWidth = _TrailRenderer->endWidth = 0.06f;
        _TrailRenderer->time = _TrailTime;
    }
    const auto client = Define::QivClient();
    const auto* mode = client ? client->GetGameMode() : nullptr;
    shooter = mode ? mode->Get3rdPlayer(Index) : nullptr;
    Owner().SetLocalRotation({1, 0, 0, 0});
    Owner().SetLocalScale(glm::vec3(1));
    weaponItemID = weaponID;
    _destroyThis = std::move(destroyThis);
    _doExplosion = doExplosion;
}

void QivRoketObject::Move(const glm::vec3& firePos, float moveSpeed, const glm::vec3& dir) {
    Fire({firePos, dir, moveSpeed, true}, dir);
}

void QivRoketObject::MoveStraight(const glm::vec3& firePos, float moveSpeed, const glm::vec3& dir) {
    Fire({firePos, dir, moveSpeed, false}, dir);
}

void QivRoketObject::Fire(const QivData::Trajectory& flight, const glm::vec3& dir) {
    StopCoroutines();
    Owner().SetPosition(flight.from);
    Owner().SetRotation(RotationFacing(dir));
    if (!shooter) return DoExplosion();
    RunCoroutine(Fly(flight));
    RunCoroutine([](QivRoketObject* self) -> Coroutine {
        co_await Seconds(QivData::Trajectory::kFuseTime);
        self->DoExplosion();
    }(this));
}

// It looks as far ahead as two frames take it.
Coroutine QivRoketObject::Fly(QivData::Trajectory flight) {
    for (float flown = 0; shooter; co_await NextFrame()) {
        const float frame = static_cast<float>(World::current->clock.delta), ahead = flown + frame * 2;
        for (float from = flown, to = from; from < ahead; from = to) {
            to = std::min(from + QivData::Trajectory::kTimeStep, ahead);
            if (ExplodeOnHit(flight.PositionAt(from), flight.PositionAt(to))) co_return;
        }
        Owner().SetPosition(flight.PositionAt(flown += frame));
    }
    DoExplosion();
}

// It bursts a little before that: from within a wall, it would hurt whoever stands behind it.
bool QivRoketObject::ExplodeOnHit(const glm::vec3& from, const glm::vec3& to) {
    constexpr float kBefore = 0.05f;
    const glm::vec3 way = to - from;
    const Hit hit = CastRay(from, way, glm::length(way), Obstacles(shooter->GetEnemyHitBoxLayer()));
    const auto part = hit ? hit.Object().Get<HitBox>() : nullptr;
    if (!hit || (part && part->ParentCharacterIndex == shooter->playerIndex)) return false;
    CompulsionExplosion(hit.point - Normalised(way) * std::min(kBefore, hit.distance));
    return true;
}

void QivRoketObject::CompulsionExplosion(const glm::vec3& pos) {
    Owner().SetPosition(pos);
    DoExplosion();
}

void QivRoketObject::DoExplosion() {
    StopCoroutines();
    const glm::vec3 place = Owner().Global().position;
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponItemID);
    if (std::exchange(_doExplosion, false) && weapon) {
        Explosion(place);
        GameMode& mode = *Define::QivClient()->GetGameMode();
        QivBreakableObject::ApplyExplosion(*weapon, place);
        const auto hurt = mode.HasMonsters()
                              ? mode.CheckAIBomb(shooter ? shooter->playerIndex : -1, *weapon, place)
                              : CheckBoom(*weapon, place);
        if (!hurt.empty()) MatchEvents::Instance().hitConfirmed(false);
        mode.SendExplosion(weaponItemID, place, {hurt.begin(), hurt.end()});
    }
    std::exchange(_destroyThis, {})(*this);
}

// ---- bullets ----

void QivBulletObject::OnCreated() {
    _rigidBody = Owner().Get<RigidBody>();
    if (!_rigidBody) _rigidBody = Owner().Add<RigidBody>();
    if (!Owner().Get<BoxCollider>()) Owner().Add<BoxCollider>();
}

void QivBulletObject::AddForce(const glm::vec3& force) { _rigidBody->AddForce(force * _speed); }

void QivTarget::OnCreated() { OriginPos = Owner().Global().position; }
