// Where code says what it can't throw: the world puts its own log here.
//
// Whoever writes a line down masks it first, so that keys, tokens, passwords and device ids stay out of it.
#pragma once

#include <string>
#include <string_view>

namespace engine {

// "***" in place of the value behind each name that ends like a secret's: UKey:..., "XjToken":"...", pw=...
std::string MaskSecrets(std::string_view line);

void PrintLine(const std::string& line);  // masked, with the time, to the error output
inline void (*Log)(const std::string& line) = &PrintLine;

}  // namespace engine
