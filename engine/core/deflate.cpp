#include "engine/core/deflate.h"

#include <zlib.h>

#include "engine/core/bytes.h"

namespace engine {

namespace {

constexpr std::size_t kMostTimes = 1032;  // no byte stands for more

const Bytef* Bytes(std::string_view text) { return reinterpret_cast<const Bytef*>(text.data()); }
Bytef* Bytes(std::string& text) { return reinterpret_cast<Bytef*>(text.data()); }

}  // namespace

std::string Deflate(std::string_view bytes) {
    uLongf length = compressBound(bytes.size());
    std::string small(length, '\0');
    if (compress2(Bytes(small), &length, Bytes(bytes), bytes.size(), Z_DEFAULT_COMPRESSION) != Z_OK)
        throw std::bad_alloc();
    small.resize(length);
    return small;
}

std::string Inflate(std::string_view small, std::size_t size) {
    if (size / kMostTimes > small.size()) throw DamagedBytes();
    std::string bytes(size, '\0');
    uLongf length = size;
    if (uncompress(Bytes(bytes), &length, Bytes(small), small.size()) != Z_OK || length != size)
        throw DamagedBytes();
    return bytes;
}

}  // namespace engine
