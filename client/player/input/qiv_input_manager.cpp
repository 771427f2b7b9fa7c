#include "client/player/input/qiv_input_manager.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <numbers>

#include "client/login/options/game_option.h"
#include "client/match/match_events.h"
#include "client/social/chat/chatting_manager.h"
#include "engine/core/process_state.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"

using engine::Controls;
namespace keys = engine::keys;
using Command = QivInputCommand;

namespace {

// What a command's key did in the last update, and who hears of it.
struct KeyInputStatus {
    int key = 0;
    ButtonState state = ButtonState::NONE;
    std::array<engine::Handler<>, 5> actions{};  // by state
};

// These work while the cursor is shown; the others would write into fields.
bool IsCursorOnActionKey(int key) {
    return key == keys::Tab || key == keys::Return || key == keys::Escape || key == 'i' || key == '`';
}

ButtonState StateOf(int key) {
    const Controls& controls = Controls::Instance();
    if (!controls.isCursorLocked && !IsCursorOnActionKey(key)) return ButtonState::NONE;
    return controls.Pressed(key)    ? ButtonState::DOWN
           : controls.Released(key) ? ButtonState::UP
           : controls.Held(key)     ? ButtonState::PRESS
                                    : ButtonState::NONE;
}

GameOption::Sensitivity& TurningNow() {
    return GameOption::Current().SensitivityOf(Controls::Instance().usesTouch);
}

void Turn(float by, const char* text) {
    QivInputManager::SetMouseSensitivity(QivInputManager::MouseSensitivity() + by);
    MatchEvents::Instance().settingChanged(engine::Format(text, QivInputManager::MouseSensitivity()));
    GameOption::Save();
}
void OnMouseSensitiveUp() { Turn(0.05f, "MouseSensitiveUp : {0:F2}"); }
void OnMouseSensitiveDown() { Turn(-0.05f, "MouseSensitiveDown : {0:F2}"); }

}  // namespace

struct QivInputManager::State {
    bool init = false;
    UserKey userKey;
    std::map<Command, KeyInputStatus> inputCommandMap;

    static State& Now() { return engine::ProcessState::Of<State>(); }
    void Bind();
};

void QivInputManager::State::Bind() {
    inputCommandMap.clear();
    for (const auto& [command, key] :
         std::initializer_list<std::pair<Command, int>>{{Command::ESC, keys::Escape},
                                                        {Command::Jump, keys::Space},
                                                        {Command::StatusBoard, keys::Tab},
                                                        {Command::MouseSensitiveUp, ']'},
                                                        {Command::MouseSensitiveDown, '['},
                                                        {Command::Chat, keys::Return},
                                                        {Command::DevModeWeaponList, 'i'},
                                                        {Command::Key_F2, keys::F2},
                                                        {Command::Key_F5, keys::F5},
                                                        {Command::Key_Option, '`'},
                                                        {Command::Key_O, 'o'},
                                                        {Command::RadioMessageZ, 'z'},
                                                        {Command::RadioMessageX, 'x'},
                                                        {Command::RadioMessageC, 'c'},
                                                        {Command::RadioSound1, '1'},
                                                        {Command::RadioSound2, '2'},
                                                        {Command::RadioSound3, '3'},
                                                        {Command::RadioSound4, '4'},
                                                        {Command::RadioSound5, '5'}})
        inputCommandMap[command].key = key;
}

void QivInputManager::Init() {
    if (std::exchange(init(), true)) return;
    State::Now().Bind();
    RegKeyEvent(Command::MouseSensitiveUp, ButtonState::DOWN, &OnMouseSensitiveUp);
    RegKeyEvent(Command::MouseSensitiveDown, ButtonState::DOWN, &OnMouseSensitiveDown);
}
bool& QivInputManager::init() { return State::Now().init; }

void QivInputManager::OnUpdate() {
    for (auto& [command, status] : State::Now().inputCommandMap) {
        status.state = StateOf(status.key);
        const auto action = status.actions[static_cast<std::size_t>(status.state)];  // it may replace itself
        action();
    }
}

void QivInputManager::RegKeyEvent(Command Com, ButtonState BState, engine::Handler<> EventFunc) {
    auto& commands = State::Now().inputCommandMap;
    if (const auto found = commands.find(Com); found != commands.end())
        found->second.actions[static_cast<std::size_t>(BState)] = std::move(EventFunc);
}

ButtonState QivInputManager::GetButtonState(Command command) {
    const auto& commands = State::Now().inputCommandMap;
    const auto found = commands.find(command);
    return found == commands.end() ? ButtonState::NONE : found->second.state;
}
bool QivInputManager::IsCommandOn(Command command) {
    const ButtonState state = GetButtonState(command);
    return state == ButtonState::DOWN || state == ButtonState::PRESS;
}
float QivInputManager::GetAxis(InputAxis) { return 0; }  // no axis is bound: thumbs turn the view

float QivInputManager::MouseSensitivity() { return TurningNow().normal; }
void QivInputManager::SetMouseSensitivity(float sensitivity) {
    TurningNow().normal = std::clamp(sensitivity, 0.0f, 1.0f);
}
// In the middle a full turn takes 7200 steps: 23 cm of a mouse with 800 steps an inch, 11 cm with 1600. Each
// end is four times as slow or as fast, and equal distances on the slider feel alike.
float QivInputManager::RadiansPerMouseStep(float sensitivity) {
    constexpr float kMiddle = 2 * std::numbers::pi_v<float> / 7200;
    return kMiddle * std::pow(4.0f, 2 * sensitivity - 1);
}
float& QivInputManager::ZoomMouseSensitivity() { return TurningNow().scoped; }
const QivInputManager::UserKey& QivInputManager::GetUserKey() { return State::Now().userKey; }
void QivInputManager::SetUserKey(const UserKey& keys) {
    State::Now().userKey = keys;
    if (init()) State::Now().Bind();
}
