/*
 * Starts the game on a temporary profile and compares the device's number. One test writes the
 * settings file before it calls Device(), the other lets eight processes race on an empty profile
 * and collects their numbers through a pipe. The parent doesn't call Device() there, so that no
 * child inherits a game that has already been set up.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <set>

#include "app/game_session.h"

namespace {

// All that a guest has to find his account again is his device's number.
struct Guests : testing::Test {
    const std::filesystem::path profile = std::filesystem::temp_directory_path() / "guests";

    ~Guests() override {
        std::filesystem::remove_all(profile);
        engine::ProcessState::ResetAll();
    }
    std::string Device() const {
        FindGame(profile, profile, "");
        return engine::Application::Instance().DeviceId();
    }
};

TEST_F(Guests, OfAnEarlierVersionAreKnownAgain) {
    std::filesystem::create_directories(profile);
    std::ofstream(profile / "settings.json")
        << R"({"USER_LOCALIZING": "1", "deviceId": "a27247392d7b0938", "version": "0"})";
    EXPECT_EQ(Device(), "a27247392d7b0938");
}

TEST_F(Guests, AreTheSameInEveryWindowThatOpensAtOnce) {
    int news[2];
    ASSERT_EQ(pipe(news), 0);
    constexpr int kWindows = 8;
    for (int i = 0; i < kWindows; ++i)
        if (fork() == 0) {
            const std::string device = Device();
            _exit(write(news[1], device.data(), device.size()) < 0);
        }
    std::set<std::string> devices;
    for (int i = 0; i < kWindows; ++i) {
        char device[32];
        wait(nullptr);
        // Writes as small as these are atomic on a pipe, so a read gets one whole number and not
        // parts of two.
        ASSERT_EQ(read(news[0], device, sizeof device), 32);
        devices.insert(std::string(device, sizeof device));
    }
    for (const int end : news) close(end);
    EXPECT_EQ(devices.size(), 1u);
}

}  // namespace
