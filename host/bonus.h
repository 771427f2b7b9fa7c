// Matches bring more gold in one week and more experience in the next; a day brings a little of the other.
#pragma once

#include "client/net/protocol/base_protocol.h"
#include "engine/core/date.h"

namespace host {

// What matches pay in experience before any bonus. Gold is kGoldForExperience times as much.
int GainOfMatch(double seconds, double victory, int score);  // victory: from 0, defeat, to 1
constexpr int kScoreForGain = 30, kRaidScoreForGain = 600;   // so much of it is worth one; monsters are many
int GainOfTraining(double seconds, int kills);
constexpr int GoldOfLevel(int level) { return 500 * level; }  // for who has reached it

struct Bonus {
    explicit Bonus(const engine::Date& local);

    // Of the event's contents, by their key.
    enum Kind : std::uint8_t { kGold = 1, kExperience = 2 };
    int With(Kind kind, int gain) const;

    static constexpr int kGoldForExperience = 2;  // what a match pays

    // As clients are told. Tomorrow's follow today's: who is in the lobby at midnight hears nothing new.
    std::vector<QivServerCommon::BaseProtocol::EventInfo> events;
};

}  // namespace host
