/*
 * Registers the arms component, listing only the weapon parent beside the base's fields.
 */
#include "client/world/models/qiv_pv_model_object.h"

#include "client/world/models/qiv_model_object.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(QivPVModelObject, QivModelObject, _WeaponParent)
REGISTER_COMPONENT(QivPVModelObject)
