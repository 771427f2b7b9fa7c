// Finds out when the desktop has taken the keyboard without telling the window.
#pragma once

struct SDL_Window;

namespace engine {

// Whether SDL still counts keys or mouse buttons as held although the desktop has grabbed the keyboard. The
// window then isn't notified when these keys and buttons are released.
bool IsKeyboardGrabbedByDesktop(SDL_Window* window);

}  // namespace engine
