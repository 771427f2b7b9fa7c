// How players talk by thumb: the chat box, and fifteen calls to the team.
#pragma once

#include <vector>

#include "client/hud/nhud_chatting.h"

namespace engine {
class Button;
class Label;
}  // namespace engine
class UIButtonContainer;

class NHUDMobileChatting : public NHUDChatting {
public:
    HAS_FIELDS(NHUDMobileChatting)

    void SwitchChatType();  // between all and the team
};

class NHUDMobileRadioMessage : public NHUDWindow {
public:
    // Five, each on its button. While they show, the keys that take up weapons choose one of them.
    std::vector<engine::Ref<engine::Label>> MessageUILabels;
    std::vector<engine::Ref<UIButtonContainer>> TabButtonList;
    engine::Ref<engine::Button> Opener;
    HAS_FIELDS(NHUDMobileRadioMessage)

    void Toggle();
    void ShowAttackBtn() { OnShowRadioUITab(0); }
    void ShowDefenceBtn() { OnShowRadioUITab(1); }
    void ShowEngageBtn() { OnShowRadioUITab(2); }
    void InputPlayRadioSoundKey(int inputNum);  // the call at that place of the open tab

    void Hide() override;
    void OnInit() override { Hide(); }
    void AddPacketListner() override;
    void OnUpdate() override;

private:
    void OnShowRadioUITab(int idx);
    bool CheckCanSendRadioMessage();
    void OnReceiveRadioMessage(int charIndex, int call);

    int CurState = -1;  // the open tab
    engine::CoroutineHandle _forgotten;
    int SoundPlayCount = 0;
    bool BlockMessage = false;
    double _lastSendTime = 0, _lastBlockedTime = 0;
};
