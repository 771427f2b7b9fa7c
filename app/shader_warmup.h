// Has the graphics driver compile all shaders at the first start, so that the first match runs smoothly.
// Otherwise the driver compiles each shader when it is first used, which stops the game for up to a quarter
// of a second. The driver keeps the result on the disk for later starts.
//
// The shaders are compiled in a process of its own, while the game packs its content and the player signs in.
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
    // Starts a process that compiles the shaders. The system kills that process when the game ends.
    ShaderWarmup() {
        process_ = fork();
        if (process_ != 0) return;
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        try {
            CompileAll();
        } catch (const std::exception&) {  // the game compiles the shaders later, when it needs them
        }
        _exit(0);
    }
    ~ShaderWarmup() {
        if (process_ <= 0) return;
        kill(process_, SIGKILL);
        waitpid(process_, nullptr, 0);
    }
    ShaderWarmup(const ShaderWarmup&) = delete;
    ShaderWarmup& operator=(const ShaderWarmup&) = delete;

    // Waits until all shaders are compiled, but at most that many seconds.
    void Await(int seconds) {
        constexpr int kInterval = 50;  // ms
        for (int waited = 0; process_ > 0 && waited < seconds * 1000; waited += kInterval) {
            const bool hasEnded = waitpid(process_, nullptr, WNOHANG) != 0;
            if (hasEnded)
                process_ = -1;
            else
                SDL_Delay(kInterval);
        }
    }

private:
    // Medium quality comes first, because new players have it.
    static void CompileAll() {
        engine::Program program({.kind = engine::Window::Invisible, .log = [](const std::string&) {}});
        GameOption::InitDefaultOption();
        for (const auto quality : {eGraphicQuality::Medium, eGraphicQuality::Low, eGraphicQuality::High}) {
            GameOption::SetGraphicQuality(quality);
            while (program.window.WarmUpShaders()) program.RunFrame();
        }
    }

    pid_t process_ = -1;  // -1 once the process has ended
};
