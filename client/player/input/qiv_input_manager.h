// Keyboard and mouse commands of a match.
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
    struct UserKey {
        short nKeyUp = 'w', nKeyDown = 's', nKeyLeft = 'a', nKeyRight = 'd';
        short nKeyWalk = 306, nKeyDuck = 304, nKeyJump = ' ';
        short nKeyFire = 323, nKeyReload = 'r', nKeyWSAction = 324;
        short nKeyDropEquip = 'g', nKeyPrevEquip = 'q', nKeyAction = 'e', nKeyViewBag = 'b';
        short nKeyEquip1 = '1', nKeyEquip2 = '2', nKeyEquip3 = '3', nKeyEquip4 = '4', nKeyEquip5 = '5';
        short nKeyRadio1 = 'z', nKeyRadio2 = 'x', nKeyRadio3 = 'c';
    };
    struct State;

    static void Init();  // on every world entry; does its work once, until `init` is cleared
    static void OnUpdate();
    static bool& init();

    static void RegKeyEvent(QivInputCommand Com, ButtonState BState, engine::Handler<> EventFunc);
    static ButtonState GetButtonState(QivInputCommand command);
    static bool IsCommandOn(QivInputCommand command);
    static float GetAxis(InputAxis axis);

    static float MouseSensitivity();  // 0 to 1
    static void SetMouseSensitivity(float sensitivity);
    static float& ZoomMouseSensitivity();
    static float RadiansPerMouseStep(
        float sensitivity);  // that one step of a mouse turns the view by, in radians
    static const UserKey& GetUserKey();
    static void SetUserKey(const UserKey& keys);
};
