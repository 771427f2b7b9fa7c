// What one client knows about a match, only from the messages of the servers. All clients in a match have to
// know the same.
#pragma once

#include <algorithm>
#include <glm/vec3.hpp>
#include <map>
#include <set>
#include <string>

#include "client/net/protocol/match_phase.h"

namespace QivServerCommon::GameProtocol {
struct ANS_INTRUSION_LOADING_END;
struct PlayerSnapshotInfo;
}  // namespace QivServerCommon::GameProtocol

struct ClientView {
    struct PlayerState {  // a player as this client shows him
        std::string name;
        int team = 0, health = 0, kills = 0, deaths = 0, assists = 0, score = 0;
        bool isAlive = false;
        int weapon = 0, pose = 0;  // like the position, these are only valid while the player is alive
        glm::vec3 position{};
    };
    struct Bomb {
        int carrier = -1, site = 0;  // site: where the bomb is planted; 0: it isn't
        bool isOnGround = false;
        glm::vec3 position{};
    };

    void HandlePush(std::string_view push, double now);  // "SYNC_DIE {...}"
    void LoadSnapshot(const QivServerCommon::GameProtocol::ANS_INTRUSION_LOADING_END& match, double now);

    // Describes the differences in words. Returns "" if both clients know the same.
    static std::string DescribeDifference(const ClientView& a, const ClientView& b, double now);

    const PlayerState* LocalPlayer() const {
        const auto player = players.find(localIndex);
        return player == players.end() ? nullptr : &player->second;
    }
    long Count(int team) const {
        return std::ranges::count_if(players,
                                     [team](const auto& entry) { return entry.second.team == team; });
    }
    bool IsAlive() const { return LocalPlayer() && LocalPlayer()->isAlive; }
    bool IsPlaying() const { return phase == QivServerCommon::GameProtocol::MatchPhase::Playing; }

    int localIndex = -1;
    std::map<int, PlayerState> players;  // by index
    // By number: when the item disappears, and where it lies.
    std::map<int, std::pair<double, glm::vec3>> droppedItems;
    std::set<int> brokenObjects;  // numbers of the map's objects
    Bomb bomb;
    int attackers = 0, scores[2] = {};
    QivServerCommon::GameProtocol::MatchPhase phase = {};
    double endsAt = 0;          // when the round starts, its time is up, or the bomb explodes
    double stalledUntil = -60;  // until then, the connection delivers nothing
    int winner = 0;

private:
    void HandlePlayerPush(std::string_view name, std::string_view json);
    void HandleItemPush(std::string_view name, std::string_view json, double now);
    void HandleBombPush(std::string_view name, std::string_view json, double now);
    void HandleRoundPush(std::string_view name, std::string_view json, double now);
    void AddPlayer(const QivServerCommon::GameProtocol::PlayerSnapshotInfo& player);
    PlayerState& FindPlayer(int index);
};
