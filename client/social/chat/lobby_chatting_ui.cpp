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

// ---- the window ----

void LobbyChattingUI::OnCreated() {
    _TextList->history = ChattingManager::MAX_HISTORY;
    _TextList->Clear();
    TextInput->limit = MAX_CHARACTER_LENGTH;
    TextInput->onSubmit.Add({this, &LobbyChattingUI::SendChatting});
}

void LobbyChattingUI::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
    auto& chat = ChattingManager::Instance();
    SetChatString(chat.draft.empty() ? ChattingManager::WithoutEmptyWhisper(TextInput->text)
                                     : std::exchange(chat.draft, {}));
    chat._TypeChangeCall = {this, &LobbyChattingUI::OnChattingTypeChange};
    chat.SetLobbyCallback({this, &LobbyChattingUI::AddMessage});
    chat.ResumeChattingType();
}

bool LobbyChattingUI::Show() {
    const bool begins = UiContents::Show();
    TagButton[0]->SetText(GameRoom::currentRoomInfo().RN > 0 ? 110319
                                                             : text_id::kLobby);  // who hears such lines
    TagButton[0]->SetSelect(NormalChattingFilter);
    _TextList->scroll = 1;  // the newest lines first
    for (std::size_t i = 1; i < TagButton.size(); ++i) TagButton[i]->SetEnable(false, false);
    ApplyFilter();
    if (!Controls::Instance().usesTouch) TextInput->Focus();  // a phone's keyboard would cover the lines
    return begins;
}

void LobbyChattingUI::Exit() {
    auto& chat = ChattingManager::Instance();
    chat._TypeChangeCall = {};
    chat.SetLobbyCallback({});
    TextInput->Focus(false);
    UiContents::Exit();
}

void LobbyChattingUI::OnFrame() {
    if (!TextInput->Focused()) return;
    const Controls& controls = Controls::Instance();
    if (controls.Pressed(keys::Up)) ChooseType(true);
    if (controls.Pressed(keys::Down)) ChooseType(false);
}

void LobbyChattingUI::SendChatting() {
    const std::string line = TextInput->text;
    if (!ChattingManager::HasMessageText(line)) return;
    _TextList->scroll = 1;  // he sees what he said
    if (ChattingManager::Instance().SendChatting(MyInfo::Instance().NickName, line, ChattingManager::Lobby))
        SetChatString(ChattingManager::NextInputText(line));
}

void LobbyChattingUI::SetChatString(const std::string& text) {
    TextInput->text = text;
    TextInput->selectAll = false;  // the player writes on behind it
}

void LobbyChattingUI::AddMessage(const std::string& line, ChattingType type) {
    _TextList->Add(line, static_cast<int>(type));
}

void LobbyChattingUI::OnChattingTypeChange(ChattingType type) {
    if (ChattingTypeSprite) ChattingTypeSprite->colour = *ParseColour(ChattingManager::ColourOf(type));
    TextInput->hint = UILabelEx::GetString(type == ChattingType::GroupMessage     ? 110321
                                           : type == ChattingType::ClanMessage    ? 110322
                                           : type == ChattingType::WhisperMessage ? 110323
                                                                                  : text_id::kChatPrompt);
}

void LobbyChattingUI::OnClickFilterBtn(ChattingType type) {
    const auto flip = [&](ChattingType of, bool& shown, std::size_t button) {
        if (type == of) TagButton[button]->SetSelect(shown = !shown);
    };
    flip(ChattingType::NormalMessage, NormalChattingFilter, 0);
    flip(ChattingType::WhisperMessage, WhisperChattingFilter, 1);
    flip(ChattingType::ClanMessage, ClanChattingFilter, 2);
    ApplyFilter();
}

void LobbyChattingUI::ApplyFilter() {
    std::vector<int> hidden;
    const auto hide = [&](ChattingType type, bool shown) {
        if (!shown) hidden.push_back(static_cast<int>(type));
    };
    hide(ChattingType::WhisperMessage, WhisperChattingFilter);
    hide(ChattingType::NormalMessage, NormalChattingFilter);
    hide(ChattingType::LobbyMessage, NormalChattingFilter);
    hide(ChattingType::ClanMessage, ClanChattingFilter);
    _TextList->SetFilter(std::move(hidden));
}

void LobbyChattingUI::OnClickType() { ChooseType(true); }

void LobbyChattingUI::ChooseType(bool up) {
    SetChatString(ChattingManager::WithoutEmptyWhisper(TextInput->text));
    ChattingManager::Instance().ChangeChattingType_Scroll(up);
}

void LobbyChattingUI::OnClick_ExitBtn() { LobbyScene::instance()->CloseContentsByContentsKey(contentsKey); }

void LobbyChattingUI::OnClickReconnecting() {
    auto& chat = ChattingManager::Instance();
    if (chat.State() == ChattingManager::eState::eDisable) chat.ConnectChat_Lobby();
}

// ---- the line ----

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

// It runs only while the line can be seen: he may be in the shop.
void MiniChattingUI::OnFrame() {
    auto& chat = ChattingManager::Instance();
    if (chat.whisperSecondsLeft <= 0) return;
    chat.whisperSecondsLeft -= World::current->clock.visualDelta;
    OneLineChatting->text = chat.whisperSecondsLeft > 0 ? chat.whisper : chat.NewestLine();
}
