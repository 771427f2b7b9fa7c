// The visible model of a monster, and the events of its animation clips.
#pragma once

#include <string>

#include "client/ai/monsters/npc.h"
#include "client/player/assist_collider.h"
#include "engine/scene/component.h"

namespace engine {
class Animator;
}

// The root of a monster's model. Plays its animations and owns its hit boxes.
class DisplayAttribute : public engine::Component {
public:
    engine::Ref<engine::Animator> _Animator;
    HAS_FIELDS(DisplayAttribute)

    void Init();
    void InitHitBox(int id);  // `id` is the monster's uid
    // Does nothing if this animation was the last one played.
    void PlayAnimation(const std::string& AnimName, float speed);
    bool IsPlayAnimationClip(const std::string& aniName) const;
    void PlayAirAnimation(const std::string& clip);  // for a leap or hop; "" ends the animation
    void SetOpacity(float opacity);
    float AnimationProgress() const;  // progress of the last PlayAnimation(), from 0 to 1
    void SetAniEvent(PVE::NPCModelEvent eventFunc) { _OnModelEvent = std::move(eventFunc); }
    void OnAniEvent(eEffectEvent eventType);
    engine::Ref<HitBox> GetHitBox(eHitBoxType type) const { return _hitManager.GetHitBox(type); }
    void Release();  // lets shots and players pass through the model of a dead monster

    int _uid = 0;  // uid of the monster that the model belongs to
    AssistColliderManager _npc_AssistColMgr;

private:
    void SetBlocksPlayers(bool blocks);

    HitBoxManager _hitManager;
    PVE::NPCModelEvent _OnModelEvent;
    std::string _currentPlayAniName;
    std::string _airAnimation;  // empty while the monster is on the ground
    float _opacity = 1;
};

// Receives the events of animation clips, which call these functions by name. The component is on the
// animator's object.
class DummyAniEvent : public engine::Component {
public:
    void PlaySound(const std::string& name);
    void AttackOn() {}
    void AttackOff();  // called at the moment when a strike lands
    void Shout();
    void SpecialAttackOn();
    void PlayEffectEvent(eEffectEvent effectKey);
    void PlayZombieSpawnSound();

    engine::Ref<DisplayAttribute> _model;
    HAS_FIELDS(DummyAniEvent)

private:
    PVE::NormalZombieSyncObject* FindMonster() const;
};
