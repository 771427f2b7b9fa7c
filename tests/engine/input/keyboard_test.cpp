// Tests what becomes of the keys that a player presses: text in a field, or keys of the game.
#include <cstring>
#include <random>

#include "engine/ui/button.h"
#include "engine/ui/text_input.h"
#include "tests/engine/input/program_test.h"
#include "tests/seeds.h"

namespace engine {

namespace {

class KeyboardTest : public ProgramTest {
protected:
    // The position is the field's centre, counted from the middle of the window with y upwards and
    // two units to a point. A field at {-320, 0} is thus hit by a click at (160, 180).
    Ref<TextInput> AddField(const std::string& name, const glm::vec2& position) {
        return AddWidget(name, position, {200, 100})->Add<TextInput>();
    }
};

TEST_F(KeyboardTest, TypedTextGoesIntoTheFocusedField) {
    const auto input = AddField("name", {0, 0});
    program->RunFrame();
    Click(320, 180);
    // The release of a click shows a frame after its press, so the click is complete only in the
    // second frame.
    RunFrames(2);
    ASSERT_TRUE(input->IsFocused());
    SendText("한a");
    program->RunFrame();
    EXPECT_EQ(input->text, "한a");
    SendKey(true, SDLK_BACKSPACE);
    program->RunFrame();
    EXPECT_EQ(input->text, "한");
    Application::Instance().SetClipboard("xy");
    SendKey(true, SDLK_v, KMOD_CTRL);
    program->RunFrame();
    EXPECT_EQ(input->text, "한xy");

    int submits = 0;
    input->onSubmit.Add({&*input, [&] { ++submits; }});
    // Only the submit is held back. The z that is typed after Return still has to arrive in the
    // field.
    program->ui.isInputBlocked = true;  // as while a request is under way
    PressAndRelease(SDLK_RETURN);
    SendLetterIfEnabled('z');
    RunFrames(4);
    EXPECT_EQ(input->text, "한xyz");
    EXPECT_EQ(submits, 0) << "submitted while input is blocked";
}

// Input methods report late that the player has gone on to something else, and only then decide what the text
// is.
TEST_F(KeyboardTest, ComposedTextIsKeptWhenTheFieldIsSubmittedOrLeft) {
    const auto name = AddField("name", {-320, 0}), about = AddField("about", {320, 0});
    std::string submitted;
    name->onSubmit.Add({&*name, [&] { submitted = name->text; }});
    const auto compose = [&](const char* letters) {
        SDL_TextEditingEvent values{};
        std::strcpy(values.text, letters);
        SendEvent(SDL_TEXTEDITING, &SDL_Event::edit, values);
    };
    program->RunFrame();
    Click(160, 180);
    // An input method empties the composition before it sends the finished text. 매 is still being
    // composed when the frames run, so the field holds only 갈.
    compose("ㄱ"), compose("갈"), compose(""), SendText("갈"), compose("매");
    RunFrames(4);
    EXPECT_EQ(name->text, "갈");
    // Return is queued before the text that it ends, so the submit has to wait for 매. Taken in the
    // order of the events, it would hand over 갈 alone.
    SendKey(true, SDLK_RETURN), compose(""), SendText("매");
    RunFrames(4);
    EXPECT_EQ(submitted, "갈매");
    EXPECT_EQ(name->text, "갈매");

    compose("기");
    // The click on the second field comes before the syllable that was composed in the first. The
    // text has to go where it was begun, so the focus may only change after it.
    Click(480, 180), compose(""), SendText("기");
    RunFrames(4);
    EXPECT_EQ(name->text, "갈매기");
    EXPECT_EQ(about->text, "");
    compose("새"), compose(""), SendText("새");
    RunFrames(4);
    EXPECT_EQ(about->text, "새");

    // The key that ends a syllable is reported before the syllable.
    const std::pair<SDL_Keycode, const char*> kEndingKeys[] = {
        {SDLK_SPACE, " "}, {SDLK_LEFT, ""}, {SDLK_PERIOD, "."}};
    // Space makes "새둘 " of the text. Left comes after the next 둘 and puts the cursor in front of
    // it, so the last round inserts "둘." there, which gives "새둘 둘.둘".
    for (const auto& [key, letter] : kEndingKeys) {
        compose("둘");
        RunFrames(4);
        SendKey(true, key);
        if (*letter) SendText(letter);
        SendKey(false, key);
        compose(""), SendText("둘"), compose("");
        RunFrames(4);
    }
    EXPECT_EQ(about->text, "새둘 둘.둘");
    // With Shift, 바 becomes 밖, and the next vowel moves the doubled consonant on into 꾸. Only 바 is
    // final by then. It goes to the cursor, which is still before the last 둘.
    compose("바"), SendKey(true, SDLK_LSHIFT), compose("밖"), SendKey(false, SDLK_LSHIFT), SendText("바"),
        compose("꾸");
    RunFrames(4);
    EXPECT_EQ(about->text, "새둘 둘.바둘") << "Shift has ended the syllable, although it is a part of it";
}

// A chat: Return gives the focus to the field, and sends what was written there.
class Chat : public Component {
public:
    Ref<TextInput> input;
    std::vector<std::string> sentLines;
    std::string gameKeys;  // keys that the game has received

    void OnCreated() override {
        input = Owner().Get<TextInput>();
        input->onSubmit.Add({this, [this] {
                                 // Takes the line and leaves the field empty in one step, so that
                                 // the next line doesn't start with this one.
                                 sentLines.push_back(std::exchange(input->text, ""));
                                 input->Focus(false);
                             }});
    }
    void OnFrame() override {
        const Controls& controls = Controls::Instance();
        for (const char key : {'g', '4'})
            if (controls.WasPressed(key) || controls.IsHeld(key)) gameKeys += key;
        if (controls.WasPressed(keys::Return)) input->Focus();
    }
};

class ChatTest : public ProgramTest {
protected:
    ChatTest() {
        const auto object = Create("chat");
        object->Add<Widget>();
        object->Add<TextInput>();
        chat = object->Add<Chat>();
        program->RunFrame();
    }
    void Write(const char* letters) {
        // The letter is sent between the press and the release of its key, as a keyboard does it.
        // It is dropped if text events are off at that moment, since no frame runs in here.
        for (; *letters; ++letters) {
            SendKey(true, *letters);
            SendLetterIfEnabled(*letters);
            SendKey(false, *letters);
        }
    }

    Ref<Chat> chat;
};

TEST_F(ChatTest, LinesOfOneLongFrameAreSentAndNeverReachTheGame) {
    for (const char* line : {"4g4g4g", "gg", "4"})
        PressAndRelease(SDLK_RETURN), Write(line), PressAndRelease(SDLK_RETURN);
    RunFrames(30);
    EXPECT_EQ(chat->sentLines, (std::vector<std::string>{"4g4g4g", "gg", "4"}));
    SendKey(true, SDLK_RETURN);
    // The repeats have to be passed over without a frame for each: 50 of them would not fit into
    // the 8 frames that the next line gets.
    for (int i = 0; i < 50; ++i) SendKey(true, SDLK_RETURN, 0, true);  // Return is held for two seconds
    SendKey(false, SDLK_RETURN), Write("on"), PressAndRelease(SDLK_RETURN);
    RunFrames(8);
    EXPECT_EQ(chat->sentLines.back(), "on") << "a key that is held delays the others";
    EXPECT_EQ(chat->gameKeys, "") << "letters of the chat reach the game";

    PressAndRelease(SDLK_RETURN);
    RunFrames(2);
    // Here g is pressed with the focus in the field, and Return gives the focus up while g is
    // down. The press stays with the field until the key has been lifted, so gameKeys gets nothing
    // before the second press.
    SendKey(true, 'g'), PressAndRelease(SDLK_RETURN);
    RunFrames(5);
    EXPECT_EQ(chat->gameKeys, "") << "a letter that is still held reaches the game";
    SendKey(false, 'g'), SendKey(true, 'g');
    program->RunFrame();
    EXPECT_EQ(chat->gameKeys, "g");
}

TEST_F(ChatTest, LettersTypedWhileReturnIsStillHeldAreKept) {
    // Opens the field, sends an empty line, and opens it again with Return still down. The letters
    // that follow must not wait for its release.
    PressAndRelease(SDLK_RETURN), PressAndRelease(SDLK_RETURN), SendKey(true, SDLK_RETURN);
    RunFrames(5);
    Write("on");
    SendKey(false, SDLK_RETURN), PressAndRelease(SDLK_RETURN);
    RunFrames(8);
    EXPECT_EQ(chat->sentLines, (std::vector<std::string>{"", "on"}));
}

// The player fills in three fields and clicks a button that reads them. On a busy machine, any number of
// these events can fall into one frame.
TEST_F(KeyboardTest, NoInputIsLostHoweverManyEventsFallIntoAFrame) {
    constexpr int kFields = 3;
    const std::string words[kFields] = {"gulls", "terns", "all"};
    // In the window, row 0 is at 180 - 300 / 2 = 30 points from the top, and each further row is
    // 75 lower, which is where clickRow aims.
    const auto rowPosition = [](int row) { return glm::vec2(0, 300 - 150 * row); };
    std::vector<Ref<TextInput>> fields;
    for (int i = 0; i < kFields; ++i) fields.push_back(AddField("row", rowPosition(i)));
    const auto button = AddWidget("row", rowPosition(kFields), {200, 100})->Add<Button>();
    std::vector<std::string> submitted;
    button->onClick.Add({&*button, [&] {
                             for (const auto& field : fields)
                                 submitted.push_back(std::exchange(field->text, ""));
                         }});
    program->RunFrame();

    for (const int seed : Seeds(30)) {
        std::mt19937 random(static_cast<unsigned>(seed));
        // The value lies between 1 and 40, and after each event a frame runs with a chance of 1 in
        // that number. So 1 means a frame after every event, and larger values let many events
        // gather.
        const unsigned eventsPerFrame = 1 + random() % 40;
        const auto runFrameIfDue = [&] {
            if (random() % eventsPerFrame == 0) program->RunFrame();
        };
        const auto clickRow = [&](int row) {
            for (const bool isDown : {true, false})
                SendMouseButton(isDown, 320, 30 + 75 * row), runFrameIfDue();
        };
        for (int i = 0; i < kFields; ++i) {
            clickRow(i);
            for (const char letter : words[i]) {
                SendKey(true, letter), runFrameIfDue();
                SendLetterIfEnabled(letter), runFrameIfDue();
                SendKey(false, letter), runFrameIfDue();
            }
        }
        clickRow(kFields);
        RunFrames(20);
        // Clears the record for the next seed, while the click on the button has already cleared
        // the fields. A missing letter, one in the wrong field or a second click all make the
        // lists differ.
        ASSERT_EQ(std::exchange(submitted, {}), std::vector<std::string>(words, words + kFields))
            << "with seed " << seed;
    }
}

TEST_F(KeyboardTest, GameKeysHaveTheSamePositionOnAllKeyboards) {
    const struct {
        SDL_Scancode position;
        SDL_Keycode letter;                                // on that keyboard
        int key;                                           // for the game
    } kCases[] = {{SDL_SCANCODE_W, 0x446, 'w'},            // ц on a Russian keyboard
                  {SDL_SCANCODE_LEFTBRACKET, 0xfc, '['}};  // ü on a German keyboard
    for (const auto& [position, letter, key] : kCases) {
        SDL_KeyboardEvent values{};
        // The position and the letter disagree on purpose. The key for the game has to come from
        // the position, so the '[' key works although ü is printed on it.
        values.keysym.scancode = position, values.keysym.sym = letter;
        SendEvent(SDL_KEYDOWN, &SDL_Event::key, values);
        program->RunFrame();
        EXPECT_TRUE(Controls::Instance().IsHeld(key)) << static_cast<char>(key);
    }
}

}  // namespace

}  // namespace engine
