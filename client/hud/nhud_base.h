// One element of the match's HUD.
#pragma once

#include <string>

#include "engine/net/hub_client.h"
#include "engine/scene/component.h"

class NHUDBase : public engine::Component {
public:
    bool useUpdate = true;       // OnUpdate is called while the element is enabled,
    float UpdateTime = 0.1f;     // so many seconds apart
    bool isHideOnStart = false;  // hidden when the match's first camera is switched
    HAS_FIELDS(NHUDBase)

    virtual void Show() = 0;
    virtual void Hide() = 0;
    virtual void OnEnabled() = 0;
    virtual void OnDisabled() = 0;
    virtual void OnInit() = 0;
    virtual void AddPacketListner() = 0;  // binds the pushes it shows
    virtual void OnUpdate() = 0;
    virtual void EnterWorld() = 0;
    virtual void ExitWorld() = 0;

    void Init();

    void OnSwitchedOn() override;
    void OnSwitchedOff() override;

protected:
    void AddListner(const std::string& pkn, engine::HubProxy::OnMessage _callback);

private:
    engine::Routine Updator();

    engine::RoutineHandle _coUpdaterCoroutine;
    bool isInitDone = false;
};
