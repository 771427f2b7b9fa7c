// A tour is a scripted test of the whole game, which shows that all screens work. A script says what to do.
// The tour then causes the same window events as a player, and takes screenshots.
//
//     {"steps": [
//         {"description": "The player types a nickname", "textInput": "nickname", "textToType": "Heron_7"},
//         {"description": "A valid name leads to the lobby", "tap": "okay", "objectToAppear": "lobbymain"}]}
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

// A finger that a step puts on the screen.
struct TourFinger {
    std::string object;    // the object that the finger touches, named as in TourStep::tap
    glm::vec2 drag{0, 0};  // how far the finger then moves, in units of the layout
    HAS_FIELDS(TourFinger)
};

// A step of the script. Objects are named by their name, or by the end of their path like "mail/close".
struct TourStep {
    std::string description;  // for the log
    std::string player;  // name of the player on this machine who performs the step; empty: the first player
    int number = 0;      // the step's number in the log; 0: one more than that of the previous step
    std::string skipUnlessVisible;  // the step is skipped unless this object is visible

    // ---- actions ----

    std::string action;         // an action that the program offers, like "restart"
    std::string textInput;      // a text input to touch before typing
    bool clearOldText = false;  // whether to empty the text input before typing
    std::string textToType;
    std::string tap;       // an object to touch
    glm::vec2 drag{0, 0};  // how far the finger moves while it touches `tap`, in units of the layout
    int key = 0;           // a key by SDL's number, or a mouse button of engine/input/keys.h
    bool holdKey = false;  // the key stays down until a later step has the same `key`, which releases it

    int frameRate = 0;                // sets the frames per second, also for the following steps
    glm::vec2 mouseMovement{0, 0};    // pixels by which a captured mouse moves, within a tenth of a second
    std::vector<TourFinger> fingers;  // stay on the screen until the next step
    glm::vec2 cameraTurn{0, 0};  // degrees right and up by which mouse or fingers have to turn the camera

    // Buttons that may close `objectToDisappear`. As long as that object is visible, the step touches the
    // first of these buttons that is visible. If none is visible, the step presses `key`.
    std::vector<std::string> closeButtons;

    // ---- results to wait for ----

    std::string objectToAppear;
    std::string objectToDisappear;
    std::string textToAppear;
    std::string textObject;       // the object that has to show `textToAppear`; empty: any
    std::string labelToChange;    // an object whose text has to change
    std::string conditionToMeet;  // a condition that the program offers, see Tour::conditions
    // A sound that has to start, or the beginning of its name. A recording of all sounds in this step is then
    // saved beside the screenshot.
    std::string soundToHear;
    std::vector<std::string> expectedErrors;  // parts of log lines; other errors in the log fail the step
    float timeout = 20;      // the most seconds that the step waits for each of the results above
    float pause = 0.5f;      // seconds from the results to the screenshot
    bool screenshot = true;  // whether to take a screenshot at the end
    HAS_FIELDS(TourStep)
};

class Tour {
public:
    std::map<std::string, std::function<void()>> actions;     // for TourStep::action
    std::map<std::string, std::function<bool()>> conditions;  // for TourStep::conditionToMeet
    std::function<engine::Program&()> program;                // returns the program, which a restart replaces
    std::function<void(const std::string& line)> print;
    // Plays a step as another player, and returns whether it has succeeded.
    std::function<bool(const std::string& player, const std::string& step)> playAsOtherPlayer;

    explicit Tour(std::filesystem::path folder) : folder_(std::move(folder)) {}  // for screenshots

    // Plays steps, and returns whether all of them have succeeded. The first step that fails ends the tour,
    // and the log says what was on the screen.
    bool Play(const std::filesystem::path& file);
    bool Play(const TourStep& step);
    bool PlayAll(const std::filesystem::path& folder);  // all files, in the order of their names

    // Runs a frame of the program, and records its sounds.
    void RunFrame();

    // Receives all log lines of the program and the servers. Can be called by any thread.
    void Log(const std::string& line);
    // Returns whether a log line reports an error. Information and lost connections are no errors.
    static bool IsError(const std::string& line);

private:
    // Thrown when an action isn't possible, or when a result doesn't come in time.
    struct StepFailure {
        std::string reason;
    };

    bool SendStepToOtherPlayer(const TourStep& step);
    void CheckActionAndConditionNames(const TourStep& step) const;
    void PerformActions(const TourStep& step);
    void EnterTextAndClick(const TourStep& step);
    void WalkAndLookAround(const TourStep& step);
    void MoveFingersAndMouse(const TourStep& step);
    void WaitForCameraTurn(const glm::vec2& oldDirection, const glm::vec2& turn);
    void WaitForResults(const TourStep& step, const std::string& oldText);
    void WaitForObjects(const TourStep& step);
    void WaitForTexts(const TourStep& step, const std::string& oldText);
    void WaitForConditionAndSound(const TourStep& step);
    void CloseObject(const TourStep& step);
    void TouchCloseButtonOrPressKey(const TourStep& step);
    int NumberOf(const TourStep& step) const;
    void BeginStep(const TourStep& step);
    std::string PlayAndDescribeProblems(const TourStep& step);
    std::string DescribeUnexpectedErrors(const std::vector<std::string>& expected);
    void Report(const TourStep& step, const std::string& problems, double seconds);
    void ReportFailure(const TourStep& step, const std::string& problems, const std::string& fileStem);
    void SaveScreenshotAndSound(const TourStep& step, const std::string& fileStem);
    bool PlayErrorCheck(const std::string& player);

    void RunForSeconds(double seconds);
    void WaitUntil(double timeout, const std::string& description, const std::function<bool()>& isFinished);

    glm::vec2 WaitForTouchPoint(const std::string& objectName, double timeout);
    glm::vec2 WaitForSteadyTouchPoint(const std::string& objectName, double timeout);
    void ClickOrDrag(const std::string& objectName, const glm::vec2& dragDistance, double timeout);
    void ClickIfPossible(const std::string& objectName, double timeout);
    void DragMouse(const glm::vec2& from, const glm::vec2& distance);
    void PutFingerDown(const glm::vec2& position);
    void PutFingersDown(const TourStep& step);
    void DragFingers(const TourStep& step);
    void LiftFingers();
    void MoveMouse(const glm::vec2& distance);
    void PressKey(const TourStep& step);
    void TypeText(const TourStep& step);

    bool HasHeard(const std::string& sound) const;
    std::string DescribeStartedSounds() const;
    void RestartSoundRecording();
    void LogSlowFrame(double begin, double end, double busySeconds) const;
    void RecordSounds(engine::Program& current);

    std::filesystem::path folder_;
    int stepNumber_ = 0;       // the current step's number in the log
    std::string currentStep_;  // number and description
    std::set<std::string> otherPlayers_;
    std::set<int> heldKeys_;
    std::vector<glm::vec2> fingerPositions_;  // in pixels, of the fingers on the screen

    std::mutex logMutex_;
    std::vector<std::string> errors_;  // log lines since the last step

    double longestFrame_ = 0;  // seconds of work on the main thread, in this step

    // Sounds since the beginning of the step. During another player's step, this game may already play the
    // sounds of that player's actions. So the sounds of that step are kept for the next step, which may wait
    // for them.
    std::vector<std::int16_t> recordedSound_;
    std::vector<std::string> startedSounds_;
    bool keepsSoundsForNextStep_ = false;  // true after another player's step, which may have caused sounds
    double recordedUntil_ = 0;             // the world's real time at the end of the recording, in seconds
};

}  // namespace tools
