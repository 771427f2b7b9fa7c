// Three players for tests of running matches.
#pragma once

#include "tests/host/offline_host.h"

// After StartMatch(), Anna (index 0) and Clara (1) are in one team, Bruno (8) is in the other.
struct RunningMatch : OfflineHost {
    TestPlayer anna{*this, "Anna"}, bruno{*this, "Bruno"}, clara{*this, "Clara"};

    static constexpr int kNotOver = -100;  // no winner, and no draw either, which is -1

    // Fires a whole burst, which takes half a second.
    void Kill(TestPlayer& killer, int victim, int weapon = 1110000005) {
        for (int shot = 0; shot < 5; ++shot, Advance(0.1))
            killer.CallGame("UPDATE_FIRE", "\"weaponIndex\":" + std::to_string(weapon) +
                                               R"(,"bulletList":[{"hitNodeType":1,"hitCharIndex":)" +
                                               std::to_string(victim) + "}]");
    }
    // Returns the winner that the player was told, or kNotOver.
    static int Winner(const TestPlayer& viewer) {
        const std::string end = viewer.LastPush("SYNC_GAME_END");
        return end.empty() ? kNotOver : std::stoi(TestHost::FindJsonValue(end, "winTeam"));
    }
    // Returns the first numbers of the player's statistics: experience, victories, defeats, kills and so on.
    static std::vector<int> Record(TestPlayer& player, std::size_t size = 3) {
        const std::string profile = player.Call(player.lobby, "ANS_USER_PROFILE"), key = "\"userbaselog\":[";
        std::vector<int> record;
        std::istringstream numbers(profile.substr(profile.find(key) + key.size()));
        for (std::string number; record.size() < size && std::getline(numbers, number, ',');)
            record.push_back(std::stoi(number));
        return record;
    }
};
