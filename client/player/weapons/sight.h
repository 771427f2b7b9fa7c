// How the cross-hair stands. Shots spread and kick by it: what the player sees is where they go.
#pragma once

struct Sight {
    std::size_t m_nCurDetailMoveIndex = 0;  // how he moves: the column of a weapon's tables
    int m_nCurSideDirectState = 0;          // the row of its table of sideways kicks
    float m_fCircleRealSize = 1;            // how far it has opened
    float m_fLastTargetSize = 0;            // the same as a share, 0 to 1

    virtual ~Sight() = default;
};
