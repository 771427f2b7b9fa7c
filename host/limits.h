// Limits for what clients may do on the local servers, and settings that tests change. Times are in seconds.
#pragma once

#include <cstddef>
#include <functional>
#include <string>

namespace host {

struct ServerSettings {
    double keepAliveInterval = 10;             // between two keep-alive messages
    double connectionTimeout = 20;             // a connection that is silent for this long counts as broken
    double reconnectTimeout = 30;              // a client can resume a broken connection for this long
    double callsPerSecond = 200;               // by one client
    std::size_t maxMessageSize = 64 * 1024;    // bytes
    std::size_t maxUnsentBytes = 1024 * 1024;  // bytes that can wait for a slow client

    // Only tests and benchmarks change these, to simulate a slow network, or to speed up the servers' timers.
    double simulatedBytesPerSecond = 0;  // shared by all downloads; 0: unlimited
    double simulatedLatency = 0;         // before each HTTP response
    double timeScale = 1;                // speed of the servers' clock
};

using Log = std::function<void(const std::string& line)>;  // called by the servers' thread

}  // namespace host
