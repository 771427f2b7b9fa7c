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

// Returns how blind the player is: 1 while the screen is white, then less and less until 0.
float NHUDFlashBang::Blindness() const {
    const double secondsFaded = World::current->clock.gameTime - _fadeStartTime;  // negative before the fade
    const double fadeDuration = _fadeEndTime - _fadeStartTime;
    return 1 - Clamp01(static_cast<float>(secondsFaded / fadeDuration));
}

// Shows the white screen and, behind it, a picture of what the player saw last. Both fade out together.
Coroutine NHUDFlashBang::FadeWhiteScreen() {
    if (ScreenEffectTexture) ScreenEffectTexture->texture = GameCameraManager::Instance().GetScreenCapture();
    Show();
    while (World::current->clock.gameTime < _fadeEndTime) {
        if (WhiteImage) WhiteImage->alpha = Blindness();
        if (ScreenEffectTexture) ScreenEffectTexture->alpha = StartAlpha * Blindness();
        co_await NextFrame();
    }
    Hide();
}
