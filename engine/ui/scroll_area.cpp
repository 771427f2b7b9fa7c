/*
 * Passes the vertical part of drags on the owner's touch area on to `view`, if one is set.
 */
#include "engine/ui/scroll_area.h"

#include "engine/render/screen.h"
#include "engine/scene/class_info.h"
#include "engine/ui/cause.h"
#include "engine/ui/scroll_view.h"
#include "engine/ui/touch_area.h"

namespace engine {

FIELDS(ScrollArea, void, view)
REGISTER_COMPONENT(ScrollArea)

void ScrollArea::OnStart() { TouchArea::Of(Owner()).onDrag.Add({this, &ScrollArea::FollowDrag}); }
void ScrollArea::FollowDrag() {
    // The division turns pixels into units: at 2 pixels per unit, 10 pixels become 5.
    if (view) view->Move(Cause::Now().moved.y / Screen::Now().PixelsPerUnit());
}

}  // namespace engine
