#include "app/servers.h"

#include <fstream>
#include <future>

#include "tests/client/data/file_server.h"
#include "tests/host/test_host.h"

namespace {

struct SharedServers : TestHost {
    // They have run before, at a place that no test beside this one takes while they are away.
    SharedServers() {
        host.reset();
        std::ofstream(folder / "servers") << "http://127.0.0.1:" << 10000 + getpid() % 20000 << "/";
    }
    std::unique_ptr<Servers> Open(Servers::Kind kind) {
        return std::make_unique<Servers>(folder / "packed", folder, kind);
    }
    static std::string Manifest(const std::string& address) {
        return RawClient::Get(std::stoi(address.substr(address.rfind(':') + 1)), "/Android");
    }
};

TEST_F(SharedServers, StayWhereTheyAreWhenTheirPlayerEndsThem) {
    auto first = Open(Servers::OfAPlayer);
    const auto second = Open(Servers::OfAPlayer);
    second->TakeOver();
    EXPECT_EQ(second->own, nullptr);
    const std::string address = first->address;
    EXPECT_EQ(second->address, address);
    first.reset();
    std::this_thread::sleep_for(std::chrono::milliseconds(600));
    second->TakeOver();
    ASSERT_NE(second->own, nullptr);
    EXPECT_EQ(second->address, address) << "he is connected to it";
    EXPECT_EQ(Manifest(address), "manifest");
    EXPECT_EQ(Open(Servers::OfAPlayer)->address, address) << "newcomers find them";
}

TEST_F(SharedServers, GoOnUntilNobodyElseUsesThem) {
    auto first = Open(Servers::OfAPlayer);
    auto second = Open(Servers::OfAPlayer), third = Open(Servers::OfAPlayer);
    EXPECT_TRUE(first->HaveGuests());
    second.reset();
    EXPECT_TRUE(first->HaveGuests());
    third.reset();
    ASSERT_FALSE(first->HaveGuests());
    auto late = std::async(std::launch::async, [this] { return Open(Servers::OfAPlayer); });
    EXPECT_EQ(late.wait_for(std::chrono::milliseconds(200)), std::future_status::timeout)
        << "they are ending";
    const std::string address = first->address;
    first.reset();
    const auto newcomer = late.get();
    EXPECT_NE(newcomer->own, nullptr);
    EXPECT_EQ(newcomer->address, address);
}

TEST_F(SharedServers, ThatRunAloneComeBackToTheSamePlace) {
    auto alone = Open(Servers::Lasting);
    const std::string address = alone->address;
    const auto player = Open(Servers::OfAPlayer);
    EXPECT_EQ(player->address, address);
    alone.reset();
    player->TakeOver();
    EXPECT_EQ(player->own, nullptr) << "somebody has stopped them on purpose";
    alone = Open(Servers::Lasting);
    ASSERT_NE(alone->own, nullptr);
    EXPECT_EQ(alone->address, address);
}

TEST_F(SharedServers, AreFoundByAllWhoStartAtTheSameMoment) {
    FileServer stranger;  // is where they were
    std::ofstream(folder / "servers") << stranger.Address();
    std::vector<std::future<std::unique_ptr<Servers>>> starting(3);
    for (auto& game : starting)
        game = std::async(std::launch::async, [this] { return Open(Servers::OfAPlayer); });
    std::vector<std::unique_ptr<Servers>> games;
    for (auto& game : starting) games.push_back(game.get());
    for (const auto& game : games) EXPECT_EQ(Manifest(game->address), "manifest");
}

}  // namespace
