// Numbers, texts and lists as bytes: how assets stand in a bundle. Whatever the bytes hold, the reader never
// leaves them and never makes a list longer than they could fill.
//
//     ByteWriter out;                            ByteReader in(bytes);
//     out.Write(rate), out.WriteList(samples);   const auto rate = in.Read<int>();
//     return out.bytes;                          samples = in.ReadList<std::int16_t>(); in.End();
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace engine {

static_assert(std::endian::native == std::endian::little, "files begin their numbers with the low byte");

struct DamagedBytes : std::runtime_error {
    explicit DamagedBytes(const char* why = "cut off or damaged") : std::runtime_error(why) {}
};

class ByteWriter {
public:
    std::string bytes;

    template <class T>
    void Write(const T& value) {
        static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>);
        bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
    }
    void WriteText(std::string_view text) {
        Write(static_cast<std::uint32_t>(text.size()));
        bytes += text;
    }
    template <class T>
    void WriteList(const std::vector<T>& list) {
        static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>);
        Write(static_cast<std::uint32_t>(list.size()));
        bytes.append(reinterpret_cast<const char*>(list.data()), list.size() * sizeof(T));
    }
};

class ByteReader {
public:
    explicit ByteReader(std::string_view bytes) : rest_(bytes) {}

    template <class T>
    T Read() {
        static_assert(std::is_trivially_copyable_v<T> && !std::is_same_v<T, bool>);
        T value;
        std::memcpy(&value, ReadBytes(sizeof value).data(), sizeof value);
        return value;
    }
    std::string_view ReadText() { return ReadBytes(Read<std::uint32_t>()); }
    template <class T>
    std::vector<T> ReadList() {
        static_assert(std::is_trivially_copyable_v<T> && !std::is_same_v<T, bool>);
        const std::size_t count = Read<std::uint32_t>();
        if (count > rest_.size() / sizeof(T)) throw DamagedBytes();
        std::vector<T> list(count);
        if (count) std::memcpy(list.data(), ReadBytes(count * sizeof(T)).data(), count * sizeof(T));
        return list;
    }
    std::string_view ReadBytes(std::size_t count) {
        if (count > rest_.size()) throw DamagedBytes();
        const std::string_view taken = rest_.substr(0, count);
        rest_.remove_prefix(count);
        return taken;
    }
    std::size_t Left() const { return rest_.size(); }
    void End() const {
        if (!rest_.empty()) throw DamagedBytes("longer than it should be");
    }

private:
    std::string_view rest_;
};

}  // namespace engine
