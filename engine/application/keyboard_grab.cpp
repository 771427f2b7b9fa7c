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
bool IsAnyKeyReportedAsHeld(Display* display) {
    char keys[32];  // a bit for each key
    XQueryKeymap(display, keys);
    return std::ranges::any_of(keys, IsNonZero);
}

// Whether the Super key is held. X reports modifier keys like this one even while the desktop has grabbed the
// keyboard.
bool IsSuperKeyHeld(Display* display) {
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

// Whether the desktop has taken the keyboard from the game while the player held keys or mouse buttons. GNOME
// does that for its overview. XWayland doesn't notify the window, so SDL still counts the keys as held, but X
// reports all keys as released. A key that was released just now looks the same for a moment, so the caller
// checks twice.
bool IsKeyboardGrabbedByDesktop(SDL_Window* window) {
    int keyCount = 0;
    const Uint8* const sdlKeys = SDL_GetKeyboardState(&keyCount);
    const bool holdsKey = std::any_of(sdlKeys, sdlKeys + keyCount, IsNonZero);
    const bool holdsMouseButton = SDL_GetMouseState(nullptr, nullptr) != 0;
    if (!holdsKey && !holdsMouseButton) return false;

    Display* const display = FindX11Display(window);
    if (!display || IsAnyKeyReportedAsHeld(display)) return false;
    if (holdsKey) return true;
    // A held mouse button alone proves nothing, because X doesn't report it as a key. The Super key decides
    // then, because it opens the overview. X reports it as a modifier even during a grab.
    return IsSuperKeyHeld(display);
}

}  // namespace engine
