#include "client/ai/zombieraid/zombie_missiles.h"

#include "client/ai/zombieraid/bezier.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/tables/game_data.h"
#include "client/match/game_interwork.h"
#include "client/match/game_mode.h"
#include "client/player/hit_box.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/world/effects/effect_manager.h"
#include "engine/core/maths.h"
#include "engine/physics/casts.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(ABRZombieProjectile, TriggerVolume)
FIELDS(EliteMissileScript, void)
REGISTER_COMPONENT(ABRZombieProjectile)
REGISTER_COMPONENT(EliteMissileScript)

namespace {

// What it hits: walls and players.
LayerMask Targets() { return World::current->layers.Mask({"WorldModel", "HitBox_GR"}); }

}  // namespace

// ---- straight on ----

void ABRZombieProjectile::Init(const glm::vec3& StartPos, const glm::vec3& Dir, float Speed,
                               Handler<> EndCall, int Zombieindex, int zombieUID) {
    const Layers& layers = World::current->layers;
    const auto* const rows = QivData::GameData::getZombieInfoTable();
    Shooter = rows ? rows->GetItem(Zombieindex) : nullptr;
    UID = zombieUID;
    _Speed = Speed;
    _StartPos = StartPos;
    _Dir = Dir;
    EndEvent = std::move(EndCall);
    _hasHit = false;
    before = glm::vec3(0);

    SceneObject& object = Owner();
    object.SetRotation(RotationFacing(Dir));
    object.SetPosition(StartPos);
    object.layer = layers.Number("CheckCharacter");
    if (const auto body = object.Child(std::size_t{0})) body->layer = layers.Number("Default");
    if (const auto collider = _collider ? _collider : object.Get<Collider>()) collider->trigger = true;
    if (object.IsActive()) _Move = RunCoroutine(Fly());
}

Coroutine ABRZombieProjectile::Fly() {
    constexpr glm::vec3 kHalf{0.5f, 0.5f, 0.5f};
    const glm::vec3 ahead = Normalised(_Dir);
    for (;; co_await NextFrame()) {
        before = Owner().Global().position;
        const float step = _Speed * static_cast<float>(World::current->clock.delta);
        Owner().SetPosition(before + ahead * step);
        if (const Hit hit = CastBox(before, kHalf, Owner().Global().rotation, ahead, step, Targets()))
            Damage(hit.Object());
    }
}

void ABRZombieProjectile::OnTriggerEnter(Collider& other) {
    TriggerVolume::OnTriggerEnter(other);
    if (Targets() >> other.Owner().layer & 1) Damage(other.Owner());
}

// Only the first that it meets.
void ABRZombieProjectile::Damage(SceneObject& obj) {
    if (std::exchange(_hasHit, true)) return;
    _Move.Stop();
    const auto box = obj.layer == World::current->layers.Number("WorldModel") ? nullptr : obj.Get<HitBox>();
    const auto client = Define::QivClient();
    const auto* const mode = client ? client->GetGameMode() : nullptr;
    const auto player = box && mode ? mode->Get3rdPlayer(box->ParentCharacterIndex) : nullptr;
    if (player && Shooter && !player->IsDead && player->replicationData._hp >= 0 && !player->IsSuperMode())
        Game_Interwork::update_UPDATE_RAID_DAMAGE(UID, Shooter->Damage, player->playerIndex);
    EndEvent();
}

// ---- in a curve ----

void EliteMissileScript::SetCurvInfo(const glm::vec3& stp, const glm::vec3& tp, const glm::vec3& fwp,
                                     const glm::vec3& enp, float time) {
    Owner().SetLocalScale(glm::vec3(2));
    RunCoroutine(Fly({enp, tp, fwp, stp}, time));
}

Coroutine EliteMissileScript::Fly(std::vector<glm::vec3> points, float time) {
    const double end = World::current->clock.realTime + time;
    for (bool isThere = false; !isThere; co_await NextFrame()) {
        const double rest = end - World::current->clock.realTime;
        isThere = rest <= 0;
        const float part = Clamp01(static_cast<float>(rest / time));
        const glm::vec3 place = Bezier::GetPosition(points, part);
        Owner().SetPosition(place);
        Owner().SetRotation(RotationFacing(Lerp(points[0], points[1], part) - place));
    }
    Define::EffectManager().Spawn(eEventName::C4Explosion, Owner().Global().position, {1, 0, 0, 0}, 1);
    End();
}

void EliteMissileScript::End() {
    StopCoroutines();
    DestroyCallback();
}
