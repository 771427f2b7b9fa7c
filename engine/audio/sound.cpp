#include "engine/audio/sound.h"

#include "engine/assets/asset_kind.h"
#include "engine/audio/sample_packing.h"
#include "engine/core/bytes.h"

namespace engine {

REGISTER_ASSET("sound", Sound)

Sound::Sound(std::string name, int rate, int channels, std::size_t count, std::string packed)
    : name(std::move(name)), rate(rate), channels(channels), count_(count), packed_(std::move(packed)) {}

Sound::Sound(std::string name, int rate, int channels, std::span<const std::int16_t> samples)
    : Sound(std::move(name), rate, channels, samples.size(), PackSamples(samples, channels)) {}

double Sound::Seconds() const { return static_cast<double>(count_) / rate / channels; }

std::vector<std::int16_t> Sound::Samples() const { return UnpackSamples(packed_, channels, count_); }

std::string Sound::Write() const {
    ByteWriter out;
    out.PutText(name);
    out.Put(static_cast<std::uint32_t>(rate));
    out.Put(static_cast<std::uint32_t>(channels));
    out.Put(static_cast<std::uint32_t>(count_));
    out.PutText(packed_);
    return out.bytes;
}

std::string Sound::ToWav() const {
    constexpr std::uint32_t kHeader = 36, kForm = 16, kSample = sizeof(std::int16_t);
    constexpr std::uint16_t kPlain = 1;
    const auto bytes = static_cast<std::uint32_t>(count_ * kSample), speed = static_cast<std::uint32_t>(rate);
    const auto frame = static_cast<std::uint16_t>(channels * static_cast<int>(kSample));
    ByteWriter out;
    out.bytes = "RIFF";
    out.Put(kHeader + bytes);
    out.bytes += "WAVEfmt ";
    out.Put(kForm);
    out.Put(kPlain);
    out.Put(static_cast<std::uint16_t>(channels));
    out.Put(speed);
    out.Put(speed * frame);
    out.Put(frame);
    out.Put(static_cast<std::uint16_t>(kSample * 8));
    out.bytes += "data";
    out.Put(bytes);
    for (const std::int16_t sample : Samples()) out.Put(sample);
    return out.bytes;
}

std::shared_ptr<Sound> Sound::Read(std::string_view bytes) {
    ByteReader in(bytes);
    const std::string_view name = in.TakeText();
    const auto rate = in.Take<std::uint32_t>(), channels = in.Take<std::uint32_t>(),
               count = in.Take<std::uint32_t>();
    const std::string_view packed = in.TakeText();
    in.End();
    if (rate < 4000 || rate > 192000 || channels < 1 || channels > 2 || count % channels ||
        count > MostSamplesIn(packed))
        throw DamagedBytes("a sound of an unknown form");
    return std::shared_ptr<Sound>(new Sound(std::string(name), static_cast<int>(rate),
                                            static_cast<int>(channels), count, std::string(packed)));
}

}  // namespace engine
