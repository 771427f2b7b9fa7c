#include "client/social/chat/lobby_chatting_ui.h"

#include "client/data/text_ids.h"
#include "client/lobby/lobby_scene.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(LobbyChattingUI, UiContents, TextInput, _TextList, TagButton, ChattingTypeSprite)
METHODS(LobbyChattingUI, SendChatting, OnClickFilterBtn, OnClickType, OnClick_ExitBtn, OnClickReconnecting)
REGISTER_COMPONENT(LobbyChattingUI)
FIELDS(MiniChattingUI, void, CallchattingButton, OneLineChatting)
REGISTER_COMPONENT(MiniChattingUI)

namespace {

constexpr int kRoomTab = 110319;        // "Room"
constexpr int kWriteToTeam = 110321;    // "Write to your team"
constexpr int kWriteToClan = 110322;    // "Write to your clan"
constexpr int kWriteToPlayer = 110323;  // "Write to one player: /w name text"

enum FilterButton : std::size_t { kNormalButton, kWhisperButton, kClanButton };  // indexes in TagButton

// The hint of an empty input.
int InputHint(ChattingType type) {
    switch (type) {
        case ChattingType::GroupMessage:
            return kWriteToTeam;
        case ChattingType::ClanMessage:
            return kWriteToClan;
        case ChattingType::WhisperMessage:
            return kWriteToPlayer;
        default:
            return text_id::kChatPrompt;
    }
}

}  // namespace

// ---- the window ----

void LobbyChattingUI::OnCreated() {
    _TextList->maxParagraphs = ChattingManager::MAX_HISTORY;
    _TextList->Clear();
    TextInput->maxLength = MAX_CHARACTER_LENGTH;
    TextInput->onSubmit.Add({this, &LobbyChattingUI::SendChatting});
}

// The input starts with a text that another page has prepared, like "/w Kim ", or keeps what the player has
// written before.
void LobbyChattingUI::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
    auto& chat = ChattingManager::Instance();
    if (chat.draft.empty())
        SetChatString(ChattingManager::RemoveEmptyWhisper(TextInput->text));
    else
        SetChatString(std::exchange(chat.draft, {}));
    chat._TypeChangeCall = {this, &LobbyChattingUI::OnChattingTypeChange};
    chat.SetLobbyCallback({this, &LobbyChattingUI::AddMessage});
    chat.ResumeChattingType();
}

// Opens the window at the newest lines.
bool LobbyChattingUI::Show() {
    const bool isShown = UiContents::Show();
    ShowFilterButtons();
    _TextList->scroll = 1;  // to the newest lines
    ApplyFilter();
    if (!Controls::Instance().usesTouch)
        TextInput->Focus();  // on a phone, the keyboard would cover the lines
    return isShown;
}

// The first button hides and shows the lines to everybody, in the lobby or in the player's room. The other
// two only tell that there are also whispers and clan lines, and can't be clicked.
void LobbyChattingUI::ShowFilterButtons() {
    const int roomNumber = GameRoom::currentRoomInfo().Number();
    const bool isInRoom = roomNumber > 0;
    TagButton[kNormalButton]->SetText(isInRoom ? kRoomTab : text_id::kLobby);
    TagButton[kNormalButton]->SetSelect(/*isSelected=*/NormalChattingFilter);
    for (const FilterButton button : {kWhisperButton, kClanButton})
        TagButton[button]->SetEnable(/*enable=*/false, /*select=*/false);
}

void LobbyChattingUI::Exit() {
    auto& chat = ChattingManager::Instance();
    chat._TypeChangeCall = {};
    chat.SetLobbyCallback({});
    TextInput->Focus(false);
    UiContents::Exit();
}

void LobbyChattingUI::OnFrame() {
    if (!TextInput->IsFocused()) return;
    const Controls& controls = Controls::Instance();
    if (controls.WasPressed(keys::Up)) SelectNextType(true);
    if (controls.WasPressed(keys::Down)) SelectNextType(false);
}

// Sends the written line. The input keeps its text if the line wasn't sent.
void LobbyChattingUI::SendChatting() {
    const std::string line = TextInput->text;
    if (!ChattingManager::HasMessageText(line)) return;
    _TextList->scroll = 1;  // to the player's new line
    if (ChattingManager::Instance().SendChatting(MyInfo::Instance().NickName, line, ChattingManager::Lobby))
        SetChatString(ChattingManager::NextInputText(line));
}

void LobbyChattingUI::SetChatString(const std::string& text) {
    TextInput->text = text;
    TextInput->selectAll = false;  // typing continues behind the text
}

void LobbyChattingUI::AddMessage(const std::string& line, ChattingType type) {
    _TextList->Add(line, static_cast<int>(type));
}

void LobbyChattingUI::OnChattingTypeChange(ChattingType type) {
    if (ChattingTypeSprite) ChattingTypeSprite->colour = *ParseColour(ChattingManager::ColourOf(type));
    TextInput->placeholder = UILabelEx::GetString(InputHint(type));
}

// Shows or hides all lines of a type. The button of a visible type is highlighted.
void LobbyChattingUI::OnClickFilterBtn(ChattingType type) {
    const auto toggle = [&](bool& isVisible, FilterButton button) {
        isVisible = !isVisible;
        TagButton[button]->SetSelect(isVisible);
    };
    if (type == ChattingType::NormalMessage) toggle(NormalChattingFilter, kNormalButton);
    if (type == ChattingType::WhisperMessage) toggle(WhisperChattingFilter, kWhisperButton);
    if (type == ChattingType::ClanMessage) toggle(ClanChattingFilter, kClanButton);
    ApplyFilter();
}

// Hides the lines of all types whose filter button is off.
void LobbyChattingUI::ApplyFilter() {
    std::vector<int> hiddenTypes;
    const auto addIfHidden = [&](ChattingType type, bool isVisible) {
        if (!isVisible) hiddenTypes.push_back(static_cast<int>(type));
    };
    addIfHidden(ChattingType::WhisperMessage, WhisperChattingFilter);
    addIfHidden(ChattingType::NormalMessage, NormalChattingFilter);
    addIfHidden(ChattingType::LobbyMessage, NormalChattingFilter);
    addIfHidden(ChattingType::ClanMessage, ClanChattingFilter);
    _TextList->SetFilter(std::move(hiddenTypes));
}

void LobbyChattingUI::OnClickType() { SelectNextType(true); }

void LobbyChattingUI::SelectNextType(bool up) {
    SetChatString(ChattingManager::RemoveEmptyWhisper(TextInput->text));
    ChattingManager::Instance().ChangeChattingType_Scroll(up);
}

void LobbyChattingUI::OnClick_ExitBtn() { LobbyScene::instance()->CloseContentsByContentsKey(contentsKey); }

void LobbyChattingUI::OnClickReconnecting() {
    auto& chat = ChattingManager::Instance();
    if (chat.State() == ChattingManager::eState::eDisable) chat.ConnectChat_Lobby();
}

// ---- the button with the newest line ----

void MiniChattingUI::OnStart() {
    CallchattingButton->onClick.Add({this, &MiniChattingUI::OnClickShowChatting});
    auto& chat = ChattingManager::Instance();
    OneLineChatting->text = chat.NewestLine();
    chat._OnTextcallBackList.Add({this, &MiniChattingUI::OnChattingRecived});
}

void MiniChattingUI::OnClickShowChatting() {
    const auto lobby = LobbyScene::instance();
    if (!lobby->IsOpenPopupContent(eLoadContents::chatting))
        lobby->LoadContents_popup(eLoadContents::chatting, "");
}

void MiniChattingUI::OnChattingRecived(const std::string& line, ChattingType) {
    OneLineChatting->text = line;
}

// Shows the last whisper for some seconds, and the newest line afterwards. The seconds only count while the
// button is visible, so that the player doesn't miss a whisper on another page.
void MiniChattingUI::OnFrame() {
    auto& chat = ChattingManager::Instance();
    if (chat.whisperSecondsLeft <= 0) return;
    chat.whisperSecondsLeft -= World::current->clock.visualDeltaTime;
    OneLineChatting->text = chat.whisperSecondsLeft > 0 ? chat.whisper : chat.NewestLine();
}
