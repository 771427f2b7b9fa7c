// The numbers of keys and mouse buttons in layouts, settings and messages. Letters, digits and signs have
// their ASCII code. Letters are in lower case: 'w'.
#pragma once

namespace engine::keys {

enum : int {
    Backspace = 8,
    Tab = 9,
    Return = 13,
    Escape = 27,
    Space = 32,
    Delete = 127,
    Keypad0 = 256,  // followed by Keypad1 to Keypad9
    KeypadPeriod = 266,
    KeypadDivide,
    KeypadMultiply,
    KeypadMinus,
    KeypadPlus,
    Up = 273,
    Down,
    Right,
    Left,
    Insert,
    Home,
    End,
    PageUp,
    PageDown,
    F1 = 282,  // followed by F2 to F15
    F2 = 283,
    F5 = 286,
    F11 = 292,
    CapsLock = 301,
    RightShift = 303,
    LeftShift,
    RightControl,
    LeftControl,
    RightAlt,
    LeftAlt,
    Mouse0 = 323,  // the left button, or any finger while the cursor isn't locked
    Mouse1,        // the right button
    Mouse2         // the middle button
};

}  // namespace engine::keys
