// The packer turns the sources in content/, which people edit, into the files that clients and servers read:
//
//     OUT/files/...        everything that clients download, under the names that they ask for
//     OUT/host.json        the tables, for the servers
//     OUT/builtin.bundle   assets that come with the program
//
// content/README.md says what becomes of each source.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace tools {

struct PackReport {
    std::vector<std::string> errors;    // if there are any, the old files stay as they are
    std::vector<std::string> warnings;  // about assets and texts that don't exist yet
    bool hasPacked = false;             // false if all files were up to date
};

// Turns the sources in `contentFolder` into the files that clients and servers read. If nothing has changed
// since the last time, this takes only some hundredths of a second.
PackReport Pack(const std::filesystem::path& contentFolder, const std::filesystem::path& outputFolder);

}  // namespace tools
