// What the cross-hair on the screen tells the guns. Spread and recoil follow it, so that shots land inside
// the cross-hair that the player sees.
#pragma once

#include <cstddef>

struct CrossHairState {
    // How the player moves: 0 stands, 1 crouches, 2 runs, 3 walks, 4 is in the air. It is the column in a
    // weapon's spread and recoil tables.
    std::size_t m_nCurDetailMoveIndex = 0;
    int m_nCurSideDirectState = 0;  // the row in WEAPONINFO::uSideReactDirect, by the length of the burst
    float m_fCircleRealSize = 1;    // how far the cross-hair is open: 0 is the smallest spread, 1 the largest
    float m_fLastTargetSize = 0;    // m_fCircleRealSize one update ago, which the next shot spreads by

    virtual ~CrossHairState() = default;
};
