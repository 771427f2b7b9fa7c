// The game's own content for tests, made anew only when something changed.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>

#include "tools/pack.h"

inline const std::filesystem::path& Packed() {
    static const std::filesystem::path out = [] {
        const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "packed";
        for (const auto& mistake : tools::Pack("content", folder).mistakes) ADD_FAILURE() << mistake;
        return folder;
    }();
    return out;
}
