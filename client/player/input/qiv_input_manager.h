// Calls functions when keys are pressed in a match, and keeps the sensitivity of touch and mouse. What the
// keys do that move the player and his weapons is in match_keys.h.
#pragma once

#include "engine/core/signal.h"

enum class ButtonState : int { NONE, DOWN, UP, PRESS, WHEEL };
enum class InputAxis : int { X, Y, Wheel };

enum class QivInputCommand : int {
    None,
    MoveForward,
    MoveBackward,
    MoveLeft,
    MoveRight,
    Walk,
    Duck,
    Shoot,
    Reload,
    WeaponSlot1,
    WeaponSlot2,
    WeaponSlot3,
    WeaponSlot4,
    PrevWeapon,
    NextWeapon,
    TacticalMap,
    Jump,
    Radar_ZoomUp,
    Radar_ZoomDown,
    Keycode_H,
    ESC,
    StatusBoard,
    MouseSensitiveUp,
    MouseSensitiveDown,
    Chat,
    Weapon_Special,
    DropWeapon,
    Spray,
    Suicide,
    ScreenShot,
    Key_O,
    Key_Option,
    Max,
    MouseAxisX,
    MouseAxisY,
    MouseAxisWheel,
    Key_F2,
    Key_F5,
    DevModeWeaponList,
    RadioMessageZ,
    RadioMessageX,
    RadioMessageC,
    RadioSound1,
    RadioSound2,
    RadioSound3,
    RadioSound4,
    RadioSound5
};

class QivInputManager {
public:
    // Numbers of keys that can be set and read, but have no effect: match_keys.h has the keys that work.
    struct UserKey {
        short nKeyUp = 'w', nKeyDown = 's', nKeyLeft = 'a', nKeyRight = 'd';
        short nKeyWalk = 306, nKeyDuck = 304, nKeyJump = ' ';
        short nKeyFire = 323, nKeyReload = 'r', nKeyWSAction = 324;
        short nKeyDropEquip = 'g', nKeyPrevEquip = 'q', nKeyAction = 'e', nKeyViewBag = 'b';
        short nKeyEquip1 = '1', nKeyEquip2 = '2', nKeyEquip3 = '3', nKeyEquip4 = '4', nKeyEquip5 = '5';
        short nKeyRadio1 = 'z', nKeyRadio2 = 'x', nKeyRadio3 = 'c';
    };
    struct State;

    // Binds the keys. This is called whenever a world is entered, but does nothing once the keys are bound.
    static void Init();
    static void OnUpdate();  // in every frame
    static bool& init();     // whether the keys are bound

    static void RegKeyEvent(QivInputCommand Com, ButtonState BState, engine::Handler<> EventFunc);
    static ButtonState GetButtonState(QivInputCommand command);
    static bool IsCommandOn(QivInputCommand command);
    static float GetAxis(InputAxis axis);

    // The sensitivities, normal and while aiming, are 0 to 1. Touch and mouse have different ones, and
    // these functions use those of the device that the player uses now.
    static float MouseSensitivity();
    static void SetMouseSensitivity(float sensitivity);
    static float& ZoomMouseSensitivity();                 // while aiming
    static float RadiansPerMouseStep(float sensitivity);  // how far one step of the mouse turns the view
    static const UserKey& GetUserKey();
    static void SetUserKey(const UserKey& keys);
};
