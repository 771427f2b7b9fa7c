// What a monster looks like, and the events of its clips.
#pragma once

#include <string>

#include "client/ai/monsters/npc.h"
#include "client/player/assist_collider.h"
#include "engine/scene/component.h"

namespace engine {
class Animator;
}

class DisplayAttribute : public engine::Component {
public:
    engine::Ref<engine::Animator> _Animator;
    HAS_FIELDS(DisplayAttribute)

    void Init();
    void InitHitBox(int id);  // it stands against the local player, whatever his team
    void PlayAnimation(const std::string& AnimName, float speed);  // not again, if it was the last one
    bool IsPlayAnimationClip(const std::string& aniName) const;
    void PlayAirAnimation(const std::string& clip);  // over what it plays; "": it is on the ground
    void SetOpacity(float part);
    float AnimationProgress() const;  // the part of its last animation, up to 1
    void SetAniEvent(PVE::NPCModelEvent eventFunc) { _OnModelEvent = std::move(eventFunc); }
    void OnAniEvent(eEffectEvent eventType);
    engine::Ref<HitBox> GetHitBox(eHitBoxType type) const { return _hitManager.GetHitBox(type); }
    void Release();  // nothing hits it any more

    int _uid = 0;
    AssistColliderManager _npc_AssistColMgr;

private:
    void SetBlocksPlayers(bool does);

    HitBoxManager _hitManager;
    PVE::NPCModelEvent _OnModelEvent;
    std::string _currentPlayAniName, _inAir;
    float _opacity = 1;
};

// Sits beside the animator; clips call these by name.
class DummyAniEvent : public engine::Component {
public:
    void PlaySound(const std::string& name);  // from where it stands
    void AttackOn() {}
    void AttackOff();  // the blow lands
    void Shout();
    void SpecialAttackOn();
    void PlayEffectEvent(eEffectEvent effectKey);
    void PlayZombieSpawnSound();

    engine::Ref<DisplayAttribute> _model;
    HAS_FIELDS(DummyAniEvent)

private:
    PVE::NormalZombieSyncObject* Monster() const;  // whose model it is; none unless it takes part
};
