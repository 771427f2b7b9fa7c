// Bytes that repeat themselves, in less room.
#pragma once

#include <string>
#include <string_view>

namespace engine {

std::string Deflate(std::string_view bytes);
std::string Inflate(std::string_view small, std::size_t size);  // throws DamagedBytes if it wasn't so long

}  // namespace engine
