// Keys and mouse buttons by number, as layouts, settings and messages write them. Letters, digits and signs
// are their ASCII codes, letters in lower case: 'w'.
#pragma once

namespace engine::keys {

enum : int {
    Backspace = 8,
    Tab = 9,
    Return = 13,
    Escape = 27,
    Space = 32,
    Delete = 127,
    Keypad0 = 256,  // to Keypad9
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
    F1 = 282,  // to F15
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
    Mouse0 = 323,  // left, or any finger while the cursor is free
    Mouse1,        // right
    Mouse2
};

}  // namespace engine::keys
