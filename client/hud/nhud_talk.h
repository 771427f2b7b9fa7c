// The chat with its buttons for touch controls, and radio messages: fifteen short texts with a voice, which
// players send to their team.
#pragma once

#include <vector>

#include "client/hud/nhud_chatting.h"

namespace engine {
class Button;
class Label;
}  // namespace engine
class Game3rdPlayer;
class UIButtonContainer;

class NHUDMobileChatting : public NHUDChatting {
public:
    HAS_FIELDS(NHUDMobileChatting)

    void SwitchChatType();  // switches between messages to everybody and to the team
};

// The list of radio messages in three tabs. While the list shows, the number keys send messages instead of
// selecting weapons.
class NHUDMobileRadioMessage : public NHUDWindow {
public:
    std::vector<engine::Ref<engine::Label>> MessageUILabels;
    std::vector<engine::Ref<UIButtonContainer>> TabButtonList;
    engine::Ref<engine::Button> Opener;  // opens the list
    HAS_FIELDS(NHUDMobileRadioMessage)

    void Toggle();
    void ShowAttackBtn() { OnShowRadioUITab(0); }
    void ShowDefenceBtn() { OnShowRadioUITab(1); }
    void ShowEngageBtn() { OnShowRadioUITab(2); }
    void InputPlayRadioSoundKey(int index);  // sends a message of the open tab; the first is 0

    void Hide() override;
    void OnInit() override { Hide(); }
    void AddPacketListner() override;
    void OnUpdate() override;

private:
    void OnShowRadioUITab(int tab) { ToggleTab(tab); }
    void ToggleTab(int tab);
    void OpenTab(int tab);
    void ShowMessagesOf(int tab);
    void HighlightTab(int tab);
    void SendMessage(const Game3rdPlayer& speaker, int message);
    bool CheckCanSendRadioMessage();
    void EndExpiredBlock();
    void OnReceiveRadioMessage(int charIndex, int message);

    // Attempts to send a message are counted in pairs. All times are on the real-time clock.
    void CountAttempt();
    bool IsFirstOfPair() const { return SoundPlayCount == 0; }
    double TimeOfFirstAttempt() const { return _lastSendTime; }
    void BeginPair(double now);
    void EndPair() { SoundPlayCount = 0; }
    bool IsBlocked() const { return BlockMessage; }
    void Block(double now);

    int CurState = -1;  // the open tab, or -1
    engine::CoroutineHandle _delayedHide;
    int SoundPlayCount = 0;       // 1 after the first attempt of a pair, otherwise 0
    double _lastSendTime = 0;     // when the player made the first attempt of a pair
    bool BlockMessage = false;    // whether the player has sent too many messages
    double _lastBlockedTime = 0;  // the last attempt that came too soon
};
