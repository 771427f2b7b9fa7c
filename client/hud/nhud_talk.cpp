#include "client/hud/nhud_talk.h"

#include "client/core/define.h"
#include "client/core/ui/ui_button_container.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/match/game_mode.h"
#include "client/net/protocol/action_protocol.h"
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
#include "engine/ui/button.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using hud::SetText;

FIELDS(NHUDMobileChatting, NHUDChatting)
METHODS(NHUDMobileChatting, SwitchChatType)
FIELDS(NHUDMobileRadioMessage, NHUDWindow, MessageUILabels, TabButtonList, Opener)
METHODS(NHUDMobileRadioMessage, ShowAttackBtn, ShowDefenceBtn, ShowEngageBtn, InputPlayRadioSoundKey)
REGISTER_COMPONENT(NHUDMobileChatting)
REGISTER_COMPONENT(NHUDMobileRadioMessage)

// Changes between messages to the team and messages to everybody. A player without teammates always writes to
// everybody.
void NHUDMobileChatting::SwitchChatType() {
    using enum ChattingType;
    ClearEmptyWhisper();
    auto& chat = ChattingManager::Instance();
    const bool toTeam =
        chat.CurrentChattingType() != GroupMessage && ChattingManager::HasRecipients(GroupMessage);
    chat.ChangeChattingType_Command(toTeam ? GroupMessage : NormalMessage);
}

// ---- radio messages; they are numbered like eVoiceType, tab after tab ----

namespace {

constexpr int kMessagesPerTab = 5;
constexpr int kFirstMessageText = 500;  // the texts of the other messages follow
constexpr int kTooManyMessages = 515;
constexpr int kNoTab = -1;

bool HasTeammates() { return hud::LocalPlayer() && !hud::IsDeathmatch(); }

void ShowInChat(const Game3rdPlayer& speaker, int message) {
    ChattingManager::Instance().OnGetChatting_Game(speaker.strUserName, ChattingType::RadioMessage,
                                                   UILabelEx::GetString(kFirstMessageText + message));
}

void PlayVoice(const Game3rdPlayer& speaker, int message) {
    const auto voice = speaker.RadioVoices.find(static_cast<eVoiceType>(message));
    if (voice != speaker.RadioVoices.end())
        Define::SoundMgr().PlaySound(voice->second, Ref<SceneObject>(), false);
}

}  // namespace

void NHUDMobileRadioMessage::Toggle() { IsShown() ? Hide() : OnShowRadioUITab(0); }

void NHUDMobileRadioMessage::Hide() {
    _delayedHide.Stop();
    NHUDBase::Hide();
    CurState = kNoTab;
}

// Opens a tab of the list, or closes the list if that tab is open already. Without teammates, and for dead
// players, the list stays closed.
void NHUDMobileRadioMessage::ToggleTab(int tab) {
    const bool canSendMessages = HasTeammates() && !hud::IsLocalPlayerDead();
    if (canSendMessages && tab != CurState)
        OpenTab(tab);
    else
        Hide();
}

// Shows the messages of a tab for some seconds. Meanwhile, the number keys send them.
void NHUDMobileRadioMessage::OpenTab(int tab) {
    constexpr double kVisibleSeconds = 6;
    CurState = tab;
    ShowMessagesOf(tab);
    Show();
    _delayedHide.Stop();
    _delayedHide = CallLater(kVisibleSeconds, {this, &NHUDMobileRadioMessage::Hide});
    HighlightTab(tab);
}

void NHUDMobileRadioMessage::ShowMessagesOf(int tab) {
    for (int i = 0; i < static_cast<int>(MessageUILabels.size()); ++i) {
        const int textID = kFirstMessageText + tab * kMessagesPerTab + i;
        SetText(MessageUILabels[static_cast<std::size_t>(i)],
                Format("{0}. {1}", i + 1, UILabelEx::GetString(textID)));
    }
}

void NHUDMobileRadioMessage::HighlightTab(int tab) {
    for (std::size_t i = 0; i < TabButtonList.size(); ++i)
        if (TabButtonList[i]) TabButtonList[i]->SetSelect(static_cast<int>(i) == tab);
}

// Sends the radio message at this position in the open tab, and closes the list. Dead players can't send any.
void NHUDMobileRadioMessage::InputPlayRadioSoundKey(int index) {
    const auto myCharacter = hud::MyCharacter();
    const int openTab = CurState;
    if (openTab == kNoTab || !myCharacter) return;
    if (!hud::IsLocalPlayerDead()) SendMessage(*myCharacter, openTab * kMessagesPerTab + index);
    Hide();
}

// Sends the message to the team, unless the player has sent too many.
void NHUDMobileRadioMessage::SendMessage(const Game3rdPlayer& speaker, int message) {
    constexpr int Message_Answer = 3;                   // the category of all radio messages
    const bool isAllowed = CheckCanSendRadioMessage();  // also counts this attempt
    if (!isAllowed) {
        ChattingManager::Instance().OnGetChatting_Game("", ChattingType::AdminMessage,
                                                       UILabelEx::GetString(kTooManyMessages));
        return;
    }
    hud::Mode()->SendRadioMessage(Message_Answer, message);
    PlayVoice(speaker, message);
    ShowInChat(speaker, message);
}

// Unblocks radio messages three seconds after the last attempt that has started or prolonged the block.
void NHUDMobileRadioMessage::EndExpiredBlock() {
    constexpr double RADIO_PENALTY_TIME = 3;
    const bool isExpired = World::current->clock.realTime - _lastBlockedTime > RADIO_PENALTY_TIME;
    if (!IsBlocked() || !isExpired) return;
    BlockMessage = false;
    EndPair();
}

// Counts an attempt to send a radio message, in pairs: if the second comes within two seconds of the first,
// messages are blocked. Attempts during a block count, too, and can prolong it.
void NHUDMobileRadioMessage::CountAttempt() {
    constexpr double RADIO_PENALTY_CHECK_TIME = 2;
    const double now = World::current->clock.realTime;
    if (IsFirstOfPair()) return BeginPair(now);
    const bool isTooSoon = now - TimeOfFirstAttempt() <= RADIO_PENALTY_CHECK_TIME;
    if (isTooSoon)
        Block(now);
    else
        EndPair();
}

void NHUDMobileRadioMessage::BeginPair(double now) {
    SoundPlayCount = 1;
    _lastSendTime = now;
}

void NHUDMobileRadioMessage::Block(double now) {
    BlockMessage = true;
    _lastBlockedTime = now;
}

// Counts an attempt to send a radio message, and answers whether the player may send it.
bool NHUDMobileRadioMessage::CheckCanSendRadioMessage() {
    EndExpiredBlock();
    CountAttempt();
    return !IsBlocked();
}

// Closes the list when the player fires or dies, because the list would be in the way.
void NHUDMobileRadioMessage::OnUpdate() {
    const bool isAlive = hud::LocalPlayer() && !hud::IsLocalPlayerDead();
    hud::SetActive(Opener, HasTeammates());
    if (Opener) Opener->SetEnabled(isAlive);
    if (CurState == kNoTab) return;
    const auto touchControls = NHUDManager::Find<NHUDMobileInputUI>();
    const Controls& controls = Controls::Instance();
    const bool firesByMouse = controls.isCursorLocked && controls.IsHeld(keys::Mouse0);
    const bool firesByTouch = touchControls && touchControls->IsFire;
    if (firesByMouse || firesByTouch || !isAlive) Hide();
}

// Connects the three keys that open the tabs of the list of radio messages, which are short calls to
// teammates. Also subscribes to the calls of other players.
void NHUDMobileRadioMessage::AddPacketListner() {
    using enum QivInputCommand;
    for (const auto& [key, tab] : {std::pair(RadioMessageZ, 0), {RadioMessageX, 1}, {RadioMessageC, 2}})
        QivInputManager::RegKeyEvent(key, ButtonState::DOWN, {this, [this, tab] { OnShowRadioUITab(tab); }});
    Subscribe<SYNC_RADIO_MESSAGE>("SYNC_RADIO_MESSAGE", [this](const auto& push) {
        OnReceiveRadioMessage(push.charIndex, push.VoiceType());
    });
}

void NHUDMobileRadioMessage::OnReceiveRadioMessage(int charIndex, int message) {
    const auto speaker = hud::FindPlayer(charIndex);
    const bool isKnownMessage = message >= 0 && message < static_cast<int>(eVoiceType::Max);
    if (!speaker || speaker->team != hud::MyTeam() || !isKnownMessage) return;
    PlayVoice(*speaker, message);
    ShowInChat(*speaker, message);
}
