// The local player's arms in first-person view.
#pragma once

#include "client/world/models/qiv_model_object.h"

class QivPVModelObject : public QivModelObject {
public:
    Ref<engine::SceneObject> _WeaponParent;  // parent of the weapons in the hands
    HAS_FIELDS(QivPVModelObject)

    Ref<QivModelObject> _WeaponObj, _DualWeaponObj;
    // Called when a clip of the arms starts an animation of the weapon.
    engine::Handler<const std::string&> _onPlayWeaponAnimation;
};
