#include "engine/audio/speakers.h"

#include <SDL.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>

namespace engine {

Speakers::Speakers(int rate, Next next) : rate_(rate), next_(std::move(next)) {
    watch_ = std::jthread([this](const std::stop_token& ends) { Watch(ends); });
    constexpr std::chrono::seconds kPatience{1};  // a server that hangs keeps nobody from playing
    looked_.try_acquire_for(kPatience);
}

Speakers::~Speakers() = default;

void Speakers::Watch(const std::stop_token& ends) {
    Open();
    looked_.release();
    constexpr std::chrono::seconds kPause{2};
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any pause;
    while (pause.wait_for(lock, ends, kPause, [] { return false; }), !ends.stop_requested())
        if (SDL_GetAudioDeviceStatus(device_) == SDL_AUDIO_STOPPED) Open();
    SDL_AudioQuit();
    SDL_TLSCleanup();  // no thread of SDL's ends here
}

// A new beginning each time: what has gone may be the sound server, and another kind of it may run now.
void Speakers::Open() {
    device_ = 0;
    if (SDL_AudioInit(nullptr) != 0 || SDL_GetNumAudioDevices(false) == 0) return;
    SDL_AudioSpec form{};
    form.freq = rate_;
    form.format = AUDIO_S16SYS;
    form.channels = 2;
    form.samples = 2048;  // 46 ms, so that nothing is torn on a busy machine
    form.userdata = this;
    form.callback = [](void* speakers, Uint8* bytes, int count) {
        const auto& self = *static_cast<Speakers*>(speakers);
        auto* const samples = reinterpret_cast<std::int16_t*>(bytes);
        const int frames = count / static_cast<int>(2 * sizeof *samples);
        if (self.paused)
            std::fill_n(samples, 2 * frames, std::int16_t{0});
        else
            self.next_(samples, frames);
    };
    device_ = SDL_OpenAudioDevice(nullptr, false, &form, nullptr, 0);
    SDL_PauseAudioDevice(device_, false);
}

}  // namespace engine
