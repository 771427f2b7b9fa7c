// Measures every few seconds how long the lobby's or the game's server takes to answer.
#pragma once

#include <string>

#include "engine/net/hub_client.h"

class LatencyListener : public engine::Object {
public:
    void CheckLatency(bool isGameStart);  // in each physics step
    void ResetLatencyListener();

    std::string GetLatencyTime() const;  // "27ms"
    int GetSignalLevel() const;          // 2 is best, 0 worst

    bool IsLatencyCheck() const;  // nothing is being measured, and the player is where it makes sense
    bool IsTimeCheck() const;

private:
    void Probe();
    void OnCheckLatency(int asked, const std::string& answer);

    static constexpr float GAME_MAX_TIME_VALUE = 3, LOBBY_MAX_TIME_VALUE = 3;  // seconds between probes
    static constexpr float LATENCY_LEVEL_HIGHT = 25, LATENCY_LEVEL_MID = 65;   // milliseconds

    float Latency() const;

    double probeStart = 0;  // on the real-time clock; 0 while none is under way
    int probe = 0;          // the answer to an earlier one says nothing
    float latencyTime = 0;  // milliseconds, of the last answer
    bool latencyCheckEnabled = false;
    float checkTime = LOBBY_MAX_TIME_VALUE;
    bool isGameStart = false;
};
