#include "engine/audio/sound.h"

#include <algorithm>

#include "engine/assets/asset_kind.h"
#include "engine/audio/opus_codec.h"
#include "engine/core/bytes.h"
#include "engine/core/worker.h"

namespace engine {

REGISTER_ASSET("sound", Sound)

namespace {

constexpr std::size_t kMostSeconds = 300;

bool IsReady(const std::shared_future<Sound::Samples16>& samples) {
    return samples.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

// What lies before the edge belongs to the end.
Sound::Samples16 Unpack(const std::string& packed, int channels, std::size_t edge, std::size_t count) {
    Sound::Samples16 samples = DecodeOpus(packed, channels, edge + count);
    samples.erase(samples.begin(),
                  samples.begin() + static_cast<std::ptrdiff_t>(std::min(edge, samples.size())));
    return samples;
}

}  // namespace

Sound::Sound(std::string name, int rate, int channels, std::size_t edge, std::size_t count,
             std::string_view packed)
    : name(std::move(name)),
      rate(rate),
      channels(channels),
      edge_(edge),
      count_(count),
      packed_(std::make_shared<const std::string>(packed)) {}

Sound::Sound(std::string name, int rate, int channels, std::span<const std::int16_t> samples)
    : name(std::move(name)), rate(rate), channels(channels), count_(samples.size()) {
    std::promise<Samples16> made;
    made.set_value({samples.begin(), samples.end()});
    samples_ = made.get_future().share();
}

double Sound::Seconds() const { return static_cast<double>(count_) / rate / channels; }

bool Sound::TryUnpack() const {
    static Worker forShort, forLong;              // no button waits for music
    constexpr std::size_t kLong = 8, kFirst = 4;  // seconds
    if (!samples_.valid()) {
        const std::size_t second = static_cast<std::size_t>(rate * channels);
        const bool isLong = count_ > kLong * second;
        const auto unpack = [&](std::size_t count) {
            return (isLong ? forLong : forShort)
                .Do([packed = packed_, channels = channels, edge = edge_, count] {
                    return Unpack(*packed, channels, edge, count);
                })
                .share();
        };
        if (isLong) first_ = unpack(kFirst * second);
        samples_ = unpack(count_);
    }
    return IsReady(samples_);
}

std::shared_ptr<const Sound> Sound::Beginning() const {
    if (!beginning_ && first_.valid() && IsReady(first_))
        beginning_ = std::make_shared<Sound>(name, rate, channels, first_.get());
    return beginning_;
}

Sound::Samples16 Sound::Samples() const {
    TryUnpack();
    return samples_.get();
}

void Sound::ReleaseSamples() const {
    if (packed_) samples_ = first_ = {}, beginning_ = nullptr;
}

// What plays round and round is packed with its end before its start, and the other way round: else the
// seam would be heard.
std::string Sound::Write() const {
    Samples16 samples = Samples();
    const std::size_t edge = std::min(samples.size(), static_cast<std::size_t>(rate / 25 * channels));
    const auto length = static_cast<std::ptrdiff_t>(edge);
    const Samples16 start(samples.begin(), samples.begin() + length),
        end(samples.end() - length, samples.end());
    constexpr int kSilent = 300;
    const auto isLoud = [](int sample) { return std::abs(sample) > kSilent; };
    if (std::any_of(end.begin() + length / 2, end.end(), isLoud))
        samples.insert(samples.end(), start.begin(), start.end());
    samples.insert(samples.begin(), end.begin(), end.end());
    const auto packedCount = [&](std::size_t count) {
        return count / static_cast<std::size_t>(channels) * kOpusSampleRate / static_cast<std::size_t>(rate) *
               static_cast<std::size_t>(channels);
    };
    ByteWriter out;
    out.WriteText(name);
    out.Write(static_cast<std::uint32_t>(channels));
    out.Write(static_cast<std::uint32_t>(packedCount(edge)));
    out.Write(static_cast<std::uint32_t>(packedCount(count_)));
    out.WriteText(EncodeOpus(samples, channels, rate));
    return out.bytes;
}

std::string Sound::ToWav() const {
    constexpr std::uint32_t kHeader = 36, kForm = 16, kSample = sizeof(std::int16_t);
    constexpr std::uint16_t kPlain = 1;
    const auto bytes = static_cast<std::uint32_t>(count_ * kSample), speed = static_cast<std::uint32_t>(rate);
    const auto frame = static_cast<std::uint16_t>(channels * static_cast<int>(kSample));
    ByteWriter out;
    out.bytes = "RIFF";
    out.Write(kHeader + bytes);
    out.bytes += "WAVEfmt ";
    out.Write(kForm);
    out.Write(kPlain);
    out.Write(static_cast<std::uint16_t>(channels));
    out.Write(speed);
    out.Write(speed * frame);
    out.Write(frame);
    out.Write(static_cast<std::uint16_t>(kSample * 8));
    out.bytes += "data";
    out.Write(bytes);
    for (const std::int16_t sample : Samples()) out.Write(sample);
    return out.bytes;
}

std::shared_ptr<Sound> Sound::Read(std::string_view bytes) {
    ByteReader in(bytes);
    const std::string_view name = in.ReadText();
    const auto channels = in.Read<std::uint32_t>(), edge = in.Read<std::uint32_t>(),
               count = in.Read<std::uint32_t>();
    const std::string_view packed = in.ReadText();
    in.End();
    if (channels < 1 || channels > 2 || count % channels || edge % channels || edge > kOpusSampleRate ||
        count > kMostSeconds * kOpusSampleRate * channels)
        throw DamagedBytes("a sound of an unknown form");
    return std::shared_ptr<Sound>(
        new Sound(std::string(name), kOpusSampleRate, static_cast<int>(channels), edge, count, packed));
}

}  // namespace engine
