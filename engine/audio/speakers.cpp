#include "engine/audio/speakers.h"

#include <SDL.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <mutex>
#include <semaphore>
#include <thread>

namespace engine {

namespace {

constexpr std::chrono::seconds kPatience{1}, kPause{2};

}  // namespace

struct Speakers::Line {
    const int rate;
    Next next;  // none once the speakers are gone
    std::mutex asking;
    std::atomic<bool> paused = false;
    std::atomic<SDL_AudioDeviceID> device = 0;
    std::binary_semaphore looked{0}, ends{0}, ended{0};  // looked: for the first time

    void Watch() {
        Open();
        looked.release();
        while (!ends.try_acquire_for(kPause))
            if (SDL_GetAudioDeviceStatus(device) == SDL_AUDIO_STOPPED) Open();
        SDL_AudioQuit();
        SDL_TLSCleanup();  // no thread of SDL's ends here
        ended.release();
    }

    // A new beginning each time: what has gone may be the sound server, and another kind of it may run now.
    void Open() {
        device = 0;
        if (SDL_AudioInit(nullptr) != 0 || SDL_GetNumAudioDevices(false) == 0) return;
        SDL_AudioSpec form{};
        form.freq = rate;
        form.format = AUDIO_S16SYS;
        form.channels = 2;
        form.samples = 2048;  // 46 ms, so that nothing is torn on a busy machine
        form.userdata = this;
        form.callback = [](void* line, Uint8* bytes, int count) {
            auto* const samples = reinterpret_cast<std::int16_t*>(bytes);
            static_cast<Line*>(line)->Fill(samples, count / static_cast<int>(2 * sizeof *samples));
        };
        device = SDL_OpenAudioDevice(nullptr, false, &form, nullptr, 0);
        SDL_PauseAudioDevice(device, false);
    }

    void Fill(std::int16_t* samples, int frames) {
        const std::scoped_lock lock(asking);
        if (next && !paused)
            next(samples, frames);
        else
            std::fill_n(samples, 2 * frames, std::int16_t{0});
    }
};

Speakers::Speakers(int rate, Next next) : line_(std::make_shared<Line>(rate, std::move(next))) {
    std::thread([line = line_] { line->Watch(); }).detach();
    line_->looked.try_acquire_for(kPatience);
}

Speakers::~Speakers() {
    {
        const std::scoped_lock lock(line_->asking);
        line_->next = nullptr;
    }
    line_->ends.release();
    line_->ended.try_acquire_for(kPatience);
}

bool Speakers::Heard() const { return line_->device != 0; }

void Speakers::SetPaused(bool paused) { line_->paused = paused; }

}  // namespace engine
