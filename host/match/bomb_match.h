// Attackers carry a bomb to one of two sites; defenders keep them from it, or defuse it.
#pragma once

#include "client/net/protocol/bomb_protocol.h"
#include "host/match/round_match.h"

namespace host {

class BombMatch : public RoundMatch {
public:
    using RoundMatch::RoundMatch;

    void StartPlanting(Fighter& from, const game::UPDATE_START_SETUP_C4& notice);
    void StopPlanting(Fighter& from, const game::UPDATE_CANCEL_SETUP_C4& notice);
    void EndPlanting(Fighter& from, const game::UPDATE_FINISH_SETUP_C4& notice);
    void StartDefusing(Fighter& from, const game::UPDATE_START_DEFUSE_C4& notice);
    void StopDefusing(Fighter& from, const game::UPDATE_CANCEL_DEFUSE_C4& notice);
    void EndDefusing(Fighter& from, const game::UPDATE_FINISH_DEFUSE_C4& notice);
    void DropBomb(Fighter& from, const game::UPDATE_DROP_C4_POS& notice);
    void TakeBomb(Fighter& from, const game::UPDATE_GET_DROP_C4& notice);
    void FindBomb(Fighter& from, const game::UPDATE_FIND_OUT_C4& notice);

private:
    int StartsFor(const Fighter& fighter) const override;
    void PrepareRound() override;
    int Carrier() const override { return carrier_; }
    void OnDeathOrLeave(Fighter& fighter) override;
    void ChangeSides() override;
    void CheckForWinner() override;
    int WinnerOfNone() const override { return attackers_; }
    void TimeIsUp() override;
    void BroadcastTimeLeft() override;
    void OnLateJoin(const Fighter& joiner) override;
    std::vector<int> WinsAt() const override { return {kMatchesWon, kBombMatchesWon}; }

    bool IsSite(const glm::vec3& place) const;
    void Explode();
    void Reward(Fighter& worker);
    bool IsDone(const Fighter& from, double seconds, std::function<void(Fighter& still)> later);

    int carrier_ = kNobody;
    bool isPlanted_ = false, isFound_ = false;
    int site_ = 0;                        // where
    std::optional<glm::vec3> bombPlace_;  // where it lies or ticks; none: it is carried, or there is none
    std::map<int, double> workingSince_;  // who plants or defuses it: several may try at once
};

}  // namespace host
