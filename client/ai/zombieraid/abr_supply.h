// Supply crates of the zombie raid: ammunition, medicine, and in some waves a special weapon. A player uses
// one by standing next to it for some seconds.
#pragma once

#include "client/world/map/trigger_volume.h"

class ABRGamePlayer;

class ABRSupply : public TriggerVolume {
public:
    enum Type : int { Crate, Ammunition, SpecialWeapon };

    int SupplyIndex = -1;
    engine::Ref<engine::SceneObject> SeeTargetObject;  // what the player looks at while he uses the supply
    int SupplyType = Crate;                            // a value of Type
    int SupplyValue = 0;                               // item id of the special weapon
    bool IsImmediately = false;  // the player gets the supply on touching it, without waiting
    bool IsInfinity = true;      // can be used more than once
    bool CanInterect = true;     // players can use the supply
    int ShowRound = -1;          // the wave of each round, from 1, in which it appears; -1: always there
    HAS_FIELDS(ABRSupply)

    void GetSupply();
    void OnGetEnd();

private:
    void OnCreated() override;
    void OnDeactivated() override;
    void OnTriggerEnter(engine::Collider& other) override;
    void OnTriggerExit(engine::Collider& other) override;
    void CancelUse();

    engine::Ref<ABRGamePlayer> _user;  // the player who is using the supply
};
