// The cross-hair. It opens while the player moves and fires, shows how far shots spread, and marks hits.
#pragma once

#include "client/hud/nhud_base.h"
#include "client/player/weapons/cross_hair_state.h"
#include "engine/core/colour.h"

namespace engine {
class Sprite;
}
class GamePlayer;
struct WEAPONINFO;

// The cross-hair of most weapons: a dot, four lines around it, and four diagonal lines that mark a hit.
class CrossHair_TypeA : public engine::Component {
public:
    engine::Ref<engine::Sprite> m_CenterDot, m_LineLeft, m_LineRight, m_LineUp, m_LineDown;
    engine::Ref<engine::SceneObject> HitCrossHair;
    engine::Ref<engine::Sprite> m_LineLeftTop, m_LineRightTop, m_LineLeftDown, m_LineRightDown;
    HAS_FIELDS(CrossHair_TypeA)

    // Sets the gap between the centre and each line, in units of the HUD's layout. 0 hides the lines.
    void SetCrossHairValue(float gap);
    void HideSpreadLines() { SetCrossHairValue(0); }  // the hit marker stays visible
    void SetColour(const engine::Colour& colour);
    void ShowLines(bool isVisible);
    void ShowHit(bool isVisible, const engine::Colour& colour);

private:
    void MoveLines(float gap);
    void MoveHitMarker(float gap);
};

// The cross-hair of launchers, which each have a picture of their own.
class CrossHair_TypeB : public engine::Component {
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

    void OnShow(bool isVisible, int weaponID);
    void CombateState(bool targetIsDead) { ShowHitMarker(targetIsDead); }

    void OnInit() override;
    void OnUpdate() override;

private:
    void UpdateColour();
    void UpdateSpreadAndRecoil(const GamePlayer& me, const WEAPONINFO& weapon);
    void UpdateSidewaysRecoil(const GamePlayer& me, const WEAPONINFO& weapon);
    void UpdateSpread(const GamePlayer& me, const WEAPONINFO& weapon);
    static bool HasSpread(const WEAPONINFO& weapon);
    void UpdateBloom(const GamePlayer& me, const WEAPONINFO& weapon, float minBloom);
    void SetCrossHairSize(float size);
    void HideLinesAfterWeaponChange(const WEAPONINFO& weapon);
    void ShowHitMarker(bool isKill);
    void HideHitMarker();

    bool m_isCombate = false;  // whether the hit marker shows
    int m_nTempShotCount = 0;  // number of shots in the burst at the last update
    int privWeaponIndex = -1;  // item id of the weapon at the last update
    engine::CoroutineHandle Coroutine_ReleaseCombate;
};
