// Turns the readable sources in content/ into what the content host serves:
//
//     OUT/files/...        config aside, all that clients ask for, by the names they use
//     OUT/host.json        what the host itself must know of the tables
//     OUT/builtin.bundle   what comes with the program
//
// content/README.md tells which source becomes what.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace tools {

struct PackReport {
    std::vector<std::string> errors;   // nothing is written as long as there are any
    std::vector<std::string> missing;  // what is named but not there yet
    bool changed = false;              // otherwise all was as it should be
};

// Takes some hundredths of a second when the sources are as they were.
PackReport Pack(const std::filesystem::path& content, const std::filesystem::path& out);

}  // namespace tools
