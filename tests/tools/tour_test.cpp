/*
 * Checks the steps of an automatic tour through the game, and how the tour decides whether a step
 * has failed. A step has to survive its way through JSON, log lines are sorted into faults and
 * harmless messages, and Play() has to return false if an expected result doesn't appear or a
 * fault was logged. The last test runs a real program without a window, and cleans up global state
 * and files only after the program has ended.
 */
#include "tools/tour.h"

#include <gtest/gtest.h>

#include "engine/application/application.h"
#include "engine/application/program.h"
#include "engine/core/global_objects.h"

using tools::TourStep;

// Steps of other players are sent to their processes as JSON.
TEST(Tour, StepsAreTheSameAfterConversionToJson) {
    TourStep step;
    step.drag = {-40, 7.5f};
    step.mouseMovement = {300, 0};
    step.cameraTurn = {0, 90};
    // A list of named fingers is nested more deeply than the other fields, so it is checked as
    // well.
    step.fingers = {{"stick", {0, 60}}};
    const auto received = engine::FromJson<TourStep>(engine::ToJson(step));
    EXPECT_TRUE(received.drag == step.drag && received.mouseMovement == step.mouseMovement &&
                received.cameraTurn == step.cameraTurn);
    // If the list got lost, at() throws an exception instead of reading past its end.
    EXPECT_EQ(received.fingers.at(0).drag, step.fingers[0].drag);
}

// Slow machines and bad connections cause such log lines, which must not make a step fail. Errors that
// contain the same words must.
TEST(Tour, InformationAndLostConnectionsAreNoErrors) {
    // Many cases come in pairs that differ in one detail. "not fetched" with "0 Connection
    // refused" is harmless, but with 404 the server did answer, and it is a fault. A connection
    // that "ended" is harmless by itself, but a fault after "threw:".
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
    for (const auto& [isFault, line] : cases) EXPECT_EQ(tools::Tour::IsError(line), isFault) << line;
}

TEST(Tour, StepsFailWithoutTheirResultAndAfterErrors) {
    const auto screenshots = std::filesystem::path(testing::TempDir()) / "tour";
    std::filesystem::create_directories(screenshots);
    // At this rate, the timeout of 0.05 seconds below has room for up to 50 frames, where 60
    // frames per second would leave only 3.
    engine::Application::Instance().frameRate = 1000;
    {
        engine::Program program(
            {.size = {640, 360}, .kind = engine::Window::Headless, .log = [](const std::string&) {}});
        tools::Tour tour(screenshots);
        // The tour refers to the program above, which is declared first and therefore destroyed
        // last.
        tour.program = [&]() -> engine::Program& { return program; };
        tour.print = [](const std::string&) {};
        TourStep emptyStep;
        emptyStep.timeout = 0.05f;
        emptyStep.pause = 0;
        emptyStep.screenshot = false;
        // Shows that a step without expectations succeeds, so that each failure below can only
        // come from the one thing that was changed.
        EXPECT_TRUE(tour.Play(emptyStep));
        // These fields are all texts, so one loop can set them through pointers to members. Each
        // round begins with a fresh copy of the empty step and sets a single field.
        for (const auto field : {&TourStep::objectToAppear, &TourStep::textToAppear, &TourStep::soundToHear,
                                 &TourStep::tap, &TourStep::action, &TourStep::conditionToMeet}) {
            TourStep step = emptyStep;
            step.*field = "something that doesn't exist";
            EXPECT_FALSE(tour.Play(step)) << engine::ToJson(step);
        }
        tour.Log("NHUDMinimap on ingamehud/map: threw: why?");
        // The same step succeeded above, so only the logged line can make it fail.
        EXPECT_FALSE(tour.Play(emptyStep)) << "the error in the log was ignored";
    }
    // Runs after the block, when the tour and the program no longer exist and can't use the global
    // objects any more.
    engine::GlobalObjects::ResetAll();
    std::filesystem::remove_all(screenshots);
}
