// A window with a moving bar while a first start makes the game's pictures and sounds. It belongs to a
// process of its own, so that this one can begin with the graphics afresh, and ends with this object.
#pragma once

#include <SDL.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <csignal>

class WaitingWindow {
public:
    WaitingWindow() {
        std::array<int, 2> line{};
        if (pipe2(line.data(), O_CLOEXEC) != 0) return;
        window_ = fork();
        if (window_ == 0) {
            close(line[1]);
            Show(line[0]);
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
    struct Colour {
        float r, g, b;
    };
    static constexpr int kWidth = 1280, kHeight = 720;

    static void Fill(SDL_Surface* screen, SDL_Rect area, const Colour& colour) {
        const auto part = [](float value) { return static_cast<Uint8>(value); };
        SDL_FillRect(screen, &area,
                     SDL_MapRGB(screen->format, part(colour.r), part(colour.g), part(colour.b)));
    }

    static void Draw(SDL_Surface* screen) {
        constexpr Colour kHigh{58, 124, 132}, kLow{240, 202, 148}, kGround{154, 162, 154};
        constexpr Colour kPlate{27, 60, 68}, kWell{13, 35, 41}, kLamp{245, 134, 3};
        constexpr int kBands = 36;
        const int w = screen->w, horizon = screen->h / 2;
        for (int i = 0; i < kBands; ++i) {
            const float part = static_cast<float>(i) / kBands;
            const Colour sky{kHigh.r + (kLow.r - kHigh.r) * part, kHigh.g + (kLow.g - kHigh.g) * part,
                             kHigh.b + (kLow.b - kHigh.b) * part};
            Fill(screen, {0, horizon * i / kBands, w, horizon / kBands + 1}, sky);
        }
        Fill(screen, {0, horizon, w, screen->h - horizon}, kGround);
        const SDL_Rect well{w / 2 - 370, screen->h - 110, 740, 16};
        Fill(screen, {well.x - 30, well.y - 34, well.w + 60, well.h + 68}, kPlate);
        Fill(screen, well, kWell);
        constexpr int kBar = 160;
        constexpr Uint32 kTurn = 2400;  // milliseconds there and back
        const int way =
            static_cast<int>(SDL_GetTicks() % kTurn) * 2 * (well.w - kBar) / static_cast<int>(kTurn);
        Fill(screen, {well.x + std::min(way, 2 * (well.w - kBar) - way), well.y, kBar, well.h}, kLamp);
    }

    static void Show(int line) {
        if (SDL_Init(SDL_INIT_VIDEO) != 0) return;
        SDL_Window* window =
            SDL_CreateWindow("Qiv", SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED, kWidth, kHeight, 0);
        pollfd end{.fd = line, .events = POLLIN, .revents = 0};
        while (window && poll(&end, 1, 30) == 0) {
            SDL_Event event;
            while (SDL_PollEvent(&event))
                if (event.type == SDL_QUIT) kill(getppid(), SIGTERM);
            if (SDL_Surface* screen = SDL_GetWindowSurface(window)) Draw(screen);
            SDL_UpdateWindowSurface(window);
        }
        SDL_Quit();
    }

    int line_ = -1;
    pid_t window_ = -1;
};
