#include "engine/application/program.h"

#include <SDL.h>

#include <atomic>
#include <cstdio>

#include "engine/application/application.h"
#include "engine/application/keyboard.h"
#include "engine/audio/audio_output.h"
#include "engine/core/main_thread.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/render/camera.h"
#include "engine/render/screen.h"
#include "engine/ui/text_input.h"

namespace engine {

namespace {

constexpr int kMouse = 0;  // the id of the finger that the mouse is

// After news of the window its picture may be gone. And it takes a new size only once one was drawn for that.
constexpr int kLost = 2;

// SDL's numbers are ours for all that has a letter.
int KeyOf(SDL_Keycode code) {
    struct Range {
        SDL_Keycode first, last;
        int key;
    };
    static constexpr Range kRanges[] = {{SDLK_KP_1, SDLK_KP_9, keys::Keypad0 + 1},
                                        {SDLK_KP_0, SDLK_KP_0, keys::Keypad0},
                                        {SDLK_KP_PERIOD, SDLK_KP_PERIOD, keys::KeypadPeriod},
                                        {SDLK_KP_ENTER, SDLK_KP_ENTER, keys::Return},
                                        {SDLK_KP_DIVIDE, SDLK_KP_PLUS, keys::KeypadDivide},
                                        {SDLK_F1, SDLK_F12, keys::F1},
                                        {SDLK_AC_BACK, SDLK_AC_BACK, keys::Escape},  // of a phone
                                        {SDLK_UP, SDLK_UP, keys::Up},
                                        {SDLK_DOWN, SDLK_DOWN, keys::Down},
                                        {SDLK_RIGHT, SDLK_RIGHT, keys::Right},
                                        {SDLK_LEFT, SDLK_LEFT, keys::Left},
                                        {SDLK_INSERT, SDLK_INSERT, keys::Insert},
                                        {SDLK_HOME, SDLK_HOME, keys::Home},
                                        {SDLK_END, SDLK_END, keys::End},
                                        {SDLK_PAGEUP, SDLK_PAGEUP, keys::PageUp},
                                        {SDLK_PAGEDOWN, SDLK_PAGEDOWN, keys::PageDown},
                                        {SDLK_CAPSLOCK, SDLK_CAPSLOCK, keys::CapsLock},
                                        {SDLK_RSHIFT, SDLK_RSHIFT, keys::RightShift},
                                        {SDLK_LSHIFT, SDLK_LSHIFT, keys::LeftShift},
                                        {SDLK_RCTRL, SDLK_RCTRL, keys::RightControl},
                                        {SDLK_LCTRL, SDLK_LCTRL, keys::LeftControl},
                                        {SDLK_RALT, SDLK_RALT, keys::RightAlt},
                                        {SDLK_LALT, SDLK_LALT, keys::LeftAlt}};
    if (code >= 0 && code < 256) return code;
    for (const Range& range : kRanges)
        if (code >= range.first && code <= range.last) return range.key + (code - range.first);
    return 0;
}

// Letters, digits and brackets go by their place, so that a game's keys lie together on every keyboard.
int PlaceOf(const SDL_Keysym& pressed) {
    const int place = pressed.scancode;
    if (place >= SDL_SCANCODE_A && place <= SDL_SCANCODE_Z) return 'a' + place - SDL_SCANCODE_A;
    if (place >= SDL_SCANCODE_1 && place <= SDL_SCANCODE_9) return '1' + place - SDL_SCANCODE_1;
    if (place == SDL_SCANCODE_0) return '0';
    if (place == SDL_SCANCODE_LEFTBRACKET) return '[';
    if (place == SDL_SCANCODE_RIGHTBRACKET) return ']';
    return KeyOf(pressed.sym);
}

// A field may come or go with them.
bool Answers(const SDL_Event& event) {
    const bool isKey = (event.type == SDL_KEYDOWN || event.type == SDL_KEYUP) && !event.key.repeat;
    const SDL_Keycode key = isKey ? event.key.keysym.sym : 0;
    return key == SDLK_RETURN || key == SDLK_KP_ENTER || key == SDLK_ESCAPE || key == SDLK_AC_BACK;
}

// Some keys mean something besides the field that one writes in; the others are only letters there.
bool ReachesBeyondFields(int key) {
    return key == keys::Escape || key == keys::Up || key == keys::Down ||
           (key >= keys::F1 && key <= keys::F11);
}

}  // namespace

class Program::EventHandler : public Object {
public:
    bool watched = true;  // has the keyboard

    explicit EventHandler(Program& program) : program_(program) { SDL_AddEventWatch(&AwaitText, this); }
    ~EventHandler() override { SDL_DelEventWatch(&AwaitText, this); }

    void Take() {
        Controls& controls = Controls::Instance();
        turned_.clear();
        answered_ = false;
        FollowDesktop();
        for (const auto& touch : std::exchange(waiting_, {})) Pass(touch);
        if (const auto typed = std::exchange(typed_, {})) TakeTyped(*typed);
        SDL_Event event;
        while (!HoldsBack() && SDL_PeepEvents(&event, 1, SDL_GETEVENT, SDL_FIRSTEVENT, SDL_LASTEVENT) > 0)
            if (event.type >= SDL_KEYDOWN && event.type < SDL_MOUSEMOTION)
                TakeTyped(event);
            else
                TakeEvent(event);
        if (moved_) {  // many times a frame, but the last one tells it all
            const auto phase = mouseDown_ ? Touch::Phase::Moved : Touch::Phase::Hovering;
            Pass({kMouse, phase, mouse_, std::exchange(wheel_, 0)});
            moved_ = false;
        }
        controls.BeginFrame();
        // While the mouse is locked, X tells twice of fingers, and no more of those that were there before.
        FollowCursor(controls.isCursorLocked && !controls.usesTouch);
        SDL_ShowCursor(controls.isCursorLocked ? SDL_DISABLE : SDL_ENABLE);
        FollowField();
    }

private:
    // On a phone the keyboard comes and goes with the field that one writes in.
    void FollowField() {
        auto input = TextInput::Current();
        if (input && writes_ && !SDL_IsTextInputActive()) {
            input->Focus(false);  // who closes the keyboard has written enough; the next touch brings it back
            input = nullptr;
        }
        if (input) ShowPlace(*input);
        if (composes_ && !(input && input->IsComposing())) composes_ = false, SDL_ClearComposition();
        const bool wrote = std::exchange(writes_, bool(input)), awaits = awaitsText_.exchange(false);
        if (writes_ && !wrote) SDL_StartTextInput();
        // Those that still wait would be gone with it, or come for what opens only in this frame.
        if (!writes_ && !awaits && !answered_ && !HoldsBack() && SDL_IsTextInputActive()) SDL_StopTextInput();
    }

    // Somebody types on while a frame takes long. So letters are kept from the press on that may open a
    // field, not only once it is open.
    static int SDLCALL AwaitText(void* hands, SDL_Event* event) {
        const bool isClick = event->type == SDL_MOUSEBUTTONDOWN || event->type == SDL_MOUSEBUTTONUP;
        if (!Answers(*event) && !(isClick && !SDL_GetRelativeMouseMode())) return 0;
        static_cast<EventHandler*>(hands)->awaitsText_ = true;
        SDL_EventState(SDL_TEXTINPUT, SDL_ENABLE);
        return 0;
    }

    // Hands do one thing after the other: what waits for the next frame holds back all that follows.
    bool HoldsBack() const { return typed_ || !waiting_.empty(); }

    // What was typed after an answer or a tap is for whatever that opens, or for the game if it closes a
    // field. So it waits.
    void TakeTyped(const SDL_Event& event) {
        if (answered_) return void(typed_ = event);
        answered_ = Answers(event);
        TakeEvent(event);
    }

    // From the window's points, y down.
    glm::vec2 ToPixels(float x, float y) const {
        glm::ivec2 points;
        SDL_GetWindowSize(program_.window.Handle(), &points.x, &points.y);
        const glm::vec2 size = program_.window.Size(),
                        part = glm::vec2(x, y) / glm::vec2(glm::max(points, 1));
        return {part.x * size.x, (1 - part.y) * size.y};
    }

    // A tap that is shorter than a frame ends in the next one, so that whoever asks in between sees it. And
    // the next tap waits until it is seen what this one has changed.
    void Pass(const engine::Touch& touch) {
        const bool turns = touch.phase == Touch::Phase::Down || touch.Ends();
        if ((turns && std::ranges::count(turned_, touch.id)) ||
            std::ranges::count(waiting_, touch.id, &Touch::id))
            return waiting_.push_back(touch);
        if (turns) turned_.push_back(touch.id);
        answered_ = answered_ || touch.phase == Touch::Phase::Up;
        Controls::Instance().QueueTouch(touch);
        program_.ui.HandleTouch(touch);
    }

    void TakeEvent(const SDL_Event& event) {
        switch (event.type) {
            case SDL_QUIT:
                return Application::Instance().Quit();
            case SDL_APP_WILLENTERBACKGROUND:
                LetGo();
                return Application::Instance().SetPaused(true);
            case SDL_APP_DIDENTERFOREGROUND:
                return Application::Instance().SetPaused(false);
            case SDL_WINDOWEVENT:
                program_.lost_ = kLost;
                if (event.window.event == SDL_WINDOWEVENT_FOCUS_GAINED)
                    watched = true, cameBack_ = SDL_GetTicks64();
                if (event.window.event == SDL_WINDOWEVENT_FOCUS_LOST) watched = false, LetGo();
                return;
            case SDL_KEYDOWN:
            case SDL_KEYUP:
                return TakeKey(event.key);
            case SDL_TEXTINPUT:
                return TakeText(event.text.text);
            case SDL_TEXTEDITING:
                return Compose(event.edit.text);
            case SDL_TEXTEDITING_EXT:  // the same, when it is long
                Compose(event.editExt.text);
                return SDL_free(event.editExt.text);
            case SDL_MOUSEMOTION:
            case SDL_MOUSEBUTTONDOWN:
            case SDL_MOUSEBUTTONUP:
            case SDL_MOUSEWHEEL:
                return TakeMouse(event);
            case SDL_FINGERDOWN:
            case SDL_FINGERMOTION:
            case SDL_FINGERUP:
                return TakeFinger(event.tfinger);
            default:
                return;
        }
    }

    void Compose(const std::string& letters) {
        const auto input = TextInput::Current();
        composes_ = !letters.empty();
        if (composes_ || (input && input->IsComposing())) composed_ = letters;
        if (input) input->SetComposition(letters);
    }

    // An input method may decide what its field took long ago, as it was sent or left.
    void TakeText(const std::string& letters) {
        const auto input = TextInput::Current();
        const bool composes = input && input->IsComposing(), isTaken = !composes && composed_ == letters;
        composes_ = false;
        if (composes || !IsDecided()) composed_.clear();
        if (input && !isTaken) input->Type(letters);
    }

    // By events that still wait: some input methods tell of the key that ends a syllable before they tell of
    // the syllable.
    bool IsDecided() const {
        std::array<SDL_Event, 32> texts;
        const int count =
            SDL_PeepEvents(texts.data(), texts.size(), SDL_PEEKEVENT, SDL_TEXTINPUT, SDL_TEXTINPUT);
        SDL_Event next;  // what he composes then: nothing, unless the key only belongs to it, as Shift does
        return SDL_PeepEvents(&next, 1, SDL_PEEKEVENT, SDL_TEXTEDITING, SDL_TEXTEDITING) > 0 &&
               !*next.edit.text &&
               std::any_of(texts.begin(), texts.begin() + std::max(count, 0),
                           [&](const SDL_Event& event) { return composed_ == event.text.text; });
    }

    void TakeKey(const SDL_KeyboardEvent& event) {
        const int place = PlaceOf(event.keysym), letter = KeyOf(event.keysym.sym),
                  key = letter ? letter : place;
        if (!key) return;
        const bool down = event.type == SDL_KEYDOWN;
        const auto input = down ? TextInput::Current() : nullptr;
        const bool composes = input && input->IsComposing(), isDecided = down && IsDecided();
        if (composes && isDecided) input->Type(composed_);
        if (down && !composes && !isDecided) composed_.clear();
        const TextInput::Held held{bool(event.keysym.mod & KMOD_SHIFT), bool(event.keysym.mod & KMOD_CTRL)};
        if (input && key == keys::Tab) return input->FocusNext(held.shift);  // no key of the game meanwhile
        if (!event.repeat && (!input || ReachesBeyondFields(key))) Controls::Instance().QueueKey(place, down);
        if (!input) return;
        if (key != keys::Return) return input->Press(key, held);
        if (!event.repeat && !program_.ui.blocked) input->Submit();
    }

    // Where an input method may show what there is to choose from.
    void ShowPlace(const TextInput& input) const {
        const auto field = input.Owner().Get<Widget>();
        if (!field) return;
        const Rect area = field->Area();
        const Pose& pose = input.Owner().Global();
        glm::ivec2 points;
        SDL_GetWindowSize(program_.window.Handle(), &points.x, &points.y);
        const auto place = [&](const glm::vec2& corner) {
            const glm::vec2 part =
                Screen::Instance().ToPixels(glm::vec2(pose.FromLocal({corner, 0}))) / Screen::Instance().size;
            return glm::ivec2(glm::vec2(part.x, 1 - part.y) * glm::vec2(points));
        };
        const glm::ivec2 low = place(area.low), high = place(area.high);
        const SDL_Rect rect{low.x, high.y, high.x - low.x, low.y - high.y};
        SDL_SetTextInputRect(&rect);
    }

    // The click itself may be told some frames after what it has done.
    bool BringsToFront() const {
        constexpr Uint64 kLater = 200;  // ms
        return !watched || (cameBack_ && SDL_GetTicks64() < *cameBack_ + kLater);
    }

    // What the first finger does that came while the mouse was locked, X tells as the mouse's, too.
    bool FollowsFinger(const SDL_Event& event) const {
        constexpr Uint32 kAtOnce = 50;  // ms
        return touched_ && event.common.timestamp - touched_->timestamp < kAtOnce;
    }

    // The left button is a finger, unless the cursor is locked and has no place.
    void TakeMouse(const SDL_Event& event) {
        Controls& controls = Controls::Instance();
        const bool isFinger = event.type == SDL_MOUSEMOTION  ? event.motion.which == SDL_TOUCH_MOUSEID
                              : event.type == SDL_MOUSEWHEEL ? event.wheel.which == SDL_TOUCH_MOUSEID
                                                             : event.button.which == SDL_TOUCH_MOUSEID;
        const bool follows = FollowsFinger(event);
        if (isFinger || (follows && touched_->type == SDL_FINGERDOWN && event.type == SDL_MOUSEBUTTONDOWN))
            return;  // it is told as one, too
        if (event.type == SDL_MOUSEMOTION && controls.isCursorLocked && !watched)
            return;  // it moves in another window
        if (!follows && (event.type != SDL_MOUSEMOTION || SDL_GetTicks64() > movedByItself_))
            controls.usesTouch = false;
        if (event.type == SDL_MOUSEMOTION) {
            if (controls.isCursorLocked && !locked_)
                return;  // it was free until now, and comes from anywhere
            controls.QueueMouse({event.motion.xrel, -event.motion.yrel}, 0);
            if (controls.isCursorLocked) return;
            mouse_ = ToPixels(static_cast<float>(event.motion.x), static_cast<float>(event.motion.y));
            moved_ = true;
        } else if (event.type == SDL_MOUSEWHEEL) {
            const float turned =
                event.wheel.preciseY != 0 ? event.wheel.preciseY : static_cast<float>(event.wheel.y);
            controls.QueueMouse({0, 0}, turned);
            if (controls.isCursorLocked) return;
            wheel_ += turned;
            moved_ = true;
        } else {
            const bool down = event.type == SDL_MOUSEBUTTONDOWN;
            if (down && controls.isCursorLocked && BringsToFront())
                return;  // he wants to play on, not to fire
            if (event.button.button != SDL_BUTTON_LEFT || (controls.isCursorLocked && !mouseDown_))
                return controls.QueueKey(event.button.button == SDL_BUTTON_LEFT    ? keys::Mouse0
                                         : event.button.button == SDL_BUTTON_RIGHT ? keys::Mouse1
                                                                                   : keys::Mouse2,
                                         down);
            if (!down)
                controls.QueueKey(keys::Mouse0, false);  // it may have gone down while the cursor was locked
            if (down == mouseDown_) return;
            mouse_ = ToPixels(static_cast<float>(event.button.x), static_cast<float>(event.button.y));
            mouseDown_ = down;
            moved_ = false;
            Pass({kMouse, down ? Touch::Phase::Down : Touch::Phase::Up, mouse_});
        }
    }

    // Numbers from 1 on, in the order they come down. Not every system says each time that one has left: if
    // all are taken, the next one comes in place of the one that has been still for longest.
    void TakeFinger(const SDL_TouchFingerEvent& event) {
        if (event.touchId == SDL_MOUSE_TOUCHID) return;
        const bool comes = event.type == SDL_FINGERDOWN;
        touched_ = event;
        auto finger = std::ranges::find(fingers_, event.fingerId, &Finger::id);
        if (finger == fingers_.end() && !comes) return;
        if (finger == fingers_.end()) finger = std::ranges::min_element(fingers_, {}, &Finger::heard);
        const int id = static_cast<int>(finger - fingers_.begin()) + 1;
        Controls::Instance().usesTouch = true;
        if (comes && finger->id != kNobody) Pass({id, Touch::Phase::Cancelled, finger->place});
        const auto phase = comes                        ? Touch::Phase::Down
                           : event.type == SDL_FINGERUP ? Touch::Phase::Up
                                                        : Touch::Phase::Moved;
        const glm::vec2 place = glm::vec2(event.x, 1 - event.y) * glm::vec2(program_.window.Size());
        *finger = phase == Touch::Phase::Up ? Finger{} : Finger{event.fingerId, place, ++heard_};
        Pass({id, phase, place, 0, Reach()});
    }

    // Half the breadth of a finger, which is 7 mm. A screen that doesn't know how large it is may be a
    // phone's.
    float Reach() const {
        constexpr float kFinger = 7, kInch = 25.4f, kPhone = 68;
        float pixels = 0;
        const int display = SDL_GetWindowDisplayIndex(program_.window.Handle());
        const bool isKnown = display >= 0 && SDL_GetDisplayDPI(display, &pixels, nullptr, nullptr) == 0;
        const float perMillimetre =
            isKnown ? pixels / kInch : static_cast<float>(program_.window.Size().y) / kPhone;
        return kFinger / 2 * perMillimetre;
    }

    void LetGo() {
        if (std::exchange(mouseDown_, false)) Pass({kMouse, Touch::Phase::Cancelled, mouse_});
        for (std::size_t i = 0; i < fingers_.size(); ++i)
            if (const Finger left = std::exchange(fingers_[i], {}); left.id != kNobody)
                Pass({static_cast<int>(i) + 1, Touch::Phase::Cancelled, left.place});
        Controls::Instance().ReleaseAll();
    }

    // After the first look, news of a key may still be under way.
    void FollowDesktop() {
        constexpr Uint64 kPause = 100;  // ms
        if (SDL_GetTicks64() < looked_ + kPause) return;
        looked_ = SDL_GetTicks64();
        const bool isTaken = IsKeyboardTaken(program_.window.Handle());
        if (!std::exchange(isTaken_, isTaken) || !isTaken) return;
        SDL_ResetKeyboard();  // else the next press would count as one that goes on
        LetGo();
    }

    void FollowCursor(bool locked) {
        if (std::exchange(locked_, locked) == locked) return;
        constexpr Uint64 kMoves = 200;  // ms, in which a cursor that comes back takes its place
        movedByItself_ = SDL_GetTicks64() + kMoves;
        SDL_SetRelativeMouseMode(locked ? SDL_TRUE : SDL_FALSE);
        if (std::exchange(mouseDown_, false)) Pass({kMouse, Touch::Phase::Up, mouse_});
    }

    static constexpr SDL_FingerID kNobody = -1;
    Program& program_;
    struct Finger {
        SDL_FingerID id = kNobody;
        glm::vec2 place{0, 0};
        long heard = 0;  // as which of all that they did
    };
    std::array<Finger, 10> fingers_;
    long heard_ = 0;
    std::vector<int> turned_;         // fingers that have come or gone in this frame
    bool answered_ = false;           // the same
    std::vector<Touch> waiting_;      // for the next one
    std::optional<SDL_Event> typed_;  // the same
    std::atomic<bool> awaitsText_ = false;
    bool composes_ = false;  // the input method
    std::string composed_;   // by it, and not decided yet
    glm::vec2 mouse_{0, 0};
    float wheel_ = 0;
    Uint64 movedByItself_ = 0, looked_ = 0;
    bool isTaken_ = false;  // the keyboard, at the last look
    std::optional<Uint64> cameBack_;
    std::optional<SDL_TouchFingerEvent> touched_;  // what a finger did last
    bool moved_ = false, mouseDown_ = false, locked_ = false, writes_ = false;
};

// Widgets as they were drawn.
struct Program::Flat {
    explicit Flat(std::vector<Batch> drawn) : batches(std::move(drawn)) {
        for (const Batch& batch : batches) changes.push_back(batch.texture->ChangeCount());
    }
    bool operator==(const Flat& other) const = default;

    std::vector<Batch> batches;
    std::vector<unsigned> changes;  // of their textures
};

Program::Program(Options options)
    : window(options.size, options.kind, options.title),
      sound(options.kind == Window::Shown ? AudioOutput::Device : AudioOutput::Memory),
      world(options.log ? std::move(options.log)
                        : [](const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); }),
      hands_(std::make_unique<EventHandler>(*this)),
      start_(std::chrono::steady_clock::now()),
      due_(start_) {
    Screen::Instance().size = glm::max(window.Size(), 1);
    if (!sound.IsAvailable()) world.Log(nullptr, "There is no sound: no device for it can be opened.");
    world.onInput.Add({hands_.get(), &EventHandler::Take});
    world.onDraw.Add({hands_.get(), [this] { Draw(); }});
    window.keepsFrame = false;
}

Program::~Program() = default;

bool Program::Frame() {
    Application& application = Application::Instance();
    Wait();
    SDL_PumpEvents();  // on a phone, this returns when somebody looks at the game again
    const double now = std::chrono::duration<double>(std::chrono::steady_clock::now() - start_).count();
    const bool pauses = application.Paused() || !(application.runsInBackground || hands_->watched);
    if (AudioOutput::instance) AudioOutput::instance->SetPaused(pauses);
    if (pauses) {
        world.clock.realTime = now;
        hands_->Take();  // until it is looked at again
    } else {
        Follow();
        world.Frame(now);
    }
    if (!application.Quitting()) return true;
    world.Notify(&Component::OnApplicationQuit);
    return false;
}

// The window goes after the application's switches, the screen after the window.
void Program::Follow() {
    const Application& application = Application::Instance();
    SDL_Window* const handle = window.Handle();
    const bool isFull = SDL_GetWindowFlags(handle) & SDL_WINDOW_FULLSCREEN_DESKTOP;
    if (isFull != application.fullScreen)
        SDL_SetWindowFullscreen(handle, application.fullScreen ? SDL_WINDOW_FULLSCREEN_DESKTOP : 0);
    if (application.keepsScreenOn == SDL_IsScreenSaverEnabled())
        application.keepsScreenOn ? SDL_DisableScreenSaver() : SDL_EnableScreenSaver();
    Screen& screen = Screen::Instance();
    screen.size = glm::max(window.Size(), 1);  // some say 0 while they are hidden
    screen.safeInsetLow = application.safeInsetLow, screen.safeInsetHigh = application.safeInsetHigh;
}

// As long as there are only widgets and none of them changes, the picture stays and the graphics card rests.
void Program::Draw() {
    const auto cameras = Camera::AllInDrawOrder();
    const auto isFlat = [](const Camera* camera) { return camera->flat; };
    if (std::ranges::all_of(cameras, isFlat)) {
        std::vector<Batch> widgets;
        for (const Camera* camera : cameras)
            std::ranges::move(ui.Draw(camera->LayerBits()), std::back_inserter(widgets));
        auto flat = std::make_unique<Flat>(cameras.empty() ? ui.Draw() : std::move(widgets));
        if (lost_ > 0) {
            --lost_;
        } else if (shown_ && *shown_ == *flat) {
            constexpr int kRest = 20;  // frames after which somebody reads or thinks, and nothing is fetched
            if (++rested_ > kRest) window.WarmUpShaders();
            return;
        }
        rested_ = 0;
        shown_ = std::move(flat);
        window.Clear({0, 0, 0, 1});
        window.Draw(shown_->batches);
        return window.Show();
    }
    shown_ = nullptr;
    window.Clear({0, 0, 0, 1});
    for (const Camera* camera : cameras)
        if (camera->flat)
            window.Draw(ui.Draw(camera->LayerBits()));
        else
            window.Draw(*camera);
    if (std::ranges::none_of(cameras, isFlat)) window.Draw(ui.Draw());
    window.Show();
}

void Program::Wait() {
    using namespace std::chrono;
    const double spare = window.hasVsync ? 1.1 : 1;  // two clocks of the same rate would miss each other
    const auto frame = duration_cast<steady_clock::duration>(
        duration<double>(1 / (spare * std::max(Application::Instance().frameRate, 1))));
    const auto now = steady_clock::now();
    due_ = std::max(due_ + frame, now - frame);  // what was lost isn't caught up
    if (due_ > now && MainThread::SleepUntil(due_)) due_ = steady_clock::now();
}

}  // namespace engine
