// Measures how long something takes, and writes the milliseconds into the log. Only tests use this class yet.
// `tools/slow_frames.py` finds out what makes frames slow.
//
//     auto& timestamp = Utils::Timestamp::Instance();
//     timestamp.Log("lobby");             // starts the measurement
//     timestamp.Log("lobby", "is open");  // writes "@ lobby : 120 - is open"
#pragma once

#include <chrono>
#include <string>

#include "client/core/database.h"
#include "client/core/singleton.h"

namespace Utils {

class Timestamp : public Singleton<Timestamp> {
public:
    std::string Fillter;  // only keys that contain this text are logged; upper and lower case are the same

    void Log(const std::string& key, const std::string& comment = "", bool init = false);
    // `init`: restarts the measurement after the line is written.
    void ShowLog(const std::string& key, const std::string& comment, bool init);
    void Clear() { dic.Clear(); }

private:
    using Clock = std::chrono::steady_clock;
    Database<std::string, Clock::time_point> dic;  // start of each measurement
};

}  // namespace Utils
