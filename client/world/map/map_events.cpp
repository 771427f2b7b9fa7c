#include "client/world/map/map_events.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/player/game_player_object.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/map/interaction.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/input/controls.h"
#include "engine/physics/casts.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using Cameras = GameCameraManager;

FIELDS(QivTriggeredEvent, void, ObjectNumber, state, CanUseOnlyOne)
FIELDS(ExplosionEvent, QivTriggeredEvent, Bombs)
FIELDS(ExplosionWallEvent, QivTriggeredEvent, NormalWall, BreakedWall, C4Model, SmokeEffect, SMOKE_TIME)
FIELDS(CrainEvent, QivTriggeredEvent, TargetAnimator, sound, isDown)
FIELDS(QivButtonTrigger, void, SeeObject, Event, Message, isImmediateEvent, progressTime)
REGISTER_COMPONENT(QivTriggeredEvent)
REGISTER_COMPONENT(ExplosionEvent)
REGISTER_COMPONENT(ExplosionWallEvent)
REGISTER_COMPONENT(CrainEvent)
REGISTER_COMPONENT(QivButtonTrigger)

bool ExplosionEvent::DoEvent() {
    constexpr int kBlast = 1;        // the item that hits as hard as it takes
    static const WEAPONINFO kSpark;  // enough to light a fuse
    const WEAPONINFO* blast = WeaponButeManager::GetWeaponInfo(kBlast);
    for (const auto& bomb : Bombs)
        if (bomb && bomb->Owner().IsActive())
            bomb->GetHit(blast ? *blast : kSpark, Owner().Global().position);
    return false;
}

bool ExplosionEvent::IsPossible() const {
    return std::ranges::any_of(Bombs, [](const auto& bomb) { return bomb && bomb->Owner().IsActive(); });
}

void ExplosionWallEvent::OnCreated() {
    CanUseOnlyOne = true;
    if (SmokeEffect) SmokeEffect->SetActive(false);
}

bool CrainEvent::DoEvent() {
    if (doAnimation.IsRunning()) return false;
    ApplyState(1 - state);
    return true;
}

void CrainEvent::ApplyState(int newState) {
    constexpr double kMoves = 2;  // seconds
    if (std::exchange(state, newState) == newState) return;
    isDown = !isDown;
    SoundMgr::PlayClip(sound, (TargetAnimator ? TargetAnimator->Owner() : Owner()).Global().position);
    if (TargetAnimator) TargetAnimator->SetBool("IsDown", isDown);
    doAnimation.Stop();
    doAnimation = CallLater(kMoves, {this, [] {}});
}

// ---- buttons ----

void QivButtonTrigger::DoAction() {
    isDoAction = false;
    if (!Event || !Event->DoEvent()) return;
    if (auto* const mode = Define::QivClient()->GetGameMode())
        mode->SendUseObject(Event->ObjectNumber, Event->state);
}

void QivButtonTrigger::OnTriggerEnter(Collider& other) {
    if (other.Owner().Get<GamePlayerObject>() && !std::exchange(isOnTrigger, true)) RunCoroutine(Check());
}

void QivButtonTrigger::OnTriggerExit(Collider& other) {
    if (other.Owner().tag == "Player") isOnTrigger = false;
}

Coroutine QivButtonTrigger::Check() {
    constexpr float kArm = 4;
    for (; isOnTrigger; co_await NextFrame()) {
        const auto& cameras = Cameras::Instance();
        const Hit seen = CastRay(cameras.GetCameraPosition(Cameras::CameraType::PvCamera, false),
                                 cameras.GetTransformDirection(Cameras::CameraType::PvCamera, {0, 0, 1}),
                                 kArm, World::current->layers.Mask({"WorldModel"}));
        if (!seen || &seen.Object() != SeeObject.Get() || (Event && !Event->IsPossible())) {
            Interaction::Withdraw(*this);
            continue;
        }
        Interaction::Offer(*this, Message);
        if (Controls::Instance().Released('e')) isDoAction = false;
        if (!Interaction::ConsumeUse() || std::exchange(isDoAction, true) || !isImmediateEvent) continue;
        DoAction();
        break;  // he comes in anew to press it again
    }
    Interaction::Withdraw(*this);
}
