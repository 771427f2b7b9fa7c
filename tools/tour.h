// Plays the game by a script, through the same window events that a player causes.
//
//     {"steps": [{"step": "A new player takes a name", "into": "nickname", "type": "Heron_7"},
//                {"step": "and is in the lobby", "tap": "okay", "until": "lobbymain"}]}
//
// A step performs its actions in the order of the fields below, waits for their results, and takes a
// screenshot.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <string>

#include "engine/application/program.h"
#include "engine/core/vector_field.h"

namespace tools {

struct TourThumb {
    std::string on;  // the object where the thumb comes down, as in TourStep::tap
    glm::vec2 drag{0, 0};
    HAS_FIELDS(TourThumb)
};

struct TourStep {
    std::string step;    // a description for the log
    std::string player;  // name of another player on this machine who performs it; empty: the first player
    int number = 0;      // in the log; 0: follows the last one
    std::string when;    // the step is skipped unless this object is visible

    // ---- actions ----

    std::string deed;      // an action that the program offers, like "restart"
    std::string into;      // a text input to touch before typing
    bool clear = false;    // removes the input's old text
    std::string type;      // a text to type
    std::string tap;       // an object to touch: its name, or the end of its path like "mail/close"
    glm::vec2 drag{0, 0};  // moves the finger from there, in units of the layout
    int key = 0;           // a key by SDL's number, or a mouse button of engine/input/keys.h
    bool hold = false;     // the key stays down until another step names it

    int rate = 0;                   // sets the frames per second, also for the following steps
    glm::vec2 mouse{0, 0};          // moves a locked mouse by so many pixels, within a tenth of a second
    std::vector<TourThumb> thumbs;  // fingers that stay on the screen until the next step
    glm::vec2 turns{0, 0};          // degrees by which this has to turn the camera, right and up

    // Several ways to get rid of the object `gone`. While that is visible, the first visible one of these
    // objects is touched, or the key is pressed if there is none.
    std::vector<std::string> ways;

    // ---- results to wait for ----

    std::string until;    // an object that has to be visible
    std::string gone;     // an object that must not be visible
    std::string says;     // a text that has to be visible
    std::string at;       // the object that shows the text `says`; empty: any
    std::string changes;  // an object whose text has to change
    std::string sees;     // a condition that the program offers, see Tour::conditions
    std::string hears;    // a sound, or the beginning of its name; everything heard is saved to a file, too
    std::vector<std::string> logs;  // parts of lines that are expected in the log; others make the step fail
    float within = 20;              // seconds until each of these results
    float rest = 0.5f;              // seconds from the results to the screenshot
    bool picture = true;            // whether to take a screenshot
    HAS_FIELDS(TourStep)
};

class Tour {
public:
    std::map<std::string, std::function<void()>> actions;     // for TourStep::deed
    std::map<std::string, std::function<bool()>> conditions;  // for TourStep::sees
    std::function<engine::Program&()> program;  // returns the current one, because a restart replaces it
    std::function<void(const std::string& line)> print;
    // Plays a step as another player, and returns whether it has succeeded.
    std::function<bool(const std::string& player, const std::string& step)> playAsOtherPlayer;

    explicit Tour(std::filesystem::path folder) : folder_(std::move(folder)) {}  // for screenshots

    // Return whether all steps have succeeded. The first one that fails ends the tour, and the log says
    // what was on the screen.
    bool Play(const std::filesystem::path& file);
    bool Play(const TourStep& step);
    bool PlayAll(const std::filesystem::path& folder);  // all files, in the order of their names

    // Runs a frame of the program, and records its sounds.
    void Frame();

    // Gets all log lines of the program and the servers. Can be called by any thread.
    void Log(const std::string& line);
    // Returns whether a log line reports an error. Information and lost connections are none.
    static bool IsFault(const std::string& line);

private:
    bool PlayAsOtherPlayer(const TourStep& step);
    bool Act(const TourStep& step);
    bool WaitForResults(const TourStep& step, const std::string& oldText);
    std::string DescribeUnexpectedLines(const std::vector<std::string>& expected);
    void Report(const TourStep& step, const std::string& problems, double seconds);

    void RunFrames(double seconds);
    bool Wait(double seconds, const std::string& description, const std::function<bool()>& isFinished);
    bool Fail(const std::string& reason);

    bool Touch(const std::string& name, const glm::vec2& drag, double seconds);
    bool PutThumbsDown(const TourStep& step);
    void LiftThumbs();
    void MoveMouse(const glm::vec2& distance);
    void PressKey(const TourStep& step);
    void Type(const TourStep& step);
    bool TryToClose(const TourStep& step);

    bool HasHeard(const std::string& sound) const;
    std::string DescribeStartedSounds() const;
    void ForgetSounds();
    void LogSlowFrame(double begin, double end, double busySeconds) const;

    std::filesystem::path folder_;
    int stepCount_ = 0;
    std::string currentStep_;  // number and description
    std::string failure_;      // why an action or a wait has failed
    std::set<std::string> otherPlayers_;
    std::set<int> heldKeys_;
    std::vector<glm::vec2> thumbs_;  // positions in pixels

    std::mutex logMutex_;
    std::vector<std::string> errors_;  // log lines since the last step

    double longestFrame_ = 0;  // seconds of work on the main thread, in this step

    // Sounds since the beginning of the step. What another player does may be heard at once, so the sounds
    // since his step belong to the next one, too.
    std::vector<std::int16_t> recordedSound_;
    std::vector<std::string> startedSounds_;
    bool followsOtherPlayer_ = false;  // the last step was another player's
    double recordedUntil_ = 0;         // seconds of the world's real time
};

}  // namespace tools
