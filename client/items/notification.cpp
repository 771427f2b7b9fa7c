/*
 * Turns the servers' notice pushes into a scrolling line of text and a count-down to their
 * closing, and also fills a message popup and asks for the server time. A push first changes the
 * process-wide State and then calls its signals, which ShowIn connects to the scene's
 * NotificationManager, and that passes them on to its elements. A manager connected later catches
 * up from the same State through CheckNotifications. A ServerCheck notice also starts
 * QuitClientTimer, which moves the client to the server-check scene at the end, unless a
 * cancelling notice stops it through Reset.
 */
#include "client/items/notification.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/items/alarm.h"
#include "client/items/notification_manager.h"
#include "client/net/manager.h"
#include "client/net/protocol/chat_protocol.h"
#include "client/net/protocol/lobby_protocol.h"
#include "engine/application/application.h"
#include "engine/core/process_state.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon;
using QivSignalR::ReadPush;

FIELDS(NoticeMessageLineElement, void, flowText, lineWidget, flowText_Tween)
FIELDS(NoticeCountDownElement, void, _timeLabel)
FIELDS(NoticePopupElement, void, lage_title, small_title, lage_Message, small_Message, lageView, smallView)
FIELDS(NotificationManager, void, popupElement, messageLineElement, countDownElement)
FIELDS(Alarm, void)
METHODS(NoticePopupElement, Hide, OnClick_Label)
REGISTER_COMPONENT(NoticeMessageLineElement)
REGISTER_COMPONENT(NoticeCountDownElement)
REGISTER_COMPONENT(NoticePopupElement)
REGISTER_COMPONENT(NotificationManager)
REGISTER_COMPONENT(Alarm)

Notification::State& Notification::Now() { return ProcessState::Of<State>(); }

// ---- pushes ----

void Notification::FUNC_SYNC_NOTICE(HubProxy&, const HubMessage& push) {
    const auto notice = ReadPush<BaseProtocol::SYNC_NOTICE>(push);
    // Store everything before calling the signals: the handlers take only the text and timing from
    // their arguments, and read the notice's type and play count from here.
    State& now = Now();
    now.currentNotificationType = static_cast<eNoticeType>(notice.NT);
    now.notificationLineText = notice.M;
    now.notificationLineTiming = static_cast<float>(notice.I);
    now.notificationLinePlayCount = notice.PlayCnt;
    now.serverCloseRemainTime = notice.ClosingRemain;
    // No time is left to count, so the client leaves at once, without a line or a count-down.
    if (now.currentNotificationType == eNoticeType::ServerCheck && notice.ClosingRemain == 0) {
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
            // A repeated ServerCheck notice needs no second start. It has already replaced
            // serverCloseRemainTime, and the running timer goes on from the new value.
            if (now.isServerClose) return;
            now.isServerClose = true;
            if (const auto client = Define::QivClient(); client && !now.coQuitClient.Running())
                now.coQuitClient = client->StartRoutine(QuitClientTimer());
            // Activate first: SetTimeText drops the text while the count-down is hidden.
            now.onSetActiveCountDown(true);
            return now.onChangeCloseTime(GetCurrentServerCloseTime());
        case eNoticeType::ServerCloseCancel:
        case eNoticeType::Cancel:
            return Reset();
        default:
            return;
    }
}

void Notification::FUNC_SYNC_EMERGENCY_NOTICE(HubProxy&, const HubMessage& push) {
    const auto notice = ReadPush<ChatProtocol::SYNC_EMERGENCY_NOTICE>(push);
    Now().notificationLineText = notice.M;
    Now().notificationLineTiming = static_cast<float>(notice.I);
    Now().onNotificationLine(notice.M, notice.I, 1);
}

void Notification::FUNC_SYNC_CANCEL_EMERGENCY_NOTICE(HubProxy&, const HubMessage&) {
    Now().notificationLineText.clear();
    Now().onNotificationLineCancel();
}

// ---- until the servers close ----

// Later notices change the time that it counts down. The servers don't wait for who draws slowly.
Routine Notification::QuitClientTimer() {
    // Subtracts the real time that has passed, not a fixed second per round, so that slow frames
    // don't delay the end. If a wait takes 1.4 s, 10 s become 8.6 s, which shows as 00:09.
    double counted = World::now->clock.real;
    while (Now().serverCloseRemainTime > 0.5) {
        co_await Seconds(1);
        Now().serverCloseRemainTime -=
            World::now->clock.real - std::exchange(counted, World::now->clock.real);
        Now().onChangeCloseTime(GetCurrentServerCloseTime());
    }
    co_await EndOfFrame();
    // Must come before the change of scene. Otherwise the next manager would find the old notice
    // text in the state and show it again.
    Reset();
    Define::QivClient()->MoveToServerCheckScene();
}

// Back to the state without a notice: stops the timer, hides the line and the count-down in the
// connected scene, and clears what CheckNotifications would show in the next one.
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
    // The timer can overshoot, say from 0.6 s to -0.8 s, so negative values count as 0. 125.4 s
    // round to 125 and give "02:05"; whole hours are left out.
    const int seconds = static_cast<int>(std::lround(std::max(Now().serverCloseRemainTime, 0.0)));
    return Format("{0:00}:{1:00}", seconds / 60 % 60, seconds % 60);
}

bool Notification::IsServerCloseCountDown() {
    // The type alone isn't enough: a ServerCheck notice with no time left sets it too, but starts
    // no count-down.
    return Now().currentNotificationType == eNoticeType::ServerCheck && Now().serverCloseRemainTime != 0;
}

// ---- what a scene shows ----

void NotificationManager::ShowIn(const Ref<NotificationManager>& manager) {
    auto& now = Notification::Now();
    // Disconnects the last scene's manager first, so that a null manager leaves nothing connected.
    now.onNotificationLine = {};
    now.onNotificationLineCancel = {};
    now.onChangeCloseTime = {};
    now.onSetActiveCountDown = {};
    if (!manager) return;
    NotificationManager* const shows = manager.Get();
    // The play count is dropped here because Flow counts it down in the state.
    now.onNotificationLine = {shows, [shows](const std::string& message, int timing, int) {
                                  shows->ShowNotification_Line(message, static_cast<float>(timing));
                              }};
    now.onNotificationLineCancel = {shows, &NotificationManager::HideLine};
    now.onChangeCloseTime = {shows, &NotificationManager::SetCountDownText};
    now.onSetActiveCountDown = {shows, &NotificationManager::SetCountDownActive};
    // Shows what arrived before this manager was connected.
    shows->CheckNotifications();
}

void NotificationManager::CheckNotifications() {
    const auto& now = Notification::Now();
    if (!now.notificationLineText.empty())
        ShowNotification_Line(now.notificationLineText, now.notificationLineTiming);
    const bool counts = Notification::IsServerCloseCountDown();
    // The same order as in DoFunctionByType: the text is taken only once the count-down is active.
    SetCountDownActive(counts);
    if (counts) SetCountDownText(Notification::GetCurrentServerCloseTime());
}

void NotificationManager::ShowNotification_Line(const std::string& message, float timing) {
    constexpr float kPass = 12;  // seconds
    const auto client = Define::QivClient();
    const bool plays = client && client->UserSceneStays == QivClient::eGame;
    // The text stays in the state, so CheckNotifications can show it when the next manager is
    // connected.
    if (plays && Notification::Now().currentNotificationType == eNoticeType::Normal) return;  // it can wait
    if (messageLineElement) messageLineElement->Show(message, timing, kPass);
}

void NotificationManager::HideLine() {
    if (messageLineElement) messageLineElement->Hide();
}

void NotificationManager::SetCountDownText(const std::string& text) {
    if (countDownElement)
        countDownElement->SetTimeText(text);
    else
        QivLog::LogError("countDownElement is null!");
}

void NotificationManager::SetCountDownActive(bool isShow) {
    if (countDownElement) countDownElement->SetCountDownShow(isShow);
}

// ---- the line of news ----

void NoticeMessageLineElement::Show(const std::string& message, float timing, float speed) {
    const bool isNews = Notification::Now().currentNotificationType == eNoticeType::Normal;
    flowText->text = isNews ? message : "[b]" + message + "[/b]";
    // Text and font size must be set before Flow measures the label's width.
    SetTextStyle();
    Owner().SetActive(true);
    // Two routines at once would both move the text and both lower the play count.
    flowCoroutine.Stop();
    flowCoroutine = StartRoutine(Flow(timing, speed));
}

void NoticeMessageLineElement::SetTextStyle() {
    static constexpr Colour NORMAL_COLOR{1, 1, 1, 1}, EMERGENCY_COLOR{0.96f, 0.525f, 0.011f, 1};
    const auto type = Notification::Now().currentNotificationType;
    // Narrower than the test for bold text in Show: a Cancel notice is bold, but keeps the normal
    // colour and size.
    const bool isUrgent = type == eNoticeType::ServerCheck || type == eNoticeType::ServerClose ||
                          type == eNoticeType::Emergency;
    flowText->colour = isUrgent ? EMERGENCY_COLOR : NORMAL_COLOR;
    flowText->fontSize = isUrgent ? 42 : 20;
    lineWidget->size.y = isUrgent ? 66 : 45;
}

// `speed` is the duration of one pass in seconds, and `timing` the pause after it, with the line
// hidden.
Routine NoticeMessageLineElement::Flow(float timing, float speed) {
    const float half = lineWidget->Size().x / 2;
    flowText_Tween->from = {half, 0, 0};
    flowText_Tween->to = {-half - flowText->Size().x - 20, 0, 0};
    flowText_Tween->duration = speed;
    flowText_Tween->curve = Tween::Curve::Linear;
    // Plays at least once, even if the count is already 0. The count is lowered in the state after
    // each pause, so a scene that takes over during the second of three passes plays two more.
    do {
        lineWidget->Owner().SetActive(true);
        flowText_Tween->Restart();
        co_await Seconds(speed);
        lineWidget->Owner().SetActive(false);
        co_await Seconds(timing);
    } while (--Notification::Now().notificationLinePlayCount > 0);
    Hide();
}

// Clears only the label. The text in the state stays until a cancel or Reset, so the next scene
// may show it again.
void NoticeMessageLineElement::Hide() {
    flowCoroutine.Stop();
    lineWidget->Owner().SetActive(false);
    flowText->text.clear();
}

// ---- the count-down and the popup ----

void NoticeCountDownElement::SetTimeText(const std::string& text) {
    if (Owner().Active()) _timeLabel->text = text;
}

void NoticePopupElement::Show(const std::string& message, const std::string& title) {
    // Counts only lines with text: "A\r\n\r\nB" gives 2. Without a further line break, `end` is
    // the message's size, and `from` then passes it and ends the loop.
    int lines = 0;
    for (std::size_t from = 0; from < message.size();) {
        const std::size_t end = std::min(message.find("\r\n", from), message.size());
        lines += end > from;
        from = end + 2;
    }
    // Kept in a field, because OnClick_Label must look for links in the same label.
    isLargeView = lines > viewChange_MaxLine;
    lageView->SetActive(isLargeView);
    smallView->SetActive(!isLargeView);
    // An empty title leaves the label's present text.
    if (!title.empty()) (isLargeView ? lage_title : small_title)->text = title;
    Owner().SetActive(true);
    (isLargeView ? lage_Message : small_Message)->text = message;
}

void NoticePopupElement::OnClick_Label() {
    const std::string link = (isLargeView ? lage_Message : small_Message)->LinkAt(Controls::Now().Pointer());
    if (!link.empty()) Application::Now().OpenUrl(link);
}

// ---- the time ----

Alarm& Alarm::instance() {
    // Searches first, so that an alarm is created only if the world has none.
    if (const auto known = World::now->Find<Alarm>()) return *known;
    return *Create("Alarm")->Add<Alarm>();
}

void Alarm::OnCreated() { Keep(&Owner()); }

void Alarm::Request_ServerTime(Handler<> onRecevieSuccess) {
    // The answer's content isn't used; the caller only learns that it has come. The handler is
    // captured by value because this function may have returned by then.
    const auto answered = [onRecevieSuccess](const LobbyProtocol::ANS_SERVER_TIME&) { onRecevieSuccess(); };
    QivSignalR::Manager::Request<LobbyProtocol::ANS_SERVER_TIME>(
        QivSignalR::eHubType::lobby, LobbyProtocol::REQ_SERVER_TIME(), {this, answered}, true);
}
