/*
 * Checks how the game's options travel between the server's record, the settings of the device,
 * the running game and the options page. The first group calls GameOption directly, with numbers
 * as the server stores them. The second opens the real page on a mocked lobby server: it edits a
 * draft, which reaches GameOption and the server when it is saved, while volumes can be heard at
 * once. The last test checks that a confirmation popup calls its handlers once. GameOption holds
 * shared state, so tests read it again through the same reference after each change.
 */
#include "client/core/ui/common_popup.h"
#include "client/data/tables/game_data.h"
#include "client/login/my_info.h"
#include "client/login/options/game_option.h"
#include "client/login/options/game_option_ui.h"
#include "client/login/options/option_popups.h"
#include "client/net/manager.h"
#include "client/player/input/qiv_input_manager.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/application/application.h"
#include "engine/assets/bundle.h"
#include "engine/assets/settings.h"
#include "engine/assets/template.h"
#include "engine/audio/audio_channel.h"
#include "engine/core/global_objects.h"
#include "engine/input/controls.h"
#include "engine/render/quality.h"
#include "engine/render/screen.h"
#include "tests/mock_hub_server.h"
#include "tests/test_app.h"
#include "tools/sources.h"

using namespace engine;
using QivServerCommon::BaseProtocol::OptionData;

namespace {

// ---- the options ----

TEST(GameOptions, OptionsFromTheServerReplaceTheDefaultsIfSomeWereSaved) {
    TestApp stage;
    OptionData data;
    data.GQ = 2, data.BM = 1, data.FE = 2, data.BT = 0;
    // Volumes and sensitivities travel as whole percents: 75 becomes 0.75 and 33 becomes 0.33.
    data.GBGM = 53, data.GS = 75, data.BMS = 33, data.AMS = 50;
    GameOption::UpdateOptionData(data);
    // A reference to the present options, so the checks further down see the later updates too.
    const auto& options = GameOption::Current();
    EXPECT_EQ(options.GraphicQuality, eGraphicQuality::Low);
    // The quality is applied to the screen at once, and Low switches anti-aliasing off.
    EXPECT_EQ(Screen::Instance().samples, 0);
    EXPECT_EQ(options.BulletHits, eEffectLevel::Low);
    EXPECT_EQ(options.GunPointFlash, eEffectLevel::Off);
    EXPECT_FLOAT_EQ(options.EffectSound, 0.75f);
    EXPECT_FLOAT_EQ(QivInputManager::MouseSensitivity(), 0.33f);
    // Converting back must give the same record, or options would drift with each login.
    EXPECT_EQ(ToJson(GameOption::ToOptionData()), ToJson(data));

    // Built from the field list itself, as in {"GQ":2,"BM":2}, in the order and without the spaces
    // of ToJson, since the two are compared as text.
    std::string allFields;  // a record in which every field is 2, also fields that will be added later
    for (const Field& field : OptionData::Fields().fields)
        allFields += (allFields.empty() ? "{\"" : ",\"") + std::string(field.name) + "\":2";
    allFields += '}';
    GameOption::UpdateOptionData(FromJson<OptionData>(allFields));
    EXPECT_EQ(ToJson(GameOption::ToOptionData()), allFields) << "an option isn't saved, or isn't restored";

    constexpr std::uint8_t kNothingSaved = 255;
    // This one value marks the whole record as never saved. The other fields still hold 2, 53 and
    // so on, but the defaults win: Medium quality and full volume.
    data.BM = kNothingSaved;
    GameOption::UpdateOptionData(data);
    EXPECT_EQ(options.GraphicQuality, eGraphicQuality::Medium);
    EXPECT_FLOAT_EQ(options.BgmSound, 1);
    EXPECT_TRUE(GameOption::IsFireButtonFix());
    EXPECT_FALSE(GameOption::AimAutoFire());
}

// The server stores only one sensitivity, and doesn't say whether it is for touch or for the mouse.
TEST(GameOptions, TouchAndMouseKeepTheirOwnSensitivity) {
    using Sensitivity = GameOption::Sensitivity;
    // The chosen pair shares its second number with the touch default, so both numbers have to be
    // compared to tell them apart.
    constexpr Sensitivity kTouchDefault{0.2f, 0.2f}, kMouseDefault{0.5f, 0.5f}, kChosen{0.35f, 0.2f};
    // A chosen pair goes to the kind of input used on this device, or to both if neither or both
    // were used. Without any use, a saved default of either kind leaves both at their own
    // defaults. With the mouse alone, a saved 0.2 leaves the mouse at 0.5, but with touch alone, a
    // saved 0.5 is taken over for touch.
    const struct {
        bool hasUsedTouch, hasUsedMouse;  // on this device
        Sensitivity saved, touch, mouse;
    } cases[] = {{false, false, kTouchDefault, kTouchDefault, kMouseDefault},
                 {false, false, kMouseDefault, kTouchDefault, kMouseDefault},
                 {false, false, kChosen, kChosen, kChosen},
                 {true, false, kChosen, kChosen, kMouseDefault},
                 {false, true, kChosen, kTouchDefault, kChosen},
                 {false, true, kTouchDefault, kTouchDefault, kMouseDefault},
                 {true, false, kMouseDefault, kMouseDefault, kMouseDefault},
                 {true, true, kChosen, kChosen, kChosen}};
    for (const auto& testCase : cases) {
        // The distance from the start of the array is the number of the case. This needs testCase
        // to be a reference, not a copy.
        SCOPED_TRACE("case " + std::to_string(&testCase - cases));
        // Each case needs a new stage, because the one before has saved 0.7 for the mouse.
        TestApp stage;
        MyInfo::Instance().UKey = "anna";
        Settings::Instance().Set("firstStepsThumbs", testCase.hasUsedTouch);
        Settings::Instance().Set("firstStepsKeys", testCase.hasUsedMouse);
        // Does what a login does with the options: the server's record arrives in percent, so 0.35
        // is sent as 35, and replaces the present options.
        const auto enterLobby = [](const Sensitivity& saved) {
            OptionData data;
            data.BMS = static_cast<std::uint8_t>(GameOption::ToPercent(saved.normal));
            data.AMS = static_cast<std::uint8_t>(GameOption::ToPercent(saved.scoped));
            GameOption::UpdateOptionData(data);
        };
        enterLobby(testCase.saved);
        const auto& options = GameOption::Current();
        EXPECT_EQ(options.touchSensitivity, testCase.touch);
        EXPECT_EQ(options.mouseSensitivity, testCase.mouse);

        // From here the player uses the mouse, so the change and the save concern the mouse and
        // not touch.
        Controls::Instance().usesTouch = false;
        QivInputManager::SetMouseSensitivity(0.7f);
        GameOption::Save();
        stage.TakeLog();  // the message can't be sent without a server
        // The device now counts as one on which the mouse was used.
        Settings::Instance().Set("firstStepsKeys", true);
        enterLobby({0.1f, 0.1f});  // saved by the player's phone meanwhile
        // Values saved on this device win over those of the server: touch keeps what it had, and
        // the mouse stays at 0.7 instead of 0.1.
        EXPECT_EQ(options.touchSensitivity, testCase.touch);
        EXPECT_EQ(options.mouseSensitivity.normal, 0.7f);
        Controls::Instance().usesTouch = true;
    }
}

TEST(GameOptions, TheVolumesApplyBeforeTheNextLogin) {
    TestApp stage;
    OptionData data;
    // Zero is included because a volume of 0 has to be restored like any other, not taken for a
    // missing one.
    data.GBGM = 0, data.GS = 59;
    GameOption::UpdateOptionData(data);
    // Forgets the state of the running game. Init() then has to find the volumes on the device,
    // since no record from the server follows.
    GlobalObjects::ResetGame();
    GameOption::Init();
    EXPECT_EQ(SoundMgr::MusicVolume(), 0);
    EXPECT_EQ(AudioChannel::Get(SoundMgr::AMBIENCE_CHANNEL).volume, 0.59f);
}

TEST(GameOptions, EachOptionChangesOnlyItsOwnSetting) {
    TestApp stage;
    GameOption::Init();
    // A copy, not a reference, so that it still holds the values of Medium after the quality has
    // changed.
    const Quality medium = Quality::Instance();
    EXPECT_TRUE(medium.ambientOcclusion && medium.colourGrading && medium.rimLight);
    GameOption::PostProcessingEnable(false);
    EXPECT_FALSE(Quality::Instance().ambientOcclusion || Quality::Instance().colourGrading ||
                 Quality::Instance().rimLight);
    // Medium is selected already, so this must do nothing. Applying it again would switch the
    // three effects back on.
    GameOption::SetGraphicQuality(eGraphicQuality::Medium);
    EXPECT_FALSE(Quality::Instance().colourGrading)
        << "selecting the present quality again has reset the post-processing";
    GameOption::SetGraphicQuality(eGraphicQuality::Low);
    EXPECT_LT(Quality::Instance().maxWorldPixels, medium.maxWorldPixels);
    EXPECT_LT(Quality::Instance().lodDistanceScale, medium.lodDistanceScale);
    // The quality is Low now, which has no anti-aliasing. Switching post-processing on must leave
    // that alone.
    GameOption::PostProcessingEnable(true);
    EXPECT_TRUE(Quality::Instance().colourGrading);
    EXPECT_EQ(Screen::Instance().samples, 0) << "post-processing has switched on anti-aliasing";
    GameOption::SetGraphicQuality(eGraphicQuality::High);
    EXPECT_GT(Quality::Instance().shadowMapSize, medium.shadowMapSize);

    // The fields are set directly, since EffectLevelOf() reads the present options when it is
    // asked.
    auto& options = GameOption::Current();
    options.GunPointFlash = eEffectLevel::Off;
    options.BulletTraceEffect = eEffectLevel::Low;
    options.BulletHits = eEffectLevel::Off;
    // Both muzzle effects follow the flash option, tracers follow the trace option, and marks on
    // wood follow the hits option. Impacts and smoke stay at High, although the hits are off.
    const std::pair<eEventName, eEffectLevel> effectLevels[] = {
        {eEventName::PVMuzzle_Target, eEffectLevel::Off}, {eEventName::GVMuzzle_Target, eEffectLevel::Off},
        {eEventName::BulletTracer, eEffectLevel::Low},    {eEventName::WoodMark2, eEffectLevel::Off},
        {eEventName::WoodImpact, eEffectLevel::High},     {eEventName::Smoke, eEffectLevel::High}};
    for (const auto& [effect, level] : effectLevels)
        EXPECT_EQ(GameOption::EffectLevelOf(effect), level) << static_cast<int>(effect);
}

// ---- the page ----

// The options page with its own layout, without a lobby around it.
struct OptionsPage : testing::Test {
    // The servers and the stage come first, because the members after them are created in their
    // world and must be destroyed before them.
    MockHubServer servers;
    TestApp stage;
    std::shared_ptr<Bundle> sources = tools::MakeSourceBundle("content");
    Ref<SceneObject> root = Create("UI Root");
    Ref<GameOptionUi> page;

    OptionsPage() {
        const auto popup = std::make_shared<Template>();
        popup->root = tools::ReadSourceLayout("content", "ui_core/commonpopup");
        const_cast<Bundle&>(Bundle::BuiltIn()).Add("commonpopup", popup);
        // There is no login here to connect the client, so the fixture does it. The address has to
        // be known before Connect() can use it, and saving and coupons need the connection.
        QivSignalR::Manager::Init();
        QivSignalR::Manager::AddConnectAddress(QivSignalR::eConnectAddressType::lobby, "l", "http://lobby");
        QivSignalR::Manager::Connect(QivSignalR::eConnectAddressType::lobby, {QivSignalR::eHubType::lobby},
                                     {});
        // The page shows the present options when it is entered, so they must have their defaults
        // by then.
        GameOption::Init();
        // Kept in a variable, so that the layout lives until it has been copied.
        const auto layout = tools::ReadSourceLayout("content", "options/optionpopup_new");
        page = Copy(layout.get(), root)->Get<GameOptionUi>();
        page->Enter(nullptr, {});
        stage.RunFrames(20);
    }
    ~OptionsPage() override { stage.TakeLog(); }

    Ref<SceneObject> FindObject(const std::string& path) { return root->FindDescendant("page")->Child(path); }
    void Click(const std::string& path) {
        stage.Tap(FindObject(path)->Get<TouchArea>());
        stage.RunFrames(3);
    }
    // Presses a button of the open popup.
    void AnswerPopup(bool agrees) {
        // Takes the button set that is active. Declining makes sense for popups with two buttons.
        const auto popup = stage.world.Find<CommonPopup>();
        const auto& buttons =
            popup->_oneBtnSet._gameObject->IsActive() ? popup->_oneBtnSet : popup->_twoBtnSet;
        stage.Tap(agrees ? buttons._confirmBtn : buttons._cancelBtn);
        stage.RunFrames(3);
    }
    // The options that the client has sent to the server since the last time, or "".
    std::string TakeSavedOptions() {
        // If several saves were sent, the last one wins. Other requests are dropped.
        std::string options;
        for (const auto& request : std::exchange(servers.requests, {}))
            if (request.method == "FUNC_UPDATE_GAME_OPTION")
                options = request.text.substr(request.text.find("OD") + 4);
        return options;
    }
};

TEST_F(OptionsPage, SensitivityChangedInAMatchIsNoUnsavedChange) {
    // Adding 0.05f repeatedly gives a value that needn't be an exact percent. The page must not
    // take this rounding for a change by the player.
    for (int i = 0; i < 3; ++i)
        QivInputManager::SetMouseSensitivity(QivInputManager::MouseSensitivity() + 0.05f);
    // Entering again makes the page start from the options as they are now.
    page->Enter(nullptr, {});
    EXPECT_FALSE(page->IsOptionChanged());
}

TEST_F(OptionsPage, ChangesApplyOnceTheyAreSaved) {
    Click("general/low");
    Click("general/hitsLess");
    Click("general/traceLess");
    Click("general/bgmMore");  // the volume is at its maximum already
    // One click changes a volume or a sensitivity by one percent, so this gives 99 and the next
    // line turns 20 into 21.
    Click("general/effectLess");
    Click("general/turningMore");
    // 0.125 lies between two percents and is sent as 12.
    FindObject("general/scoped")->Get<Slider>()->Set(0.125f);
    EXPECT_TRUE(page->IsOptionChanged());
    // The page holds the changes until they are saved, so the game still has the old level and the
    // server has heard nothing.
    EXPECT_EQ(GameOption::Current().BulletHits, eEffectLevel::High);
    EXPECT_EQ(TakeSavedOptions(), "");
    Click("general/save");
    EXPECT_EQ(TakeSavedOptions(), R"({"GQ":2,"BM":1,"FE":0,"BT":2,"GBGM":100,"GS":99,"BMS":21,"AMS":12}})")
        << "the popup says that the options are saved, but they aren't";
    AnswerPopup(true);
    EXPECT_FALSE(page->IsOptionChanged());

    Click("general/defaults");
    // The defaults are restored only after a confirmation. Declining keeps the saved options and
    // sends nothing.
    AnswerPopup(false);
    EXPECT_EQ(TakeSavedOptions(), "");
    EXPECT_EQ(GameOption::Current().GraphicQuality, eGraphicQuality::Low);
    GameOption::ActiveWorldLight(true);  // like the next option, it can only be changed in a match
    // Neither this level nor the world light is part of the record for the server, but the
    // defaults must reset them as well.
    GameOption::ChangeEffectLevel(eEffectLevel::Off);
    Click("general/defaults");
    AnswerPopup(true);
    EXPECT_FALSE(GameOption::Current().WordlLight);
    EXPECT_EQ(GameOption::Current().EffectLevel, eEffectLevel::High);
    // The defaults are sent without a click on save. The sensitivities are 20 because the page
    // runs with touch, whose default is 0.2.
    EXPECT_EQ(TakeSavedOptions(), R"({"GQ":1,"BM":0,"FE":0,"BT":0,"GBGM":100,"GS":100,"BMS":20,"AMS":20}})");
}

// The player has switched the sound off during a match.
TEST_F(OptionsPage, RaisingAVolumeSwitchesTheSoundOnAgain) {
    auto& options = GameOption::Current();
    options.BgmSound = 0.4f;
    // Mutes the game without touching the stored volumes, so the page has to show 0 while 0.4 is
    // kept.
    GameOption::ActiveSound(false);
    page->Enter(nullptr, {});
    EXPECT_EQ(page->BgmVolumSlider->value, 0);
    // Saving with untouched sliders must neither end the muting nor store the 0 that is shown in
    // place of 0.4.
    Click("general/save");
    AnswerPopup(true);
    EXPECT_FALSE(options.PlaySound);
    EXPECT_EQ(options.BgmSound, 0.4f);
    // Raising one slider above 0 is taken as the wish to hear something.
    page->EffectVolumSlider->Set(0.5f);
    EXPECT_EQ(SoundMgr::EffectVolume(), 0.5f) << "the new volume can't be heard before it is saved";
    Click("general/save");
    AnswerPopup(true);
    EXPECT_TRUE(options.PlaySound);
    EXPECT_EQ(options.EffectSound, 0.5f);
    EXPECT_EQ(options.BgmSound, 0.4f) << "the music hasn't returned to its saved volume";
}

TEST_F(OptionsPage, VolumesCanBeHeardBeforeTheyAreSaved) {
    page->BgmVolumSlider->Set(0.3f);
    Click("general/effectLess");
    EXPECT_FLOAT_EQ(SoundMgr::MusicVolume(), 0.3f);
    // One click down from full volume.
    EXPECT_FLOAT_EQ(SoundMgr::EffectVolume(), 0.99f);
    EXPECT_EQ(GameOption::Current().BgmSound, 1);
    // Leaving without saving must undo the preview, so the music returns to the saved volume of 1.
    page->Hide();
    EXPECT_EQ(SoundMgr::MusicVolume(), 1);
}

TEST_F(OptionsPage, TheFireButtonsOptionIsSavedAtOnce) {
    Click("tabs/tab_Control");
    EXPECT_FALSE(FindObject("general")->IsActive());
    // There is no click on save in this test: the choice counts as soon as it is made. The two
    // buttons exclude each other.
    Click("controls/follows");
    EXPECT_FALSE(GameOption::IsFireButtonFix());
    EXPECT_TRUE(FindObject("controls/follows")->Get<UIButtonContainer>()->isSelected());
    EXPECT_FALSE(FindObject("controls/fixed")->Get<UIButtonContainer>()->isSelected());
}

TEST_F(OptionsPage, KeyNamesFollowTheLanguage) {
    for (const std::string keyName : {"Space", "Espaço"}) {
        // Replaces the text that holds the name of the key, as a change of language does.
        QivData::GameData::SetStringInfoTable(R"([{"Index":111251,"Value":")" + keyName + "\"}]");
        Click("tabs/tab_Control");
        const auto showsKeyName = [&](const auto& label) { return label->text == keyName; };
        // Searches the labels of the whole world, so the test doesn't depend on where the page
        // shows the key.
        EXPECT_TRUE(std::ranges::any_of(stage.world.FindAll<Label>(), showsKeyName)) << keyName;
        // Leaves the tab, so that the next round opens it anew with the new text.
        Click("tabs/tab_Language");
    }
}

// The servers identify the player by the key, so that it must stay secret.
TEST_F(OptionsPage, OnlyTheBeginningOfThePlayersKeyIsShown) {
    // Eight letters of a long key are shown, but just two of a key with eight letters, which would
    // otherwise be visible in full.
    for (const auto& [key, shownPart] : {std::pair{std::string(64, 'a'), "aaaaaaaa"}, {"short567", "sh"}}) {
        MyInfo::Instance().UKey = key;
        page->Enter(nullptr, {});
        EXPECT_EQ(page->_uidText->text, shownPart);
    }
}

TEST_F(OptionsPage, ACouponHasSixteenLettersOrDigits) {
    Click("tabs/tab_Coupon");
    const auto coupon = FindObject("coupon/coupon")->Get<TextInput>();
    // Pasting drops hyphens and line breaks and cuts the rest after 16 characters, so "ghij" is
    // lost. A clipboard without a letter or digit leaves the coupon from the first round in place.
    for (const char* clipboard : {"0123-4567-89ab-cdef-ghij\n", "", "---"}) {
        Application::Instance().SetClipboard(clipboard);
        Click("coupon/paste");
        EXPECT_EQ(coupon->text, "0123456789abcdef") << clipboard;
    }
    constexpr int kCouponUsed = 101009, kCouponInvalid = 101006;  // text ids
    // 3052 is the server's answer for a coupon that was used before.
    servers.answers["FUNC_ANS_COUPON_REWARD"] = R"({"RS":3052})";
    Click("coupon/redeem");
    EXPECT_EQ(servers.requests.back().text, R"({"UKey":"","H":0,"couponNumber":"0123456789abcdef"})");
    EXPECT_EQ(stage.world.Find<CommonPopup>()->_contentLabel->text, UILabelEx::GetString(kCouponUsed));
    // The sign for waiting must go away after a refusal too, not just after a success.
    EXPECT_FALSE(FindObject("coupon/waiting")->IsActive());
    // Closes the first message, so that the next lookup finds the popup of the second attempt.
    AnswerPopup(true);
    servers.requests.clear();
    // With 15 characters the page refuses the coupon itself and sends nothing to the server.
    coupon->text = "0123456789abcde";
    Click("coupon/redeem");
    EXPECT_EQ(stage.world.Find<CommonPopup>()->_contentLabel->text, UILabelEx::GetString(kCouponInvalid));
    EXPECT_TRUE(servers.requests.empty());
}

// ---- popups ----

TEST(OptionPopups, CallTheirHandlerOnce) {
    TestApp stage;
    // Each handler is passed along with an owner, which has to live as long as the popup may call
    // it.
    Object owner;
    int confirmCount = 0, cancelCount = 0;
    const auto object = Create("popup");
    const auto popup = object->Add<OptionConfirmPopup>();
    // The popup is put together by hand, so the label that Show() writes to has to be supplied.
    popup->notice = object->Add<Label>();
    const auto show = [&] {
        popup->Show("Sure?", {&owner, [&] { ++confirmCount; }}, {&owner, [&] { ++cancelCount; }});
    };
    show();
    popup->OnClickOk();
    // The first click has used up the handler and closed the popup, so a quick second tap must not
    // confirm twice.
    popup->OnClickOk();
    EXPECT_FALSE(object->IsLocallyActive());
    // Showing the popup again sets both handlers anew, so it can be reused after it was closed.
    show();
    popup->OnClickCancel();
    // Still 1, as cancelling calls its own handler and not the one for confirming.
    EXPECT_EQ(confirmCount, 1);
    EXPECT_EQ(cancelCount, 1);
}

}  // namespace
