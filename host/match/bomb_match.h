// Bomb matches: one of the attackers carries a bomb to one of two sites and plants it. The defenders prevent
// that, or defuse the bomb before it explodes.
#pragma once

#include "client/net/protocol/bomb_protocol.h"
#include "host/match/round_match.h"

namespace host {

class BombMatch : public RoundMatch {
public:
    using RoundMatch::RoundMatch;

    // ---- reports of clients ----
    void StartPlanting(Fighter& planter, const game::UPDATE_START_SETUP_C4& report);
    void CancelPlanting(Fighter& planter, const game::UPDATE_CANCEL_SETUP_C4& report);
    void FinishPlanting(Fighter& planter, const game::UPDATE_FINISH_SETUP_C4& report);
    void StartDefusing(Fighter& defuser, const game::UPDATE_START_DEFUSE_C4& report);
    void CancelDefusing(Fighter& defuser, const game::UPDATE_CANCEL_DEFUSE_C4& report);
    void FinishDefusing(Fighter& defuser, const game::UPDATE_FINISH_DEFUSE_C4& report);
    void DropBomb(Fighter& carrier, const game::UPDATE_DROP_C4_POS& report);
    void PickUpBomb(Fighter& fighter, const game::UPDATE_GET_DROP_C4& report);
    void DiscoverBomb(Fighter& defender, const game::UPDATE_FIND_OUT_C4& report);

private:
    int SpawnPointKindFor(const Fighter& fighter) const override;
    void PlaceBombOrMapWeapons() override;
    int BombCarrier() const override { return carrierIndex_; }
    void OnDeathOrLeave(Fighter& fighter) override;
    void OnLateJoin(const Fighter& joiner) override;
    void SwapSidesAtHalfTime() override;
    void CheckForWinner() override;
    int WinnerIfAllDead() const override { return attackingTeam_; }
    void OnTimeUp() override;
    void BroadcastTimeLeft() override;
    std::vector<int> VictoryStatisticIndices() const override { return {kMatchesWon, kBombMatchesWon}; }

    bool IsAttacker(const Fighter& fighter) const { return fighter.team == attackingTeam_; }
    int DefendingTeam() const { return 1 - attackingTeam_; }
    bool IsBombInRound() const { return carrierIndex_ != kNobody || bombPosition_; }
    // The timer of the round is that of the bomb once the bomb is planted.
    int SecondsUntilExplosion() const { return TimeLeft(); }
    bool IsBombSite(const glm::vec3& position) const;
    void SendBombState(const Fighter& joiner) const;
    void GiveBombTo(const Fighter& fighter);
    void Explode();
    void DamageByBomb(Fighter& victim);
    void BroadcastPlantedBomb(const Fighter& planter, const game::UPDATE_FINISH_SETUP_C4& report);
    void PlantBomb(Fighter& planter, const game::UPDATE_FINISH_SETUP_C4& report);
    void DefuseBomb(Fighter& defuser, const game::UPDATE_FINISH_DEFUSE_C4& report);
    void CountBombAction(Fighter& fighter, StatisticIndex statistic);
    std::optional<double> SecondsLeftToPlantOrDefuse(const Fighter& fighter, double duration) const;
    void RunLaterUnlessInterrupted(double delay, const Fighter& fighter, FighterAction action);

    int carrierIndex_ = kNobody;  // the fighter who carries the bomb
    bool isPlanted_ = false;
    bool wasSeenByDefender_ = false;         // a defender has found the planted bomb
    int plantedSite_ = 0;                    // the site where the bomb was planted: 1 or 2
    std::optional<glm::vec3> bombPosition_;  // on the ground or planted; null while a player carries it
    // For each fighter who is planting or defusing the bomb: when he has started. By the fighter's index.
    std::map<int, double> plantOrDefuseStartedAt_;
};

}  // namespace host
