// Packs small contents that are written for each test, and checks errors and packed files.
#include "tools/pack.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <map>

#include "engine/core/files.h"

namespace fs = std::filesystem;

namespace {

// Writes small source files to a temporary folder, lets the packer turn them into an output
// folder, and compares its report and the packed files with what is expected. The fixture's Pack()
// starts from nothing each time, so that cases can't influence one another. A test that packs
// again over the same output calls tools::Pack itself for the later runs, because Pack() would
// delete what the first run left. Errors keep files from being served, while warnings only appear
// in the report.
struct Packer : testing::Test {
    const fs::path folder = fs::temp_directory_path() / ("packer." + std::to_string(getpid()));
    // Members are initialised in the order of their declaration, so folder has to stay above these
    // two. Both lie inside it, and removing it clears sources and output together.
    const fs::path content = folder / "content", out = folder / "out";

    ~Packer() override { fs::remove_all(folder); }

    // Packs a content that has only these files. The map holds their texts by name.
    tools::PackReport Pack(const std::map<std::string, std::string>& files) {
        // This removes the output as well, so nothing cached by an earlier call is left. A folder
        // that doesn't exist yet is no error for remove_all.
        fs::remove_all(folder);
        engine::WriteFile(content / "tokens.json", R"({"colour": {"paper": "#f6f8f4"}})");
        for (const auto& [name, text] : files) engine::WriteFile(content / name, text);
        return tools::Pack(content, out);
    }
};

TEST_F(Packer, ReportsMistakesWithFileAndLine) {
    const struct {
        // Where two files clash, the message blames the later one by name: with the ID 1 in
        // tables/a.json and tables/b.json, it points to b.json. The packer has to keep to that
        // order.
        std::map<std::string, std::string> files;
        // Only the start of the message. Some cases stop after the position, such as
        // "sounds/ui.json:2: ", and leave the rest of the wording open.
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
        {{{"weapons/a.json", "{\"itemId\": 1110000001,\n\"ofers\": []}"}},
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
        {{{"atlas/icons/a.json", "{\"a\": \"M0 0H9z5\"}"}},
         "atlas/icons/a.json:1: a: a path can't have the command 5"},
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
        // Exactly one error: a mistake must not cause others that merely follow from it. ASSERT
        // ends the test here, because the next check reads errors[0].
        ASSERT_EQ(report.errors.size(), 1u) << mistake;
        EXPECT_EQ(report.errors[0].substr(0, mistake.size()), mistake);
        // Pack() has deleted the output before, so a folder found here was written in spite of the
        // mistake.
        EXPECT_FALSE(fs::exists(out / "files")) << "files with mistakes would be served";
    }
}

// A weapon that is "like" another one gets that one's columns and model.
TEST_F(Packer, MakesTableRowsAndModelsFromAWeaponFile) {
    // Has only a range of its own. The class 7 and the 50 shots per minute in the expected row
    // come from the axe, and so do the model and the icons.
    const std::string adze =
        R"({"itemId": 1110000007, "like": "axe", "name": "Adze", "description": "Short.", "properties": {"Range": 3}})";
    const std::string axe = R"({"itemId": 1110000115, "name": {"en": "Axe"}, "description": "Heavy.",
"model": {"body": {"box": [1, 1, 1]}, "muzzle": [0, 0, 1]}, "properties": {"Class": 7, "Range": 8, "ShotsPerMinute": 50}, "offers": [{"ID": 4, "Price": 9}]})";
    // By name, adze.json comes before axe.json, so "like" must also find a weapon from a later
    // file. Rows in tables differ: there, "like" needs an earlier row.
    const auto report = Pack({{"weapons/axe.json", axe},
                              {"weapons/adze.json", adze},
                              {"weapons/defaults.json", R"({"item": {"BundleName": "models"}})"},
                              {"layouts/parts/world/gv_weapon.json",
                               R"({"children": [{"name": "weapon_root"}, {"name": "gunfire"}]})"},
                              {"layouts/parts/world/pv_weapon.json",
                               R"({"children": [{"name": "weapon_root"}, {"name": "gunfire"}]})"}});
    EXPECT_EQ(report.errors, std::vector<std::string>());
    const std::string missingName = "weapons/axe.json:1: axe has no \"name\" in the language \"br\"";
    EXPECT_EQ(std::ranges::count(report.warnings, missingName), 1);
    const std::string tables = engine::ReadFile(out / "host.json").value_or("");
    // Rows are searched as plain text, so the order of columns and the lack of spaces matter too.
    // The weapon's ID is the item's less 1000000000: 1110000007 becomes 110000007. The second text
    // is a part of the axe's offer.
    for (
        const char* row :
        {R"({"ID":110000007,"Class":7,"KillLogIcon":"kill_axe","HudIcon":"hud_axe","Status_Damage":0,"Status_Speed":50,"Status_Recoil":0,"Status_Accuracy":0,"PVWeaponModel":"pv_axe","GVWeaponModel":"gv_axe","Range":3,"ShotsPerMinute":50})",
         R"("ItemNameID":320230,"ThumbNail":"lobby_axe","Explain":320231,"GetItemCode":1110000115)"})
        EXPECT_NE(tables.find(row), tables.npos) << row;
}

TEST_F(Packer, ReportsMissingReferencesOnce) {
    // The table row has two IDs, yet each thing it lacks is expected only once in the report.
    const auto report = Pack({
        {"tables/a.json",
         R"({"ItemInfoTable": [{"ID": [1, 2], "NameStringID": 7, "LobbyIcon": "Gold", "BundleName": "textures"}]})"},
        {"layouts/ui/a.json",
         "{\n\"UILabelEx\": {\"_stringID\": 8},\n\"Sprite\": {\"name\": \"icon_freinds\"}}"},
    });
    EXPECT_TRUE(report.errors.empty());
    EXPECT_EQ(
        report.warnings,
        (std::vector<std::string>{
            "layouts/ui/a.json:3: there is no icon \"icon_freinds\"",
            "layouts/ui/a.json:2: there is no text 8", "tables/a.json:1: there is no text 7",
            "tables/a.json:1: there is no asset Gold", "tables/a.json:1: there is no bundle textures"}));
}

TEST_F(Packer, WritesOnlyWhatHasChanged) {
    const std::map<std::string, std::string> files{{"texts/a.json", "{\"1\": \"one\"}"},
                                                   {"atlas/icons/a.json", R"({"a": "M0 0H9V9z"})"},
                                                   {"materials/ui.json", R"({"icons_material": {}})"},
                                                   {"agreements/ToS_en.txt", "Be kind"}};
    EXPECT_TRUE(Pack(files).hasPacked);
    // Calls the packer directly, since the fixture's Pack() would delete the output, and there
    // would always be something to do.
    EXPECT_FALSE(tools::Pack(content, out).hasPacked);
    const auto writeTime = fs::last_write_time(out / "files/agreements/ToS_en.txt");
    // The new text is as long as the old one, so the packer can't recognise the change by the
    // file's size.
    engine::WriteFile(content / "texts/a.json", "{\"1\": \"two\"}");
    EXPECT_TRUE(tools::Pack(content, out).hasPacked);
    // Equal contents wouldn't prove anything, as a rewritten file has the same bytes. Only the
    // time shows that it was left alone.
    EXPECT_EQ(fs::last_write_time(out / "files/agreements/ToS_en.txt"), writeTime)
        << "a file was written again although its source hasn't changed";

    // After a full disk or a power cut, packed and cached files may be incomplete. They are made again.
    const std::string tables = engine::ReadFile(out / "host.json").value();
    // The sources stay as they are until the next run, so the packer has to notice the damage from
    // the output itself.
    fs::resize_file(out / "host.json", 9);
    // Sets every cached file to 40 bytes: longer ones are cut off, shorter ones are filled up with
    // zeros.
    for (const auto& cached : fs::directory_iterator(out / "made")) fs::resize_file(cached, 40);
    EXPECT_TRUE(tools::Pack(content, out).hasPacked);
    EXPECT_EQ(engine::ReadFile(out / "host.json"), tables);

    fs::remove(content / "agreements/ToS_en.txt");
    tools::Pack(content, out);
    EXPECT_FALSE(fs::exists(out / "files/agreements/ToS_en.txt")) << "a file without a source is served";
}

}  // namespace
