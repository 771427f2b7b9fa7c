// The state of the stick and the buttons on the screen. The HUD writes it, and GamePlayer reads it in every
// frame.
#pragma once

#include <glm/vec2.hpp>

struct TouchInput {
    glm::vec2 _stickDir{0, 0};  // x is to the right, y is forward
    float _stickPower = 0;      // how far the stick is pulled, 0 to 1
    // How far fingers were dragged over the screen to turn the view, since GamePlayer last read it. A drag
    // over the whole width adds 120 to x, which GamePlayer multiplies by the sensitivity. A drag over the
    // whole height adds 2.5 to y, which is in radians.
    glm::vec2 AngleDelta{0, 0};
    bool IsFire = false;            // the fire button is down
    bool IsCancelFire = false;      // the fire button was released
    bool IsDuckMode = false;        // the player wants to duck
    bool IsBombButtonDown = false;  // a button for planting or defusing the bomb is down
    int ButtonKeyCode = 0;          // the key that another pressed button stands for; 0: none was pressed

    virtual ~TouchInput() = default;
    virtual void Clear() = 0;  // forgets pressed buttons, because the player gets another weapon
    virtual void SetDuckMode(bool isDuck) = 0;
    // Calls out the radio message at this position of the list. False if the list isn't open.
    virtual bool ChooseRadioMessage(int index) = 0;
};
