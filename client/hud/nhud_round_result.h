// Leads from the end of a match to its results.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDRoundResult : public NHUDBase {
public:
    void OnInit() override { Hide(); }
    void AddPacketListner() override;

private:
    void Leave();
};
