#include "client/items/events/alarm.h"

#include <cmath>

#include "client/net/manager.h"
#include "client/net/protocol/lobby_protocol.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon;

FIELDS(Alarm, void)
REGISTER_COMPONENT(Alarm)

// Returns the only Alarm, and creates it on the first call.
Alarm& Alarm::instance() {
    if (const auto existing = World::current->Find<Alarm>()) return *existing;
    return *Create("Alarm")->Add<Alarm>();
}

void Alarm::OnCreated() { KeepAcrossScenes(&Owner()); }

// Remembers how much the server's clock differs from the local one. The difference is rounded to quarters of
// an hour, as time zones are: smaller differences come from inaccurate clocks, and would make the game show
// reset times like 00:03.
void Alarm::SetServerTime(const Date& serverTime) {
    constexpr std::int64_t kQuarterHour = 15 * 60 * Date::kSecond;
    const double quarterHours = static_cast<double>(serverTime.ticks - Date::LocalNow().ticks) / kQuarterHour;
    _serverTimeOffset = std::llround(quarterHours) * kQuarterHour;
}

// Asks the lobby server for its time. `onAnswered` runs even if the answer contains no time.
void Alarm::Request_ServerTime(Handler<> onAnswered) {
    const auto onAnswer = [this, onAnswered](const LobbyProtocol::ANS_SERVER_TIME& answer) {
        const auto serverTime = Date::Parse(answer.TimeText(), "yyyy-MM-dd HH:mm:ss");
        if (serverTime) SetServerTime(*serverTime);
        onAnswered();
    };
    QivSignalR::Manager::Request<LobbyProtocol::ANS_SERVER_TIME>(
        QivSignalR::eHubType::lobby, LobbyProtocol::REQ_SERVER_TIME(), {this, onAnswer},
        QivSignalR::Manager::kBlockInput);
}

// Returns when missions are renewed next: every `periodDays` days, at midnight by the server's clock. Tick 0
// was a Monday, so weekly missions change in the night from Sunday to Monday.
Date Alarm::NextResetTime(int periodDays) const {
    const std::int64_t period = periodDays * Date::kDay;
    const std::int64_t serverNow = Date::LocalNow().ticks + _serverTimeOffset;
    const std::int64_t nextReset = (serverNow / period + 1) * period;  // by the server's clock
    return {nextReset - _serverTimeOffset};
}
