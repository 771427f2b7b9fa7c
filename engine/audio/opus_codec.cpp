#include "engine/audio/opus_codec.h"

#include <opus/opusenc.h>
#include <opus/opusfile.h>

#include <algorithm>
#include <memory>
#include <stdexcept>

namespace engine {

namespace {

constexpr int kMonoBitRate = 56000, kStereoBitRate = 88000;  // bits per second

// The encoder calls this with its output. `text` is the std::string that collects it.
int AppendToString(void* text, const unsigned char* bytes, opus_int32 size) {
    static_cast<std::string*>(text)->append(reinterpret_cast<const char*>(bytes),
                                            static_cast<std::size_t>(size));
    return 0;  // no error
}

// The encoder calls this at the end. There is no file to close, because the output is a std::string.
int NoOpClose(void*) { return 0; }

using EncoderPointer = std::unique_ptr<OggOpusEnc, void (*)(OggOpusEnc*)>;
using TagsPointer = std::unique_ptr<OggOpusComments, void (*)(OggOpusComments*)>;

// Creates an encoder that appends its output to `encoded`, which has to outlive the encoder.
EncoderPointer CreateEncoder(std::string* encoded, int channelCount, int sampleRate) {
    const OpusEncCallbacks callbacks{&AppendToString, &NoOpClose};
    const TagsPointer noTags(ope_comments_create(), &ope_comments_destroy);
    constexpr int kMappingFamily = 0;  // the codec's order of the channels for mono and stereo
    EncoderPointer encoder(ope_encoder_create_callbacks(&callbacks, encoded, noTags.get(), sampleRate,
                                                        channelCount, kMappingFamily, /*error=*/nullptr),
                           &ope_encoder_destroy);
    if (!encoder) throw std::runtime_error("can't create an Opus encoder");
    ope_encoder_ctl(encoder.get(), OPE_SET_SERIALNO(1));  // a random number would change the file each time
    ope_encoder_ctl(encoder.get(), OPUS_SET_BITRATE(channelCount == 1 ? kMonoBitRate : kStereoBitRate));
    return encoder;
}

}  // namespace

// Compresses samples to an Opus file. The same samples always give the same file, because a bundle's hash
// depends on it: with a new hash, players would download the unchanged bundle again.
std::string EncodeOpus(std::span<const std::int16_t> samples, int channelCount, int sampleRate) {
    std::string encoded;
    const EncoderPointer encoder = CreateEncoder(&encoded, channelCount, sampleRate);
    // The results of these calls needn't be checked, because AppendToString() never reports an error.
    const int samplesPerChannel = static_cast<int>(samples.size()) / channelCount;
    ope_encoder_write(encoder.get(), samples.data(), samplesPerChannel);
    ope_encoder_drain(encoder.get());
    return encoded;
}

// Returns the samples of an Opus file in mono or stereo, but at most the first `maxSamples` of all channels
// together. Decoding stops early where the file is damaged or has another number of channels. Returns an
// empty list if `encoded` is no Opus file.
std::vector<std::int16_t> DecodeOpus(std::string_view encoded, int channelCount, std::size_t maxSamples) {
    const std::unique_ptr<OggOpusFile, void (*)(OggOpusFile*)> file(
        op_open_memory(reinterpret_cast<const unsigned char*>(encoded.data()), encoded.size(), nullptr),
        &op_free);
    constexpr int kCurrentLink = -1;  // the recording that was read last; a file can consist of several
    const auto hasExpectedChannels = [&] {
        return op_channel_count(file.get(), kCurrentLink) == channelCount;
    };
    if (!file || !hasExpectedChannels()) return {};

    std::vector<std::int16_t> samples;
    std::int16_t decodedSamples[2 * 5760];  // enough for the longest packet: 120 ms in stereo
    while (samples.size() < maxSamples) {
        const int samplesPerChannel = op_read(file.get(), decodedSamples, std::size(decodedSamples), nullptr);
        // The next recording can have another number of channels.
        if (samplesPerChannel <= 0 || !hasExpectedChannels()) break;
        samples.insert(samples.end(), decodedSamples, decodedSamples + samplesPerChannel * channelCount);
    }
    samples.resize(std::min(samples.size(), maxSamples));
    return samples;
}

}  // namespace engine
