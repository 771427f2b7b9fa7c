#include "client/hud/nhud_chatting.h"

#include <algorithm>

#include "client/core/ui/ui_widgets.h"
#include "client/data/text_ids.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_message_shower.h"
#include "client/hud/nhud_notice.h"
#include "client/login/my_info.h"
#include "client/match/game_mode.h"
#include "client/player/input/match_keys.h"
#include "client/player/input/qiv_input_manager.h"
#include "client/social/chat/chatting_manager.h"
#include "client/social/chat/lobby_chat_hub.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using hud::SetActive, hud::SetText;

FIELDS(NHUDChatting, NHUDWindow, _TextInput, _ChatArea, News, NormalVIewObject, ChattingTypeLabel,
       ChattingTypeSprite)
METHODS(NHUDChatting, SendChatting, PressButton, ClickButton, ShowChatting, HideChatting)
REGISTER_COMPONENT(NHUDChatting)

namespace {

constexpr int kPromptWithKey = 110682;  // "Write, or {0} to play on"
constexpr int kAllText = 100409;        // "All"
constexpr int kTeamText = 100441;
constexpr int kWhisperText = 100440;

// Returns the text in front of the input, which says who will read the message.
std::string RecipientName(ChattingType recipients, const std::string& whisperTarget) {
    constexpr auto kAllPlayers = ChattingType::NormalMessage, kOwnTeam = ChattingType::GroupMessage;
    switch (recipients) {
        case kAllPlayers:
            return UILabelEx::GetString(kAllText);
        case kOwnTeam:
            return UILabelEx::GetString(kTeamText);
        case ChattingType::ClanMessage:
            return UILabelEx::GetString(text_id::kClan);
        case ChattingType::WhisperMessage:  // a single player
            return whisperTarget.empty() ? UILabelEx::GetString(kWhisperText) : whisperTarget;
        default:
            return "";
    }
}

struct RecentLine {
    const std::string* text;
    double secondsLeft;  // until the line disappears
};

// Returns the lines of the last 15 seconds, the newest last. If there are more than maxCount lines, the
// oldest are left out.
std::vector<RecentLine> CollectRecentLines(const UITextListEx& chat, std::size_t maxCount) {
    constexpr double kVisibleSeconds = 15;
    std::vector<RecentLine> lines;
    for (const auto& paragraph : chat.Paragraphs()) {
        const double secondsLeft = paragraph.receivedTime + kVisibleSeconds - World::current->clock.realTime;
        if (secondsLeft <= 0) continue;
        for (const std::string& line : paragraph.lines) lines.push_back({&line, secondsLeft});
    }
    if (lines.size() > maxCount)
        lines.erase(lines.begin(), lines.end() - static_cast<std::ptrdiff_t>(maxCount));
    return lines;
}

// Shows a line that fades out at the end of its time.
void ShowRecentLine(const Ref<Label>& label, const RecentLine& line) {
    constexpr double kFadeSeconds = 0.5;
    if (!label) return;
    SetActive(label, true);
    label->text = *line.text;
    label->alpha = static_cast<float>(std::min(line.secondsLeft / kFadeSeconds, 1.0));
}

// Returns the hint in the empty input. With a keyboard, the hint also says that Enter closes the chat.
std::string InputHint() {
    if (Controls::Instance().usesTouch) return UILabelEx::GetString(text_id::kChatPrompt);
    return Format(UILabelEx::GetString(kPromptWithKey), KeyName(keys::Return));
}

}  // namespace

// Begins a match with an empty, closed chat whose messages go to everybody.
void NHUDChatting::OnInit() {
    constexpr int MAX_CHARACTER_LENGTH = 50;
    ChattingManager::Instance()._TypeChangeCall = {this, [this](ChattingType) { ShowRecipients(); }};
    GameChatHub::Connect();
    if (_ChatArea) _ChatArea->Clear();
    if (_TextInput) {
        _TextInput->maxLength = MAX_CHARACTER_LENGTH;
        _TextInput->onSubmit.Add({this, &NHUDChatting::SendChatting});
    }
    HideChatting();
    ChattingManager::Instance().ChangeChattingType_Command(ChattingType::NormalMessage);
}

void NHUDChatting::AddPacketListner() {
    QivInputManager::RegKeyEvent(QivInputCommand::Chat, ButtonState::DOWN,
                                 {this, &NHUDChatting::OnEnterClick});
}

// Empties and closes the chat. New messages go to everybody again, because in the lobby nobody would receive
// messages to the team.
void NHUDChatting::ExitWorld() {
    if (_ChatArea) _ChatArea->Clear();
    HideChatting();
    ChattingManager::Instance().ChangeChattingType_Command(ChattingType::NormalMessage);
}

void NHUDChatting::OnEnterClick() {
    const bool isAltHeld = Controls::Instance().IsHeld(keys::LeftAlt);
    if (IsShown() && !NHUDManager::instance()->CapturesKeys() && !isAltHeld) ShowChatting();
}

// Opens the chat and puts the cursor into the input.
void NHUDChatting::ShowChatting() {
    BringToFront();
    SetWidgetsVisible(true);
    if (_TextInput) {
        _TextInput->placeholder = InputHint();
        _TextInput->Focus();
    }
    openTime = World::current->clock.realTime;  // OnUpdate closes the chat if the player doesn't type
    isChattingShow = true;                      // IsOpen() returns this
}

void NHUDChatting::SetWidgetsVisible(bool isVisible) {
    SetActive(NormalVIewObject, isVisible);  // the input line
    SetActive(_ChatArea, isVisible);         // all messages of the match
}

void NHUDChatting::HideChatting() {
    if (_TextInput) _TextInput->Focus(false);
    ClearEmptyWhisper();  // removes "/w name", or the next message would go to that player only
    SetWidgetsVisible(false);
    if (_ChatArea) _ChatArea->scroll = 1;  // back to the newest line
    isChattingShow = false;
}

void NHUDChatting::AddMessage(const std::string& line, ChattingType type) {
    if (_ChatArea) _ChatArea->Add(line, static_cast<int>(type));
}

// Shows the new value of a game option as a line in the chat. If the newest line also shows a changed option,
// it is replaced, so that a value that the player changes step by step doesn't fill the chat.
void NHUDChatting::ShowSettingChange(const std::string& line) {
    if (!_ChatArea) return;
    auto& lines = _ChatArea->Paragraphs();
    if (!lines.empty() && lines.back().text == _lastSettingLine) lines.pop_back();
    _lastSettingLine = line;
    AddMessage(line, ChattingType::SystemMessage);
}

// Sends what the player has written. An empty line closes the chat.
void NHUDChatting::SendChatting() {
    const std::string message = _TextInput ? _TextInput->text : "";
    if (!ChattingManager::HasMessageText(message)) return HideChatting();
    const bool isSent = ChattingManager::Instance().SendChatting(MyInfo::Instance().NickName, message,
                                                                 ChattingManager::Match);
    if (!isSent) return;
    _TextInput->text = ChattingManager::NextInputText(message);
    if (_ChatArea) _ChatArea->scroll = 1;  // shows the message that was just sent
}

void NHUDChatting::HideRecentLines() {
    for (const auto& label : News) SetActive(label, false);
}

// Shows the newest lines while the chat is closed. Each line disappears after some seconds.
void NHUDChatting::ShowRecentLines() {
    if (!_ChatArea || IsOpen()) return HideRecentLines();
    const auto lines = CollectRecentLines(*_ChatArea, /*maxCount=*/News.size());
    for (std::size_t i = 0; i < News.size(); ++i) {
        if (i < lines.size())
            ShowRecentLine(News[i], lines[i]);
        else
            SetActive(News[i], false);
    }
}

// While the player writes, the up and down keys choose who reads the message. A name that was typed without a
// message ("/w name") is removed first, because it would override the choice.
void NHUDChatting::OnFrame() {
    ShowRecentLines();
    if (!_TextInput || !_TextInput->IsFocused()) return;
    const bool isUp = Controls::Instance().WasPressed(keys::Up);
    const bool isDown = Controls::Instance().WasPressed(keys::Down);
    if (!isUp && !isDown) return;
    ClearEmptyWhisper();
    ChattingManager::Instance().ChangeChattingType_Scroll(isUp);
}

// Closes the chat when the input has lost the focus, or when the player hasn't typed for a while.
void NHUDChatting::OnUpdate() {
    constexpr double Max_OpenTime = 15;  // seconds that the chat stays open although the player doesn't type
    if (!IsOpen() || !_TextInput) return;
    ShowRecipients();
    UpdateLastTypedTime();
    const double lastTypedTime = openTime;
    const bool isIdle = World::current->clock.realTime - lastTypedTime > Max_OpenTime;
    if (isIdle || HasLostFocus()) HideChatting();
}

// Notices by the length of the text whether the player has typed since the last update.
void NHUDChatting::UpdateLastTypedTime() {
    auto& previousTextLength = saveValue;
    const std::size_t textLength = _TextInput->text.size();
    if (textLength == previousTextLength) return;
    previousTextLength = textLength;
    openTime = World::current->clock.realTime;
}

bool NHUDChatting::HasLostFocus() const { return IsOpen() && _TextInput && !_TextInput->IsFocused(); }

void NHUDChatting::ClearEmptyWhisper() {
    if (_TextInput) _TextInput->text = ChattingManager::RemoveEmptyWhisper(_TextInput->text);
    ShowRecipients();
}

// Shows who will read the message: the player named in the message ("/w name"), or else the recipients chosen
// before.
void NHUDChatting::ShowRecipients() {
    const auto& chat = ChattingManager::Instance();
    const std::string targetInText = _TextInput ? ChattingManager::ParseWhisperTarget(_TextInput->text) : "";
    const bool isWhisperInText = !targetInText.empty();
    const ChattingType recipients =
        isWhisperInText ? ChattingType::WhisperMessage : chat.CurrentChattingType();
    const std::string whisperTarget = isWhisperInText ? targetInText : chat.GetWhisperTarget();
    SetText(ChattingTypeLabel, RecipientName(recipients, whisperTarget));
    if (const auto colour = ParseColour(ChattingManager::ColourOf(recipients)))
        hud::SetColour(ChattingTypeSprite, *colour);
}
