// Checks tables, assets and animations of the packed content.
#include <map>

#include "client/core/layers.h"
#include "client/data/tables/game_data.h"
#include "client/items/model/item_manager.h"
#include "engine/animation/animator.h"
#include "engine/animation/clip.h"
#include "engine/assets/bundle.h"
#include "engine/assets/manifest.h"
#include "engine/core/maths.h"
#include "tests/test_app.h"
#include "tests/tools/packed_content_fixture.h"

using namespace QivData;

namespace {

// Loads the packed tables and bundles and checks that they fit together: that ids and names lead
// to something that exists, and that animations match the numbers in the tables. Each test calls
// LoadTables() before it asks GameData for anything. The tests that copy a character or load every
// asset first create a TestApp, which gives them a world, and the base fixture resets the global
// objects after each test.
struct PackedContent : PackedContentTest {
    using BundlesByName = std::map<std::string, std::shared_ptr<engine::Bundle>>;

    // Opens all bundles that clients could download, except for maps.
    static BundlesByName OpenBundlesWithoutMaps() {
        BundlesByName bundles;
        for (const auto& asset : GameData::getResourcesTable()->GetDataList()) {
            const std::string& name = asset.QivABData;
            auto& bundle = bundles[name];
            // A map's name stays in the result with an empty pointer, because operator[] has
            // already added it. Further assets of an opened bundle don't open it again.
            if (!bundle && !name.starts_with("map_"))
                bundle = engine::Bundle::OpenFile(name, PackedContentFolder() / "files" / name);
        }
        return bundles;
    }
};

TEST_F(PackedContent, HasAllItemTextsInEveryLanguage) {
    for (const auto& language : LocalizingSystemManager::SelectableLanguages()) {
        LoadTables(language.LocalizingType);
        const auto* texts = GameData::getStringInfoTable();
        // A missing text shows itself by what GetItem returns, a text that starts with "Not
        // found".
        for (const auto& item : GameData::getItemInfoTable()->Infos.Info)
            for (const int textId : {item.NameStringID, item.DescStringID, item.Desc2StringID})
                EXPECT_FALSE(texts->GetItem(textId).starts_with("Not found"))
                    << "item " << item.ID << " has no text " << textId;
    }
}

TEST_F(PackedContent, RefersOnlyToExistingItemsWeaponsAndMaps) {
    LoadTables();
    constexpr int kFirstItemId = 1000000000;  // the item's id is this plus the weapon's
    const auto* items = GameData::getItemInfoTable();
    for (const auto& weapon : GameData::getWeaponInfoTable()->Infos.Info) {
        ASSERT_NE(items->GetItem(weapon.ID), nullptr) << weapon.ID;
        // For example, weapon 110000007 belongs to item 1110000007.
        EXPECT_EQ(items->GetItemByLinkID(weapon.ID)->ID, kFirstItemId + weapon.ID);
        EXPECT_TRUE(weapon.ShotsPerMinute > 0 && weapon.AmmoPerMagazine > 0 && weapon.ShotsPerAmmo > 0)
            << "weapon " << weapon.ID << " can't shoot";
    }
    // Modes that aren't in use may name maps that don't exist. They also must not reach std::stoi,
    // which throws if the list is empty.
    for (const auto& mode : GameData::getModeInfoTable()->Infos.Info)
        if (mode.UseMode) EXPECT_NE(GameData::getMapInfoTable()->GetItem(std::stoi(mode.MapList)), nullptr);
    // The count makes sure that the loop below doesn't pass merely because the list is empty or
    // has lost an item.
    EXPECT_EQ(ItemManager::fixedItemIds().size(), 13u);
    for (const int id : ItemManager::fixedItemIds()) EXPECT_NE(items->GetItem(id), nullptr) << id;
    for (const auto& offer : GameData::getShopInfoTabel()->Infos.Info)
        for (const int id : {offer.GetItemCode, offer.PriceType})
            EXPECT_NE(items->GetItem(id), nullptr) << "offer " << offer.ID;
}

// If a fire animation were shorter, the gun would look ready while it can't fire yet.
TEST_F(PackedContent, FireAnimationsLastUntilTheNextShot) {
    LoadTables();
    const auto animations = engine::Bundle::Open("anim", ReadDownload("anim"));
    for (const auto& gun : GameData::getWeaponInfoTable()->Infos.Info) {
        const std::string& controller = gun.PVManAnimController;
        const bool isSingleFire = gun.GunAttributeType_LeftClick == "singlefire" && gun.AmmoPerMagazine > 1;
        const bool hasOwnAnimations = controller != "pv_clips";
        // Without this check, the plain "pv_clips" would lead to a search for "pv_moves_clips",
        // since only the part from the last underscore is kept.
        if (!isSingleFire || !hasOwnAnimations) continue;
        // "pv_clips_pump" uses the clips in "pv_moves_pump".
        const auto clipSet =
            animations->Find<engine::ClipSet>("pv_moves" + controller.substr(controller.rfind('_')));
        ASSERT_TRUE(clipSet) << controller;
        const auto fire =
            std::ranges::find(clipSet->clips, "Fire", [](const auto& clip) { return clip->name; });
        // A gun with 50 shots per minute fires every 60 / 50 = 1.2 seconds, so its clip may last
        // from 1.15 to 1.25. Clips that are too long fail as well.
        EXPECT_NEAR((*fire)->seconds, 60.0 / gun.ShotsPerMinute, 0.05) << gun.ID;
    }
}

// The steps have to be as long as the character moves meanwhile, in every direction. Otherwise the feet slide
// over the ground.
TEST_F(PackedContent, FeetDoNotSlideWhileCharactersWalk) {
    engine::TestApp stage;
    SetLayerNames(stage.world.layers);
    LoadTables();
    const BundlesByName bundles = OpenBundlesWithoutMaps();
    const auto character = engine::FindAsset<engine::Template>("gv_char_a")->Copy();
    const auto animator = character->FindInDescendants<engine::Animator>();
    animator->animateWhenInvisible = true;
    const auto foot = character->FindDescendant("foot_r");
    for (const auto& [isDucking, speed] : {std::pair(false, 7.0f), {true, 3.5f}}) {
        animator->SetBool("sit", isDucking);
        for (float degrees = 0; degrees < 360; degrees += 45) {
            const glm::vec3 direction = engine::FromEuler({0, degrees, 0}) * glm::vec3(0, 0, 1);
            // At 45 degrees, both parts are about 0.71 in size and become 0.94. Straight ahead, 1
            // becomes 1.33 and is limited to 1.
            animator->SetFloat("Move_X", std::clamp(direction.x * 4 / 3, -1.0f, 1.0f));
            animator->SetFloat("Move_Z", std::clamp(direction.z * 4 / 3, -1.0f, 1.0f));
            // 25 frames in which the animation can change over from the previous direction, before
            // anything is measured.
            stage.Advance(0.5);
            float farthestBack = 9, farthestForward = -9;  // positions of the foot on the way
            // 40 frames of 0.02 seconds are 0.8 seconds. They have to contain a whole cycle of
            // steps, or the foot's extremes are missed.
            for (int frame = 0; frame < 40; ++frame) {
                stage.RunFrames(1);
                const float position = glm::dot(foot->WorldPose().position, direction);
                farthestBack = std::min(farthestBack, position);
                farthestForward = std::max(farthestForward, position);
            }
            const float stepLength = farthestForward - farthestBack;
            const float stepTime =
                static_cast<float>(animator->CurrentState().duration) / 2;  // seconds in which one foot moves
            // While one foot stands, the character moves on by speed times stepTime. If the cycle
            // lasts 0.6 seconds, that is 7 * 0.3 = 2.1, and the foot must cover more than 80 % of
            // it, 1.68.
            EXPECT_GT(stepLength, 0.8f * speed * stepTime)
                << "the feet slide at " << degrees << " degrees" << (isDucking ? ", ducking" : "");
        }
    }
    // Lines left in the log would fail the test in the destructor of TestApp. Those about
    // exceptions still fail it here.
    stage.TakeLog();
}

TEST_F(PackedContent, EveryListedAssetCanBeLoaded) {
    engine::TestApp stage;
    SetLayerNames(stage.world.layers);
    LoadTables();
    const auto manifest =
        engine::Bundle::Open("m", ReadDownload("Android"))->Find<engine::Manifest>("AssetBundleManifest");
    ASSERT_TRUE(manifest);
    const auto* assets = GameData::getResourcesTable();
    BundlesByName bundles;
    for (const auto& asset : assets->GetDataList()) {
        const std::string& name = asset.QivABData;
        auto& bundle = bundles[name];
        // Several assets can share a bundle, which is read and checked at the first of them.
        if (bundle) continue;
        const auto bytes = engine::ReadFile(PackedContentFolder() / "files" / name);
        ASSERT_TRUE(bytes) << name;
        EXPECT_EQ(engine::Bundle::ReadHash(*bytes), asset.Manifest);
        bundle = engine::Bundle::Open(name, *bytes);
        for (const auto& dependency : manifest->AllDependencies(name))
            EXPECT_NE(assets->GetBundleData(dependency), nullptr) << dependency;
    }
    // A second pass, so that all listed bundles are open before an asset is loaded from one of
    // them.
    for (const auto& asset : assets->GetDataList())
        EXPECT_TRUE(bundles[asset.QivABData]->Find(asset.Name)) << asset.QivABData << ": " << asset.Name;
}

}  // namespace
