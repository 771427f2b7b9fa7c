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

void NotificationManager::SetCurrent(const Ref<NotificationManager>& manager) {
    auto& now = Notification::CurrentState();
    now.onNotificationLine = {};
    now.onNotificationLineCancel = {};
    now.onChangeCloseTime = {};
    now.onSetActiveCountDown = {};
    if (!manager) return;
    NotificationManager* const shows = manager.Get();
    now.onNotificationLine = {shows, [shows](const std::string& message, int timing, int) {
                                  shows->ShowNotification_Line(message, static_cast<float>(timing));
                              }};
    now.onNotificationLineCancel = {shows, &NotificationManager::HideLine};
    now.onChangeCloseTime = {shows, &NotificationManager::SetCountDownText};
    now.onSetActiveCountDown = {shows, &NotificationManager::SetCountDownActive};
    shows->CheckNotifications();
}

void NotificationManager::CheckNotifications() {
    const auto& now = Notification::CurrentState();
    if (!now.notificationLineText.empty())
        ShowNotification_Line(now.notificationLineText, now.notificationLineTiming);
    const bool counts = Notification::IsServerCloseCountDown();
    SetCountDownActive(counts);
    if (counts) SetCountDownText(Notification::GetCurrentServerCloseTime());
}

void NotificationManager::ShowNotification_Line(const std::string& message, float timing) {
    constexpr float kPass = 12;  // seconds
    const auto client = Define::QivClient();
    const bool plays =
        client && (client->UserSceneStays == QivClient::eGame ||
                   client->UserSceneStays == QivClient::eLoading);  // the match's screen is made
    if (plays && Notification::CurrentState().currentNotificationType == eNoticeType::Normal)
        return;  // it can wait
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
    const bool isNews = Notification::CurrentState().currentNotificationType == eNoticeType::Normal;
    flowText->text = isNews ? message : "[b]" + message + "[/b]";
    SetTextStyle();
    Owner().SetActive(true);
    flowCoroutine.Stop();
    if (!Owner().IsActive()) return;  // a match still loads: once it shows, its manager looks again
    flowCoroutine = RunCoroutine(Flow(timing, speed));
}

void NoticeMessageLineElement::SetTextStyle() {
    static constexpr Colour NORMAL_COLOR{1, 1, 1, 1}, EMERGENCY_COLOR{0.96f, 0.525f, 0.011f, 1};
    const auto type = Notification::CurrentState().currentNotificationType;
    const bool isUrgent = type == eNoticeType::ServerCheck || type == eNoticeType::ServerClose ||
                          type == eNoticeType::Emergency;
    flowText->colour = isUrgent ? EMERGENCY_COLOR : NORMAL_COLOR;
    flowText->fontSize = isUrgent ? 42 : 20;
    lineWidget->size.y = isUrgent ? 66 : strip > 0 ? strip : 45;
    if (strip == 0) return;
    const auto place = Owner().Get<Widget>();
    const bool isFootHidden = Screen::Instance().safeInsetLow.y > 0;  // by a phone's own bar
    place->top = isFootHidden ? Anchor(1, -head) : Anchor(0, strip);
    lineWidget->top.offset = isFootHidden ? 0 : lineWidget->size.y - strip;
}

Coroutine NoticeMessageLineElement::Flow(float timing, float speed) {
    const float half = lineWidget->UpdateSize().x / 2;
    flowText_Tween->from = {half, 0, 0};
    flowText_Tween->to = {-half - flowText->UpdateSize().x - 20, 0, 0};
    flowText_Tween->duration = speed;
    flowText_Tween->curve = Tween::Curve::Linear;
    do {
        lineWidget->Owner().SetActive(true);
        flowText_Tween->Restart();
        co_await Seconds(speed);
        lineWidget->Owner().SetActive(false);
        co_await Seconds(timing);
    } while (--Notification::CurrentState().notificationLinePlayCount > 0);
    Hide();
}

void NoticeMessageLineElement::Hide() {
    flowCoroutine.Stop();
    lineWidget->Owner().SetActive(false);
    flowText->text.clear();
}

// ---- the count-down and the popup ----

void NoticeCountDownElement::SetTimeText(const std::string& text) {
    if (Owner().IsActive()) _timeLabel->text = text;
}

void NoticePopupElement::Show(const std::string& message, const std::string& title) {
    int lines = 0;
    for (std::size_t from = 0; from < message.size();) {
        const std::size_t end = std::min(message.find("\r\n", from), message.size());
        lines += end > from;
        from = end + 2;
    }
    isLargeView = lines > viewChange_MaxLine;
    lageView->SetActive(isLargeView);
    smallView->SetActive(!isLargeView);
    if (!title.empty()) (isLargeView ? lage_title : small_title)->text = title;
    Owner().SetActive(true);
    (isLargeView ? lage_Message : small_Message)->text = message;
}

void NoticePopupElement::OnClick_Label() {
    const std::string link =
        (isLargeView ? lage_Message : small_Message)->LinkAt(Controls::Instance().Pointer());
    if (!link.empty()) Application::Instance().OpenUrl(link);
}
