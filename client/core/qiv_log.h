// The client's lines in the log.
#pragma once

#include <string>

// Anything shows: the level is a mark for whoever reads.
class QivLog {
public:
    static void Log(const std::string& text);
    static void LogWarning(const std::string& text);
    static void LogError(const std::string& text);
};
