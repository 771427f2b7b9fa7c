#include "client/net/latency_listener.h"

#include <cmath>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/net/manager.h"
#include "client/net/protocol/lobby_protocol.h"
#include "engine/scene/world.h"

using QivSignalR::eHubType;

namespace {

QivClient::USER_STAYS_SCENE CurrentScene() {
    const auto client = Define::QivClient();
    return client ? client->UserSceneStays : QivClient::eNone;
}

}  // namespace

bool LatencyListener::IsLatencyCheck() const {
    switch (CurrentScene()) {
        case QivClient::eNone:
        case QivClient::eLogin:
        case QivClient::eChannel:
        case QivClient::eResult:
            return false;
        default:
            return !latencyCheckEnabled;
    }
}

bool LatencyListener::IsTimeCheck() const {
    return checkTime >= (isGameStart ? GAME_MAX_TIME_VALUE : LOBBY_MAX_TIME_VALUE);
}

void LatencyListener::CheckLatency(bool isGameStart) {
    this->isGameStart = isGameStart;
    if (!IsLatencyCheck()) return;
    if (IsTimeCheck()) Probe();
    checkTime += static_cast<float>(engine::World::current->clock.delta);
}

void LatencyListener::Probe() {
    latencyCheckEnabled = true;
    const auto scene = CurrentScene();
    if (scene == QivClient::eLoading) return;  // goes on after the reset with which a match begins
    probeStart = engine::World::current->clock.realTime;
    const auto answered = [this, asked = ++probe](engine::HubProxy&, const engine::HubMessage&,
                                                  const std::string& answer) {
        OnCheckLatency(asked, answer);
    };
    QivSignalR::Manager::Request(scene == QivClient::eGame ? eHubType::game : eHubType::lobby,
                                 "ANS_LATENCY_CHECK", QivServerCommon::LobbyProtocol::REQ_SERVER_TIME(),
                                 {this, answered});
}

void LatencyListener::OnCheckLatency(int asked, const std::string& answer) {
    if (asked != probe) return;
    latencyCheckEnabled = false;
    checkTime = 0;
    const double start = std::exchange(probeStart, 0);
    if (answer == QivSignalR::kNoAnswerText) return;  // says nothing about the time an answer takes
    latencyTime = static_cast<float>(std::round((engine::World::current->clock.realTime - start) * 1000));
}

void LatencyListener::ResetLatencyListener() {
    ++probe;
    latencyCheckEnabled = false;
    checkTime = LOBBY_MAX_TIME_VALUE;
    latencyTime = 0;
    probeStart = 0;
}

// While an answer keeps one waiting, the line is at least as slow as that.
float LatencyListener::Latency() const {
    const double waited = probeStart > 0 ? engine::World::current->clock.realTime - probeStart : 0;
    return std::max(latencyTime, static_cast<float>(std::round(waited * 1000)));
}

std::string LatencyListener::GetLatencyTime() const { return std::to_string(std::lround(Latency())) + "ms"; }

int LatencyListener::GetSignalLevel() const {
    const float latency = Latency();
    if (latency <= LATENCY_LEVEL_HIGHT) return 2;
    return latency <= LATENCY_LEVEL_MID ? 1 : 0;
}
