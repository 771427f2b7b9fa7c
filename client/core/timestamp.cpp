#include "client/core/timestamp.h"

#include "client/core/qiv_log.h"
#include "engine/core/text.h"

namespace Utils {

// Starts a measurement at the first call with a key, and logs the time since then at later calls.
void Timestamp::Log(const std::string& key, const std::string& comment, bool init) {
    if (!dic.ContainsKey(key)) {
        dic.Set(key, Clock::now());
        return;
    }
    const bool passesFilter = engine::ToLower(key).find(engine::ToLower(Fillter)) != std::string::npos;
    if (passesFilter) ShowLog(key, comment, init);
}

// Logs the milliseconds since the measurement started. With `init`, the measurement starts again.
void Timestamp::ShowLog(const std::string& key, const std::string& comment, bool init) {
    const auto now = Clock::now();
    const auto* start = dic.Find(key);
    const Clock::duration elapsed = start ? now - *start : Clock::duration::zero();
    const auto milliseconds = std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count();
    QivLog::Log(engine::Format("@ {0} : {1} - {2}", key, milliseconds, comment));
    if (init) dic.Set(key, now);
}

}  // namespace Utils
