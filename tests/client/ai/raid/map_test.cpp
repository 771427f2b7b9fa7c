// The map of a raid: its boxes, its cut scenes, and the files of its stages.
#include <fstream>

#include "client/ai/mapdata/map_tool.h"
#include "client/ai/mapdata/old_map_format.h"
#include "client/ai/raid/cut_scene_sequencer.h"
#include "client/core/define.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/net/protocol/drop_item.h"
#include "client/player/game_player_object.h"
#include "client/world/map/area_pos_name.h"
#include "client/world/map/interact_item_element.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "engine/animation/clip_player.h"
#include "engine/assets/bundle.h"
#include "engine/core/files.h"
#include "engine/physics/rigid_body.h"
#include "tests/test_app.h"

using namespace engine;
using QivData::GameData;
namespace fs = std::filesystem;

namespace {

// Stands for a player, and remembers the box that the player is standing at.
struct BoxVisitor : Component, ITriggerVoulmeEvent {
    // Holds a box only between the enter and exit events, so the tests read it as "can be opened
    // now".
    Ref<InteractItemElement> box;
    bool CheckTriggerCondition(TriggerVolume&) override { return true; }
    void _OnTriggerEnter(TriggerVolume& zone) override { box = zone.Owner().Get<InteractItemElement>(); }
    void _OnTriggerExit(TriggerVolume&) override { box = nullptr; }
};

// Also derives from Object, because RecordingHandler passes the fixture itself as the first part
// of each handler.
struct RaidMap : testing::Test, Object {
    TestApp stage;
    std::vector<std::string> calledHandlers;

    // A handler that adds its name to `calledHandlers`.
    Handler<> RecordingHandler(const std::string& name) {
        // The name is captured by copy, so a handler can run after the string passed in is gone.
        // The order of the calls is kept, and a handler that runs twice appears twice.
        return {this, [this, name] { calledHandlers.push_back(name); }};
    }
    // Makes the model "box" available, with a lid that opens and an area around it.
    void AddBoxModel() {
        const auto bundle = std::make_shared<Bundle>("models");
        bundle->Add(
            "box", Template::Read("box", [](const std::string&) {
                return std::optional<std::string>(R"({"QivModelObject": {}, "ClipPlayer": {"clips": "lid"},
                        "QivAnimationObject": {"_list": [{"_key": "open", "_animation": ".", "_playName": "Open"}]},
                        "children": [{"InteractColliderObject": {}, "AreaPosName": {}}]})");
            }));
        // This row ties the model name to the name of its bundle. "box" and "models" must stay the
        // same as the strings used for the template, the registered bundle and the download.
        GameData::SetDataInfoTable(R"([{"Name":"box","QivABData":"models"}])");
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        AssetBundles::AssetBundleManager::AddLoadedAssetBundle("models", 1, bundle);
        auto& models = Define::QivGVModelFactory();
        models.Init();
        models.DownloadModelAsset("box", 1, {});
    }
    Ref<BoxVisitor> AddVisitor() {
        const auto player = Create("player");
        // Without gravity the body doesn't fall out of the box's area while the test advances
        // time.
        player->Add<RigidBody>()->hasGravity = false;
        player->Add<SphereCollider>();
        const auto visitor = player->Add<BoxVisitor>();
        player->Add<GamePlayerObject>();
        return visitor;
    }
};

TEST_F(RaidMap, BoxesOpenForPlayersWhoCanPay) {
    // The spawn point (5) and the item's id (1007) differ on purpose: a box is filled by the first
    // and emptied by the second, so mixing them up makes a check fail.
    constexpr int kStage = 2, kSpawnPoint = 5, kItemUid = 1007, kCost = 1000;
    stage.world.layers[11] = "GVModel";
    stage.world.layers[12] = "Character_Trigger";
    AddBoxModel();
    const auto visitor = AddVisitor();

    InteractItemElement::Create(kStage, kSpawnPoint, {3, 0, 0}, {1, 0, 0, 0}, "box");
    bool hasOutline = false;
    // The only AreaPosName in the world is the one in the child of the box model. The reference is
    // kept to the end, to recognise the same model later.
    const auto area = stage.world.Find<AreaPosName>();
    // The outline follows the area's own events. It is tracked apart from the visitor's box, so
    // both ways of reporting a visit are checked.
    area->onEnter.Add({area.Get(), [&] { hasOutline = true; }});
    area->onExit.Add({area.Get(), [&] { hasOutline = false; }});
    QivServerCommon::GameProtocol::DropItem item;
    item.GUID = kItemUid;
    stage.Advance(0.1);
    EXPECT_FALSE(visitor->box) << "an empty box can be opened";
    // No box was created at spawn point 4, so nothing is filled and the call reports false.
    EXPECT_FALSE(InteractItemElement::Activate(kStage, kSpawnPoint - 1, item, kCost));
    ASSERT_TRUE(InteractItemElement::Activate(kStage, kSpawnPoint, item, kCost));
    stage.Advance(0.1);
    ASSERT_TRUE(visitor->box);
    // The price is an inclusive limit: 999 points are refused and exactly 1000 are enough.
    EXPECT_FALSE(visitor->box->OnInteraction({}, kCost - 1));
    EXPECT_TRUE(visitor->box->OnInteraction({}, kCost));
    EXPECT_TRUE(hasOutline);

    EXPECT_FALSE(InteractItemElement::Deactivate(kSpawnPoint)) << "a box was found by its spawn point";
    EXPECT_TRUE(InteractItemElement::Deactivate(kItemUid));
    // No time passes after Deactivate and the player hasn't moved. So Deactivate itself has to end
    // the visit, for the visitor and for the area, without waiting for the next step of the
    // physics.
    EXPECT_FALSE(visitor->box);
    EXPECT_FALSE(hasOutline);
    // The id was released by the first call, so a repeated call finds nothing and returns false.
    EXPECT_FALSE(InteractItemElement::Deactivate(kItemUid));

    InteractItemElement::RemoveAll();
    EXPECT_FALSE(area->Owner().IsActive()) << "the box is visible after the match";
    // The stage, spawn point and position all differ from the first box. If the old area becomes
    // active again, the hidden model was taken for the new box instead of a new copy.
    InteractItemElement::Create(1, 3, {9, 0, 0}, {1, 0, 0, 0}, "box");
    EXPECT_TRUE(area->Owner().IsActive()) << "the next match doesn't reuse the model";
    stage.TakeLog();  // drops messages about missing effects
}

TEST_F(RaidMap, CutScenesMoveTheCameraAndReturnToThePreviousOne) {
    // The sequence serves stages 2 and 3 and lasts two seconds: one to move from a (x = 0) to b (x
    // = 10), one to turn from b to c. The camera starts inactive, so Play must switch it on.
    const auto layout =
        stage.AddLayout(R"({"CutSceneSequencer": {"_cutSceneCamera": "eye", "_sequenceSetList": [
          {"_stageIndexList": [2, 3], "_sequenceDataList": [
            {"_cutSceneType": "Move", "_playTime": 1, "_from": "a", "_to": "b"},
            {"_cutSceneType": "Rotate", "_playTime": 1, "_from": "b", "_to": "c"}]}]},
        "children": [{"name": "eye", "active": false, "Camera": {}}, {"name": "a"}, {"name": "b", "position": [10, 0, 0]},
                     {"name": "c", "rotation": [0, 90, 0]}]})");
    auto& cameras = GameCameraManager::Instance();
    // Sets a mode other than WorldCamera, so that returning to it at the end can be told apart
    // from staying in the mode that the cut scene uses.
    cameras.SetCameraMode(GameCameraManager::CameraState::DeadCam);
    const auto sequencer = CutSceneSequencer::Instance();
    const auto cutSceneCamera = layout->Child("eye");

    // Stage 1 is in no list, so the handler runs within Play and the camera stays off. A caller
    // that waits for the handler therefore never hangs on a stage without a cut scene.
    sequencer->Play(1, RecordingHandler("stage without a cut scene"));
    EXPECT_EQ(std::exchange(calledHandlers, {}), std::vector<std::string>{"stage without a cut scene"});
    EXPECT_FALSE(cutSceneCamera->IsActive());

    sequencer->Play(3, RecordingHandler("end"));
    EXPECT_EQ(cameras.currentState, GameCameraManager::CameraState::WorldCamera);
    // Half of the one-second move gives x = 0 + 10 * 0.5 = 5. The wide tolerance allows for the
    // length of a frame.
    stage.Advance(0.5);
    EXPECT_NEAR(cutSceneCamera->WorldPose().position.x, 5, 0.5);
    // Now 1.9 of 2 seconds have passed, within the turn. The camera must stay at x = 10 although c
    // itself lies at x = 0: a turn takes only the rotation from its target. The handler must still
    // wait.
    stage.Advance(1.4);
    EXPECT_NEAR(cutSceneCamera->WorldPose().position.x, 10, 1e-3);
    EXPECT_TRUE(calledHandlers.empty());
    // At 2.2 seconds the sequence is over, so the handler runs once and the earlier camera mode is
    // back.
    stage.Advance(0.3);
    EXPECT_EQ(calledHandlers, std::vector<std::string>{"end"});
    EXPECT_FALSE(cutSceneCamera->IsActive());
    EXPECT_EQ(cameras.currentState, GameCameraManager::CameraState::DeadCam)
        << "the camera doesn't return to the dead player";
}

// Older versions of the map editor wrote one file for each stage, with short field names.
TEST_F(RaidMap, OldStageFilesAreMergedIntoOne) {
    // Upgrade and Load take no path and work from the current folder, so the test changes it and
    // has to restore it for the tests that follow.
    const fs::path previousFolder = fs::current_path(), folder = fs::path(testing::TempDir()) / "raid_files";
    const fs::path maps = folder / "Assets/MapData/PVE", oldFiles = maps / "Isolation_Area";
    // Removes what an earlier run left behind, including an upgraded file that could hide a failed
    // upgrade.
    fs::remove_all(folder);
    WriteFile(oldFiles / "map.json", R"({"_mdel":[{"_id":1,"_sl":[3]}]})");
    // The escaped quotes check that text survives being read, written to the new file and read
    // again.
    WriteFile(oldFiles / "StageData_3.json",
              R"({"_id":3,"_sn":1,"_bs":1,"_ssa":"open \"1\"","_dil":[10,20]})");
    WriteFile(oldFiles / "more/StageData_4.json", R"({"_id":4})");
    fs::current_path(folder);
    MapTool::DataV2::Upgrade();
    const auto upgraded = MapTool::DataV2::Load();
    MapTool::DataV1::StageDataLoader loader;
    // This loader also finds stage 4 in the subfolder "more", while the upgraded map below has
    // stage 3 alone.
    loader.Load(oldFiles, false, "map.json");
    EXPECT_TRUE(loader.FindStage(4)) << "subfolders are ignored";
    EXPECT_FALSE(loader.FindStage(5));
    fs::current_path(previousFolder);
    stage.TakeLog();

    // The old files hold no 75; the upgrade supplies this map id. The pointer leads into
    // `upgraded`, which must outlive it.
    const auto* map = upgraded.Find(75);
    ASSERT_TRUE(map && map->_stageDataList.size() == 1);
    // Works on a copy, so the checks further down still see the upgraded values.
    auto otherMap = *map;
    // The upgraded type is 1, so 0 is a real change that the comparison has to overlook. A changed
    // box count must still make the maps differ.
    otherMap._stageDataList[0]._stageType = 0;
    EXPECT_EQ(otherMap, *map) << "the comparison includes the type of the stage";
    otherMap._stageDataList[0]._spawnBoxCount = 7;
    EXPECT_FALSE(otherMap == *map);
    EXPECT_EQ(map->_mapVariation, (std::vector<MapTool::MapVariationElement>{{1, {3}}}));
    const auto* stage3 = map->Find(3);
    ASSERT_TRUE(stage3);
    EXPECT_EQ(stage3->_stageType, 1);
    EXPECT_EQ(stage3->_stageStartAnimation, "open \"1\"");
    EXPECT_EQ(stage3->_stageClearCondList.size(), 1u) << "a stage without a goal doesn't get an empty one";
    // The old list has bare numbers. Each becomes an entry whose second value is 30, so 10 turns
    // into {10, 30}.
    EXPECT_EQ(stage3->_dropItemInfoList, (std::vector<MapTool::DataV2::DropItemInfo>{{10, 30}, {20, 30}}));
}

}  // namespace
