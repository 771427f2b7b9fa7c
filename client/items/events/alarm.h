// Knows how much the server's clock differs from this device's, and so when daily and weekly missions are
// renewed. The object survives changes of scene.
#pragma once

#include "engine/core/date.h"
#include "engine/scene/scene_object.h"

class Alarm : public engine::Component {
public:
    HAS_FIELDS(Alarm)

    static Alarm& instance();

    // Asks the lobby server for its time. `onAnswered` also runs if the request fails, because the callback
    // lets the player enter the lobby.
    void Request_ServerTime(engine::Handler<> onAnswered);

    // When the missions that change every `periodDays` days are renewed next, in this device's local time.
    engine::Date NextResetTime(int periodDays) const;

private:
    void OnCreated() override;
    void SetServerTime(const engine::Date& serverTime);

    std::int64_t _serverTimeOffset = 0;  // server time minus local time, in ticks
};
