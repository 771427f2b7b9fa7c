// The veil over everything while the program waits. Where that may take long it offers a way out, which works
// although nothing else does.
#pragma once

#include "engine/core/routine.h"
#include "engine/scene/component.h"

class SubLoading : public engine::Component {
public:
    engine::Ref<engine::SceneObject> _leave;
    HAS_FIELDS(SubLoading)

    void OfferWayOut(bool offers);
    void Leave();   // to the login
    void OnBack();  // the back key: the same, but in a match it is pressed for the menu

private:
    engine::RoutineHandle _offer;
};
