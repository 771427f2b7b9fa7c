// The main component of the client, on the object "GameMain", which persists when the scene changes. Its
// jobs:
// - update the running match in each frame
// - answer the pings of the servers, and notify them when the app goes to the background
// - end a match or a session, for whatever reason
#pragma once

#include <memory>
#include <string>

#include "client/core/ui/sub_loading.h"
#include "engine/net/hub_client.h"
#include "engine/scene/scene_object.h"

class GameMode;
class GamePlayer;
class LatencyListener;
class NHUDManager;
class PopupText;
class QivSceneManager;
class SceneSwitcher;

enum class eAIBotLevel : int { Easy, Normal, Hard };

class QivClient : public engine::Component {
public:
    using SceneObject = engine::Ref<engine::SceneObject>;

    enum USER_STAYS_SCENE : int { eNone = -1, eLogin = 100, eChannel, eLobby, eGame, eResult, eLoading };
    enum ExitGameReason : int { eReasonExit_Btn, eReasonExit_Error, eReasonExit_Result, eReaonExit_Max };

    USER_STAYS_SCENE UserSceneStays = eNone;
    bool IsStart = false;  // whether the world of a match is running
    bool login = false;    // whether the player has entered a channel, a group of servers
    eAIBotLevel botlevel = eAIBotLevel::Easy;
    engine::Owned<LatencyListener> latencyListener;  // null after a login on another device
    SceneObject _playableObject;                     // what the local player of a match is copied from
    HAS_FIELDS(QivClient)

    QivClient();
    ~QivClient() override;

    // GetGameMode, GetGamePlayer and GetGameHUD return null outside a match.
    GameMode* GetGameMode() const;
    GamePlayer* GetGamePlayer() const;
    NHUDManager* GetGameHUD() const;
    ::QivSceneManager& QivSceneManager();
    engine::Ref<::SceneSwitcher> SceneSwitcher() const { return _sceneSwitcher; }

    void CreateManagers();  // the managers of sounds and models

    // ---- matches ----

    void InitClient();    // prepares the input before each match
    void OnEnterWorld();  // starts the match once its map is loaded
    // Lets the client handle messages about waiting rooms again when the player leaves the room. During a
    // match, it doesn't handle them.
    void LeaveGameRoom();

    // ---- exits: callable at any moment, also while a match is loading ----

    void OnExitWorld(ExitGameReason reason);  // ends the match and opens the result screen
    void ReturnToLogin();
    void OnDisconnecting();  // returns to the login; does nothing if the player hasn't entered a channel
    void MoveToServerCheckScene();
    void QuitGame();

    // LeaveMatch and EndSession show the reason in a popup, and change the scene when the player confirms it.
    void LeaveMatch(const PopupText& reason);                          // to the result screen
    void EndSession(const PopupText& title, const PopupText& reason);  // to the login

    // ---- handlers of pushes from the servers ----

    static void FUNC_SYNC_PING(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_DUPLICATE_AUTH(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_DUPLICATE_LOGIN(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_DUPLICATE_GAME(engine::HubProxy& hub, const engine::HubMessage& push);

    // ---- input and screen ----

    void SetUserSceneStays(const std::string& sceneName);

    // Whether mouse, keys and touches control the player. Otherwise they belong to an open menu or popup.
    static bool CanInputPlayer();

    void SetScreenMode(bool full);
    bool GetIsFullScreen() const;

    // Shows or hides the loading overlay with a message while a connection is being restored. Code that
    // waits for something else uses SubLoading directly.
    void SpawnSubLoading(bool show, const std::string& message);
    void ShowReconnecting();  // shows the loading overlay with a button that leads to the login

private:
    void OnCreated() override;
    void OnStart() override;
    void OnFrame() override;
    void OnPhysicsStep() override;
    void OnLateFrame() override;
    void OnApplicationPause(bool isInBackground) override;
    void OnApplicationQuit() override;

    bool NeedsMouseCursor() const;
    void EndSessionAfterLongPause(double secondsAway);
    void EndMatch();
    void StopLoadingMatch();
    void ShowExitPopup(const PopupText& title, const PopupText& reason, void (QivClient::*exit)());
    void ExitToResultScene() { OnExitWorld(eReasonExit_Result); }

    static constexpr double MAX_PAUSED_TIME = 60;  // seconds in the background that a session survives
    static constexpr int _MAX_FPS = 60;

    double _pausedAt = 0;  // real time when the app last went to the background or returned, in seconds
    std::unique_ptr<::QivSceneManager> _QivSceneManager;
    engine::Ref<::SceneSwitcher> _sceneSwitcher;
    SubLoading::Handle _subLoading;  // keeps the loading overlay open
};
