#include "client/ai/monsters/display_attribute.h"

#include <algorithm>

#include "client/ai/monsters/zombie_states.h"
#include "client/ai/raid/manager.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/tables/raid_tables.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/animation/animator.h"
#include "engine/physics/collider.h"
#include "engine/render/renderer.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(DisplayAttribute, void, _Animator)
FIELDS(DummyAniEvent, void, _model)
METHODS(DummyAniEvent, PlaySound, AttackOn, AttackOff, Shout, SpecialAttackOn, PlayEffectEvent,
        PlayZombieSpawnSound)
REGISTER_COMPONENT(DisplayAttribute)
REGISTER_COMPONENT(DummyAniEvent)

// ---- the model ----

// Prepares the monster's model, which this component animates.
void DisplayAttribute::Init() {
    _currentPlayAniName.clear();
    if (!_Animator) return;
    SetBlocksPlayers(true);
    // The hit boxes have to move with the animation even if the local player doesn't see the monster,
    // because shots can still hit it.
    _Animator->animateWhenInvisible = true;
    if (const auto events = _Animator->Owner().Get<DummyAniEvent>()) events->_model = this;
}

// Sets up the hit boxes and the aim assist. The hit boxes belong to the team that the local player fights, so
// that his shots can hit them.
void DisplayAttribute::InitHitBox(int id) {
    const auto client = Define::QivClient();
    const auto* localPlayer = client ? client->GetGamePlayer() : nullptr;
    const int enemyTeam = localPlayer && localPlayer->team != 0 ? 0 : 1;
    constexpr int kNoPlayerIndex = -1;
    _uid = id;
    _hitManager.Init(&Owner(), id, enemyTeam, kNoPlayerIndex);
    _npc_AssistColMgr.ClearAssistCollider();
    _npc_AssistColMgr.Init(id, _hitManager);
}

// Adds a collider that players can't walk through, or switches it off. It has the size of a player's body,
// scaled like the model.
void DisplayAttribute::SetBlocksPlayers(bool blocks) {
    const auto existingCollider = Owner().Get<BoxCollider>();
    const auto collider = existingCollider ? existingCollider : Owner().Add<BoxCollider>();
    const float scale = _Animator->Owner().LocalPose().scale.x;
    collider->centre = scale * glm::vec3(0, 0.89f, 0);
    collider->size = scale * glm::vec3(0.58f, 1.69f, 0.58f);
    collider->SetEnabled(blocks);
}

void DisplayAttribute::PlayAnimation(const std::string& AnimName, float speed) {
    if (AnimName == _currentPlayAniName || !_Animator) return;
    _Animator->speed = speed;
    _Animator->Play(AnimName, 0);
    _currentPlayAniName = AnimName;
}

bool DisplayAttribute::IsPlayAnimationClip(const std::string& aniName) const {
    return _Animator && _Animator->CurrentState().Is(aniName);
}

// Plays the clip of a leap or hop on a second animation layer, which hides the normal animation. An empty
// name hides the second layer again.
void DisplayAttribute::PlayAirAnimation(const std::string& clip) {
    constexpr int kAirLayer = 1;
    if (clip == _airAnimation || !_Animator) return;
    _airAnimation = clip;
    _Animator->SetLayerWeight(kAirLayer, clip.empty() ? 0 : 1);
    if (!clip.empty()) _Animator->Play(clip, kAirLayer);
}

void DisplayAttribute::SetOpacity(float opacity) {
    if (_opacity == opacity) return;
    _opacity = opacity;
    for (const auto& renderer : Owner().FindAllInDescendants<Renderer>())
        for (std::size_t i = 0; i < renderer->materials.size(); ++i)
            if (const auto material = renderer->MakeMaterialUnique(i)) material->colour.a = opacity;
}

// Returns how much of the animation that PlayAnimation() started last has been played, from 0 to 1. Returns
// 0 if the animator hasn't begun it yet, or already plays another one.
float DisplayAttribute::AnimationProgress() const {
    if (!IsPlayAnimationClip(_currentPlayAniName)) return 0;
    return std::min(static_cast<float>(_Animator->CurrentState().normalisedTime), 1.0f);
}

void DisplayAttribute::OnAniEvent(eEffectEvent eventType) {
    if (_OnModelEvent) _OnModelEvent(*this, eventType);
}

void DisplayAttribute::Release() {
    _hitManager.SetActiveCollider(false);
    _hitManager = {};
    _npc_AssistColMgr.ClearAssistCollider();
    if (_Animator) SetBlocksPlayers(false);
}

// ---- events of animation clips ----

// Returns the monster that the model belongs to, or null if it isn't in the current stage.
PVE::NormalZombieSyncObject* DummyAniEvent::FindMonster() const {
    const auto monster = _model ? PVE::Manager::Instance().GetLiveNpc(_model->_uid) : nullptr;
    return dynamic_cast<PVE::NormalZombieSyncObject*>(monster.Get());
}

void DummyAniEvent::AttackOff() {
    if (const auto* monster = FindMonster()) monster->_curState->OnAttackLanded();
}

// Plays a sound of the current clip, like a step. A leaping monster is silent: its walk clip continues on
// the animation layer that the leap hides, and would still trigger the sounds of steps.
void DummyAniEvent::PlaySound(const std::string& name) {
    const auto* monster = FindMonster();
    const bool isLeaping = monster && monster->IsLeaping();
    if (!isLeaping) Define::SoundMgr().PlaySound(name, &Owner(), true);
}

void DummyAniEvent::Shout() { Define::SoundMgr().PlaySound("boss_open", nullptr, false); }
void DummyAniEvent::SpecialAttackOn() { Define::SoundMgr().PlaySound("bossskill", &Owner(), true); }

void DummyAniEvent::PlayEffectEvent(eEffectEvent effectKey) {
    if (_model) _model->OnAniEvent(effectKey);
}

void DummyAniEvent::PlayZombieSpawnSound() {
    if (const auto* monster = FindMonster())
        Define::SoundMgr().PlaySound(monster->_monsterData->SpawnSound, nullptr, false);
}
