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

constexpr int kSystemSender = 100410;     // "System"
constexpr int kEnteredChat = 100411;      // "You are in the chat."
constexpr int kEnteredRoom = 100413;      // "You are in the room's chat."
constexpr int kLeftRoom = 100415;         // "You left the room's chat."
constexpr int kBackInLobby = 100416;      // "You are back in the lobby chat."
constexpr int kSilenced = 200172;         // "You can chat again in {0} s."
constexpr int kWhisperTo = 110324;        // "To {0}"
constexpr int kNoTeamInLobby = 110371;    // "Group Chatting send fail on Lobby"
constexpr int kNoTeamsInMode = 110874;    // "Everybody fights for himself here: you have no team."
constexpr int kPlayerUnreachable = 1760;  // "This player cannot be reached."

constexpr double kWhisperSeconds = 10;  // seconds that a whisper stays visible
constexpr std::string_view kWhisperCommand = "/w ";

// "/W" is accepted as well as "/w", because a whisper that isn't recognised would be sent to everybody.
bool IsWhisperCommand(const std::string& line) {
    return line.starts_with(kWhisperCommand) || line.starts_with("/W ");
}

// Position of the space behind the player's name in "/w Kim Hello", or npos.
std::size_t FindEndOfWhisperTarget(const std::string& line) { return line.find(' ', kWhisperCommand.size()); }

bool IsInRoom() {
    const int roomNumber = GameRoom::currentRoomInfo().Number();
    constexpr int kNeverInRoom = -1, kHasLeftRoom = 0;
    return roomNumber != kHasLeftRoom && roomNumber != kNeverInRoom;
}

// In Deathmatch everybody is an enemy, so only the spectators form a team.
bool HasTeam() {
    if (!IsInRoom()) return false;
    if (GameRoom::currentRoomInfo().Mode() != ModeIndex_DeathMatch) return true;
    const auto* const localUser = GameRoom::me();
    return localUser && localUser->Team() == Game3rdPlayer::OBSERVER_TEAM;
}

}  // namespace

// ---- writing ----

bool ChattingManager::HasRecipients(ChattingType type) {
    if (type == ChattingType::GroupMessage) return HasTeam();
    if (type == ChattingType::ClanMessage) return !MyClanInfo::Instance().Ukey.empty();
    return true;
}

void ChattingManager::ChangeChattingType_Command(ChattingType type) {
    _currentChattingType = type;
    _TypeChangeCall(type);
}

// Selects the next chat type for the player's lines, such as team or clan, or the previous type if `up` is
// false. Skips types that nobody would receive.
void ChattingManager::ChangeChattingType_Scroll(bool up) {
    static constexpr std::array kTypes{ChattingType::NormalMessage, ChattingType::GroupMessage,
                                       ChattingType::ClanMessage, ChattingType::WhisperMessage};
    const auto current = std::ranges::find(kTypes, _currentChattingType);
    std::size_t index = current == kTypes.end() ? 0 : current - kTypes.begin();
    const std::size_t step = up ? 1 : kTypes.size() - 1;  // size - 1 steps forward are one step back
    do index = (index + step) % kTypes.size();
    while (!HasRecipients(kTypes[index]));  // the loop ends, because NormalMessage always has recipients
    ChangeChattingType_Command(kTypes[index]);
}

void ChattingManager::ResumeChattingType() {
    ChangeChattingType_Command(HasRecipients(_currentChattingType) ? _currentChattingType
                                                                   : ChattingType::NormalMessage);
}

// Splits "/w Kim Hello" into the recipient and the text, and remembers the recipient for further whispers.
ChattingManager::Chatting_Struct ChattingManager::ParseMessage(const std::string& message) {
    if (!IsWhisperCommand(message)) {
        const bool isWhisper = _currentChattingType == ChattingType::WhisperMessage;
        return {isWhisper ? whisperTargetUser : "", message, _currentChattingType};
    }
    whisperTargetUser = ParseWhisperTarget(message);
    const std::size_t textStart = kWhisperCommand.size() + whisperTargetUser.size() + 1;
    const std::string text = message.substr(std::min(textStart, message.size()));
    return {whisperTargetUser, text, ChattingType::WhisperMessage};
}

std::string ChattingManager::ParseWhisperTarget(const std::string& message) {
    if (!IsWhisperCommand(message)) return "";
    const std::size_t nameStart = kWhisperCommand.size();
    return message.substr(nameStart, FindEndOfWhisperTarget(message) - nameStart);
}

bool ChattingManager::HasMessageText(const std::string& message) {
    const std::size_t textStart = IsWhisperCommand(message) ? FindEndOfWhisperTarget(message) : 0;
    return message.find_first_not_of(' ', textStart) != message.npos;
}

std::string ChattingManager::NextInputText(const std::string& message) {
    if (!IsWhisperCommand(message) || !HasMessageText(message)) return "";
    return message.substr(0, FindEndOfWhisperTarget(message) + 1);
}

// Returns whether the player may send another line now. Lines that follow each other too quickly are refused.
// A player who floods the chat is silenced for a while.
bool ChattingManager::CheckChattingRule(double now) {
    const double secondsSinceLastLine = now - SendChattingTime;
    const bool isTooQuick = secondsSinceLastLine < CHATTING_DELAY;  // refused without a penalty
    return !isTooQuick && !SilenceIfFlooding(now);
}

// The servers limit how many lines a player sends within a period. When the period is over, this function
// starts a new one and sets the number of lines to 0.
void ChattingManager::UpdateCountingPeriod(double now) {
    const bool isPeriodRunning = now - FirstChatTime < ChatLimit::kPeriod;
    if (isPeriodRunning) return;
    FirstChatTime = now;
    ChattingCount = 0;
}

// Silences a player who repeats the same line, or sends more lines than the servers accept. Returns whether
// the player was silenced.
bool ChattingManager::SilenceIfFlooding(double now) {
    UpdateCountingPeriod(now);
    // The counter that has reached its limit starts again, so that the player can write after the penalty.
    if (SameMessagecCount >= MAX_REPEATS)
        SameMessagecCount = 0;
    else if (ChattingCount >= ChatLimit::kMaxMessages)
        ChattingCount = 0;
    else
        return false;
    SilencePlayer(now);
    return true;
}

void ChattingManager::SilencePlayer(double now) {
    double& silencedUntil = GotpaneltyTime;
    silencedUntil = now + CHATTING_PANELITY;
    ShowPenalty(now);
}

// Tells the player in how many seconds he can chat again.
void ChattingManager::ShowPenalty(double now) {
    const double silencedUntil = GotpaneltyTime;
    const std::string seconds = engine::Format("{0:N0}", silencedUntil - now);
    ShowSystemLine(engine::Format(UILabelEx::GetString(kSilenced), seconds));
}

bool ChattingManager::IsWhisperToNobody(const Chatting_Struct& line) {
    return line.type == ChattingType::WhisperMessage && line.toUser.empty();
}

// Whether no player can receive the line.
bool ChattingManager::LacksRecipient(const Chatting_Struct& line) {
    return IsWhisperToNobody(line) || !HasRecipients(line.type);
}

// Tells the player why nobody can receive the line that he has written.
void ChattingManager::ExplainMissingRecipient(const Chatting_Struct& line) {
    if (IsWhisperToNobody(line))
        OnGetChattingExeption(ChattingException::CantFindID);
    else if (line.type == ChattingType::ClanMessage)
        OnGetChattingExeption(ChattingException::NoGuild);
    else
        ShowSystemLine(UILabelEx::GetString(IsInRoom() ? kNoTeamsInMode : kNoTeamInLobby));
}

namespace {

// Outside a room, lines to the room go to everybody in the lobby. Returns all other types unchanged.
ChattingType ToLobbyIfOutsideRoom(ChattingType chosenType) {
    const bool isOutsideRoom = GameRoom::currentRoomInfo().Number() <= 0;
    const bool isToLobby = chosenType == ChattingType::NormalMessage && isOutsideRoom;
    return isToLobby ? ChattingType::LobbyMessage : chosenType;
}

// Sends a line to the chat server of the match or of the lobby. Matches without a chat server of their own
// use the lobby's. Returns false if there is no connection. `recipient` is only set for whispers.
bool SendToChatServer(ChattingManager::ChatScreen screen, ChattingType type, const std::string& text,
                      const std::string& recipient) {
    const bool isSentToMatch =
        screen == ChattingManager::Match && GameChatHub::SendChat(type, text, recipient);
    return isSentToMatch || LobbyChatHub::SendChat(type, text, recipient);
}

}  // namespace

// Returns whether the player may send a line now. A player who is still silenced sees for how long.
bool ChattingManager::FloodProtectionAllows(double now) {
    const double silencedUntil = GotpaneltyTime;
    if (silencedUntil > now) {
        ShowPenalty(now);
        return false;
    }
    return CheckChattingRule(now);  // also silences a player who floods the chat
}

// Sends what the player has written in the lobby or in a match. Returns false if the text should stay in the
// input, because it couldn't be sent.
bool ChattingManager::SendChatting(const std::string& userName, const std::string& message,
                                   ChatScreen screen) {
    const double now = engine::World::current->clock.realTime;
    if (!FloodProtectionAllows(now)) return false;
    const Chatting_Struct line = ParseMessage(message);
    const bool isEmpty = line.Message.empty();
    return isEmpty || SendLine(line, userName, screen);
}

// Sends a line to the chat of the lobby or of the match, depending on `screen`, and shows it in the player's
// own chat. If the line can't be sent, tells the player why, and returns false.
bool ChattingManager::SendLine(Chatting_Struct line, const std::string& senderName, ChatScreen screen) {
    if (LacksRecipient(line)) {
        ExplainMissingRecipient(line);
        return false;
    }

    line.type = ToLobbyIfOutsideRoom(line.type);
    if (!SendToChatServer(screen, line.type, line.Message, /*recipient=*/line.toUser)) {
        ShowSystemLine(UILabelEx::GetString(text_id::kConnectionLost));
        return false;
    }
    CountForFloodProtection(line.Message);
    ShowOwnLine(senderName, line);
    HideLastWhisper();  // a player who writes has seen the last whisper
    return true;
}

// Shows a line that the player has sent, because the server only sends the line to the other players. A
// whisper shows the recipient in place of the player's own name.
void ChattingManager::ShowOwnLine(const std::string& senderName, const Chatting_Struct& line) {
    const bool isWhisper = line.type == ChattingType::WhisperMessage;
    const std::string shownName =
        isWhisper ? engine::Format(UILabelEx::GetString(kWhisperTo), line.toUser) : senderName;
    OnGetChatting(shownName, line.type, line.Message);
}

// Counts the sent lines, and how often the player has repeated the same one, for the flood protection.
void ChattingManager::CountForFloodProtection(const std::string& message) {
    std::string& lastLine = priveChatting;
    SameMessagecCount = message == lastLine ? SameMessagecCount + 1 : 0;
    lastLine = message;
    ++ChattingCount;
    SendChattingTime = engine::World::current->clock.realTime;
}

// ---- showing lines ----

const char* ChattingManager::ColourOf(ChattingType type) {
    static constexpr std::array kColours{"FFFFFF", "FFFFFF", "6CBEFE", "A0D79B",
                                         "AE8CDA", "F4B82D", "FF0000", "F4B82D"};
    const auto index = static_cast<std::size_t>(type);
    return index < kColours.size() ? kColours[index] : kColours[0];
}

// Formats a line as it is shown: in the colour of its type, with the sender in front and bad words masked.
std::string ChattingManager::MakeString(const std::string& userName, const std::string& message,
                                        ChattingType type) const {
    const std::string sender =
        type == ChattingType::SystemMessage ? UILabelEx::GetString(kSystemSender) : userName;
    std::string text = TextFilter::SlangFilter::Instance().ChatFiltering(message);
    // Line breaks are removed, because a player could use them to fake a line of another player.
    const auto isControlCharacter = [](unsigned char character) { return character < ' '; };
    std::ranges::replace_if(text, isControlCharacter, ' ');
    return std::string("[") + ColourOf(type) + "]" + engine::EscapeMarkup(sender) +
           (sender.empty() ? "" : " : ") + engine::EscapeMarkup(text);
}

// Shows a line that the player has sent or received. While the player is in a match or on its result screen,
// lines to the room or team are only shown in the match. Lines of other types are shown both in the match and
// in the lobby chat.
void ChattingManager::OnGetChatting(const std::string& userName, ChattingType type,
                                    const std::string& message) {
    const auto client = Define::QivClient();
    const bool isInMatch = client && client->UserSceneStays > QivClient::eLobby;
    const bool belongsToRoom = type == ChattingType::NormalMessage || type == ChattingType::GroupMessage;
    if (isInMatch && belongsToRoom)
        OnGetChatting_Game(userName, type, message);
    else
        OnGetChatting_Lobby(userName, type, message);
}

void ChattingManager::OnGetChatting_Lobby(const std::string& userName, ChattingType type,
                                          const std::string& message) {
    ShowLine(MakeString(userName, message, type), type);
}

// Shows a formatted line wherever the player can see it: in a running match, in the chat window, and on the
// lobby's chat button, which displays the newest line.
void ChattingManager::ShowLine(const std::string& line, ChattingType type) {
    MatchEvents::Instance().chatMessageAdded(line, type);
    _newestLine = line;
    if (type == ChattingType::WhisperMessage) KeepWhisperVisible(line);
    _OnTextcallBackList(line, type);  // updates the lobby's chat button
    const auto& showInChatWindow = _LobbyChattingCallBack;
    const bool isWindowOpen = showInChatWindow.IsValid();
    if (isWindowOpen)
        showInChatWindow(line, type);
    else
        KeepForChatWindow(line, type);
}

// Lets the lobby's button show a whisper for some seconds, even if other lines arrive, so that the player
// doesn't miss it.
void ChattingManager::KeepWhisperVisible(const std::string& line) {
    whisper = line;
    whisperSecondsLeft = kWhisperSeconds;
}

// Keeps a line until the chat window opens. Lines that the window has shown are kept by the window itself.
void ChattingManager::KeepForChatWindow(const std::string& line, ChattingType type) {
    messageHistory.push_back({line, type});
    if (messageHistory.size() > MAX_HISTORY) messageHistory.pop_front();
}

void ChattingManager::OnGetChattingExeption(ChattingException type) {
    static constexpr int kTexts[] = {text_id::kNoSuchPlayer, text_id::kNoSuchPlayer, kPlayerUnreachable,
                                     text_id::kNotInClan};  // by ChattingException
    const auto index = static_cast<std::size_t>(type);
    ShowSystemLine(index < std::size(kTexts) ? UILabelEx::GetString(kTexts[index]) : "");
}

void ChattingManager::OnGetChatting_Game(const std::string& userName, ChattingType type,
                                         const std::string& message) {
    MatchEvents::Instance().chatMessageAdded(MakeString(userName, message, type), type);
}

void ChattingManager::SetLobbyCallback(OnGetMessageLobby onLine) {
    _LobbyChattingCallBack = std::move(onLine);
    if (!_LobbyChattingCallBack.IsValid()) return;
    for (const ChattingHistory& line : std::exchange(messageHistory, {}))
        _LobbyChattingCallBack(line._message, line._type);
}

// ---- the connection ----

// Connects to the lobby chat when the player comes to the lobby. He finds his draft and the lines that he has
// received before, unless he has signed in with another account.
void ChattingManager::ConnectChat_Lobby() {
    const std::string& userKey = MyInfo::Instance().UKey;
    const bool isOtherAccount = _userKey != userKey;
    if (isOtherAccount) ResetForNewAccount();
    _userKey = userKey;
    LobbyChatHub::Connect();
}

// Clears what belongs to the last account: its texts, and the room whose chat the player was in.
void ChattingManager::ResetForNewAccount() {
    messageHistory.clear();
    _newestLine.clear();
    draft.clear();
    whisperTargetUser.clear();
    HideLastWhisper();
    _room = _team = 0;
}

void ChattingManager::OnLogin() {
    _state = eState::eEnable;
    _room = _team = 0;  // after a login the server assumes that the player is in the lobby
    ShowSystemLine(UILabelEx::GetString(kEnteredChat));
    ChangeChattingType_Command(ChattingType::NormalMessage);
}

// Moves the player to the chat of his current room and team, if one of them has changed.
void ChattingManager::SyncChatRoom(int roomNumber, int teamIndex) {
    const int room = std::max(roomNumber, 0);
    const int team = room > 0 ? teamIndex : 0;  // the lobby has no teams
    const bool isConnected = _state == eState::eEnable;
    const bool hasMoved = room != _room || team != _team;
    if (isConnected && hasMoved) MoveToChatOf(room, team);
}

// Asks the chat server to move the player to the chat of a room or, with 0, of the lobby. A new room resets
// the type of the player's next line, because the new room may have no teams.
void ChattingManager::MoveToChatOf(int room, int team) {
    const bool isNewRoom = room != _room;
    if (isNewRoom) ChangeChattingType_Command(ChattingType::NormalMessage);
    _room = room;
    _team = team;
    if (room > 0)
        LobbyChatHub::JoinWaitGameRoom(room, team);
    else
        LobbyChatHub::ExitWaitGameRoom();
}

// The chat server has moved the player to the chat of the room `roomNumber` or, if the number is 0 or less,
// back to the lobby's chat. Tells the player, unless only his team within the room has changed.
void ChattingManager::OnChangeRoom(int roomNumber) {
    _state = eState::eEnable;
    if (roomNumber == _announcedRoom) return;
    _announcedRoom = roomNumber;
    ChangeChattingType_Command(ChattingType::NormalMessage);
    if (roomNumber > 0) {
        ShowSystemLine(UILabelEx::GetString(kEnteredRoom));
    } else {
        ShowSystemLine(UILabelEx::GetString(kLeftRoom));
        ShowSystemLine(UILabelEx::GetString(kBackInLobby));
    }
}
