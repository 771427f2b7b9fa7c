#include "client/core/ui/anchor_safe_area.h"

#include "engine/render/screen.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(AnchorSafeArea, void)
REGISTER_COMPONENT(AnchorSafeArea)

void AnchorSafeArea::OnCreated() {
    _anchor = Owner().Get<ScreenAnchor>();
    if (!_anchor) Owner().SetActive(false);
}

void AnchorSafeArea::UpdateAnchorSafeArea() {
    using Side = ScreenAnchor::Side;
    const Screen& screen = Screen::Instance();
    if (!_anchor || safeArea == screen.SafeAreaInPixels()) return;
    safeArea = screen.SafeAreaInPixels();
    const auto clear = [](float notch) { return notch < PIXEL_OVER_LIMIT ? 0 : notch; };
    switch (_anchor->side) {
        case Side::BottomLeft:
        case Side::Left:
        case Side::TopLeft:
            _anchor->offset.x = clear(safeArea.low.x);
            break;
        case Side::TopRight:
        case Side::Right:
        case Side::BottomRight:
            _anchor->offset.x = -clear(screen.size.x - safeArea.high.x);
            break;
        default:
            break;
    }
    _anchor->Apply();
}
