#include "tools/tour.h"

#include <gtest/gtest.h>

#include "engine/application/application.h"
#include "engine/application/program.h"
#include "engine/core/process_state.h"

TEST(Tour, AnotherPlayerGetsAStepAsItIsWritten) {
    tools::TourStep step;
    step.drag = {-40, 7.5f}, step.mouse = {300, 0}, step.turns = {0, 90};
    step.thumbs = {{"stick", {0, 60}}};
    const auto theirs = engine::FromJson<tools::TourStep>(engine::ToJson(step));
    EXPECT_TRUE(theirs.drag == step.drag && theirs.mouse == step.mouse && theirs.turns == step.turns);
    EXPECT_EQ(theirs.thumbs.at(0).drag, step.thumbs[0].drag);
}

// What players of a slow machine or on a bad line see in the log fails no step; no fault hides behind such
// words.
TEST(Tour, NewsAndBrokenLinesAreNoFaults) {
    const struct {
        bool isFault;
        const char* line;
    } cases[] = {
        {false, "[Info] @ lobby : 120 - is open"},
        {false, "connection to http://127.0.0.1:8400/hub ended: end of file"},
        {false, "http://127.0.0.1:8400/config.json didn't answer: Connection refused"},
        {false, "error: [Info] not fetched: config.json 0 Connection refused"},
        {false, "error: [Info] Hub Name : LobbyHub error : connection lost"},
        {true, "error: [Info] not fetched: config.json 404 "},
        {true, "error: [Info] fail code : 2511"},
        {true, "error: [Info] Hub Name : LobbyHub error : there is no such method"},
        {true,
         "NHUDMinimap on ingamehud/map: threw: the connection to http://127.0.0.1:8400/hub ended: why?"},
        {true, "host: something that was due failed: http://127.0.0.1:8400 didn't answer: it"},
    };
    for (const auto& [isFault, line] : cases) EXPECT_EQ(tools::Tour::IsFault(line), isFault) << line;
}

TEST(Tour, AStepFailsThatIsNotReachedOrTellsOfAFault) {
    const auto folder = std::filesystem::path(testing::TempDir()) / "tour";  // pictures of what failed
    std::filesystem::create_directories(folder);
    engine::Application::Instance().frameRate = 1000;
    {
        engine::Program program(
            {.size = {640, 360}, .kind = engine::Window::Headless, .log = [](const std::string&) {}});
        tools::Tour tour(folder);
        tour.program = [&]() -> engine::Program& { return program; };
        tour.print = [](const std::string&) {};
        tools::TourStep reached;
        reached.within = 0.05f, reached.rest = 0, reached.picture = false;
        EXPECT_TRUE(tour.Play(reached));
        for (const auto wish : {&tools::TourStep::until, &tools::TourStep::says, &tools::TourStep::hears,
                                &tools::TourStep::tap, &tools::TourStep::deed, &tools::TourStep::sees}) {
            tools::TourStep step = reached;
            step.*wish = "what nobody has";
            EXPECT_FALSE(tour.Play(step)) << engine::ToJson(step);
        }
        tour.Log("NHUDMinimap on ingamehud/map: threw: why?");
        EXPECT_FALSE(tour.Play(reached));
    }
    engine::ProcessState::ResetAll();
    std::filesystem::remove_all(folder);
}
