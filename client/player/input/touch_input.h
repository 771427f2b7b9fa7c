// What the thumbs on the screen want. The HUD's controls keep it, and the player reads it in every frame.
#pragma once

#include <glm/vec2.hpp>

struct TouchInput {
    glm::vec2 _stickDir{0, 0};   // right, ahead; as long as the stick is pulled
    float _stickPower = 0;       // 0 to 1
    glm::vec2 AngleDelta{0, 0};  // of the drags that turn the view, since the player last turned
    bool IsFire = false, IsCancelFire = false, IsDuckMode = false;
    bool IsAction = false;  // a finger is on one of the bomb's buttons
    int ButtonKeyCode = 0;  // of a button that was pressed

    virtual ~TouchInput() = default;
    virtual void Clear() = 0;  // of what was pressed: another weapon comes
    virtual void SetDuckMode(bool isDuck) = 0;
    virtual bool ChooseRadioMessage(int place) = 0;  // of the calls to the team, if they are listed
};
