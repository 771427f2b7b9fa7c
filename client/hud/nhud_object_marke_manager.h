// Marks on the screen where bomb sites and the bomb are.
#pragma once

#include "client/hud/nhud_base.h"

enum class ObjectMarkType : int { None, BombSiteA, BombSiteB, DropedC4, PlacedC4, ObserverPlayerName };

class NHUDObjectMarkeManager : public NHUDBase {
public:
    void InitTraceObject(ObjectMarkType type, const engine::Ref<engine::SceneObject>& target, bool show);
    void ShowMark(ObjectMarkType type, bool show);
};
