#include "client/core/qiv_log.h"

#include <execinfo.h>

#include <array>
#include <cstdlib>
#include <memory>

#include "engine/core/log.h"

namespace {

const std::string& Joined(const std::string& text, const std::vector<std::string>& args) {
    static std::string line;  // one for all: it keeps its room
    line = text;
    for (const std::string& arg : args) line.append(" ").append(arg).append(" ");
    return line;
}

}  // namespace

void QivLog::Log(const std::string& text) { engine::Log("[Info] " + text); }
void QivLog::LogWarning(const std::string& text) { engine::Log("warning: [Info] " + text); }
void QivLog::LogError(const std::string& text) { engine::Log("error: [Info] " + text); }

void QivLog::LogFormat(const std::string& text, const std::vector<std::string>& args) {
    engine::Log("[Info]" + Joined(text, args));
}
void QivLog::LogWarningFormat(const std::string& text, const std::vector<std::string>& args) {
    engine::Log("warning: [Info]" + Joined(text, args));
}
void QivLog::LogErrorFormat(const std::string& text, const std::vector<std::string>& args) {
    engine::Log("error: [Info]" + Joined(text, args));
}

void QivLog::WriteErrorLogCallStack() {
    std::array<void*, 64> frames;
    const int count = backtrace(frames.data(), frames.size());
    const std::unique_ptr<char*, decltype(&std::free)> names(backtrace_symbols(frames.data(), count),
                                                             &std::free);
    if (!names) return;
    for (int i = 1; i < count; ++i)  // the first is this function
        LogError(std::to_string(i - 1) + "-[CallStack] : " + names.get()[i]);
}
