// A window with a moving bar while the game's pictures and sounds are made, if that takes more than a moment.
// It belongs to a process of its own, so that this one can begin with the graphics afresh, and ends with this
// object.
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

class WaitingWindow {
public:
    // `picture`: what stands around the bar, drawn before from content/layouts/look/waiting.json.
    explicit WaitingWindow(const std::filesystem::path& picture) {
        std::array<int, 2> line{};
        if (pipe2(line.data(), O_CLOEXEC) != 0) return;
        const pid_t game = getpid();
        window_ = fork();
        if (window_ == 0) {
            close(line[1]);
            if (!Ends(line[0], kMoment)) Show(line[0], picture, game);
            _exit(0);
        }
        close(line[0]);
        line_ = line[1];
    }
    ~WaitingWindow() {
        if (line_ >= 0) close(line_);  // that is what it waits for
        if (window_ > 0) waitpid(window_, nullptr, 0);
    }
    WaitingWindow(const WaitingWindow&) = delete;
    WaitingWindow& operator=(const WaitingWindow&) = delete;

private:
    static constexpr int kMoment = 300, kFrame = 30;  // milliseconds

    static bool Ends(int line, int milliseconds) {
        pollfd end{.fd = line, .events = POLLIN, .revents = 0};
        return poll(&end, 1, milliseconds) != 0;
    }

    static constexpr SDL_Rect kWell{272, 616, 736, 16};  // where the bar moves

    static void DrawBar(SDL_Surface* screen) {
        constexpr int kLength = 160, kWay = kWell.w - kLength;
        constexpr Uint32 kTurn = 2400;  // milliseconds there and back
        const int way = static_cast<int>(SDL_GetTicks() % kTurn) * 2 * kWay / static_cast<int>(kTurn);
        const int left = kWell.x + std::min(way, 2 * kWay - way);
        const Uint32 lamp = SDL_MapRGB(screen->format, 245, 134, 3);
        for (int y = 0; y < kWell.h; ++y) {  // with round ends
            const double radius = kWell.h / 2.0, off = y + 0.5 - radius;
            const int inset = static_cast<int>(std::lround(radius - std::sqrt(radius * radius - off * off)));
            const SDL_Rect row{left + inset, kWell.y + y, kLength - 2 * inset, 1};
            SDL_FillRect(screen, &row, lamp);
        }
    }

    static void Show(int line, const std::filesystem::path& file, pid_t game) {
        if (SDL_Init(SDL_INIT_VIDEO) != 0) return;
        const auto picture = engine::Texture::FromPng(engine::ReadFile(file).value_or(""));
        const glm::ivec2 size = picture ? picture->Size() : glm::ivec2(1280, 720);
        std::vector<std::uint8_t> pixels;
        if (picture) pixels = picture->Pixels();
        SDL_Surface* const yard =
            picture ? SDL_CreateRGBSurfaceWithFormatFrom(pixels.data(), size.x, size.y, 32, size.x * 4,
                                                         SDL_PIXELFORMAT_RGBA32)
                    : nullptr;
        SDL_Window* window = engine::Window::CreateSdlWindow("Qiv", size, 0);
        SDL_Surface* whole = nullptr;
        while (window && !Ends(line, kFrame)) {
            SDL_Event event;
            while (SDL_PollEvent(&event))
                if (event.type == SDL_QUIT && getppid() == game) kill(game, SIGTERM);
            if (SDL_Surface* screen = SDL_GetWindowSurface(window)) {
                if (!whole)
                    whole = SDL_CreateRGBSurfaceWithFormat(0, size.x, size.y, 32, screen->format->format);
                if (yard) SDL_BlitSurface(yard, nullptr, whole, nullptr);
                DrawBar(whole);
                SDL_SoftStretchLinear(whole, nullptr, screen, nullptr);
            }
            SDL_UpdateWindowSurface(window);
        }
        SDL_Quit();
    }

    int line_ = -1;
    pid_t window_ = -1;
};
