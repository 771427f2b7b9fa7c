// Notices that the servers send to all players: news, and when the servers close for maintenance.
//
// The current notice is kept here, so that it goes on after a change of scene. The NotificationManager of
// each scene shows it.
#pragma once

#include <string>

#include "engine/core/coroutine.h"
#include "engine/net/hub_client.h"

namespace QivServerCommon::BaseProtocol {
struct SYNC_NOTICE;
}

enum class eNoticeType : int {
    Normal,             // news
    ServerCheck,        // the servers close for maintenance
    ServerClose,        // the servers close; shown like an emergency, and starts no count-down
    ServerCloseCancel,  // the servers stay open after all
    Emergency,          // also shown during a match
    Cancel              // withdraws the current notice
};

class Notification {
public:
    struct State : engine::Object {
        // The state is destroyed when the player leaves the servers, so their count-down no longer concerns
        // him.
        ~State() override { closeCountdown.Stop(); }

        void SetText(const std::string& text, int pauseSeconds);
        bool IsMaintenanceNow() const {
            return currentNotificationType == eNoticeType::ServerCheck && secondsUntilServerClose == 0;
        }

        std::string notificationLineText;   // empty: there is no notice
        float notificationLineTiming = 0;   // pause before the text runs across the screen again, in seconds
        int notificationLinePlayCount = 0;  // how often the text still runs across the screen
        eNoticeType currentNotificationType = eNoticeType::Normal;
        double secondsUntilServerClose = 300;
        bool isServerClosing = false;  // whether the count-down to the maintenance runs
        engine::CoroutineHandle closeCountdown;

        // The NotificationManager of the current scene sets these handlers.
        engine::Handler<const std::string&, int /*pause in seconds*/> onNotificationLine;
        engine::Handler<> onNotificationLineCancel;
        engine::Handler<const std::string&> onChangeCloseTime;
        engine::Handler<bool> onSetActiveCountDown;
    };
    static State& CurrentState();

    static void FUNC_SYNC_NOTICE(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_EMERGENCY_NOTICE(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_CANCEL_EMERGENCY_NOTICE(engine::HubProxy& hub, const engine::HubMessage& push);

    static void Reset();                             // hides the notice and stops the count-down
    static std::string GetCurrentServerCloseTime();  // the time that is left, like "04:59"
    static bool IsServerCloseCountDown();

private:
    static void DoFunctionByType() { StartOrCancelCountDown(); }
    static void OnNotice(const QivServerCommon::BaseProtocol::SYNC_NOTICE& notice);
    static void StartOrCancelCountDown();
    static void StartCloseCountdown();
    static void ShowRemainingTime() { CurrentState().onChangeCloseTime(GetCurrentServerCloseTime()); }
    static void MoveToMaintenanceScreen();
    static engine::Coroutine QuitClientTimer() { return CountDownToMaintenance(); }
    static engine::Coroutine CountDownToMaintenance();
};
