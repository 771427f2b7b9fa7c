// What one client knows of a match: nobody tells it but the host. Whoever plays together has to see the same.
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
    struct PlayerState {  // somebody as he is seen
        std::string name;
        int team = 0, health = 0, kills = 0, deaths = 0, assists = 0, score = 0;
        bool isAlive = false;
        int weapon = 0, pose = 0;  // these and the place only while he lives
        glm::vec3 place{};
    };
    struct Bomb {
        int carrier = -1, site = 0;  // site: where it ticks
        bool lies = false;
        glm::vec3 place{};
    };

    void HandlePush(std::string_view push, double now);  // "SYNC_DIE {...}"
    void LoadSnapshot(const QivServerCommon::GameProtocol::ANS_INTRUSION_LOADING_END& match, double now);

    // In words; none if both know the same.
    static std::string DescribeDifference(const ClientView& a, const ClientView& b, double now);

    const PlayerState* LocalPlayer() const {
        const auto mine = players.find(me);
        return mine == players.end() ? nullptr : &mine->second;
    }
    long Count(int team) const {
        return std::ranges::count_if(players, [team](const auto& one) { return one.second.team == team; });
    }
    bool IsAlive() const { return LocalPlayer() && LocalPlayer()->isAlive; }
    bool IsPlaying() const { return phase == QivServerCommon::GameProtocol::MatchPhase::Playing; }

    int me = -1;
    std::map<int, PlayerState> players;  // by index
    std::map<int, std::pair<double, glm::vec3>>
        droppedItems;             // that lie about, until when and where, by number
    std::set<int> brokenObjects;  // of the map's things
    Bomb bomb;
    int attackers = 0, scores[2] = {};
    QivServerCommon::GameProtocol::MatchPhase phase = {};
    double endsAt = 0;          // when the round starts, its time is up, or the bomb explodes
    double stalledUntil = -60;  // his line: what he is told comes then
    int winner = 0;

private:
    void HandlePlayerPush(std::string_view name, std::string_view json);
    void HandleItemPush(std::string_view name, std::string_view json, double now);
    void HandleBombPush(std::string_view name, std::string_view json, double now);
    void HandleRoundPush(std::string_view name, std::string_view json, double now);
    void AddPlayer(const QivServerCommon::GameProtocol::PlayerSnapshotInfo& player);
    PlayerState& FindPlayer(int index);
};
