// Shows notices in a scene: a line of news that runs across the screen, and the time until the servers close.
#pragma once

#include <string>

#include "client/core/ui/ui_label_ex.h"
#include "engine/ui/tweens.h"

class NoticeMessageLineElement : public engine::Component {
public:
    engine::Ref<engine::Label> flowText;
    engine::Ref<engine::Widget> lineWidget;  // the bar it runs across; hidden between two passes
    engine::Ref<engine::PositionTween> flowText_Tween;
    float strip = 0;  // the height of the free strip at the screen's foot that news keep to; 0: there is none
    float head = 0;   // where it is hidden they run below the head of the page, which is so high
    HAS_FIELDS(NoticeMessageLineElement)

    void Show(const std::string& message, float timing, float speed);  // both in seconds
    void Hide();

private:
    void SetTextStyle();
    engine::Coroutine Flow(float timing, float speed);

    engine::CoroutineHandle flowCoroutine;
};

class NoticeCountDownElement : public engine::Component {
public:
    engine::Ref<engine::Label> _timeLabel;
    HAS_FIELDS(NoticeCountDownElement)

    void SetCountDownShow(bool isShow) { Owner().SetActive(isShow); }
    void SetTimeText(const std::string& text);  // only while it shows
};

// A longer text, with more room if it has many lines.
class NoticePopupElement : public engine::Component {
public:
    engine::Ref<engine::Label> lage_title, small_title, lage_Message, small_Message;
    engine::Ref<engine::SceneObject> lageView, smallView;
    HAS_FIELDS(NoticePopupElement)

    void Show(const std::string& message, const std::string& title);
    void Hide() { Owner().SetActive(false); }
    void OnClick_Label();  // opens the link that was touched

private:
    static constexpr int viewChange_MaxLine = 7;
    bool isLargeView = false;
};

class NotificationManager : public engine::Component {
public:
    engine::Ref<NoticePopupElement> popupElement;
    engine::Ref<NoticeMessageLineElement> messageLineElement;
    engine::Ref<NoticeCountDownElement> countDownElement;
    HAS_FIELDS(NotificationManager)

    // From now on notices come here. A scene without a manager hides them: none.
    static void SetCurrent(const engine::Ref<NotificationManager>& manager);

    void CheckNotifications();  // what is pending
    void ShowNotification_Line(const std::string& message, float timing);
    void HideLine();
    void SetCountDownText(const std::string& text);
    void SetCountDownActive(bool isShow);

private:
    void OnActivated() override { CheckNotifications(); }
};
