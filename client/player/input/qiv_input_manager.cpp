#include "client/player/input/qiv_input_manager.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <numbers>

#include "client/login/options/game_option.h"
#include "client/match/match_events.h"
#include "client/social/chat/chatting_manager.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"

using engine::Controls;
namespace keys = engine::keys;
using Command = QivInputCommand;

namespace {

// The key of a command, and the functions that are called for it.
struct KeyInputStatus {
    int key = 0;
    ButtonState state = ButtonState::NONE;       // in the last update
    std::array<engine::Handler<>, 5> actions{};  // by ButtonState
};

// Keys that work while the cursor is shown. All others are ignored then, because they belong to text fields.
bool IsCursorOnActionKey(int key) {
    return key == keys::Tab || key == keys::Return || key == keys::Escape || key == 'i' || key == '`';
}

ButtonState ReadKeyState(int key) {
    const Controls& controls = Controls::Instance();
    if (!controls.isCursorLocked && !IsCursorOnActionKey(key)) return ButtonState::NONE;
    if (controls.WasPressed(key)) return ButtonState::DOWN;
    if (controls.WasReleased(key)) return ButtonState::UP;
    return controls.IsHeld(key) ? ButtonState::PRESS : ButtonState::NONE;
}

// The sensitivity for the device that the player uses now: touch or mouse.
GameOption::Sensitivity& CurrentSensitivity() {
    return GameOption::Current().SensitivityOf(Controls::Instance().usesTouch);
}

// Changes the sensitivity by one step, saves it, and shows it on the HUD.
void ChangeSensitivity(float difference, const char* messageFormat) {
    QivInputManager::SetMouseSensitivity(QivInputManager::MouseSensitivity() + difference);
    MatchEvents::Instance().settingChanged(
        engine::Format(messageFormat, QivInputManager::MouseSensitivity()));
    GameOption::Save();
}
constexpr float kSensitivityStep = 0.05f;
void OnMouseSensitiveUp() { ChangeSensitivity(kSensitivityStep, "MouseSensitiveUp : {0:F2}"); }
void OnMouseSensitiveDown() { ChangeSensitivity(-kSensitivityStep, "MouseSensitiveDown : {0:F2}"); }

}  // namespace

namespace {

struct CommandKey {
    Command command;
    int key;
};
constexpr CommandKey kCommandKeys[] = {{Command::ESC, keys::Escape},      {Command::Jump, keys::Space},
                                       {Command::StatusBoard, keys::Tab},  // shows the scores of the match
                                       {Command::MouseSensitiveUp, ']'},  {Command::MouseSensitiveDown, '['},
                                       {Command::Chat, keys::Return},     {Command::DevModeWeaponList, 'i'},
                                       {Command::Key_F2, keys::F2},       {Command::Key_F5, keys::F5},
                                       {Command::Key_Option, '`'},        {Command::Key_O, 'o'},
                                       {Command::RadioMessageZ, 'z'},     {Command::RadioMessageX, 'x'},
                                       {Command::RadioMessageC, 'c'},     {Command::RadioSound1, '1'},
                                       {Command::RadioSound2, '2'},       {Command::RadioSound3, '3'},
                                       {Command::RadioSound4, '4'},       {Command::RadioSound5, '5'}};

}  // namespace

struct QivInputManager::State {
    bool init = false;
    UserKey userKey;
    std::map<Command, KeyInputStatus> inputCommandMap;

    static State& Current() { return engine::GlobalObjects::Get<State>(); }
    void BindKeys();
};

// Gives each command its key, and forgets the functions that were registered for it. A command does nothing
// until another class registers a function.
void QivInputManager::State::BindKeys() {
    inputCommandMap.clear();
    for (const auto& [command, key] : kCommandKeys) inputCommandMap[command].key = key;
}

void QivInputManager::Init() {
    if (init()) return;
    init() = true;
    State::Current().BindKeys();
    RegKeyEvent(Command::MouseSensitiveUp, ButtonState::DOWN, &OnMouseSensitiveUp);
    RegKeyEvent(Command::MouseSensitiveDown, ButtonState::DOWN, &OnMouseSensitiveDown);
}
bool& QivInputManager::init() { return State::Current().init; }

void QivInputManager::OnUpdate() {
    for (auto& [command, status] : State::Current().inputCommandMap) {
        status.state = ReadKeyState(status.key);
        // A copy, because the function may register another one in its place.
        const auto action = status.actions[static_cast<std::size_t>(status.state)];
        action();
    }
}

// Registers the function that is called in each frame in which the command's key is in this state.
void QivInputManager::RegKeyEvent(Command Com, ButtonState BState, engine::Handler<> EventFunc) {
    auto& commands = State::Current().inputCommandMap;
    if (const auto found = commands.find(Com); found != commands.end())
        found->second.actions[static_cast<std::size_t>(BState)] = std::move(EventFunc);
}

ButtonState QivInputManager::GetButtonState(Command command) {
    const auto& commands = State::Current().inputCommandMap;
    const auto found = commands.find(command);
    return found == commands.end() ? ButtonState::NONE : found->second.state;
}

bool QivInputManager::IsCommandOn(Command command) {
    const ButtonState state = GetButtonState(command);
    return state == ButtonState::DOWN || state == ButtonState::PRESS;
}

// No axis is bound, because GamePlayer reads touch and mouse itself.
float QivInputManager::GetAxis(InputAxis) { return 0; }

float QivInputManager::MouseSensitivity() { return CurrentSensitivity().normal; }
void QivInputManager::SetMouseSensitivity(float sensitivity) {
    CurrentSensitivity().normal = std::clamp(sensitivity, 0.0f, 1.0f);
}

// At medium sensitivity a full turn takes 7200 steps: 23 cm of a mouse with 800 steps per inch, 11 cm with
// 1600. The lowest sensitivity is four times as slow and the highest four times as fast. In between it grows
// exponentially, so that equal distances on the slider feel alike.
float QivInputManager::RadiansPerMouseStep(float sensitivity) {
    constexpr float kStepsPerTurn = 7200, kRange = 4;
    constexpr float kMediumAngle = 2 * std::numbers::pi_v<float> / kStepsPerTurn;
    return kMediumAngle * std::pow(kRange, 2 * sensitivity - 1);
}

float& QivInputManager::ZoomMouseSensitivity() { return CurrentSensitivity().scoped; }
const QivInputManager::UserKey& QivInputManager::GetUserKey() { return State::Current().userKey; }
void QivInputManager::SetUserKey(const UserKey& keys) {
    State::Current().userKey = keys;
    if (init()) State::Current().BindKeys();
}
