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

void DisplayAttribute::Init() {
    _currentPlayAniName.clear();
    if (!_Animator) return;
    SetBlocksPlayers(true);
    _Animator->animateUnseen = true;  // it can be hit
    if (const auto events = _Animator->Owner().Get<DummyAniEvent>()) events->_model = this;
}

void DisplayAttribute::InitHitBox(int id) {
    const auto client = Define::QivClient();
    const auto* player = client ? client->GetGamePlayer() : nullptr;
    const int team = player && player->team != 0 ? 0 : 1;
    _uid = id;
    _hitManager.Init(&Owner(), id, team, -1);
    _npc_AssistColMgr.ClearAssistCollider();
    _npc_AssistColMgr.Init(id, _hitManager);
}

// Of players, as wide as one of them in its size.
void DisplayAttribute::SetBlocksPlayers(bool does) {
    const auto known = Owner().Get<BoxCollider>();
    const auto body = known ? known : Owner().Add<BoxCollider>();
    const float size = _Animator->Owner().Local().scale.x;
    body->centre = size * glm::vec3(0, 0.89f, 0);
    body->size = size * glm::vec3(0.58f, 1.69f, 0.58f);
    body->SetEnabled(does);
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

void DisplayAttribute::PlayAirAnimation(const std::string& clip) {
    constexpr int kAir = 1;  // a layer
    if (clip == _inAir || !_Animator) return;
    _inAir = clip;
    _Animator->SetLayerWeight(kAir, clip.empty() ? 0 : 1);
    if (!clip.empty()) _Animator->Play(clip, kAir);
}

void DisplayAttribute::SetOpacity(float part) {
    if (std::exchange(_opacity, part) == part) return;
    for (const auto& renderer : Owner().FindAllInDescendants<Renderer>())
        for (std::size_t i = 0; i < renderer->materials.size(); ++i)
            if (const auto material = renderer->OwnMaterial(i)) material->colour.a = part;
}

float DisplayAttribute::AnimationProgress() const {
    return IsPlayAnimationClip(_currentPlayAniName)
               ? std::min(static_cast<float>(_Animator->CurrentState().time), 1.0f)
               : 0;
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

// ---- what its clips say ----

PVE::NormalZombieSyncObject* DummyAniEvent::Monster() const {
    const auto monster = _model ? PVE::Manager::Instance().GetLiveNpc(_model->_uid) : nullptr;
    return dynamic_cast<PVE::NormalZombieSyncObject*>(monster.Get());
}

void DummyAniEvent::AttackOff() {
    if (const auto* monster = Monster()) monster->_curState->OnAttackLanded();
}

// Nobody walks in the air.
void DummyAniEvent::PlaySound(const std::string& name) {
    const auto* monster = Monster();
    if (!monster || !monster->IsLeaping()) Define::SoundMgr().PlaySound(name, &Owner(), true);
}
void DummyAniEvent::Shout() { Define::SoundMgr().PlaySound("boss_open", nullptr, false); }
void DummyAniEvent::SpecialAttackOn() { Define::SoundMgr().PlaySound("bossskill", &Owner(), true); }

void DummyAniEvent::PlayEffectEvent(eEffectEvent effectKey) {
    if (_model) _model->OnAniEvent(effectKey);
}

void DummyAniEvent::PlayZombieSpawnSound() {
    if (const auto* monster = Monster())
        Define::SoundMgr().PlaySound(monster->_monsterData->SpawnSound, nullptr, false);
}
