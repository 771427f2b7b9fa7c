// Crates of the zombie raid: ammunition, medicine, and now and then a special weapon.
#pragma once

#include "client/world/map/trigger_volume.h"

class ABRGamePlayer;

class ABRSupply : public TriggerVolume {
public:
    int SupplyIndex = -1;
    engine::Ref<engine::SceneObject> SeeTargetObject;  // where he looks while he uses it
    int SupplyType = 0;                                // 0 a crate, 1 ammunition, 2 a special weapon
    int SupplyValue = 0;                               // the special weapon's item id
    bool IsImmediately = false;                        // used on entering, without waiting
    bool IsInfinity = true;                            // stays when it is used
    bool CanInterect = true;
    int ShowRound = -1;  // the wave, from 1, with which it appears; -1: it is always there
    HAS_FIELDS(ABRSupply)

    void GetSupply();
    void OnGetEnd();

private:
    void OnCreated() override;
    void OnDeactivated() override;
    void OnTriggerEnter(engine::Collider& other) override;
    void OnTriggerExit(engine::Collider& other) override;
    void CancelUse();

    engine::Ref<ABRGamePlayer> _user;  // who stands in it
};
