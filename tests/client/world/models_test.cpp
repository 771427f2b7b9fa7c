// Third-person models of characters and weapons, which come from pools.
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

// Item ids. Ranger and scout share a model. The pistols are a pair.
constexpr int kRanger = 14, kScout = 15, kRifle = 5, kPistols = 6;
constexpr int kCap = 1120000001, kHelmet = 1120000002, kBoots = 1120000003;

struct Models : testing::Test {
    TestApp stage;
    std::shared_ptr<Bundle> bundle = std::make_shared<Bundle>("models");
    QivGVModelFactory& factory = Define::QivGVModelFactory();
    std::string resourceRows;  // JSON of the table that says which bundle an asset is in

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
        const auto stateMachine = StateMachine::Read(
            R"({"parameters":[{"name":"Move_X","type":"Float"},{"name":"sit","type":"Bool"},{"name":"now","type":"Trigger"}],
                "layers":[{"name":"Body","states":[{"name":"stand","clip":"stand"},{"name":"lobby_idle_1","clip":"stand"}]},{"name":"Upper","states":[{"name":"idle","clip":"stand"},{"name":"swap","clip":"stand"}]}],
                "clips":[{"name":"stand"}]})");
        AddAsset("gv_man_basecontroller", stateMachine);
        AddAsset("gv_woman_basecontroller", stateMachine);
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
        GameData::SetDataInfoTable(resourceRows + "]");
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        AssetBundles::AssetBundleManager::AddLoadedAssetBundle("models", 1, bundle);
        factory.Init();
        factory.DownloadBaseController();
        factory.DownloadCharacterAsset(kRanger);
    }
    void AddAsset(const std::string& name, std::shared_ptr<Asset> asset) {
        bundle->Add(name, std::move(asset));
        resourceRows +=
            (resourceRows.empty() ? "[" : ",") + (R"({"Name":")" + name + R"(","QivABData":"models"})");
    }
    void AddAsset(const std::string& name, const std::string& layout) {
        AddAsset(name, Template::Read(name, [&](const std::string&) { return layout; }));
    }
};

TEST_F(Models, AreLoadedOnceAndReused) {
    int loadedAssets = 0;
    const Handler<> onLoaded(&factory, [&] { ++loadedAssets; });
    EXPECT_FALSE(factory.IsCompleteLoadingWeaponAssets(kPistols));
    factory.DownloadWeaponAssets(kPistols, onLoaded);
    EXPECT_TRUE(factory.IsCompleteLoadingWeaponAssets(kPistols));
    EXPECT_GT(loadedAssets, 0);
    loadedAssets = 0;
    factory.DownloadWeaponAssets(kPistols, onLoaded);
    EXPECT_EQ(loadedAssets, 0) << "assets are loaded again";

    const auto ranger = factory.GetCharacterGVModel(kRanger), scout = factory.GetCharacterGVModel(kScout);
    EXPECT_NE(ranger, scout);
    EXPECT_EQ(ranger->_itemID, kRanger);
    EXPECT_EQ(scout->_itemID, kScout) << "the model shows another item that looks the same";
    factory.Remove3rdPlayer(ranger);
    EXPECT_FALSE(ranger->Owner().IsActive());
    EXPECT_EQ(factory.GetCharacterGVModel(kRanger), ranger) << "the model in the pool isn't reused";
    EXPECT_FALSE(factory.GetCharacterGVModel(404));
    factory.DisposePool();
    stage.RunFrames(1);
    EXPECT_FALSE(ranger) << "the model still exists after its pool was destroyed";
    EXPECT_FALSE(factory.GetCharacterGVModel(kRanger));
}

TEST_F(Models, AnimationsContinueWhenTheWeaponChanges) {
    const auto model = factory.GetCharacterGVModel(kRanger);
    EXPECT_LT(factory.ChangeWeapondDummy(model, kRifle), 0)
        << "a weapon whose assets are missing is attached";
    for (const int weapon : {kRifle, kPistols}) factory.DownloadWeaponAssets(weapon, {});
    EXPECT_EQ(factory.ChangeWeapondDummy(model, kRifle), 1);
    const auto rifle = model->weaponObj;
    EXPECT_EQ(rifle->Owner().Parent()->name, "right");
    EXPECT_EQ(rifle->Owner().LocalPose().scale.x, 2);

    Animator& animator = *model->GetAnimator();
    animator.SetFloat("Move_X", 0.7f);
    animator.SetBool("sit", true);
    animator.SetTrigger("now");
    EXPECT_EQ(factory.ChangeWeapondDummy(model, kPistols), 1);
    EXPECT_EQ(animator.GetFloat("Move_X"), 0.7f);
    EXPECT_TRUE(animator.GetBool("sit"));
    EXPECT_FALSE(animator.GetBool("now")) << "a trigger is set again by the weapon change";
    stage.RunFrames(1);
    EXPECT_TRUE(animator.CurrentState(1).Is("swap"));
    EXPECT_EQ(model->weaponObj, rifle) << "the model in the pool isn't reused";
    EXPECT_EQ(model->_DualWeaponObj->Owner().Parent()->name, "left");
    EXPECT_EQ(model->_DualWeaponObj->Owner().LocalPose().scale.x, 1);
    EXPECT_EQ(model->_lookAtOffset.y, 5.2f);

    factory.Remove3rdPlayer(model);
    EXPECT_FALSE(model->weaponObj);
    EXPECT_EQ(rifle->Owner().Parent()->name, "GvWeaponPoolRoot");
}

// In the lobby, a character wears the player's costumes, and those that he only previews in the shop.
TEST_F(Models, CostumesReplaceEachOtherAndTheHair) {
    constexpr int kEndPreview = 0;
    ItemManager& playersItems = ItemManager::Instance();
    ItemManager::CreateItem(1, kCap, -1, true, -1, 1, true, &playersItems);
    playersItems.InitBag(0, {0, 0, 0, 0, 0, 0, 1});
    factory.DownloadWeaponAssets(kRifle, {});
    const auto viewer =
        stage.AddLayout(R"({"LobbyCharacterViewr": {"ModelPos": "place"}, "children": [{"name": "place"}]})")
            ->Get<LobbyCharacterViewr>();
    const auto visibleParts = [&] {
        std::string names;
        for (const char* name : {"cap", "helmet", "boots"})
            if (viewer->ModelPos->FindDescendant(name)->IsLocallyActive()) names += std::string(name) + " ";
        const bool isHairHidden = viewer->ModelPos->FindDescendant("hair")->LocalPose().scale.x == 0;
        return names + (isHairHidden ? "" : "hair");
    };
    viewer->Show(kRanger, kRifle);
    stage.RunFrames(2);
    EXPECT_EQ(visibleParts(), "hair");
    viewer->PreviewCostume(kEndPreview);
    EXPECT_EQ(visibleParts(), "cap ");
    viewer->PreviewCostume(kBoots);
    EXPECT_EQ(visibleParts(), "cap boots ");
    viewer->PreviewCostume(kHelmet);
    EXPECT_EQ(visibleParts(), "helmet ") << "the character wears two hats, or a costume of the last preview";
    viewer->SetLobbymain({0, 0, 0});
    EXPECT_EQ(visibleParts(), "cap ");
    playersItems.InitBag(0, {});
    viewer->PreviewCostume(kEndPreview);
    EXPECT_EQ(visibleParts(), "hair");
}

// Each case sets the look direction once. The body has to follow without further calls.
TEST_F(Models, TheLowerBodyFollowsWhenThePlayerLooksTooFarAside) {
    const auto model = factory.GetCharacterGVModel(kRanger);
    const struct {
        float lookAngle;
        bool isMoving;
        float bodyAngle;
        const char* fault;
    } cases[] = {{30, false, 0, "the body turned with a small movement of the head"},
                 {-150, false, -150, "the body didn't follow a fast turn"},
                 {-120, false, -150, "the body turned with another small movement of the head"},
                 {-120, true, -120, "the body of a running player didn't follow his look"},
                 {60, false, 60, "the body didn't turn right round"}};
    for (const auto& [lookAngle, isMoving, bodyAngle, fault] : cases) {
        model->SetLookRot(FromEuler({0, lookAngle, 0}), isMoving);
        stage.Advance(0.6);
        const float actualAngle = ToEuler(model->Owner().WorldPose().rotation).y;
        EXPECT_NEAR(AngleDifference(bodyAngle, actualAngle), 0, 3) << fault;
    }
}

TEST_F(Models, TheLowerBodyComesToRestWhileThePlayerAims) {
    const auto model = factory.GetCharacterGVModel(kRanger);
    const auto aimForAMoment = [&] {  // returns the angle of the lower body
        for (const float lookAngle : {119, 121, 120, 122, 118, 120}) {
            model->SetLookRot(FromEuler({0, lookAngle, 0}), false);
            stage.Advance(0.1);
        }
        return ToEuler(model->Owner().WorldPose().rotation).y;
    };
    aimForAMoment();
    const float bodyAngle = aimForAMoment();
    EXPECT_NEAR(bodyAngle, 120, 5);
    EXPECT_EQ(aimForAMoment(), bodyAngle) << "the body turns with every small movement";
}

}  // namespace
