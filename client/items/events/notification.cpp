#include "client/items/events/notification.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/net/hub.h"
#include "client/net/protocol/chat_protocol.h"
#include "client/net/standing_pushes.h"
#include "engine/core/process_state.h"
#include "engine/core/text.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon;
using QivSignalR::ReadPush;

Notification::State& Notification::Now() { return ProcessState::Of<State>(); }

// ---- pushes ----

TAKES_PUSH("SYNC_NOTICE", &Notification::FUNC_SYNC_NOTICE, auth, lobby)
void Notification::FUNC_SYNC_NOTICE(HubProxy&, const HubMessage& push) {
    const auto notice = ReadPush<BaseProtocol::SYNC_NOTICE>(push);
    State& now = Now();
    now.currentNotificationType = static_cast<eNoticeType>(notice.NT);
    now.notificationLineText = notice.M;
    now.notificationLineTiming = static_cast<float>(notice.I);
    now.notificationLinePlayCount = notice.PlayCnt;
    now.serverCloseRemainTime = notice.ClosingRemain;
    if (now.currentNotificationType == eNoticeType::ServerCheck && notice.ClosingRemain == 0) {
        Reset();
        if (const auto client = Define::QivClient()) client->MoveToServerCheckScene();
        return;
    }
    now.onNotificationLine(notice.M, notice.I, notice.PlayCnt);
    DoFunctionByType();
}

void Notification::DoFunctionByType() {
    State& now = Now();
    switch (now.currentNotificationType) {
        case eNoticeType::ServerCheck:
            if (now.isServerClose) return;
            now.isServerClose = true;
            if (const auto client = Define::QivClient(); client && !now.coQuitClient.IsRunning())
                now.coQuitClient = client->RunCoroutine(QuitClientTimer());
            now.onSetActiveCountDown(true);
            return now.onChangeCloseTime(GetCurrentServerCloseTime());
        case eNoticeType::ServerCloseCancel:
        case eNoticeType::Cancel:
            return Reset();
        default:
            return;
    }
}

TAKES_PUSH("SYNC_EMERGENCY_NOTICE", &Notification::FUNC_SYNC_EMERGENCY_NOTICE, chatLobby, chatGame)
void Notification::FUNC_SYNC_EMERGENCY_NOTICE(HubProxy&, const HubMessage& push) {
    const auto notice = ReadPush<ChatProtocol::SYNC_EMERGENCY_NOTICE>(push);
    eNoticeType& type = Now().currentNotificationType;
    if (type == eNoticeType::Normal) type = eNoticeType::Emergency;  // news don't reach who is in a match
    Now().notificationLineText = notice.M;
    Now().notificationLineTiming = static_cast<float>(notice.I);
    Now().onNotificationLine(notice.M, notice.I, 1);
}

TAKES_PUSH("SYNC_CANCEL_EMERGENCY_NOTICE", &Notification::FUNC_SYNC_CANCEL_EMERGENCY_NOTICE, chatLobby,
           chatGame)
void Notification::FUNC_SYNC_CANCEL_EMERGENCY_NOTICE(HubProxy&, const HubMessage&) {
    eNoticeType& type = Now().currentNotificationType;
    if (type == eNoticeType::Emergency) type = eNoticeType::Normal;
    Now().notificationLineText.clear();
    Now().onNotificationLineCancel();
}

// ---- until the servers close ----

// Later notices change the time that it counts down. The servers don't wait for who draws slowly.
Coroutine Notification::QuitClientTimer() {
    double counted = World::current->clock.realTime;
    while (Now().serverCloseRemainTime > 0.5) {
        co_await Seconds(1);
        Now().serverCloseRemainTime -=
            World::current->clock.realTime - std::exchange(counted, World::current->clock.realTime);
        Now().onChangeCloseTime(GetCurrentServerCloseTime());
    }
    co_await EndOfFrame();
    Reset();
    Define::QivClient()->MoveToServerCheckScene();
}

void Notification::Reset() {
    State& now = Now();
    now.coQuitClient.Stop();
    now.onNotificationLineCancel();
    now.onSetActiveCountDown(false);
    now.notificationLineText.clear();
    now.notificationLineTiming = 0;
    now.isServerClose = false;
    now.serverCloseRemainTime = 0;
    now.currentNotificationType = eNoticeType::Normal;
}

std::string Notification::GetCurrentServerCloseTime() {
    const int seconds = static_cast<int>(std::lround(std::max(Now().serverCloseRemainTime, 0.0)));
    return Format("{0:00}:{1:00}", seconds / 60 % 60, seconds % 60);
}

bool Notification::IsServerCloseCountDown() {
    return Now().currentNotificationType == eNoticeType::ServerCheck && Now().serverCloseRemainTime != 0;
}
