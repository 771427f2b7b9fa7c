// What a match leaves behind for whoever took part: his line on the list that all see, what he gains, his
// record, and his missions.
#pragma once

#include "client/net/protocol/round_protocol.h"
#include "host/bonus.h"
#include "host/match/fighter.h"
#include "host/match/messages.h"
#include "host/realm.h"

namespace host {

enum class Outcome { Lost, Even, Won };

class MatchResults {
public:
    struct Terms {
        int mode = 0;
        bool hasBegun = false;
        double lasted = 0;        // seconds
        bool isForsaken = false;  // the others have left
        bool wasFought = false;   // who only stands there with his friends earns nothing
        double losersPart = 0;    // of what a victory brings
        int scoreForGain = kScoreForGain;
        std::vector<int> winsAt;  // see Match::WinsAt()
        std::function<std::vector<Gift>(const Fighter&, bool hasWon)> prizes;
        std::set<std::int64_t>& recorded;  // accounts in whose records it stands
    };

    MatchResults(Realm& realm, Terms terms)
        : realm_(realm), terms_(std::move(terms)), bonus_(realm.Local()) {}

    // Who is here stands on the list then. Who isn't gets his share by mail.
    void Pay(Fighter& fighter, Outcome outcome);
    void PayAbsent(std::int64_t account, Fighter& fighter, Outcome outcome) const;
    void GiveUp(Player& player, Fighter& fighter) const;  // he has lost, and gets nothing
    void CountDeeds(Player& player, const Fighter& fighter, Outcome outcome) const;

    game::SYNC_GAME_END ListFor(const Player& viewer) const;
    bool Counts() const;  // not if the others have left at once: two friends could farm victories

private:
    using Items = std::vector<QivServerCommon::LobbyProtocol::InventoryItem>;
    struct Line {
        const Player* player = nullptr;
        game::UserGameResult result;
        Items won, received;  // some of it he may have had already
    };

    double Played(const Fighter& fighter) const;  // seconds
    int MinutesOf(const Fighter& fighter) const;
    game::UserGameResult ResultOf(const Player& player, const Fighter& fighter, Outcome outcome) const;
    std::vector<Gift> PrizesOf(const Fighter& fighter, Outcome outcome) const;
    bool Write(Player& player, const std::function<void()>& work) const;
    void Record(Player& player, const Fighter& fighter, Outcome outcome) const;
    void Total(game::UserGameResult& result, const Player& player, int level) const;

    Realm& realm_;
    const Terms terms_;
    const Bonus bonus_;
    std::vector<Line> lines_;
};

}  // namespace host
