#include "host/match/round_match.h"

#include "client/net/protocol/game_define.h"

using QivServerCommon::Protocol::Define::GameDefine;

namespace host {

bool RoundMatch::EndsSoon() const {
    const int goal = room_.info.RO.GRW;
    const int left = std::min(goal - std::max(score_[0], score_[1]), 2 * goal - 1 - roundsPlayed_);
    return left <= GameDefine::INTRUSION_ROUND_MATCH_WIN_ROUND_LIMIT;
}

void RoundMatch::CheckForWinner() {
    if (phase_ != Phase::Playing) return;
    const int a = Living(0), b = Living(1);
    if (a == 0 || b == 0) EndRound(a > 0 ? 0 : b > 0 ? 1 : WinnerOfNone(), 0);
}

void EliminationMatch::PrepareRound() {
    constexpr int kPlaces = 40, kWeapons = 5;
    const auto* map = realm_.tables.maps.GetItem(room_.info.MI);
    const auto& places = realm_.tables.SpawnPoints(room_.info.MI, kWeapons);
    for (std::size_t i = 0; map && i < kPlaces; ++i, ++nextDrop_) {
        const int item = realm_.tables.spawns.GetInfo(map->WeaponSpawnNum, static_cast<int>(i) + 1);
        if (item == 0 || !WeaponRow(item)) continue;
        Dropped& weapon = dropped_[nextDrop_] = Lying(item, std::nullopt);
        if (i < places.size()) weapon.place = glm::vec3(places[i].X, places[i].Y, places[i].Z);
    }
}

void EliminationMatch::TimeIsUp() {
    const int a = Living(0), b = Living(1);
    EndRound(a == b ? kNobody : a > b ? 0 : 1, 0);
}

}  // namespace host
