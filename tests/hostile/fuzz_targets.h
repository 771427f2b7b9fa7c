// The parsers of everything that the program reads from outside: files, downloads and messages of servers.
// Tests and a fuzzer feed them with damaged input.
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct FuzzTarget {
    const char* name;
    void (*read)(std::string_view bytes);  // may throw a std::exception for damaged input, but must not crash
    std::vector<std::string> (*samples)();  // returns valid input
};

const std::vector<FuzzTarget>& FuzzTargets();

// Lets a parser read the bytes, and ignores its exceptions. Needs a world to log to.
void RunFuzzTarget(const FuzzTarget& target, std::string_view bytes);
