// Short messages over whatever screen is up, one at a time; a later one cuts the present one short.
//
//     MessageManager::AddMessage(MessageManager::Normal, 100905, 2);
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
        LevelUp  // with the player's badge
    };
    struct MessageInfo {
        int uid = 0;
        MessageType type = Normal;
        std::string Message;
        float HoldTime = 0;
        engine::Handler<> callBack = {};  // when it has gone
        int fontSize = 30;
        engine::Colour fontColor = {};
    };

    engine::Ref<MessageElement> m_MessageElementPrefab;
    HAS_FIELDS(MessageManager)

    // Answers the number by which it can be withdrawn.
    static int AddMessage(MessageType type, int textID, float showTime, engine::Handler<> call = {});
    static int AddMessage(MessageType type, std::string message, float showTime, engine::Handler<> call = {});
    static int AddMessage(MessageInfo info);
    static int AddMessage(int textID, float showTime) { return AddMessage(Normal, textID, showTime); }
    static int ShowError(int textID, float showTime);  // with the sound of a thing that can't be
    // The player reads the text that says why; where nobody knows, the code.
    static int AddNetWorkError(int errorCode, engine::Handler<> call = {}, int reasonID = -1);
    static void ReleaseMessage(int _uid);
    static bool IsAliveMessage(int _uid);  // whether any is on screen

private:
    struct State;

    void OnActivated() override;
    engine::Coroutine ProcessQueue();
    static void SkipToNewest();

    engine::CoroutineHandle queueCoroutine;
};

// The one that shows them.
class MessageElement : public engine::Component {
public:
    engine::Ref<engine::Label> m_Label;
    engine::Ref<engine::Button> OkButton;
    engine::Ref<engine::ScaleTween> tweenScale;
    engine::Ref<engine::Sprite> Image01, Image02;  // step and rank
    HAS_FIELDS(MessageElement)

    void Set(MessageManager::MessageInfo info);
    void Hide();
    void Renew_Release(float holdTime);
    bool IsShown() const { return isIng; }
    int Uid() const { return _info.uid; }

private:
    void OnFinishShow();
    void OnHidden();
    engine::Coroutine HideAfter(float seconds);

    MessageManager::MessageInfo _info;
    bool isIng = false;
    engine::CoroutineHandle Coroutine_Release;
};
