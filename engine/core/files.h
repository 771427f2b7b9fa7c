// Reads and writes whole files.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace engine {

// Returns null if the file can't be read.
std::optional<std::string> ReadFile(const std::filesystem::path& file);

// Maps a file into memory: the system loads only the parts that are used. The data stays valid when the file
// is replaced or deleted. Returns null if the file is empty or can't be read.
std::shared_ptr<const std::string_view> MemoryMapFile(const std::filesystem::path& file);

// Replaces the file at once: other programs see the old or the new content, even if this one is killed
// meanwhile. Creates missing folders. Returns whether the file was written; failures are logged.
//
// If `syncsToDisk` is true, waits until the content is on the disk. That takes much longer, so caches
// and other files that are checked when they are read, and can be created again, don't need it.
bool WriteFile(const std::filesystem::path& file, std::string_view bytes, bool syncsToDisk = true,
               unsigned permissions = 0644);

}  // namespace engine
