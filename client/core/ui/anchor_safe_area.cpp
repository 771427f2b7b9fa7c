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

// Moves the widget when the safe area (the part of the screen without notches) has changed, for example
// because the device was turned.
void AnchorSafeArea::UpdateAnchorSafeArea() {
    const Screen& screen = Screen::Instance();
    if (!_anchor || safeArea == screen.SafeAreaInPixels()) return;
    safeArea = screen.SafeAreaInPixels();
    AvoidNotch();
}

// Moves a widget at the left or right side of the screen inwards, by the width of the notch there.
void AnchorSafeArea::AvoidNotch() {
    using Side = ScreenAnchor::Side;
    const float leftNotch = NotchWidth(safeArea.min.x);
    const float rightNotch = NotchWidth(Screen::Instance().size.x - safeArea.max.x);
    switch (_anchor->side) {
        case Side::BottomLeft:
        case Side::Left:
        case Side::TopLeft:
            _anchor->offset.x = leftNotch;
            break;
        case Side::TopRight:
        case Side::Right:
        case Side::BottomRight:
            _anchor->offset.x = -rightNotch;
            break;
        default:
            break;
    }
    _anchor->Apply();
}
