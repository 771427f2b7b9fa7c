// Packs the content for programs that analyse it, and opens the packed files.
#pragma once

#include <cstdio>
#include <filesystem>
#include <memory>
#include <stdexcept>
#include <string>

#include "engine/assets/bundle.h"
#include "engine/core/files.h"
#include "tools/pack.h"

// Packs the content into the folder "packed" beside the running program, and returns that folder. Prints
// what is missing in the content, and throws if the content has errors.
inline std::filesystem::path PackContentForTools(const std::filesystem::path& content) {
    auto packedContent = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "packed";
    const tools::PackReport report = tools::Pack(content, packedContent);
    for (const auto* lines : {&report.warnings, &report.errors})
        for (const std::string& line : *lines) std::fprintf(stderr, "%s\n", line.c_str());
    if (!report.errors.empty()) throw std::runtime_error("the content can't be packed");
    return packedContent;
}

// Opens a packed file. Throws if no file has this name.
inline std::shared_ptr<engine::Bundle> OpenPackedBundle(const std::filesystem::path& packedContent,
                                                        const std::string& name) {
    const auto bytes = engine::ReadFile(packedContent / "files" / name);
    auto bundle = bytes ? engine::Bundle::Open(name, *bytes) : nullptr;
    if (!bundle) throw std::runtime_error("there is no bundle called " + name);
    return bundle;
}
