#include "client/items/events/notification.h"

#include <algorithm>
#include <cmath>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/net/hub.h"
#include "client/net/protocol/chat_protocol.h"
#include "client/net/push_handlers.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon;
using QivSignalR::ReadPush;

Notification::State& Notification::CurrentState() { return GlobalObjects::Get<State>(); }

// Sets the notice's text, which runs across the screen repeatedly, with a pause after each pass.
void Notification::State::SetText(const std::string& text, int pauseSeconds) {
    notificationLineText = text;
    notificationLineTiming = static_cast<float>(pauseSeconds);
}

// ---- messages from the servers ----

REGISTER_PUSH_HANDLER("SYNC_NOTICE", &Notification::FUNC_SYNC_NOTICE, auth, lobby)

void Notification::FUNC_SYNC_NOTICE(HubProxy&, const HubMessage& push) {
    OnNotice(ReadPush<BaseProtocol::SYNC_NOTICE>(push));
}

// Handles a notice to all players: shows its text, and starts or cancels the count-down to the maintenance.
// If the servers close now, the player leaves for the maintenance screen at once.
void Notification::OnNotice(const BaseProtocol::SYNC_NOTICE& notice) {
    const std::string& text = notice.Text();
    const int pauseSeconds = notice.PauseSeconds();
    State& state = CurrentState();
    state.currentNotificationType = static_cast<eNoticeType>(notice.Type());
    state.SetText(text, pauseSeconds);
    state.notificationLinePlayCount = notice.PlayCount();
    state.secondsUntilServerClose = notice.SecondsUntilClosing();
    if (state.IsMaintenanceNow()) return MoveToMaintenanceScreen();
    state.onNotificationLine(text, pauseSeconds);
    DoFunctionByType();  // starts or cancels the count-down
}

// Ends the current notice, and moves the player to the screen that says that the servers are closed.
void Notification::MoveToMaintenanceScreen() {
    Reset();
    if (const auto client = Define::QivClient()) client->MoveToServerCheckScene();
}

// Starts or cancels the count-down to the maintenance, as the current notice demands.
void Notification::StartOrCancelCountDown() {
    switch (CurrentState().currentNotificationType) {
        case eNoticeType::ServerCheck:
            return StartCloseCountdown();
        case eNoticeType::ServerCloseCancel:
        case eNoticeType::Cancel:
            return Reset();  // ends the notice and the count-down
        default:
            return;
    }
}

// Starts the count-down to the maintenance. If it already runs, it continues with the remaining time that the
// latest notice states.
void Notification::StartCloseCountdown() {
    State& state = CurrentState();
    if (state.isServerClosing) return;
    state.isServerClosing = true;
    if (const auto client = Define::QivClient(); client && !state.closeCountdown.IsRunning())
        state.closeCountdown = client->RunCoroutine(QuitClientTimer());
    state.onSetActiveCountDown(true);
    ShowRemainingTime();
}

REGISTER_PUSH_HANDLER("SYNC_EMERGENCY_NOTICE", &Notification::FUNC_SYNC_EMERGENCY_NOTICE, chatLobby, chatGame)

// Shows an urgent notice from the chat servers in place of the current one. A Normal notice becomes an
// Emergency, because normal notices aren't shown during a match. All other types are kept, because they
// control the count-down to the maintenance.
void Notification::FUNC_SYNC_EMERGENCY_NOTICE(HubProxy&, const HubMessage& push) {
    const auto notice = ReadPush<ChatProtocol::SYNC_EMERGENCY_NOTICE>(push);
    const std::string& text = notice.Text();
    const int pauseSeconds = notice.PauseSeconds();
    State& state = CurrentState();
    if (state.currentNotificationType == eNoticeType::Normal)
        state.currentNotificationType = eNoticeType::Emergency;
    state.SetText(text, pauseSeconds);
    state.onNotificationLine(text, pauseSeconds);
}

REGISTER_PUSH_HANDLER("SYNC_CANCEL_EMERGENCY_NOTICE", &Notification::FUNC_SYNC_CANCEL_EMERGENCY_NOTICE,
                      chatLobby, chatGame)

// Withdraws an urgent notice. A count-down to the maintenance goes on.
void Notification::FUNC_SYNC_CANCEL_EMERGENCY_NOTICE(HubProxy&, const HubMessage&) {
    State& state = CurrentState();
    if (state.currentNotificationType == eNoticeType::Emergency)
        state.currentNotificationType = eNoticeType::Normal;
    state.notificationLineText.clear();
    state.onNotificationLineCancel();
}

// ---- the count-down to the maintenance ----

// Shows the time until the servers close, and then moves the player to the maintenance screen. Measures the
// real time that has passed, because the game's clock falls behind when frames are slow.
Coroutine Notification::CountDownToMaintenance() {
    double lastUpdate = World::current->clock.realTime;
    while (CurrentState().secondsUntilServerClose > 0.5) {  // less is shown as 00:00
        co_await Seconds(1);
        const double now = World::current->clock.realTime;
        CurrentState().secondsUntilServerClose -= now - lastUpdate;  // a new notice may have changed it, too
        lastUpdate = now;
        ShowRemainingTime();
    }
    co_await EndOfFrame();
    MoveToMaintenanceScreen();  // also stops this coroutine, which ends here anyway
}

// Ends the current notice and the count-down to the maintenance, and hides both.
void Notification::Reset() {
    State& state = CurrentState();
    state.closeCountdown.Stop();
    state.onNotificationLineCancel();
    state.onSetActiveCountDown(false);
    state.SetText("", 0);
    state.isServerClosing = false;
    state.secondsUntilServerClose = 0;
    state.currentNotificationType = eNoticeType::Normal;
}

std::string Notification::GetCurrentServerCloseTime() {
    const double remaining = std::max(CurrentState().secondsUntilServerClose, 0.0);
    const int seconds = static_cast<int>(std::lround(remaining));
    return Format("{0:00}:{1:00}", seconds / 60 % 60, seconds % 60);
}

// Tells whether the servers are about to close, and the player should see the remaining time.
bool Notification::IsServerCloseCountDown() {
    return CurrentState().currentNotificationType == eNoticeType::ServerCheck &&
           CurrentState().secondsUntilServerClose != 0;
}
