#include "engine/core/deflate.h"

#include <zlib.h>

#include "engine/core/bytes.h"

namespace engine {

namespace {

constexpr std::size_t kMaxCompressionRatio = 1032;  // the highest that the deflate format can reach

const Bytef* Bytes(std::string_view text) { return reinterpret_cast<const Bytef*>(text.data()); }
Bytef* Bytes(std::string& text) { return reinterpret_cast<Bytef*>(text.data()); }

}  // namespace

std::string Deflate(std::string_view bytes) {
    uLongf length = compressBound(bytes.size());
    std::string compressed(length, '\0');
    if (compress2(Bytes(compressed), &length, Bytes(bytes), bytes.size(), Z_DEFAULT_COMPRESSION) != Z_OK)
        throw std::bad_alloc();  // the only possible reason, because `compressed` is large enough
    compressed.resize(length);
    return compressed;
}

std::string Inflate(std::string_view compressed, std::size_t size) {
    // A damaged file may claim any size: no memory is reserved for one that is impossible.
    if (size / kMaxCompressionRatio > compressed.size()) throw CorruptDataError();
    std::string bytes(size, '\0');
    uLongf length = size;
    const int result = uncompress(Bytes(bytes), &length, Bytes(compressed), compressed.size());
    if (result != Z_OK || length != size) throw CorruptDataError();
    return bytes;
}

}  // namespace engine
