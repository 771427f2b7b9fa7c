#include "engine/application/program.h"

#include <SDL.h>

#include <algorithm>
#include <cstdio>

#include "engine/application/application.h"
#include "engine/application/event_handler.h"
#include "engine/core/main_thread.h"
#include "engine/render/camera.h"
#include "engine/render/screen.h"

namespace engine {

using SteadyClock = std::chrono::steady_clock;

namespace {

bool DrawsOnlyWidgets(const Camera* camera) { return camera->isUiCamera; }

}  // namespace

// The widgets of a frame as they were drawn, to find out whether the next frame looks the same.
struct Program::DrawnWidgets {
    explicit DrawnWidgets(std::vector<UiBatch> drawn) : batches(std::move(drawn)) {
        for (const UiBatch& batch : batches) textureRevisions.push_back(batch.texture->Revision());
    }
    bool operator==(const DrawnWidgets& other) const = default;

    std::vector<UiBatch> batches;
    std::vector<unsigned> textureRevisions;  // each batch's Texture::Revision() when it was drawn
};

// Opens the window and the audio device, and connects input and drawing to the world's frames.
Program::Program(Options options)
    : window(options.size, options.kind, options.title),
      sound(options.kind == Window::Shown ? AudioOutput::Target::Speakers : AudioOutput::Target::Memory),
      world(options.log ? std::move(options.log)
                        : [](const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); }),
      eventHandler_(std::make_unique<EventHandler>(window, ui)),
      startTime_(SteadyClock::now()),
      nextFrameStart_(startTime_) {
    Screen::Instance().size = glm::max(window.Size(), 1);
    if (!sound.IsAvailable()) world.Log(nullptr, "There is no sound: can't open an audio device.");
    world.onFrameStart.Add({eventHandler_.get(), &EventHandler::HandleEvents});
    world.onDraw.Add({eventHandler_.get(), [this] { Draw(); }});
    window.keepsFrameForScreenshots = false;
}

Program::~Program() = default;

// Runs one frame, and returns false once the program has to end.
bool Program::RunFrame() {
    WaitForNextFrame();
    // On a phone, this blocks while the game is in the background. So the time is read afterwards.
    SDL_PumpEvents();
    const double secondsSinceStart = std::chrono::duration<double>(SteadyClock::now() - startTime_).count();
    const bool isPaused = IsPaused();
    if (AudioOutput::instance) AudioOutput::instance->SetPaused(isPaused);
    if (isPaused) {
        RunPausedFrame(secondsSinceStart);
    } else {
        ApplySettings();
        UpdateScreenSize();
        world.RunFrame(secondsSinceStart);
    }
    if (!Application::Instance().IsQuitting()) return true;
    world.Notify(&Component::OnApplicationQuit);
    return false;
}

// Whether the game has paused the program, or the player uses another window.
bool Program::IsPaused() const {
    const Application& application = Application::Instance();
    const bool isAllowedToRun = application.runsInBackground || eventHandler_->HasFocus();
    return application.IsPaused() || !isAllowedToRun;
}

// Only handles events, because one of them may end the pause.
void Program::RunPausedFrame(double secondsSinceStart) {
    world.clock.realTime = secondsSinceStart;
    eventHandler_->HandleEvents();
}

// Turns full screen and the screen saver on or off, if the game has changed these settings in Application.
void Program::ApplySettings() {
    const Application& application = Application::Instance();
    SDL_Window* const handle = window.Handle();
    const bool isFullScreen = SDL_GetWindowFlags(handle) & SDL_WINDOW_FULLSCREEN_DESKTOP;
    if (isFullScreen != application.fullScreen)
        SDL_SetWindowFullscreen(handle, application.fullScreen ? SDL_WINDOW_FULLSCREEN_DESKTOP : 0);

    const bool isScreenSaverEnabled = SDL_IsScreenSaverEnabled();
    if (isScreenSaverEnabled && application.keepsScreenOn) SDL_DisableScreenSaver();
    if (!isScreenSaverEnabled && !application.keepsScreenOn) SDL_EnableScreenSaver();
}

// Tells the game how large the window is, and which borders a phone's notch or round corners hide.
void Program::UpdateScreenSize() {
    const Application& application = Application::Instance();
    Screen& screen = Screen::Instance();
    screen.size = glm::max(window.Size(), 1);  // a hidden window may have the size 0
    screen.safeInsetBottomLeft = application.safeInsetBottomLeft;
    screen.safeInsetTopRight = application.safeInsetTopRight;
}

void Program::Draw() {
    const std::vector<Camera*> cameras = Camera::AllInDrawOrder();
    if (std::ranges::all_of(cameras, DrawsOnlyWidgets))
        DrawUiIfChanged(cameras);
    else
        DrawWorld(cameras);
}

// Draws a frame without a world, like a menu. If no widget has changed, the last frame stays on the screen,
// which saves power.
void Program::DrawUiIfChanged(const std::vector<Camera*>& cameras) {
    auto widgets = std::make_unique<DrawnWidgets>(CollectWidgetBatches(cameras));
    const bool mustRedraw = eventHandler_->TakeRedrawRequest();
    const bool canKeepLastFrame = !mustRedraw && drawnWidgets_ && *drawnWidgets_ == *widgets;
    if (canKeepLastFrame) return WarmUpShadersIfIdle();

    unchangedFrames_ = 0;
    drawnWidgets_ = std::move(widgets);
    window.Clear({0, 0, 0, 1});
    window.Draw(drawnWidgets_->batches);
    window.Present();
}

// After some unchanged frames, lets the idle graphics card prepare shaders for the next match.
void Program::WarmUpShadersIfIdle() {
    constexpr int kIdleFrames = 20;
    ++unchangedFrames_;
    if (unchangedFrames_ > kIdleFrames) window.WarmUpShaders();
}

// Returns the batches of all visible widgets. The cameras decide which layers are visible, and in which order
// the layers are drawn. Without a camera, all widgets are visible.
std::vector<UiBatch> Program::CollectWidgetBatches(const std::vector<Camera*>& cameras) const {
    if (cameras.empty()) return ui.BuildBatches();
    std::vector<UiBatch> batches;
    for (const Camera* camera : cameras)
        std::ranges::move(ui.BuildBatches(camera->VisibleLayers()), std::back_inserter(batches));
    return batches;
}

// Draws what all cameras see. Widgets come last, over everything else, unless a camera of their own draws
// them.
void Program::DrawWorld(const std::vector<Camera*>& cameras) {
    drawnWidgets_ = nullptr;
    window.Clear({0, 0, 0, 1});
    for (const Camera* camera : cameras) {
        if (DrawsOnlyWidgets(camera))
            window.Draw(ui.BuildBatches(camera->VisibleLayers()));
        else
            window.Draw(*camera);
    }
    if (std::ranges::none_of(cameras, DrawsOnlyWidgets)) window.Draw(ui.BuildBatches());
    window.Present();
}

// Returns how long a frame takes at the frame rate that Application asks for. With vsync, the screen sets the
// pace. The result is then a bit shorter, because otherwise the wait could end just after the screen's
// refresh, and the frame would have to wait for the next one.
std::chrono::steady_clock::duration Program::FrameDuration() const {
    const double frameRateFactor = window.hasVsync ? 1.1 : 1;
    const int frameRate = std::max(Application::Instance().frameRate, 1);
    return std::chrono::duration_cast<SteadyClock::duration>(
        std::chrono::duration<double>(1 / (frameRateFactor * frameRate)));
}

// Waits until the next frame has to start. Other threads end the wait early when something has arrived that
// the player is waiting for, such as the answer of a server.
void Program::WaitForNextFrame() {
    const auto frameDuration = FrameDuration();
    const auto now = SteadyClock::now();
    // After a long delay, the start times of many frames have passed. Without this limit, all of these frames
    // would run one after another without a wait.
    const auto earliestStart = now - frameDuration;
    nextFrameStart_ = std::max(nextFrameStart_ + frameDuration, earliestStart);
    if (nextFrameStart_ <= now) return;
    const bool isWokenEarly = MainThread::SleepUntil(nextFrameStart_);
    // The frame starts now, and the following one a whole frame duration later.
    if (isWokenEarly) nextFrameStart_ = SteadyClock::now();
}

}  // namespace engine
