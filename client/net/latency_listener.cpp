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

float MillisecondsSince(double realTime) {
    return static_cast<float>(std::round((engine::World::current->clock.realTime - realTime) * 1000));
}

}  // namespace

// Returns whether a measurement can start: none is running, and the player is in the lobby or a match.
bool LatencyListener::IsLatencyCheck() const {
    switch (CurrentScene()) {
        case QivClient::eNone:
        case QivClient::eLogin:
        case QivClient::eChannel:
        case QivClient::eResult:
            return false;
        default:
            return !latencyCheckEnabled;  // the flag means that a measurement is running
    }
}

bool LatencyListener::IsTimeCheck() const {
    return checkTime >= (isGameStart ? GAME_MAX_TIME_VALUE : LOBBY_MAX_TIME_VALUE);
}

// Starts a measurement when it is time for one. Called in each physics step, because it also counts the time
// since the last measurement.
void LatencyListener::CheckLatency(bool isGameStart) {
    this->isGameStart = isGameStart;
    if (!IsLatencyCheck()) return;
    if (IsTimeCheck()) StartMeasurement();
    checkTime += static_cast<float>(engine::World::current->clock.deltaTime);
}

// Measures the latency of the game server in a match, otherwise that of the lobby server. While a match
// loads, this only sets `latencyCheckEnabled`, so that no measurement starts before the match calls
// ResetLatencyListener().
void LatencyListener::StartMeasurement() {
    latencyCheckEnabled = true;  // a measurement is running
    const auto scene = CurrentScene();
    const bool isMatchLoading = scene == QivClient::eLoading;
    if (!isMatchLoading) SendLatencyRequest(scene == QivClient::eGame ? eHubType::game : eHubType::lobby);
}

// Sends a request that the server answers at once. OnCheckLatency() calculates how long that has taken.
void LatencyListener::SendLatencyRequest(eHubType server) {
    requestTime = engine::World::current->clock.realTime;
    ++lastMeasurement;
    const int measurement = lastMeasurement;  // tells its answer from late answers to earlier requests
    const auto onAnswer = [this, measurement](engine::HubProxy&, const engine::HubMessage&,
                                              const std::string& answer) {
        OnCheckLatency(measurement, answer);
    };
    QivSignalR::Manager::Request(server, "ANS_LATENCY_CHECK",
                                 QivServerCommon::LobbyProtocol::REQ_SERVER_TIME(), {this, onAnswer});
}

// Stores how long the server took to answer. If the request has failed, the last latency stays. Late answers
// to earlier measurements are ignored.
void LatencyListener::OnCheckLatency(int measurement, const std::string& answer) {
    if (measurement != lastMeasurement) return;
    if (answer != QivSignalR::kNoAnswerText) latencyTime = MillisecondsSince(requestTime);
    latencyCheckEnabled = false;
    checkTime = 0;
    requestTime = 0;
}

// Forgets the last latency and a running measurement, so that the next one starts at once.
void LatencyListener::ResetLatencyListener() {
    ++lastMeasurement;                 // the running measurement's answer is ignored
    latencyCheckEnabled = false;       // no measurement is running
    checkTime = LOBBY_MAX_TIME_VALUE;  // the next measurement is due
    latencyTime = 0;
    requestTime = 0;
}

// Returns the latency in milliseconds. While the server hasn't answered, the latency is at least the time
// since the request.
float LatencyListener::CurrentLatency() const {
    const float waitingTime = requestTime > 0 ? MillisecondsSince(requestTime) : 0;
    return std::max(latencyTime, waitingTime);
}

std::string LatencyListener::GetLatencyTime() const {
    return std::to_string(std::lround(CurrentLatency())) + "ms";
}

// Returns 2 for a fast connection, 1 for a medium one, and 0 for a slow one.
int LatencyListener::GetSignalLevel() const {
    const float latency = CurrentLatency();
    if (latency <= LATENCY_LEVEL_HIGHT) return 2;
    return latency <= LATENCY_LEVEL_MID ? 1 : 0;
}
