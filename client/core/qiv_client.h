// The client itself: one object, "GameMain", that outlives all scenes.
//
// While a match runs it passes every frame on to it. It answers the servers' pings, tells them when the app
// goes to the background, and knows the ways out: back to the login, to the server-check scene, to the end.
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
    bool IsStart = false;  // a match's world runs
    bool login = false;    // in a channel
    eAIBotLevel botlevel = eAIBotLevel::Easy;
    engine::Owned<LatencyListener> latencyListener;  // none once the game was taken over elsewhere
    SceneObject _playableObject;                     // what a match takes as its player
    HAS_FIELDS(QivClient)

    QivClient();
    ~QivClient() override;

    GameMode* GetGameMode() const;  // these three: none outside a match
    GamePlayer* GetGamePlayer() const;
    NHUDManager* GetGameHUD() const;
    ::QivSceneManager& QivSceneManager();
    engine::Ref<::SceneSwitcher> SceneSwitcher() const { return _sceneSwitcher; }

    void CreateManagers();  // of sounds and models, when the game begins

    // ---- matches ----

    void InitClient();     // before each
    void OnEnterWorld();   // its map is there
    void LeaveGameRoom();  // once the player is back in the lobby

    // ---- ways out: each at any moment, whatever a match is doing ----

    void OnExitWorld(ExitGameReason reason);  // to the screen with its result, then to the lobby
    void ReturnToLogin();
    void OnDisconnecting();  // the same, for who is in a channel
    void MoveToServerCheckScene();
    void QuitGame();

    // These two tell the player why, over whatever he sees, and go when he has read it.
    void LeaveMatch(const PopupText& why);                          // to the lobby
    void EndSession(const PopupText& title, const PopupText& why);  // to the login

    // ---- pushes ----

    static void FUNC_SYNC_PING(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_DUPLICATE_AUTH(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_DUPLICATE_LOGIN(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_DUPLICATE_GAME(engine::HubProxy& hub, const engine::HubMessage& push);

    // ---- what screens switch ----

    void SetUserSceneStays(const std::string& sceneName);

    // The mouse, keys and touches are the player's, as long as nothing on the screen needs them.
    static bool CanInputPlayer();

    void SetScreenMode(bool full);
    bool GetIsFullScreen() const;

    // A veil over everything, with a text, until a line is back or the session is over. Whoever knows himself
    // how long he waits holds it himself (SubLoading).
    void SpawnSubLoading(bool show, const std::string& message);
    void ShowReconnecting();  // the same, and the player may give up

private:
    void OnCreated() override;
    void OnStart() override;
    void OnFrame() override;
    void OnPhysicsStep() override;
    void OnLateFrame() override;
    void OnApplicationPause(bool paused) override;
    void OnApplicationQuit() override;

    bool NeedsMouseCursor() const;
    void EndMatch();
    void ShowExitPopup(const PopupText& title, const PopupText& why, void (QivClient::*way)());
    void ExitToResultScene() { OnExitWorld(eReasonExit_Result); }

    static constexpr double MAX_PAUSED_TIME = 60;  // seconds in the background, then the session is old
    static constexpr int _MAX_FPS = 60;

    double _pausedAt = 0;  // on the real-time clock
    std::unique_ptr<::QivSceneManager> _QivSceneManager;
    engine::Ref<::SceneSwitcher> _sceneSwitcher;
    SubLoading::Handle _subLoading;
};
