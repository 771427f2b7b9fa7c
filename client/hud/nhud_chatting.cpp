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

void NHUDChatting::OnInit() {
    constexpr int MAX_CHARACTER_LENGTH = 50;
    ChattingManager::Instance()._TypeChangeCall = {this, [this](ChattingType) { ShowRecipients(); }};
    GameChatHub::Connect();
    if (_ChatArea) _ChatArea->Clear();
    if (_TextInput) {
        _TextInput->limit = MAX_CHARACTER_LENGTH;
        _TextInput->onSubmit.Add({this, &NHUDChatting::SendChatting});
    }
    HideChatting();
    ChattingManager::Instance().ChangeChattingType_Command(ChattingType::NormalMessage);
}

void NHUDChatting::AddPacketListner() {
    QivInputManager::RegKeyEvent(QivInputCommand::Chat, ButtonState::DOWN,
                                 {this, &NHUDChatting::OnEnterClick});
}

// What was meant for the team would reach nobody in the lobby.
void NHUDChatting::ExitWorld() {
    if (_ChatArea) _ChatArea->Clear();
    HideChatting();
    ChattingManager::Instance().ChangeChattingType_Command(ChattingType::NormalMessage);
}

void NHUDChatting::OnEnterClick() {
    if (IsShown() && !NHUDManager::instance()->CapturesKeys() && !Controls::Instance().Held(keys::LeftAlt))
        ShowChatting();
}

void NHUDChatting::ShowChatting() {
    BringToFront();
    SetActive(NormalVIewObject, true);
    SetActive(_ChatArea, true);
    if (_TextInput) {
        constexpr int kWrite = 110318, kWriteOrGoOn = 110682;
        _TextInput->hint = Controls::Instance().usesTouch
                               ? UILabelEx::GetString(kWrite)
                               : Format(UILabelEx::GetString(kWriteOrGoOn),
                                        KeyName(keys::Return));  // on an empty line
        _TextInput->Focus();
    }
    openTime = World::current->clock.realTime;
    isChattingShow = true;
}

void NHUDChatting::HideChatting() {
    if (_TextInput) _TextInput->Focus(false);
    ClearEmptyWhisper();  // the next line may be for all
    SetActive(NormalVIewObject, false);
    SetActive(_ChatArea, false);
    if (_ChatArea) _ChatArea->scroll = 1;  // however far back he has read
    isChattingShow = false;
}

void NHUDChatting::AddMessage(const std::string& line, ChattingType type) {
    if (_ChatArea) _ChatArea->Add(line, static_cast<int>(type));
}

void NHUDChatting::ShowSettingChange(const std::string& line) {
    if (!_ChatArea) return;
    auto& lines = _ChatArea->Paragraphs();
    if (!lines.empty() && lines.back().text == _lastSettingLine) lines.pop_back();
    _lastSettingLine = line;
    AddMessage(line, ChattingType::SystemMessage);
}

void NHUDChatting::SendChatting() {
    const std::string line = _TextInput ? _TextInput->text : "";
    if (!ChattingManager::HasMessageText(line)) return HideChatting();
    if (!ChattingManager::Instance().SendChatting(MyInfo::Instance().NickName, line, ChattingManager::Match))
        return;
    _TextInput->text = ChattingManager::NextInputText(line);
    if (_ChatArea) _ChatArea->scroll = 1;  // he sees what he said
}

// Each line stays as long as it takes to read it, whatever comes after it.
void NHUDChatting::ShowRecentLines() {
    constexpr double kRead = 15, kFade = 0.5;                  // seconds
    std::vector<std::pair<const std::string*, double>> lines;  // and how long they stay
    if (_ChatArea && !isChattingShow)
        for (const auto& said : _ChatArea->Paragraphs())
            if (const double left = said.at + kRead - World::current->clock.realTime; left > 0)
                for (const std::string& line : said.lines) lines.emplace_back(&line, left);
    if (lines.size() > News.size()) lines.erase(lines.begin(), lines.end() - std::ssize(News));
    for (std::size_t i = 0; i < News.size(); ++i) {
        SetActive(News[i], i < lines.size());
        if (!News[i] || i >= lines.size()) continue;
        News[i]->text = *lines[i].first;
        News[i]->alpha = static_cast<float>(std::min(lines[i].second / kFade, 1.0));
    }
}

void NHUDChatting::OnFrame() {
    ShowRecentLines();
    if (!_TextInput || !_TextInput->Focused()) return;
    const Controls& controls = Controls::Instance();
    const bool up = controls.Pressed(keys::Up);
    if (!up && !controls.Pressed(keys::Down)) return;
    ClearEmptyWhisper();
    ChattingManager::Instance().ChangeChattingType_Scroll(up);
}

void NHUDChatting::OnUpdate() {
    constexpr double Max_OpenTime = 15;  // seconds without a letter
    const double now = World::current->clock.realTime;
    if (!isChattingShow || !_TextInput) return;
    ShowRecipients();
    if (std::exchange(saveValue, _TextInput->text.size()) != _TextInput->text.size()) openTime = now;
    if (now - openTime > Max_OpenTime || IsAboutToClose()) HideChatting();
}

bool NHUDChatting::IsAboutToClose() const { return isChattingShow && _TextInput && !_TextInput->Focused(); }

void NHUDChatting::ClearEmptyWhisper() {
    if (_TextInput) _TextInput->text = ChattingManager::WithoutEmptyWhisper(_TextInput->text);
    ShowRecipients();
}

// Whom the line itself names, before all others.
void NHUDChatting::ShowRecipients() {
    const auto& chat = ChattingManager::Instance();
    const std::string named = _TextInput ? ChattingManager::ParseWhisperTarget(_TextInput->text) : "";
    const std::string& whispered = named.empty() ? chat.GetWhisperTarget() : named;
    const ChattingType type = named.empty() ? chat.CurrentChattingType() : ChattingType::WhisperMessage;
    const auto name = [&]() -> std::string {
        switch (type) {
            case ChattingType::NormalMessage:
                return UILabelEx::GetString(100409);
            case ChattingType::GroupMessage:
                return UILabelEx::GetString(100441);
            case ChattingType::ClanMessage:
                return UILabelEx::GetString(text_id::kClan);
            case ChattingType::WhisperMessage:
                return whispered.empty() ? UILabelEx::GetString(100440) : whispered;
            default:
                return "";
        }
    };
    SetText(ChattingTypeLabel, name());
    if (const auto colour = ParseColour(ChattingManager::ColourOf(type)))
        hud::SetColour(ChattingTypeSprite, *colour);
}
