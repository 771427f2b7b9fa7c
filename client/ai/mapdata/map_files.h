// Functions for the files of raid maps.
#pragma once

#include <filesystem>
#include <string>

#include "engine/core/fields.h"
#include "engine/core/files.h"

namespace MapTool {

std::filesystem::path RaidMapFolder();

// Adds line breaks and indentation to JSON, so that people can read it. Outside of texts in quotation marks,
// `json` must not contain spaces or line breaks yet.
std::string PrettyPrintJson(const std::string& json);

// Reads a record from a JSON file. The record is empty if the file doesn't exist.
template <class T>
T ReadOrEmpty(const std::filesystem::path& file) {
    const auto text = engine::ReadFile(file);
    return text ? engine::FromJson<T>(*text) : T();
}

}  // namespace MapTool
