// The packer. It turns the readable sources in content/ into the files that the content server delivers:
//
//     OUT/files/...        everything that clients download, under the names that they ask for
//     OUT/host.json        what the servers themselves need of the tables
//     OUT/builtin.bundle   assets that come with the program
//
// content/README.md says what becomes of each source.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace tools {

struct PackReport {
    std::vector<std::string> errors;   // if there are any, the old files stay as they are
    std::vector<std::string> missing;  // warnings about assets and texts that don't exist yet
    bool changed = false;              // false if all files were up to date
};

// Takes only some hundredths of a second if no source has changed.
PackReport Pack(const std::filesystem::path& content, const std::filesystem::path& out);

}  // namespace tools
