// What the cross-hair on the screen tells the guns. Spread and recoil follow it, so that shots land inside
// the cross-hair that the player sees.
#pragma once

#include <cstddef>

struct CrossHairState {
    // How the player moves: 0 stands, 1 crouches, 2 runs, 3 walks, 4 is in the air. It is the column in a
    // weapon's spread and recoil tables.
    std::size_t m_nCurDetailMoveIndex = 0;
    // The row in WEAPONINFO::uSideReactDirect with the chances for the next shot's recoil to each side. It
    // depends on the length of the burst.
    int m_nCurSideDirectState = 0;
    float m_fCircleRealSize = 1;  // how far the cross-hair is open: 0 is the smallest spread, 1 the largest
    float m_fLastTargetSize = 0;  // the m_fCircleRealSize that is on the screen; the next shot uses it

    virtual ~CrossHairState() = default;
};
