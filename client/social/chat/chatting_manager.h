// The chat of the lobby, the rooms and the matches: formats lines, passes them to the screens that show them,
// sends the player's lines and limits how many a player may send.
#pragma once

#include <deque>
#include <string>

#include "client/core/singleton.h"
#include "engine/core/signal.h"

// The type of a chat line says who receives the line, and in which colour it is shown. Messages to the chat
// servers contain the type's number.
enum class ChattingType : int {
    LobbyMessage,    // all players who are in no room
    NormalMessage,   // the player's room
    GroupMessage,    // the player's team
    ClanMessage,     // the player's clan
    WhisperMessage,  // a single player
    SystemMessage,   // this and the following types are written by the client and the servers, not by players
    AdminMessage,
    RadioMessage
};

class ChattingManager : public Singleton<ChattingManager> {
public:
    using OnGetMessageLobby = engine::Handler<const std::string& /*line with mark-up*/, ChattingType>;

    // The state of the connection to the lobby chat.
    enum class eState : int { eNone, eEnable, eDisable, eWaiting };
    enum ChatScreen : int { Lobby, Match };  // the screen on which the player writes
    enum class ChattingException : int { CantFindID, UserBlocked, TargetBlocked, NoGuild, Max };

    static constexpr std::size_t MAX_HISTORY = 50;  // limit for the lines in the chat window

    // ---- events and shared state of the chat screens ----

    engine::Signal<const std::string&, ChattingType> _OnTextcallBackList;  // a line of the lobby chat arrived
    engine::Handler<ChattingType> _TypeChangeCall;  // the type of the player's next line has changed
    std::string draft;              // text that the chat window puts into its input when it opens
    std::string whisper;            // the last whisper, which the lobby's chat button shows for a while
    double whisperSecondsLeft = 0;  // seconds that `whisper` still stays visible

    // Connects the chat window, which immediately receives the lines that arrived while no window was open.
    void SetLobbyCallback(OnGetMessageLobby onLine);

    // ---- writing ----

    // Sends a line with the current type. "/w Kim Hello" is a whisper to Kim, whatever the type is. Returns
    // false if the line couldn't be sent and should stay in the input. The chat then shows the player why,
    // except if the line only came too soon after the last one.
    bool SendChatting(const std::string& userName, const std::string& message, ChatScreen screen);

    ChattingType CurrentChattingType() const { return _currentChattingType; }
    void ChangeChattingType_Command(ChattingType type);
    void ChangeChattingType_Scroll(bool up);  // selects the next or previous type with recipients
    void ResumeChattingType();  // keeps the type if it still has recipients, otherwise selects the normal one
    const std::string& GetWhisperTarget() const { return whisperTargetUser; }
    static bool HasRecipients(ChattingType type);            // whether anybody would receive such a line
    static bool HasMessageText(const std::string& message);  // whether there is text besides "/w Kim"
    // Returns "Kim" for "/w Kim Hello", and "" for a line that is no whisper.
    static std::string ParseWhisperTarget(const std::string& message);
    // The text that the input gets after this line was sent: "/w Kim " after a whisper, so that the player
    // can go on whispering, otherwise "".
    static std::string NextInputText(const std::string& message);
    // Returns "" for a "/w Kim " without text, so that the input is empty when the player chooses another
    // type.
    static std::string RemoveEmptyWhisper(const std::string& text) {
        return HasMessageText(text) ? text : "";
    }

    // ---- showing lines ----

    void OnGetChatting(const std::string& userName, ChattingType type, const std::string& message);
    void OnGetChatting_Lobby(const std::string& userName, ChattingType type, const std::string& message);
    void OnGetChatting_Game(const std::string& userName, ChattingType type, const std::string& message);
    void ShowSystemLine(const std::string& message) {
        OnGetChatting_Lobby("", ChattingType::SystemMessage, message);
    }
    void OnGetChattingExeption(ChattingException type);  // tells the player why a line can't be delivered
    const std::string& NewestLine() const { return _newestLine; }  // the last line of the lobby chat
    static const char* ColourOf(ChattingType type);                // "rrggbb"

    // ---- the connection ----

    // The connection stays open when the player leaves the lobby, because it also carries the chat of
    // matches.
    void ConnectChat_Lobby();
    void OnLogin();
    void SyncChatRoom(int roomNumber, int teamIndex);  // room 0 or less is the lobby
    void OnChangeRoom(int roomNumber);                 // the server has changed the player's room
    eState State() const { return _state; }
    void LobbyChatting_ChangeState(eState state) { _state = state; }

private:
    // A line that the player has written.
    struct Chatting_Struct {
        std::string toUser, Message;  // `toUser` is empty unless it's a whisper
        ChattingType type;
    };
    struct ChattingHistory {
        std::string _message;
        ChattingType _type;
    };

    static constexpr double CHATTING_DELAY = 0.3;    // seconds between two lines
    static constexpr double CHATTING_PANELITY = 15;  // seconds of silence for players who flood the chat
    static constexpr int MAX_REPEATS = 2;            // how often a player may repeat the same line

    Chatting_Struct ParseMessage(const std::string& message);
    bool FloodProtectionAllows(double now);
    bool CheckChattingRule(double now);
    static bool IsWhisperToNobody(const Chatting_Struct& line);
    static bool LacksRecipient(const Chatting_Struct& line);
    void ExplainMissingRecipient(const Chatting_Struct& line);
    bool SendLine(Chatting_Struct line, const std::string& senderName, ChatScreen screen);
    void CountForFloodProtection(const std::string& message);
    void UpdateCountingPeriod(double now);
    bool SilenceIfFlooding(double now);
    void SilencePlayer(double now);
    void ShowPenalty(double now);
    void MoveToChatOf(int room, int team);
    void ShowOwnLine(const std::string& senderName, const Chatting_Struct& line);
    void ShowLine(const std::string& line, ChattingType type);
    void KeepWhisperVisible(const std::string& line);
    void HideLastWhisper() { whisperSecondsLeft = 0; }
    void KeepForChatWindow(const std::string& line, ChattingType type);
    void ResetForNewAccount();
    std::string MakeString(const std::string& userName, const std::string& message, ChattingType type) const;

    ChattingType _currentChattingType = ChattingType::NormalMessage;
    std::string whisperTargetUser;
    std::string _userKey;  // account to which `messageHistory`, `draft` and the newest line belong
    eState _state = eState::eNone;
    int _room = 0, _team = 0;  // as last sent to the chat server; room 0 is the lobby
    int _announcedRoom = 0;    // the room that the player was last told about
    OnGetMessageLobby _LobbyChattingCallBack;
    std::deque<ChattingHistory> messageHistory;  // lines that arrived while there was no chat window
    std::string _newestLine;

    // Flood protection. Times are on the real-time clock.
    double SendChattingTime = -CHATTING_DELAY;  // when the last line was sent
    double GotpaneltyTime = 0;                  // when the player's silence ends
    double FirstChatTime = 0;   // when the period began in which `ChattingCount` lines were sent
    int SameMessagecCount = 0;  // how often the last line was repeated
    int ChattingCount = 0;
    std::string priveChatting;  // the last line that was sent
};
