#include "engine/application/keyboard.h"

#include <SDL.h>
#include <SDL_syswm.h>
#include <X11/XKBlib.h>

#include <algorithm>

namespace engine {

// GNOME takes it for its overview, and XWayland tells no window. But then no key is down there any more, and
// Super, which only the desktop was told of, still counts as held with others.
bool IsKeyboardTaken(SDL_Window* window) {
    const auto isDown = [](char key) { return key != 0; };
    int count = 0;
    const Uint8* const keys = SDL_GetKeyboardState(&count);
    const bool holdsKey = std::any_of(keys, keys + count, isDown);
    if (!holdsKey && !SDL_GetMouseState(nullptr, nullptr)) return false;
    SDL_SysWMinfo info;
    SDL_VERSION(&info.version);
    if (!SDL_GetWindowWMInfo(window, &info) || info.subsystem != SDL_SYSWM_X11) return false;
    char down[32];  // a bit each
    XQueryKeymap(info.info.x11.display, down);
    if (std::ranges::any_of(down, isDown)) return false;
    XkbStateRec state{};
    XkbGetState(info.info.x11.display, XkbUseCoreKbd, &state);
    return holdsKey || (state.base_mods & Mod4Mask);
}

}  // namespace engine
