#include "engine/audio/sound.h"

#include <cstring>

#include "engine/assets/asset_kind.h"

namespace engine {

REGISTER_ASSET("sound", Sound)

namespace {

constexpr std::uint32_t kHead = 12, kChunkHead = 8;

template <class T>
T Number(std::string_view bytes, std::size_t at) {
    T number;
    if (at + sizeof(T) > bytes.size()) throw JsonError("the sound is cut off");
    std::memcpy(&number, bytes.data() + at, sizeof(T));
    return number;
}

template <class... Numbers>
void Append(std::string& bytes, Numbers... numbers) {
    (bytes.append(reinterpret_cast<const char*>(&numbers), sizeof(numbers)), ...);
}

void AppendChunk(std::string& bytes, std::string_view kind, std::string_view content) {
    bytes += kind;
    Append(bytes, static_cast<std::uint32_t>(content.size()));
    bytes += content;
    if (content.size() % 2) bytes += '\0';
}

}  // namespace

double Sound::Seconds() const {
    return static_cast<double>(samples.size()) / static_cast<double>(rate) / channels;
}

std::string Sound::Write() const {
    std::string format, text = "INFO", body = "WAVE", file;
    const auto frame = static_cast<std::uint16_t>(channels * 2);
    Append(format, std::uint16_t(1), static_cast<std::uint16_t>(channels), static_cast<std::uint32_t>(rate),
           static_cast<std::uint32_t>(rate * frame), frame, std::uint16_t(16));
    AppendChunk(text, "INAM", name + '\0');
    AppendChunk(body, "fmt ", format);
    AppendChunk(body, "LIST", text);
    AppendChunk(body, "data", {reinterpret_cast<const char*>(samples.data()), samples.size() * 2});
    AppendChunk(file, "RIFF", body);
    return file;
}

std::shared_ptr<Sound> Sound::Read(std::string_view bytes) {
    if (bytes.size() < kHead || !bytes.starts_with("RIFF") || bytes.substr(8, 4) != "WAVE")
        throw JsonError("not a sound");
    auto sound = std::make_shared<Sound>();
    bool known = false;
    for (std::size_t at = kHead; at < bytes.size();) {
        const std::string_view kind = bytes.substr(at, 4);
        const std::size_t size = Number<std::uint32_t>(bytes, at + 4);
        if (size > bytes.size() - at - kChunkHead) throw JsonError("the sound is cut off");
        const std::string_view content = bytes.substr(at + kChunkHead, size);
        if (kind == "fmt ") {
            sound->channels = Number<std::uint16_t>(content, 2);
            const auto rate = Number<std::uint32_t>(content, 4);
            if (Number<std::uint16_t>(content, 0) != 1 || Number<std::uint16_t>(content, 14) != 16 ||
                sound->channels < 1 || sound->channels > 2 || rate < 4000 || rate > 192000)
                throw JsonError("a sound of an unknown form");
            sound->rate = static_cast<int>(rate);
            known = true;
        } else if (kind == "LIST" && content.starts_with("INFOINAM")) {
            const std::string_view name = content.substr(4 + kChunkHead);
            sound->name = name.substr(0, name.find('\0'));
        } else if (kind == "data") {
            if (!known) break;
            sound->samples.resize(size / 2 / static_cast<std::size_t>(sound->channels) *
                                  static_cast<std::size_t>(sound->channels));
            if (!sound->samples.empty())
                std::memcpy(sound->samples.data(), content.data(), sound->samples.size() * 2);
            return sound;
        }
        at += kChunkHead + size + size % 2;
    }
    throw JsonError("a sound without samples");
}

}  // namespace engine
