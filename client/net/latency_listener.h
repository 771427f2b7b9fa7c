// Measures every few seconds how long the lobby or game server takes to answer.
#pragma once

#include <string>

#include "client/net/hub_types.h"
#include "engine/net/hub_client.h"

class LatencyListener : public engine::Object {
public:
    void CheckLatency(bool isGameStart);  // to be called in each physics step
    void ResetLatencyListener();

    std::string GetLatencyTime() const;  // for example "27ms"
    int GetSignalLevel() const;          // 2 is the best, 0 the worst

    bool IsLatencyCheck() const;  // a measurement can start: none is running, and the scene allows it
    bool IsTimeCheck() const;     // enough time has passed since the last measurement

private:
    void StartMeasurement();
    void SendLatencyRequest(QivSignalR::eHubType server);
    void OnCheckLatency(int measurement, const std::string& answer);
    float CurrentLatency() const;

    static constexpr float GAME_MAX_TIME_VALUE = 3, LOBBY_MAX_TIME_VALUE = 3;  // seconds between measurements
    static constexpr float LATENCY_LEVEL_HIGHT = 25, LATENCY_LEVEL_MID = 65;   // milliseconds

    double requestTime = 0;            // when the running measurement was started, in real time; 0 for none
    int lastMeasurement = 0;           // number of the last measurement; answers to earlier ones are ignored
    float latencyTime = 0;             // milliseconds that the last answer took
    bool latencyCheckEnabled = false;  // a measurement is running
    float checkTime = LOBBY_MAX_TIME_VALUE;  // seconds since the last measurement
    bool isGameStart = false;                // a match is running
};
