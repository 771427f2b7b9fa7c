// What a window isn't told about the keyboard.
#pragma once

struct SDL_Window;

namespace engine {

// Whether the desktop has taken it from somebody who still seems to hold a key or a button.
bool IsKeyboardTaken(SDL_Window* window);

}  // namespace engine
