// Base class of all elements of the HUD.
#pragma once

#include <string>

#include "engine/net/hub_client.h"
#include "engine/scene/component.h"

class NHUDBase : public engine::Component {
public:
    bool useUpdate = true;       // whether OnUpdate is called while the element is enabled
    float UpdateTime = 0.1f;     // seconds between two calls of OnUpdate; 0 calls it in each frame
    bool isHideOnStart = false;  // whether the element hides when the player enters a match
    // The visible part of the element. Hide() hides only this object, so that the element still receives
    // messages.
    engine::Ref<engine::SceneObject> UiRoot;
    HAS_FIELDS(NHUDBase)

    virtual void Show();
    virtual void Hide();
    virtual void OnEnabled() {}
    virtual void OnDisabled() {}
    virtual void OnInit() {}            // called once in each match
    virtual void AddPacketListner() {}  // binds handlers for messages of the server and for keys
    virtual void OnUpdate() {}          // not called before OnInit
    virtual void EnterWorld() {}
    virtual void ExitWorld() {}

    void Init();  // calls AddPacketListner and OnInit, unless they have already been called in this match
    bool IsShown() const;

    void OnActivated() override;
    void OnDeactivated() override;

protected:
    void AddListner(const std::string& pkn, engine::HubProxy::OnMessage _callback);
    // Calls onPush with each message of this name from the server, parsed into a struct of type Push. Defined
    // in hud_helpers.h.
    template <class Push, class Function>
    void Subscribe(const std::string& messageName, Function onPush);

private:
    engine::Coroutine Updator();

    engine::CoroutineHandle _coUpdaterCoroutine;
    bool isInitDone = false;
};
