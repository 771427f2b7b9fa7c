// Shows the notices of the servers in a scene: a line of text that runs across the screen, and the time until
// the servers close. See Notification.
#pragma once

#include <string>

#include "client/core/ui/ui_label_ex.h"
#include "engine/ui/tweens.h"

// A text that runs across the screen from right to left.
class NoticeMessageLineElement : public engine::Component {
public:
    engine::Ref<engine::Label> flowText;
    engine::Ref<engine::Widget> lineWidget;  // the bar behind the text; hidden between two passes
    engine::Ref<engine::PositionTween> flowText_Tween;
    // The height of the strip at the bottom of the screen that the scene keeps free for this line; 0 if the
    // layout places the line itself.
    float strip = 0;
    // The height of the page's header. If the phone's navigation bar covers the strip, the line runs below
    // the header.
    float head = 0;
    HAS_FIELDS(NoticeMessageLineElement)

    void Show(const std::string& message, float pauseSeconds, float passSeconds);
    void Hide();

private:
    void SetTextStyle() { StyleAndPlaceLine(); }
    void StyleAndPlaceLine();
    float LineHeight(bool isUrgent) const;
    void MoveIntoFreeStrip();
    engine::Coroutine Flow(float pauseSeconds, float passSeconds) {
        return ScrollText(pauseSeconds, passSeconds);
    }
    engine::Coroutine ScrollText(float pauseSeconds, float passSeconds);
    void SetUpScrollTween(float passSeconds);

    engine::CoroutineHandle flowCoroutine;
};

// The time until the servers close.
class NoticeCountDownElement : public engine::Component {
public:
    engine::Ref<engine::Label> _timeLabel;
    HAS_FIELDS(NoticeCountDownElement)

    void SetCountDownShow(bool isShow) { Owner().SetActive(isShow); }
    void SetTimeText(const std::string& text);  // ignored while the element is hidden
};

// A popup for a longer notice. It has a small and a large view; the large one is for texts of many lines.
class NoticePopupElement : public engine::Component {
public:
    engine::Ref<engine::Label> lage_title, small_title, lage_Message, small_Message;
    engine::Ref<engine::SceneObject> lageView, smallView;
    HAS_FIELDS(NoticePopupElement)

    void Show(const std::string& message, const std::string& title);
    void Hide() { Owner().SetActive(false); }
    void OnClick_Label();  // opens the clicked link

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

    // Makes this manager show all notices from now on. Null: the scene shows none.
    static void SetCurrent(const engine::Ref<NotificationManager>& manager);

    void CheckNotifications() { ShowCurrentNotice(); }
    void ShowNotification_Line(const std::string& message, float pauseSeconds);
    void HideLine();
    void SetCountDownText(const std::string& text);
    void SetCountDownActive(bool isShow);

private:
    void OnActivated() override { CheckNotifications(); }
    void ConnectNotices();
    void ShowCurrentNotice();
};
