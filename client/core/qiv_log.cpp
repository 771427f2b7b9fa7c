#include "client/core/qiv_log.h"

#include <execinfo.h>

#include <array>
#include <cstdlib>
#include <memory>

#include "engine/core/log.h"

namespace {

// Appends the values to the text, with spaces around each.
const std::string& JoinArguments(const std::string& text, const std::vector<std::string>& args) {
    static std::string line;  // static, so that its memory is reused
    line = text;
    for (const std::string& arg : args) line.append(" ").append(arg).append(" ");
    return line;
}

}  // namespace

void QivLog::Log(const std::string& text) { engine::Log("[Info] " + text); }
void QivLog::LogWarning(const std::string& text) { engine::Log("warning: [Info] " + text); }
void QivLog::LogError(const std::string& text) { engine::Log("error: [Info] " + text); }

void QivLog::LogFormat(const std::string& text, const std::vector<std::string>& args) {
    engine::Log("[Info]" + JoinArguments(text, args));
}
void QivLog::LogWarningFormat(const std::string& text, const std::vector<std::string>& args) {
    engine::Log("warning: [Info]" + JoinArguments(text, args));
}
void QivLog::LogErrorFormat(const std::string& text, const std::vector<std::string>& args) {
    engine::Log("error: [Info]" + JoinArguments(text, args));
}

// Logs the functions that have led to this call, the latest first, to find the cause of an error.
void QivLog::WriteErrorLogCallStack() {
    constexpr std::size_t kMaxFrames = 64;
    std::array<void*, kMaxFrames> frames;
    const int frameCount = backtrace(frames.data(), frames.size());
    const std::unique_ptr<char*, decltype(&std::free)> names(backtrace_symbols(frames.data(), frameCount),
                                                             &std::free);
    if (!names) return;
    for (int i = 1; i < frameCount; ++i)  // without frame 0, which is this function
        LogError(std::to_string(i - 1) + "-[CallStack] : " + names.get()[i]);
}
