// The servers as a program starts them: packed files, the configuration and the port.
#include "host/host.h"

#include <gtest/gtest.h>

#include <fstream>

#include "engine/core/global_objects.h"
#include "engine/net/http.h"
#include "engine/scene/world.h"

namespace fs = std::filesystem;
using namespace engine;

namespace {

// Starts a real host on a small folder of packed files and fetches from it through the engine's
// own HTTP client. Get runs frames of the world until the callback has stored an answer, which is
// why the fixture is an Object itself. Any line that the world logs fails the test.
struct HostTest : testing::Test, Object {
    const fs::path folder = fs::path(testing::TempDir()) / "host_test";
    World world{[](const std::string& line) { ADD_FAILURE() << line; }};

    HostTest() {
        fs::remove_all(folder);
        fs::create_directories(folder / "packed/files/json");
        std::ofstream(folder / "packed/files/json/ShopTable_Client.json") << "sealed";
        std::ofstream(folder / "packed/host.json") << "{}";
    }
    ~HostTest() override {
        GlobalObjects::ResetAll();
        fs::remove_all(folder);
    }
    HttpResponse Get(const std::string& url) {
        std::optional<HttpResponse> answer;
        Http::Get({.url = url}, {this, [&](const HttpResponse& response) { answer = response; }});
        // Waits for at least ten seconds in the worst case. Without an answer an empty response is
        // returned, so the caller's expectation fails instead of the test hanging.
        for (int i = 0; i < 10'000 && !answer; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            world.RunFrame(world.clock.realTime + 0.001);
        }
        return answer.value_or(HttpResponse{});
    }
};

TEST_F(HostTest, ServesPackedFilesAndItsConfiguration) {
    host::Host host({.packedContent = folder / "packed", .dataFolder = folder / "data"});
    EXPECT_EQ(Get(host.Address() + "json/ShopTable_Client.json?version=1").body, "sealed");
    // The file lies beside the folder "files" and not in it, so it must not be served.
    EXPECT_EQ(Get(host.Address() + "host.json").status, 404);
    const std::string config = Get(host.Address() + "config.json").body;
    EXPECT_NE(config.find("\"Host\":\"" + host.Address() + "hub\""), config.npos) << config;
    // A second host on the same port has to fail. Scheme, host and colon take 7 + 9 + 1 = 17
    // characters, and stoi stops at the slash after the port.
    EXPECT_THROW(host::Host({.packedContent = folder / "packed",
                             .dataFolder = folder / "data",
                             .port = static_cast<unsigned short>(std::stoi(host.Address().substr(17)))}),
                 std::exception);
}

}  // namespace
