// Where the next shot goes, and whether the last one hit.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDCrossHair : public NHUDBase {
public:
    int m_nCurDetailMoveIndex = 0;   // how he moves: the column of a weapon's tables
    int m_nCurSideDirectState = 0;   // the row of its table of sideways kicks
    float m_fCircleRealSize = 0;     // how far it has opened
    float m_fLastTargetSize = 0;     // the same as a share, 0 to 1

    void OnShow(bool isShow, int weaponID);
    void CombateState(bool targetIsDead);
};
