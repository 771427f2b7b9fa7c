// The client's lines in the log.
#pragma once

#include <string>
#include <vector>

// Anything shows: the level is a mark for whoever reads.
class QivLog {
public:
    static void Log(const std::string& text);
    static void LogWarning(const std::string& text);
    static void LogError(const std::string& text);

    // The values follow the text. It is no pattern: braces stay as they are.
    static void LogFormat(const std::string& text, const std::vector<std::string>& args);
    static void LogWarningFormat(const std::string& text, const std::vector<std::string>& args);
    static void LogErrorFormat(const std::string& text, const std::vector<std::string>& args);

    static void WriteErrorLogCallStack();  // who called, a line each
};
