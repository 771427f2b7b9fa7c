// Blinds the player after a flash-bang: the screen turns white, then a fading after-image of the moment of
// the explosion remains.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class Picture;
class Sprite;
}  // namespace engine

class NHUDFlashBang : public NHUDBase {
public:
    engine::Ref<engine::Picture> ScreenEffectTexture;  // the after-image
    engine::Ref<engine::Sprite> WhiteImage;
    float StartAlpha = 0.7f;  // alpha of the after-image when it appears
    HAS_FIELDS(NHUDFlashBang)

    void ShowFlashBangScreen(float seconds);

    void OnInit() override;

private:
    engine::Coroutine FlashBang();

    // In game time: when the white screen begins to fade, and when it is gone.
    double _fadeStartTime = 0, _fadeEndTime = 0;
    engine::CoroutineHandle _coFlash;
};
