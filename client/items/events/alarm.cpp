#include "client/items/events/alarm.h"

#include "client/net/manager.h"
#include "client/net/protocol/lobby_protocol.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon;

FIELDS(Alarm, void)
REGISTER_COMPONENT(Alarm)

Alarm& Alarm::instance() {
    if (const auto known = World::now->Find<Alarm>()) return *known;
    return *Create("Alarm")->Add<Alarm>();
}

void Alarm::OnCreated() { Keep(&Owner()); }

void Alarm::Request_ServerTime(Handler<> onRecevieSuccess) {
    const auto answered = [onRecevieSuccess](const LobbyProtocol::ANS_SERVER_TIME&) { onRecevieSuccess(); };
    QivSignalR::Manager::Request<LobbyProtocol::ANS_SERVER_TIME>(
        QivSignalR::eHubType::lobby, LobbyProtocol::REQ_SERVER_TIME(), {this, answered}, true);
}
