#include "engine/ui/touch_area.h"

#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

namespace engine {

FIELDS(TouchArea, void, touchSize, always, dragStarts, onHover, onHoverEnd, onPress, onRelease, onClick,
       onDoubleClick, onDragStart, onDrag, onDragEnd, onWheel, onSelect, onDeselect)
REGISTER_COMPONENT(TouchArea)

TouchArea& TouchArea::Of(SceneObject& object) {
    const auto area = object.Get<TouchArea>();
    return area ? *area : *object.Add<TouchArea>();
}

void TouchArea::OnSwitchedOn() { since_ = World::now->clock.real; }

}  // namespace engine
