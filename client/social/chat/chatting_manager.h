// What players say, in the lobby, in rooms and in matches: how a line looks, where it shows, and how much one
// player may send.
#pragma once

#include <deque>
#include <string>

#include "client/core/singleton.h"
#include "engine/core/signal.h"

// As messages carry it. Lines of each kind have their own colour.
enum class ChattingType : int {
    LobbyMessage,   // to all who are in no room
    NormalMessage,  // to the room
    GroupMessage,   // to the own team
    ClanMessage,
    WhisperMessage,  // to one player
    SystemMessage,   // these three come from the client and the servers only
    AdminMessage,
    RadioMessage
};

class ChattingManager : public Singleton<ChattingManager> {
public:
    using OnGetMessageLobby = engine::Handler<const std::string& /*ready to show*/, ChattingType>;

    enum class eState : int { eNone, eEnable, eDisable, eWaiting };  // whether the lobby's chat is connected
    enum eTarget : int { Lobby, Match };
    enum class ChattingException : int { CantFindID, UserBlocked, TargetBlocked, NoGuild, Max };

    static constexpr std::size_t MAX_HISTORY = 50;  // the chat window holds no more either

    // ---- who listens ----

    engine::Signal<const std::string&, ChattingType> _OnTextcallBackList;  // everybody who shows lobby lines
    engine::Handler<ChattingType> _TypeChangeCall;
    std::string draft;              // the chat window begins with it in its input
    std::string whisper;            // the last one stays before his eyes, whatever comes after it …
    double whisperSecondsLeft = 0;  // … for so many seconds

    // The chat window. What came while there was none is told at once.
    void SetLobbyCallback(OnGetMessageLobby onLine);

    // ---- what the player says ----

    // "/w Kim Hello" goes to Kim only, whatever the current type is. Answers false if the line is still to be
    // sent; the player has been told why.
    bool SendChatting(const std::string& userName, const std::string& message, eTarget target);

    ChattingType CurrentChattingType() const { return _currentChattingType; }
    void ChangeChattingType_Command(ChattingType type);
    void ChangeChattingType_Scroll(bool up);  // through those that a player can choose
    void ResumeChattingType();                // the last one, unless nobody hears it any more
    const std::string& GetWhisperTarget() const { return whisperTargetUser; }
    static bool HasRecipients(ChattingType type);                       // where he is now
    static bool HasMessageText(const std::string& message);             // besides to whom
    static std::string ParseWhisperTarget(const std::string& message);  // "" if it names nobody
    // What the input begins with after this line: whoever whispers goes on doing so until he deletes it.
    static std::string NextInputText(const std::string& message);
    // What stays of it when the player chooses who hears him, or comes back later.
    static std::string WithoutEmptyWhisper(const std::string& text) {
        return HasMessageText(text) ? text : "";
    }

    // ---- lines to show ----

    void OnGetChatting(const std::string& userName, ChattingType type, const std::string& message);
    void OnGetChatting_Lobby(const std::string& userName, ChattingType type, const std::string& message);
    void OnGetChatting_Game(const std::string& userName, ChattingType type, const std::string& message);
    void ShowSystemLine(const std::string& message) {
        OnGetChatting_Lobby("", ChattingType::SystemMessage, message);
    }
    void OnGetChattingExeption(ChattingException type);            // why a line reaches nobody
    const std::string& NewestLine() const { return _newestLine; }  // of the lobby's
    static const char* ColourOf(ChattingType type);                // "rrggbb"

    // ---- the connection ----

    // It stays when the player leaves the lobby, and carries what is said in a match, too.
    void ConnectChat_Lobby();
    void OnLogin();
    void SyncChatRoom(int roomNumber, int teamIndex);  // where the player is now; 0 or less is the lobby
    void OnChangeRoom(int roomNumber);
    eState State() const { return _state; }
    void LobbyChatting_ChangeState(eState state) { _state = state; }

private:
    struct Chatting_Struct {
        std::string toUser, Message;
        ChattingType type;
    };
    struct ChattingHistory {
        std::string _message;
        ChattingType _type;
    };

    static constexpr double CHATTING_DELAY = 0.3;    // seconds from line to line
    static constexpr double CHATTING_PANELITY = 15;  // seconds of silence for whoever floods the chat,
    static constexpr int MAX_REPEATS = 2;            // by more lines than servers take, or always the same

    Chatting_Struct ParseMessage(const std::string& message);
    bool CheckChattingRule(double now);
    void ShowPenalty(double now);
    std::string MakeString(const std::string& userName, const std::string& message, ChattingType type) const;

    ChattingType _currentChattingType = ChattingType::NormalMessage;
    std::string whisperTargetUser;
    std::string _userKey;  // another account finds nothing of what was said to this one
    eState _state = eState::eNone;
    int _room = 0, _team = 0;  // as the chat's server knows them …
    int _announcedRoom = 0;    // … and as the player does
    OnGetMessageLobby _LobbyChattingCallBack;
    std::deque<ChattingHistory> messageHistory;  // while there is no window
    std::string _newestLine;

    // On the real-time clock.
    double SendChattingTime = -CHATTING_DELAY, GotpaneltyTime = 0, FirstChatTime = 0;
    int SameMessagecCount = 0, ChattingCount = 0;
    std::string priveChatting;  // the line before
};
