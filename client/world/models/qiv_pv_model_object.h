// The player's own arms, as he sees them.
#pragma once

#include "client/world/models/qiv_model_object.h"

class QivPVModelObject : public QivModelObject {
public:
    Ref<engine::SceneObject> _WeaponParent;  // where a weapon is held
    HAS_FIELDS(QivPVModelObject)

    Ref<QivModelObject> _WeaponObj, _DualWeaponObj;
    engine::Handler<const std::string&> _onPlayWeaponAnimation;  // the weapon moves with the arms
};
