#include "client/items/events/notification.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/net/hub.h"
#include "client/net/protocol/chat_protocol.h"
#include "client/net/push_handlers.h"
#include "engine/core/process_state.h"
#include "engine/core/text.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon;
using QivSignalR::ReadPush;

Notification::State& Notification::CurrentState() { return ProcessState::Of<State>(); }

// ---- pushes ----

REGISTER_PUSH_HANDLER("SYNC_NOTICE", &Notification::FUNC_SYNC_NOTICE, auth, lobby)
void Notification::FUNC_SYNC_NOTICE(HubProxy&, const HubMessage& push) {
    const auto notice = ReadPush<BaseProtocol::SYNC_NOTICE>(push);
    State& now = CurrentState();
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
    State& now = CurrentState();
    switch (now.currentNotificationType) {
        case eNoticeType::ServerCheck:
            if (now.isServerClosing) return;
            now.isServerClosing = true;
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

REGISTER_PUSH_HANDLER("SYNC_EMERGENCY_NOTICE", &Notification::FUNC_SYNC_EMERGENCY_NOTICE, chatLobby, chatGame)
void Notification::FUNC_SYNC_EMERGENCY_NOTICE(HubProxy&, const HubMessage& push) {
    const auto notice = ReadPush<ChatProtocol::SYNC_EMERGENCY_NOTICE>(push);
    eNoticeType& type = CurrentState().currentNotificationType;
    if (type == eNoticeType::Normal) type = eNoticeType::Emergency;  // news don't reach who is in a match
    CurrentState().notificationLineText = notice.M;
    CurrentState().notificationLineTiming = static_cast<float>(notice.I);
    CurrentState().onNotificationLine(notice.M, notice.I, 1);
}

REGISTER_PUSH_HANDLER("SYNC_CANCEL_EMERGENCY_NOTICE", &Notification::FUNC_SYNC_CANCEL_EMERGENCY_NOTICE,
                      chatLobby, chatGame)
void Notification::FUNC_SYNC_CANCEL_EMERGENCY_NOTICE(HubProxy&, const HubMessage&) {
    eNoticeType& type = CurrentState().currentNotificationType;
    if (type == eNoticeType::Emergency) type = eNoticeType::Normal;
    CurrentState().notificationLineText.clear();
    CurrentState().onNotificationLineCancel();
}

// ---- until the servers close ----

// Later notices change the time that it counts down. The servers don't wait for who draws slowly.
Coroutine Notification::QuitClientTimer() {
    double counted = World::current->clock.realTime;
    while (CurrentState().serverCloseRemainTime > 0.5) {
        co_await Seconds(1);
        CurrentState().serverCloseRemainTime -=
            World::current->clock.realTime - std::exchange(counted, World::current->clock.realTime);
        CurrentState().onChangeCloseTime(GetCurrentServerCloseTime());
    }
    co_await EndOfFrame();
    Reset();
    Define::QivClient()->MoveToServerCheckScene();
}

void Notification::Reset() {
    State& now = CurrentState();
    now.coQuitClient.Stop();
    now.onNotificationLineCancel();
    now.onSetActiveCountDown(false);
    now.notificationLineText.clear();
    now.notificationLineTiming = 0;
    now.isServerClosing = false;
    now.serverCloseRemainTime = 0;
    now.currentNotificationType = eNoticeType::Normal;
}

std::string Notification::GetCurrentServerCloseTime() {
    const int seconds = static_cast<int>(std::lround(std::max(CurrentState().serverCloseRemainTime, 0.0)));
    return Format("{0:00}:{1:00}", seconds / 60 % 60, seconds % 60);
}

bool Notification::IsServerCloseCountDown() {
    return CurrentState().currentNotificationType == eNoticeType::ServerCheck &&
           CurrentState().serverCloseRemainTime != 0;
}
