// The chat of a match. While the chat is closed, only the newest lines show.
#pragma once

#include <vector>

#include "client/hud/nhud_window.h"

namespace engine {
class TextInput;
class Label;
class Sprite;
}  // namespace engine
class UITextListEx;
enum class ChattingType : int;

class NHUDChatting : public NHUDWindow {
public:
    NHUDChatting() : NHUDWindow(Kind::TextEntry) {}

    engine::Ref<engine::TextInput> _TextInput;
    engine::Ref<UITextListEx> _ChatArea;                // all lines; visible while the chat is open
    std::vector<engine::Ref<engine::Label>> News;       // the newest lines; visible while the chat is closed
    engine::Ref<engine::SceneObject> NormalVIewObject;  // the input line; visible while the chat is open
    engine::Ref<engine::Label> ChattingTypeLabel;
    engine::Ref<engine::Sprite> ChattingTypeSprite;
    HAS_FIELDS(NHUDChatting)

    void ShowChatting();
    void HideChatting();
    void AddMessage(const std::string& line, ChattingType type);  // the line can contain markup
    void ShowSettingChange(const std::string& line);              // replaces the line of the previous change

    void SendChatting();
    // A touch on the chat button takes the focus from the input, and that closes the chat before the click
    // arrives. So PressButton remembers whether the chat was open, and ClickButton closes or opens it
    // accordingly.
    void PressButton() { _wasOpenOnPress = isChattingShow; }
    void ClickButton() { _wasOpenOnPress ? HideChatting() : ShowChatting(); }

    void OnInit() override;
    void AddPacketListner() override;
    void OnUpdate() override;
    void ExitWorld() override;
    bool IsOpen() const override { return isChattingShow; }
    void Close() override { HideChatting(); }
    bool HasLostFocus() const;  // whether the input has lost the focus; the next update then closes the chat

    bool isChattingShow = false;

protected:
    void ClearEmptyWhisper();  // removes "/w name" from the input if no message follows it

private:
    void OnFrame() override;
    void OnEnterClick();
    void SetWidgetsVisible(bool isVisible);
    void UpdateLastTypedTime();
    void ShowRecipients();
    void ShowRecentLines();
    void HideRecentLines();

    double openTime = 0;        // when the chat was opened or the player last typed, on the real-time clock
    std::size_t saveValue = 0;  // length of the text in the input at the last update
    bool _wasOpenOnPress = false;
    std::string _lastSettingLine;
};
