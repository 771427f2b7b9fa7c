// Weeks take turns: in one, matches bring more gold, in the next more experience.
#pragma once

#include "client/net/protocol/base_protocol.h"
#include "engine/core/date.h"

namespace host {

struct Bonus {
    explicit Bonus(const engine::Date& local);

    // Of the event's contents, by their key.
    enum Kind : std::uint8_t { kGold = 1, kExperience = 2 };
    int With(Kind kind, int gain) const;

    QivServerCommon::BaseProtocol::EventInfo event;  // as clients are told
};

}  // namespace host
