/*
 * Checks how experience and counters become levels, percentages and texts, first on the functions
 * of Profile and then on the page. The tests set the table of levels and the server's answer
 * before they open the page, which reads both. The last test puts the record's data straight into
 * Profile and needs no server answer.
 */
#include "client/social/profile/profile.h"

#include "client/social/profile/profile_ui.h"
#include "tests/client/social/social_fixtures.h"

using namespace engine;
using QivData::GameData;

namespace {

struct ProfilePage : SocialTest {};

TEST_F(ProfilePage, PercentagesAndLevelsStayWithinTheirLimits) {
    // Rates are rounded to one decimal and not cut off: 2 of 3 is 66.7. A total of 0 gives 0 in
    // place of a division by zero.
    EXPECT_FLOAT_EQ(Profile::CalculationRate(1, 3), 33.3f);
    EXPECT_FLOAT_EQ(Profile::CalculationRate(2, 3), 66.7f);
    EXPECT_EQ(Profile::CalculationRate(5, 0), 0);

    GameData::SetExpInfoTable(
        R"([{"Level":4,"Value":500,"Max_Value":1000},{"Level":5,"Value":500,"Max_Value":1500}])");
    struct Case {
        int totalExperience, level, experienceInLevel;
        float percentage;
    };
    // Level 5 begins at 1500 - 500 = 1000, so 1250 is 250 of 500, or 50%. Exactly 1000 already
    // counts as level 5, and more than the table holds stays at its last level with 100%.
    for (const Case& testCase : {Case{1250, 5, 250, 50}, Case{1000, 5, 0, 0}, Case{99'999, 5, 500, 100}}) {
        int level, experienceInLevel, neededExperience;
        float percentage;
        Profile::GetValues(testCase.totalExperience, level, experienceInLevel, neededExperience, percentage);
        EXPECT_EQ(level, testCase.level);
        EXPECT_EQ(experienceInLevel, testCase.experienceInLevel);
        EXPECT_EQ(neededExperience, 500);
        EXPECT_EQ(percentage, testCase.percentage);
    }
}

TEST_F(ProfilePage, TheHighestLevelHasAFullBar) {
    // With a Value of 0 there is nothing left to reach. CalculationRate would give 0 for that, so
    // the full bar needs a case of its own.
    GameData::SetExpInfoTable(R"([{"Level":10,"Value":0,"Max_Value":1000000}])");
    servers.answers["FUNC_ANS_USER_PROFILE"] = R"({"RS":0,"userlog":{"UKey":"me","userbaselog":[61500]}})";
    OpenPage<ProfileUI>("ui_lobby/profile_new");
    EXPECT_NE(TextOf("record/experience").find("110326"), std::string::npos) << TextOf("record/experience");
    EXPECT_EQ(stage.world.Find<ProfileUIRecord>()->ExperienceValueBar->value, 1);
}

TEST_F(ProfilePage, ShowsTheCountersOfTheServer) {
    GameData::SetExpInfoTable(R"([{"Level":5,"Value":500,"Max_Value":1500}])");
    // The log starts with experience, wins and losses: 30 + 10 are 40 matches, and 30 of 40 are
    // 75%. The last number, 125, fits minutes, of which whole hours are shown.
    servers.answers["FUNC_ANS_USER_PROFILE"] = R"({"RS":0,"userlog":{"UKey":"me","NN":"Heron_7",
        "userbaselog":[1250,30,10,0,0,0,0,7,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,125],"userweaponlog":[1,3]}})";
    OpenPage<ProfileUI>("ui_lobby/profile_new");
    EXPECT_EQ(TextOf("record/experience"), "250 / 500 (50%)");
    EXPECT_EQ(TextOf("overall/value"), "40 matches / 30 won / 10 lost (75%)");
    EXPECT_EQ(TextOf("time/value"), "2 h");
    const auto weapons = FindObject("weapons")->FindAllInDescendants<ProfileRecordLabel>();
    EXPECT_EQ(weapons[1]->Record->text, "1 / 3 (33.3%)");
    EXPECT_EQ(weapons[1]->Subject->left.offset - weapons[0]->Subject->left.offset, 20);
    stage.TakeLog();
}

// Some lines are indented.
TEST_F(ProfilePage, ALayoutWithASingleLineIsFilledWithCopiesOfIt) {
    // The data must be there before Init, which fills the lines from it.
    Profile::sData().GetAllocation("other").userweaponlog = {1, 3};
    const auto record = LoadLayout("look/record")->FindDescendant("record")->Get<ProfileUIRecord>();
    record->Init("other");
    stage.RunFrames(2);
    const auto groups = record->Owner().FindAllInDescendants<ProfileRecordSub>();
    ASSERT_EQ(groups.size(), 5u);
    const auto lines = groups[3]->Owner().FindAllInDescendants<ProfileRecordLabel>();
    ASSERT_EQ(lines.size(), 9u);
    EXPECT_EQ(lines[1]->Record->text, "1 / 3 (33.3%)");
    EXPECT_EQ(lines[1]->Subject->left.offset - lines[0]->Subject->left.offset, 20);
    // Copies have to be placed below each other. A smaller y is lower on the screen.
    EXPECT_LT(lines[8]->Owner().WorldPose().position.y, lines[1]->Owner().WorldPose().position.y - 200);
    stage.TakeLog();
}

}  // namespace
