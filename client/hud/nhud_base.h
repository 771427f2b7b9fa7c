// One element of the match's HUD.
#pragma once

#include <string>

#include "engine/net/hub_client.h"
#include "engine/scene/component.h"

class NHUDBase : public engine::Component {
public:
    bool useUpdate = true;                    // OnUpdate is called while the element is enabled,
    float UpdateTime = 0.1f;                  // so many seconds apart; 0 where it turns with the view
    bool isHideOnStart = false;               // hidden when the match's first camera is switched
    engine::Ref<engine::SceneObject> UiRoot;  // what is seen of it; hidden or not, the element goes on
    HAS_FIELDS(NHUDBase)

    virtual void Show();
    virtual void Hide();
    virtual void OnEnabled() {}
    virtual void OnDisabled() {}
    virtual void OnInit() {}
    virtual void AddPacketListner() {}  // binds the pushes it shows
    virtual void OnUpdate() {}          // not before OnInit
    virtual void EnterWorld() {}
    virtual void ExitWorld() {}

    void Init();  // once a match
    bool IsShown() const;

    void OnActivated() override;
    void OnDeactivated() override;

protected:
    void AddListner(const std::string& pkn, engine::HubProxy::OnMessage _callback);

private:
    engine::Coroutine Updator();

    engine::CoroutineHandle _coUpdaterCoroutine;
    bool isInitDone = false;
};
