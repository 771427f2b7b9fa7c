// How long planting or defusing still takes.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDProgressBar : public NHUDBase {
public:
    void ShowProgress(const std::string& Message, float _time, engine::Handler<> _call);  // "": only the bar
    void ShowProgress(int stringID, float _time, engine::Handler<> _call);                // -1: only the bar
    void HIdeProgress() { Hide(); }
};
