#include "engine/application/keyboard_grab.h"

#include <SDL.h>
#include <SDL_syswm.h>
#include <X11/XKBlib.h>

#include <algorithm>

namespace engine {

// Whether the desktop has taken the keyboard while SDL still counts keys or mouse buttons as held. GNOME
// does that for its overview, and XWayland doesn't tell the window.
bool IsKeyboardGrabbedByDesktop(SDL_Window* window) {
    const auto isNonZero = [](char byte) { return byte != 0; };
    int keyCount = 0;
    const Uint8* const sdlKeys = SDL_GetKeyboardState(&keyCount);
    const bool holdsKey = std::any_of(sdlKeys, sdlKeys + keyCount, isNonZero);
    const bool holdsMouseButton = SDL_GetMouseState(nullptr, nullptr) != 0;
    if (!holdsKey && !holdsMouseButton) return false;

    SDL_SysWMinfo info;
    SDL_VERSION(&info.version);
    if (!SDL_GetWindowWMInfo(window, &info) || info.subsystem != SDL_SYSWM_X11) return false;
    char x11Keys[32];  // a bit for each key
    XQueryKeymap(info.info.x11.display, x11Keys);
    // When the keyboard is grabbed, X reports all keys as released. That proves the grab if SDL still counts
    // a key as held.
    if (std::ranges::any_of(x11Keys, isNonZero)) return false;
    if (holdsKey) return true;

    // If only a mouse button is held, the Super key proves the grab. It opens the overview, and only the
    // desktop has seen it, but X still counts it as a held modifier.
    XkbStateRec state{};
    XkbGetState(info.info.x11.display, XkbUseCoreKbd, &state);
    return (state.base_mods & Mod4Mask) != 0;  // Mod4 is the Super key
}

}  // namespace engine
