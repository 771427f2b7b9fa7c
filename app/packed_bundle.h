// Opens the files that the packer has written.
#pragma once

#include <filesystem>
#include <memory>
#include <stdexcept>
#include <string>

#include "engine/assets/bundle.h"
#include "engine/core/files.h"

namespace maps {

// `packed` is the packer's folder. Throws if it has no bundle of this name.
inline std::shared_ptr<engine::Bundle> OpenBundle(const std::filesystem::path& packed,
                                                  const std::string& name) {
    const auto bytes = engine::ReadFile(packed / "files" / name);
    auto bundle = bytes ? engine::Bundle::Open(name, *bytes) : nullptr;
    if (!bundle) throw std::runtime_error("there is no bundle called " + name);
    return bundle;
}

}  // namespace maps
