// Where code says what it can't throw: the world puts its own log here.
#pragma once

#include <cstdio>
#include <string>

namespace engine {

inline void PrintLine(const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); }
inline void (*Log)(const std::string& line) = &PrintLine;

}  // namespace engine
