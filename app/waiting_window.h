// A window with a moving bar while a first start makes the game's pictures and sounds. It belongs to a
// process of its own, so that this one can begin with the graphics afresh, and ends with this object.
#pragma once

#include <SDL.h>
#include <fcntl.h>
#include <ft2build.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <csignal>
#include <string>

#include FT_FREETYPE_H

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
    static constexpr const char* kWhat =
        "Pictures and sounds are made. That takes a moment, this first time.";

    static void Fill(SDL_Surface* screen, SDL_Rect area, const Colour& colour) {
        const auto part = [](float value) { return static_cast<Uint8>(value); };
        SDL_FillRect(screen, &area,
                     SDL_MapRGB(screen->format, part(colour.r), part(colour.g), part(colour.b)));
    }

    // White letters on nothing; none if the font is missing.
    static SDL_Surface* Words(const std::string& text, unsigned pixels) {
        constexpr const char* kFont = "/usr/share/fonts/truetype/play/Play-Bold.ttf";
        FT_Library library = nullptr;
        FT_Face face = nullptr;
        if (FT_Init_FreeType(&library) || FT_New_Face(library, kFont, 0, &face)) return nullptr;
        FT_Set_Pixel_Sizes(face, 0, pixels);
        const int height = static_cast<int>(pixels) * 3 / 2, line = static_cast<int>(pixels);
        SDL_Surface* words = SDL_CreateRGBSurfaceWithFormat(0, static_cast<int>(text.size()) * line, height,
                                                            32, SDL_PIXELFORMAT_ARGB8888);
        int pen = 0;
        for (const char letter : text) {
            if (!words || FT_Load_Char(face, static_cast<unsigned char>(letter), FT_LOAD_RENDER)) continue;
            const FT_GlyphSlot glyph = face->glyph;
            for (int y = 0; y < static_cast<int>(glyph->bitmap.rows); ++y)
                for (int x = 0; x < static_cast<int>(glyph->bitmap.width); ++x) {
                    const SDL_Rect dot{pen + glyph->bitmap_left + x, line - glyph->bitmap_top + y, 1, 1};
                    const Uint32 alpha = glyph->bitmap.buffer[y * glyph->bitmap.pitch + x];
                    SDL_FillRect(words, &dot, alpha << 24 | 0xf6f8f4);
                }
            pen += static_cast<int>(glyph->advance.x / 64);
        }
        if (words) words->clip_rect.w = pen;  // as wide as what is written
        FT_Done_FreeType(library);
        return words;
    }

    static void Put(SDL_Surface* words, SDL_Surface* screen, int y) {
        if (!words) return;
        SDL_Rect from{0, 0, words->clip_rect.w, words->h}, to{(screen->w - from.w) / 2, y, 0, 0};
        SDL_BlitSurface(words, &from, screen, &to);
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
        const SDL_Rect well{w / 2 - 370, screen->h - 100, 740, 16};
        Fill(screen, {well.x - 30, well.y - 72, well.w + 60, well.h + 106}, kPlate);
        Fill(screen, well, kWell);
        constexpr int kBar = 160;
        constexpr Uint32 kTurn = 2400;  // milliseconds there and back
        const int way =
            static_cast<int>(SDL_GetTicks() % kTurn) * 2 * (well.w - kBar) / static_cast<int>(kTurn);
        Fill(screen, {well.x + std::min(way, 2 * (well.w - kBar) - way), well.y, kBar, well.h}, kLamp);
    }

    static void Show(int line) {
        if (SDL_Init(SDL_INIT_VIDEO) != 0) return;
        SDL_Surface *const name = Words("Qiv", 120), *const what = Words(kWhat, 24);
        SDL_Window* window =
            SDL_CreateWindow("Qiv", SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED, kWidth, kHeight, 0);
        pollfd end{.fd = line, .events = POLLIN, .revents = 0};
        while (window && poll(&end, 1, 30) == 0) {
            SDL_Event event;
            while (SDL_PollEvent(&event))
                if (event.type == SDL_QUIT) kill(getppid(), SIGTERM);
            if (SDL_Surface* screen = SDL_GetWindowSurface(window)) {
                Draw(screen);
                Put(name, screen, screen->h / 4);
                Put(what, screen, screen->h - 158);
            }
            SDL_UpdateWindowSurface(window);
        }
        SDL_Quit();
    }

    int line_ = -1;
    pid_t window_ = -1;
};
