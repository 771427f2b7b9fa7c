#include "client/hud/nhud_talk.h"

#include "client/core/define.h"
#include "client/core/etc.h"
#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_widgets.h"
#include "client/data/tables/game_data.h"
#include "client/hud/nhud_game_menu.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_match.h"
#include "client/hud/nhud_message_shower.h"
#include "client/hud/nhud_notice.h"
#include "client/login/my_info.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/net/protocol/game_protocol.h"
#include "client/player/game_player.h"
#include "client/player/input/qiv_input_manager.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/social/chat/chatting_manager.h"
#include "client/social/chat/lobby_chat_hub.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"
#include "engine/ui/sprite.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using hud::Switch, hud::Write;

FIELDS(NHUDChatting, NHUDBase, _TextInput, _ChatArea, NormalVIewObject, ChattingTypeLabel, ChattingTypeSprite)
METHODS(NHUDChatting, SendChatting, ShowChatting, HideChatting)
FIELDS(NHUDMobileChatting, NHUDChatting)
METHODS(NHUDMobileChatting, SwitchChatType)
FIELDS(NHUDMessageShower, NHUDBase, MessageLabel)
FIELDS(NHUDNotice, NHUDBase, _timeCount)
FIELDS(NHUDMobileRadioMessage, NHUDBase, MessageUILabels, TabButtonList)
METHODS(NHUDMobileRadioMessage, ShowAttackBtn, ShowDefenceBtn, ShowEngageBtn, InputPlayRadioSoundKey)
REGISTER_COMPONENT(NHUDChatting)
REGISTER_COMPONENT(NHUDMobileChatting)
REGISTER_COMPONENT(NHUDMessageShower)
REGISTER_COMPONENT(NHUDNotice)
REGISTER_COMPONENT(NHUDMobileRadioMessage)

// ---- the chat ----

void NHUDChatting::OnInit() {
    constexpr int MAX_CHARACTER_LENGTH = 50;
    ChattingManager::Instance()._TypeChangeCall = {this, &NHUDChatting::OnChattingTypeChange};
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

// Sending is the input's affair once the box is open.
void NHUDChatting::OnEnterClick() {
    const auto menu = NHUDManager::Find<NHUDGameMenu>();
    if (std::exchange(_closedByEnter, false) || isChattingShow || Controls::Now().Held(keys::LeftAlt) ||
        (menu && menu->show))
        return;
    ShowChatting();
}

void NHUDChatting::SetHeight(float height) {
    if (!_ChatArea || !_ChatArea->label) return;
    _ChatArea->label->size.y = height;
    _ChatArea->SetFilter(_ChatArea->FilterList);  // other lines have room
}

void NHUDChatting::ShowChatting() {
    QivCursor::SetVisible(true);
    Switch(NormalVIewObject, true);
    if (_TextInput) _TextInput->Focus();
    SetHeight(200);
    openTime = World::now->clock.real;
    isChattingShow = true;
}

void NHUDChatting::HideChatting() {
    if (_TextInput) _TextInput->Focus(false);
    Switch(NormalVIewObject, false);
    SetHeight(64);
    if (std::exchange(isChattingShow, false)) QivCursor::SetVisible(GameCameraManager::isObserverTeam());
}

void NHUDChatting::AddMessage(const std::string& line, ChattingType type) {
    _lastLine = World::now->clock.real;
    Switch(_ChatArea, true);
    if (_ChatArea) _ChatArea->Add(line, static_cast<int>(type));
}

void NHUDChatting::SendChatting() {
    const std::string line = _TextInput ? std::exchange(_TextInput->text, "") : "";
    _closedByEnter = true;
    HideChatting();
    if (line.empty()) return;
    ChattingManager::Instance().SendChatting(MyInfo::Instance().NickName, line, ChattingManager::Match);
}

void NHUDChatting::OnFrame() {
    if (!_TextInput || !_TextInput->Focused()) return;
    const Controls& controls = Controls::Now();
    if (controls.Pressed(keys::Up)) ChattingManager::Instance().ChangeChattingType_Scroll(true);
    if (controls.Pressed(keys::Down)) ChattingManager::Instance().ChangeChattingType_Scroll(false);
}

void NHUDChatting::OnUpdate() {
    constexpr double Max_OpenTime = 15;  // seconds without a letter
    constexpr double kRead = 15;         // seconds, until a line has been read
    _closedByEnter = false;
    const double now = World::now->clock.real;
    Switch(_ChatArea, isChattingShow || now - _lastLine < kRead);
    if (!isChattingShow || !_TextInput) return;
    if (std::exchange(saveValue, _TextInput->text.size()) != _TextInput->text.size()) openTime = now;
    if (now - openTime > Max_OpenTime || !_TextInput->Focused()) HideChatting();
}

void NHUDChatting::OnChattingTypeChange(ChattingType type) {
    const auto& whispered = ChattingManager::Instance().GetWhisperTarget();
    const auto name = [&]() -> std::string {
        switch (type) {
            case ChattingType::NormalMessage:
                return UILabelEx::GetString(100409);
            case ChattingType::GroupMessage:
                return UILabelEx::GetString(100441);
            case ChattingType::ClanMessage:
                return UILabelEx::GetString(100408);
            case ChattingType::WhisperMessage:
                return whispered.empty() ? UILabelEx::GetString(100440) : whispered;
            default:
                return "";
        }
    };
    Write(ChattingTypeLabel, name());
    if (const auto colour = ColourOf(ChattingManager::ColourOf(type)))
        hud::Paint(ChattingTypeSprite, *colour);
}

void NHUDMobileChatting::SwitchChatType() {
    auto& chat = ChattingManager::Instance();
    chat.ChangeChattingType_Command(chat.CurrentChattingType() == ChattingType::GroupMessage
                                        ? ChattingType::NormalMessage
                                        : ChattingType::GroupMessage);
}

void NHUDMobileChatting::ShowChatting() { NHUDChatting::ShowChatting(); }
void NHUDMobileChatting::HideChatting() { NHUDChatting::HideChatting(); }

// ---- the line in the middle ----

void NHUDMessageShower::ShowMessage(const std::string& message, float seconds) {
    MessageCo.Stop();
    Write(MessageLabel, message);
    Show();
    if (seconds > 0) MessageCo = CallLater(seconds, {this, &NHUDMessageShower::HIdeMessage});
}

void NHUDMessageShower::HIdeMessage() {
    MessageCo.Stop();
    Hide();
}

void NHUDNotice::SetTimeCount(const std::string& time) {
    if (UiRoot && UiRoot->Active()) Write(_timeCount, time);
}

void NHUDNotice::Hide() {
    Write(_timeCount, "05:00");
    NHUDBase::Hide();
}

// ---- calls: eVoiceType has their order, five a tab; their texts begin at 500 ----

namespace {

constexpr int kCallsOfTab = 5, kFirstText = 500;

void SayInChat(const Game3rdPlayer& speaker, int call) {
    ChattingManager::Instance().OnGetChatting_Game(speaker.strUserName, ChattingType::RadioMessage,
                                                   UILabelEx::GetString(kFirstText + call));
}

void PlayCall(const Game3rdPlayer& speaker, int call) {
    const auto voice = speaker.RadioVoices.find(static_cast<eVoiceType>(call));
    if (voice != speaker.RadioVoices.end())
        Define::SoundMgr().PlaySound(voice->second, Ref<SceneObject>(), false);
}

}  // namespace

void NHUDMobileRadioMessage::Toggle() { UiRoot && UiRoot->SwitchedOn() ? Hide() : OnShowRadioUITab(0); }

void NHUDMobileRadioMessage::Hide() {
    NHUDBase::Hide();
    CurState = -1;
}

void NHUDMobileRadioMessage::OnShowRadioUITab(int idx) {
    if (!hud::Me() || hud::Me()->GetDeadState() || idx == CurState) return Hide();
    CurState = idx;
    for (int i = 0; i < static_cast<int>(MessageUILabels.size()); ++i)
        Write(MessageUILabels[static_cast<std::size_t>(i)],
              Format("{0}. {1}", i + 1, UILabelEx::GetString(kFirstText + idx * kCallsOfTab + i)));
    Show();
    for (std::size_t i = 0; i < TabButtonList.size(); ++i)
        if (TabButtonList[i]) TabButtonList[i]->SetSelect(static_cast<int>(i) == idx);
}

void NHUDMobileRadioMessage::InputPlayRadioSoundKey(int inputNum) {
    const auto mine = hud::MyRecord();
    if (CurState == -1 || !mine) return;
    const int call = CurState * kCallsOfTab + inputNum;
    if (!hud::Me()->GetDeadState()) {
        if (CheckCanSendRadioMessage()) {
            constexpr int Message_Answer = 3;
            hud::Mode()->SendRadioMessage(Message_Answer, call);
            PlayCall(*mine, call);
            SayInChat(*mine, call);
        } else {
            ChattingManager::Instance().OnGetChatting_Game("", ChattingType::AdminMessage,
                                                           UILabelEx::GetString(515));
        }
    }
    Hide();
}

// Two calls within two seconds are too many: then none goes out for three.
bool NHUDMobileRadioMessage::CheckCanSendRadioMessage() {
    constexpr double RADIO_PENALTY_CHECK_TIME = 2, RADIO_PENALTY_TIME = 3;
    const double now = World::now->clock.real;
    if (BlockMessage && now - _lastBlockedTime > RADIO_PENALTY_TIME) BlockMessage = false, SoundPlayCount = 0;
    if (SoundPlayCount++ == 0) {
        _lastSendTime = now;
    } else if (now - _lastSendTime <= RADIO_PENALTY_CHECK_TIME) {
        BlockMessage = true;
        _lastBlockedTime = now;
    } else {
        SoundPlayCount = 0;
    }
    return !BlockMessage;
}

void NHUDMobileRadioMessage::AddPacketListner() {
    using enum QivInputCommand;
    for (const auto& [key, tab] : {std::pair(RadioMessageZ, 0), {RadioMessageX, 1}, {RadioMessageC, 2}})
        QivInputManager::RegKeyEvent(key, ButtonState::DOWN, {this, [this, tab] { OnShowRadioUITab(tab); }});
    AddListner("SYNC_RADIO_MESSAGE",
               hud::Reads<SYNC_RADIO_MESSAGE>(this, [this](const SYNC_RADIO_MESSAGE& push) {
                   OnReceiveRadioMessage(push.charIndex, push.VT);
               }));
}

void NHUDMobileRadioMessage::OnReceiveRadioMessage(int charIndex, int call) {
    const auto speaker = hud::Player(charIndex);
    if (!speaker || speaker->team != hud::MyTeam() || call < 0 || call >= static_cast<int>(eVoiceType::Max))
        return;
    PlayCall(*speaker, call);
    SayInChat(*speaker, call);
}
