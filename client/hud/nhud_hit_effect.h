// Reddens the screen when the watched player is hit, and shows from where.
#pragma once

#include <vector>

#include "client/hud/nhud_base.h"

namespace engine {
class Widget;
}

class NHUDHitEffect : public NHUDBase {
public:
    engine::Ref<engine::Widget> HitEffectWidget;
    engine::Ref<engine::Widget> OriginHitOriMark;  // points up; copied for each attacker
    float ShowTime = 0.5f;                         // before the red fades
    HAS_FIELDS(NHUDHitEffect)

    void OnDamage(int victim, int damage, int attacker);  // if he is the one who is watched
    void ShowHitScreen(int victimCharIndex, int damage);
    void ShowDamageArrow(int attackerIndex);  // a player's, or in the raid a monster's number
    void ClearEffects();                      // the wounds of whoever was watched

    void Show() override;
    void Hide() override;
    void OnInit() override;
    void AddPacketListner() override;
    void OnUpdate() override;

private:
    struct Arrow {
        engine::Ref<engine::Widget> mark;
        int attacker = -1;  // -1: free
        double hitAt = 0;
    };
    static bool PointAtAttacker(const Arrow& arrow);
    engine::Coroutine FadeOut();

    std::vector<Arrow> _arrows;
    engine::CoroutineHandle EffectCoroutine;
};
