#include "tools/pack.h"

#include <gtest/gtest.h>

#include "client/core/layers.h"
#include "client/data/bundle_patcher.h"
#include "client/data/tables/game_data.h"
#include "client/items/item_manager.h"
#include "client/login/service_manager.h"
#include "engine/assets/bundle.h"
#include "engine/assets/manifest.h"
#include "engine/core/files.h"
#include "engine/core/process_state.h"
#include "tests/stage.h"

using namespace QivData;
namespace fs = std::filesystem;

namespace {

// The game's own content, made anew only when something changed.
const fs::path& Packed() {
    static const fs::path out = [] {
        const fs::path folder = fs::read_symlink("/proc/self/exe").parent_path() / "packed";
        for (const auto& mistake : tools::Pack("content", folder).mistakes) ADD_FAILURE() << mistake;
        return folder;
    }();
    return out;
}

// Some scenes name components that nobody has built yet.
bool IsStillToCome(const std::string& line) {
    constexpr const char* kNames[] = {"BoxCollider", "QivWorld", "WeaponSpawns"};
    return std::ranges::any_of(
        kNames, [&](const std::string& name) { return line.ends_with("/" + name + ": no such component"); });
}

struct PackedContent : testing::Test {
    static void SetUpTestSuite() { Packed(); }  // it takes pictures in a world of its own
    ~PackedContent() override { engine::ProcessState::ResetAll(); }

    static void Load(eLocalizing language) {
        ServiceManager::Instance().localizing.SetLocalizingType(language);
        const auto files = BundlePatcher::AllFiles();
        EXPECT_EQ(files.size(), 2u + 31 + 2);
        for (const auto& file : files) {
            const auto text = engine::ReadFile(Packed() / "files" / file.FileName);
            ASSERT_TRUE(text) << file.FileName;
            EXPECT_TRUE(file.Take(*text)) << file.FileName;
        }
    }
};

}  // namespace

TEST_F(PackedContent, LoadsInEveryLanguage) {
    for (const auto& language : LocalizingSystemManager::LanguageDPInfomations()) {
        Load(language.LocalizingType);
        const auto* texts = GameData::getStringInfoTable();
        for (const auto& item : GameData::getItemInfoTable()->Infos.Info)
            for (const int id : {item.NameStringID, item.DescStringID, item.Desc2StringID})
                EXPECT_FALSE(texts->GetItem(id).starts_with("Not found")) << item.ID << " " << id;
    }
}

TEST_F(PackedContent, ItemsWeaponsModesAndMapsFitTogether) {
    Load(eLocalizing::en);
    const auto* items = GameData::getItemInfoTable();
    for (const auto& weapon : GameData::getWeaponInfoTable()->Infos.Info) {
        ASSERT_NE(items->GetItem(weapon.ID), nullptr) << weapon.ID;
        EXPECT_EQ(items->GetItemByLinkID(weapon.ID)->ID, 1000000000 + weapon.ID);
        EXPECT_TRUE(weapon.ShotsPerMinute > 0 && weapon.AmmoPerMagazine > 0 && weapon.ShotsPerAmmo > 0)
            << weapon.ID;
    }
    for (const auto& mode : GameData::getModeInfoTable()->Infos.Info)
        if (mode.UseMode) EXPECT_NE(GameData::getMapInfoTable()->GetItem(std::stoi(mode.MapList)), nullptr);
    EXPECT_EQ(ItemManager::fixedItemIds().size(), 13u);
    for (const int id : ItemManager::fixedItemIds()) EXPECT_NE(items->GetItem(id), nullptr) << id;
    for (const auto& offer : GameData::getShopInfoTabel()->Infos.Info)
        for (const int id : {offer.GetItemCode, offer.PriceType})
            EXPECT_NE(items->GetItem(id), nullptr) << offer.ID;
}

// What the map of assets promises is there: every bundle opens, and holds what it should.
TEST_F(PackedContent, EveryAssetCanBeOpened) {
    engine::Stage stage;
    NameLayers(stage.world.layers);
    Load(eLocalizing::en);
    const auto manifest = engine::Bundle::Open("m", *engine::ReadFile(Packed() / "files/Android"))
                              ->Find<engine::Manifest>("AssetBundleManifest");
    ASSERT_TRUE(manifest);
    std::map<std::string, std::shared_ptr<engine::Bundle>> open;
    for (const auto& record : GameData::getResourcesTable()->GetDataList()) {
        auto& bundle = open[record.QivABData];
        if (!bundle) {
            const auto bytes = engine::ReadFile(Packed() / "files" / record.QivABData);
            ASSERT_TRUE(bytes) << record.QivABData;
            EXPECT_EQ(engine::Bundle::HashIn(*bytes), record.Manifest);
            bundle = engine::Bundle::Open(record.QivABData, *bytes);
            for (const auto& needed : manifest->Dependencies(record.QivABData))
                EXPECT_NE(GameData::getResourcesTable()->GetBundleData(needed), nullptr) << needed;
        }
    }
    for (const auto& record : GameData::getResourcesTable()->GetDataList())
        EXPECT_TRUE(open[record.QivABData]->Find(record.Name)) << record.QivABData << ": " << record.Name;
    std::erase_if(stage.log, IsStillToCome);
}
