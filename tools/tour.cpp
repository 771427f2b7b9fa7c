#include "tools/tour.h"

#include <SDL.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <ctime>
#include <optional>
#include <regex>

#include "engine/application/application.h"
#include "engine/core/files.h"
#include "engine/core/log.h"
#include "engine/core/maths.h"
#include "engine/core/text.h"
#include "engine/input/keys.h"
#include "engine/render/camera.h"
#include "engine/render/screen.h"
#include "tools/strict_json.h"
#include "tools/visible_widgets.h"

using namespace engine;

namespace tools {

FIELDS(TourFinger, void, object, drag)
FIELDS(TourStep, void, description, player, number, skipUnlessVisible, action, textInput, clearOldText,
       textToType, tap, drag, key, holdKey, frameRate, mouseMovement, fingers, cameraTurn, closeButtons,
       objectToAppear, objectToDisappear, textToAppear, textObject, labelToChange, conditionToMeet,
       soundToHear, expectedErrors, timeout, pause, screenshot)

namespace {

struct TourFile {
    std::vector<TourStep> steps;
    HAS_FIELDS(TourFile)
};
FIELDS(TourFile, void, steps)

constexpr double kTapSeconds = 0.08;  // how long a finger or key stays down
constexpr glm::vec2 kNoDrag{0, 0};    // for a touch that is only a tap
// The log reports a frame as slow if the main thread works longer than this. Waiting doesn't count.
constexpr double kSlowFrameSeconds = 0.03;

// ---- window events ----

// Converts a position in pixels to fractions of the window. Positions in pixels measure y from the bottom,
// and SDL's events from the top.
glm::vec2 ToWindowFraction(const Program& program, const glm::vec2& positionInPixels) {
    const glm::vec2 fraction = positionInPixels / glm::vec2(program.window.Size());
    return {fraction.x, 1 - fraction.y};
}

// Converts a position in pixels to the operating system's units, which may be larger. There, y points down.
glm::ivec2 ToWindowUnits(const Program& program, const glm::vec2& positionInPixels) {
    glm::ivec2 windowSize;
    SDL_GetWindowSize(program.window.Handle(), &windowSize.x, &windowSize.y);
    return ToWindowFraction(program, positionInPixels) * glm::vec2(windowSize);
}

// Moves the mouse pointer to a position in pixels.
void PushMousePosition(const Program& program, const glm::vec2& positionInPixels) {
    const glm::ivec2 position = ToWindowUnits(program, positionInPixels);
    SDL_Event event{};
    event.type = SDL_MOUSEMOTION;
    event.motion.x = position.x;
    event.motion.y = position.y;
    SDL_PushEvent(&event);
}

// Presses or releases the left mouse button at a position in pixels.
void PushMouseButton(const Program& program, bool isDown, const glm::vec2& positionInPixels) {
    const glm::ivec2 position = ToWindowUnits(program, positionInPixels);
    SDL_Event event{};
    event.type = isDown ? SDL_MOUSEBUTTONDOWN : SDL_MOUSEBUTTONUP;
    event.button.button = SDL_BUTTON_LEFT;
    event.button.x = position.x;
    event.button.y = position.y;
    SDL_PushEvent(&event);
}

// Sends a movement of the mouse in pixels, with y upwards. In a match, the game has captured the pointer. So
// the pointer has no position, and the event only says how far the mouse has moved.
void PushMouseMovement(const glm::ivec2& movement) {
    SDL_Event event{};
    event.type = SDL_MOUSEMOTION;
    event.motion.xrel = movement.x;
    event.motion.yrel = -movement.y;  // SDL's y points down
    SDL_PushEvent(&event);
}

void PushFingerEvent(Program& program, unsigned type, std::size_t finger, const glm::vec2& positionInPixels) {
    const glm::vec2 position = ToWindowFraction(program, positionInPixels);
    SDL_Event event{};
    event.type = type;
    event.tfinger.fingerId = static_cast<SDL_FingerID>(finger);
    event.tfinger.x = position.x;
    event.tfinger.y = position.y;
    SDL_PushEvent(&event);
}

// Sends a press or release of a key. The game's key codes include the buttons of the mouse, for which SDL has
// events of their own.
void PushKeyEvent(int key, bool isDown) {
    SDL_Event event{};
    if (key >= keys::Mouse0 && key <= keys::Mouse2) {
        event.type = isDown ? SDL_MOUSEBUTTONDOWN : SDL_MOUSEBUTTONUP;
        event.button.button = key == keys::Mouse0 ? SDL_BUTTON_LEFT : SDL_BUTTON_RIGHT;
    } else {
        event.type = isDown ? SDL_KEYDOWN : SDL_KEYUP;
        event.key.keysym.sym = key;
    }
    SDL_PushEvent(&event);
}

void PressAndRelease(int key) {
    PushKeyEvent(key, true);
    PushKeyEvent(key, false);
}

// Empties the selected text input, by pressing backspace more often than an input can have characters.
void DeleteOldText() {
    constexpr int kMaxLength = 64;  // characters
    for (int i = 0; i < kMaxLength; ++i) PressAndRelease(SDLK_BACKSPACE);
}

void PushTextEvent(const std::string& character) {
    SDL_Event event{};
    event.type = SDL_TEXTINPUT;
    character.copy(event.text.text, sizeof event.text.text - 1);
    SDL_PushEvent(&event);
}

// Sends an event for each character of a text, as a keyboard does.
void PushTextEvents(const std::string& text) {
    std::size_t position = 0;
    while (position < text.size()) {
        const auto codePoint = ReadCodePoint(text, position);  // moves `position` to the next character
        std::string character;
        AppendCodePoint(character, codePoint);
        PushTextEvent(character);
    }
}

// ---- others ----

// Returns the direction of the camera that shows the world, in degrees to the right and up.
glm::vec2 CameraDirection() {
    for (const Camera* camera : Camera::AllInDrawOrder()) {
        if (camera->isUiCamera) continue;
        const glm::vec3 angles = ToEuler(camera->Owner().WorldPose().rotation);
        return {angles.y, -angles.x};
    }
    return {0, 0};
}

double ReadClock(clockid_t clock) {
    timespec time{};
    clock_gettime(clock, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

// Converts a step's description to a name like "the-player-types-a-nickname".
std::string ToFileName(const std::string& description) {
    constexpr std::size_t kMaxLength = 60;
    std::string name;
    for (const char character : description) {
        if (std::isalnum(static_cast<unsigned char>(character)))
            name += static_cast<char>(std::tolower(character));
        else if (!name.empty() && name.back() != '-')
            name += '-';
    }
    name.resize(std::min(name.size(), kMaxLength));
    while (name.ends_with('-')) name.pop_back();
    return name;
}

std::string Quote(const std::string& text) { return '"' + text + '"'; }

bool IsVisible(const std::string& objectName) { return bool(FindVisible(objectName)); }

// Reads the steps of a tour, which is a scripted test of the game. Throws if a step has an unknown key,
// because a step with a misspelt key for the expected result would always succeed.
std::vector<TourStep> ReadTourSteps(const std::filesystem::path& file) {
    const auto json = ReadFile(file);
    if (!json) throw std::runtime_error("can't read the tour " + file.string());
    const auto throwUnknownKeyError = [&](std::string_view key) {
        throw std::runtime_error(file.string() + ": unknown key " + Quote(std::string(key)) + " in a step");
    };
    return FromJsonStrictly<TourFile>(*json, throwUnknownKeyError).steps;
}

}  // namespace

// ---- frames and sounds ----

// Runs a frame of the game, and records the game's sounds. Measures how long the main thread works, because
// the log reports slow frames.
void Tour::RunFrame() {
    Program& current = program();
    const double begin = ReadClock(CLOCK_MONOTONIC), busyBefore = ReadClock(CLOCK_THREAD_CPUTIME_ID);
    current.RunFrame();
    const double busySeconds = ReadClock(CLOCK_THREAD_CPUTIME_ID) - busyBefore;
    longestFrame_ = std::max(longestFrame_, busySeconds);
    if (busySeconds > kSlowFrameSeconds) LogSlowFrame(begin, ReadClock(CLOCK_MONOTONIC), busySeconds);
    RecordSounds(current);
}

// Records the sounds that the game has played since the last call, because a step of the tour can wait until
// a certain sound is heard.
void Tour::RecordSounds(Program& current) {
    // The game's clock can jump, because a restart sets it to 0.
    constexpr double kMaxSeconds = 1;
    const double time = current.world.clock.realTime;
    const double elapsed = std::clamp(time - recordedUntil_, 0.0, kMaxSeconds);
    recordedUntil_ = time;
    std::ranges::copy(current.sound.Record(elapsed), std::back_inserter(recordedSound_));
    std::ranges::move(current.sound.heardSounds, std::back_inserter(startedSounds_));
    current.sound.heardSounds.clear();
}

// Adds a line to the list from which tools/slow_frames.py finds out what the program did in a slow frame.
void Tour::LogSlowFrame(double begin, double end, double busySeconds) const {
    std::FILE* const file = std::fopen((folder_ / "frames.txt").c_str(), "a");
    if (!file) return;
    std::fprintf(file, "%.6f %.6f %d %.0f %s\n", begin, end, gettid(), busySeconds * 1000,
                 currentStep_.c_str());
    std::fclose(file);
}

// Lets the game go on for so many seconds, without any input.
void Tour::RunForSeconds(double seconds) {
    const double end = World::current->clock.realTime + seconds;
    do RunFrame();
    while (World::current->clock.realTime < end);
}

// Returns whether a sound has started in this step, or in another player's steps right before it. `sound` is
// its name or the beginning of the name. If the recording is silent, the sound hasn't been heard.
bool Tour::HasHeard(const std::string& sound) const {
    constexpr int kMaxSilentSample = 30;  // the loudest possible sample is 32767
    const bool hasStarted =
        std::ranges::any_of(startedSounds_, [&](const auto& name) { return name.starts_with(sound); });
    return hasStarted && std::ranges::any_of(recordedSound_,
                                             [](int sample) { return std::abs(sample) > kMaxSilentSample; });
}

std::string Tour::DescribeStartedSounds() const {
    std::string list;
    for (const std::string& name : std::set(startedSounds_.begin(), startedSounds_.end())) list += " " + name;
    return list;
}

void Tour::RestartSoundRecording() {
    recordedSound_.clear();
    startedSounds_.clear();
}

// ---- waiting ----

// Runs frames until the function returns true. Throws a StepFailure after the timeout, which is in seconds.
// The description says in the log what was waited for.
void Tour::WaitUntil(double timeout, const std::string& description,
                     const std::function<bool()>& isFinished) {
    const double end = World::current->clock.realTime + timeout;
    while (!isFinished()) {
        if (World::current->clock.realTime >= end) throw StepFailure{"waited in vain for " + description};
        RunFrame();
    }
}

// Waits for everything that a step of the test script expects, one after the other. `oldText` is the text
// that `labelToChange` had before the step. Throws a StepFailure if one of the results doesn't come before
// the step's timeout.
void Tour::WaitForResults(const TourStep& step, const std::string& oldText) {
    // Closing comes first, because the buttons that close the object may cause the other results.
    const bool hasToClose = !step.closeButtons.empty();
    if (hasToClose) CloseObject(step);
    WaitForObjects(step);
    WaitForTexts(step, oldText);
    WaitForConditionAndSound(step);
}

// Waits until one object has appeared and another one has disappeared. A step can expect both, one or none.
void Tour::WaitForObjects(const TourStep& step) {
    const std::string &newObject = step.objectToAppear, &oldObject = step.objectToDisappear;
    if (!newObject.empty()) {
        const auto hasAppeared = [&] { return IsVisible(newObject); };
        WaitUntil(step.timeout, Quote(newObject) + " to appear", hasAppeared);
    }
    if (!oldObject.empty()) {
        const auto hasDisappeared = [&] { return !IsVisible(oldObject); };
        WaitUntil(step.timeout, Quote(oldObject) + " to disappear", hasDisappeared);
    }
}

// Waits until a text has appeared, and the text of a label isn't `oldText` any more. A step can expect both,
// one or none.
void Tour::WaitForTexts(const TourStep& step, const std::string& oldText) {
    const std::string &newText = step.textToAppear, &label = step.labelToChange;
    if (!newText.empty()) {
        const auto hasAppeared = [&] { return IsTextVisible(newText, step.textObject); };
        WaitUntil(step.timeout, "the text " + Quote(newText), hasAppeared);
    }
    if (!label.empty()) {
        const auto hasChanged = [&] { return IsVisible(label) && TextOf(label) != oldText; };
        WaitUntil(step.timeout, "the text " + Quote(oldText) + " of " + Quote(label) + " to change",
                  hasChanged);
    }
}

// Waits until the program meets a condition, and a sound is heard. A step can expect both, one or none.
void Tour::WaitForConditionAndSound(const TourStep& step) {
    const std::string &condition = step.conditionToMeet, &sound = step.soundToHear;
    if (!condition.empty()) WaitUntil(step.timeout, condition, conditions.at(condition));
    if (!sound.empty()) WaitUntil(step.timeout, "the sound " + Quote(sound), [&] { return HasHeard(sound); });
}

// Closes `objectToDisappear`, like a popup or a cut scene, by touching the step's close buttons until the
// object has disappeared. Throws a StepFailure after the step's timeout.
void Tour::CloseObject(const TourStep& step) {
    const auto tryToClose = [&] {
        if (IsVisible(step.objectToDisappear)) {
            TouchCloseButtonOrPressKey(step);
            return false;
        }
        // A cut scene may hide `objectToDisappear` only for a moment, so the step also waits for
        // `objectToAppear`.
        return step.objectToAppear.empty() || IsVisible(step.objectToAppear);
    };
    WaitUntil(step.timeout, "a way to close " + Quote(step.objectToDisappear), tryToClose);
}

// Touches the first of the step's close buttons that is visible, or presses the step's key if none is. Then
// gives the game some time to react.
void Tour::TouchCloseButtonOrPressKey(const TourStep& step) {
    constexpr double kReactionSeconds = 0.5;
    constexpr double kTouchTimeout = 1;  // seconds
    const auto button = std::ranges::find_if(step.closeButtons, IsVisible);
    if (button == step.closeButtons.end())
        PressKey(step);
    else
        ClickIfPossible(*button, kTouchTimeout);
    RunForSeconds(kReactionSeconds);
}

// ---- actions ----

// Throws a StepFailure if a step names an action or a condition that the program doesn't offer.
void Tour::CheckActionAndConditionNames(const TourStep& step) const {
    const std::string &action = step.action, &condition = step.conditionToMeet;
    if (!condition.empty() && !conditions.contains(condition))
        throw StepFailure{"the program has no condition " + Quote(condition)};
    if (!action.empty() && !actions.contains(action))
        throw StepFailure{"the program has no action " + Quote(action)};
}

// Performs the actions of a step of the test script, like touches and typed texts, in the order of the step's
// fields. Throws a StepFailure if an action isn't possible.
void Tour::PerformActions(const TourStep& step) {
    LiftFingers();  // the previous step may have left fingers on the screen
    CheckActionAndConditionNames(step);
    if (!step.action.empty()) actions.at(step.action)();

    EnterTextAndClick(step);
    // In a step with close buttons, the key is for closing as well, and is pressed later.
    const bool isKeyForClosing = !step.closeButtons.empty();
    if (step.key && !isKeyForClosing) PressKey(step);
    if (step.frameRate) Application::Instance().frameRate = step.frameRate;
    WalkAndLookAround(step);
}

// Selects a text input and types the step's text. Then clicks an object, which can be the button that
// confirms the text.
void Tour::EnterTextAndClick(const TourStep& step) {
    const std::string &inputToSelect = step.textInput, &objectToClick = step.tap;
    if (!inputToSelect.empty()) ClickOrDrag(inputToSelect, kNoDrag, step.timeout);
    TypeText(step);
    if (!objectToClick.empty()) ClickOrDrag(objectToClick, step.drag, step.timeout);
}

// Moves the step's fingers and the mouse. If the step expects that this turns the camera, waits until the
// camera has turned.
void Tour::WalkAndLookAround(const TourStep& step) {
    const glm::vec2 oldDirection = CameraDirection();  // before the fingers and the mouse turn the camera
    MoveFingersAndMouse(step);
    const bool hasToTurn = step.cameraTurn != glm::vec2(0);
    if (hasToTurn) WaitForCameraTurn(oldDirection, step.cameraTurn);
}

// Moves the step's fingers and the mouse, with which players walk and look around in a match.
void Tour::MoveFingersAndMouse(const TourStep& step) {
    if (!step.fingers.empty()) {
        PutFingersDown(step);
        DragFingers(step);
    }
    if (step.mouseMovement != glm::vec2(0)) MoveMouse(step.mouseMovement);
}

// Waits until the camera has turned from its old direction by the expected angles, in degrees to the right
// and up.
void Tour::WaitForCameraTurn(const glm::vec2& oldDirection, const glm::vec2& turn) {
    constexpr double kTurnTimeout = 1;  // seconds
    const auto hasTurned = [&] {
        constexpr float kTolerance = 1;  // degrees
        const glm::vec2 deviation = CameraDirection() - oldDirection - turn;
        return std::abs(std::remainder(deviation.x, 360.0f)) < kTolerance &&
               std::abs(std::remainder(deviation.y, 360.0f)) < kTolerance;
    };
    WaitUntil(kTurnTimeout, "the camera to turn", hasTurned);
}

// Waits until an object can be touched, even if it is still moving. Returns the point to touch in pixels.
glm::vec2 Tour::WaitForTouchPoint(const std::string& objectName, double timeout) {
    std::optional<glm::vec2> point;
    const auto canBeTouched = [&] {
        point = FindTouchPoint(objectName);
        return point.has_value();
    };
    WaitUntil(timeout, "a chance to touch " + Quote(objectName), canBeTouched);
    return *point;
}

// Like WaitForTouchPoint(), but also waits until the object has stopped moving, as a player would.
glm::vec2 Tour::WaitForSteadyTouchPoint(const std::string& objectName, double timeout) {
    constexpr float kTolerance = 0.5f;  // pixels
    std::optional<glm::vec2> point, previousPoint;
    const auto hasStopped = [&] {  // compares the object's points in two successive frames
        previousPoint = point;
        point = FindTouchPoint(objectName);
        return point && previousPoint && glm::distance(*point, *previousPoint) < kTolerance;
    };
    WaitUntil(timeout, "a chance to touch " + Quote(objectName), hasStopped);
    return *point;
}

// Presses the mouse button on an object, drags the object by a distance in units of the layout, and releases
// the button. With a distance of 0, this is a click. Throws a StepFailure if the object can't be clicked
// before the timeout.
void Tour::ClickOrDrag(const std::string& objectName, const glm::vec2& dragDistance, double timeout) {
    const glm::vec2 start = WaitForSteadyTouchPoint(objectName, timeout);
    PushMousePosition(program(), start);
    RunFrame();  // a player's mouse also is at the object before the button is pressed
    PushMouseButton(program(), /*isDown=*/true, start);
    RunForSeconds(kTapSeconds);
    const glm::vec2 dragInPixels = dragDistance * Screen::Instance().PixelsPerUnit();
    DragMouse(start, dragInPixels);
    PushMouseButton(program(), /*isDown=*/false, start + dragInPixels);
    RunFrame();
}

// Clicks an object, unless it can't be clicked before the timeout.
void Tour::ClickIfPossible(const std::string& objectName, double timeout) {
    try {
        ClickOrDrag(objectName, kNoDrag, timeout);
    } catch (const StepFailure&) {
        // The object may have disappeared by itself.
    }
}

// Moves the pressed mouse in short steps, one in each frame, as a hand does. All lengths are in pixels.
void Tour::DragMouse(const glm::vec2& from, const glm::vec2& distance) {
    constexpr float kPixelsPerMove = 15;
    const int transformVersion = static_cast<int>(glm::length(distance) / kPixelsPerMove);
    for (int i = 1; i <= transformVersion; ++i) {
        const glm::vec2 offset = distance * static_cast<float>(i) / static_cast<float>(transformVersion);
        PushMousePosition(program(), from + offset);
        RunFrame();
    }
}

void Tour::PutFingerDown(const glm::vec2& position) {
    const std::size_t fingerIndex = fingerPositions_.size();
    PushFingerEvent(program(), SDL_FINGERDOWN, fingerIndex, position);
    fingerPositions_.push_back(position);
}

// Puts a step's fingers on the screen, one after another, because a button may only appear when the finger
// before is down.
void Tour::PutFingersDown(const TourStep& step) {
    constexpr int kFramesBetweenFingers = 2;  // in which the game shows the next finger's button
    for (const TourFinger& finger : step.fingers) {
        PutFingerDown(WaitForTouchPoint(finger.object, step.timeout));
        for (int frame = 0; frame < kFramesBetweenFingers; ++frame) RunFrame();
    }
}

// Drags all fingers at once, each by its own distance.
void Tour::DragFingers(const TourStep& step) {
    constexpr int kMoveCount = 10;
    const float pixelsPerUnit = Screen::Instance().PixelsPerUnit();
    for (int move = 0; move < kMoveCount; ++move) {
        for (std::size_t i = 0; i < step.fingers.size(); ++i) {
            fingerPositions_[i] += step.fingers[i].drag * pixelsPerUnit / static_cast<float>(kMoveCount);
            PushFingerEvent(program(), SDL_FINGERMOTION, i, fingerPositions_[i]);
        }
        RunFrame();
    }
}

void Tour::LiftFingers() {
    for (std::size_t i = 0; i < fingerPositions_.size(); ++i)
        PushFingerEvent(program(), SDL_FINGERUP, i, fingerPositions_[i]);
    fingerPositions_.clear();
}

// Moves the mouse by a distance in pixels within a tenth of a second, with an event in each frame, as when a
// hand moves the mouse.
void Tour::MoveMouse(const glm::vec2& distance) {
    const int eventCount = Application::Instance().frameRate / 10;
    // Events have whole pixels. So this rounds the mouse's offset from the start, and not each movement,
    // because the rounding errors of the movements would add up.
    glm::ivec2 previousOffset(0);
    for (int i = 1; i <= eventCount; ++i) {
        const glm::ivec2 offset =
            glm::round(distance * static_cast<float>(i) / static_cast<float>(eventCount));
        PushMouseMovement(offset - previousOffset);
        previousOffset = offset;
        RunFrame();
    }
}

// Presses and releases a key. With `holdKey`, the key stays down until a later step names the key again,
// which then only releases it.
void Tour::PressKey(const TourStep& step) {
    const bool wasHeld = heldKeys_.erase(step.key) > 0;
    if (!wasHeld) {
        PushKeyEvent(step.key, true);
        RunForSeconds(kTapSeconds);
    }
    if (step.holdKey)
        heldKeys_.insert(step.key);
    else
        PushKeyEvent(step.key, false);
}

// Types the step's text into the selected text input. Before that, removes the old text if the step says so.
void Tour::TypeText(const TourStep& step) {
    const bool hasNothingToDo = !step.clearOldText && step.textToType.empty();
    if (hasNothingToDo) return;
    if (step.clearOldText) DeleteOldText();
    PushTextEvents(step.textToType);
    RunFrame();  // in which the game handles the events
}

// ---- the log ----

// Returns whether a line of the log reports an error, which makes a tour's step fail. A harmless line has to
// match from its beginning to its end, because an error may quote a harmless line.
bool Tour::IsError(const std::string& line) {
    static const std::regex harmless(
        R"(\[Info\] .*)"
        R"(|connection to http\S+ ended: .*)"
        R"(|http\S+ didn't answer: .*)"
        R"(|error: \[Info\] not fetched: \S+ 0 .*)"  // status 0: there was no answer
        R"(|error: \[Info\] Hub Name : \w+ error : connection lost)"
        R"(|host: a broken connection came back too late to go on without a gap)");
    return !std::regex_match(line, harmless);
}

void Tour::Log(const std::string& line) {
    LogToStderr(line);
    const std::scoped_lock lock(logMutex_);
    if (IsError(line)) errors_.push_back(line);
}

// Returns the errors in the log since the last step, without those that contain one of the expected texts. A
// callback may throw the same exception in every frame, so equal lines are listed once.
std::string Tour::DescribeUnexpectedErrors(const std::vector<std::string>& expected) {
    const std::scoped_lock lock(logMutex_);
    std::string list;
    for (const std::string& line : errors_) {
        const bool isExpected = std::ranges::any_of(
            expected, [&](const std::string& part) { return line.find(part) != line.npos; });
        const bool isListed = list.find(line) != list.npos;
        if (!isExpected && !isListed) list += "\n      " + line;
    }
    errors_.clear();
    return list;
}

// ---- steps ----

// Returns a step's number in the log: one more than that of the previous step, if the step itself has no
// number.
int Tour::NumberOf(const TourStep& step) const { return step.number ? step.number : stepNumber_ + 1; }

namespace {

// Returns a step as the other player's process needs it. Removes the player's name, because each process
// regards its own player as the first one, whose steps have no name. Sets the number, so that the steps of
// all players are counted together.
TourStep StepForOtherPlayer(TourStep step, int number) {
    step.player.clear();
    step.number = number;
    return step;
}

}  // namespace

// Lets another player's game, which runs in a process of its own, play the step.
bool Tour::SendStepToOtherPlayer(const TourStep& step) {
    otherPlayers_.insert(step.player);
    // The next step may wait for a sound that the other player causes now. So the recording begins here, and
    // the flag lets BeginStep() keep it.
    RestartSoundRecording();
    keepsSoundsForNextStep_ = true;
    stepNumber_ = NumberOf(step);
    return playAsOtherPlayer(step.player, ToJson(StepForOtherPlayer(step, stepNumber_)));
}

// Plays a step of the test script, and reports its result. Returns whether the step has succeeded.
bool Tour::Play(const TourStep& step) {
    const bool isOtherPlayersStep = !step.player.empty();
    if (isOtherPlayersStep) return SendStepToOtherPlayer(step);
    const bool isSkipped = !step.skipUnlessVisible.empty() && !IsVisible(step.skipUnlessVisible);
    if (isSkipped) return true;
    BeginStep(step);
    // Not the world's clock, because that starts again if the step restarts the game.
    const double begin = ReadClock(CLOCK_MONOTONIC);
    const std::string problems = PlayAndDescribeProblems(step);
    Report(step, problems, ReadClock(CLOCK_MONOTONIC) - begin);
    return problems.empty();
}

// Gives a new step its number, and forgets what was measured and recorded in the step before.
void Tour::BeginStep(const TourStep& step) {
    stepNumber_ = NumberOf(step);
    currentStep_ = Format("{0:00}", stepNumber_) + " " + step.description;
    longestFrame_ = 0;
    // After another player's step, the recorded sounds stay, because this step may wait for one of them.
    if (!keepsSoundsForNextStep_) RestartSoundRecording();
    keepsSoundsForNextStep_ = false;
}

// Performs the step's actions and waits for the results. Returns a text with a line for everything that has
// gone wrong, also for errors in the log, and for widgets that a phone's notch would hide. The text is empty
// if the step has succeeded.
std::string Tour::PlayAndDescribeProblems(const TourStep& step) {
    const std::string oldLabelText = TextOf(step.labelToChange);  // the step may wait until this changes
    std::string problems;
    try {
        PerformActions(step);
        WaitForResults(step, oldLabelText);
        RunForSeconds(step.pause);
    } catch (const StepFailure& failure) {
        problems += "\n    " + failure.reason;
    }
    const std::string unexpectedErrors = DescribeUnexpectedErrors(step.expectedErrors);
    if (!unexpectedErrors.empty()) problems += "\n    errors in the log:" + unexpectedErrors;
    const std::string hiddenWidgets = DescribeWidgetsOutsideSafeArea();
    if (!hiddenWidgets.empty()) problems += "\n    outside the phone's safe area:" + hiddenWidgets;
    return problems;
}

// Prints the result of a step, and saves a screenshot if the step asks for one or has failed. `problems` is
// empty if the step has succeeded.
void Tour::Report(const TourStep& step, const std::string& problems, double seconds) {
    const std::string number = Format("{0:00}", stepNumber_);
    const std::string fileStem = number + "-" + ToFileName(step.description);
    if (!problems.empty()) return ReportFailure(step, problems, fileStem + "-failed");

    const std::string slowFrameNote =
        longestFrame_ > kSlowFrameSeconds ? Format(", a frame of {0:F0} ms", longestFrame_ * 1000) : "";
    if (!step.screenshot) return print(number + "  " + step.description + slowFrameNote);
    SaveScreenshotAndSound(step, fileStem);
    print(Format("{0}  {1}  ({2:F1} s{3}, {4})", number, step.description, seconds, slowFrameNote,
                 fileStem + ".png"));
}

// Prints what has gone wrong in a step, and what could be seen and heard.
void Tour::ReportFailure(const TourStep& step, const std::string& problems, const std::string& fileStem) {
    SaveScreenshotAndSound(step, fileStem);
    print(Format("{0:00}", stepNumber_) + "  FAILED: " + step.description + problems + "\n    screenshot: " +
          fileStem + ".png" + DescribeVisibleWidgets() + "\n    sounds:" + DescribeStartedSounds());
}

// Saves a screenshot. If the step waited for a sound, also saves what could be heard during the step, so that
// developers can listen to it.
void Tour::SaveScreenshotAndSound(const TourStep& step, const std::string& fileStem) {
    WriteFile(folder_ / (fileStem + ".png"), program().Screenshot()->ToPng());
    const bool waitedForSound = !step.soundToHear.empty();
    if (waitedForSound)
        WriteFile(folder_ / (fileStem + ".wav"),
                  Sound("", AudioOutput::kSampleRate, 2, recordedSound_).ToWav());
}

// Plays a whole tour: all files of a folder, in the order of their names, until one of them fails. Then finds
// the errors that were logged after each player's last step.
bool Tour::PlayAll(const std::filesystem::path& folder) {
    std::vector<std::filesystem::path> files(std::filesystem::directory_iterator(folder), {});
    std::ranges::sort(files);
    if (!std::ranges::all_of(files, [this](const auto& file) { return Play(file); })) return false;
    const std::string firstPlayer;  // has no name
    return PlayErrorCheck(firstPlayer) &&
           std::ranges::all_of(otherPlayers_, [this](const auto& player) { return PlayErrorCheck(player); });
}

// Plays a step without actions, which fails if the player's game has logged an error since the step before.
bool Tour::PlayErrorCheck(const std::string& player) {
    TourStep step;
    step.description = "No errors have been logged since the last step";
    step.player = player;
    step.screenshot = false;
    return Play(step);
}

// Plays the steps of a file, until one of them fails.
bool Tour::Play(const std::filesystem::path& file) {
    return std::ranges::all_of(ReadTourSteps(file), [this](const TourStep& step) { return Play(step); });
}

}  // namespace tools
