// The game's own content for tests. It is packed again only when something in it has changed.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>

#include "tools/pack.h"

// Packs the content at the first call, and returns the folder with the packed files.
inline const std::filesystem::path& PackedContentFolder() {
    static const std::filesystem::path packed = [] {
        const auto program = std::filesystem::read_symlink("/proc/self/exe");
        // A relative path, because the user who runs the tests may not be allowed to open the folders above.
        const auto folder =
            program.parent_path().lexically_relative(std::filesystem::current_path()) / "packed";
        for (const auto& error : tools::Pack("content", folder).errors) ADD_FAILURE() << error;
        return folder;
    }();
    return packed;
}
