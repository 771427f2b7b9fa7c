// Moves a widget that is anchored to the left or right of the screen inwards, so that no notch of the display
// hides it.
#pragma once

#include "engine/core/rect.h"
#include "engine/ui/screen_anchor.h"

class AnchorSafeArea : public engine::Component {
public:
    HAS_FIELDS(AnchorSafeArea)

private:
    void OnCreated() override;
    void OnFrame() override { UpdateAnchorSafeArea(); }
    void UpdateAnchorSafeArea();
    void AvoidNotch();

    static constexpr float PIXEL_OVER_LIMIT =
        50;  // a margin narrower than this many pixels counts as no notch
    static float NotchWidth(float margin) { return margin < PIXEL_OVER_LIMIT ? 0 : margin; }

    engine::Ref<engine::ScreenAnchor> _anchor;
    // The part of the screen without notches when the widget was moved last, in pixels.
    engine::Rect safeArea;
};
