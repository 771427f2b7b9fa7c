// A graphics driver makes a program when something is first drawn with it, which takes up to a quarter of a
// second, and keeps it for later starts. Here a process of its own has it make all of them while the game
// starts, so that a first match begins without a pause.
#pragma once

#include <SDL.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <exception>

#include "client/login/options/game_option.h"
#include "engine/application/program.h"

class ShaderWarmup {
public:
    ShaderWarmup() {
        maker_ = fork();
        if (maker_ != 0) return;
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        try {
            MakeAll();
        } catch (const std::exception&) {  // then the game has them made as it needs them
        }
        _exit(0);
    }
    ~ShaderWarmup() {
        if (maker_ <= 0) return;
        kill(maker_, SIGKILL);
        waitpid(maker_, nullptr, 0);
    }
    ShaderWarmup(const ShaderWarmup&) = delete;
    ShaderWarmup& operator=(const ShaderWarmup&) = delete;

    void Await(int seconds) {
        constexpr int kStep = 50;  // ms
        for (int waited = 0; maker_ > 0 && waited < seconds * 1000; waited += kStep) {
            if (waitpid(maker_, nullptr, WNOHANG) != 0)
                maker_ = -1;
            else
                SDL_Delay(kStep);
        }
    }

private:
    static void MakeAll() {
        engine::Program program({.kind = engine::Window::Invisible, .log = [](const std::string&) {}});
        const auto make = [&](eGraphicQuality quality) {
            GameOption::SetGraphicQuality(quality);
            while (program.window.WarmUpShaders()) program.Frame();
        };
        GameOption::InitDefaultOption();
        for (const auto quality : {eGraphicQuality::Medium, eGraphicQuality::Low, eGraphicQuality::High})
            make(quality);
    }

    pid_t maker_ = -1;
};
