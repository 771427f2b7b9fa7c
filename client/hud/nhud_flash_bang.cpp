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

// A weaker one that comes after it doesn't clear his eyes.
void NHUDFlashBang::ShowFlashBangScreen(float time) {
    const auto tenths = [](float seconds) { return RoundHalfToEven(seconds * 10) / 10; };
    const double white = World::current->clock.gameTime + tenths(time * 0.4f),
                 clear = white + std::max(tenths(time * 0.6f), 0.1);
    _whiteUntil = IsShown() ? std::max(_whiteUntil, white) : white;
    _clearAt = IsShown() ? std::max(_clearAt, clear) : clear;
    _coFlash.Stop();
    _coFlash = RunCoroutine(FlashBang());
}

Coroutine NHUDFlashBang::FlashBang() {
    if (ScreenEffectTexture) ScreenEffectTexture->texture = GameCameraManager::Instance().GetScreenCapture();
    Show();
    for (double now = World::current->clock.gameTime; now < _clearAt; now = World::current->clock.gameTime) {
        const float seen = Clamp01(static_cast<float>((now - _whiteUntil) / (_clearAt - _whiteUntil)));
        if (WhiteImage) WhiteImage->alpha = 1 - seen;
        if (ScreenEffectTexture) ScreenEffectTexture->alpha = StartAlpha * (1 - seen);
        co_await NextFrame();
    }
    Hide();
}
