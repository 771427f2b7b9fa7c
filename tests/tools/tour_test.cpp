#include "tools/tour.h"

#include <gtest/gtest.h>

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
    for (const auto& [isFault, line] : cases) EXPECT_EQ(tools::Tour::TellsOfFault(line), isFault) << line;
}
