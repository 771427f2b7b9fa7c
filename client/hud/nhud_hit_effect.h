// When the watched player is hit, the edges of the screen turn red, and an arrow points to the attacker.
#pragma once

#include <vector>

#include "client/hud/nhud_base.h"

namespace engine {
class Widget;
}

class NHUDHitEffect : public NHUDBase {
public:
    engine::Ref<engine::Widget> HitEffectWidget;   // the red edges of the screen
    engine::Ref<engine::Widget> OriginHitOriMark;  // an arrow that points up; copied for each attacker
    float ShowTime = 0.5f;                         // seconds before the red edges begin to fade
    HAS_FIELDS(NHUDHitEffect)

    void OnDamage(int victim, int damage, int attacker);  // ignores players who aren't watched
    void ShowHitScreen(int victimCharIndex, int damage);
    void ShowDamageArrow(int attackerIndex);  // in a raid, the index of a monster
    void ClearEffects();                      // used when the camera moves on to another player

    void Show() override;  // prepares the element for new hits: hides the arrows of earlier hits
    void Hide() override;  // hides the red edges of the screen
    void OnInit() override;
    void AddPacketListner() override;
    void OnUpdate() override;

private:
    struct Arrow {
        engine::Ref<engine::Widget> widget;
        int attacker = -1;   // -1 if the arrow isn't in use
        double hitTime = 0;  // on the real-time clock
    };
    Arrow& FindArrowFor(int attacker);
    static void PointAtAttacker(Arrow& arrow);
    static void HideArrow(Arrow& arrow);
    engine::Coroutine FadeOut();

    std::vector<Arrow> _arrows;
    engine::CoroutineHandle EffectCoroutine;
};
