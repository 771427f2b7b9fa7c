// What the servers have to say to everybody: news, and when they close.
//
// Whichever scene is up shows it; see NotificationManager. What is said last is kept for the next scene.
#pragma once

#include <string>

#include "engine/core/coroutine.h"
#include "engine/net/hub_client.h"

enum class eNoticeType : int { Normal, ServerCheck, ServerClose, ServerCloseCancel, Emergency, Cancel };

class Notification {
public:
    struct State : engine::Object {
        ~State() override { coQuitClient.Stop(); }  // other servers say themselves when they close

        std::string notificationLineText;  // "" shows none
        float notificationLineTiming = 0;  // seconds between two passes
        int notificationLinePlayCount = 0;
        eNoticeType currentNotificationType = eNoticeType::Normal;
        double serverCloseRemainTime = 300;  // seconds
        bool isServerClosing = false;        // they are counted down
        engine::CoroutineHandle coQuitClient;

        // The scene that shows notices takes these over.
        engine::Handler<const std::string&, int /*timing*/, int /*play count*/> onNotificationLine;
        engine::Handler<> onNotificationLineCancel;
        engine::Handler<const std::string&> onChangeCloseTime;
        engine::Handler<bool> onSetActiveCountDown;
    };
    static State& CurrentState();

    static void FUNC_SYNC_NOTICE(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_EMERGENCY_NOTICE(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_CANCEL_EMERGENCY_NOTICE(engine::HubProxy& hub, const engine::HubMessage& push);

    static void Reset();
    static std::string GetCurrentServerCloseTime();  // "04:59"
    static bool IsServerCloseCountDown();

private:
    static void DoFunctionByType();
    static engine::Coroutine QuitClientTimer();
};
