// The local player's arms in first-person view.
#pragma once

#include "client/world/models/qiv_model_object.h"

class QivPVModelObject : public QivModelObject {
public:
    Ref<engine::SceneObject> _WeaponParent;  // parent of the weapons in the hands
    HAS_FIELDS(QivPVModelObject)

    Ref<QivModelObject> _WeaponObj, _DualWeaponObj;
    engine::Handler<const std::string&>
        _onPlayWeaponAnimation;  // the arms' clip starts this one on the weapon
};
