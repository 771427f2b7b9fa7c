// A player who taps, types and shoots at random, in a real game in this process.
#pragma once

#include <deque>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <random>
#include <stdexcept>
#include <string>
#include <vector>

#include "tests/journeys/unreliable_connection.h"
#include "tests/test_app.h"

namespace tools {
struct TouchableWidget;
}
namespace engine {
class TextInput;
}

// Something has happened that must never happen in the game.
struct JourneyError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// All functions throw a JourneyError if the game logs an error, blocks touches for too long, or shows a
// screen without a way to the function's destination.
class MonkeyPlayer {
public:
    // `folder` keeps the player's files. The servers' address ends with the port.
    MonkeyPlayer(std::string name, const std::string& servers, std::filesystem::path folder, unsigned seed);

    // Does one random thing. While the page is visible, most touches go there.
    void SendRandomInput(const std::string& page = "");

    // With `makesDetours`, the player sometimes touches something else on the way.
    void GoToLobby(bool makesDetours = true);
    void CreateRoom();  // from the lobby
    void JoinRoom();    // joins a room that another player has created
    void EnterMatch();  // from the room, together with everybody in it
    void StandStill();  // in the match, until the connection works
    void WaitForMatchEnd();
    void WaitForConnection();  // until the connection works, and all messages have arrived
    void Restart();            // closes the game and starts it again
    void RunFrames(double seconds);

    std::string History() const;  // the last things that the player has done, and what the screen shows

private:
    struct UiStep;

    void Start();
    void Log(const std::string& action, const std::string& object = "");
    void CheckForFaults();

    void NavigateTo(const std::vector<UiStep>& steps, const std::string& destination,
                    const std::function<bool()>& hasArrived, bool makesDetours = false);
    bool TapFirstAvailable(const std::vector<UiStep>& steps);

    glm::vec2 ChooseTouchPoint(const std::vector<tools::TouchableWidget>& widgets);
    void Touch(glm::vec2 position, bool drags);
    void PressRandomKey(bool isInMatch, bool fires);
    void SwitchWeaponsWhileFiring();
    engine::Ref<engine::TextInput> FocusedInput() const;
    void TypeRandomText(engine::TextInput& input);
    void PressKey(int key, double seconds);

    const std::string name_, servers_;
    const std::filesystem::path folder_;
    std::minstd_rand random_;
    UnreliableConnection connection_;
    std::optional<engine::TestApp> stage_;  // the running game
    std::deque<std::string> history_;
    std::map<std::string, int> touchCounts_;  // by the path of the touched object

    double lastFrame_ = 0;      // in GameSeconds()
    double connectedTime_ = 0;  // seconds in which the connection has worked
    double unblockedTime_ = 0;  // `connectedTime_` when the game has last accepted touches
};
