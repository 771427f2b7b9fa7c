// Binary data, as assets are stored in a bundle: numbers, texts and lists.
//
//     ByteWriter out;              ByteReader in(bytes);
//     out.Write(sampleRate);       const auto sampleRate = in.Read<int>();
//     out.WriteList(samples);      const auto samples = in.ReadList<std::int16_t>();
//     return out.bytes;
//
// Reading damaged data is safe: the reader throws an error before it would read past the end, or reserve more
// memory than the data could fill.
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

static_assert(std::endian::native == std::endian::little, "files contain little-endian numbers");

// The data is incomplete, or isn't what the reader expects.
struct CorruptDataError : std::runtime_error {
    explicit CorruptDataError(const char* reason = "incomplete or corrupt data")
        : std::runtime_error(reason) {}
};

class ByteWriter {
public:
    std::string bytes;

    template <class T>
    void Write(const T& value) {
        static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>);
        bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
    }
    void WriteString(std::string_view text) {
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
    explicit ByteReader(std::string_view bytes) : unread_(bytes) {}

    template <class T>
    T Read() {
        static_assert(std::is_trivially_copyable_v<T> && !std::is_same_v<T, bool>);
        T value;
        std::memcpy(&value, ReadBytes(sizeof value).data(), sizeof value);
        return value;
    }
    std::string_view ReadString() { return ReadBytes(Read<std::uint32_t>()); }
    template <class T>
    std::vector<T> ReadList() {
        static_assert(std::is_trivially_copyable_v<T> && !std::is_same_v<T, bool>);
        const std::size_t count = Read<std::uint32_t>();
        if (count > unread_.size() / sizeof(T)) throw CorruptDataError();
        std::vector<T> list(count);
        if (count) std::memcpy(list.data(), ReadBytes(count * sizeof(T)).data(), count * sizeof(T));
        return list;
    }
    std::string_view ReadBytes(std::size_t count) {
        if (count > unread_.size()) throw CorruptDataError();
        const std::string_view bytes = unread_.substr(0, count);
        unread_.remove_prefix(count);
        return bytes;
    }
    // Returns the number of bytes that haven't been read yet.
    std::size_t BytesLeft() const { return unread_.size(); }
    // Throws unless everything has been read.
    void ExpectEnd() const {
        if (!unread_.empty()) throw CorruptDataError("unexpected data at the end");
    }

private:
    std::string_view unread_;
};

}  // namespace engine
