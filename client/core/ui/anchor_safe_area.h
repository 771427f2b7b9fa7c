// Keeps what is anchored to the left or right of the screen clear of a notch.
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

    static constexpr float PIXEL_OVER_LIMIT = 50;  // smaller notches are ignored

    engine::Ref<engine::ScreenAnchor> _anchor;
    engine::Rect safeArea;  // the one followed last
};
