// Compression of data (zlib).
#pragma once

#include <string>
#include <string_view>

namespace engine {

std::string Deflate(std::string_view bytes);
// `size` is the length of the original data. Throws an error if the compressed data contains more or less.
std::string Inflate(std::string_view compressed, std::size_t size);

}  // namespace engine
