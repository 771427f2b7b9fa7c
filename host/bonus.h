// What matches pay, and the events that raise it. The weekly event gives more gold in one week, and more
// experience in the next. The daily event gives a little more of what the weekly event doesn't raise.
#pragma once

#include "client/net/protocol/base_protocol.h"
#include "engine/core/date.h"

namespace host {

// The experience that a match pays without events. Gold is a fixed multiple of it.
// `duration` is that of the match in seconds. `victory` is 1 for a victory and 0 for a defeat.
int MatchExperience(double duration, double victory, int score);
int TrainingExperience(double duration, int kills);  // for a match against bots
// The score that is worth one point of experience. Raids need more of it, because they have many monsters.
constexpr int kScorePerExperiencePoint = 30, kRaidScorePerExperiencePoint = 600;
constexpr int LevelUpGold(int level) { return 500 * level; }  // the reward for reaching that level

struct Bonus {
    explicit Bonus(const engine::Date& local);

    enum Kind : std::uint8_t { kGold = 1, kExperience = 2 };  // keys of an event's contents
    // Adds the bonus of the event that runs now to `gain`, the gold or experience that a match pays without
    // events.
    int Apply(Kind kind, int gain) const;

    static constexpr int kGoldPerExperience = 2;  // the gold that a match pays per point of experience

    // The events of the day that the constructor got, followed by those of the next day, so that clients
    // which stay online past midnight know them already.
    std::vector<QivServerCommon::BaseProtocol::EventInfo> events;
};

}  // namespace host
