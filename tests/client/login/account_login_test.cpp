// Logins with an account of the publisher, of Facebook or of Apple.
#include "client/login/platform/facebook_sign_in_adapter.h"
#include "tests/client/login/login_fixtures.h"

using namespace engine;

namespace {

// Adds nothing to LoginTest, but gives these tests a suite of their own.
struct AccountLogin : LoginTest {};

// ---- accounts of the publisher ----

TEST_F(AccountLogin, EachAnswerOfThePublisherHasItsNextStep) {
    OpenScene();
    // RS is the result of the request and XjCode that of the publisher. With RS 0, code 100 only
    // empties the password, 7 asks for the missing user data and 0 enters the game. The row that
    // enters stands last, because each earlier one must leave the login button usable for the next
    // round.
    const struct {
        const char* answer;
        int popupText;  // 0: no popup
        bool clearsInputs;
        const char* nextRequest;
    } cases[] = {
        {R"({"RS":2511,"XjCode":100})", 101146, false, ""},
        {R"({"RS":2511,"XjCode":5})", 101145, false, ""},
        {R"({"RS":0,"XjCode":100})", 0, true, ""},
        {R"({"RS":0,"XjCode":7,"UKey":"b2","XjToken":"x"})", 0, false, "XJ_BIND_USER_INFO"},
        {R"({"RS":0,"XjCode":0,"UKey":"b2","XjToken":"x"})", 0, false, "XJ_AUTH_ENTER"},
    };
    SetAnswer("XJ_BIND_USER_INFO", R"({"RS":0,"XjCode":4})");
    for (const auto& testCase : cases) {
        SetAnswer("XJ_AUTH", testCase.answer);
        Click("login/XJLoginBTN");
        stage.ui.Select(nullptr);  // the player touches the dialog beside the inputs
        // With nothing selected, Tab has to start at the first input of the dialog.
        PressKey(keys::Tab);
        EXPECT_EQ(stage.ui.Selected(), FindObject("emailLogin/dialog/EmailInput"));
        // The blanks around the address and the one inside the password must be missing from the
        // request that is checked below.
        Write("emailLogin/dialog/EmailInput", " anna@yard.io ");
        Write("emailLogin/dialog/PasswordInput", "se cret");
        // Drops the earlier requests, so that the first one left is the login sent by the Return
        // key.
        TakeRequests();
        PressKey(keys::Return);
        // Stops the test here if nothing was sent, since the next line reads the first request.
        ASSERT_FALSE(servers.requests.empty());
        EXPECT_NE(servers.requests[0].text.find(R"("Email":"anna@yard.io","PW":"secret")"),
                  std::string::npos);
        stage.RunFrames(20);
        EXPECT_EQ(PopupManager::IsShowingPopup(), testCase.popupText != 0) << testCase.answer;
        if (testCase.popupText != 0) {
            EXPECT_EQ(stage.world.Find<CommonPopup>()->_contentLabel->text,
                      UILabelEx::GetString(testCase.popupText));
            PressKey(keys::Tab);
            EXPECT_FALSE(stage.ui.Selected())
                << "an input behind the popup is selected, and would show a password in plain text";
            ConfirmPopup();
        }
        EXPECT_EQ(FindObject("emailLogin/dialog/PasswordInput")->Get<TextInput>()->text.empty(),
                  testCase.clearsInputs);
        // The first request is XJ_AUTH itself, so the next step is the second one. If there is
        // only one, the login has stopped and the comparison uses "".
        const Strings requests = TakeRequests();
        EXPECT_EQ(requests.size() > 1 ? requests[1] : "", testCase.nextRequest) << testCase.answer;
    }
    EXPECT_EQ(MyInfo::Instance().UKey, "b2");
}

TEST_F(AccountLogin, OnlyOneLoginRunsAtATime) {
    SetAnswer("XJ_AUTH", R"({"RS":0,"XjCode":0,"UKey":"b2","XjToken":"x"})");
    // Without this answer the login stays pending after XJ_AUTH_ENTER, which leaves time to try a
    // second one.
    servers.answers.erase("FUNC_ANS_XJ_AUTH_ENTER");
    OpenScene();
    Click("login/XJLoginBTN");
    Write("emailLogin/dialog/EmailInput", "anna@yard.io");
    Write("emailLogin/dialog/PasswordInput", "secret");
    TakeRequests();
    Click("emailLogin/dialog/ButtonGrid/LoginBtn");
    Click("emailLogin/dialog/ButtonGrid/LoginBtn");
    // A second click that got through would add another XJ_AUTH to this list.
    EXPECT_EQ(TakeRequests(), (Strings{"XJ_AUTH", "XJ_AUTH_ENTER"}));
    // Another kind of login must not get through either, even after the dialog of the pending one
    // was closed.
    Click("emailLogin/dialog/ExitBTN");
    Click("login/GuestloginBTN");
    EXPECT_FALSE(PopupManager::IsShowingPopup());
}

// The popup opens by itself with the address of the last login. This account still lacks a birthday. The
// client can only send it if it has prepared the sign-in service for outside providers, too.
TEST_F(AccountLogin, AfterAnEmailLoginOnlyThePasswordHasToBeEntered) {
    // Must be stored before the scene opens, as the address is neither typed nor is the login
    // button clicked below.
    Settings::Instance().Set("lastMail", "anna@yard.io");
    SetAnswer("XJ_AUTH", R"({"RS":0,"XjCode":7,"UKey":"b2","XjToken":"x"})");
    SetAnswer("XJ_BIND_USER_INFO", R"({"RS":0,"XjCode":0})");
    OpenScene();
    Write("emailLogin/dialog/PasswordInput", "secret");
    Click("emailLogin/dialog/ButtonGrid/LoginBtn");
    // Code 7 puts XJ_BIND_USER_INFO between the login and the entry. Nothing was taken after
    // OpenScene, so the list also shows that opening the scene with a stored address sends no
    // CHECK_EXIST_GUEST.
    EXPECT_EQ(TakeRequests(),
              (Strings{"XJ_AUTH", "XJ_BIND_USER_INFO", "XJ_AUTH_ENTER", "GAME_CHANNEL_LIST"}));
}

TEST_F(AccountLogin, TheBackKeyClosesThePopupInFront) {
    OpenScene();
    const auto pressBackKey = [&] {
        PressKey(keys::Escape);
        stage.Advance(0.4);
    };
    Click("login/XJLoginBTN");
    Click("emailLogin/dialog/ButtonGrid/RegisterBtn");
    // Each press may close only one layer: first the registration, then the email login below it.
    // Only a third press, with both closed, may ask about quitting.
    pressBackKey();
    EXPECT_FALSE(FindObject("register")->IsActive());
    EXPECT_TRUE(FindObject("emailLogin")->IsActive());
    pressBackKey();
    EXPECT_FALSE(FindObject("emailLogin")->IsActive());
    EXPECT_FALSE(PopupManager::IsShowingPopup());
    pressBackKey();
    EXPECT_TRUE(PopupManager::IsShowingPopup()) << "the player isn't asked whether to quit the game";
}

TEST_F(AccountLogin, TheRegistrationFormShowsTheFirstInvalidInput) {
    OpenScene();
    Click("login/XJLoginBTN");
    Click("emailLogin/dialog/ButtonGrid/RegisterBtn");
    const std::string form = "register/dialog/";
    const auto errorText = [&](const char* label) {
        return FindObject(form + label)->Get<UILabelEx>()->text;
    };
    // The form keeps its inputs, so each row changes one field and the error moves on to the next
    // field that is still wrong. Once the email is valid, for example, the empty repetition is
    // reported. The limits are tested from both sides: 5 characters are too few for a password and
    // 6 are enough, while a nickname needs 4.
    const struct {
        const char *input, *text, *errorLabel, *errorText;
    } steps[] = {
        {"EmailInput", "", "EmailError", "Please enter email"},
        {"EmailInput", "anna@yard", "EmailError", "Please enter a valid email address"},
        {"EmailInput", "anna@yard.", "EmailError", "Please enter a valid email address"},
        {"EmailInput", "anna@ya@rd.io", "EmailError", "Please enter a valid email address"},
        {"EmailInput", "anna@yard.io ", "RetypeEmailError", "Email does not match"},
        {"RetypeEmailInput", "anna@yard.io", "PasswordError", "Password is too short"},
        {"PasswordInput", "12345", "PasswordError", "Password is too short"},
        {"PasswordInput", "123456", "RetypePasswordError", "Password does not match"},
        {"RetypePasswordInput", "123456", "NicknameError", "NickName is too short"},
        {"NicknameInput", "Ann", "NicknameError", "NickName is too short"},
        {"NicknameInput", "Anna", "NicknameError", ""},
    };
    SetAnswer("XJ_REGISTER", R"({"RS":2522})");  // the server checks the address more closely, and refuses it
    TakeRequests();
    for (const auto& step : steps) {
        const bool isValid = std::string_view(step.errorText).empty();
        Write(form + step.input, step.text);
        Click(form + "ButtonOK");
        EXPECT_EQ(errorText(step.errorLabel), step.errorText) << step.text;
        // The requests aren't cleared between the steps, so one sent too early would fail this
        // check in each later invalid step.
        EXPECT_EQ(servers.requests.empty(), !isValid) << step.text;
    }
    // Birthday and newsletter were never entered, so these are the values that the form sends by
    // default.
    EXPECT_NE(servers.requests[0].text.find(R"("NN":"Anna","Birthday":"19700101","Newsletter":1)"),
              std::string::npos);
    EXPECT_EQ(stage.world.Find<CommonPopup>()->_contentLabel->text, UILabelEx::GetString(110133));
    ConfirmPopup();
    SetAnswer("XJ_REGISTER", R"({"RS":112})");  // the address has an account already
    // The form has kept its inputs after the refusal, so the same data can be sent again without
    // typing.
    Click(form + "ButtonOK");
    EXPECT_TRUE(IsShown("emailLogin"));
    EXPECT_FALSE(IsShown("register"));
}

// ButtonOK is never clicked here, so the comparison has to run on each change of an input. The
// last two changes touch only the first field, which must update the error of the repeated one as
// well.
TEST_F(AccountLogin, RepeatedInputsAreComparedWhenEitherChanges) {
    OpenScene();
    Click("login/XJLoginBTN");
    Click("emailLogin/dialog/ButtonGrid/RegisterBtn");
    const std::string form = "register/dialog/";
    for (const std::string field : {"Email", "Password"}) {
        const auto matches = [&] {
            return FindObject(form + "Retype" + field + "Error")->Get<UILabelEx>()->text.empty();
        };
        Write(form + field + "Input", "anna@yard.io");
        EXPECT_TRUE(matches()) << "an error is shown before the input was repeated";
        Write(form + "Retype" + field + "Input", "anne@yard.io");
        EXPECT_FALSE(matches());
        Write(form + field + "Input", "anne@yard.io");
        EXPECT_TRUE(matches());
        Write(form + field + "Input", "anna@yard.io");
        EXPECT_FALSE(matches());
    }
}

// ---- outside providers ----

// Answers at once. `acceptsLogin` is false if the player cancels the login on Facebook's page.
struct MockFacebook : PlatformDependency::FacebookLibrary {
    bool isInitialized = false, isLoggedIn = false, acceptsLogin = true;

    bool IsInitialized() const override { return isInitialized; }
    void Init(Handler<> done) override {
        isInitialized = true;
        done();
    }
    void ActivateApp() override {}
    bool IsLoggedIn() const override { return isLoggedIn; }
    std::string AccessToken() const override { return "f-token"; }
    // A cancelled login leaves the player logged out. The result is reported before this method
    // returns, so callers can't rely on a later frame.
    void LogIn(const std::vector<std::string>&, OnResult result) override {
        isLoggedIn = acceptsLogin;
        result(Result{.cancelled = !acceptsLogin});
    }
    void Get(const std::string&, OnResult result) override {
        result(
            Result{.json = R"({"id":"f1","first_name":"Anna","last_name":"Otter","email":"anna@yard.io"})"});
    }
    void LogOut() override { isLoggedIn = false; }
};

TEST_F(AccountLogin, FacebookAccountsCanLogInIfTheLibraryIsRegistered) {
    const auto library = std::make_shared<MockFacebook>();
    // Has to happen before the scene opens. The test keeps its own pointer to change the player's
    // decision between the clicks.
    PlatformDependency::FacebookLibrary::Use(library);
    SetAnswer("XJ_SOCIAL_AUTH", R"({"RS":0,"XjCode":0,"UKey":"f1","XjToken":"x"})");
    OpenScene();
    EXPECT_EQ(TakeRequests(), Strings{"CHECK_EXIST_GUEST"});
    library->acceptsLogin = false;
    Click("login/FacebookBTN");
    EXPECT_EQ(TakeRequests(), Strings());
    EXPECT_TRUE(IsShown("login"));
    library->acceptsLogin = true;
    Click("login/FacebookBTN");
    // The token comes from AccessToken and the address from the profile that Get returns, so both
    // must have been read before this request.
    EXPECT_NE(servers.requests[0].text.find(R"("Provider":1,"AccessToken":"f-token","Email":"anna@yard.io")"),
              std::string::npos);
    EXPECT_EQ(TakeRequests(), (Strings{"XJ_SOCIAL_AUTH", "XJ_AUTH_ENTER", "GAME_CHANNEL_LIST"}));
    EXPECT_EQ(Blackboard::Instance().LastLoginType, QivServerCommon::AuthProtocol::FACEBOOK);

    // The mock stays logged in while the scene is destroyed and opened again. This time the login
    // must start without a click.
    DestroyNow(root);
    // Although RS reports an error, code 7 must still lead to the request for the missing data,
    // and the login then runs to its end.
    SetAnswer("XJ_SOCIAL_AUTH", R"({"RS":7,"XjCode":7})");  // an error, and a missing birthday
    SetAnswer("XJ_BIND_USER_INFO", R"({"RS":0,"XjCode":0})");
    OpenScene();
    EXPECT_EQ(TakeRequests(),
              (Strings{"XJ_SOCIAL_AUTH", "XJ_BIND_USER_INFO", "XJ_AUTH_ENTER", "GAME_CHANNEL_LIST"}));
}

TEST_F(AccountLogin, UnavailableProvidersReturnToTheLoginButtons) {
    // Set before the scene opens. This test registers no library for either provider, so a click
    // must neither send anything nor leave the player without login buttons.
    ServiceManager::Instance().servicePlatform = eServicePlatform::mobile_ios;
    OpenScene();
    TakeRequests();
    for (const char* button : {"login/FacebookBTN", "login/AppleBTN"}) {
        Click(button);
        EXPECT_EQ(TakeRequests(), Strings()) << button;
        EXPECT_TRUE(IsShown("login")) << button;
    }
}

}  // namespace
