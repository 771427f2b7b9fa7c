// Whole files.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace engine {

std::optional<std::string> ReadFile(const std::filesystem::path& file);  // none if it can't be read

// All or nothing, also when the program is killed meanwhile: others see the old file or the new one. Makes
// the folder. Answers whether it is written; a failure is logged.
//
// A power cut may leave a damaged file behind when it is not `flushed`. That is much faster, and will do for
// what can be checked and made again.
bool WriteFile(const std::filesystem::path& file, std::string_view bytes, bool flushed = true);

}  // namespace engine
