// What players get at the end of a match: experience, gold and prizes, new values in their records, progress
// of their missions, and the list of results that clients show.
#pragma once

#include "client/net/protocol/round_protocol.h"
#include "host/bonus.h"
#include "host/match/fighter.h"
#include "host/match/messages.h"
#include "host/server_context.h"

namespace host {

enum class Outcome { Lost, Draw, Won };

class MatchResults {
public:
    // What the results depend on, besides the fighters.
    struct MatchInfo {
        int mode = 0;
        bool hasStarted = false;
        double duration = 0;          // seconds
        bool hasNoOpponents = false;  // all players of one side have left
        // Whether anybody has scored. A match in which nobody has scored pays nothing, because friends could
        // earn rewards by only waiting together.
        bool hasAnybodyScored = false;
        double loserRewardFraction = 0;  // 1: as much as for a victory
        int scorePerExperiencePoint =
            kScorePerExperiencePoint;              // the score that earns one point of experience
        std::vector<int> victoryStatisticIndices;  // indices into Account::statistics
        std::function<std::vector<Gift>(const Fighter&, bool hasWon)> prizesFor;
        // Accounts whose statistics contain this match. MatchResults adds each account that it changes.
        std::set<std::int64_t>* accountsWithRecordedOutcome = nullptr;
    };

    MatchResults(ServerContext& server, MatchInfo match)
        : server_(server), match_(std::move(match)), bonus_(server.LocalTime()) {}

    void Reward(Fighter& fighter, Outcome outcome);  // and adds the player to the list of results
    void RewardDisconnected(std::int64_t account, Fighter& fighter, Outcome outcome) const;
    void RecordDefeat(Player& player, Fighter& fighter) const;  // without any reward
    void ReportToMissions(Player& player, const Fighter& fighter, Outcome outcome) const;

    game::SYNC_GAME_END MessageFor(const Player& viewer) const;  // with the list of results
    // Whether statistics and missions count the match. A match isn't counted if all opponents have left
    // early, because two friends could collect victories that way.
    bool CountsForStatistics() const;

private:
    using Items = std::vector<QivServerCommon::LobbyProtocol::InventoryItem>;
    struct GrantedPrizes {
        Items prizes;
        Items changedItems;  // the player's items that the prizes have added or extended
    };
    struct PlayerResult {
        const Player* player = nullptr;
        game::UserGameResult resultRow;  // the player's line in the list of results
        GrantedPrizes granted;
    };

    bool IsRaid() const { return match_.mode == ModeIndex_AIRaid; }
    double PlayTime(const Fighter& fighter) const;  // seconds
    int MinutesPlayed(const Fighter& fighter) const;
    double RewardFraction(const Fighter& fighter, Outcome outcome) const;
    struct Earnings {
        int experience = 0, gold = 0;  // with the bonus of running events
    };
    int ExperienceFor(const Fighter& fighter, Outcome outcome) const;
    Earnings EarningsFor(const Fighter& fighter, Outcome outcome) const;
    game::UserGameResult ResultRowFor(const Player& player, const Fighter& fighter, const Earnings& earnings,
                                      int previousLevel) const;
    std::vector<Gift> PrizesFor(const Fighter& fighter, Outcome outcome) const;
    PlayerPtr FindOrLoadPlayer(std::int64_t accountId) const;
    bool TryChangeAccount(Player& player, const std::function<void()>& change) const;
    void MailRewards(Player& player, std::vector<Gift> prizes, int gold) const;
    GrantedPrizes GivePrizes(Player& player, const std::vector<Gift>& prizes) const;
    static void ShowRewardInLobby(Player& player, game::UserGameResult resultRow);
    std::vector<MissionEvent> KillEvents(const Fighter& fighter) const;
    std::vector<MissionEvent> OutcomeEvents(const Fighter& fighter, Outcome outcome) const;
    std::vector<int> StatisticsOf(const Fighter& fighter) const;
    void AddToStatistics(Player& player, const Fighter& fighter, Outcome outcome) const;

    ServerContext& server_;
    const MatchInfo match_;
    const Bonus bonus_;
    std::vector<PlayerResult> playerResults_;
};

}  // namespace host
