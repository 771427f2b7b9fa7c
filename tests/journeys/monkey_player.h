// A player with a game of his own, in this process, and fingers that press anything.
#pragma once

#include <deque>
#include <filesystem>
#include <map>
#include <optional>
#include <random>
#include <stdexcept>
#include <string>
#include <vector>

#include "tests/engine/net/relay.h"
#include "tests/test_app.h"

namespace QivServerCommon::LobbyProtocol {
struct RoomSimpleInfo;
}
namespace tools {
struct TouchableWidget;
}
namespace engine {
class TextInput;
}

// Both the games and the servers hurry: so nobody waits for a count or a pause.
inline constexpr double kTimeScale = 3;

// It came to what must never be.
struct JourneyError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// A player's way to the servers.
class UnreliableConnection {
public:
    explicit UnreliableConnection(unsigned short port);
    ~UnreliableConnection();
    UnreliableConnection(const UnreliableConnection&) = delete;

    void CauseRandomFault(std::minstd_rand& random);
    void Interrupt(double seconds);
    void Update();  // in each frame
    void Restore();
    bool IsWorking() const;  // and whoever didn't know that it was dead has noticed

private:
    engine::Relay relay_;
    bool isConnected_ = true;
    double mends_ = 0, noticed_ = 0;
};

std::string SummariseRoom(const QivServerCommon::LobbyProtocol::RoomSimpleInfo& room);  // in words

class MonkeyPlayer {
public:
    MonkeyPlayer(std::string name, const std::string& servers, std::filesystem::path folder, unsigned seed);

    void SendRandomInput(const std::string& page = "");  // mostly there, while it shows
    void GoToLobby(bool strays = true);  // as somebody goes who has had enough, and not always straight
    void CreateRoom();                   // from there
    void JoinRoom();                     // that somebody has opened
    void EnterMatch();                   // into the open room, or with whoever has come into one's own
    void StandStill();                   // in the match, with a line that works
    void WaitForMatchEnd();              // of the match, without leaving it
    void WaitForConnection();            // his line works, and all has arrived
    void Restart();
    void RunFrames(double seconds);

    static std::string DescribeAccount();  // what he sees of all that is his
    static std::string DescribeRoom();     // and of the room he waits in, an outline first; "" outside
    static std::string DescribeMatch();    // and of the one he is in; "" outside, or among bots
    std::string History() const;

private:
    struct UiStep;

    void Start();
    void Say(const std::string& what, const std::string& whom = "");
    void CheckForFaults();
    // Takes the first way that is open, again and again, or now and then any.
    void NavigateTo(const std::vector<UiStep>& ways, const std::string& where,
                    const std::function<bool()>& isThere, bool strays = false);
    bool TapFirstAvailable(const std::vector<UiStep>& ways);
    glm::vec2 ChooseTouchPoint(const std::vector<tools::TouchableWidget>& all);
    void Touch(glm::vec2 place, bool drags);
    void ChangeWeapons();
    engine::Ref<engine::TextInput> FocusedInput() const;  // in a field
    void TypeRandomText(engine::TextInput& field);
    void PressKey(int key, double seconds);

    const std::string name_, servers_;
    const std::filesystem::path folder_;
    std::minstd_rand random_;
    UnreliableConnection line_;
    std::optional<engine::TestApp> stage_;
    std::deque<std::string> story_;
    std::map<std::string, int> pressed_;
    double last_ = 0;
    double connectedTime_ = 0,
           free_ = 0;  // how long his line has worked, and when he could last touch something
};
