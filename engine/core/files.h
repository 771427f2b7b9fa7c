// Whole files.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace engine {

std::optional<std::string> ReadFile(const std::filesystem::path& file);  // none if it can't be read

// The bytes where the file system keeps them: nothing is copied, and what is looked at is read. They stay
// when the file is replaced or deleted. None if it is empty or can't be read.
std::shared_ptr<const std::string_view> MapFile(const std::filesystem::path& file);

// All or nothing, also when the program is killed meanwhile: others see the old file or the new one. Makes
// the folder. Answers whether it is written; a failure is logged.
//
// A power cut may leave a damaged file behind when it is not `flushed`. That is much faster, and will do for
// what can be checked and made again.
bool WriteFile(const std::filesystem::path& file, std::string_view bytes, bool flushed = true,
               unsigned rights = 0644);

}  // namespace engine
