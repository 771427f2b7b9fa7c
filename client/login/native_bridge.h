// Where the client meets what lies outside it: a community forum, and messages from the phone's side of the
// app.
#pragma once

#include <string>

#include "engine/scene/component.h"

// What the lobby offers of the forum. Without one its object hides, and nothing of it does anything.
class NaverPlug : public engine::Component {
public:
    HAS_FIELDS(NaverPlug)

    void OnClickGlinkButton();  // opens it
    void OnLogin();
    void OnLogout();
    void SyncGameUserId(const std::string& userNickName);
    void OnClickScreenShotButton();  // shares a picture of the screen there

private:
    void OnCreated() override;
    engine::Coroutine SaveScreenShot();

    engine::CoroutineHandle _coScreenShot;
};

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
