// The chat of a match.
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
    engine::Ref<UITextListEx> _ChatArea;                // all that was said, while he writes
    std::vector<engine::Ref<engine::Label>> News;       // its last lines, while he doesn't
    engine::Ref<engine::SceneObject> NormalVIewObject;  // while he writes
    engine::Ref<engine::Label> ChattingTypeLabel;
    engine::Ref<engine::Sprite> ChattingTypeSprite;
    HAS_FIELDS(NHUDChatting)

    void ShowChatting();
    void HideChatting();
    void AddMessage(const std::string& line, ChattingType type);  // with its mark-up
    void ShowSettingChange(const std::string& line);              // in place of the one just shown

    void SendChatting();
    void PressButton() { _wasOpen = isChattingShow; }  // which closes it anyhow
    void ClickButton() { _wasOpen ? HideChatting() : ShowChatting(); }

    void OnInit() override;
    void AddPacketListner() override;
    void OnUpdate() override;
    void ExitWorld() override;
    bool IsOpen() const override { return isChattingShow; }
    void Close() override { HideChatting(); }
    bool IsAboutToClose() const;  // for something beside it: it is about to close

    bool isChattingShow = false;

protected:
    void ClearEmptyWhisper();  // unless there is more than that

private:
    void OnFrame() override;
    void OnEnterClick();
    void ShowRecipients();

    void ShowRecentLines();

    double openTime = 0;
    std::size_t saveValue = 0;  // how long the text was then
    bool _wasOpen = false;
    std::string _lastSettingLine;
};
