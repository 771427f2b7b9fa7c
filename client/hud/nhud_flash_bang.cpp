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

// Blinds the player for this time: first the screen is white, then the white fades.
void NHUDFlashBang::ShowFlashBangScreen(float seconds) {
    constexpr float kWhiteFraction = 0.4f, kFadingFraction = 0.6f;  // fractions of the blinded time
    constexpr double kMinFadeSeconds = 0.1;
    const auto roundToTenths = [](float value) { return RoundHalfToEven(value * 10) / 10; };
    const double fadeStart = World::current->clock.gameTime + roundToTenths(seconds * kWhiteFraction);
    const double fadeEnd = fadeStart + std::max(roundToTenths(seconds * kFadingFraction), kMinFadeSeconds);
    SetFadeTimes(fadeStart, fadeEnd);
    RestartFading();
}

void NHUDFlashBang::RestartFading() {
    _coFlash.Stop();
    _coFlash = RunCoroutine(FlashBang());
}

// Sets when the white screen fades. A weak flash during a strong one doesn't shorten the strong one.
void NHUDFlashBang::SetFadeTimes(double fadeStart, double fadeEnd) {
    const bool isBlindAlready = IsShown();
    _fadeStartTime = isBlindAlready ? std::max(_fadeStartTime, fadeStart) : fadeStart;
    _fadeEndTime = isBlindAlready ? std::max(_fadeEndTime, fadeEnd) : fadeEnd;
}

// Shows the white screen and, behind it, an afterimage: a picture of what the player saw last. Both fade out
// together.
Coroutine NHUDFlashBang::FadeWhiteScreen() {
    const auto& lastViewPicture = ScreenEffectTexture;
    const auto& initialPictureAlpha = StartAlpha;
    if (lastViewPicture) lastViewPicture->texture = GameCameraManager::Instance().GetScreenCapture();
    Show();
    const double fadeDuration = _fadeEndTime - _fadeStartTime;
    while (World::current->clock.gameTime < _fadeEndTime) {
        const double now = World::current->clock.gameTime;
        const float faded = Clamp01(static_cast<float>((now - _fadeStartTime) / fadeDuration));  // 0 to 1
        if (WhiteImage) WhiteImage->alpha = 1 - faded;
        if (lastViewPicture) lastViewPicture->alpha = initialPictureAlpha * (1 - faded);
        co_await NextFrame();
    }
    Hide();
}
