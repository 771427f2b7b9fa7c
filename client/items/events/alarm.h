// Asks the lobby for the time, and knows when the servers' days end. It outlives all scenes.
#pragma once

#include "engine/core/date.h"
#include "engine/scene/scene_object.h"

class Alarm : public engine::Component {
public:
    HAS_FIELDS(Alarm)

    static Alarm& instance();

    // The handler runs whatever comes of it: the way into the lobby goes on from there.
    void Request_ServerTime(engine::Handler<> onRecevieSuccess);

    // Of a turn of so many days, as the clock on the wall will show it here. The calendar begins with a
    // Monday.
    engine::Date NextResetTime(int days) const;

private:
    void OnCreated() override;

    std::int64_t _serverTimeOffset = 0;  // the servers' clock, of the one on the wall
};
