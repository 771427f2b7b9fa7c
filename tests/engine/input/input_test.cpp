// From events to fingers, keys and letters.
#include <SDL.h>

#include <csignal>
#include <random>

#include "engine/application/application.h"
#include "engine/application/program.h"
#include "engine/core/process_state.h"
#include "engine/ui/button.h"
#include "engine/ui/text_input.h"
#include "engine/ui/ui_event.h"
#include "tests/seeds.h"
#include "tests/test_app.h"

namespace engine {

namespace {

TEST(ControlsTest, AKeyIsPressedHeldAndReleased) {
    TestApp stage;
    const Controls& controls = Controls::Instance();
    const auto now = [&](int key) {
        stage.RunFrames(1);
        return std::string(controls.WasPressed(key) ? "p" : "") + (controls.IsHeld(key) ? "h" : "") +
               (controls.WasReleased(key) ? "r" : "");
    };
    stage.SendKey('w', true);
    EXPECT_EQ(now('w'), "ph");
    EXPECT_EQ(now('w'), "h");
    stage.SendKey('w', false);
    EXPECT_EQ(now('w'), "r");
    // Press and release are queued together, so the release has to be put off by a frame. If both
    // took effect at once, code that asks once per frame would see no press at all.
    stage.SendKey('w', true), stage.SendKey('w', false);
    EXPECT_EQ(now('w'), "ph") << "a tap shorter than a frame isn't missed";
    EXPECT_EQ(now('w'), "r");
    EXPECT_EQ(now('w'), "");

    stage.SendTouch(4, Touch::Phase::Down, {10, 20});
    EXPECT_EQ(now(keys::Mouse0), "ph") << "a finger is the left button, too";
    stage.SendTouch(4, Touch::Phase::Moved, {15, 20});
    stage.SendTouch(4, Touch::Phase::Moved, {18, 20});
    stage.RunFrames(1);
    ASSERT_EQ(controls.Fingers().size(), 1u);
    EXPECT_EQ(controls.Fingers()[0].movement, glm::vec2(8, 0));
    // The same finger leaves and returns before a frame has run. The release has to show first and
    // the new press a frame later, or the two touches would look like one long hold.
    stage.SendTouch(4, Touch::Phase::Up, {18, 20});
    stage.SendTouch(4, Touch::Phase::Down, {5, 5});
    EXPECT_EQ(now(keys::Mouse0), "r");
    EXPECT_EQ(now(keys::Mouse0), "ph");
    // No Up was sent for the second touch, so the finger is still down here and only ReleaseAll
    // can empty the list.
    Controls::Instance().ReleaseAll();
    stage.RunFrames(2);
    EXPECT_TRUE(controls.Fingers().empty());
}

TEST(ControlsTest, AKeyWaitsForNoClicks) {
    TestApp stage;
    Controls& controls = Controls::Instance();
    // Only keys in this list keep their order among themselves and towards the clicks. The 'w'
    // below isn't in it, so it shows in the first frame although a second click is queued before
    // it.
    controls.orderedKeys = {'1', '2'};
    const auto tap = [&](std::initializer_list<int> keys) {
        for (const int key : keys) stage.SendKey(key, true), stage.SendKey(key, false);
    };
    tap({keys::Mouse0, keys::Mouse0, 'w'});
    stage.RunFrames(1);
    EXPECT_TRUE(controls.WasPressed(keys::Mouse0) && controls.WasPressed('w')) << "in a frame that took long";
    stage.RunFrames(2);
    EXPECT_TRUE(controls.WasPressed(keys::Mouse0));
    stage.RunFrames(1);

    // Three clicks would need five frames, as each has to be lifted before the next. The 1 and the
    // 2 don't wait that long: the second 1 needs only one frame in which the key is up, so it
    // comes in the third frame, and 2 with it.
    tap({keys::Mouse0, keys::Mouse0, keys::Mouse0, '1', '1', '2'});
    stage.RunFrames(1);
    EXPECT_TRUE(controls.WasPressed(keys::Mouse0) && controls.WasPressed('1'));
    EXPECT_FALSE(controls.WasPressed('2')) << "it would be the last no longer";
    stage.RunFrames(1);
    EXPECT_FALSE(controls.IsHeld(keys::Mouse0));
    stage.RunFrames(1);
    EXPECT_TRUE(controls.WasPressed('1') && controls.WasPressed('2'));
    EXPECT_FALSE(controls.WasPressed(keys::Mouse0)) << "they were meant for what was there before";
    controls.orderedKeys.clear();
}

// Records what its touch area reports. The words in heard keep the order of presses and releases,
// so that a single comparison checks a whole gesture, and dragged sums up the movement of all
// drags.
class Pad : public Component {
public:
    std::string heard;
    glm::vec2 dragged{0, 0};
    void OnCreated() override {
        TouchArea& area = TouchArea::GetOrAdd(Owner());
        area.onPress.Add({this, &Pad::Press});
        area.onDrag.Add({this, &Pad::Drag});
        area.onRelease.Add({this, &Pad::Release});
    }
    void Press() { heard += "down "; }
    void Release() { heard += "up "; }
    void Drag() { dragged += UiEvent::Current().movement; }
};

// The whole program without a screen. Events are SDL's own.
class ProgramTest : public testing::Test {
protected:
    ProgramTest() {
        Application::Instance().frameRate = 1000;
        // Each line that the program logs fails the running test, so every test of this fixture
        // also checks that nothing is logged.
        program.emplace(Program::Options{.size = {640, 360},
                                         .kind = Window::Headless,
                                         .log = [](const std::string& line) { ADD_FAILURE() << line; }});
        program->Frame();
    }
    ~ProgramTest() override {
        // Members are destroyed only after the body of a destructor. Without this line the program
        // would still be alive while ResetAll runs, and would be destroyed after it.
        program.reset();
        ProcessState::ResetAll();
    }
    // The part has to be the member of the union that belongs to the type, such as SDL_Event::key
    // for SDL_KEYDOWN. SDL reads the event by its type alone and can't notice a mismatch.
    template <class Part>
    void Push(Uint32 type, Part SDL_Event::* part, Part values) {
        SDL_Event event{};
        event.*part = values;
        // The type shares its memory with the start of every part of the union, so it has to be
        // set last. The assignment above has just overwritten it with the type inside values,
        // which the callers leave at 0.
        event.type = type;
        SDL_PushEvent(&event);
    }
    void Button(bool down, int x, int y, int button = SDL_BUTTON_LEFT) {
        SDL_MouseButtonEvent values{};
        values.button = static_cast<Uint8>(button), values.x = x, values.y = y;
        Push(down ? SDL_MOUSEBUTTONDOWN : SDL_MOUSEBUTTONUP, &SDL_Event::button, values);
    }
    // The scancode stays 0, which means an unknown place on the keyboard, so only the key code
    // tells which key it is. A test that cares about the place fills in its own event.
    void Key(bool down, SDL_Keycode code, int mod = 0, bool repeats = false) {
        SDL_KeyboardEvent values{};
        values.repeat = repeats;
        values.keysym.sym = code, values.keysym.mod = static_cast<Uint16>(mod);
        Push(down ? SDL_KEYDOWN : SDL_KEYUP, &SDL_Event::key, values);
    }
    void Letter(char letter) {  // as the window tells it: not at all, unless somebody awaits it
        // The state is asked when the letter is sent, not when a frame handles it. A test that
        // queues Return and a whole line at once therefore needs text events to be on before the
        // field has got its focus.
        if (SDL_GetEventState(SDL_TEXTINPUT) != SDL_ENABLE) return;
        SDL_TextInputEvent text{};
        text.text[0] = letter;
        Push(SDL_TEXTINPUT, &SDL_Event::text, text);
    }
    // Position and step are independent values here. With a locked mouse the tests repeat one
    // position and change only the step.
    void Move(int x, int y, int byX, int byY) {
        SDL_MouseMotionEvent values{};
        values.x = x, values.y = y, values.xrel = byX, values.yrel = byY;
        Push(SDL_MOUSEMOTION, &SDL_Event::motion, values);
    }
    Ref<Pad> AddPad(const std::string& name, const glm::vec3& place) {
        const auto object = Create(name);
        object->SetLocalPosition(place);
        object->Add<Widget>()->size = {200, 200};
        return object->Add<Pad>();
    }

    std::optional<Program> program;
};

TEST_F(ProgramTest, TheMouseIsAFinger) {
    // Places count from the centre with y upwards, two units to a point of the 640 x 360 window.
    // So x is 320 - 320 / 2 = 160, and y is 180 - 180 / 2 = 90, where the button goes down.
    const auto pad = AddPad("pad", {-320, 180, 0});
    program->Frame();
    Button(true, 160, 90);  // in the window's points, from above
    program->Frame();
    Move(200, 80, 40, -10);
    program->Frame();
    Button(false, 200, 80);
    program->Frame();
    EXPECT_EQ(pad->heard, "down up ");
    // The movement comes in points, not in units of the layout, and with y turned around: the step
    // of -10, which is upwards in the window, arrives as +10.
    EXPECT_EQ(pad->dragged, glm::vec2(40, 10));
}

TEST_F(ProgramTest, WhatIsTypedGoesIntoTheFocusedInput) {
    const auto object = Create("name");
    object->Add<Widget>();
    const auto input = object->Add<TextInput>();
    program->Frame();
    Button(true, 320, 180), Button(false, 320, 180);
    // A click takes two frames even if both of its events are queued at once, because the release
    // shows a frame after the press.
    program->Frame(), program->Frame();
    ASSERT_TRUE(input->IsFocused());
    SDL_TextInputEvent text{};
    // The first letter takes three bytes in UTF-8 and the second one byte. Backspace has to remove
    // just the "a" and leave the three bytes before it whole.
    std::strcpy(text.text, "한a");
    Push(SDL_TEXTINPUT, &SDL_Event::text, text);
    program->Frame();
    EXPECT_EQ(input->text, "한a");
    Key(true, SDLK_BACKSPACE);
    program->Frame();
    EXPECT_EQ(input->text, "한");
    Application::Instance().SetClipboard("xy");
    Key(true, SDLK_v, KMOD_CTRL);
    program->Frame();
    EXPECT_EQ(input->text, "한xy");
    int sent = 0;
    input->onSubmit.Add({&*input, [&] { ++sent; }});
    // The block holds back what Return would set off, but not the text: the z sent after Return
    // still gets into the field.
    program->ui.isBlocked = true;
    Key(true, SDLK_RETURN), Key(false, SDLK_RETURN);
    Letter('z');
    for (int i = 0; i < 4; ++i) program->Frame();
    EXPECT_EQ(input->text, "한xyz");
    EXPECT_EQ(sent, 0) << "that has to wait for what was begun before";
}

// As input methods do it: they learn late that somebody has gone on, and then decide what he has left.
TEST_F(ProgramTest, AWordThatIsStillComposedCounts) {
    const auto add = [&](float x) {
        const auto object = Create("field");
        object->SetLocalPosition({x, 0, 0});
        object->Add<Widget>()->size = {200, 100};
        return object->Add<TextInput>();
    };
    const auto name = add(-320), about = add(320);
    std::string sent;
    name->onSubmit.Add({&*name, [&] { sent = name->text; }});
    const auto compose = [&](const char* letters) {
        SDL_TextEditingEvent editing{};
        std::strcpy(editing.text, letters);
        Push(SDL_TEXTEDITING, &SDL_Event::edit, editing);
    };
    const auto decide = [&](const char* letters) {
        SDL_TextInputEvent text{};
        std::strcpy(text.text, letters);
        Push(SDL_TEXTINPUT, &SDL_Event::text, text);
    };
    const auto run = [&] {
        for (int i = 0; i < 4; ++i) program->Frame();
    };
    program->Frame();
    Button(true, 160, 180), Button(false, 160, 180);
    // The first syllable is finished as an input method does it: the composition is emptied, then
    // its text is sent, then the next syllable begins. Only sent text counts, so the field holds 갈
    // while 매 is still being composed.
    compose("ㄱ"), compose("갈"), compose(""), decide("갈"), compose("매");
    run();
    EXPECT_EQ(name->text, "갈");
    // Return comes before the text that it ends. If it took effect at once, onSubmit would read 갈,
    // and 매 would arrive too late.
    Key(true, SDLK_RETURN), compose(""), decide("매");
    run();
    EXPECT_EQ(sent, "갈매");
    EXPECT_EQ(name->text, "갈매");
    compose("기");
    // The click on the other field is reported before the last syllable of this one. The focus may
    // move only after 기 has arrived, or it would end up in the field about.
    Button(true, 480, 180), Button(false, 480, 180), compose(""), decide("기");
    run();
    EXPECT_EQ(name->text, "갈매기");
    EXPECT_EQ(about->text, "");
    compose("새"), compose(""), decide("새");
    run();
    EXPECT_EQ(about->text, "새");
    // Each key ends a 둘 and must act after it. Space gives "새둘 ". Left adds 둘 and then steps back
    // in front of it. The period therefore lands in the middle: "새둘 " + "둘" + "." + the 둘 from
    // before.
    for (const auto& [key, letter] : {std::pair(SDLK_SPACE, " "), {SDLK_LEFT, ""}, {SDLK_PERIOD, "."}}) {
        compose("둘");
        run();
        Key(true, key), *letter ? decide(letter) : void(), Key(false, key);
        compose(""), decide("둘"), compose("");
        run();
    }
    EXPECT_EQ(about->text, "새둘 둘.둘") << "the key that ends a syllable is told before it";
    // Shift turns the syllable 바 into 밖. The vowel that follows takes the doubled consonant along,
    // so that 바 is sent and 꾸 is composed. Had Shift ended the composition like the keys above,
    // more than 바 could get into the text. It lands before the last 둘, where the cursor was left.
    compose("바"), Key(true, SDLK_LSHIFT), compose("밖"), Key(false, SDLK_LSHIFT), decide("바"),
        compose("꾸");
    run();
    EXPECT_EQ(about->text, "새둘 둘.바둘") << "Shift only belongs to what is composed";
}

// Return opens its field, and sends what was written there.
class Chat : public Component {
public:
    Ref<TextInput> input;
    std::vector<std::string> sent;
    std::string pressed;  // keys of the game

    void OnCreated() override {
        input = Owner().Get<TextInput>();
        // The exchange empties the field for the next line while it hands over this one. Giving up
        // the focus lets the next Return open the field again.
        input->onSubmit.Add({this, [this] {
                                 sent.push_back(std::exchange(input->text, ""));
                                 input->Focus(false);
                             }});
    }
    void OnFrame() override {
        const Controls& controls = Controls::Instance();
        // Both keys also occur in the lines that the test types, so a letter that gets past the
        // field to the game leaves a trace here. Asking for held keys as well catches one whose
        // press was missed.
        for (const char key : {'g', '4'})
            if (controls.WasPressed(key) || controls.IsHeld(key)) pressed += key;
        if (controls.WasPressed(keys::Return)) input->Focus();
    }
};

TEST_F(ProgramTest, AllThatIsTypedInALongFrameArrivesWhereItBelongs) {
    const auto object = Create("chat");
    object->Add<Widget>();
    object->Add<TextInput>();
    const auto chat = object->Add<Chat>();
    program->Frame();
    const auto write = [&](const char* letters) {
        for (; *letters; ++letters) Key(true, *letters), Letter(*letters), Key(false, *letters);
    };
    const auto enter = [&] { Key(true, SDLK_RETURN), Key(false, SDLK_RETURN); };
    // All three lines are queued before a frame runs. The first Return of each has to open the
    // field before its letters are handed out, and the second has to send them before the next
    // line starts. The repeated letters need their keys lifted in between.
    for (const char* line : {"4g4g4g", "gg", "4"}) enter(), write(line), enter();
    for (int i = 0; i < 30; ++i) program->Frame();
    EXPECT_EQ(chat->sent, (std::vector<std::string>{"4g4g4g", "gg", "4"}));
    Key(true, SDLK_RETURN);
    // These events carry the repeat mark, as a keyboard sends them while a key is down. If each
    // took a frame of its own, the eight frames below wouldn't be enough for the line after them.
    for (int i = 0; i < 50; ++i) Key(true, SDLK_RETURN, 0, true);  // he holds it for two seconds
    Key(false, SDLK_RETURN), write("on"), enter();
    for (int i = 0; i < 8; ++i) program->Frame();
    EXPECT_EQ(chat->sent.back(), "on") << "that holds nothing up";
    EXPECT_EQ(chat->pressed, "") << "letters are no keys of the game";

    enter();
    program->Frame(), program->Frame();
    // The g goes down while the field has the focus, and Return then closes the field. From here
    // on the game could see g as held, but the press belonged to the field, so it only counts
    // after g was lifted and pressed anew.
    Key(true, 'g'), enter();
    for (int i = 0; i < 5; ++i) program->Frame();
    EXPECT_EQ(chat->pressed, "") << "nor is one that is still held";
    Key(false, 'g'), Key(true, 'g');
    program->Frame();
    EXPECT_EQ(chat->pressed, "g");
}

TEST_F(ProgramTest, WhoTypesOnBeforeHeLetsGoOfReturnLosesNoLetter) {
    const auto object = Create("chat");
    object->Add<Widget>();
    object->Add<TextInput>();
    const auto chat = object->Add<Chat>();
    program->Frame();
    const auto enter = [&] { Key(true, SDLK_RETURN), Key(false, SDLK_RETURN); };
    // The first Return opens the field, the second sends an empty line, and the third opens it
    // again and stays down. This is why the expected list starts with "".
    enter(), enter(), Key(true, SDLK_RETURN);
    for (int i = 0; i < 5; ++i) program->Frame();
    for (const char letter : {'o', 'n'}) Key(true, letter), Letter(letter), Key(false, letter);
    Key(false, SDLK_RETURN), enter();
    for (int i = 0; i < 8; ++i) program->Frame();
    EXPECT_EQ(chat->sent, (std::vector<std::string>{"", "on"}));
}

// Three fields, and a button that reads them. However the frames cut what hands do, all of it arrives, in its
// place.
TEST_F(ProgramTest, NoLetterIsLostInABusyMachine) {
    constexpr int kFields = 3;
    const std::string words[kFields] = {"gulls", "terns", "all"};
    std::vector<Ref<TextInput>> fields;
    const auto add = [&](int row) {
        const auto object = Create("row");
        object->SetLocalPosition({0, 300 - 150 * row, 0});
        object->Add<Widget>()->size = {200, 100};
        return object;
    };
    for (int i = 0; i < kFields; ++i) fields.push_back(add(i)->Add<TextInput>());
    const auto button = add(kFields)->Add<engine::Button>();
    std::vector<std::string> read;
    // The button empties the fields as it reads them, so each seed starts with empty ones.
    button->onClick.Add({&*button, [&] {
                             for (const auto& field : fields) read.push_back(std::exchange(field->text, ""));
                         }});
    program->Frame();

    for (const int seed : Seeds(30)) {
        std::mt19937 random(static_cast<unsigned>(seed));
        // A frame follows an event with a chance of 1 in busy. With 1 there is a frame after every
        // event, with 40 many events pile up before the next one.
        const unsigned busy = 1 + random() % 40;  // events that fall into one frame
        const auto pause = [&] {
            if (random() % busy == 0) program->Frame();
        };
        const auto tap = [&](int row) {
            // Row 0 lies at y = 300 in the layout, which is 180 - 300 / 2 = 30 from the top of the
            // window. Each further row is 150 units, so 75 points, lower.
            for (const bool down : {true, false}) Button(down, 320, 30 + 75 * row), pause();
        };
        for (int i = 0; i < kFields; ++i) {
            tap(i);
            for (const char letter : words[i]) {
                Key(true, letter), pause();
                Letter(letter), pause();
                Key(false, letter), pause();
            }
        }
        tap(kFields);
        for (int i = 0; i < 20; ++i) program->Frame();
        // The exchange clears the record for the next seed. A button that was clicked twice would
        // show as well, as six entries instead of three.
        ASSERT_EQ(std::exchange(read, {}), std::vector<std::string>(words, words + kFields)) << seed;
    }
}

// As a tick and the button that needs it, which its page looks after once a frame.
class Consent : public Component {
public:
    Ref<engine::Button> tick, confirm;
    bool isGiven = false;

private:
    // The confirm button follows isGiven only when this runs. A tap on it that is handled before
    // the next OnFrame meets a disabled button.
    void OnFrame() override { confirm->SetEnabled(isGiven); }
};

TEST_F(ProgramTest, ATapInABusyMachineFindsWhatTheOneBeforeItHasOpened) {
    const auto add = [&](float x) {
        const auto object = Create("button");
        object->SetLocalPosition({x, 0, 0});
        object->Add<Widget>()->size = {200, 100};
        return object->Add<engine::Button>();
    };
    const auto page = Create("page")->Add<Consent>();
    page->tick = add(-320), page->confirm = add(320);
    page->tick->onClick.Add({&*page, [&] { page->isGiven = true; }});
    int confirmed = 0;
    page->confirm->onClick.Add({&*page, [&] { ++confirmed; }});
    program->Frame();
    // Both taps are queued at once. The second has to wait until the click on the tick has set
    // isGiven and OnFrame has enabled the other button, or confirmed would stay 0.
    for (const int x : {160, 480}) Button(true, x, 180), Button(false, x, 180);
    for (int i = 0; i < 5; ++i) program->Frame();
    EXPECT_EQ(confirmed, 1);
}

TEST_F(ProgramTest, ALockedMouseIsCountedInItsOwnSteps) {
    const auto pad = AddPad("pad", {0, 0, 0});
    Controls& controls = Controls::Instance();
    controls.isCursorLocked = true, controls.usesTouch = false;
    program->Frame();
    // The position never changes, so only the steps can turn the axes: 5 * 7 = 35 and, with y
    // turned around, 5 * 3 = 15.
    for (int i = 0; i < 5; ++i) Move(320, 180, 7, -3);
    Button(true, 320, 180);
    program->Frame();
    EXPECT_EQ(glm::vec2(controls.Axis("Mouse X"), controls.Axis("Mouse Y")), glm::vec2(35, 15));
    EXPECT_TRUE(controls.IsHeld(keys::Mouse0));
    EXPECT_EQ(pad->heard, "") << "it has no place";
    Button(false, 320, 180);
    SDL_TouchFingerEvent finger{};
    // SDL gives the place of a finger as a fraction of the window, so 0.5 is its centre, where the
    // pad lies.
    finger.x = finger.y = 0.5f;
    // The finger and the button event are one touch told twice. The pad must hear a single "down
    // ", and the button must not count as held.
    Push(SDL_FINGERDOWN, &SDL_Event::tfinger, finger), Button(true, 320, 180);  // as X tells of the first one
    program->Frame();
    EXPECT_EQ(pad->heard, "down ");
    EXPECT_FALSE(controls.IsHeld(keys::Mouse0)) << "who steers with his thumbs doesn't shoot with each";
    EXPECT_TRUE(controls.usesTouch);
    EXPECT_EQ(SDL_ShowCursor(SDL_QUERY), SDL_DISABLE) << "an arrow would lie under his thumb";
    SDL_Delay(250);
    // The first step after the touch is a jump of -900 and has to count as 0. The second, of 7,
    // has to count in full.
    for (const int turned : {0, 7}) {
        Move(320, 180, turned ? turned : -900, 0);
        program->Frame();
        EXPECT_EQ(controls.Axis("Mouse X"), turned) << "it was free, and came from where the finger had been";
    }
}

TEST_F(ProgramTest, WhatTheWheelDidInAMatchScrollsNoListAfterIt) {
    const auto pad = AddPad("list", {0, 0, 0});
    float turned = 0;
    TouchArea::GetOrAdd(pad->Owner()).onWheel.Add({&*pad, [&] { turned += UiEvent::Current().wheel; }});
    const auto turn = [&] {
        SDL_MouseWheelEvent wheel{};
        wheel.y = 1;
        Push(SDL_MOUSEWHEEL, &SDL_Event::wheel, wheel);
        program->Frame();
    };
    // Puts the pointer over the list. Otherwise turns of the wheel would have no target, and the
    // test would prove nothing.
    Move(320, 180, 1, 1);
    Controls::Instance().isCursorLocked = true;
    program->Frame();
    for (int i = 0; i < 5; ++i) turn();
    Controls::Instance().isCursorLocked = false;
    program->Frame();
    Move(320, 180, 1, 1);
    program->Frame();
    EXPECT_EQ(turned, 0);
    // One turn with the mouse free has to arrive. This shows that the list does listen, and that
    // the 0 above doesn't come from a listener that is never called.
    turn();
    EXPECT_EQ(turned, 1);
}

TEST_F(ProgramTest, AMouseThatMovesInAnotherWindowTurnsNothing) {
    Controls::Instance().isCursorLocked = true, Controls::Instance().usesTouch = false;
    program->Frame();
    for (const bool isWatched : {false, true}) {
        SDL_WindowEvent focus{};
        focus.event = isWatched ? SDL_WINDOWEVENT_FOCUS_GAINED : SDL_WINDOWEVENT_FOCUS_LOST;
        Push(SDL_WINDOWEVENT, &SDL_Event::window, focus);
        Move(320, 180, 9, 0);
        program->Frame();
        EXPECT_EQ(Controls::Instance().Axis("Mouse X") != 0, isWatched);
    }
}

TEST_F(ProgramTest, TheClickThatBringsTheWindowToTheFrontFiresNothing) {
    const Controls& controls = Controls::Instance();
    Controls::Instance().isCursorLocked = true;
    program->Frame();
    SDL_WindowEvent focus{};
    focus.event = SDL_WINDOWEVENT_FOCUS_GAINED;
    Push(SDL_WINDOWEVENT, &SDL_Event::window, focus);
    program->Frame();  // slow ones take the click later
    // The first click after the window has gained the focus must not fire, and the second must.
    // Real time passes between them, not just frames.
    for (const bool fires : {false, true}) {
        Button(true, 320, 180);
        program->Frame();
        EXPECT_EQ(controls.IsHeld(keys::Mouse0), fires);
        Button(false, 320, 180);
        program->Frame();
        SDL_Delay(250);
    }
}

TEST_F(ProgramTest, WhatIsPressedAsTheWindowGoesAwayIsNotHeldAfterIt) {
    Controls::Instance().isCursorLocked = true;
    program->Frame();
    Button(true, 320, 180);
    SDL_WindowEvent lost{};
    lost.event = SDL_WINDOWEVENT_FOCUS_LOST;
    // The press and the loss of the focus wait for the same frame, and no release follows. The
    // button has to come up by itself within the three frames.
    Push(SDL_WINDOWEVENT, &SDL_Event::window, lost);
    for (int i = 0; i < 3; ++i) program->Frame();
    EXPECT_FALSE(Controls::Instance().IsHeld(keys::Mouse0)) << "he would shoot on without end";
}

TEST_F(ProgramTest, KeysOfAGameLieWhereTheyDoOnEveryKeyboard) {
    // The event names both a place and the letter found there. The game's key follows the place:
    // where W lies it has to be 'w', although the letter is 0x446.
    for (const auto& [place, there, key] : {std::tuple(SDL_SCANCODE_W, 0x446, 'w'),    // a Russian one
                                            {SDL_SCANCODE_LEFTBRACKET, 0xfc, '['}}) {  // a German one
        SDL_KeyboardEvent values{};
        values.keysym.scancode = place, values.keysym.sym = there;
        Push(SDL_KEYDOWN, &SDL_Event::key, values);
        program->Frame();
        EXPECT_TRUE(Controls::Instance().IsHeld(key)) << key;
    }
}

TEST_F(ProgramTest, AButtonLiftedOverAMenuIsNoLongerHeld) {
    Controls& controls = Controls::Instance();
    controls.isCursorLocked = true;
    Button(true, 320, 180);
    program->Frame();
    EXPECT_TRUE(controls.IsHeld(keys::Mouse0));
    controls.isCursorLocked = false;
    program->Frame();
    // The press was counted while the mouse was locked, but the release comes when it is free and
    // belongs to the menu. It still has to reach the controls.
    Button(false, 320, 180);
    program->Frame();
    EXPECT_FALSE(controls.IsHeld(keys::Mouse0)) << "or he shoots on when the menu has closed";
}

TEST_F(ProgramTest, ATapOfAMomentIsSeenAndAnInterruptionClicksNothing) {
    const auto object = Create("button");
    object->Add<Widget>()->size = {200, 200};
    const auto button = object->Add<engine::Button>();
    int clicks = 0;
    button->onClick.Add({&*button, [&] { ++clicks; }});
    program->Frame();
    const Controls& controls = Controls::Instance();
    SDL_TouchFingerEvent finger{};
    finger.x = finger.y = 0.5f;
    // Down and up fall into one frame. The button is held in the first one with no click yet, and
    // the release with its click follows in the second.
    Push(SDL_FINGERDOWN, &SDL_Event::tfinger, finger), Push(SDL_FINGERUP, &SDL_Event::tfinger, finger);
    program->Frame();
    EXPECT_EQ(std::pair(controls.IsHeld(keys::Mouse0), clicks), std::pair(true, 0));
    program->Frame();
    EXPECT_EQ(std::pair(controls.IsHeld(keys::Mouse0), clicks), std::pair(false, 1));

    Push(SDL_FINGERDOWN, &SDL_Event::tfinger, finger);
    program->Frame();
    SDL_WindowEvent lost{};
    // The finger is down and its release is never sent. Losing the focus has to take it away
    // without a click, so the count stays at 1.
    lost.event = SDL_WINDOWEVENT_FOCUS_LOST;
    Push(SDL_WINDOWEVENT, &SDL_Event::window, lost);
    program->Frame();
    lost.event = SDL_WINDOWEVENT_FOCUS_GAINED;
    Push(SDL_WINDOWEVENT, &SDL_Event::window, lost);
    program->Frame();
    EXPECT_TRUE(controls.Fingers().empty());
    EXPECT_EQ(clicks, 1);
}

TEST_F(ProgramTest, HoweverManyFingersLeaveUnnoticedTheNextOneIsHeard) {
    const auto pad = AddPad("pad", {0, 0, 0});
    program->Frame();
    SDL_TouchFingerEvent finger{};
    finger.x = finger.y = 0.5f;
    // None of the twelve fingers is ever lifted, and at most ten are kept, so the last two need
    // the place of older ones. An "up " may come before the "down ", which is why only the end of
    // heard is compared.
    for (finger.fingerId = 1; finger.fingerId <= 12; ++finger.fingerId) {
        pad->heard.clear();
        Push(SDL_FINGERDOWN, &SDL_Event::tfinger, finger);
        program->Frame(), program->Frame();
        EXPECT_TRUE(pad->heard.ends_with("down ")) << finger.fingerId << ": " << pad->heard;
    }
    EXPECT_EQ(Controls::Instance().Fingers().size(), 10u);
}

TEST_F(ProgramTest, ItPausesAndEnds) {
    SDL_Event event{};
    event.type = SDL_APP_WILLENTERBACKGROUND;
    SDL_PushEvent(&event);
    program->Frame();
    const long frame = program->world.clock.frameNumber;
    EXPECT_TRUE(program->Frame());
    EXPECT_EQ(program->world.clock.frameNumber, frame) << "nothing runs in the background";

    // A phone waits inside SDL until it is looked at. Here a signal makes SDL find an event there.
    constexpr int kAway = 100;  // ms
    // SDL turns SIGTERM into an SDL_QUIT event the next time it collects events, and shows it to
    // this filter. The filter waits, changes the type and returns 1 to keep the event, so the
    // program finds a return to the foreground instead of an end.
    const auto wait = [](void*, SDL_Event* found) {
        SDL_Delay(kAway);
        found->type = SDL_APP_DIDENTERFOREGROUND;
        return 1;
    };
    const double left = program->world.clock.realTime;
    SDL_SetEventFilter(wait, nullptr);
    std::raise(SIGTERM);
    program->Frame();
    // The filter has to be gone before SDL_QUIT is pushed below, as it would turn that into a
    // return to the foreground, too.
    SDL_SetEventFilter(nullptr, nullptr);
    EXPECT_FALSE(Application::Instance().IsPaused());
    EXPECT_GE(program->world.clock.realTime - left, kAway / 1000.0)
        << "who comes back asks for how long he was away";
    program->Frame();
    EXPECT_GT(program->world.clock.frameNumber, frame);
    event.type = SDL_QUIT;
    SDL_PushEvent(&event);
    EXPECT_FALSE(program->Frame());
}

}  // namespace

}  // namespace engine
