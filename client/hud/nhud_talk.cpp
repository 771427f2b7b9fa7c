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

void NHUDMobileChatting::SwitchChatType() {
    using enum ChattingType;
    ClearEmptyWhisper();
    auto& chat = ChattingManager::Instance();
    const bool toTeam =
        chat.CurrentChattingType() != GroupMessage && ChattingManager::HasRecipients(GroupMessage);
    chat.ChangeChattingType_Command(toTeam ? GroupMessage : NormalMessage);
}

// ---- calls: eVoiceType has their order, five a tab; their texts begin at 500 ----

namespace {

constexpr int kCallsOfTab = 5, kFirstText = 500;

bool HasTeammates() { return hud::LocalPlayer() && !hud::DeathmatchMode(); }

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

void NHUDMobileRadioMessage::Toggle() { IsShown() ? Hide() : OnShowRadioUITab(0); }

void NHUDMobileRadioMessage::Hide() {
    _forgotten.Stop();
    NHUDBase::Hide();
    CurState = -1;
}

void NHUDMobileRadioMessage::OnShowRadioUITab(int idx) {
    if (!HasTeammates() || hud::LocalPlayer()->GetDeadState() || idx == CurState) return Hide();
    CurState = idx;
    for (int i = 0; i < static_cast<int>(MessageUILabels.size()); ++i)
        SetText(MessageUILabels[static_cast<std::size_t>(i)],
                Format("{0}. {1}", i + 1, UILabelEx::GetString(kFirstText + idx * kCallsOfTab + i)));
    Show();
    constexpr double kChooses = 6;  // seconds; then he wants his weapons' keys back
    _forgotten.Stop();
    _forgotten = CallLater(kChooses, {this, &NHUDMobileRadioMessage::Hide});
    for (std::size_t i = 0; i < TabButtonList.size(); ++i)
        if (TabButtonList[i]) TabButtonList[i]->SetSelect(static_cast<int>(i) == idx);
}

void NHUDMobileRadioMessage::InputPlayRadioSoundKey(int inputNum) {
    const auto mine = hud::My3rdPlayer();
    if (CurState == -1 || !mine) return;
    const int call = CurState * kCallsOfTab + inputNum;
    if (!hud::LocalPlayer()->GetDeadState()) {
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
    const double now = World::current->clock.realTime;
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

// Who fires has something else in mind, and who falls reads by whom.
void NHUDMobileRadioMessage::OnUpdate() {
    const bool lives = hud::LocalPlayer() && !hud::LocalPlayer()->GetDeadState();
    hud::SetActive(Opener, HasTeammates());
    if (Opener) Opener->SetEnabled(lives);
    if (CurState == -1) return;
    const auto thumbs = NHUDManager::Find<NHUDMobileInputUI>();
    const Controls& hands = Controls::Instance();
    const bool fires = (hands.isCursorLocked && hands.Held(keys::Mouse0)) || (thumbs && thumbs->IsFire);
    if (fires || !lives) Hide();
}

void NHUDMobileRadioMessage::AddPacketListner() {
    using enum QivInputCommand;
    for (const auto& [key, tab] : {std::pair(RadioMessageZ, 0), {RadioMessageX, 1}, {RadioMessageC, 2}})
        QivInputManager::RegKeyEvent(key, ButtonState::DOWN, {this, [this, tab] { OnShowRadioUITab(tab); }});
    AddListner("SYNC_RADIO_MESSAGE",
               hud::MakePushHandler<SYNC_RADIO_MESSAGE>(this, [this](const SYNC_RADIO_MESSAGE& push) {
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
