#include "tools/pack.h"

#include <gtest/gtest.h>

#include "app/balance_analyser.h"
#include "app/map_analyser.h"
#include "app/z_fighting.h"
#include "client/ai/bots/strategic_point.h"
#include "client/core/layers.h"
#include "client/data/bundle_patcher.h"
#include "client/data/tables/game_data.h"
#include "client/data/tables/map_data_manager.h"
#include "client/items/model/item_manager.h"
#include "client/login/service_manager.h"
#include "engine/animation/animator.h"
#include "engine/animation/clip.h"
#include "engine/assets/bundle.h"
#include "engine/assets/manifest.h"
#include "engine/core/files.h"
#include "engine/core/maths.h"
#include "engine/core/process_state.h"
#include "engine/navigation/nav_mesh.h"
#include "host/game_tables.h"
#include "tests/packed_content.h"
#include "tests/test_app.h"

using namespace QivData;
namespace fs = std::filesystem;

namespace {

struct PackedContent : testing::Test {
    static void SetUpTestSuite() { PackedContentFolder(); }  // it takes pictures in a world of its own
    ~PackedContent() override { engine::ProcessState::ResetAll(); }

    static void Load(eLocalizing language) {
        ServiceManager::Instance().localizing.SetLocalizingType(language);
        const auto files = BundlePatcher::StartupFiles();
        EXPECT_EQ(files.size(), 2u + 31 + (language == eLocalizing::en ? 2 : 4));
        for (const auto& file : files) {
            const auto text = engine::ReadFile(PackedContentFolder() / "files" / file.FileName);
            ASSERT_TRUE(text) << file.FileName;
            EXPECT_TRUE(file.DecryptAndApply(*text)) << file.FileName;
        }
    }
};

}  // namespace

TEST_F(PackedContent, LoadsInEveryLanguage) {
    for (const auto& language : LocalizingSystemManager::SelectableLanguages()) {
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
// Else presses come to nothing while the gun looks ready.
TEST_F(PackedContent, ArmsAreBusyUntilAGunCanShootAgain) {
    Load(eLocalizing::en);
    const auto anim = engine::Bundle::Open("anim", *engine::ReadFile(PackedContentFolder() / "files/anim"));
    for (const auto& gun : GameData::getWeaponInfoTable()->Infos.Info) {
        const std::string& arms = gun.PVManAnimController;
        if (gun.GunAttributeType_LeftClick != "singlefire" || gun.AmmoPerMagazine < 2 || arms == "pv_clips")
            continue;
        const auto moves = anim->Find<engine::ClipSet>("pv_moves" + arms.substr(arms.rfind('_')));
        ASSERT_TRUE(moves) << arms;
        const auto fire =
            std::ranges::find(moves->clips, "Fire", [](const auto& clip) { return clip->name; });
        EXPECT_NEAR((*fire)->seconds, 60.0 / gun.ShotsPerMinute, 0.05) << gun.ID;
    }
}

// Else feet slide over the ground.
TEST_F(PackedContent, FiguresTakeWholeStepsWhereverTheyGo) {
    engine::TestApp stage;
    SetLayerNames(stage.world.layers);
    Load(eLocalizing::en);
    std::map<std::string, std::shared_ptr<engine::Bundle>> open;
    for (const auto& record : GameData::getResourcesTable()->GetDataList())
        if (auto& bundle = open[record.QivABData]; !bundle && !record.QivABData.starts_with("map_"))
            bundle = engine::Bundle::OpenFile(record.QivABData,
                                              PackedContentFolder() / "files" / record.QivABData);
    const auto figure = engine::FindAsset<engine::Template>("gv_char_a")->Copy();
    const auto animator = figure->FindInDescendants<engine::Animator>();
    animator->animateWhenInvisible = true;
    const auto foot = figure->FindDescendant("foot_r");
    for (const auto& [ducks, speed] : {std::pair(false, 7.0f), {true, 3.5f}}) {
        animator->SetBool("sit", ducks);
        for (float aside = 0; aside < 360; aside += 45) {
            const glm::vec3 way = engine::FromEuler({0, aside, 0}) * glm::vec3(0, 0, 1);
            animator->SetFloat("Move_X", std::clamp(way.x * 4 / 3, -1.0f, 1.0f));
            animator->SetFloat("Move_Z", std::clamp(way.z * 4 / 3, -1.0f, 1.0f));
            stage.Advance(0.5);
            float least = 9, most = -9;
            for (int frame = 0; frame < 40; ++frame) {
                stage.RunFrames(1);
                const float along = glm::dot(foot->Global().position, way);
                least = std::min(least, along), most = std::max(most, along);
            }
            const float half = static_cast<float>(animator->CurrentState().duration) / 2;  // one foot's share
            EXPECT_GT(most - least, 0.8f * speed * half) << (ducks ? "ducked " : "") << aside;
        }
    }
    stage.TakeLog();
}

TEST_F(PackedContent, EveryAssetCanBeOpened) {
    engine::TestApp stage;
    SetLayerNames(stage.world.layers);
    Load(eLocalizing::en);
    const auto manifest =
        engine::Bundle::Open("m", *engine::ReadFile(PackedContentFolder() / "files/Android"))
            ->Find<engine::Manifest>("AssetBundleManifest");
    ASSERT_TRUE(manifest);
    std::map<std::string, std::shared_ptr<engine::Bundle>> open;
    for (const auto& record : GameData::getResourcesTable()->GetDataList()) {
        auto& bundle = open[record.QivABData];
        if (!bundle) {
            const auto bytes = engine::ReadFile(PackedContentFolder() / "files" / record.QivABData);
            ASSERT_TRUE(bytes) << record.QivABData;
            EXPECT_EQ(engine::Bundle::ReadHash(*bytes), record.Manifest);
            bundle = engine::Bundle::Open(record.QivABData, *bytes);
            for (const auto& needed : manifest->AllDependencies(record.QivABData))
                EXPECT_NE(GameData::getResourcesTable()->GetBundleData(needed), nullptr) << needed;
        }
    }
    for (const auto& record : GameData::getResourcesTable()->GetDataList())
        EXPECT_TRUE(open[record.QivABData]->Find(record.Name)) << record.QivABData << ": " << record.Name;
}

// From where players begin one can walk to every monster, to all supplies and into the next stage.
TEST_F(PackedContent, RaidsCanBeWalkedThrough) {
    Load(eLocalizing::en);
    const auto& raids = engine::ProcessState::Get<MapTool::DataV2::MapDataManager>()._dataList;
    ASSERT_FALSE(raids.empty());
    for (const auto& raid : raids) {
        const std::string scene = GameData::getMapInfoTable()->GetItem(raid._mapID)->MapData;
        const auto bytes = engine::ReadFile(PackedContentFolder() / "files" / scene);
        ASSERT_TRUE(bytes) << scene;
        const auto ground = engine::Bundle::Open(scene, *bytes)->Find<engine::NavMesh>(scene + "_ground");
        ASSERT_TRUE(ground) << scene;
        std::optional<glm::vec3> from;
        for (const auto& stage : raid._stageDataList)
            for (const auto& point : stage._spawnPointDataList) {
                const glm::vec3 place{point._pos.x, point._pos.y, point._pos.z};
                const bool isBox = point._type == MapTool::eSpawnType::staticItem;
                const auto to = ground->NearestPoint(place, isBox ? 3 : 0.6f);
                EXPECT_TRUE(to) << scene << ": nobody can stand at " << stage._id << "/" << point._index;
                if (from && to)
                    EXPECT_EQ(ground->FindPath(*from, *to).status, engine::NavPath::Complete)
                        << scene << ": no way to " << stage._id << "/" << point._index;
                if (to && point._type == MapTool::eSpawnType::player) from = to;
                for (const int monster : point._monsters)
                    EXPECT_TRUE(GameData::getZombieInfoTable()->GetItem(monster)) << monster;
            }
    }
}

// Nobody is shot at before he has moved, and a bomb is not planted before anybody can be there.
TEST_F(PackedContent, MapsAreFairToBothSides) {
    for (const char* map : {"map_depot", "map_pier"}) {
        const maps::MapReport all = maps::AnalyseMap(PackedContentFolder(), map);
        for (const auto& pair : all.visibleSpawnPairs)
            ADD_FAILURE() << map << ": " << pair.first << " sees " << pair.second;
        for (const auto& name : all.unreachable) ADD_FAILURE() << map << ": nobody can walk to " << name;
        EXPECT_LT(all.visibleFraction, 0.35f) << map;
        ASSERT_EQ(all.siteRoutes.size(), 4u) << map;
        for (const auto& way : all.siteRoutes) {
            EXPECT_GT(way.shortestTime, way.isForDefenders ? 0.7f : 10) << map << ": " << way.site;
            EXPECT_LT(way.longestTime, way.isForDefenders ? 4.5f : 13) << map << ": " << way.site;
        }
    }
}

TEST_F(PackedContent, NothingFlickersAsOneWalks) {
    for (const char* map : {"map_depot", "map_pier", "map_shipyard"})
        for (const auto& [place, size, one, other] : maps::FindZFighting(PackedContentFolder(), map))
            ADD_FAILURE() << map << ": \"" << one << "\" and \"" << other << "\" lie in one plane at "
                          << place.x << " " << place.y << " " << place.z;
}

TEST_F(PackedContent, NobodyIsOutOfAllMonstersReach) {
    const host::GameTables facts(*engine::ReadFile(PackedContentFolder() / "host.json"));
    const auto& kinds = facts.monsters.Infos.Info;
    const auto& weakest = *std::ranges::min_element(kinds, {}, &PVE::MonsterRow::Attack_Range);
    for (const auto& raid : facts.raidMaps._dataList) {
        const std::string map = facts.maps.GetItem(raid._mapID)->MapData;
        auto judge = maps::OpenMapAnalyser(PackedContentFolder(), map);
        for (const auto& stage : raid._stageDataList) {
            const auto& start = stage._spawnPointDataList.front()._pos;
            for (const glm::vec3& place : judge.FindPositionsOutOfReach({start.x, start.y, start.z}, weakest))
                ADD_FAILURE() << map << " " << stage._id << ": " << place.x << " " << place.y << " "
                              << place.z;
        }
    }
}

// Who plays every evening has something good after the first, most things after a month, and no quicker way.
TEST_F(PackedContent, WhatPlayersBuyIsWorthTheirEvenings) {
    const balance::BalanceAnalyser judge(PackedContentFolder());
    const auto weapons = judge.CompareWeapons();
    std::map<int, int> prices;  // of what isn't everybody's, for good
    for (const auto& offer : judge.tables.shop.Infos.Info) {
        if (offer.Use && offer.Hour < 0 && offer.PriceType == 1200000002)
            prices[offer.GetItemCode] = offer.Price;
        if (host::Accounts::IsStarter({.id = offer.GetItemCode}))
            EXPECT_TRUE(offer.Hour < 0 && !judge.tables.items.GetItem(offer.GetItemCode)->IsUnique())
                << "offer " << offer.ID
                << ": all have one for good, and can only want another for another bag";
    }
    int least = 1'000'000, all = 0;
    for (const auto& weapon : weapons) {
        const int price = weapon.isStarterWeapon ? 0 : prices[weapon.item->ID];
        if (price == 0) continue;
        all += price;
        if (weapon.row->TargetSlot == 0) least = std::min(least, price);
        for (const auto& other : weapons)
            if (other.row->TargetSlot == weapon.row->TargetSlot && other.item != weapon.item &&
                (other.isStarterWeapon || prices[other.item->ID] < price))
                EXPECT_FALSE(other.IsAsGoodAs(weapon)) << judge.EnglishText(weapon.item->NameStringID)
                                                       << " does nothing better than the cheaper "
                                                       << judge.EnglishText(other.item->NameStringID);
    }
    EXPECT_GT(judge.SavingsAfter(1).gold, least);
    EXPECT_GT(judge.SavingsAfter(30).gold, 0.6 * all);
    EXPECT_LT(judge.SavingsAfter(30).gold, 1.2 * all);
    for (const auto& offer : judge.tables.shop.Infos.Info)
        if (offer.PriceType == 1200000003 && offer.GetItemCode == 1200000002)
            EXPECT_LT(100.0 / offer.Price * (offer.GetItemCount + offer.BonusGetItemCount),
                      2 * judge.EveningIncome().gold)
                << "the cash of the first day buys more than play";
    for (const auto& prize : judge.tables.randomBoxes.Infos.Info) {
        const auto* reward = judge.tables.rewards.GetItem(prize.RewardID);
        for (const auto& crates : judge.tables.shop.Infos.Info)
            for (const auto& alone : judge.tables.shop.Infos.Info)
                if (judge.tables.items.GetItem(crates.GetItemCode)->LinkID == prize.BoxID &&
                    alone.GetItemCode == reward->RewardItemID && alone.Hour == reward->RewardItemHour &&
                    alone.PriceType == crates.PriceType && prize.FixCount > 0)
                    EXPECT_LT(alone.Price, crates.Price * prize.FixCount / crates.GetItemCount)
                        << judge.EnglishText(alone.ItemNameID)
                        << " costs more than crates that are sure to hold it";
    }
}

// Somewhere it is the quicker one, or it needs only one shot to the head.
TEST_F(PackedContent, NoBoughtWeaponIsWorseThanEverybodys) {
    const balance::BalanceAnalyser judge(PackedContentFolder());
    for (const auto wears :
         {balance::BalanceAnalyser::Armour::NoVest, balance::BalanceAnalyser::Armour::Vest}) {
        const auto weapons = judge.CompareWeapons(wears);
        for (const auto& weapon : weapons) {
            constexpr double kHealth = 100;
            if (weapon.isStarterWeapon || weapon.row->Class == WEAPON_CLASS_THROWN) continue;
            const auto isQuicker = [&](std::size_t distance) {
                return std::ranges::none_of(weapons, [&](const balance::Weapon& other) {
                    return other.isStarterWeapon && other.row->TargetSlot == weapon.row->TargetSlot &&
                           other.killTimes[distance] <= weapon.killTimes[distance];
                });
            };
            EXPECT_TRUE(isQuicker(0) || isQuicker(1) || isQuicker(2) ||
                        (weapon.row->Class != WEAPON_CLASS_STRIKE && weapon.headDamage >= kHealth))
                << judge.EnglishText(weapon.item->NameStringID)
                << (wears == balance::BalanceAnalyser::Armour::Vest ? " against a vest" : "");
        }
    }
}

// The servers know of a map what stands still on it. Whom one sees from the bots' ways one may hit, and
// through walls hardly anybody.
TEST_F(PackedContent, WallsStopNoShotThatOneCanAim) {
    const host::GameTables facts(*engine::ReadFile(PackedContentFolder() / "host.json"));
    for (const auto& [map, number] : {std::pair("map_depot", 63), {"map_pier", 64}}) {
        engine::World world([](const std::string&) {});
        SetLayerNames(world.layers);
        const auto bundle =
            engine::Bundle::Open(map, *engine::ReadFile(PackedContentFolder() / "files" / map));
        for (const auto& object : bundle->Find<engine::Scene>(map)->root->Children()) engine::Copy(object);
        std::vector<glm::vec3> places;
        for (const auto& point : world.FindAll<StrategicPoint>())
            if (const engine::Hit floor =
                    engine::CastRay(point->Owner().Global().position + glm::vec3(0, 0.5f, 0), {0, -1, 0}, 12,
                                    world.layers.Mask({"Character_Collider"})))
                places.push_back(floor.point);
        int hidden = 0, hit = 0;
        for (const glm::vec3& one : places)
            for (const glm::vec3& other : places) {
                const glm::vec3 eye = one + glm::vec3(0, 3.4f, 0);
                const bool sees = std::ranges::any_of(std::array{1, 2, 3, 4}, [&](int high) {
                    const glm::vec3 way = other + glm::vec3(0, high, 0) - eye;
                    return !engine::CastRay(eye, way, glm::length(way), world.layers.Mask({"WorldModel"}));
                });
                const bool hits = facts.walls.HasLineOfSight(number, one, {&other, 1});
                if (sees)
                    EXPECT_TRUE(hits)
                        << map << ": from " << one.x << " " << one.z << " to " << other.x << " " << other.z;
                hidden += !sees;
                hit += !sees && hits;
            }
        EXPECT_GT(hidden, 100) << map;
        EXPECT_LT(hit, 0.2 * hidden) << map;
    }
}

// ---- what writers of content are told ----

struct ContentErrors : testing::Test {
    const fs::path folder = fs::temp_directory_path() / ("workbench." + std::to_string(getpid()));
    const fs::path content = folder / "content", out = folder / "out";

    ~ContentErrors() override { fs::remove_all(folder); }

    tools::PackReport Pack(const std::map<std::string, std::string>& files) {
        fs::remove_all(folder);
        engine::WriteFile(content / "tokens.json", R"({"colour": {"paper": "#f6f8f4"}})");
        for (const auto& [name, text] : files) engine::WriteFile(content / name, text);
        return tools::Pack(content, out);
    }
};

TEST_F(ContentErrors, MistakesAreShownWhereTheyStand) {
    const struct {
        std::map<std::string, std::string> files;
        std::string mistake;
    } cases[] = {
        {{{"tables/a.json", "{\n\"SlangTable\": [\n{\"Text\": }]}"}}, "tables/a.json:3: a value is missing"},
        {{{"tables/a.json", "{\"Slang\": []}"}}, "tables/a.json:1: there is no table \"Slang\""},
        {{{"tables/a.json", "{\"MapInfoTable\": [{\"ID\": 1}]}"},
          {"tables/b.json", "{\"MapInfoTable\": [{\"ID\": 2},\n{\"ID\": 1}]}"}},
         "tables/b.json:2: MapInfoTable already has a row with the ID 1, in tables/a.json:1; 3 is free"},
        {{{"tables/a.json", "{\"MapInfoTable\": [{\"like\": 5, \"ID\": 6}]}"}},
         "tables/a.json:1: \"like\" needs an earlier row, and none has the ID 5"},
        {{{"tables/a.json", "{\"MapInfoTable\": [{\"Use\": true}]}"}},
         "tables/a.json:1: the row needs the column ID"},
        {{{"tables/a.json",
           "{\"SoundTable\": [{\"CodeSoundName\": [\"a\", \"b\"],\n\"volume\": \"0.8\"},"
           "{\"CodeSoundName\": \"c\", \"like\": \"a\"}]}"}},
         "tables/a.json:2: SoundTable: volume: not a number"},
        {{{"tables/a.json", "{\"ZombieInfo\": [{\"ID\": 1,\n\"Attack_Range\": 6.5, \"Damage\": 1e2}]}"}},
         "tables/a.json:2: ZombieInfo: Attack_Range: not a whole number"},
        {{{"tables/a.json",
           "{\"ModeInfoTable\": [{\"ID\": 1, \"OptionGoal\": \"20, 40\",\n\"OptionTime\": \"90;120\"}]}"}},
         "tables/a.json:2: ModeInfoTable: OptionTime: write whole numbers with commas between them, like "
         "1,4"},
        {{{"tables/a.json",
           "{\"ShopTable\": [{\"ID\": 1, \"SellStartDay\": \"\",\n\"SellEndDay\": \"2099-01-01\"}]}"}},
         "tables/a.json:2: ShopTable: SellEndDay: write the date and time like 2020-01-31 23:59:59"},
        {{{"tables/a.json", "{\"MapInfoTable\": [{\"ID\": 1,\n\"Usse\": true}]}"}},
         "tables/a.json:2: MapInfoTable: Usse: the table has no such column"},
        {{{"tables/a.json",
           "{\"PVEMapData\": {\"_dataList\": [{\"_mapID\": 7, \"_ratio\": [50,\n\"70\"]}]}}"}},
         "tables/a.json:2: PVEMapData: _dataList: _ratio: not a number"},
        {{{"tables/a.json", "{\"MapInfoTable\": [{\"ID\": 007}]}"}},
         "tables/a.json:1: 007 is no valid value"},
        {{{"texts/a.json", "{\"99999999999\": \"one\"}"}}, "texts/a.json:1: text 99999999999: "},
        {{{"texts/a.json", "{\"1\": \"one\",\n\"2\": \" \"}"}}, "texts/a.json:2: text 2 is empty"},
        {{{"texts/a.json", "{\"1\": \"one\"}"}, {"texts/b.json", "{\"1\": \"two\"}"}},
         "texts/b.json:1: text 1 already exists, in texts/a.json:1"},
        {{{"texts/a.json", "{\"1\": \"one\",\n\"1\": \"two\"}"}},
         "texts/a.json:2: text 1 already exists, in texts/a.json:1; 2 is free"},
        {{{"weapons/a.json", "{\"id\": 1110000001,\n\"ofers\": []}"}},
         "weapons/a.json:2: unknown key \"ofers\""},
        {{{"layouts/ui/a.json", "{\n\"include\": \"parts/b\"}"}},
         "layouts/ui/a.json:2: there is no layout \"parts/b\""},
        {{{"layouts/ui/a.json", "{\"Label\": {\n\"colour\": \"$papper\"}}"}},
         "layouts/ui/a.json:2: tokens.json has no token $papper"},
        {{{"layouts/ui/a.json", "{}"}, {"layouts/lobby/A.json", "{}"}},
         "layouts/ui/a.json: the bundle lobby already has an asset called a"},
        {{{"layouts/ui/a.json", "{\n\"shapes\": {\"shape\": \"crate\"}}"}},
         "layouts/ui/a.json:2: there is no shape \"crate\""},
        {{{"layouts/parts/b.json", "{\"children\": [{},\n{\"Label\": {\n\"fontSize\": \"20\"}}]}"},
          {"layouts/ui/a.json", "{\"include\": \"parts/b\"}"}},
         "layouts/parts/b.json:3: fontSize: not a number"},
        {{{"materials/ui.json", "{\"a\": {},\n\"b\": {\"colour\": \"red\"}}"}},
         "materials/ui.json:2: b: no colour: red"},
        {{{"sounds/ui.json", "{\"sounds\": [{\n\"names\": [\"a\"], \"layers\": [{\"volum\": 1}]}]}"}},
         "sounds/ui.json:2: "},
        {{{"atlas/icons/a.json", "{\"a\": \"~M0 0\",\n\"b\": {\"as\": \"c\"}}"}},
         "atlas/icons/a.json:2: b: this file has no image called c"},
        {{{"pictures/a.png", "no picture"}}, "pictures/a.png: this is no valid PNG file"},
        {{{"agreements/ToS_en.txt", std::string(65 << 20, 'x')}},
         "agreements/ToS_en.txt is too large: it has 65 MB"},
        {{{"tables/a.json", R"({"MapInfoTable": [{"ID": 5, "MapData": "map_a"}],
"ModeInfoTable": [{"ID": 0, "MapList": "4,5"}, {"ID": 8, "like": 0}]})"},
          {"layouts/scenes/map_a.json", R"({"children": [{"name": "BombSite1"}]})"}},
         "tables/a.json:2: bombs are planted in mode 8, but map_a has no BombSite2"},
    };
    for (const auto& [files, mistake] : cases) {
        const auto report = Pack(files);
        ASSERT_EQ(report.errors.size(), 1u) << mistake;
        EXPECT_EQ(report.errors[0].substr(0, mistake.size()), mistake);
        EXPECT_FALSE(fs::exists(out / "files"));  // what was served before stays
    }
}

// One file makes the rows, texts, models and pictures of a weapon, and says what it hasn't got.
TEST_F(ContentErrors, AWeaponIsOneFile) {
    const std::string like =
        R"({"id": 1110000007, "like": "axe", "name": "Adze", "about": "Short.", "row": {"Range": 3}})";
    const std::string axe = R"({"id": 1110000115, "name": {"en": "Axe"}, "about": "Heavy.",
"model": {"body": {"box": [1, 1, 1]}, "gunfire": [0, 0, 1]}, "row": {"Class": 7, "Range": 8, "ShotsPerMinute": 50}, "offers": [{"ID": 4, "Price": 9}]})";
    const auto report = Pack({{"weapons/axe.json", axe},
                              {"weapons/adze.json", like},
                              {"weapons/usual.json", R"({"item": {"BundleName": "models"}})"},
                              {"layouts/parts/world/gv_weapon.json",
                               R"({"children": [{"name": "weapon_root"}, {"name": "gunfire"}]})"},
                              {"layouts/parts/world/pv_weapon.json",
                               R"({"children": [{"name": "weapon_root"}, {"name": "gunfire"}]})"}});
    EXPECT_EQ(report.errors, std::vector<std::string>());
    const auto said = [&](const std::string& text) { return std::ranges::count(report.missing, text); };
    EXPECT_EQ(said("weapons/axe.json:1: axe has no \"name\" in the language \"br\""), 1);
    const std::string rows = engine::ReadFile(out / "host.json").value_or("");
    for (
        const char* row :
        {R"({"ID":110000007,"Class":7,"KillLogIcon":"kill_axe","HudIcon":"hud_axe","Status_Damage":0,"Status_Speed":50,"Status_Recoil":0,"Status_Accuracy":0,"PVWeaponModel":"pv_axe","GVWeaponModel":"gv_axe","Range":3,"ShotsPerMinute":50})",
         R"("ItemNameID":320230,"ThumbNail":"lobby_axe","Explain":320231,"GetItemCode":1110000115)"})
        EXPECT_NE(rows.find(row), rows.npos) << row;
}

TEST_F(ContentErrors, WhatIsNamedButMissingIsSaidOnce) {
    const auto report = Pack({
        {"tables/a.json",
         R"({"ItemInfoTable": [{"ID": [1, 2], "NameStringID": 7, "LobbyIcon": "Gold", "BundleName": "textures"}]})"},
        {"layouts/ui/a.json",
         "{\n\"UILabelEx\": {\"_stringID\": 8},\n\"Sprite\": {\"name\": \"icon_freinds\"}}"},
    });
    EXPECT_TRUE(report.errors.empty());
    EXPECT_EQ(
        report.missing,
        (std::vector<std::string>{
            "layouts/ui/a.json:3: there is no icon \"icon_freinds\"",
            "layouts/ui/a.json:2: there is no text 8", "tables/a.json:1: there is no text 7",
            "tables/a.json:1: there is no asset Gold", "tables/a.json:1: there is no bundle textures"}));
}

TEST_F(ContentErrors, OnlyWhatChangedIsMadeAnew) {
    const std::map<std::string, std::string> files{{"texts/a.json", "{\"1\": \"one\"}"},
                                                   {"atlas/icons/a.json", R"({"a": "M0 0H9V9z"})"},
                                                   {"materials/ui.json", R"({"icons_material": {}})"},
                                                   {"agreements/ToS_en.txt", "Be kind"}};
    EXPECT_TRUE(Pack(files).changed);
    EXPECT_FALSE(tools::Pack(content, out).changed);
    const auto served = fs::last_write_time(out / "files/agreements/ToS_en.txt");
    engine::WriteFile(content / "texts/a.json", "{\"1\": \"two\"}");
    EXPECT_TRUE(tools::Pack(content, out).changed);
    EXPECT_EQ(fs::last_write_time(out / "files/agreements/ToS_en.txt"), served);

    // A full disk, or a lost power supply.
    const std::string host = engine::ReadFile(out / "host.json").value();
    fs::resize_file(out / "host.json", 9);
    for (const auto& made : fs::directory_iterator(out / "made")) fs::resize_file(made, 40);
    EXPECT_TRUE(tools::Pack(content, out).changed);
    EXPECT_EQ(engine::ReadFile(out / "host.json"), host);

    fs::remove(content / "agreements/ToS_en.txt");
    tools::Pack(content, out);
    EXPECT_FALSE(fs::exists(out / "files/agreements/ToS_en.txt"));
}
