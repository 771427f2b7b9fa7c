// The log. While a World exists, it decides where the lines go. Otherwise, they go to the standard error
// output.
#pragma once

#include <string>
#include <string_view>

namespace engine {

// Replaces keys, tokens, passwords and device ids by "***", in texts like UKey:..., "XjToken":"..." and
// pw=... All lines have to pass through this function before they are written to a file or the console.
std::string MaskSecrets(std::string_view line);

// Writes the line to the standard error output, with the time and without secrets.
void LogToStderr(const std::string& line);

// Logs a problem that isn't thrown as an error.
inline void (*Log)(const std::string& line) = &LogToStderr;

}  // namespace engine
