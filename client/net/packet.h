// Waits for callers; messages are the records in `net/protocol/`.
//
// Little-endian binary messages of an earlier transport: type and length (int16 each), then the values in
// the order they were written.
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
    // Throws when no whole packet begins there; reading throws when it would go beyond its end.
    Packet(Bytes buffer, std::size_t position);

    // Numbers, bools, vectors, rotations and records of them go in as they lie in memory.
    template <class T>
        requires std::is_trivially_copyable_v<T>
    Packet& write(const T& value) {
        return Append(&value, sizeof value);
    }
    Packet& write(std::string_view text);  // as UTF-16
    Packet& write(const char* text) { return write(std::string_view(text)); }
    Packet& write(const Bytes& bytes) { return Append(bytes.data(), bytes.size()); }
    Bytes makeArray() const;

    template <class T>
    T read() {
        if constexpr (std::is_same_v<T, std::string>) {
            return ReadText();
        } else {
            static_assert(std::is_trivially_copyable_v<T>);
            T value;
            std::memcpy(&value, Next(sizeof value), sizeof value);
            return value;
        }
    }
    void PntReadSetting() { _position = _start; }  // back to the first value

    int getType() const { return _type; }
    std::size_t getLength() const { return _end - _start + kHeader; }

private:
    static constexpr std::size_t kHeader = 4, kMost = 4096;

    Packet& Append(const void* bytes, std::size_t count);
    const std::uint8_t* Next(std::size_t count);
    std::string ReadText();

    int _type;
    std::size_t _start, _position, _end;
    Bytes _buffer;
};
