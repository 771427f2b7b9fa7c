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

Alarm& Alarm::instance() {
    if (const auto known = World::current->Find<Alarm>()) return *known;
    return *Create("Alarm")->Add<Alarm>();
}

void Alarm::OnCreated() { KeepAcrossScenes(&Owner()); }

void Alarm::Request_ServerTime(Handler<> onRecevieSuccess) {
    const auto answered = [this, onRecevieSuccess](const LobbyProtocol::ANS_SERVER_TIME& answer) {
        // Zones differ by quarters of an hour, the rest is how wrong clocks are: nobody wants to read 00:03.
        constexpr std::int64_t kQuarter = 900 * Date::kSecond;
        if (const auto there = Date::Parse(answer.dt, "yyyy-MM-dd HH:mm:ss")) {
            const double quarters = static_cast<double>(there->ticks - Date::LocalNow().ticks) / kQuarter;
            _serverTimeOffset = std::llround(quarters) * kQuarter;
        }
        onRecevieSuccess();
    };
    QivSignalR::Manager::Request<LobbyProtocol::ANS_SERVER_TIME>(
        QivSignalR::eHubType::lobby, LobbyProtocol::REQ_SERVER_TIME(), {this, answered}, true);
}

Date Alarm::NextResetTime(int days) const {
    const std::int64_t turn = days * Date::kDay, there = Date::LocalNow().ticks + _serverTimeOffset;
    return {(there / turn + 1) * turn - _serverTimeOffset};
}
