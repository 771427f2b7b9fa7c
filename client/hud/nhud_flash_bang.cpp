#include "client/hud/nhud_flash_bang.h"

#include <algorithm>

#include "client/hud/nhud_cross_hair.h"
#include "client/hud/nhud_match.h"
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/match/camera/game_camera_manager.h"
#include "engine/core/maths.h"
#include "engine/scene/class_info.h"
#include "engine/ui/sprite.h"

using namespace engine;

FIELDS(NHUDFlashBang, NHUDBase, ScreenEffectTexture, WhiteImage, StartAlpha)
REGISTER_COMPONENT(NHUDFlashBang)

void NHUDFlashBang::OnInit() { Hide(); }

void NHUDFlashBang::ShowFlashBangScreen(float time) {
    _coFlash.Stop();  // the newer one takes over
    _coFlash = StartRoutine(FlashBang(time));
}

Routine NHUDFlashBang::FlashBang(float time) {
    const auto tenths = [](float seconds) { return static_cast<float>(RoundHalfToEven(seconds * 10) / 10); };
    const auto fade = [this](float part) {
        if (WhiteImage) WhiteImage->alpha = 1 - part;
        if (ScreenEffectTexture) ScreenEffectTexture->alpha = StartAlpha * (1 - part);
    };
    if (ScreenEffectTexture) ScreenEffectTexture->texture = GameCameraManager::Instance().GetScreenCapture();
    fade(0);
    Show();
    co_await Seconds(tenths(time * 0.4f));
    const float after = std::max(tenths(time * 0.6f), 0.1f);
    for (float part = 0; part < 1; part += hud::FrameTime() / after) {
        fade(part);
        co_await NextFrame();
    }
    Hide();
}
