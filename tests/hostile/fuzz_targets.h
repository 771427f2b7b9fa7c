// Everything that reads bytes from outside: files, downloads, messages of servers.
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct FuzzTarget {
    const char* name;
    void (*read)(std::string_view bytes);   // may throw std::exception, and must do nothing worse
    std::vector<std::string> (*samples)();  // whole ones
};

const std::vector<FuzzTarget>& FuzzTargets();

// The same, with its errors caught. Needs a world to log to.
void RunFuzzTarget(const FuzzTarget& reader, std::string_view bytes);
