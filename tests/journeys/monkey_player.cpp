#include "tests/journeys/monkey_player.h"

#include "app/auto_player.h"
#include "app/game_session.h"
#include "client/lobby/rooms/game_room.h"
#include "client/match/in_game_loading_scene.h"
#include "engine/core/date.h"
#include "engine/core/files.h"
#include "engine/ui/text_input.h"
#include "tests/journeys/client_state.h"
#include "tests/journeys/game_clock.h"
#include "tests/packed_content.h"
#include "tools/tour.h"
#include "tools/visible_widgets.h"

using namespace engine;

namespace {

bool IsInLobby() {
    return !Ui::current->isInputBlocked && tools::FindTouchPoint("BtnQp") &&
           tools::FindTouchPoint("BtnRooms");
}

// AutoPlayer sends window events. There is no window here that would pass them on, so this does it.
void HandleWindowEvents() {
    for (SDL_Event event; SDL_PollEvent(&event);) {
        const bool isDown = event.type == SDL_KEYDOWN || event.type == SDL_MOUSEBUTTONDOWN;
        if (event.type == SDL_MOUSEMOTION)
            Controls::Instance().QueueMouse({event.motion.xrel, -event.motion.yrel}, 0);
        else if (event.type == SDL_KEYDOWN || event.type == SDL_KEYUP)
            Controls::Instance().QueueKey(event.key.keysym.sym, isDown);
        else if (event.type == SDL_MOUSEBUTTONDOWN || event.type == SDL_MOUSEBUTTONUP)
            Controls::Instance().QueueKey(keys::Mouse0, isDown);
    }
}

// Moves the game's calendar, as the test has done with that of the servers.
void SetCalendar(int daysAhead) {
    constexpr double kSecondsPerDay = 86'400;
    Date::SetFixedTime({});
    Date::SetFixedTime(Date::UtcNow().PlusSeconds(daysAhead * kSecondsPerDay));
}

// Whether a log line only says that the servers have refused something, which is right for random input.
bool IsRefusal(const std::string& line) {
    static constexpr const char* kRefusals[] = {
        "fail code : ",                         // a wrong text in a login form
        "fail request coupon",                  // a text that is no coupon
        "CHECK_ATTENDANCE_EVENT Error: 3303"};  // the day ended while the player looked at its gift
    return std::ranges::any_of(kRefusals, [&](const char* text) { return line.find(text) != line.npos; });
}

}  // namespace

// A button that leads towards a destination. It isn't tapped while the object `unlessVisible` is there.
struct MonkeyPlayer::UiStep {
    const char* tap;
    const char* unlessVisible = "";
};

MonkeyPlayer::MonkeyPlayer(std::string name, const std::string& servers, std::filesystem::path folder,
                           unsigned seed)
    : name_(std::move(name)),
      servers_(servers),
      folder_(std::move(folder)),
      random_(seed),
      connection_(static_cast<unsigned short>(std::stoi(servers.substr(servers.rfind(':') + 1)))) {
    SDL_InitSubSystem(SDL_INIT_EVENTS);
    Start();
}

void MonkeyPlayer::Start() {
    ConfigureGame(PackedContentFolder(), folder_ / name_, servers_);
    Application::Instance().customUrlOpener = [](const std::string&) { return true; };
    stage_.emplace();
    lastFrame_ = GameSeconds();
    LoadFirstScene(stage_->world);
}

void MonkeyPlayer::Restart() {
    Log("restarts the game");
    stage_.reset();
    Start();
}

void MonkeyPlayer::RunFrames(double seconds) {
    constexpr double kLongestFrame =
        0.1;  // longer ones are the fault of a busy machine, and count only in part
    const double end = GameSeconds() + seconds;
    do {
        connection_.Update();
        std::this_thread::sleep_for(std::chrono::milliseconds(15));
        HandleWindowEvents();
        if (const auto daysAhead = ReadFile(folder_ / "calendar/days")) SetCalendar(std::stoi(*daysAhead));
        const double now = GameSeconds(), duration = now - lastFrame_;
        lastFrame_ = now;
        stage_->RunFrames(1, duration);
        if (connection_.IsWorking()) connectedTime_ += std::min(duration, kLongestFrame);
        CheckForFaults();
    } while (GameSeconds() < end);
    if (Application::Instance().IsQuitting()) Restart();
}

void MonkeyPlayer::WaitForConnection() {
    constexpr double kLatestMessage = 5;  // seconds until all messages have arrived
    connection_.Restore();
    while (!connection_.IsWorking()) RunFrames(0.1);
    RunFrames(kLatestMessage);
}

// Throws a JourneyError if the game has logged an error, or has blocked touches for too long although its
// connection works.
void MonkeyPlayer::CheckForFaults() {
    constexpr double kLongestBlock = 15;  // seconds
    for (const std::string& line : std::exchange(stage_->log, {})) {
        Log("   log:", line);
        if (!IsRefusal(line) && tools::Tour::IsError(line)) throw JourneyError("in the log: " + line);
    }
    if (!stage_->ui.isInputBlocked) unblockedTime_ = connectedTime_;
    if (connectedTime_ - unblockedTime_ > kLongestBlock) throw JourneyError("touches stay blocked");
}

// Remembers what the player does, for the report about an error.
void MonkeyPlayer::Log(const std::string& action, const std::string& object) {
    constexpr std::size_t kMaxLines = 200;
    history_.push_back(Format("{0:F1} ", std::fmod(GameSeconds(), 10'000)) + action + " " + object);
    if (history_.size() > kMaxLines) history_.pop_front();
}

std::string MonkeyPlayer::History() const {
    std::string text;
    for (const auto& line : history_) text += line + "\n";
    return text + tools::DescribeVisibleWidgets();
}

// ---- random input ----

void MonkeyPlayer::SendRandomInput(const std::string& page) {
    if (random_() % 60 == 0) {
        Log("has trouble with the connection");
        connection_.CauseRandomFault(random_);
    }
    auto widgets = tools::FindTouchableWidgets();
    const auto isElsewhere = [&](const tools::TouchableWidget& widget) {
        return widget.area->Owner().Path().find(page) == std::string::npos;
    };
    const bool staysOnPage = random_() % 4 && !std::ranges::all_of(widgets, isElsewhere);
    if (staysOnPage) std::erase_if(widgets, isElsewhere);

    const unsigned choice = random_() % 100;
    const bool isInMatch = Controls::Instance().isCursorLocked;
    if (isInMatch && tools::FindVisible("death/all")) Log("has been shot");
    const bool isWaiting = widgets.size() < 2;  // for a countdown, or while something is loading
    if (isWaiting && random_() % 8) return RunFrames(2);
    if (isInMatch && random_() % 6 == 0) return SwitchWeaponsWhileFiring();
    if (choice < 4)
        PressKey(choice < 2 ? keys::Escape : keys::Return, 0.05);
    else if (choice < 8 || (isInMatch && choice < 70))
        PressRandomKey(isInMatch, isInMatch && choice % 3 == 0);
    else if (!widgets.empty())
        Touch(ChooseTouchPoint(widgets), choice < 18);
    const bool turnsAround = isInMatch && random_() % 8 == 0;
    if (turnsAround) Controls::Instance().QueueMouse({static_cast<int>(random_() % 800) - 400, 0}, 0);
    RunFrames((isInMatch ? 5 : 1) * (0.03 + 0.01 * (random_() % 40)));
}

// Fires, or presses a random key. In a match, the player may hold the key for up to a second, for example to
// walk.
void MonkeyPlayer::PressRandomKey(bool isInMatch, bool fires) {
    constexpr std::string_view kKeys = "wasdwasdrfge12345q \tzxc";
    const int key = fires ? keys::Mouse0 : kKeys[random_() % kKeys.size()];
    const double seconds = isInMatch ? 0.1 * (random_() % 10) : 0.05;
    PressKey(key, seconds);
}

// Returns a point on a random widget. Widgets that were touched less often before are more probable.
glm::vec2 MonkeyPlayer::ChooseTouchPoint(const std::vector<tools::TouchableWidget>& widgets) {
    std::vector<double> weights;
    for (const auto& widget : widgets)
        weights.push_back(1.0 / (1 + touchCounts_[widget.area->Owner().Path()]));
    std::discrete_distribution<std::size_t> distribution(weights.begin(), weights.end());
    const auto randomFraction = [&] { return 0.2f + 0.6f * static_cast<float>(random_() % 100) / 100; };
    glm::vec2 point{0, 0};
    for (int attempt = 0; attempt < 10; ++attempt) {
        const auto& widget = widgets[distribution(random_)];
        point = widget.bounds.PointAt({randomFraction(), randomFraction()});
        const bool isCovered = stage_->ui.TouchAreaAt(point) != widget.area;
        if (!isCovered) break;
    }
    return point;
}

void MonkeyPlayer::Touch(glm::vec2 position, bool drags) {
    const auto area = stage_->ui.TouchAreaAt(position);
    const std::string path = area ? area->Owner().Path() : "nothing";
    ++touchCounts_[path];
    Log(drags ? "drags" : "taps", path);
    stage_->SendTouch(0, engine::TouchEvent::Phase::Down, position);
    for (int move = 0; drags && move < 5; ++move) {
        position += glm::vec2(static_cast<int>(random_() % 80) - 40, static_cast<int>(random_() % 80) - 40);
        stage_->Move(position);
        RunFrames(0);
    }
    if (random_() % 2) RunFrames(0.05);
    stage_->Release(position);
    if (const auto input = FocusedInput()) TypeRandomText(*input);
}

// Switches between weapons faster than the game can change them, and holds the trigger meanwhile. Uses either
// the buttons for fingers or the keys.
void MonkeyPlayer::SwitchWeaponsWhileFiring() {
    using enum engine::TouchEvent::Phase;
    constexpr int kFireFinger = 1, kWeaponFinger = 2;
    const struct {
        const char* button;
        int key;
    } weapons[] = {{"weapons/slot0", '1'}, {"weapons/slot1", '2'}, {"weapons/slot2", '3'},
                   {"weapons/slot3", '4'}, {"weapons/slot4", '5'}, {"right/swap", 'q'}};
    const auto fireButton = random_() % 2 ? tools::FindTouchPoint("fire") : std::nullopt;
    Log("switches weapons", fireButton ? "with fingers" : "with keys");
    if (fireButton)
        stage_->SendTouch(kFireFinger, Down, *fireButton);
    else
        stage_->SendKey(keys::Mouse0, true);
    for (int switches = 1 + random_() % 5; switches > 0; --switches) {
        RunFrames(0.05 * (random_() % 10));
        const auto& [button, key] = weapons[random_() % std::size(weapons)];
        if (!fireButton) {
            PressKey(key, 0.05);
        } else if (const auto point = tools::FindTouchPoint(button)) {
            Log("taps", button);
            stage_->SendTouch(kWeaponFinger, Down, *point);
            RunFrames(0.05);
            stage_->Release(*point, kWeaponFinger);
        }
    }
    if (fireButton)
        stage_->Release(*fireButton, kFireFinger);
    else
        stage_->SendKey(keys::Mouse0, false);
}

// Returns the text input that the player types in, or null.
Ref<TextInput> MonkeyPlayer::FocusedInput() const {
    const auto selected = stage_->ui.Selected();
    const auto input = selected ? selected->Get<TextInput>() : nullptr;
    return input && input->IsFocused() ? input : nullptr;
}

// Types a text that could cause trouble, presses some keys that edit it, and sometimes submits it.
void MonkeyPlayer::TypeRandomText(TextInput& input) {
    static const std::vector<std::string> kTexts{
        "7",
        "4711",
        "Heron",
        "Wasp",
        "\"'; --{0}%s",
        "delete",
        "[ff0000]red[-][b]",
        "two\nlines\tand a tab",
        "\u30db\U0001f426",                                                 // Japanese, and a bird
        "\u200b\u200bnothing\u200b\ufeff",                                  // with invisible characters
        "\u202eflow \u0627\u0644\u062d\u0628",                              // from right to left
        "e\u0301\u0301\u0301\u0301",                                        // a letter with four accents
        "\U0001f468\u200d\U0001f469\u200d\U0001f467 \U0001f1e7\U0001f1f7",  // a family and a flag
        "\u200d",
        "a rather long text that no field of a game has the room for",
        std::string(20'000, 'x')};
    static constexpr int kEditKeys[] = {keys::Backspace,
                                        keys::Delete,
                                        keys::Left,
                                        keys::Right,
                                        keys::Home,
                                        keys::End,
                                        'a',
                                        'x',
                                        'v',
                                        'z',
                                        'y'};
    const std::string path = input.Owner().Path();
    std::string text = kTexts[random_() % kTexts.size()];
    // Mostly right texts here, so that the player gets through the login.
    if (path.ends_with("EmailInput") && random_() % 4) text = name_ + "@example.org";
    if (path.ends_with("PasswordInput") && random_() % 4) text = "dry-fur-7";
    Log("types", text.substr(0, 60));
    input.Type(text);
    for (int presses = random_() % 6; presses > 0 && input.IsFocused(); --presses) {
        const int key = kEditKeys[random_() % std::size(kEditKeys)];
        const bool isLetter = key >= 'a' && key <= 'z';  // like Ctrl+V
        input.Press(key, {.shift = random_() % 3 == 0, .control = isLetter});
    }
    if (random_() % 3 == 0) input.Submit();
}

void MonkeyPlayer::PressKey(int key, double seconds) {
    Log("presses key", std::to_string(key));
    if (const auto input = key == keys::Return ? FocusedInput() : nullptr) {
        if (!stage_->ui.isInputBlocked) input->Submit();
        return;
    }
    stage_->SendKey(key, true);
    RunFrames(seconds);
    stage_->SendKey(key, false);
}

// ---- going to a certain screen ----

// Taps the first available button of the list again and again, until the player has arrived. Presses Escape
// if there is none for some time. Throws a JourneyError if the player doesn't arrive at all.
void MonkeyPlayer::NavigateTo(const std::vector<UiStep>& steps, const std::string& destination,
                              const std::function<bool()>& hasArrived, bool makesDetours) {
    constexpr double kTimeout = 100;    // seconds with a working connection
    constexpr double kLoadingTime = 4;  // seconds in which a screen may have none of the buttons yet
    Log("goes", destination);
    const double begin = connectedTime_;
    for (double lastProgress = begin; !hasArrived(); RunFrames(0.5)) {
        if (connectedTime_ - begin > kTimeout) throw JourneyError("there is no way " + destination);
        const bool isCountingDown = tools::FindTouchPoint("gameroom_new/cancel").has_value();
        if (isCountingDown) continue;
        const auto widgets = tools::FindTouchableWidgets();
        if (makesDetours && !widgets.empty() && random_() % 6 == 0) Touch(ChooseTouchPoint(widgets), false);
        if (TapFirstAvailable(steps) || stage_->ui.isInputBlocked) {
            lastProgress = connectedTime_;
        } else if (connectedTime_ - lastProgress > kLoadingTime && widgets.size() > 1) {
            PressKey(keys::Escape, 0.05);
            lastProgress = connectedTime_;
        }
    }
}

bool MonkeyPlayer::TapFirstAvailable(const std::vector<UiStep>& steps) {
    for (const UiStep& step : steps) {
        const bool isSkipped = *step.unlessVisible && tools::FindVisible(step.unlessVisible);
        const auto point = isSkipped ? std::nullopt : tools::FindTouchPoint(step.tap);
        if (!point) continue;
        const bool confirmsNickname = std::string_view(step.tap) == "dialog/create/okay";
        const auto nickname = confirmsNickname ? tools::FindVisible("dialog/create/name") : nullptr;
        if (nickname) nickname->Get<TextInput>()->text = name_;
        Log("taps", step.tap);
        stage_->SendTouch(0, engine::TouchEvent::Phase::Down, *point);
        RunFrames(0.06);
        stage_->Release(*point);
        return true;
    }
    return false;
}

void MonkeyPlayer::GoToLobby(bool makesDetours) {
    static const std::vector<UiStep> kSteps{{"again"},  // is shown while the servers are closed
                                            {"BTNOkay"},
                                            {"terms/box", "terms/box/check"},
                                            {"privacy/box", "privacy/box/check"},
                                            {"confirm"},
                                            {"dialog/create/okay"},
                                            {"fail/okay"},
                                            {"GuestloginBTN"},
                                            {"startgiftpopup_new/take"},
                                            {"one/okay"},
                                            {"two/okay"},
                                            {"rows/row1"},
                                            {"windows/create/cancel"},
                                            {"leave"},
                                            {"close"},
                                            {"back"},
                                            {"okay"},
                                            {"done"},
                                            {"buttons/no"},
                                            {"ExitBTN"},
                                            {"ButtonCancel"}};
    NavigateTo(kSteps, "to the lobby", IsInLobby, makesDetours);
}

void MonkeyPlayer::CreateRoom() {
    NavigateTo(
        {{"roommakepopup/yes"}, {"make"}, {"BtnRooms"}, {"one/okay"}, {"close"}, {"again"}, {"rows/row1"}},
        "into a new room", [] { return !DescribeRoom().empty(); });
}

void MonkeyPlayer::JoinRoom() {
    const auto hasArrived = [] { return bool(tools::FindVisible("gameroom_new")); };
    NavigateTo({{"BtnQp"}, {"one/okay"}, {"close"}, {"again"}, {"rows/row1"}}, "into a room", hasArrived);
}

// Gives up when the player stays alone in the room, because then no match can begin. Sometimes the player's
// game crashes during the countdown, or loses its connection while the match is loading.
void MonkeyPlayer::EnterMatch() {
    constexpr double kLongestWait = 40;  // seconds alone in the room
    const double begin = connectedTime_;
    const auto isAloneForLong = [&] {
        return connectedTime_ - begin > kLongestWait && !DescribeRoom().empty() &&
               GameRoom::sData().ToArrayValue().size() < 2;
    };
    const auto hasArrived = [&] { return IsInMatch() || isAloneForLong(); };
    const std::vector<UiStep> steps{{"start"}, {"one/okay"}, {"two/cancel"}, {"BtnQp"},
                                    {"close"}, {"again"},    {"rows/row1"},  {"okay"}};
    const auto accident = random_() % 4;
    const bool crashes = accident == 0, losesConnection = accident == 1;
    if (crashes) {
        const auto isCountingDown = [] { return tools::FindTouchPoint("gameroom_new/cancel").has_value(); };
        NavigateTo(steps, "to a countdown", [&] { return hasArrived() || isCountingDown(); });
        if (isCountingDown()) {
            Restart();
            GoToLobby(false);
        }
    }
    if (losesConnection) {
        NavigateTo(steps, "to a match that is loading",
                   [&] { return hasArrived() || InGameLoadingScene::IsShown(); });
        Log("loses the connection");
        connection_.Interrupt(5 + random_() % 15);
    }
    NavigateTo(steps, "to a match", hasArrived);
    AutoPlayer::StartActivity(AutoPlayer::Activity::Fight);
}

void MonkeyPlayer::StandStill() {
    AutoPlayer::StartActivity(AutoPlayer::Activity::Stand);
    WaitForConnection();
}

void MonkeyPlayer::WaitForMatchEnd() {
    const bool isAgainstBots = GameRoom::currentRoomInfo().RN == GameRoom::sAIRoomNo;
    if (isAgainstBots) return;  // bots never leave, so such a match could last too long
    NavigateTo({{"okay"}, {"close"}}, "to the end of the match", [] { return !IsInMatch(); });
}
