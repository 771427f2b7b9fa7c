// Components that connect the client to a community forum, and to the native part of the app on a phone.
#pragma once

#include <string>

#include "engine/scene/component.h"

// The forum's buttons in the lobby. They are hidden, and do nothing, without a forum service.
class NaverPlug : public engine::Component {
public:
    HAS_FIELDS(NaverPlug)

    void OnClickGlinkButton();  // opens the forum
    void OnLogin();
    void OnLogout();
    void SyncGameUserId(const std::string& userNickName);
    void OnClickScreenShotButton();  // takes a screenshot and posts it in the forum

private:
    void OnCreated() override;
    engine::Coroutine SaveScreenShot();

    engine::CoroutineHandle _coScreenShot;
};

// Receives calls from the native part of the app, which knows the names of these methods. Each method calls
// the handler of the same name, if other code has set one.
class NativeMessageReceiver : public engine::Component {
public:
    HAS_FIELDS(NativeMessageReceiver)

    bool IsStarted = false;
    engine::Handler<const std::string&> onNetworkChanged, onGoogleLoginResult, onLogOutResult;
    engine::Handler<> onReconnected;

    void OnNetworkChanged(std::string jsonData) { onNetworkChanged(jsonData); }
    void OnReconnected() { onReconnected(); }
    void OnGoogleLoginResult(std::string msg) { onGoogleLoginResult(msg); }
    void OnLogOutResult(std::string msg) { onLogOutResult(msg); }

private:
    void OnStart() override { IsStarted = true; }
};
