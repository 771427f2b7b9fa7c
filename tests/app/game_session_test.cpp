/*
 * Checks which device id a game reports at its start. An id in an existing settings file has to
 * survive, and processes that start together on an empty profile have to agree on one. The
 * fixture's destructor deletes the shared folder, so that no stored id reaches the next test.
 */
#include "app/game_session.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <set>

namespace {

// A guest's account only belongs to a device id. Whoever loses the id has lost the account.
struct GuestDeviceId : testing::Test {
    const std::filesystem::path profile = std::filesystem::temp_directory_path() / "guests";

    ~GuestDeviceId() override {
        std::filesystem::remove_all(profile);
        engine::GlobalObjects::ResetAll();
    }
    std::string StartGame() const {
        ConfigureGame(profile, profile, "");
        return engine::Application::Instance().DeviceId();
    }
};

TEST_F(GuestDeviceId, IsReadFromTheSettingsOfAnEarlierVersion) {
    std::filesystem::create_directories(profile);
    std::ofstream(profile / "settings.json")
        << R"({"USER_LOCALIZING": "1", "deviceId": "a27247392d7b0938", "version": "0"})";
    EXPECT_EQ(StartGame(), "a27247392d7b0938");
}

TEST_F(GuestDeviceId, IsTheSameInWindowsThatOpenAtOnce) {
    constexpr int kWindows = 8, kIdLength = 32;
    int pipe[2];  // the ends to read from and to write to
    ASSERT_EQ(::pipe(pipe), 0);
    for (int i = 0; i < kWindows; ++i)
        if (fork() == 0) {
            const std::string id = StartGame();
            // _exit() ends the child without running destructors, so that it neither deletes the
            // profile that the other windows still use nor goes on with the tests.
            _exit(write(pipe[1], id.data(), id.size()) < 0);
        }
    std::set<std::string> ids;
    for (int i = 0; i < kWindows; ++i) {
        char id[kIdLength];
        wait(nullptr);
        ASSERT_EQ(read(pipe[0], id, sizeof id), kIdLength);
        ids.insert(std::string(id, sizeof id));
    }
    for (const int end : pipe) close(end);
    EXPECT_EQ(ids.size(), 1u);
}

}  // namespace
