#include "client/items/events/notification_manager.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/items/events/notification.h"
#include "engine/application/application.h"
#include "engine/input/controls.h"
#include "engine/render/screen.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(NoticeMessageLineElement, void, flowText, lineWidget, flowText_Tween, strip, head)
FIELDS(NoticeCountDownElement, void, _timeLabel)
FIELDS(NoticePopupElement, void, lage_title, small_title, lage_Message, small_Message, lageView, smallView)
FIELDS(NotificationManager, void, popupElement, messageLineElement, countDownElement)
METHODS(NoticePopupElement, Hide, OnClick_Label)
REGISTER_COMPONENT(NoticeMessageLineElement)
REGISTER_COMPONENT(NoticeCountDownElement)
REGISTER_COMPONENT(NoticePopupElement)
REGISTER_COMPONENT(NotificationManager)

namespace {

// Counts the lines of a text, without empty ones, because notices with many lines need the large popup.
int CountLines(const std::string& text) {
    constexpr std::string_view kLineBreak = "\r\n";
    int lineCount = 0;
    for (std::size_t lineStart = 0; lineStart < text.size();) {
        const std::size_t lineEnd = std::min(text.find(kLineBreak, lineStart), text.size());
        if (lineEnd > lineStart) ++lineCount;
        lineStart = lineEnd + kLineBreak.size();
    }
    return lineCount;
}

void DisconnectNotices() {
    auto& notices = Notification::CurrentState();
    notices.onNotificationLine = {};
    notices.onNotificationLineCancel = {};
    notices.onChangeCloseTime = {};
    notices.onSetActiveCountDown = {};
}

}  // namespace

// ---- NotificationManager ----

// Connects the manager of the current scene with the notices that the servers send, and shows the current
// notice. Null disconnects the last manager, for a scene that shows no notices.
void NotificationManager::SetCurrent(const Ref<NotificationManager>& manager) {
    DisconnectNotices();
    if (!manager) return;
    manager->ConnectNotices();
    manager->ShowCurrentNotice();
}

// Lets this manager show all notices that the servers send, and the time until the servers close.
void NotificationManager::ConnectNotices() {
    const auto showNotice = [this](const std::string& text, int pauseSeconds) {
        ShowNotification_Line(text, static_cast<float>(pauseSeconds));
    };
    auto& notices = Notification::CurrentState();
    notices.onNotificationLine = {this, showNotice};
    notices.onNotificationLineCancel = {this, &NotificationManager::HideLine};
    notices.onChangeCloseTime = {this, &NotificationManager::SetCountDownText};
    notices.onSetActiveCountDown = {this, &NotificationManager::SetCountDownActive};
}

// Shows the current notice, and the time until the servers close if they are about to.
void NotificationManager::ShowCurrentNotice() {
    const auto& notification = Notification::CurrentState();
    const std::string& text = notification.notificationLineText;
    const float pauseSeconds = notification.notificationLineTiming;
    if (!text.empty()) ShowNotification_Line(text, pauseSeconds);
    const bool isServerClosing = Notification::IsServerCloseCountDown();
    SetCountDownActive(isServerClosing);
    if (isServerClosing) SetCountDownText(Notification::GetCurrentServerCloseTime());
}

// Lets the text of a notice run across the screen. Ordinary news don't disturb a match: they wait until the
// next scene.
void NotificationManager::ShowNotification_Line(const std::string& message, float pauseSeconds) {
    constexpr float kPassSeconds = 12;  // how long the text takes to cross the screen
    const auto client = Define::QivClient();
    const bool isInMatch = client && (client->UserSceneStays == QivClient::eGame ||
                                      client->UserSceneStays == QivClient::eLoading);
    const bool isNews = Notification::CurrentState().currentNotificationType == eNoticeType::Normal;
    if (isInMatch && isNews) return;
    if (messageLineElement) messageLineElement->Show(message, pauseSeconds, kPassSeconds);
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

// ---- NoticeMessageLineElement ----

// Lets a text run across the screen. Everything but ordinary news is bold.
void NoticeMessageLineElement::Show(const std::string& message, float pauseSeconds, float passSeconds) {
    const bool isNews = Notification::CurrentState().currentNotificationType == eNoticeType::Normal;
    flowText->text = isNews ? message : "[b]" + message + "[/b]";
    SetTextStyle();  // also places the line
    Owner().SetActive(true);
    flowCoroutine.Stop();
    // This line is part of the match's screen, which is hidden while the match loads, and hidden objects
    // can't run coroutines. Once the screen appears, the NotificationManager shows the notice again.
    if (!Owner().IsActive()) return;
    flowCoroutine = RunCoroutine(Flow(pauseSeconds, passSeconds));  // lets the text run
}

// Shows urgent notices in large orange letters, and places the line.
void NoticeMessageLineElement::StyleAndPlaceLine() {
    static constexpr Colour NORMAL_COLOR{1, 1, 1, 1}, EMERGENCY_COLOR{0.96f, 0.525f, 0.011f, 1};
    constexpr int kUrgentFontSize = 42, kNormalFontSize = 20;
    const auto type = Notification::CurrentState().currentNotificationType;
    const bool isUrgent = type == eNoticeType::ServerCheck || type == eNoticeType::ServerClose ||
                          type == eNoticeType::Emergency;
    flowText->colour = isUrgent ? EMERGENCY_COLOR : NORMAL_COLOR;
    flowText->fontSize = isUrgent ? kUrgentFontSize : kNormalFontSize;
    lineWidget->size.y = LineHeight(isUrgent);
    const bool hasFreeStrip = strip > 0;
    if (hasFreeStrip) MoveIntoFreeStrip();
}

// Urgent notices need a high line for their large letters. Other notices fill the strip at the bottom of the
// screen, which some scenes keep free for them.
float NoticeMessageLineElement::LineHeight(bool isUrgent) const {
    constexpr float kUrgentHeight = 66, kNormalHeight = 45;
    if (isUrgent) return kUrgentHeight;
    const float freeStripHeight = strip;
    return freeStripHeight > 0 ? freeStripHeight : kNormalHeight;
}

// Moves the line into the free strip at the bottom of the screen. The line of an urgent notice is higher than
// the strip and extends upwards. If the phone's navigation bar covers the strip, the line runs below the
// page's header instead.
void NoticeMessageLineElement::MoveIntoFreeStrip() {
    const float stripHeight = strip, pageHeaderHeight = head;
    const auto widget = Owner().Get<Widget>();
    const bool isStripCovered = Screen::Instance().safeInsetBottomLeft.y > 0;
    if (isStripCovered) {
        widget->top = Anchor(1, -pageHeaderHeight);
        lineWidget->top.offset = 0;
    } else {
        widget->top = Anchor(0, stripHeight);
        lineWidget->top.offset = lineWidget->size.y - stripHeight;
    }
}

// Sets up the tween that moves the text from the right edge of the line to beyond the left one.
void NoticeMessageLineElement::SetUpScrollTween(float passSeconds) {
    constexpr float kMargin = 20;  // how far the text moves beyond the left edge
    const float halfLineWidth = lineWidget->MeasureSize().x / 2;
    const float textWidth = flowText->MeasureSize().x;
    const auto& scrollTween = flowText_Tween;
    scrollTween->from = {halfLineWidth, 0, 0};
    scrollTween->to = {-halfLineWidth - textWidth - kMargin, 0, 0};
    scrollTween->duration = passSeconds;
    scrollTween->curve = Tween::Curve::Linear;
}

// Lets the text run across the screen as often as the notice demands, with a pause after each pass.
Coroutine NoticeMessageLineElement::ScrollText(float pauseSeconds, float passSeconds) {
    SetUpScrollTween(passSeconds);
    do {
        lineWidget->Owner().SetActive(true);
        flowText_Tween->Restart();
        co_await Seconds(passSeconds);
        lineWidget->Owner().SetActive(false);
        co_await Seconds(pauseSeconds);
        // The number of remaining passes is kept across scenes, so that the next scene continues with it.
    } while (--Notification::CurrentState().notificationLinePlayCount > 0);
    Hide();
}

void NoticeMessageLineElement::Hide() {
    flowCoroutine.Stop();
    lineWidget->Owner().SetActive(false);
    flowText->text.clear();
}

// ---- NoticeCountDownElement and NoticePopupElement ----

void NoticeCountDownElement::SetTimeText(const std::string& text) {
    if (Owner().IsActive()) _timeLabel->text = text;
}

// Shows a notice in the small view, or in the large one if the text has many lines. An empty title keeps the
// title that the layout has.
void NoticePopupElement::Show(const std::string& message, const std::string& title) {
    isLargeView = CountLines(message) > viewChange_MaxLine;
    const auto& titleLabel = isLargeView ? lage_title : small_title;
    const auto& messageLabel = isLargeView ? lage_Message : small_Message;
    lageView->SetActive(isLargeView);
    smallView->SetActive(!isLargeView);
    if (!title.empty()) titleLabel->text = title;
    Owner().SetActive(true);
    messageLabel->text = message;
}

// Opens the link in the text that the player has clicked, if there is one.
void NoticePopupElement::OnClick_Label() {
    const auto& messageLabel = isLargeView ? lage_Message : small_Message;
    const std::string link = messageLabel->LinkAt(Controls::Instance().PointerPosition());
    if (!link.empty()) Application::Instance().OpenUrl(link);
}
