#include "engine/application/keyboard_grab.h"

#include <SDL.h>
#include <SDL_syswm.h>
#include <X11/XKBlib.h>

#include <algorithm>

namespace engine {

namespace {

bool IsNonZero(char byte) { return byte != 0; }

// Whether the X window system reports any key as held to this window. While the desktop has grabbed the
// keyboard, X reports all keys as released.
bool XReportsHeldKey(Display* display) {
    char keys[32];  // a bit for each key
    XQueryKeymap(display, keys);
    return std::ranges::any_of(keys, IsNonZero);
}

// Whether the Super key is held. X reports modifier keys like this one even while the desktop has grabbed the
// keyboard.
bool IsSuperModifierActive(Display* display) {
    XkbStateRec state{};
    XkbGetState(display, XkbUseCoreKbd, &state);
    return (state.base_mods & Mod4Mask) != 0;  // Mod4 is the Super key
}

// Returns the connection to the X window system, or null if the window belongs to another system.
Display* FindX11Display(SDL_Window* window) {
    SDL_SysWMinfo info;
    SDL_VERSION(&info.version);
    const bool isX11 = SDL_GetWindowWMInfo(window, &info) && info.subsystem == SDL_SYSWM_X11;
    return isX11 ? info.info.x11.display : nullptr;
}

}  // namespace

// Whether the desktop has taken the keyboard while the player held keys or mouse buttons, as GNOME does for
// its overview. SDL then still counts the keys as held, but X reports none. A key that was released just now
// looks the same for a moment, so the caller checks twice.
bool IsKeyboardGrabbedByDesktop(SDL_Window* window) {
    int keyCount = 0;
    const Uint8* const sdlKeyStates = SDL_GetKeyboardState(&keyCount);
    const bool holdsKey = std::any_of(sdlKeyStates, sdlKeyStates + keyCount, IsNonZero);
    const bool holdsMouseButton = SDL_GetMouseState(nullptr, nullptr) != 0;
    if (!holdsKey && !holdsMouseButton) return false;

    Display* const display = FindX11Display(window);
    if (!display || XReportsHeldKey(display)) return false;
    if (holdsKey) return true;
    // While the player only holds a mouse button, the Super key decides, because it opens the overview.
    return IsSuperModifierActive(display);
}

}  // namespace engine
