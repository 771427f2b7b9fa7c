// Shows notices in a scene.
#pragma once

#include <string>

#include "engine/scene/component.h"

class NoticeCountDownElement;
class NoticeMessageLineElement;
class NoticePopupElement;

class NotificationManager : public engine::Component {
public:
    engine::Ref<NoticePopupElement> popupElement;
    // May be unset: the methods test this element and the count-down before they use them.
    engine::Ref<NoticeMessageLineElement> messageLineElement;
    engine::Ref<NoticeCountDownElement> countDownElement;
    HAS_FIELDS(NotificationManager)

    void CheckNotifications();  // what is pending
    // `timing` is the pause between passes in seconds. Notices of type Normal are skipped during a
    // game.
    void ShowNotification_Line(const std::string& message, float timing);
    void HideLine();
    void SetCountDownText(const std::string& text);
    // Call this before SetCountDownText, which changes nothing while the count-down is hidden.
    void SetCountDownActive(bool isShow);
};
