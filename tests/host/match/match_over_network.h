// A match over real connections. The servers' clock runs twenty times as fast as a real one.
#pragma once

#include "engine/core/date.h"
#include "tests/host/test_host.h"

// Anna has the index 0. Bruno has the index 8, or 1 in a raid, where both are in the same team.
struct MatchOverNetwork : TestHost {
    std::unique_ptr<GameClient> anna, bruno;

    MatchOverNetwork() {
        // In this week, an event gives more gold.
        engine::Date::SetFixedTime(engine::Date::FromParts(2026, 3, 4, 12));
        Start({.callsPerSecond = 1e6, .timeScale = 20});
        anna = std::make_unique<GameClient>(port, "Anna");
        bruno = std::make_unique<GameClient>(port, "Bruno");
    }
    ~MatchOverNetwork() override { engine::Date::SetFixedTime({}); }
    std::vector<GameClient*> BothPlayers() const { return {anna.get(), bruno.get()}; }

    // Starts a match with the players of this room, up to the loading screen. The messages about the match
    // are still to be read.
    void StartLoading(const std::string& rules, GameClient* third = nullptr, int thirdTeam = 0) {
        std::vector<GameClient*> clients = BothPlayers();
        if (third) clients.push_back(third);
        anna->CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
        for (GameClient* client : clients)
            if (client != anna.get()) client->CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        EXPECT_EQ(anna->CallGame("ANS_CHANGE_WAITING_ROOM_INFO", "\"RN\":1,\"MI\":63," + rules),
                  R"({"RS":0})");
        if (third) third->SendToGame("UPDATE_CHANGE_TEAM", "\"RN\":1,\"TI\":" + std::to_string(thirdTeam));
        if (third) third->CallGame("ANS_ROOM_LIST");  // waits until the server has handled the message before
        anna->SendToGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
        for (GameClient* client : clients) ReadUntil(*client, "SYNC_GAME_START_GAME_COUNT");
        for (GameClient* client : clients) client->SendToGame("UPDATE_GAME_START", "\"RN\":1");
        for (GameClient* client : clients) {
            ReadUntil(*client, "SYNC_GAME_START ");
            client->SendToGame("UPDATE_ENTER_WORLD", "\"x\":0");
        }
    }
    // Skips messages up to the next one that starts with this text, and returns it.
    static std::string ReadUntil(GameClient& client, const std::string& push) {
        for (;;)
            if (const std::string next = client.game->ReadPush(); next.starts_with(push)) return next;
    }
    // Skips the remaining time, which is sent again and again.
    static std::string NextPush(GameClient& client) {
        for (;;)
            if (const std::string next = client.game->ReadPush(); !next.starts_with("SYNC_ROUND_TIME"))
                return next;
    }
    static void Shoot(GameClient& client, int victim, int hitBox = 1) {
        client.SendToGame(
            "UPDATE_FIRE",
            R"("UID":0,"weaponIndex":1110000005,"shotCount":1,"bulletList":[{"shotDir":{"x":1,"y":0,"z":0},"hitCharIndex":)" +
                std::to_string(victim) + ",\"hitNodeType\":" + std::to_string(hitBox) + "}]");
    }
};
