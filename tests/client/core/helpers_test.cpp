// What screens and managers are made with: small controls, lists that rows follow, pools, lines in the log.
#include "client/core/etc.h"
#include "client/core/extensions.h"
#include "client/core/object_pool.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/server_data_manager.h"
#include "client/core/timestamp.h"
#include "client/core/ui/anchor_safe_area.h"
#include "client/core/ui/atlas_manager.h"
#include "client/core/ui/ui_contents.h"
#include "client/core/ui/ui_widgets.h"
#include "client/data/tables/game_data.h"
#include "client/net/protocol/buddy_protocol.h"
#include "engine/assets/bundle.h"
#include "engine/ui/tweens.h"
#include "tests/test_app.h"

using namespace engine;
using QivServerCommon::BuddyProtocol::QivBuddyInfo;

namespace {

// The stage fails the test for every name that it doesn't know.
TEST(SmallControls, WorkAsALayoutPutsThemTogether) {
    TestApp stage;
    const auto atlas = stage.AddLayout(R"({"Atlas": {"pieces": [{"name": "coin"}]}})")->Get<Atlas>();
    AtlasManager::Add("atlas_ver2", atlas);
    const auto page = stage.AddLayout(R"({"name": "page", "children": [
        {"name": "coin", "Sprite": {"name": "coin"}, "UISpriteLoader": {"uiSprite": ".", "atlasName": "other"}},
        {"name": "tabs", "QivToggleGroup": {"_toggleList": [{"toggle": "one"}, {"toggle": "two"}]}, "children": [
            {"name": "one", "QivToggle": {}}, {"name": "two", "QivToggle": {}}]},
        {"name": "menu", "active": false, "PopupCloseEvent": {}, "UiContentsRoot": {"tweenAlpha": "fade"},
         "UITweenController": {"_onEnableTween": true, "_tweenerArr": ["fade", "slide"]}, "children": [
            {"name": "fade", "Widget": {}, "AlphaTween": {"delay": 0.2, "duration": 0.1}},
            {"name": "slide", "Widget": {}, "PositionTween": {"duration": 0.3}}]},
        {"name": "rest", "UiButtonEx": {"normalActiveObject": "."}, "UiHoverDetecotr": {},
         "BackGroundManager": {"BGList": [{"type": 1}]}, "FileNameChange": {"extension": "png"},
         "ResourcesSwitch": {}, "AtlasManager": {}, "StringToByteArray": {}, "QivBundleDataMgr": {}}]})");
    EXPECT_EQ(page->FindDescendant("coin")->Get<Sprite>()->atlas, atlas);

    std::vector<int> chosen;
    const auto tabs = page->FindDescendant("tabs")->Get<QivToggleGroup>();
    tabs->OnChange.Add({tabs.Get(), [&](int index, QivToggle&) { chosen.push_back(index); }});
    for (const int index : {1, 0, 2, -1}) tabs->SetSelect(index);
    EXPECT_EQ(chosen, (std::vector<int>{1, 0}));
    EXPECT_FALSE(page->FindDescendant("two")->Get<QivToggle>()->isOn);

    int finished = 0;
    const auto menu = page->FindDescendant("menu");
    const auto tweens = menu->Get<UITweenController>();
    const auto show = [&](double seconds) {
        tweens->_finishAction = {tweens.Get(), [&] { ++finished; }};
        menu->SetActive(true);
        stage.Advance(seconds);
    };
    show(0.4);
    menu->SetActive(false);
    stage.Advance(1);
    EXPECT_EQ(finished, 0) << "it was hidden before the longest had waited and run";
    show(0.6);
    EXPECT_EQ(finished, 1);

    for (const bool down : {true, false}) {
        EXPECT_TRUE(menu->IsActive());
        stage.SendKey(keys::Mouse1, down);
        stage.RunFrames(1);
    }
    EXPECT_FALSE(menu->IsActive());
    UIInputFocusController().SelectPrev();
    EXPECT_EQ(stage.TakeLog(), "[Info]  *** [ UIInputFocusController.SelectPrev ] _inputs count is 0\n");
}

struct Row : Object {
    std::vector<std::string> shown;
    void UpdateUi(const QivBuddyInfo* info) { shown.push_back(info ? info->LS : "gone"); }
};

TEST(ServerData, ARowFollowsItsRecordUntilThatIsGone) {
    ServerDataManager<&QivBuddyInfo::NN> friends;
    const auto update = [&](const char* name, const char* seen) {
        QivBuddyInfo info;
        info.NN = name, info.LS = seen;
        friends.Update(info);
    };
    Row ann, bob;
    update("Ann", "1");
    update("Bob", "1");
    friends.Get("Ann")->onUpdateUi = {&ann, &Row::UpdateUi};
    friends.Get("Bob")->onUpdateUi = {&bob, &Row::UpdateUi};
    update("Ann", "2");
    EXPECT_EQ(friends.list().size(), 2u);
    EXPECT_FALSE(friends.Get("Ann")->needUpdate);
    EXPECT_EQ(friends.Remove("Ann")->LS, "2");
    EXPECT_FALSE(friends.Remove("Ann"));
    EXPECT_EQ(ann.shown, (std::vector<std::string>{"2", "gone"}));

    friends.ResetUpdateUiCallback();
    update("Bob", "2");
    EXPECT_TRUE(friends.Get("Bob")->needUpdate) << "nobody shows it any more";
    friends.Get("Bob")->onUpdateUi = {&bob, &Row::UpdateUi};
    friends.RemoveAll();
    EXPECT_EQ(bob.shown, std::vector<std::string>{"gone"});
    EXPECT_TRUE(friends.list().empty());
}

TEST(Pools, TheOneTakenLongestAgoComesAgain) {
    TestApp stage;
    Bundle bundle("test");
    bundle.Add("spark", Template::Read("spark", [](auto&) { return R"({"name": "spark"})"; }));
    Create("GameMain")->Add<QivClient>();
    const auto store = Create("store"), wall = Create("wall");
    ObjectPoolMgr::Create("spark", 2, store);
    const auto take = [&] { return ObjectPoolMgr::NewItemRotation("spark", true, wall); };
    const auto one = take(), two = take();
    EXPECT_TRUE(one->IsActive() && two->IsActive() && one != two);
    EXPECT_EQ(take(), one);
    EXPECT_EQ(take(), two);
    ObjectPoolMgr::Destroy(two, 0.5f);
    stage.Advance(0.4);
    EXPECT_TRUE(two->IsActive());
    stage.Advance(0.2);
    EXPECT_FALSE(two->IsActive());
    EXPECT_EQ(take(), two);
    ObjectPoolMgr::Release(one);
    EXPECT_EQ(one->Parent(), store);
    EXPECT_EQ(ObjectPoolMgr::NewItem("spark", wall), one);
    EXPECT_NE(ObjectPoolMgr::NewItem("spark", wall), nullptr) << "this way there are always enough";
    EXPECT_EQ(ObjectPoolMgr::NewItem("stone", wall), nullptr);
    ObjectPoolMgr::Dispose();
    stage.RunFrames(1);
    EXPECT_EQ(wall->ChildCount(), 0u);
}

TEST(Etc, TimeIsCountedInWholeDaysAndBelowOneInHours) {
    TestApp stage;
    QivData::GameData::SetStringInfoTable(
        R"([{"Index":1031,"Value":"for good"},{"Index":1032,"Value":"{0} d"},{"Index":1033,"Value":"{0} h"},
            {"Index":1034,"Value":"{0} min"},{"Index":100943,"Value":"moments"}])");
    stage.Advance(7);
    constexpr int kHour = 3600, kDay = 24 * kHour;
    const auto now = static_cast<std::int64_t>(stage.world.clock.realTime);
    const struct {
        std::int64_t seconds;
        const char *still, *running;
    } cases[] = {{30 * kDay, "30 d", "30 d"},      {30 * kDay - 11 * kHour, "29 d", "30 d"},
                 {29 * kDay + 61, "29 d", "29 d"}, {kDay + kHour + 61, "1 d", "1 d"},
                 {kDay - 5, "23 h", "24 h"},       {22 * kHour, "22 h", "22 h"},
                 {kHour - 1, "59 min", "60 min"},  {80, "1 min", "1 min"},
                 {59, "moments", "moments"}};
    for (const auto& [seconds, still, running] : cases) {
        EXPECT_EQ(Utils::Etc::GetRemainTime(seconds), still) << seconds;
        EXPECT_EQ(Utils::Etc::GetRemainTime(now + seconds, true), running) << seconds;
    }
    EXPECT_EQ(Utils::Etc::GetRemainTime(-1, true), "for good");
}

TEST(Extensions, ReadRotationsAsTheyWereMade) {
    float yaw, pitch, roll;
    QuaternionExtensions::EulerAngle(engine::FromEuler({20, 30, 10}), yaw, pitch, roll);
    EXPECT_NEAR(glm::degrees(pitch), 20, 0.01);
    EXPECT_NEAR(glm::degrees(yaw), 30, 0.01);
    EXPECT_NEAR(glm::degrees(roll), 10, 0.01);
    const auto right = QuaternionExtensions::RotateAround({1, 0, 0, 0}, 90, {0, 1, 0});
    EXPECT_TRUE(VectorExtensions::NearlyEquals(QuaternionExtensions::Forward(right), {1, 0, 0}, 1e-5f));
    EXPECT_EQ(VectorExtensions::Norm({0, 0, 0}, 3), glm::vec3(0));
    EXPECT_EQ(VectorExtensions::Norm({0, 2, 0}, 3), glm::vec3(0, 3, 0));
}

TEST(Lines, TakeBracesAsTheyAre) {
    TestApp stage;
    QivLog::LogErrorFormat("{0} of %s", {"1", "2"});
    EXPECT_EQ(stage.TakeLog(), "error: [Info]{0} of %s 1  2 \n");
    QivLog::WriteErrorLogCallStack();
    EXPECT_TRUE(stage.TakeLog().starts_with("error: [Info] 0-[CallStack] : "));
}

TEST(Pages, KeepTheirSidesClearOfANotch) {
    TestApp stage;
    const auto page =
        stage.AddLayout(R"({"name": "page", "UiContents": {"uiAnchors": ["top", "left"]}, "children": [
        {"name": "top", "ScreenAnchor": {"side": "Top"}}, {"name": "left", "ScreenAnchor": {"side": "Left"}}]})");
    page->Get<UiContents>()->AttachSafeArea();
    EXPECT_FALSE(page->FindDescendant("top")->Get<AnchorSafeArea>());
    EXPECT_TRUE(page->FindDescendant("left")->Get<AnchorSafeArea>());
}

TEST(Times, AreSaidForTheNamesOneLooksFor) {
    TestApp stage;
    auto& times = Utils::Timestamp::Instance();
    times.Fillter = "Lob";
    for (const char* key : {"lobby", "shop"}) {
        times.Log(key);
        times.Log(key, "open");
    }
    const std::string line = stage.TakeLog();
    EXPECT_TRUE(line.starts_with("[Info] @ lobby : ") && line.ends_with(" - open\n")) << line;
    EXPECT_EQ(line.find("shop"), line.npos);
}

}  // namespace
