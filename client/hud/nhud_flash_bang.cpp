#include "client/hud/nhud_flash_bang.h"

#include <algorithm>

#include "client/match/camera/game_camera_manager.h"
#include "engine/core/maths.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"
#include "engine/ui/picture.h"
#include "engine/ui/sprite.h"

using namespace engine;

FIELDS(NHUDFlashBang, NHUDBase, ScreenEffectTexture, WhiteImage, StartAlpha)
REGISTER_COMPONENT(NHUDFlashBang)

void NHUDFlashBang::OnInit() { Hide(); }

// Blinds the player for so many seconds. A weaker flash after a strong one doesn't shorten the first.
void NHUDFlashBang::ShowFlashBangScreen(float seconds) {
    constexpr float kWhitePart = 0.4f, kFadingPart = 0.6f;  // fractions of the time
    const auto roundToTenths = [](float value) { return RoundHalfToEven(value * 10) / 10; };
    const double fadeStart = World::current->clock.gameTime + roundToTenths(seconds * kWhitePart);
    const double fadeEnd = fadeStart + std::max(roundToTenths(seconds * kFadingPart), 0.1);
    _fadeStartTime = IsShown() ? std::max(_fadeStartTime, fadeStart) : fadeStart;
    _fadeEndTime = IsShown() ? std::max(_fadeEndTime, fadeEnd) : fadeEnd;
    _coFlash.Stop();
    _coFlash = RunCoroutine(FlashBang());
}

// Shows the white screen and, below it, a picture of what the player saw last. Both fade together.
Coroutine NHUDFlashBang::FlashBang() {
    const auto& lastViewPicture = ScreenEffectTexture;
    if (lastViewPicture) lastViewPicture->texture = GameCameraManager::Instance().GetScreenCapture();
    Show();
    const double fadeDuration = _fadeEndTime - _fadeStartTime;
    while (World::current->clock.gameTime < _fadeEndTime) {
        const double now = World::current->clock.gameTime;
        const float faded = Clamp01(static_cast<float>((now - _fadeStartTime) / fadeDuration));  // 0 to 1
        if (WhiteImage) WhiteImage->alpha = 1 - faded;
        if (lastViewPicture) lastViewPicture->alpha = StartAlpha * (1 - faded);
        co_await NextFrame();
    }
    Hide();
}
