// Shows short messages on top of the current screen, one at a time. A new message shortens the time of the
// current one.
//
//     MessageManager::AddMessage(MessageManager::Normal, text_id::kRoomLocked, 2);  // for two seconds
#pragma once

#include <deque>
#include <string>

#include "client/core/ui/popup_manager.h"
#include "engine/ui/button.h"
#include "engine/ui/label.h"
#include "engine/ui/sprite.h"
#include "engine/ui/tweens.h"

class MessageElement;

class MessageManager : public engine::Component {
public:
    enum MessageType : int {
        Normal,
        OkBtn,   // stays until its button is pressed or another message comes
        LevelUp  // shows the player's new rank badge
    };
    struct MessageInfo {
        int uid = 0;  // set by AddMessage
        MessageType type = Normal;
        std::string Message;
        float HoldTime = 0;               // seconds
        engine::Handler<> callBack = {};  // called when the message has disappeared
        int fontSize = 30;
        engine::Colour fontColor = {};
    };

    engine::Ref<MessageElement> m_MessageElementPrefab;
    HAS_FIELDS(MessageManager)

    // Adds a message to the queue. Returns the message's number for ReleaseMessage.
    static int AddMessage(MessageType type, int textID, float showTime, engine::Handler<> call = {});
    static int AddMessage(MessageType type, std::string message, float showTime, engine::Handler<> call = {});
    static int AddMessage(MessageInfo info);
    static int AddMessage(int textID, float showTime) { return AddMessage(Normal, textID, showTime); }
    static int ShowError(int textID, float showTime);  // also plays the error sound
    static constexpr float kErrorSeconds = 2;          // how long most errors are shown
    // Shows the text `reasonID` with a button, or the error code if `reasonID` is -1.
    static int AddNetWorkError(int errorCode, engine::Handler<> call = {}, int reasonID = -1);
    static void ReleaseMessage(int messageNumber);  // hides the message, or removes it from the queue
    static bool IsAliveMessage(int messageNumber);  // whether any message is visible; the number is ignored

private:
    struct State;

    void OnActivated() override;
    engine::Coroutine ProcessQueue();
    engine::Coroutine HideCurrentMessage();
    void ShowNext();
    static void SkipToNewest();

    engine::CoroutineHandle queueCoroutine;
};

// The widget that shows the current message.
class MessageElement : public engine::Component {
public:
    engine::Ref<engine::Label> m_Label;
    engine::Ref<engine::Button> OkButton;
    engine::Ref<engine::ScaleTween> tweenScale;
    engine::Ref<engine::Sprite> Image01, Image02;  // the two parts of the rank badge: step and rank
    HAS_FIELDS(MessageElement)

    void Set(MessageManager::MessageInfo info);
    void Hide();                         // fades the message out
    void Renew_Release(float holdTime);  // hides the message after `holdTime` seconds
    bool IsShown() const { return isIng; }
    int Uid() const { return _info.uid; }

private:
    void ShowMessage(MessageManager::MessageInfo info);
    void EndPreviousMessage();
    void ShowText();
    void PlayAppearAnimation();
    void HideRankBadgeAndButton();
    void OnFinishShow();
    void OnHidden();
    void NotifyHidden();
    void ShowRankBadge();
    engine::Coroutine HideAfter(float seconds);

    MessageManager::MessageInfo _info;
    bool isIng = false;                         // a message is visible and isn't fading out yet
    engine::CoroutineHandle Coroutine_Release;  // hides the message when its time is over
};
