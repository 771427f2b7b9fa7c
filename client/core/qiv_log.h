// Writes the client's lines into the log.
#pragma once

#include <string>
#include <vector>

// All levels are written. The level is only a mark in front of the line.
class QivLog {
public:
    static void Log(const std::string& text);
    static void LogWarning(const std::string& text);
    static void LogError(const std::string& text);

    // The format functions append the values to the text. The text isn't a pattern: braces in it have no
    // meaning.
    static void LogFormat(const std::string& text, const std::vector<std::string>& args);
    static void LogWarningFormat(const std::string& text, const std::vector<std::string>& args);
    static void LogErrorFormat(const std::string& text, const std::vector<std::string>& args);

    static void WriteErrorLogCallStack();  // the functions that led to this call, one per line
};
