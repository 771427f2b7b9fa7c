#include "client/match/c4_script.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/items/model/item_manager.h"
#include "client/match/bomb_game_mode.h"
#include "client/match/match_events.h"
#include "client/player/game_player_object.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_model_object.h"
#include "client/world/sound/sound_mgr.h"
#include "client/world/sound/sound_object.h"
#include "engine/physics/rigid_body.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

namespace {

constexpr float kBombRadius = 0.1f;      // collider of a bomb on the ground or in flight
constexpr float kInteractionRadius = 2;  // players this near can pick up or defuse the bomb
constexpr float kThrowForce = 20, kDownwardForce = 5;
constexpr float kModelScale = 2.25f;  // makes the model as large as in the hands of a character
constexpr double kPickupDelay = 1;    // seconds

// Names of the bomb's lights, one for each eLightColor. The colour tells whether the bomb is planted.
constexpr const char* kLightObjects[] = {"C4_MISSON_LOD1_Red", "C4_MISSON_LOD1_Yellow", "C4_MISSON_LOD1"};
constexpr const char* kGlowObject = "C4_MISSION_Yellow";

void ShowPart(const Ref<QivModelObject>& model, const char* partName, bool isShown) {
    if (const auto part = model ? model->Owner().FindDescendant(partName) : nullptr) part->SetActive(isShown);
}

// Creates the visible model of the bomb as a child of `parent`.
Ref<QivModelObject> CreateBombModel(SceneObject& parent) {
    const int bombItemID = ItemManager::GetFixedItemID(eFixedItem::C4);
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(bombItemID);
    const Ref<QivModelObject> model = weapon ? Define::QivGVModelFactory().GetWeaponObject(*weapon) : nullptr;
    if (!model) return {};
    SceneObject& modelObject = model->Owner();
    modelObject.SetParent(&parent);
    modelObject.SetLocalPose({{0, 0, 0}, {1, 0, 0, 0}, glm::vec3(kModelScale)});
    SetObjectLayer(modelObject, "Default");
    model->Show();
    return model;
}

}  // namespace

// ---- the bomb ----

// Creates the bomb's model, and the collider by which players pick up or defuse the bomb. The bomb stays
// hidden until it is dropped or planted.
void C4Script::Init() {
    _collider = Owner().Add<SphereCollider>();
    _c4Obj = CreateBombModel(Owner());
    Hide();
}

void C4Script::SetTrigger(bool trigger, float radius) {
    _collider->isTrigger = trigger;
    _collider->radius = radius;
}

void C4Script::SetLayer(const char* name) { Owner().layer = World::current->layers.IndexOf(name); }

void C4Script::StopFlying() {
    if (const auto body = Owner().Get<RigidBody>()) DestroyNow(body);
}

// Hides the bomb, because a player carries it or the round is over, and ends its flight and its sound.
void C4Script::Hide() {
    StopPickupDelay();
    StopFlying();
    SetTrigger(false, kBombRadius);
    SetPickupAllowed(false);
    _diffuserCount = 0;  // players who are defusing
    StopDiffuseSound();
    Owner().SetActive(false);
}

// Shows the bomb at a position, with the light that belongs to its state.
void C4Script::SetInfo(eLightColor light, const glm::vec3& pos) {
    StopPickupDelay();
    StopFlying();
    SetPickupAllowed(false);
    for (std::size_t i = 0; i < std::size(kLightObjects); ++i)
        ShowPart(_c4Obj, kLightObjects[i], i == static_cast<std::size_t>(light));
    ShowPart(_c4Obj, kGlowObject, true);
    Owner().SetPosition(pos);
    Owner().SetActive(true);
}

void C4Script::Setup(const glm::vec3& pos) {
    SetInfo(eLightColor::red, pos);
    _c4State = C4State::Placed;
    // Defenders defuse the bomb by looking at its collider, so a large one makes it easy to aim at.
    SetTrigger(true, kInteractionRadius);
    SetLayer("C4");
    _diffuserCount = 0;
}

// Puts the bomb on the ground. It can be picked up after a moment.
void C4Script::Drop(const glm::vec3& pos) {
    SetInfo(eLightColor::yellow, pos);
    _c4State = C4State::Drop;
    SetTrigger(true, kBombRadius);
    SetLayer("Character_Trigger");
    Counter = RunCoroutine(EnablePickupAfterDrop());
}

Coroutine C4Script::EnablePickupAfterDrop() {
    co_await Seconds(kPickupDelay);
    SetPickupAllowed(true);
    // Enlarging the trigger also calls OnTriggerEnter() for a player who already stands next to the bomb, so
    // that this player gets the bomb without moving.
    SetTrigger(true, kInteractionRadius);
}

// Lets the bomb fly as a physical body. Players can pick it up only after it has landed. If the local player
// has thrown it, `isMine` is true, and the player has to move away from it first.
void C4Script::Throw(const glm::vec3& pos, const glm::vec3& velocity, bool isMine) {
    SetInfo(eLightColor::yellow, pos);
    _isMine = isMine;
    _c4State = C4State::Throw;
    SetTrigger(false, kBombRadius);
    SetLayer("DropWeapon");
    const auto body = Owner().Add<RigidBody>();
    body->isInterpolated = body->hasContinuousCollision = body->isRotationLocked = true;
    body->AddForce(velocity * kThrowForce + glm::vec3(0, -kDownwardForce, 0));
}

// A thrown bomb has hit something. The delay until players can pick it up starts anew with each collision.
void C4Script::OnCollisionEnter(Collider&) {
    if (_c4State != C4State::Throw) return;
    StopPickupDelay();
    Counter = RunCoroutine(EnablePickupAfterThrow());
}

// Ends the flight of a thrown bomb a moment after it has hit something. Players can pick it up only when the
// thrower isn't near it any more; otherwise the thrower would get it back at once.
Coroutine C4Script::EnablePickupAfterThrow() {
    co_await Seconds(kPickupDelay);
    StopFlying();
    while (IsThrowerNearby()) co_await NextFrame();
    SetPickupAllowed(true);
    SetLayer("Character_Trigger");
    SetTrigger(true, kInteractionRadius);
}

// Whether the bomb lies near the local player who has thrown it, for example because it bounced off a wall.
// If the bomb could be picked up now, the thrower would get it back at once.
bool C4Script::IsThrowerNearby() const {
    constexpr float kMinDistance = 5;
    const auto* mode = BombGameMode::Current();
    const auto thrower = _isMine && mode ? mode->LocalBombPlayer() : nullptr;
    if (!thrower || thrower->GetDeadState()) return false;
    return glm::distance(thrower->Owner().WorldPose().position, Owner().WorldPose().position) < kMinDistance;
}

// A living attacker who touches the bomb asks the server for it. The server's answer says who gets it.
void C4Script::OnTriggerEnter(Collider& other) {
    const bool canBePickedUp = IsPickupAllowed() && !IsPlanted();
    if (!canBePickedUp || other.Owner().tag != "Player") return;
    auto* mode = BombGameMode::Current();
    const auto player = mode ? mode->LocalBombPlayer() : nullptr;
    if (player && !player->GetDeadState() && player->PlayerRule == BombGamePlayer::BombRule::Attack)
        mode->GetC4();
}

bool C4Script::IsVisible() const {
    return IsOn() && _c4Obj && std::ranges::any_of(_c4Obj->Renderers(), [](const auto& renderer) {
               return renderer && renderer->Owner().IsActive() && renderer->IsVisible();
           });
}

// A player begins to defuse the bomb. Everybody near it hears the sound until the last such player stops.
void C4Script::PlayDiffuseSound() {
    ++_diffuserCount;
    if (_diffuseSound) return;
    _diffuseSound = Define::SoundMgr().PlaySound("c4_diffusion", Owner().WorldPose().position);
    if (!_diffuseSound) return QivLog::LogError("c4_diffusion is Null");
    AudioSource& source = *_diffuseSound->_audioSource;
    source.loop = true;
    source.Play();
}

// A player has stopped defusing. The sound ends if nobody else defuses.
void C4Script::StopDiffuseSound() {
    _diffuserCount = std::max(_diffuserCount - 1, 0);
    if (_diffuserCount > 0) return;
    const auto sound = _diffuseSound;
    _diffuseSound = nullptr;
    if (sound) sound->_audioSource->Stop();
}

// ---- the bomb sites ----

FIELDS(C4Direction, void, BombSite)
REGISTER_COMPONENT(C4Direction)

namespace {

// Returns the local player of a bomb match if the collider belongs to that player, otherwise null.
Ref<BombGamePlayer> FindLocalPlayer(const Collider& collider) {
    auto* mode = BombGameMode::Current();
    const SceneObject& object = collider.Owner();
    const bool isLocalPlayer = object.tag == "Player" && object.Get<GamePlayerObject>();
    return mode && isLocalPlayer ? mode->LocalBombPlayer() : nullptr;
}

}  // namespace

// This object is a zone of the map where the bomb can be planted. The digit in its name says to which bomb
// site it belongs: "1" stands for site A and "2" for site B.
void C4Direction::OnCreated() {
    const std::string& name = Owner().name;
    const bool isNamedSite1 = name.find('1') != name.npos, isNamedSite2 = name.find('2') != name.npos;
    if (isNamedSite2 && !isNamedSite1) BombSite = BOBMSITE_B;
}

void C4Direction::OnTriggerEnter(Collider& other) {
    const auto player = FindLocalPlayer(other);
    if (!player) return;
    player->SetCanInterectC4(true);
    player->SetPlayerInBombsite(true, BombSite);
}

// The local player leaves the bomb site, outside which the bomb can't be planted.
void C4Direction::OnTriggerExit(Collider& other) {
    const auto player = FindLocalPlayer(other);
    if (!player) return;
    player->SetCanInterectC4(false);
    // Stores this site once more although the player is leaving it: SetToCancleState() sends a message that
    // names the site where planting or defusing was cancelled.
    player->SetPlayerInBombsite(true, BombSite);
    player->SetToCancleState();  // stops planting or defusing
    MatchEvents::Instance().promptHidden();
}
