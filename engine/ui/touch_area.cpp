/*
 * Registers the touch area component with its fields and events, gives objects an area on demand,
 * and notes when an area appears.
 */
#include "engine/ui/touch_area.h"

#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

namespace engine {

FIELDS(TouchArea, void, touchSize, ignoresBlocking, dragThreshold, onHover, onHoverEnd, onPress, onRelease,
       onClick, onDoubleClick, onDragStart, onDrag, onDragEnd, onWheel, onSelect, onDeselect)
REGISTER_COMPONENT(TouchArea)

TouchArea& TouchArea::GetOrAdd(SceneObject& object) {
    // An existing area is reused, so repeated calls don't add a second one.
    const auto area = object.Get<TouchArea>();
    return area ? *area : *object.Add<TouchArea>();
}

void TouchArea::OnActivated() { shownSince_ = World::current->clock.realTime; }

}  // namespace engine
