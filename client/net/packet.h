// A binary message: its type and length (int16 each), and then the values in the order in which they were
// written. All numbers are little-endian.
//
// Not used yet: messages travel as JSON, see `net/protocol/`.
//
//     Packet packet(3);
//     packet.write(7).write("ab");
//     Packet read(packet.makeArray(), 0);
//     read.read<std::int32_t>();          // 7
//     read.read<std::string>();           // "ab"
#pragma once

#include <cstdint>
#include <cstring>
#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

class Packet {
public:
    using Bytes = std::vector<std::uint8_t>;

    explicit Packet(int type);
    // Reads the packet that starts at `position` in the buffer. Throws if it isn't complete; later, reading
    // values throws at the end of the packet.
    Packet(Bytes buffer, std::size_t position);

    // Writes numbers, bools, vectors, rotations and structs of them, just as they are in memory.
    template <class T>
        requires std::is_trivially_copyable_v<T>
    Packet& write(const T& value) {
        return Append(&value, sizeof value);
    }
    Packet& write(std::string_view text);  // length in bytes (int16), and the text as UTF-16
    Packet& write(const char* text) { return write(std::string_view(text)); }
    Packet& write(const Bytes& bytes) { return Append(bytes.data(), bytes.size()); }
    Bytes makeArray() const;  // the whole message

    template <class T>
    T read() {
        if constexpr (std::is_same_v<T, std::string>) {
            return ReadText();
        } else {
            static_assert(std::is_trivially_copyable_v<T>);
            T value;
            std::memcpy(&value, ReadBytes(sizeof value), sizeof value);
            return value;
        }
    }
    void PntReadSetting() { _position = _start; }  // starts reading again at the first value

    int getType() const { return _type; }
    std::size_t getLength() const { return _end - _start + kHeaderSize; }  // in bytes, with the header

private:
    static constexpr std::size_t kHeaderSize = 4, kMaxSize = 4096;  // bytes

    Packet& Append(const void* bytes, std::size_t count);
    const std::uint8_t* ReadBytes(std::size_t count);
    std::string ReadText();

    int _type;
    std::size_t _start;     // where the first value is in the buffer
    std::size_t _position;  // where the next value is read
    std::size_t _end;       // where the packet ends in the buffer
    Bytes _buffer;
};
