#include "engine/audio/sound.h"

#include <algorithm>

#include "engine/assets/asset_kind.h"
#include "engine/audio/opus_codec.h"
#include "engine/core/bytes.h"
#include "engine/core/worker.h"

namespace engine {

REGISTER_ASSET("sound", Sound)

namespace {

constexpr std::size_t kMaxSeconds = 300;

bool IsReady(const std::shared_future<Sound::Samples16>& samples) {
    return samples.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

// Decodes the first `sampleCount` samples of a sound. The samples of the pre-roll before them are skipped:
// they are a copy of the sound's end, which only makes loops seamless.
Sound::Samples16 Decode(const std::string& encoded, int channelCount, std::size_t preRollSampleCount,
                        std::size_t sampleCount) {
    Sound::Samples16 samples = DecodeOpus(encoded, channelCount, preRollSampleCount + sampleCount);
    const auto start = static_cast<std::ptrdiff_t>(std::min(preRollSampleCount, samples.size()));
    samples.erase(samples.begin(), samples.begin() + start);
    return samples;
}

// Prepares the samples of a sound that can be played in a loop. Compression changes each sample depending on
// its neighbours. In a loop, the end is followed by the start, so a copy of the end is put before the sound,
// and a copy of the start after it. Otherwise the seam would be audible. The copy at the end is left out if
// the sound ends silently, because compression would make the start audible in that silence.
Sound::Samples16 AddLoopEdges(Sound::Samples16 samples, std::size_t edgeLength) {
    constexpr int kMaxSilentSample = 300;
    const auto length = static_cast<std::ptrdiff_t>(edgeLength);
    const Sound::Samples16 start(samples.begin(), samples.begin() + length);
    const Sound::Samples16 end(samples.end() - length, samples.end());
    const bool endsLoudly = std::any_of(end.begin() + length / 2, end.end(),
                                        [](int sample) { return std::abs(sample) > kMaxSilentSample; });
    if (endsLoudly) samples.insert(samples.end(), start.begin(), start.end());
    samples.insert(samples.begin(), end.begin(), end.end());
    return samples;
}

// Decoding changes the sample rate to kOpusSampleRate. Converts the number of samples before that change,
// `count`, to the number afterwards. Both numbers include all channels.
std::uint32_t CountAfterDecoding(std::size_t count, int rate, int channelCount) {
    const auto channels = static_cast<std::size_t>(channelCount);
    const std::size_t samplesPerChannel = count / channels;
    return static_cast<std::uint32_t>(samplesPerChannel * kOpusSampleRate / static_cast<std::size_t>(rate) *
                                      channels);
}

// Throws if a stored sound has an invalid number of channels or an invalid length, so that a damaged file
// can't claim too much memory. Both sample counts include all channels.
void ThrowIfInvalid(std::uint32_t channelCount, std::uint32_t preRollSampleCount, std::uint32_t sampleCount) {
    if (channelCount < 1 || channelCount > 2)
        throw CorruptDataError("a sound with an invalid number of channels");
    const bool hasSameLengthInAllChannels =
        sampleCount % channelCount == 0 && preRollSampleCount % channelCount == 0;
    const bool isTooLong =
        preRollSampleCount > kOpusSampleRate || sampleCount > kMaxSeconds * kOpusSampleRate * channelCount;
    if (!hasSameLengthInAllChannels || isTooLong) throw CorruptDataError("a sound with an invalid length");
}

}  // namespace

Sound::Sound(std::string name, int rate, int channelCount, std::size_t preRollSampleCount,
             std::size_t sampleCount, std::string_view encoded)
    : name(std::move(name)),
      rate(rate),
      channelCount(channelCount),
      preRollSampleCount_(preRollSampleCount),
      sampleCount_(sampleCount),
      encoded_(std::make_shared<const std::string>(encoded)) {}

Sound::Sound(std::string name, int rate, int channelCount, std::span<const std::int16_t> samples)
    : name(std::move(name)), rate(rate), channelCount(channelCount), sampleCount_(samples.size()) {
    std::promise<Samples16> promise;
    promise.set_value({samples.begin(), samples.end()});
    samples_ = promise.get_future().share();
}

double Sound::Seconds() const { return static_cast<double>(sampleCount_) / rate / channelCount; }

bool Sound::TryDecode() const {
    if (!samples_.valid()) StartDecoding();
    return IsReady(samples_);
}

// Lets the worker decode the first `sampleCount` samples, of all channels together.
std::shared_future<Sound::Samples16> Sound::DecodeInBackground(Worker& worker,
                                                               std::size_t sampleCount) const {
    // Contains copies instead of `this`, because the sound may be destroyed before the worker decodes it.
    const auto decode = [encoded = encoded_, channelCount = channelCount,
                         preRollSampleCount = preRollSampleCount_, sampleCount] {
        return Decode(*encoded, channelCount, preRollSampleCount, sampleCount);
    };
    return worker.Enqueue(decode).share();
}

// Starts to decode the samples on another thread. Long sounds are decoded twice: first only their beginning,
// so that it can be played soon. The function is const, because the decoded samples are only a cache.
void Sound::StartDecoding() const {
    static Worker shortSoundWorker, longSoundWorker;  // the sound of a button doesn't wait for music
    constexpr std::size_t kLongSoundSeconds = 8, kBeginningSeconds = 4;
    const auto samplesPerSecond = static_cast<std::size_t>(rate * channelCount);
    const bool isLong = sampleCount_ > kLongSoundSeconds * samplesPerSecond;
    Worker& worker = isLong ? longSoundWorker : shortSoundWorker;
    if (isLong) beginningSamples_ = DecodeInBackground(worker, kBeginningSeconds * samplesPerSecond);
    samples_ = DecodeInBackground(worker, sampleCount_);
}

std::shared_ptr<const Sound> Sound::Beginning() const {
    if (!beginning_ && beginningSamples_.valid() && IsReady(beginningSamples_))
        beginning_ = std::make_shared<Sound>(name, rate, channelCount, beginningSamples_.get());
    return beginning_;
}

Sound::Samples16 Sound::Samples() const {
    TryDecode();
    return samples_.get();
}

// Frees the decoded samples. They are decoded again if they are needed later.
void Sound::ReleaseSamples() const {
    if (!encoded_) return;  // the samples couldn't be decoded again
    samples_ = beginningSamples_ = {};
    beginning_ = nullptr;
}

// Returns the compressed sound, as it is stored in bundles. Compression changes each sample depending on its
// neighbours. In a loop, the start follows the end. So a copy of the last 40 ms, the pre-roll, is encoded
// before the start, and cut off after decoding. Otherwise the seam of the loop would be audible.
std::string Sound::Write() const {
    const Samples16 samples = Samples();
    const auto maxPreRollSampleCount = static_cast<std::size_t>(rate / 25 * channelCount);  // 40 ms
    const std::size_t preRollSampleCount = std::min(samples.size(), maxPreRollSampleCount);
    ByteWriter out;
    out.WriteString(name);
    out.Write(static_cast<std::uint32_t>(channelCount));
    out.Write(CountAfterDecoding(preRollSampleCount, rate, channelCount));
    out.Write(CountAfterDecoding(sampleCount_, rate, channelCount));
    out.WriteString(EncodeOpus(AddLoopEdges(samples, preRollSampleCount), channelCount, rate));
    return out.bytes;
}

// Writes the part of a WAV file that says how its samples are stored.
static void WriteWavFormat(int channelCount, std::uint32_t sampleRate, ByteWriter& out) {
    constexpr std::uint32_t kFormatChunkSize = 16;
    constexpr std::uint16_t kPcmFormat = 1;  // uncompressed
    constexpr std::uint16_t kBitsPerSample = 16;
    const auto bytesPerFrame = static_cast<std::uint16_t>(channelCount * kBitsPerSample / 8);
    const std::uint32_t bytesPerSecond = sampleRate * bytesPerFrame;
    out.bytes += "fmt ";
    out.Write(kFormatChunkSize);
    out.Write(kPcmFormat);
    out.Write(static_cast<std::uint16_t>(channelCount));
    out.Write(sampleRate);
    out.Write(bytesPerSecond);
    out.Write(bytesPerFrame);
    out.Write(kBitsPerSample);
}

// Returns the sound as a WAV file, so that other programs can play what our tools write.
std::string Sound::ToWav() const {
    constexpr std::uint32_t kHeaderBytesAfterFileSize = 36;
    const auto dataSize = static_cast<std::uint32_t>(sampleCount_ * sizeof(std::int16_t));
    ByteWriter out;
    out.bytes = "RIFF";
    out.Write(kHeaderBytesAfterFileSize + dataSize);
    out.bytes += "WAVE";
    WriteWavFormat(channelCount, static_cast<std::uint32_t>(rate), out);
    out.bytes += "data";
    out.Write(dataSize);
    for (const std::int16_t sample : Samples()) out.Write(sample);
    return out.bytes;
}

// Creates a sound from what Write() has returned. The samples stay compressed until the sound is played.
std::shared_ptr<Sound> Sound::Read(std::string_view bytes) {
    ByteReader in(bytes);
    const std::string_view name = in.ReadString();
    const auto channelCount = in.Read<std::uint32_t>();
    // The pre-roll is a copy of the sound's end before its start. The decoder needs it to begin a loop
    // without an audible seam, and then skips it.
    const auto preRollSampleCount = in.Read<std::uint32_t>();
    const auto sampleCount = in.Read<std::uint32_t>();  // without the pre-roll
    const std::string_view encoded = in.ReadString();
    in.ExpectEnd();
    ThrowIfInvalid(channelCount, preRollSampleCount, sampleCount);
    return std::shared_ptr<Sound>(new Sound(std::string(name), kOpusSampleRate,
                                            static_cast<int>(channelCount), preRollSampleCount, sampleCount,
                                            encoded));
}

}  // namespace engine
