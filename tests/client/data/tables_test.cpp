// How data tables are read, and what their lookups return.
#include <gtest/gtest.h>

#include "client/data/json_loader.h"
#include "client/data/tables/damage_rules.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_filter.h"
#include "client/items/model/item_manager.h"
#include "client/net/protocol/mode_index.h"
#include "client/player/weapons/weapon_info.h"
#include "engine/core/date.h"
#include "engine/core/global_objects.h"

using namespace QivData;

namespace {

// The tables are global, so they are reset after each test. DamagedTextsLeaveTheOldTable relies on
// this when it expects no map table at its start.
struct Tables : testing::Test {
    ~Tables() override { engine::GlobalObjects::ResetAll(); }
};

// GetItem(5) stops at the first row with that ID, but the third row can still be found by its
// LinkID. The empty entry in "3,,7" is skipped, unlike in SetArrData, where it takes a place.
TEST_F(Tables, LookupsReturnTheFirstMatchingRow) {
    GameData::SetItemInfoTable(
        R"([{"ID":5,"LinkID":110000007,"BuffList":"3,,7"},{"ID":6},{"ID":5,"LinkID":1}])");
    const auto* items = GameData::getItemInfoTable();
    EXPECT_EQ(items->GetItem(5)->LinkID, 110000007);
    EXPECT_EQ(items->GetItemByLinkID(1)->ID, 5);
    EXPECT_EQ(items->GetItem(7), nullptr);
    EXPECT_EQ(items->GetBuffIDs(5), (std::vector<int>{3, 7}));
    EXPECT_EQ(Table::GetCode(5), Table::eItemCode::weapon);
    EXPECT_EQ(Table::GetCode(7), Table::eItemCode::none);
}

// The vest absorbs 25 percent of 40, which is 10, so 30 get through. This costs 20 armour for a
// bullet and 60 for a knife. An explosion does its full damage and costs no armour. With no armour
// left, or no costume, nothing is absorbed and the armour value stays as it was.
TEST_F(Tables, ArmourAbsorbsBulletsIsWornDownByKnivesAndIgnoredByExplosions) {
    using enum DamageRules::AttackKind;
    CostumeTable::Info vest;
    vest.FuncType = static_cast<int>(ItemFuncType::ReduceDamageByShiled);
    vest.FuncValue = 25;  // percent of the damage that it absorbs
    constexpr double kDamage = 40;
    const struct {
        const CostumeTable::Info* costume;
        int armour;
        DamageRules::AttackKind kind;
        double expectedDamage;
        int expectedArmour;
    } cases[] = {{&vest, 100, Bullet, 30, 80},
                 {&vest, 100, Melee, 30, 40},
                 {&vest, 100, Explosion, 40, 100},
                 {&vest, 0, Bullet, 40, 0},
                 {nullptr, 100, Bullet, 40, 100}};
    for (const auto& [costume, armour, kind, expectedDamage, expectedArmour] : cases) {
        const auto result = DamageRules::ApplyArmour(costume, armour, kind, kDamage);
        EXPECT_EQ(result.damage, expectedDamage) << "attack kind " << static_cast<int>(kind);
        EXPECT_EQ(result.armour, expectedArmour) << "attack kind " << static_cast<int>(kind);
    }
}

TEST_F(Tables, DamagedTextsLeaveTheOldTable) {
    EXPECT_EQ(GameData::getMapInfoTable(), nullptr);
    GameData::SetMapInfoTable(R"([{"ID":1,"MapData":"depot"}])");
    // In turn: no text, no JSON, an object instead of an array, a missing bracket, a second row
    // that isn't an object, and an ID too large for 32 bits. Some begin with a valid row, so the
    // old table may be replaced only after the whole text has been read.
    for (const char* damaged :
         {"", "<html>", "{}", "[{\"ID\":2}", "[{\"ID\":2},7]", "[{\"ID\":99999999999}]"})
        EXPECT_THROW(GameData::SetMapInfoTable(damaged), engine::JsonError) << damaged;
    EXPECT_EQ(GameData::getMapInfoTable()->GetItem(1)->MapData, "depot");
    try {
        // The message counts rows from 1: the damaged row is the second, although its ID is 3.
        GameData::SetMapInfoTable(R"([{"ID":2},{"ID":3,"Use":"yes"}])");
    } catch (const engine::JsonError& error) {
        EXPECT_STREQ(error.what(), "MapInfoTable: row 2: Use: not a bool");
    }
}

// Here the last row with an index wins, unlike in the lookups of items. Index 6 has a row, but its
// empty text is reported as not found.
TEST_F(Tables, TheLastTextOfAnIdCounts) {
    GameData::SetStringInfoTable(
        R"([{"Index":5,"Value":"a"},{"Index":6,"Value":""},{"Index":5,"Value":"b"}])");
    const auto* texts = GameData::getStringInfoTable();
    EXPECT_EQ(texts->GetItem(5), "b");
    EXPECT_EQ(texts->GetItem(6), "Not found string index. 6");
    // The starting value shows that a failed lookup doesn't touch the caller's text.
    std::string text = "unchanged";
    EXPECT_FALSE(texts->GetItem(7, text));
    EXPECT_EQ(text, "unchanged");
}

// "x" and "a" stand in three rows each, and the first one counts: the hash is "1", not "2", and
// "a" lies in "x", not in "y".
TEST_F(Tables, AssetsAndBundlesAreFoundByName) {
    GameData::SetDataInfoTable(R"([{"Name":"a","QivABData":"x","Manifest":"1"},{"Name":"b","QivABData":"x"},
                                   {"Name":"a","QivABData":"x","Manifest":"2"},{"Name":"a","QivABData":"y"}])");
    const auto* resources = GameData::getResourcesTable();
    EXPECT_EQ(resources->GetBundleData("x")->Manifest, "1");
    EXPECT_EQ(resources->GetBundleData("z"), nullptr);
    EXPECT_EQ(resources->GetData("a")->QivABData, "x");
    EXPECT_EQ(resources->GetData("c"), nullptr);
}

// 200 stays before 100, so the IDs aren't sorted by value.
TEST_F(Tables, FixedItemIdsAreInTheOrderOfTheTable) {
    GameData::SetFixedItemTable(R"([{"Index":0,"ItemID":200},{"Index":1,"ItemID":100}])");
    EXPECT_EQ(ItemManager::fixedItemIds(), (std::vector<int>{200, 100}));
}

// The last argument is the number of items with the bonus: the second offer gives 10 + 2 = 12, so
// 12 finds it and 10 finds nothing. Both offers have the product ID "gold.1", though in the fields
// of different stores, and the first row is returned.
TEST_F(Tables, OffersAreFoundByTheirItemAndProductId) {
    GameData::SetShopItemTable(R"([
        {"ID":1,"GetItemCode":500,"Hour":24,"GetItemCount":1,"ItemGroup":3,"InAppIDOnestore":"gold.1"},
        {"ID":2,"GetItemCode":500,"GetItemCount":10,"BonusGetItemCount":2,"ItemGroup":3,
         "InAppIDGoogleplay":"gold.1"}])");
    const auto* shop = GameData::getShopInfoTabel();
    EXPECT_EQ(shop->GetItemByGetItemCode(500)->ID, 1);
    EXPECT_EQ(shop->GetItemByGetItemCode(500, 0, 12)->ID, 2);
    EXPECT_EQ(shop->GetItemByGetItemCode(500, 0, 10), nullptr);
    EXPECT_EQ(shop->GetItemByGetProducId("gold.1")->ID, 1);
    EXPECT_EQ(shop->GetSameGroupItems(3).size(), 2u);
}

TEST_F(Tables, OffersAreOnSaleBetweenTheirTwoDates) {
    // One date has a space before the time and the other a comma, and both forms must be read.
    const std::string past = "2020-01-01 00:00:00", future = "2099-01-01,00:00:00";
    // A fixed current time makes the result independent of the day on which the test runs.
    const auto isOnSale = [now = *engine::Date::FromParts(2026, 3, 4)](const std::string& start,
                                                                       const std::string& end) {
        ShopItemInfo::Info offer;
        offer.SellStartDay = start;
        offer.SellEndDay = end;
        return offer.IsOnSale(now);
    };
    EXPECT_TRUE(isOnSale(past, future));
    // In turn: not begun yet, already over, an unreadable start and an empty end. A date that
    // can't be read takes the offer off sale instead of leaving that side open.
    for (const auto& [start, end] : {std::pair(future, future), {past, past}, {"soon", future}, {past, ""}})
        EXPECT_FALSE(isOnSale(start, end)) << start << " to " << end;
}

// An offer leads to its package in two steps: offer 4 gives item 70, whose LinkID is the package
// 180000002. This needs both other tables, so the lookup returns null until they are loaded.
TEST_F(Tables, PackagesAreFoundThroughItemsAndOffers) {
    GameData::SetPackageInfoTable(
        R"([{"ID":180000001,"PackageGroup":2,"GetLevel":30,"GetItemCode1":7,"Hour2":5},
        {"ID":180000002,"PackageGroup":2,"GetLevel":10,"Count10":9},{"ID":180000003,"PackageGroup":2,"GetLevel":20}])");
    const auto* packages = GameData::getPackageInfoTable();
    EXPECT_EQ(packages->GetPackageInfoByShopID(4), nullptr);  // the other tables aren't loaded yet
    GameData::SetItemInfoTable(R"([{"ID":70,"LinkID":180000002}])");
    GameData::SetShopItemTable(R"([{"ID":4,"GetItemCode":70}])");
    // The head of a group is the package with the lowest GetLevel: 10 in the second row, against
    // 30 and 20.
    EXPECT_EQ(packages->GetPackageHeadByPackageGroup(2)->ID, 180000002);
    EXPECT_EQ(packages->GetPackageHeadByPackageGroup(3), nullptr);
    // The lists have ten places, with zeros for fields that the row omits. Fields are numbered
    // from 1 but places from 0, so Hour2 is at [1] and Count10 at [9]. An unknown package gives an
    // empty list, not ten zeros.
    EXPECT_EQ(packages->GetItemCodes(180000001), (std::vector<int>{7, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
    EXPECT_EQ(packages->GetItemHours(180000001)[1], 5);
    EXPECT_EQ(packages->GetItemCounts(180000002)[9], 9);
    EXPECT_TRUE(packages->GetItemCodes(1).empty());
    EXPECT_EQ(packages->GetPackageShopInfo(180000002)->ID, 4);
    EXPECT_EQ(packages->GetPackageInfoByShopID(4)->ID, 180000002);
}

// Max_Value is the first value that no longer belongs to the level: 99 is still level 1, and 100
// is level 2. At 250 the last level ends, so callers have to expect null there.
TEST_F(Tables, EachLevelBeginsWhereThePreviousOneEnds) {
    GameData::SetExpInfoTable(R"([{"Level":1,"Max_Value":100},{"Level":2,"Max_Value":250}])");
    const auto* levels = GameData::getExpInfoTable();
    EXPECT_EQ(levels->GetItem(0)->Level, 1);
    EXPECT_EQ(levels->GetItem(99)->Level, 1);
    EXPECT_EQ(levels->GetItem(100)->Level, 2);
    EXPECT_EQ(levels->GetItem(250), nullptr);
}

// Spawn points are numbered from 1 to 40, like the fields. A point outside this range and an
// unknown ID both give 0.
TEST_F(Tables, WeaponsAreFoundBySpawnPoint) {
    GameData::SetWeaponSpawnNumTable(R"([{"ID":3,"SpawnNum1":11,"SpawnNum40":44}])");
    const auto* spawnPoints = GameData::getWeaponSpawnNumTable();
    EXPECT_EQ(spawnPoints->GetInfo(3, 1), 11);
    EXPECT_EQ(spawnPoints->GetInfo(3, 40), 44);
    for (const int invalidPoint : {0, 41, -1}) EXPECT_EQ(spawnPoints->GetInfo(3, invalidPoint), 0);
    EXPECT_EQ(spawnPoints->GetInfo(4, 1), 0);
}

// The position in the list decides which voice an entry is for. A voice that the list doesn't
// supply gives an empty text, and so do character 2, which has no list, and character 3, which has
// no row.
TEST_F(Tables, VoicesAreFoundInTheCharactersSoundList) {
    using enum CharacterInfoTable::VoiceType;
    GameData::SetCharacterInfoTable(R"([{"ID":1,"soundlist":"kill,locate,,mg"},{"ID":2}])");
    const auto* characters = GameData::getCharacterInfotable();
    EXPECT_EQ(characters->GetVoice(1, LocateEnemy), "locate");
    EXPECT_EQ(characters->GetVoice(1, EnemyMachinegun), "mg");
    for (const auto missingVoice : {Reload, EnemySniper, Max})
        EXPECT_EQ(characters->GetVoice(1, missingVoice), "");
    EXPECT_EQ(characters->GetVoice(2, KillEnemy), "");
    EXPECT_EQ(characters->GetVoice(3, KillEnemy), "");
}

// Both rows belong to wave 1. The first has fewer counts than monsters, and "x" isn't a number, so
// the result has two monsters although the rows list four entries.
TEST_F(Tables, WavesListMonstersWithTheirCounts) {
    GameData::SetZombieWaveInfoTable(R"([{"Index":1,"MobList":"3,4","Counts":"2"},
                                         {"Index":1,"MobList":"x,4","Counts":"1,2"}])");
    const auto mobs = GameData::getZombieWaveInfoTable()->GetSpawnList(1);
    // A wrong size ends the test here, before the lines below could read past the end.
    ASSERT_EQ(mobs.size(), 2u);
    EXPECT_EQ(mobs[0].MobID, 3);
    EXPECT_EQ(mobs[0].MobCount, 2);
    EXPECT_EQ(mobs[1].MobID, 4);
    EXPECT_EQ(mobs[1].MobCount, 2);
}

// Case is ignored, also for É, and the longest word counts: "abc" is masked whole although "ab"
// matches too. A bar stands for the edge of a word, and a digit or a capital after a small letter
// is enough for one: "Put2" and "inPut" are masked, "computer" and "puts" aren't. "|um" needs an
// edge just in front, so it matches in "umber". The entry " " has no effect, or spaces would turn
// into stars.
TEST_F(Tables, BannedWordsAreMasked) {
    GameData::SetSlangChatTable(R"([{"Text":"ab"},{"Text":"ABC"},{"Text":" "},{"Text":"né"},
                                    {"Text":"|put|"},{"Text":"|um"}])");
    const auto& filter = TextFilter::SlangFilter::Instance();
    // Stars are counted by characters, not bytes: "NÉ" takes three bytes in UTF-8, but gets two
    // stars.
    const std::pair<const char*, const char*> messages[] = {
        // as written, and as shown
        {"xabcx", "x***x"},
        {"xAbaB", "x****"},
        {"hello", "hello"},
        {"", ""},
        {"😀NÉ!", "😀**!"},
        {"Put2 inPut, computer puts", "***2 in***, computer puts"},
        {"umber, album", "**ber, album"}};
    for (const auto& [written, shown] : messages) EXPECT_EQ(filter.ChatFiltering(written), shown);
}

TEST_F(Tables, NamesConsistOfLettersAndDigits) {
    GameData::SetSlangNameTable(R"([{"Text":"admin"}])");
    auto& filter = TextFilter::SlangFilter::Instance();
    for (const char* name : {"Ab1", "가나", "Élan"}) EXPECT_TRUE(filter.IsVaildWord(name)) << name;
    // "xAdMiNx" has nothing but letters, and is rejected for the banned word inside it.
    for (const char* name : {"", " ", "a b", "a_b", "a.b", "xAdMiNx", "𠀀𠀀"})
        EXPECT_FALSE(filter.IsVaildWord(name)) << name;

    // This check differs from IsVaildWord, which accepts "가나". Its accepted ranges can be
    // extended: "𠀀" is U+20000, the first character of the range added below.
    EXPECT_FALSE(filter.HasUnvalidatedCharacters("Ab1"));
    EXPECT_TRUE(filter.HasUnvalidatedCharacters("가나"));
    EXPECT_TRUE(filter.HasUnvalidatedCharacters("𠀀"));
    filter.AddValidateDataRange(0x20000, 0x2A6DF);
    EXPECT_FALSE(filter.HasUnvalidatedCharacters("𠀀"));

    // This counts neither bytes nor characters: "가" counts as 2 and "a" as 1, while the two
    // together take four bytes.
    EXPECT_EQ(filter.GetStringLength("abcd"), 4);
    EXPECT_EQ(filter.GetStringLength("가a"), 3);
}

TEST_F(Tables, ModesBelongToASettingCategory) {
    using enum eModeSettingCategory;
    EXPECT_EQ(MapInfoTable::RootObject::GetModeSetCategory(ModeIndex_Eliminate), Category_TM);
    EXPECT_EQ(MapInfoTable::RootObject::GetModeSetCategory(ModeIndex_Training), Category_AI);
}

TEST(JsonLoader, WordsSetTheFlagsOfWeaponAbilities) {
    tGunAttributeChunk gun;
    JsonLoader::SetGunAttributeType(gun, "repeatfire,unknown", "", "Fullzoom", "hasprereload,haspostreload");
    // eSingleFire is set although no word names it, and "unknown" is ignored.
    EXPECT_EQ(gun.iLeftClickAttr, GUN_LEFTCLICK::eSingleFire | GUN_LEFTCLICK::eRepeatFire);
    EXPECT_EQ(gun.iRightClickAttr, 0);
    EXPECT_EQ(gun.iZoomAttr, GUN_ZOOM::eNoZoom);  // the table's word is "fullzoom"
    // Of the two reload words, just the first has an effect here, while "halfreloadnoimage" below
    // sets both flags by itself.
    EXPECT_EQ(gun.iReloadAttr, GUN_RELOAD::eHasPreReload);
    JsonLoader::SetGunAttributeType(gun, "", "zoommode", "", "halfreloadnoimage");
    EXPECT_EQ(gun.iRightClickAttr, GUN_RIGHTCLICK::eZoomMode);
    EXPECT_EQ(gun.iReloadAttr, GUN_RELOAD::eHasPreReload | GUN_RELOAD::eHasPostReload);
    tKnifeAttributeChunk knife;
    // The comma at the end of the second list does no harm.
    JsonLoader::SetKnifeAttributeType(knife, "knifethrowingattack", "knifechargeattack,");
    EXPECT_EQ(knife.iLeftClickAttr, KNIFE_LEFTCLICK::eKnifeThrowingAttack);
    EXPECT_EQ(knife.iRightClickAttr, KNIFE_RIGHTCLICK::eKnifeChargeAttack);
}

TEST(JsonLoader, CommaListsFillArrays) {
    std::array<float, 2> pair{9, 9};
    EXPECT_TRUE(JsonLoader::SetArrData(" 0.5,1.5 ", pair));
    EXPECT_EQ(pair, (std::array{0.5f, 1.5f}));
    // The empty entry becomes 0, and "2" is dropped because the array has no third place.
    EXPECT_TRUE(JsonLoader::SetArrData("1,,2", pair));  // the empty entry counts
    EXPECT_EQ(pair, (std::array{1.0f, 0.0f}));
    // A blank text returns false but still clears the array.
    EXPECT_FALSE(JsonLoader::SetArrData("  ", pair));
    EXPECT_EQ(pair, (std::array{0.0f, 0.0f}));
    std::array<std::uint8_t, 3> bytes;
    // 999 is limited to 255 instead of wrapping around to 231, and "x" becomes 0.
    EXPECT_TRUE(JsonLoader::SetArrData("7,999,x", bytes));
    EXPECT_EQ(bytes, (std::array<std::uint8_t, 3>{7, 255, 0}));

    std::array<std::array<float, 2>, 2> grid{};
    // With `false` the pair fills row 1 with 1 and 2. With `true` the next call fills column 0
    // with 3 and 4, where the 4 replaces the 1. The remaining 0 comes from the grid's
    // initialization.
    JsonLoader::SetTwoArrLineData(pair = {1, 2}, grid, 1, false);
    JsonLoader::SetTwoArrLineData(pair = {3, 4}, grid, 0, true);
    EXPECT_EQ(grid, (std::array<std::array<float, 2>, 2>{{{3, 0}, {4, 2}}}));
}

}  // namespace
