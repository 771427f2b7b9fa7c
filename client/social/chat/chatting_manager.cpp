#include "client/social/chat/chatting_manager.h"

#include <algorithm>
#include <array>
#include <utility>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/data/text_filter.h"
#include "client/data/text_ids.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/match/match_events.h"
#include "client/net/protocol/chat_protocol.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/social/chat/lobby_chat_hub.h"
#include "client/social/clan/my_clan_info.h"
#include "engine/core/text.h"
#include "engine/scene/world.h"
#include "engine/ui/markup.h"

using QivServerCommon::ChatProtocol::ChatLimit;

namespace {

constexpr std::string_view kWhisper = "/w ";

// With capitals, too: what is meant for one must not reach all.
bool Whispers(const std::string& line) { return line.starts_with(kWhisper) || line.starts_with("/W "); }

bool IsInRoom() {
    const int room = GameRoom::currentRoomInfo().RN;
    return room != 0 && room != -1;
}

// Where everybody fights for himself, only those who watch belong together.
bool HasTeam() {
    const auto* const me = GameRoom::me();
    return IsInRoom() && (GameRoom::currentRoomInfo().eMI != ModeIndex_DeathMatch ||
                          (me && me->TI == Game3rdPlayer::OBSERVER_TEAM));
}

}  // namespace

// ---- what the player says ----

bool ChattingManager::HasRecipients(ChattingType type) {
    if (type == ChattingType::GroupMessage) return HasTeam();
    return type != ChattingType::ClanMessage || !MyClanInfo::Instance().Ukey.empty();
}

void ChattingManager::ChangeChattingType_Command(ChattingType type) {
    _currentChattingType = type;
    _TypeChangeCall(type);
}

void ChattingManager::ChangeChattingType_Scroll(bool up) {
    static constexpr std::array types{ChattingType::NormalMessage, ChattingType::GroupMessage,
                                      ChattingType::ClanMessage, ChattingType::WhisperMessage};
    const auto current = std::ranges::find(types, _currentChattingType);
    std::size_t at = current == types.end() ? 0 : current - types.begin();
    do at = (at + (up ? 1 : types.size() - 1)) % types.size();
    while (!HasRecipients(types[at]));
    ChangeChattingType_Command(types[at]);
}

void ChattingManager::ResumeChattingType() {
    ChangeChattingType_Command(HasRecipients(_currentChattingType) ? _currentChattingType
                                                                   : ChattingType::NormalMessage);
}

ChattingManager::Chatting_Struct ChattingManager::ParseMessage(const std::string& message) {
    if (!Whispers(message))
        return {_currentChattingType == ChattingType::WhisperMessage ? whisperTargetUser : "", message,
                _currentChattingType};
    whisperTargetUser = ParseWhisperTarget(message);
    const std::size_t text = kWhisper.size() + whisperTargetUser.size() + 1;
    return {whisperTargetUser, message.substr(std::min(text, message.size())), ChattingType::WhisperMessage};
}

std::string ChattingManager::ParseWhisperTarget(const std::string& message) {
    if (!Whispers(message)) return "";
    return message.substr(kWhisper.size(), message.find(' ', kWhisper.size()) - kWhisper.size());
}

bool ChattingManager::HasMessageText(const std::string& message) {
    const std::size_t begin = Whispers(message) ? message.find(' ', kWhisper.size()) : 0;
    return message.find_first_not_of(' ', begin) != message.npos;
}

std::string ChattingManager::NextInputText(const std::string& message) {
    if (!Whispers(message) || !HasMessageText(message)) return "";
    return message.substr(0, message.find(' ', kWhisper.size()) + 1);
}

bool ChattingManager::CheckChattingRule(double now) {
    if (now - SendChattingTime < CHATTING_DELAY) return false;
    if (now - FirstChatTime >= ChatLimit::kSeconds) {
        FirstChatTime = now;
        ChattingCount = 0;
    }
    const bool repeats = SameMessagecCount >= MAX_REPEATS;
    if (!repeats && ChattingCount < ChatLimit::kLines) return true;
    (repeats ? SameMessagecCount : ChattingCount) = 0;
    GotpaneltyTime = now + CHATTING_PANELITY;
    ShowPenalty(now);
    return false;
}

void ChattingManager::ShowPenalty(double now) {
    ShowSystemLine(
        engine::Format(UILabelEx::GetString(200172), engine::Format("{0:N0}", GotpaneltyTime - now)));
}

bool ChattingManager::SendChatting(const std::string& userName, const std::string& message, eTarget target) {
    const double now = engine::World::current->clock.realTime;
    if (GotpaneltyTime > now) return ShowPenalty(now), false;
    if (!CheckChattingRule(now)) return false;
    const Chatting_Struct line = ParseMessage(message);
    if (line.Message.empty()) return true;  // there was nothing to say
    constexpr int kNoRoom = 110371, kNoTeams = 110874;
    if (line.type == ChattingType::GroupMessage && !HasRecipients(line.type))
        return ShowSystemLine(UILabelEx::GetString(IsInRoom() ? kNoTeams : kNoRoom)), false;
    if (line.type == ChattingType::ClanMessage && !HasRecipients(line.type))
        return OnGetChattingExeption(ChattingException::NoGuild), false;
    if (line.type == ChattingType::WhisperMessage && line.toUser.empty())
        return OnGetChattingExeption(ChattingException::CantFindID), false;

    const bool toLobby = line.type == ChattingType::NormalMessage && GameRoom::currentRoomInfo().RN <= 0;
    const ChattingType sentAs = toLobby ? ChattingType::LobbyMessage : line.type;
    const bool sent = (target == Match && GameChatHub::SendChat(sentAs, line.Message, line.toUser)) ||
                      LobbyChatHub::SendChat(sentAs, line.Message, line.toUser);
    if (!sent) return ShowSystemLine(UILabelEx::GetString(text_id::kConnectionLost)), false;
    SameMessagecCount = line.Message == priveChatting ? SameMessagecCount + 1 : 0;
    priveChatting = line.Message;
    ++ChattingCount;
    SendChattingTime = now;

    constexpr int kToWhom = 110324;
    const bool whispers = line.type == ChattingType::WhisperMessage;
    const auto speaker = whispers ? engine::Format(UILabelEx::GetString(kToWhom), line.toUser) : userName;
    OnGetChatting(speaker, sentAs, line.Message);
    whisperSecondsLeft = 0;  // who writes has read
    return true;
}

// ---- lines to show ----

const char* ChattingManager::ColourOf(ChattingType type) {
    static constexpr std::array colours{"FFFFFF", "FFFFFF", "6CBEFE", "A0D79B",
                                        "AE8CDA", "F4B82D", "FF0000", "F4B82D"};
    const auto index = static_cast<std::size_t>(type);
    return index < colours.size() ? colours[index] : colours[0];
}

std::string ChattingManager::MakeString(const std::string& userName, const std::string& message,
                                        ChattingType type) const {
    const std::string sender = type == ChattingType::SystemMessage ? UILabelEx::GetString(100410) : userName;
    std::string filtered = TextFilter::SlangFilter::Instance().ChatFiltering(message);
    std::ranges::replace_if(
        filtered, [](unsigned char c) { return c < ' '; }, ' ');  // or he writes two lines
    return std::string("[") + ColourOf(type) + "]" + engine::EscapeMarkup(sender) +
           (sender.empty() ? "" : " : ") + engine::EscapeMarkup(filtered);
}

// What a match's room and teams say stays there, until he has left its result.
void ChattingManager::OnGetChatting(const std::string& userName, ChattingType type,
                                    const std::string& message) {
    const auto client = Define::QivClient();
    const bool plays = client && client->UserSceneStays > QivClient::eLobby;
    if (plays && (type == ChattingType::NormalMessage || type == ChattingType::GroupMessage))
        OnGetChatting_Game(userName, type, message);
    else
        OnGetChatting_Lobby(userName, type, message);
}

void ChattingManager::OnGetChatting_Lobby(const std::string& userName, ChattingType type,
                                          const std::string& message) {
    const std::string line = MakeString(userName, message, type);
    MatchEvents::Instance().chatMessageAdded(line, type);
    _newestLine = line;
    if (type == ChattingType::WhisperMessage) {
        constexpr double kReads = 10;
        whisper = line;
        whisperSecondsLeft = kReads;
    }
    _OnTextcallBackList(line, type);
    if (_LobbyChattingCallBack.Alive()) return _LobbyChattingCallBack(line, type);
    messageHistory.push_back({line, type});
    if (messageHistory.size() > MAX_HISTORY) messageHistory.pop_front();
}

void ChattingManager::OnGetChattingExeption(ChattingException type) {
    static constexpr int kTexts[] = {text_id::kNoSuchPlayer, text_id::kNoSuchPlayer, 1760,
                                     text_id::kNotInClan};
    const auto index = static_cast<std::size_t>(type);
    ShowSystemLine(index < std::size(kTexts) ? UILabelEx::GetString(kTexts[index]) : "");
}

void ChattingManager::OnGetChatting_Game(const std::string& userName, ChattingType type,
                                         const std::string& message) {
    MatchEvents::Instance().chatMessageAdded(MakeString(userName, message, type), type);
}

void ChattingManager::SetLobbyCallback(OnGetMessageLobby onLine) {
    _LobbyChattingCallBack = std::move(onLine);
    if (!_LobbyChattingCallBack.Alive()) return;
    for (const auto& line : std::exchange(messageHistory, {}))
        _LobbyChattingCallBack(line._message, line._type);
}

// ---- the connection ----

// Whoever comes back to the lobby with the same account finds his draft and what was said to him. So this is
// no AccountState, which begins anew whenever he enters a channel.
void ChattingManager::ConnectChat_Lobby() {
    const std::string& userKey = MyInfo::Instance().UKey;
    if (std::exchange(_userKey, userKey) != userKey) {
        messageHistory.clear();
        _newestLine.clear();
        draft.clear();
        whisperTargetUser.clear();
        whisperSecondsLeft = 0;
        _room = _team = 0;
    }
    LobbyChatHub::Connect();
}

void ChattingManager::OnLogin() {
    _state = eState::eEnable;
    _room = _team = 0;  // the server has to hear it anew
    ShowSystemLine(UILabelEx::GetString(100411));
    ChangeChattingType_Command(ChattingType::NormalMessage);
}

// What was meant for a team or a room would reach nobody in the next place.
void ChattingManager::SyncChatRoom(int roomNumber, int teamIndex) {
    const int room = std::max(roomNumber, 0), team = room > 0 ? teamIndex : 0;
    if (_state != eState::eEnable || (room == _room && team == _team)) return;
    if (room != _room) ChangeChattingType_Command(ChattingType::NormalMessage);
    _room = room;
    _team = team;
    room > 0 ? LobbyChatHub::JoinWaitGameRoom(room, team) : LobbyChatHub::ExitWaitGameRoom();
}

void ChattingManager::OnChangeRoom(int roomNumber) {
    _state = eState::eEnable;
    const bool isInRoom = roomNumber > 0;
    if (std::exchange(_announcedRoom, roomNumber) == roomNumber) return;  // he has only changed sides
    ChangeChattingType_Command(ChattingType::NormalMessage);
    if (isInRoom) return ShowSystemLine(UILabelEx::GetString(100413));
    ShowSystemLine(UILabelEx::GetString(100415));
    ShowSystemLine(UILabelEx::GetString(100416));
}
