// Shows a window with a moving bar while the game creates its textures and sounds, if that takes longer than
// a moment. The window closes when this object is destroyed.
//
// The window belongs to a process of its own, so that the game can initialise SDL and the graphics driver
// afresh for the game's window.
#pragma once

#include <SDL.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <csignal>
#include <filesystem>

#include "engine/assets/texture.h"
#include "engine/core/files.h"
#include "engine/render/window.h"

class LoadingWindow {
public:
    // Starts the window's process. The process waits a moment before it shows the window, so that no window
    // flashes up if the game is ready at once. `background` is a PNG file, drawn from
    // content/layouts/look/waiting.json.
    explicit LoadingWindow(const std::filesystem::path& background) {
        std::array<int, 2> pipe{};  // the ends to read from and to write to
        if (pipe2(pipe.data(), O_CLOEXEC) != 0) return;
        const pid_t game = getpid();
        process_ = fork();
        if (process_ == 0) {
            close(pipe[1]);
            constexpr int kDelay = 300;  // ms
            if (!IsClosedWithin(kDelay, pipe[0])) ShowUntilClosed(pipe[0], background, game);
            _exit(0);
        }
        close(pipe[0]);
        pipe_ = pipe[1];
    }
    ~LoadingWindow() {
        if (pipe_ >= 0) close(pipe_);  // the window's process ends when the pipe is closed
        if (process_ > 0) waitpid(process_, nullptr, 0);
    }
    LoadingWindow(const LoadingWindow&) = delete;
    LoadingWindow& operator=(const LoadingWindow&) = delete;

private:
    static constexpr SDL_Rect kBarArea{272, 616, 736, 16};  // the part of the background where the bar moves

    // Waits for the game to close its end of the pipe.
    static bool IsClosedWithin(int milliseconds, int pipe) {
        pollfd end{.fd = pipe, .events = POLLIN, .revents = 0};
        return poll(&end, 1, milliseconds) != 0;
    }

    // Draws the bar with round ends. The bar moves from the left to the right and back again.
    static void DrawBar(SDL_Surface* surface) {
        constexpr int kBarWidth = 160, kRange = kBarArea.w - kBarWidth;
        constexpr Uint32 kPeriod = 2400;  // ms for both directions
        const int distance =
            static_cast<int>(SDL_GetTicks() % kPeriod) * 2 * kRange / static_cast<int>(kPeriod);
        const int left = kBarArea.x + std::min(distance, 2 * kRange - distance);  // the second half goes back
        const Uint32 orange = SDL_MapRGB(surface->format, 245, 134, 3);
        for (int y = 0; y < kBarArea.h; ++y) {
            // Near the upper and lower edge, the rows are shorter, as in a circle as high as the bar.
            const double radius = kBarArea.h / 2.0, fromCentre = y + 0.5 - radius;
            const int inset =
                static_cast<int>(std::lround(radius - std::sqrt(radius * radius - fromCentre * fromCentre)));
            const SDL_Rect row{left + inset, kBarArea.y + y, kBarWidth - 2 * inset, 1};
            SDL_FillRect(surface, &row, orange);
        }
    }

    // Ends the game if the user closes this window.
    static void HandleEvents(pid_t game) {
        SDL_Event event;
        while (SDL_PollEvent(&event))
            if (event.type == SDL_QUIT && getppid() == game) kill(game, SIGTERM);
    }

    // Draws the background and the bar into the window. `frame` holds both in the size of the background, as
    // the window may be larger or smaller. It is created with the first picture, in the pixel format of the
    // window.
    static void DrawFrame(SDL_Window* window, SDL_Surface* background, const glm::ivec2& size,
                          SDL_Surface*& frame) {
        SDL_Surface* const windowSurface = SDL_GetWindowSurface(window);
        if (!windowSurface) return;
        if (!frame)
            frame = SDL_CreateRGBSurfaceWithFormat(0, size.x, size.y, 32, windowSurface->format->format);
        if (background) SDL_BlitSurface(background, nullptr, frame, nullptr);
        DrawBar(frame);
        SDL_SoftStretchLinear(frame, nullptr, windowSurface, nullptr);
    }

    // Shows the window until the game closes its end of the pipe. The game does that when it is ready to open
    // its own window.
    static void ShowUntilClosed(int pipe, const std::filesystem::path& backgroundFile, pid_t game) {
        if (SDL_Init(SDL_INIT_VIDEO) != 0) return;
        const auto texture = engine::Texture::FromPng(engine::ReadFile(backgroundFile).value_or(""));
        const glm::ivec2 size = texture ? texture->Size() : glm::ivec2(1280, 720);
        std::vector<std::uint8_t> pixels;  // the surface `background` refers to these pixels
        SDL_Surface* background = nullptr;
        if (texture) {
            pixels = texture->Pixels();
            background = SDL_CreateRGBSurfaceWithFormatFrom(pixels.data(), size.x, size.y, 32, size.x * 4,
                                                            SDL_PIXELFORMAT_RGBA32);
        }

        SDL_Window* window = engine::Window::CreateCentredWindow("Qiv", size, 0);
        SDL_Surface* frame = nullptr;   // created by DrawFrame()
        constexpr int kFrameTime = 30;  // ms
        while (window && !IsClosedWithin(kFrameTime, pipe)) {
            HandleEvents(game);
            DrawFrame(window, background, size, frame);
            SDL_UpdateWindowSurface(window);
        }
        SDL_Quit();
    }

    int pipe_ = -1;
    pid_t process_ = -1;
};
