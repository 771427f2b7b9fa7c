// What belongs to a raid's map: its boxes, its cut scenes, and the files of those who make it.
#include <fstream>

#include "client/ai/mapdata/map_tool.h"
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

struct Visitor : Component, ITriggerVoulmeEvent {
    Ref<InteractItemElement> box;
    bool CheckTriggerCondition(TriggerVolume&) override { return true; }
    void _OnTriggerEnter(TriggerVolume& zone) override { box = zone.Owner().Get<InteractItemElement>(); }
    void _OnTriggerExit(TriggerVolume&) override { box = nullptr; }
};

struct RaidMap : testing::Test, Object {
    TestApp stage;
    std::vector<std::string> heard;
    Handler<> Hears(const std::string& what) {
        return {this, [this, what] { heard.push_back(what); }};
    }
};

TEST_F(RaidMap, BoxesOpenForThoseWhoCanPay) {
    stage.world.layers[11] = "GVModel";
    stage.world.layers[12] = "Character_Trigger";
    const auto bundle = std::make_shared<Bundle>("models");
    bundle->Add(
        "box", Template::Read("box", [](const std::string&) {
            return std::optional<std::string>(R"({"QivModelObject": {}, "ClipPlayer": {"clips": "lid"},
                        "QivAnimationObject": {"_list": [{"_key": "open", "_animation": ".", "_playName": "Open"}]},
                        "children": [{"InteractColliderObject": {}, "AreaPosName": {}}]})");
        }));
    GameData::SetDataInfoTable(R"([{"Name":"box","QivABData":"models"}])");
    Define::CreateQivDataLoader(eDataLoaderType::Predownload);
    AssetBundles::AssetBundleManager::AddLoadedAssetBundle("models", 1, bundle);
    auto& models = Define::QivGVModelFactory();
    models.Init();
    models.DownloadModelAsset("box", 1, {});

    const auto player = Create("player");
    player->Add<RigidBody>()->hasGravity = false;
    player->Add<SphereCollider>();
    const auto visitor = player->Add<Visitor>();
    player->Add<GamePlayerObject>();

    InteractItemElement::Create(2, 5, {3, 0, 0}, {1, 0, 0, 0}, "box");
    bool hasOutline = false;
    const auto area = stage.world.Find<AreaPosName>();
    area->onEnter.Add({area.Get(), [&] { hasOutline = true; }});
    area->onExit.Add({area.Get(), [&] { hasOutline = false; }});
    QivServerCommon::GameProtocol::DropItem inside;
    inside.GUID = 1007;
    stage.Advance(0.1);
    EXPECT_FALSE(visitor->box) << "nothing in it yet";
    EXPECT_FALSE(InteractItemElement::Activate(2, 4, inside, 1000));
    ASSERT_TRUE(InteractItemElement::Activate(2, 5, inside, 1000));
    stage.Advance(0.1);
    ASSERT_TRUE(visitor->box);
    EXPECT_FALSE(visitor->box->OnInteraction({}, 999));
    EXPECT_TRUE(visitor->box->OnInteraction({}, 1000));
    EXPECT_TRUE(hasOutline);

    EXPECT_FALSE(InteractItemElement::Deactivate(5));
    EXPECT_TRUE(InteractItemElement::Deactivate(1007));
    EXPECT_FALSE(visitor->box);
    EXPECT_FALSE(hasOutline);
    EXPECT_FALSE(InteractItemElement::Deactivate(1007));

    InteractItemElement::RemoveAll();
    EXPECT_FALSE(area->Owner().IsActive()) << "it stands in the lobby";
    InteractItemElement::Create(1, 3, {9, 0, 0}, {1, 0, 0, 0}, "box");
    EXPECT_TRUE(area->Owner().IsActive()) << "the next match has it again";
    stage.TakeLog();  // there are no effects here
}

TEST_F(RaidMap, CutScenesGlideAndGiveTheCameraBack) {
    const auto shown =
        stage.AddLayout(R"({"CutSceneSequencer": {"_cutSceneCamera": "eye", "_sequenceSetList": [
          {"_stageIndexList": [2, 3], "_sequenceDataList": [
            {"_cutSceneType": "Move", "_playTime": 1, "_from": "a", "_to": "b"},
            {"_cutSceneType": "Rotate", "_playTime": 1, "_from": "b", "_to": "c"}]}]},
        "children": [{"name": "eye", "active": false, "Camera": {}}, {"name": "a"}, {"name": "b", "position": [10, 0, 0]},
                     {"name": "c", "rotation": [0, 90, 0]}]})");
    auto& cameras = GameCameraManager::Instance();
    cameras.SetCameraMode(GameCameraManager::CameraState::DeadCam);
    const auto scenes = CutSceneSequencer::Instance();
    const auto eye = shown->Child("eye");

    scenes->Play(1, Hears("nothing to see"));
    EXPECT_EQ(std::exchange(heard, {}), std::vector<std::string>{"nothing to see"});
    EXPECT_FALSE(eye->IsActive());

    scenes->Play(3, Hears("over"));
    EXPECT_EQ(cameras.currentState, GameCameraManager::CameraState::WorldCamera);
    stage.Advance(0.5);
    EXPECT_NEAR(eye->Global().position.x, 5, 0.5);
    stage.Advance(1.4);
    EXPECT_NEAR(eye->Global().position.x, 10, 1e-3);
    EXPECT_TRUE(heard.empty());
    stage.Advance(0.3);
    EXPECT_EQ(heard, std::vector<std::string>{"over"});
    EXPECT_FALSE(eye->IsActive());
    EXPECT_EQ(cameras.currentState, GameCameraManager::CameraState::DeadCam) << "he had fallen";
}

TEST_F(RaidMap, OldStageFilesBecomeOne) {
    const fs::path before = fs::current_path(), folder = fs::path(testing::TempDir()) / "raid_files";
    const fs::path maps = folder / "Assets/MapData/PVE", old = maps / "Isolation_Area";
    fs::remove_all(folder);
    WriteFile(old / "map.json", R"({"_mdel":[{"_id":1,"_sl":[3]}]})");
    WriteFile(old / "StageData_3.json", R"({"_id":3,"_sn":1,"_bs":1,"_ssa":"open \"1\"","_dil":[10,20]})");
    WriteFile(old / "more/StageData_4.json", R"({"_id":4})");
    fs::current_path(folder);
    MapTool::DataV2::Upgrade();
    const auto kept = MapTool::DataV2::Load();
    MapTool::DataV1::StageDataLoader loader;
    loader.Load(old, false, "map.json");
    EXPECT_TRUE(loader.FindStage(4)) << "in the folder below";
    EXPECT_FALSE(loader.FindStage(5));
    fs::current_path(before);
    stage.TakeLog();

    const auto* map = kept.Find(75);
    ASSERT_TRUE(map && map->_stageDataList.size() == 1);
    auto other = *map;
    other._stageDataList[0]._stageType = 0;
    EXPECT_EQ(other, *map) << "whether there is a boss doesn't count";
    other._stageDataList[0]._spawnBoxCount = 7;
    EXPECT_FALSE(other == *map);
    EXPECT_EQ(map->_mapVariation, (std::vector<MapTool::MapVariationElement>{{1, {3}}}));
    const auto* stage3 = map->Find(3);
    ASSERT_TRUE(stage3);
    EXPECT_EQ(stage3->_stageType, 1);
    EXPECT_EQ(stage3->_stageStartAnimation, "open \"1\"");
    EXPECT_EQ(stage3->_stageClearCondList.size(), 1u) << "one without a goal gets an empty one";
    EXPECT_EQ(stage3->_dropItemInfoList, (std::vector<MapTool::DataV2::DropItemInfo>{{10, 30}, {20, 30}}));
}

}  // namespace
