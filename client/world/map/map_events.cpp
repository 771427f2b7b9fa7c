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

// Hits each barrel that belongs to the switch, as a shot would. The barrel blows up, or its fuse burns.
bool ExplosionEvent::DoEvent() {
    constexpr int kSwitchWeapon = 1;    // the weapon whose damage a switch does to barrels
    static const WEAPONINFO kNoDamage;  // for a missing weapon: hits without damage still light fuses
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(kSwitchWeapon);
    for (const auto& barrel : Bombs)
        if (barrel && barrel->Owner().IsActive())
            barrel->GetHit(weapon ? *weapon : kNoDamage, Owner().WorldPose().position);
    return false;
}

bool ExplosionEvent::IsPossible() const {
    return std::ranges::any_of(Bombs,
                               [](const auto& barrel) { return barrel && barrel->Owner().IsActive(); });
}

void ExplosionWallEvent::OnCreated() {
    CanUseOnlyOne = true;
    if (SmokeEffect) SmokeEffect->SetActive(false);
}

bool CrainEvent::DoEvent() {
    const bool isMoving = doAnimation.IsRunning();
    if (isMoving) return false;
    ApplyState(1 - state);
    return true;
}

// Moves the crane to its other end. The event can't be used again before the crane has arrived.
void CrainEvent::ApplyState(int newState) {
    constexpr double kMoveSeconds = 2;
    if (state == newState) return;
    state = newState;
    isDown = !isDown;
    SoundMgr::PlayClip(sound, (TargetAnimator ? TargetAnimator->Owner() : Owner()).WorldPose().position);
    if (TargetAnimator) TargetAnimator->SetBool("IsDown", isDown);
    doAnimation.Stop();
    doAnimation = CallLater(kMoveSeconds, {this, [] {}});
}

// ---- buttons ----

// Triggers the button's event, and sends the event's new state to the other clients if they need it.
void QivButtonTrigger::DoAction() {
    isDoAction = false;
    const bool hasChangedForEveryone = Event && Event->DoEvent();
    if (!hasChangedForEveryone) return;
    if (auto* const mode = Define::QivClient()->GetGameMode())
        mode->SendUseObject(Event->ObjectNumber, Event->state);
}

void QivButtonTrigger::OnTriggerEnter(Collider& other) {
    const auto localPlayer = other.Owner().Get<GamePlayerObject>();
    if (!localPlayer || isOnTrigger) return;
    isOnTrigger = true;
    RunCoroutine(Check());
}

void QivButtonTrigger::OnTriggerExit(Collider& other) {
    if (other.Owner().tag == "Player") isOnTrigger = false;
}

// Whether the button is in the centre of the player's view and within his reach.
bool QivButtonTrigger::IsLookedAt() const {
    constexpr float kReach = 4;
    const auto& cameras = Cameras::Instance();
    const Hit hit = CastRay(cameras.GetCameraPosition(Cameras::CameraType::PvCamera, false),
                            cameras.GetTransformDirection(Cameras::CameraType::PvCamera, {0, 0, 1}), kReach,
                            World::current->layers.Mask({"WorldModel"}));
    return hit && &hit.Object() == SeeObject.Get();
}

// Returns whether the player has just pressed the key or the touch button. A key that he holds down counts
// once.
bool QivButtonTrigger::ConsumePress() {
    bool& isHeldDown = isDoAction;
    if (Controls::Instance().WasReleased('e')) isHeldDown = false;
    if (!Interaction::ConsumeUse()) return false;
    const bool wasHeldDown = isHeldDown;
    isHeldDown = true;
    return !wasHeldDown;
}

bool QivButtonTrigger::CanBeUsed() const { return IsLookedAt() && (!Event || Event->IsPossible()); }

// Returns whether the player has just pressed the button and the button reacts. Buttons without
// isImmediateEvent would have to be held down. That isn't implemented, so they don't react.
bool QivButtonTrigger::ConsumeTriggeringPress() {
    const bool isPressed = ConsumePress();
    return isPressed && isImmediateEvent;
}

// Offers the button while the player looks at it. Returns whether he has pressed it.
bool QivButtonTrigger::OfferAndCheckPress() {
    if (!CanBeUsed()) {
        Interaction::Withdraw(*this);
        return false;
    }
    Interaction::Offer(*this, /*promptTextId=*/Message);
    return ConsumeTriggeringPress();
}

// Lets the local player press the button once while he stands next to it.
Coroutine QivButtonTrigger::OfferWhileNear() {
    while (isOnTrigger) {
        const bool isPressed = OfferAndCheckPress();
        if (isPressed) {
            DoAction();
            break;
        }
        co_await NextFrame();
    }
    Interaction::Withdraw(*this);
}
