// What remains in the eyes after a flash-bang.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class Picture;
class Sprite;
}  // namespace engine

class NHUDFlashBang : public NHUDBase {
public:
    engine::Ref<engine::Picture> ScreenEffectTexture;  // the world as it was then
    engine::Ref<engine::Sprite> WhiteImage;
    float StartAlpha = 0.7f;
    HAS_FIELDS(NHUDFlashBang)

    void ShowFlashBangScreen(float time);

    void OnInit() override;

private:
    engine::Coroutine FlashBang();

    double _whiteUntil = 0, _clearAt = 0;  // in game time
    engine::CoroutineHandle _coFlash;
};
