// The game's own content for tests, made anew only when something changed.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>

#include "tools/pack.h"

inline const std::filesystem::path& PackedContentFolder() {
    static const std::filesystem::path out = [] {
        const auto program = std::filesystem::read_symlink("/proc/self/exe");
        // From here: the folders above may be closed to whoever runs the tests.
        const auto folder =
            program.parent_path().lexically_relative(std::filesystem::current_path()) / "packed";
        for (const auto& mistake : tools::Pack("content", folder).errors) ADD_FAILURE() << mistake;
        return folder;
    }();
    return out;
}
