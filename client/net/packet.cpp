#include "client/net/packet.h"

#include <bit>
#include <stdexcept>

#include "engine/core/text.h"

static_assert(std::endian::native == std::endian::little);

Packet::Packet(int type) : _type(type), _start(kHeader), _position(kHeader), _end(kHeader) {}

Packet::Packet(Bytes buffer, std::size_t position)
    : _start(position), _position(position), _buffer(std::move(buffer)) {
    _end = _buffer.size();
    if (position > _end) throw std::out_of_range("no packet there");
    _type = read<std::int16_t>();
    const auto length = static_cast<std::size_t>(read<std::uint16_t>());
    if (length < kHeader || length > _buffer.size() - position) throw std::out_of_range("no whole packet");
    _start = _position;
    _end = position + length;
}

Packet& Packet::Append(const void* bytes, std::size_t count) {
    if (kHeader + _buffer.size() + count > kMost) throw std::length_error("too much for one packet");
    const auto* first = static_cast<const std::uint8_t*>(bytes);
    _buffer.insert(_buffer.end(), first, first + count);
    return *this;
}

Packet& Packet::write(std::string_view text) {
    const std::u16string units = engine::ToUtf16(text);
    write(static_cast<std::int16_t>(units.size() * sizeof(char16_t)));
    return Append(units.data(), units.size() * sizeof(char16_t));
}

Packet::Bytes Packet::makeArray() const {
    Bytes bytes;
    for (const int value : {_type, static_cast<int>(kHeader + _buffer.size())}) {
        bytes.push_back(static_cast<std::uint8_t>(value));
        bytes.push_back(static_cast<std::uint8_t>(value >> 8));
    }
    bytes.insert(bytes.end(), _buffer.begin(), _buffer.end());
    return bytes;
}

const std::uint8_t* Packet::Next(std::size_t count) {
    if (count > _end - _position) throw std::out_of_range("the packet ends here");
    const std::uint8_t* bytes = _buffer.data() + _position;
    _position += count;
    return bytes;
}

std::string Packet::ReadText() {
    const auto count = static_cast<std::size_t>(read<std::uint16_t>());
    std::u16string units(count / sizeof(char16_t), 0);
    if (count) std::memcpy(units.data(), Next(count), units.size() * sizeof(char16_t));
    return engine::ToUtf8(units);
}
