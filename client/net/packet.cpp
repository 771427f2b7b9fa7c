#include "client/net/packet.h"

#include <bit>
#include <stdexcept>

#include "engine/core/text.h"

static_assert(std::endian::native == std::endian::little);

Packet::Packet(int type) : type_(type), start_(kHeader), position_(kHeader), end_(kHeader) {}

Packet::Packet(Bytes buffer, std::size_t position)
    : start_(position), position_(position), buffer_(std::move(buffer)) {
    end_ = buffer_.size();
    if (position > end_) throw std::out_of_range("no packet there");
    type_ = read<std::int16_t>();
    const auto length = static_cast<std::size_t>(read<std::uint16_t>());
    if (length < kHeader || length > buffer_.size() - position) throw std::out_of_range("no whole packet");
    start_ = position_;
    end_ = position + length;
}

Packet& Packet::Append(const void* bytes, std::size_t count) {
    if (kHeader + buffer_.size() + count > kMost) throw std::length_error("too much for one packet");
    const auto* first = static_cast<const std::uint8_t*>(bytes);
    buffer_.insert(buffer_.end(), first, first + count);
    return *this;
}

Packet& Packet::write(std::string_view text) {
    const std::u16string units = engine::ToUtf16(text);
    write(static_cast<std::int16_t>(units.size() * sizeof(char16_t)));
    return Append(units.data(), units.size() * sizeof(char16_t));
}

Packet::Bytes Packet::makeArray() const {
    Bytes bytes;
    for (const int value : {type_, static_cast<int>(kHeader + buffer_.size())}) {
        bytes.push_back(static_cast<std::uint8_t>(value));
        bytes.push_back(static_cast<std::uint8_t>(value >> 8));
    }
    bytes.insert(bytes.end(), buffer_.begin(), buffer_.end());
    return bytes;
}

const std::uint8_t* Packet::Next(std::size_t count) {
    if (count > end_ - position_) throw std::out_of_range("the packet ends here");
    const std::uint8_t* bytes = buffer_.data() + position_;
    position_ += count;
    return bytes;
}

std::string Packet::ReadText() {
    const auto count = static_cast<std::size_t>(read<std::uint16_t>());
    std::u16string units(count / sizeof(char16_t), 0);
    if (count) std::memcpy(units.data(), Next(count), units.size() * sizeof(char16_t));
    return engine::ToUtf8(units);
}
