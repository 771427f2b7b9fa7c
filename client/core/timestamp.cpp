#include "client/core/timestamp.h"

#include "client/core/qiv_log.h"
#include "engine/core/text.h"

namespace Utils {

void Timestamp::Log(const std::string& key, const std::string& comment, bool init) {
    if (!dic.ContainsKey(key)) {
        dic.Set(key, Clock::now());
    } else if (engine::ToLower(key).find(engine::ToLower(Fillter)) != key.npos) {
        ShowLog(key, comment, init);
    }
}

void Timestamp::ShowLog(const std::string& key, const std::string& comment, bool init) {
    const auto now = Clock::now();
    const auto* begin = dic.Find(key);
    const auto passed = std::chrono::duration_cast<std::chrono::milliseconds>(now - (begin ? *begin : now));
    QivLog::Log(engine::Format("@ {0} : {1} - {2}", key, passed.count(), comment));
    if (init) dic.Set(key, now);
}

}  // namespace Utils
