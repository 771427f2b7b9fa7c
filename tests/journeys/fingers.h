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
#include "tests/stage.h"

namespace QivServerCommon::LobbyProtocol {
struct RoomSimpleInfo;
}
namespace tools {
struct Touchable;
}
namespace engine {
class TextInput;
}

// Both the games and the servers hurry: so nobody waits for a count or a pause.
inline constexpr double kHurry = 3;

// It came to what must never be.
struct Lost : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// A player's way to the servers.
class Line {
public:
    explicit Line(unsigned short port);
    ~Line();
    Line(const Line&) = delete;

    void Trouble(std::minstd_rand& random);
    void Break(double seconds);
    void Go();  // in each frame
    void Mend();
    bool Works() const;  // and whoever didn't know that it was dead has noticed

private:
    engine::Relay relay_;
    bool isWhole_ = true;
    double mends_ = 0, noticed_ = 0;
};

std::string Outline(const QivServerCommon::LobbyProtocol::RoomSimpleInfo& room);  // in words

class Player {
public:
    Player(std::string name, const std::string& servers, std::filesystem::path folder, unsigned seed);

    void PressAnything(const std::string& page = "");  // mostly there, while it shows
    void GoHome(bool strays = true);  // as somebody goes who has had enough, and not always straight
    void OpenRoom();                  // from there
    void JoinRoom();                  // that somebody has opened
    void GoToMatch();                 // into the open room, or with whoever has come into one's own
    void Rest();                      // in the match, with a line that works
    void SeeItsEnd();                 // of the match, without leaving it
    void Settle();                    // his line works, and all has arrived
    void Restart();
    void Frames(double seconds);

    static std::string Account();  // what he sees of all that is his
    static std::string Room();     // and of the room he waits in, an outline first; "" outside
    static std::string Match();    // and of the one he is in; "" outside, or among bots
    std::string Story() const;

private:
    struct Way;

    void Start();
    void Say(const std::string& what, const std::string& whom = "");
    void Judge();
    // Takes the first way that is open, again and again, or now and then any.
    void Walk(const std::vector<Way>& ways, const std::string& where, const std::function<bool()>& isThere,
              bool strays = false);
    bool Try(const std::vector<Way>& ways);
    glm::vec2 Choose(const std::vector<tools::Touchable>& all);
    void Touch(glm::vec2 place, bool drags);
    void ChangeWeapons();
    engine::Ref<engine::TextInput> Writing() const;  // in a field
    void Write(engine::TextInput& field);
    void Key(int key, double seconds);

    const std::string name_, servers_;
    const std::filesystem::path folder_;
    std::minstd_rand random_;
    Line line_;
    std::optional<engine::Stage> stage_;
    std::deque<std::string> story_;
    std::map<std::string, int> pressed_;
    double last_ = 0;
    double waited_ = 0, free_ = 0;  // how long his line has worked, and when he could last touch something
};
