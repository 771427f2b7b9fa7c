#include "client/net/packet.h"

#include <bit>
#include <stdexcept>

#include "engine/core/text.h"

static_assert(std::endian::native == std::endian::little);

Packet::Packet(int type) : _type(type), _start(kHeaderSize), _position(kHeaderSize), _end(kHeaderSize) {}

// Reads the header of the packet that starts at `position`, and checks that all of its bytes have arrived.
// The buffer can hold several packets. The packet's values lie between `_start` and `_end`.
Packet::Packet(Bytes buffer, std::size_t position)
    : _start(position), _position(position), _buffer(std::move(buffer)) {
    _end = _buffer.size();
    if (position > _end) throw std::out_of_range("the position is beyond the buffer");
    _type = read<std::int16_t>();
    const auto length = static_cast<std::size_t>(read<std::uint16_t>());
    if (length < kHeaderSize || length > _buffer.size() - position)
        throw std::out_of_range("the packet is incomplete");
    _start = _position;
    _end = position + length;
}

// Adds bytes to the end of a packet that is being written.
Packet& Packet::Append(const void* bytes, std::size_t count) {
    if (kHeaderSize + _buffer.size() + count > kMaxSize) throw std::length_error("the packet is too large");
    const auto* firstByte = static_cast<const std::uint8_t*>(bytes);
    _buffer.insert(_buffer.end(), firstByte, firstByte + count);
    return *this;
}

Packet& Packet::write(std::string_view text) {
    const std::u16string utf16 = engine::ToUtf16(text);
    const std::size_t byteCount = utf16.size() * sizeof(char16_t);
    write(static_cast<std::int16_t>(byteCount));
    return Append(utf16.data(), byteCount);
}

// Returns the header, which is the type and the length as two bytes each, and the values.
Packet::Bytes Packet::makeArray() const {
    const int length = static_cast<int>(kHeaderSize + _buffer.size());
    Bytes bytes;
    for (const int value : {_type, length}) {
        bytes.push_back(static_cast<std::uint8_t>(value));
        bytes.push_back(static_cast<std::uint8_t>(value >> 8));
    }
    bytes.insert(bytes.end(), _buffer.begin(), _buffer.end());
    return bytes;
}

// Returns the next `count` bytes, and moves on to the value after them.
const std::uint8_t* Packet::ReadBytes(std::size_t count) {
    if (count > _end - _position) throw std::out_of_range("read beyond the end of the packet");
    const std::uint8_t* bytes = _buffer.data() + _position;
    _position += count;
    return bytes;
}

std::string Packet::ReadText() {
    const auto byteCount = static_cast<std::size_t>(read<std::uint16_t>());
    std::u16string utf16(byteCount / sizeof(char16_t), 0);
    if (byteCount > 0) std::memcpy(utf16.data(), ReadBytes(byteCount), utf16.size() * sizeof(char16_t));
    return engine::ToUtf8(utf16);
}
