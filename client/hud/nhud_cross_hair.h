// Where the next shot goes, and whether the last one hit.
#pragma once

#include "client/hud/nhud_base.h"
#include "client/player/weapons/cross_hair_state.h"
#include "engine/core/colour.h"

namespace engine {
class Sprite;
}
class GamePlayer;
struct WEAPONINFO;

class CrossHair_TypeA : public engine::Component {  // four lines, and marks for a hit
public:
    engine::Ref<engine::Sprite> m_CenterDot, m_LineLeft, m_LineRight, m_LineUp, m_LineDown;
    engine::Ref<engine::SceneObject> HitCrossHair;
    engine::Ref<engine::Sprite> m_LineLeftTop, m_LineRightTop, m_LineLeftDown, m_LineRightDown;
    HAS_FIELDS(CrossHair_TypeA)

    void SetCrossHairValue(float pos);  // how far the lines are from the middle; at 0 they are hidden
    void SetColour(const engine::Colour& colour);
    void ShowLines(bool isShow);
    void ShowHit(bool isShow, const engine::Colour& colour);
};

class CrossHair_TypeB : public engine::Component {  // the sights of launchers
public:
    engine::Ref<engine::Sprite> _aimRPG7, _aimGML_Revolver;
    HAS_FIELDS(CrossHair_TypeB)

    void ShowFor(int weaponID);
};

class NHUDCrossHair : public NHUDBase, public CrossHairState {
public:
    engine::Ref<CrossHair_TypeA> _TypeA;
    engine::Ref<CrossHair_TypeB> _TypeB;
    HAS_FIELDS(NHUDCrossHair)

    void OnShow(bool isShow, int weaponID);
    void CombateState(bool targetIsDead);

    void OnInit() override;
    void OnUpdate() override;

private:
    std::size_t MovementColumn(const GamePlayer& me, const WEAPONINFO& weapon) const;
    void Open(const GamePlayer& me, const WEAPONINFO& weapon);
    void SetCrossHairSize(float size);
    void HideHitMarker();

    bool m_isCombate = false;  // a hit was scored just now
    int m_nTempShotCount = 0, privWeaponIndex = -1;
    engine::CoroutineHandle Coroutine_ReleaseCombate;
};
