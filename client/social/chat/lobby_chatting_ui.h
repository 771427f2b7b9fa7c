// The lobby chat: a window with all lines and an input, and a button on the lobby's main page that shows the
// newest line and opens the window.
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
    static constexpr int MAX_CHARACTER_LENGTH = 50;  // the server refuses longer lines

    engine::Ref<engine::TextInput> TextInput;
    engine::Ref<UITextListEx> _TextList;
    std::vector<engine::Ref<UIButtonContainer>> TagButton;  // filters: normal lines, whispers, clan lines
    engine::Ref<engine::Sprite> ChattingTypeSprite;         // has the colour of the selected chat type
    HAS_FIELDS(LobbyChattingUI)

    void OnCreated() override;
    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    bool Show() override;
    void Exit() override;

    void SendChatting();
    void OnClickFilterBtn(ChattingType type);  // shows or hides lines of this type
    void OnClickType();                        // selects the next chat type, like team or clan
    void OnClick_ExitBtn();
    void OnClickReconnecting();

private:
    void OnFrame() override;
    void AddMessage(const std::string& line, ChattingType type);
    void SetChatString(const std::string& text);
    void SelectNextType(bool up);
    void OnChattingTypeChange(ChattingType type);
    void ShowFilterButtons();
    void ApplyFilter();

    // Whether normal lines, whispers and clan lines are shown.
    bool NormalChattingFilter = true, WhisperChattingFilter = true, ClanChattingFilter = true;
};

// The lobby's button that shows the newest line of the chat and opens the chat window.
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
