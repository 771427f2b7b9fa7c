/*
 * Runs several Servers objects on one data folder, as separate games would, and checks which of
 * them hosts and under which address. The folder's "servers" file carries the address over from an
 * earlier run, and localServers is null in an object that uses the servers of another. Once the
 * hosting object is destroyed, a remaining game may take over or a new one may start, depending on
 * the lifetime.
 */
#include "app/servers.h"

#include <fstream>
#include <future>

#include "tests/client/data/file_server.h"
#include "tests/host/test_host.h"

namespace {

// Several programs on one data folder.
struct SharedServers : TestHost {
    // Writes an address of an earlier run. Its port belongs to this test alone, because the servers have to
    // get it back after they were closed.
    SharedServers() {
        host.reset();
        // Gives a port from 10000 to 29999, for example 15678 for process 45678. Linux by default
        // takes the ports of outgoing connections from 32768 on, so they don't collide with this
        // one.
        const int port = 10000 + getpid() % 20000;
        std::ofstream(folder / "servers") << "http://127.0.0.1:" << port << "/";
    }
    std::unique_ptr<Servers> Start(Servers::Lifetime lifetime = Servers::UntilLastGameEnds) {
        return std::make_unique<Servers>(folder / "packed", folder, lifetime);
    }
    static std::string RequestManifest(const std::string& address) {
        // std::stoi() stops at the slash behind the port.
        return RawClient::Get(std::stoi(address.substr(address.rfind(':') + 1)), "/Android");
    }
};

TEST_F(SharedServers, KeepTheirAddressWhenAnotherProgramTakesOver) {
    auto first = Start();
    const auto second = Start();
    second->TakeOverIfAbandoned();
    EXPECT_EQ(second->localServers, nullptr);
    const std::string address = first->address;
    EXPECT_EQ(second->address, address);
    first.reset();
    std::this_thread::sleep_for(std::chrono::milliseconds(600));  // games check every 500 ms
    second->TakeOverIfAbandoned();
    ASSERT_NE(second->localServers, nullptr);
    EXPECT_EQ(second->address, address) << "the second game can't reconnect";
    EXPECT_EQ(RequestManifest(address), "manifest");
    EXPECT_EQ(Start()->address, address) << "a new game doesn't find the servers";
}

TEST_F(SharedServers, EndWhenNoOtherGameUsesThem) {
    auto first = Start();
    auto second = Start(), third = Start();
    EXPECT_TRUE(first->HasOtherGames());
    second.reset();
    EXPECT_TRUE(first->HasOtherGames());
    third.reset();
    ASSERT_FALSE(first->HasOtherGames());
    auto starting = std::async(std::launch::async, [this] { return Start(); });
    // This has to be an EXPECT: returning here would destroy `starting` before `first`, and the
    // future's destructor would wait for a Start() that itself waits for `first` to end.
    EXPECT_EQ(starting.wait_for(std::chrono::milliseconds(200)), std::future_status::timeout)
        << "a new game uses servers that are about to end";
    const std::string address = first->address;
    first.reset();
    const auto newGame = starting.get();
    EXPECT_NE(newGame->localServers, nullptr);
    EXPECT_EQ(newGame->address, address);
}

TEST_F(SharedServers, AreNotTakenOverIfTheyArePermanent) {
    auto permanent = Start(Servers::Permanent);
    const std::string address = permanent->address;
    const auto game = Start();
    EXPECT_EQ(game->address, address);
    permanent.reset();
    game->TakeOverIfAbandoned();
    EXPECT_EQ(game->localServers, nullptr) << "somebody has stopped the servers on purpose";
    permanent = Start(Servers::Permanent);
    ASSERT_NE(permanent->localServers, nullptr);
    EXPECT_EQ(permanent->address, address);
}

TEST_F(SharedServers, AreFoundByAllProgramsThatStartAtOnce) {
    FileServer otherProgram;  // uses the port of the earlier run
    std::ofstream(folder / "servers") << otherProgram.Address();
    std::vector<std::future<std::unique_ptr<Servers>>> starting(3);
    for (auto& game : starting) game = std::async(std::launch::async, [this] { return Start(); });
    // Keeps all games alive until the last request, because the one that hosts the servers would
    // take them down with it.
    std::vector<std::unique_ptr<Servers>> games;
    for (auto& game : starting) games.push_back(game.get());
    for (const auto& game : games) EXPECT_EQ(RequestManifest(game->address), "manifest");
}

}  // namespace
