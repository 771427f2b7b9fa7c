// Figures and weapons out of their pools.
#include "client/core/define.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/lobby_character_viewr.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_gv_model_object.h"
#include "engine/assets/bundle.h"
#include "tests/test_app.h"

using namespace engine;
using QivData::GameData;

namespace {

constexpr int kRanger = 14, kScout = 15, kRifle = 5, kPair = 6;
constexpr int kCap = 1120000001, kHelmet = 1120000002, kBoots = 1120000003;

struct Models : testing::Test {
    TestApp stage;
    std::shared_ptr<Bundle> bundle = std::make_shared<Bundle>("models");
    QivGVModelFactory& factory = Define::QivGVModelFactory();
    std::string map;

    Models() {
        stage.world.layers[11] = "GVModel";
        GameData::SetItemInfoTable(
            R"([{"ID":14,"LinkID":130000014},{"ID":15,"LinkID":130000014},{"ID":5,"LinkID":110000005},{"ID":6,"LinkID":110000006},
            {"ID":1120000001,"LinkID":120000001},{"ID":1120000002,"LinkID":120000002},{"ID":1120000003,"LinkID":120000003}])");
        GameData::SetCostumeTable(
            R"([{"ID":120000001,"EquipSlot":6},{"ID":120000002,"EquipSlot":6},{"ID":120000003,"EquipSlot":8}])");
        GameData::SetCharacterInfoTable(R"([{"ID":130000014,"GVModel":"figure","Gender":"man"}])");
        GameData::SetWeaponInfo(
            R"([{"ID":110000005,"Class":3,"GVManAnimController":"clips","GVWomanAnimController":"clips","GVWeaponModel":"rifle","GvModelSacle":2},
            {"ID":110000006,"Class":0,"GVManAnimController":"clips","GVWomanAnimController":"clips","GVWeaponModel":"rifle","GvModelSacle":2,
             "PairWeapon":true,"GVDualWeaponModel":"left"}])");
        WeaponButeManager::Initialize();
        const auto machine = StateMachine::Read(
            R"({"parameters":[{"name":"Move_X","type":"Float"},{"name":"sit","type":"Bool"},{"name":"now","type":"Trigger"}],
                "layers":[{"name":"Body","states":[{"name":"stand","clip":"stand"},{"name":"lobby_idle_1","clip":"stand"}]},{"name":"Upper","states":[{"name":"idle","clip":"stand"},{"name":"swap","clip":"stand"}]}],
                "clips":[{"name":"stand"}]})");
        AddAsset("gv_man_basecontroller", machine);
        AddAsset("gv_woman_basecontroller", machine);
        AddAsset("clips", R"({"AnimationContainer": {}})");
        AddAsset("rifle", R"({"children": [{"name": "other"}, {"name": "weapon_root"}]})");
        AddAsset("left", R"({"children": [{"name": "only"}]})");
        AddAsset(
            "figure",
            R"({"QivGVModelObject": {"_RightWeaponPoint": "right", "_LeftWeaponPoint": "left", "_costumes": [
                {"ID": 120000001, "pieces": ["cap"], "inPlaceOf": ["hair"]}, {"ID": 120000002, "pieces": ["helmet"], "inPlaceOf": ["hair"]},
                {"ID": 120000003, "pieces": ["boots"]}]}, "Animator": {},
            "children": [{"name": "right"}, {"name": "left"}, {"name": "hair"}, {"name": "cap", "active": false},
                {"name": "helmet", "active": false}, {"name": "boots", "active": false}]})");
        GameData::SetDataInfoTable(map + "]");
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        AssetBundles::AssetBundleManager::AddLoadedAssetBundle("models", 1, bundle);
        factory.Init();
        factory.DownloadBaseController();
        factory.DownloadCharacterAsset(kRanger);
    }
    void AddAsset(const std::string& name, std::shared_ptr<Asset> asset) {
        bundle->Add(name, std::move(asset));
        map += (map.empty() ? "[" : ",") + (R"({"Name":")" + name + R"(","QivABData":"models"})");
    }
    void AddAsset(const std::string& name, const std::string& layout) {
        AddAsset(name, Template::Read(name, [&](const std::string&) { return layout; }));
    }
};

TEST_F(Models, AreFetchedOnceAndUsedAgain) {
    int pieces = 0;
    const Handler<> counts(&factory, [&] { ++pieces; });
    EXPECT_FALSE(factory.IsCompleteLoadingWeaponAssets(kPair));
    factory.DownloadWeaponAssets(kPair, counts);
    EXPECT_TRUE(factory.IsCompleteLoadingWeaponAssets(kPair));
    EXPECT_GT(std::exchange(pieces, 0), 0);
    factory.DownloadWeaponAssets(kPair, counts);
    EXPECT_EQ(pieces, 0) << "nothing was missing";

    const auto one = factory.GetCharacterGVModel(kRanger), two = factory.GetCharacterGVModel(kScout);
    EXPECT_NE(one, two);
    EXPECT_EQ(one->_itemID, kRanger);
    EXPECT_EQ(two->_itemID, kScout) << "it only looks the same";
    factory.Remove3rdPlayer(one);
    EXPECT_FALSE(one->Owner().IsActive());
    EXPECT_EQ(factory.GetCharacterGVModel(kRanger), one);
    EXPECT_FALSE(factory.GetCharacterGVModel(404));
    factory.DisposePool();
    stage.RunFrames(1);
    EXPECT_FALSE(one);
    EXPECT_FALSE(factory.GetCharacterGVModel(kRanger));
}

TEST_F(Models, AFigureGoesOnWhenItsWeaponChanges) {
    const auto figure = factory.GetCharacterGVModel(kRanger);
    EXPECT_LT(factory.ChangeWeapondDummy(figure, kRifle), 0) << "it has to be fetched first";
    for (const int weapon : {kRifle, kPair}) factory.DownloadWeaponAssets(weapon, {});
    EXPECT_EQ(factory.ChangeWeapondDummy(figure, kRifle), 1);
    const auto rifle = figure->weaponObj;
    EXPECT_EQ(rifle->Owner().Parent()->name, "right");
    EXPECT_EQ(rifle->Owner().Local().scale.x, 2);

    Animator& animator = *figure->GetAnimator();
    animator.SetFloat("Move_X", 0.7f);
    animator.SetBool("sit", true);
    animator.SetTrigger("now");
    EXPECT_EQ(factory.ChangeWeapondDummy(figure, kPair), 1);
    EXPECT_EQ(animator.GetFloat("Move_X"), 0.7f);
    EXPECT_TRUE(animator.GetBool("sit"));
    EXPECT_FALSE(animator.GetBool("now"));
    stage.RunFrames(1);
    EXPECT_TRUE(animator.CurrentState(1).Is("swap"));
    EXPECT_EQ(figure->weaponObj, rifle) << "it went back and came again";
    EXPECT_EQ(figure->_DualWeaponObj->Owner().Parent()->name, "left");
    EXPECT_EQ(figure->_DualWeaponObj->Owner().Local().scale.x, 1);
    EXPECT_EQ(figure->_lookAtOffset.y, 5.2f);

    factory.Remove3rdPlayer(figure);
    EXPECT_FALSE(figure->weaponObj);
    EXPECT_EQ(rifle->Owner().Parent()->name, "GvWeaponPoolRoot");
}

// In the lobby a figure has on what its player wears, and what he only looks at.
TEST_F(Models, CostumesAreSeenUntilTheyAreTakenBack) {
    ItemManager& mine = ItemManager::Instance();
    ItemManager::CreateItem(1, kCap, -1, true, -1, 1, true, &mine);
    mine.InitBag(0, {0, 0, 0, 0, 0, 0, 1});
    factory.DownloadWeaponAssets(kRifle, {});
    const auto viewer =
        stage.AddLayout(R"({"LobbyCharacterViewr": {"ModelPos": "place"}, "children": [{"name": "place"}]})")
            ->Get<LobbyCharacterViewr>();
    const auto wears = [&] {
        std::string names;
        for (const char* name : {"cap", "helmet", "boots"})
            if (viewer->ModelPos->FindDescendant(name)->IsLocallyActive()) names += std::string(name) + " ";
        return names + (viewer->ModelPos->FindDescendant("hair")->Local().scale.x == 0 ? "" : "hair");
    };
    viewer->Show(kRanger, kRifle);
    stage.RunFrames(2);
    EXPECT_EQ(wears(), "hair");
    viewer->PreviewCostume(0);
    EXPECT_EQ(wears(), "cap ");
    viewer->PreviewCostume(kBoots);
    EXPECT_EQ(wears(), "cap boots ");
    viewer->PreviewCostume(kHelmet);
    EXPECT_EQ(wears(), "helmet ") << "there is one head";
    viewer->SetLobbymain({0, 0, 0});
    EXPECT_EQ(wears(), "cap ");
    mine.InitBag(0, {});
    viewer->PreviewCostume(0);
    EXPECT_EQ(wears(), "hair");
}

// Each time he looks only once, and nothing more is heard of it.
TEST_F(Models, FeetFollowOnceTheLookIsTooFarAside) {
    const auto figure = factory.GetCharacterGVModel(kRanger);
    const struct {
        float look;
        bool isMove;
        float feet;
        const char* why;
    } cases[] = {{30, false, 0, "he looks aside"},
                 {-150, false, -150, "a flick"},
                 {-120, false, -150, "he looks aside again"},
                 {-120, true, -120, "whoever runs has his feet below him"},
                 {60, false, 60, "right round"}};
    for (const auto& [look, isMove, feet, why] : cases) {
        figure->SetLookRot(FromEuler({0, look, 0}), isMove);
        stage.Advance(0.6);
        const float yaw = ToEuler(figure->Owner().Global().rotation).y;
        EXPECT_NEAR(AngleDifference(feet, yaw), 0, 3) << why;
    }
}

TEST_F(Models, FeetStandStillAgainWhileHandsStillAim) {
    const auto figure = factory.GetCharacterGVModel(kRanger);
    const auto aim = [&] {
        for (const float hand : {119, 121, 120, 122, 118, 120}) {
            figure->SetLookRot(FromEuler({0, hand, 0}), false);
            stage.Advance(0.1);
        }
        return ToEuler(figure->Owner().Global().rotation).y;
    };
    aim();
    const float feet = aim();
    EXPECT_NEAR(feet, 120, 5);
    EXPECT_EQ(aim(), feet);
}

}  // namespace
