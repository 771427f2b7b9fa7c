// Blinds the player after a flash-bang: the screen turns white. While the white fades, a picture of what the
// player saw last covers the present view.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class Picture;
class Sprite;
}  // namespace engine

class NHUDFlashBang : public NHUDBase {
public:
    engine::Ref<engine::Picture> ScreenEffectTexture;  // a picture of what the player saw last
    engine::Ref<engine::Sprite> WhiteImage;
    float StartAlpha = 0.7f;  // alpha of ScreenEffectTexture until the picture fades
    HAS_FIELDS(NHUDFlashBang)

    void ShowFlashBangScreen(float seconds);

    void OnInit() override;

private:
    void SetFadeTimes(double fadeStart, double fadeEnd);
    engine::Coroutine FlashBang() { return FadeWhiteScreen(); }
    engine::Coroutine FadeWhiteScreen();
    void RestartFading();
    float Blindness() const;

    // In game time: when the white screen begins to fade, and when it is gone.
    double _fadeStartTime = 0, _fadeEndTime = 0;
    engine::CoroutineHandle _coFlash;
};
