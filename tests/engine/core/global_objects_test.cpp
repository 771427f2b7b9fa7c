#include <gtest/gtest.h>

#include "engine/core/global_objects.h"

using namespace engine;

namespace {

struct Connections {
    int openCount = 0;
};

// Uses another state in its destructor.
struct Request {
    ~Request() { --GlobalObjects::Get<Connections>().openCount; }
};

struct Settings {
    int volume;  // isn't initialised here, but GlobalObjects sets it to 0
};

TEST(GlobalObjects, ResetAllCreatesNewState) {
    GlobalObjects::Get<Settings>().volume = 3;
    EXPECT_EQ(GlobalObjects::Get<Settings>().volume, 3);
    GlobalObjects::ResetAll();
    EXPECT_EQ(GlobalObjects::Get<Settings>().volume, 0);
}

TEST(GlobalObjects, ResetAllAlsoResetsStateThatDestructorsUse) {
    GlobalObjects::Get<Connections>().openCount = 5;
    GlobalObjects::Get<Request>();
    GlobalObjects::ResetAll();
    EXPECT_EQ(GlobalObjects::Get<Connections>().openCount, 0);
}

}  // namespace
