#include "client/core/ui/common_popup.h"
#include "client/data/tables/game_data.h"
#include "client/login/my_info.h"
#include "client/login/options/game_option.h"
#include "client/login/options/game_option_ui.h"
#include "client/net/manager.h"
#include "client/player/input/qiv_input_manager.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/application/application.h"
#include "engine/assets/bundle.h"
#include "engine/assets/settings.h"
#include "engine/assets/template.h"
#include "engine/audio/audio_channel.h"
#include "engine/core/process_state.h"
#include "engine/input/controls.h"
#include "engine/render/quality.h"
#include "engine/render/screen.h"
#include "tests/mock_hub_server.h"
#include "tests/test_app.h"
#include "tools/sources.h"

using namespace engine;
using QivServerCommon::BaseProtocol::OptionData;

namespace {

TEST(GameOptions, TheServersRecordHoldsUnlessNothingWasSaved) {
    TestApp stage;
    OptionData data;
    data.GQ = 2, data.BM = 1, data.FE = 2, data.BT = 0;
    data.GBGM = 53, data.GS = 75, data.BMS = 33, data.AMS = 50;
    GameOption::UpdateOptionData(data);
    const auto& now = GameOption::Current();
    EXPECT_EQ(now.GraphicQuality, eGraphicQuality::Low);
    EXPECT_EQ(Screen::Instance().samples, 0);
    EXPECT_EQ(now.BulletHits, eEffectLevel::Low);
    EXPECT_EQ(now.GunPointFlash, eEffectLevel::Off);
    EXPECT_FLOAT_EQ(now.EffectSound, 0.75f);
    EXPECT_FLOAT_EQ(QivInputManager::MouseSensitivity(), 0.33f);
    EXPECT_EQ(ToJson(GameOption::ToOptionData()), ToJson(data));

    std::string all;  // also what is new in it
    for (const Field& field : OptionData::Fields().fields)
        all += (all.empty() ? "{\"" : ",\"") + std::string(field.name) + "\":2";
    all += '}';
    GameOption::UpdateOptionData(FromJson<OptionData>(all));
    EXPECT_EQ(ToJson(GameOption::ToOptionData()), all) << "an option that is forgotten with the next start";

    data.BM = 255;
    GameOption::UpdateOptionData(data);
    EXPECT_EQ(now.GraphicQuality, eGraphicQuality::Medium);
    EXPECT_FLOAT_EQ(now.BgmSound, 1);
    EXPECT_TRUE(GameOption::IsFireButtonFix());
    EXPECT_FALSE(GameOption::AimAutoFire());
}

// The server has room for the speeds of one hand, and doesn't say whose they are.
TEST(GameOptions, EachHandTurnsAtItsOwnSpeed) {
    using Turning = GameOption::Sensitivity;
    constexpr Turning kThumb{0.2f, 0.2f}, kMouse{0.5f, 0.5f}, kChosen{0.35f, 0.2f};
    const struct {
        bool thumbs, mouse;  // have played here
        Turning saved, byThumb, byMouse;
    } kCases[] = {{false, false, kThumb, kThumb, kMouse},    {false, false, kMouse, kThumb, kMouse},
                  {false, false, kChosen, kChosen, kChosen}, {true, false, kChosen, kChosen, kMouse},
                  {false, true, kChosen, kThumb, kChosen},   {false, true, kThumb, kThumb, kMouse},
                  {true, false, kMouse, kMouse, kMouse},     {true, true, kChosen, kChosen, kChosen}};
    for (const auto& each : kCases) {
        TestApp stage;
        MyInfo::Instance().UKey = "anna";
        Settings::Instance().Set("firstStepsThumbs", each.thumbs);
        Settings::Instance().Set("firstStepsKeys", each.mouse);
        const auto enter = [](const Turning& saved) {
            OptionData data;
            data.BMS = static_cast<std::uint8_t>(GameOption::ToPercent(saved.normal));
            data.AMS = static_cast<std::uint8_t>(GameOption::ToPercent(saved.scoped));
            GameOption::UpdateOptionData(data);
        };
        enter(each.saved);
        const auto& now = GameOption::Current();
        const auto row = &each - kCases;
        EXPECT_EQ(now.touchSensitivity, each.byThumb) << row;
        EXPECT_EQ(now.mouseSensitivity, each.byMouse) << row;

        Controls::Instance().usesTouch = false;
        QivInputManager::SetMouseSensitivity(0.7f);
        GameOption::Save();
        stage.TakeLog();  // there is no server
        Settings::Instance().Set("firstStepsKeys", true);
        enter({0.1f, 0.1f});  // as his phone has it
        EXPECT_EQ(now.touchSensitivity, each.byThumb) << row;
        EXPECT_EQ(now.mouseSensitivity.normal, 0.7f) << row;
        Controls::Instance().usesTouch = true;
    }
}

TEST(GameOptions, TheFirstScreensAreAsLoudAsTheLastOnes) {
    TestApp stage;
    OptionData data;
    data.GBGM = 0, data.GS = 59;
    GameOption::UpdateOptionData(data);
    ProcessState::ResetGame();
    GameOption::Init();
    EXPECT_EQ(SoundMgr::MusicVolume(), 0);
    EXPECT_EQ(AudioChannel::Get(SoundMgr::AMBIENCE_CHANNEL).volume, 0.59f);
}

// Every setting changes what it names, and none of the others.
TEST(GameOptions, TheyDoWhatTheySay) {
    TestApp stage;
    GameOption::Init();
    const Quality medium = Quality::Instance();
    EXPECT_TRUE(medium.ambientOcclusion && medium.colourGrading && medium.rimLight);
    GameOption::PostProcessingEnable(false);
    EXPECT_FALSE(Quality::Instance().ambientOcclusion || Quality::Instance().colourGrading ||
                 Quality::Instance().rimLight);
    GameOption::SetGraphicQuality(eGraphicQuality::Medium);
    EXPECT_FALSE(Quality::Instance().colourGrading) << "the same quality again is no new one";
    GameOption::SetGraphicQuality(eGraphicQuality::Low);
    EXPECT_LT(Quality::Instance().maxWorldPixels, medium.maxWorldPixels);
    EXPECT_LT(Quality::Instance().lodDistanceScale, medium.lodDistanceScale);
    GameOption::PostProcessingEnable(true);
    EXPECT_TRUE(Quality::Instance().colourGrading);
    EXPECT_EQ(Screen::Instance().samples, 0) << "edges belong to the quality";
    GameOption::SetGraphicQuality(eGraphicQuality::High);
    EXPECT_GT(Quality::Instance().shadowMapSize, medium.shadowMapSize);

    auto& now = GameOption::Current();
    now.GunPointFlash = eEffectLevel::Off, now.BulletTraceEffect = eEffectLevel::Low,
    now.BulletHits = eEffectLevel::Off;
    const std::pair<eEventName, eEffectLevel> kCases[] = {
        {eEventName::PVMuzzle_Target, eEffectLevel::Off}, {eEventName::GVMuzzle_Target, eEffectLevel::Off},
        {eEventName::BulletTracer, eEffectLevel::Low},    {eEventName::WoodMark2, eEffectLevel::Off},
        {eEventName::WoodImpact, eEffectLevel::High},     {eEventName::Smoke, eEffectLevel::High}};
    for (const auto& [effect, level] : kCases)
        EXPECT_EQ(GameOption::EffectLevelOf(effect), level) << static_cast<int>(effect);
}

// The page as it is in the content; there is no lobby around it.
struct Options : testing::Test {
    MockHubServer servers;
    TestApp stage;
    std::shared_ptr<Bundle> sources = tools::OpenSources("content");
    Ref<SceneObject> root = Create("UI Root");
    Ref<GameOptionUi> page;

    Options() {
        const auto popup = std::make_shared<Template>();
        popup->root = tools::ReadSourceLayout("content", "ui_core/commonpopup");
        const_cast<Bundle&>(Bundle::BuiltIn()).Add("commonpopup", popup);
        QivSignalR::Manager::Init();
        QivSignalR::Manager::AddConnectAddress(QivSignalR::eConnectAddressType::lobby, "l", "http://lobby");
        QivSignalR::Manager::Connect(QivSignalR::eConnectAddressType::lobby, {QivSignalR::eHubType::lobby},
                                     {});
        GameOption::Init();
        const auto layout = tools::ReadSourceLayout("content", "options/optionpopup_new");
        page = Copy(layout.get(), root)->Get<GameOptionUi>();
        page->Enter(nullptr, {});
        stage.RunFrames(20);
    }
    ~Options() override { stage.TakeLog(); }

    Ref<SceneObject> FindObject(const std::string& path) { return root->FindDescendant("page")->Child(path); }
    void Click(const std::string& path) {
        stage.Tap(FindObject(path)->Get<TouchArea>());
        stage.RunFrames(3);
    }
    void Answer(bool yes) {
        const auto popup = stage.world.Find<CommonPopup>();
        const auto& buttons =
            popup->_oneBtnSet._gameObject->IsActive() ? popup->_oneBtnSet : popup->_twoBtnSet;
        stage.Tap(yes ? buttons._confirmBtn : buttons._cancelBtn);
        stage.RunFrames(3);
    }
    std::string Saved() {  // what the server got last
        std::string saved;
        for (const auto& call : std::exchange(servers.requests, {}))
            if (call.method == "FUNC_UPDATE_GAME_OPTION") saved = call.text.substr(call.text.find("OD") + 4);
        return saved;
    }
};

TEST_F(Options, AskNothingOfWhoTurnsFasterSinceTheLastMatch) {
    for (int i = 0; i < 3; ++i)
        QivInputManager::SetMouseSensitivity(QivInputManager::MouseSensitivity() + 0.05f);
    page->Enter(nullptr, {});
    EXPECT_FALSE(page->IsOptionChanged());
}

TEST_F(Options, CountOnceTheyAreSaved) {
    Click("general/low");
    Click("general/hitsLess");
    Click("general/traceLess");
    Click("general/bgmMore");  // it is at 100
    Click("general/effectLess");
    Click("general/turningMore");
    FindObject("general/scoped")->Get<Slider>()->Set(0.125f);
    EXPECT_TRUE(page->IsOptionChanged());
    EXPECT_EQ(GameOption::Current().BulletHits, eEffectLevel::High);
    EXPECT_EQ(Saved(), "");
    Click("general/save");
    EXPECT_EQ(Saved(), R"({"GQ":2,"BM":1,"FE":0,"BT":2,"GBGM":100,"GS":99,"BMS":21,"AMS":12}})")
        << "when he is told so";
    Answer(true);
    EXPECT_FALSE(page->IsOptionChanged());

    Click("general/defaults");
    Answer(false);
    EXPECT_EQ(Saved(), "");
    EXPECT_EQ(GameOption::Current().GraphicQuality, eGraphicQuality::Low);
    GameOption::ActiveWorldLight(true);  // in a match
    GameOption::ChangeEffectLevel(eEffectLevel::Off);
    Click("general/defaults");
    Answer(true);
    EXPECT_FALSE(GameOption::Current().WordlLight);
    EXPECT_EQ(GameOption::Current().EffectLevel, eEffectLevel::High);
    EXPECT_EQ(Saved(), R"({"GQ":1,"BM":0,"FE":0,"BT":0,"GBGM":100,"GS":100,"BMS":20,"AMS":20}})");
}

// A match was left with its sound off.
TEST_F(Options, WhoeverTurnsTheSoundUpHearsIt) {
    const auto& now = GameOption::Current();
    GameOption::Current().BgmSound = 0.4f;
    GameOption::ActiveSound(false);
    page->Enter(nullptr, {});
    EXPECT_EQ(page->BgmVolumSlider->value, 0);
    Click("general/save");
    Answer(true);
    EXPECT_FALSE(now.PlaySound);
    EXPECT_EQ(now.BgmSound, 0.4f);
    page->EffectVolumSlider->Set(0.5f);
    EXPECT_EQ(SoundMgr::EffectVolume(), 0.5f) << "at once";
    Click("general/save");
    Answer(true);
    EXPECT_TRUE(now.PlaySound);
    EXPECT_EQ(now.EffectSound, 0.5f);
    EXPECT_EQ(now.BgmSound, 0.4f) << "the music is back, too";
}

TEST_F(Options, AVolumeIsHeardWhileItIsTurnedAndCountsOnceItIsSaved) {
    page->BgmVolumSlider->Set(0.3f);
    Click("general/effectLess");
    EXPECT_FLOAT_EQ(SoundMgr::MusicVolume(), 0.3f);
    EXPECT_FLOAT_EQ(SoundMgr::EffectVolume(), 0.99f);
    EXPECT_EQ(GameOption::Current().BgmSound, 1);
    page->Hide();
    EXPECT_EQ(SoundMgr::MusicVolume(), 1);
}

TEST_F(Options, TabsTakeTurnsAndTheFireButtonIsKeptAtOnce) {
    Click("tabs/tab_Control");
    EXPECT_FALSE(FindObject("general")->IsActive());
    Click("controls/follows");
    EXPECT_FALSE(GameOption::IsFireButtonFix());
    EXPECT_TRUE(FindObject("controls/follows")->Get<UIButtonContainer>()->isSelected());
    EXPECT_FALSE(FindObject("controls/fixed")->Get<UIButtonContainer>()->isSelected());
}

TEST_F(Options, KeysHaveTheirNamesInTheLanguageChosenLast) {
    for (const std::string word : {"Space", "Espaço"}) {
        QivData::GameData::SetStringInfoTable(R"([{"Index":111251,"Value":")" + word + "\"}]");
        Click("tabs/tab_Control");
        const auto isNamed = [&](const auto& label) { return label->text == word; };
        EXPECT_TRUE(std::ranges::any_of(stage.world.FindAll<Label>(), isNamed)) << word;
        Click("tabs/tab_Language");
    }
}

TEST_F(Options, ThePlayersKeyIsNotShownWhole) {
    for (const auto& [key, shown] : {std::pair{std::string(64, 'a'), "aaaaaaaa"}, {"short567", "sh"}}) {
        MyInfo::Instance().UKey = key;
        page->Enter(nullptr, {});
        EXPECT_EQ(page->_uidText->text, shown);
    }
}

TEST_F(Options, ACouponHas16Letters) {
    Click("tabs/tab_Coupon");
    const auto coupon = FindObject("coupon/coupon")->Get<TextInput>();
    for (const char* copied : {"0123-4567-89ab-cdef-ghij\n", "", "---"}) {
        Application::Instance().SetClipboard(copied);
        Click("coupon/paste");
        EXPECT_EQ(coupon->text, "0123456789abcdef") << copied;
    }
    servers.answers["FUNC_ANS_COUPON_REWARD"] = R"({"RS":3052})";
    Click("coupon/redeem");
    EXPECT_EQ(servers.requests.back().text, R"({"UKey":"","H":0,"couponNumber":"0123456789abcdef"})");
    EXPECT_EQ(stage.world.Find<CommonPopup>()->_contentLabel->text, UILabelEx::GetString(101009));
    EXPECT_FALSE(FindObject("coupon/waiting")->IsActive());
    Answer(true);
    servers.requests.clear();
    coupon->text = "0123456789abcde";
    Click("coupon/redeem");
    EXPECT_EQ(stage.world.Find<CommonPopup>()->_contentLabel->text, UILabelEx::GetString(101006));
    EXPECT_TRUE(servers.requests.empty());
}

}  // namespace
