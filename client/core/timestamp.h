// Waits for callers; `tools/slow_frames.py` says what takes long in a frame.
//
// How long things take, by name, as lines in the log.
//
//     auto& times = Utils::Timestamp::Instance();
//     times.Log("lobby");                  // it begins
//     times.Log("lobby", "is open");       // @ lobby : 120 - is open
#pragma once

#include <chrono>
#include <string>

#include "client/core/database.h"
#include "client/core/singleton.h"

namespace Utils {

class Timestamp : public Singleton<Timestamp> {
public:
    std::string Fillter;  // only names that hold it show, in any case; none shows all

    void Log(const std::string& key, const std::string& comment = "", bool init = false);
    void ShowLog(const std::string& key, const std::string& comment, bool init);  // init: it begins anew
    void Clear() { dic.Clear(); }

private:
    using Clock = std::chrono::steady_clock;
    Database<std::string, Clock::time_point> dic;  // when each began
};

}  // namespace Utils
