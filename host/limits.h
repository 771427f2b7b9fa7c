// What the host grants a client. Times are in seconds.
#pragma once

#include <cstddef>
#include <functional>
#include <string>

namespace host {

struct Limits {
    double keepAlive = 10;          // between signs of life
    double connectionTimeout = 20;  // what both sides take for a broken connection
    double reconnectTimeout = 30;   // for so long a broken one can be taken up again
    double callsPerSecond = 200;
    std::size_t longestMessage = 64 * 1024;
    std::size_t outbox = 1024 * 1024;
    double fileBytesPerSecond =
        0;               // bytes a second that all files share, as on a player's way to the web; 0: no limit
    double latency = 0;  // how long an answer is on it
    double timeScale = 1;  // how fast the host's clock runs: tests don't wait for a match
};

using Log = std::function<void(const std::string& line)>;  // called by the host's own thread

}  // namespace host
