// The lobby's chat: a window with all lines, and a single line on the main page that opens it.
#pragma once

#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_contents.h"
#include "client/core/ui/ui_widgets.h"
#include "client/social/chat/chatting_manager.h"
#include "engine/ui/button.h"
#include "engine/ui/sprite.h"

class LobbyChattingUI : public UiContents {
public:
    static constexpr int MAX_CHARACTER_LENGTH = 50;  // the server takes no longer line

    engine::Ref<engine::TextInput> TextInput;
    engine::Ref<UITextListEx> _TextList;
    std::vector<engine::Ref<UIButtonContainer>> TagButton;  // what to show: usual lines, whispers, the clan's
    engine::Ref<engine::Sprite> ChattingTypeSprite;         // in the colour of the next line
    HAS_FIELDS(LobbyChattingUI)

    void OnCreated() override;
    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    bool Show() override;
    void Exit() override;

    void SendChatting();
    void OnClickFilterBtn(ChattingType type);  // shows or hides that kind of lines
    void OnClickType();                        // the next line goes to others
    void OnClick_ExitBtn();
    void OnClickReconnecting();

private:
    void OnFrame() override;
    void AddMessage(const std::string& line, ChattingType type);
    void SetChatString(const std::string& text);
    void ChooseType(bool up);
    void OnChattingTypeChange(ChattingType type);
    void ApplyFilter();

    bool NormalChattingFilter = true, WhisperChattingFilter = true, ClanChattingFilter = true;
};

class MiniChattingUI : public engine::Component {
public:
    engine::Ref<engine::Button> CallchattingButton;
    engine::Ref<engine::Label> OneLineChatting;
    HAS_FIELDS(MiniChattingUI)

private:
    void OnStart() override;
    void OnFrame() override;
    void OnClickShowChatting();
    void OnChattingRecived(const std::string& line, ChattingType type);
};
