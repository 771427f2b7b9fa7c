#include "engine/audio/audio_device.h"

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

struct AudioDevice::Stream {
    const int rate;
    FillCallback next;  // none once the speakers are gone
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
            static_cast<Stream*>(line)->Fill(samples, count / static_cast<int>(2 * sizeof *samples));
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

AudioDevice::AudioDevice(int rate, FillCallback next)
    : stream_(std::make_shared<Stream>(rate, std::move(next))) {
    std::thread([line = stream_] { line->Watch(); }).detach();
    stream_->looked.try_acquire_for(kPatience);
}

AudioDevice::~AudioDevice() {
    {
        const std::scoped_lock lock(stream_->asking);
        stream_->next = nullptr;
    }
    stream_->ends.release();
    stream_->ended.try_acquire_for(kPatience);
}

bool AudioDevice::IsOpen() const { return stream_->device != 0; }

void AudioDevice::SetPaused(bool paused) { stream_->paused = paused; }

}  // namespace engine
