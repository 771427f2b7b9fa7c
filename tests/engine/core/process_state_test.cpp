#include "engine/core/process_state.h"

#include <gtest/gtest.h>

using namespace engine;

namespace {

struct Connections {
    int openCount = 0;
};

// Uses another state in its destructor.
struct Request {
    ~Request() { --ProcessState::Get<Connections>().openCount; }
};

struct Settings {
    int volume;  // isn't initialised here, but ProcessState sets it to 0
};

TEST(ProcessState, ResetAllCreatesNewState) {
    ProcessState::Get<Settings>().volume = 3;
    EXPECT_EQ(ProcessState::Get<Settings>().volume, 3);
    ProcessState::ResetAll();
    EXPECT_EQ(ProcessState::Get<Settings>().volume, 0);
}

TEST(ProcessState, ResetAllAlsoResetsStateThatDestructorsUse) {
    ProcessState::Get<Connections>().openCount = 5;
    ProcessState::Get<Request>();
    ProcessState::ResetAll();
    EXPECT_EQ(ProcessState::Get<Connections>().openCount, 0);
}

}  // namespace
