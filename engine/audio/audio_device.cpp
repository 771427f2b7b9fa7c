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

constexpr std::chrono::seconds kMaxWait{1};        // for the thread, when the device is opened or closed
constexpr std::chrono::seconds kRetryInterval{2};  // between attempts to open a device

}  // namespace

struct AudioDevice::Stream {
    const int sampleRate;
    FillCallback fill;     // null when the AudioDevice has been destroyed
    std::mutex fillMutex;  // protects `fill`
    std::atomic<bool> isPaused = false;
    std::atomic<SDL_AudioDeviceID> device = 0;
    std::binary_semaphore firstAttempt{0};  // released after the first attempt to open a device
    std::binary_semaphore stopRequest{0}, stopped{0};

    // Runs on its own thread until the AudioDevice is destroyed. Opens a device, and another one whenever
    // there is none or it has been unplugged.
    void ReopenIfClosed() {
        OpenDefaultDevice();
        firstAttempt.release();
        while (!stopRequest.try_acquire_for(kRetryInterval))
            if (SDL_GetAudioDeviceStatus(device) == SDL_AUDIO_STOPPED) OpenDefaultDevice();
        SDL_AudioQuit();
        SDL_TLSCleanup();  // SDL only does this for threads that it has started itself
        stopped.release();
    }

    // Opens the desktop's default device, if there is one. Initialises SDL's audio anew each time, because
    // another kind of sound server may run now. That also closes the previous device.
    void OpenDefaultDevice() {
        device = 0;
        if (SDL_AudioInit(nullptr) != 0 || SDL_GetNumAudioDevices(/*iscapture=*/false) == 0) return;
        SDL_AudioSpec spec{};
        spec.freq = sampleRate;
        spec.format = AUDIO_S16SYS;
        spec.channels = 2;
        spec.samples = 2048;  // 46 ms: shorter buffers would run empty on a busy machine
        spec.userdata = this;
        spec.callback = &FillBuffer;
        // If this fails, the result is 0, and ReopenIfClosed() tries again later.
        device = SDL_OpenAudioDevice(nullptr, /*iscapture=*/false, &spec, nullptr, 0);
        SDL_PauseAudioDevice(device, false);  // starts the device; does nothing if it is 0
    }

    // SDL calls this on a thread of its own when the device needs more samples.
    static void SDLCALL FillBuffer(void* stream, Uint8* bytes, int byteCount) {
        auto* const samples = reinterpret_cast<std::int16_t*>(bytes);
        constexpr int kBytesPerFrame = 2 * sizeof *samples;  // a left and a right sample
        static_cast<Stream*>(stream)->Fill(samples, byteCount / kBytesPerFrame);
    }

    // Writes the samples that the device plays next: silence while it is paused.
    void Fill(std::int16_t* samples, int frames) {
        const std::scoped_lock lock(fillMutex);
        if (fill && !isPaused)
            fill(samples, frames);
        else
            std::fill_n(samples, 2 * frames, std::int16_t{0});
    }
};

// Opens the device on a thread of its own, because a sound server can hang. The constructor waits for the
// device, but at most kMaxWait.
AudioDevice::AudioDevice(int sampleRate, FillCallback fill)
    : stream_(std::make_shared<Stream>(sampleRate, std::move(fill))) {
    std::thread([stream = stream_] { stream->ReopenIfClosed(); }).detach();
    stream_->firstAttempt.try_acquire_for(kMaxWait);
}

// Waits only for a moment until the thread has stopped, because a sound server can hang.
AudioDevice::~AudioDevice() {
    {
        const std::scoped_lock lock(stream_->fillMutex);
        stream_->fill = nullptr;
    }
    stream_->stopRequest.release();
    stream_->stopped.try_acquire_for(kMaxWait);
}

bool AudioDevice::IsOpen() const { return stream_->device != 0; }

void AudioDevice::SetPaused(bool isPaused) { stream_->isPaused = isPaused; }

}  // namespace engine
