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

constexpr float kInHand = 0.1f, kReach = 2;  // how near somebody has to come
constexpr float kPower = 20, kDropPower = 5;
constexpr float kSize = 2.25f;  // as large as in a figure's hands

// The parts of the model that tell its state by their light.
constexpr const char* kLights[] = {"C4_MISSON_LOD1_Red", "C4_MISSON_LOD1_Yellow", "C4_MISSON_LOD1"};
constexpr const char* kHalo = "C4_MISSION_Yellow";

void Show(const Ref<QivModelObject>& model, const char* part, bool shown) {
    if (const auto object = model ? model->Owner().Find(part) : nullptr) object->SetActive(shown);
}

}  // namespace

// ---- the bomb ----

void C4Script::Init() {
    _collider = Owner().Add<SphereCollider>();
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(ItemManager::GetFixedItemID(eFixedItem::C4));
    _c4Obj = weapon ? Define::QivGVModelFactory().GetWeaponObject(*weapon) : nullptr;
    if (_c4Obj) {
        SceneObject& model = _c4Obj->Owner();
        model.SetParent(&Owner());
        model.SetLocal({{0, 0, 0}, {1, 0, 0, 0}, glm::vec3(kSize)});
        SetObjectLayer(model, "Default");
        _c4Obj->Show();
    }
    Hide();
}

void C4Script::SetTrigger(bool trigger, float radius) {
    _collider->trigger = trigger;
    _collider->radius = radius;
}

void C4Script::SetLayer(const char* name) { Owner().layer = World::current->layers.Number(name); }

void C4Script::StopFlying() {
    if (const auto body = Owner().Get<RigidBody>()) DestroyNow(body);
}

void C4Script::Hide() {
    Counter.Stop();
    StopFlying();
    SetTrigger(false, kInHand);
    waitForDropedTime = false;
    _diffuserCount = 0;
    StopDiffuseSound();
    Owner().SetActive(false);
}

void C4Script::SetInfo(eLightColor type, const glm::vec3& pos) {
    Counter.Stop();
    StopFlying();
    waitForDropedTime = false;
    for (int i = 0; i < 3; ++i) Show(_c4Obj, kLights[i], i == static_cast<int>(type));
    Show(_c4Obj, kHalo, true);
    Owner().SetPosition(pos);
    Owner().SetActive(true);
}

void C4Script::Setup(const glm::vec3& pos) {
    SetInfo(eLightColor::red, pos);
    _c4State = C4State::Placed;
    SetTrigger(true, kReach);  // whoever looks at it can defuse it
    SetLayer("C4");
    _diffuserCount = 0;
}

void C4Script::Drop(const glm::vec3& pos) {
    SetInfo(eLightColor::yellow, pos);
    _c4State = C4State::Drop;
    SetTrigger(true, kInHand);
    SetLayer("Character_Trigger");
    Counter = RunCoroutine(EnablePickupAfterDrop());
}

Coroutine C4Script::EnablePickupAfterDrop() {
    co_await Seconds(1);
    waitForDropedTime = true;
    SetTrigger(true, kReach);  // who stands there already comes in now
}

void C4Script::Throw(const glm::vec3& pos, const glm::vec3& velocity, bool isMine) {
    SetInfo(eLightColor::yellow, pos);
    _isMine = isMine;
    _c4State = C4State::Throw;
    SetTrigger(false, kInHand);
    SetLayer("DropWeapon");
    const auto body = Owner().Add<RigidBody>();
    body->interpolated = body->continuous = body->frozenRotation = true;
    body->AddForce(velocity * kPower + glm::vec3(0, -kDropPower, 0));
}

void C4Script::OnCollisionEnter(Collider&) {
    if (_c4State != C4State::Throw) return;
    Counter.Stop();
    Counter = RunCoroutine(EnablePickupAfterThrow());
}

Coroutine C4Script::EnablePickupAfterThrow() {
    co_await Seconds(1);
    StopFlying();
    while (IsThrowerNearby()) co_await NextFrame();
    waitForDropedTime = true;
    SetLayer("Character_Trigger");
    SetTrigger(true, kReach);
}

// It may have come back to him from a wall.
bool C4Script::IsThrowerNearby() const {
    constexpr float kAway = 5;  // from there he doesn't reach it
    const auto* mode = BombGameMode::Current();
    const auto player = _isMine && mode ? mode->GetBombPlayer() : nullptr;
    return player && !player->GetDeadState() &&
           glm::distance(player->Owner().Global().position, Owner().Global().position) < kAway;
}

// It changes hands only when the server says so.
void C4Script::OnTriggerEnter(Collider& other) {
    if (!waitForDropedTime || IsPlanted() || other.Owner().tag != "Player") return;
    auto* mode = BombGameMode::Current();
    const auto player = mode ? mode->GetBombPlayer() : nullptr;
    if (player && !player->GetDeadState() && player->PlayerRule == BombGamePlayer::BombRule::Attack)
        mode->GetC4();
}

bool C4Script::IsVisible() const {
    return IsOn() && _c4Obj && std::ranges::any_of(_c4Obj->Renderers(), [](const auto& renderer) {
               return renderer && renderer->Owner().IsActive() && renderer->IsVisible();
           });
}

void C4Script::PlayDiffuseSound() {
    ++_diffuserCount;
    if (_diffuseSound) return;
    _diffuseSound = Define::SoundMgr().PlaySound("c4_diffusion", Owner().Global().position);
    if (!_diffuseSound) return QivLog::LogError("c4_diffusion is Null");
    AudioSource& source = *_diffuseSound->_audioSource;
    source.loop = true;  // as long as somebody works on it
    source.Play();
}

void C4Script::StopDiffuseSound() {
    _diffuserCount = std::max(_diffuserCount - 1, 0);
    if (_diffuserCount > 0) return;
    if (const auto sound = std::exchange(_diffuseSound, nullptr)) sound->_audioSource->Stop();
}

// ---- the sites ----

FIELDS(C4Direction, void, BombSite)
REGISTER_COMPONENT(C4Direction)

namespace {

// The local player of a bomb match, if it was he who touched the zone.
Ref<BombGamePlayer> WhoTouched(const Collider& other) {
    auto* mode = BombGameMode::Current();
    const SceneObject& object = other.Owner();
    return mode && object.tag == "Player" && object.Get<GamePlayerObject>() ? mode->GetBombPlayer() : nullptr;
}

}  // namespace

void C4Direction::OnCreated() {
    const std::string& name = Owner().name;
    if (name.find('1') == name.npos && name.find('2') != name.npos) BombSite = 2;
}

void C4Direction::OnTriggerEnter(Collider& other) {
    const auto player = WhoTouched(other);
    if (!player) return;
    player->SetCanInterectC4(true);
    player->SetPlayerInBombsite(true, BombSite);
}

void C4Direction::OnTriggerExit(Collider& other) {
    const auto player = WhoTouched(other);
    if (!player) return;
    player->SetCanInterectC4(false);
    player->SetPlayerInBombsite(true, BombSite);  // what he gives up was at this one
    player->SetToCancleState();
    MatchEvents::Instance().promptHidden();
}
