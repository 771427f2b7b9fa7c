#include "engine/audio/opus_codec.h"

#include <opus/opusenc.h>
#include <opus/opusfile.h>

#include <algorithm>
#include <memory>
#include <stdexcept>

namespace engine {

namespace {

constexpr int kBitsOfOne = 56000, kBitsOfTwo = 88000;  // a second

int Append(void* to, const unsigned char* bytes, opus_int32 size) {
    static_cast<std::string*>(to)->append(reinterpret_cast<const char*>(bytes),
                                          static_cast<std::size_t>(size));
    return 0;
}

}  // namespace

std::string EncodeOpus(std::span<const std::int16_t> samples, int channels, int rate) {
    std::string packed;
    const OpusEncCallbacks file{&Append, [](void*) { return 0; }};
    const std::unique_ptr<OggOpusComments, void (*)(OggOpusComments*)> comments(ope_comments_create(),
                                                                                &ope_comments_destroy);
    int error = 0;
    const std::unique_ptr<OggOpusEnc, void (*)(OggOpusEnc*)> encoder(
        ope_encoder_create_callbacks(&file, &packed, comments.get(), rate, channels, 0, &error),
        &ope_encoder_destroy);
    if (!encoder) throw std::runtime_error("sounds can't be packed");
    ope_encoder_ctl(encoder.get(), OPE_SET_SERIALNO(1));  // else each file is another one
    ope_encoder_ctl(encoder.get(), OPUS_SET_BITRATE(channels == 1 ? kBitsOfOne : kBitsOfTwo));
    ope_encoder_write(encoder.get(), samples.data(), static_cast<int>(samples.size()) / channels);
    ope_encoder_drain(encoder.get());
    return packed;
}

std::vector<std::int16_t> DecodeOpus(std::string_view packed, int channels, std::size_t most) {
    std::vector<std::int16_t> samples;
    const std::unique_ptr<OggOpusFile, void (*)(OggOpusFile*)> file(
        op_open_memory(reinterpret_cast<const unsigned char*>(packed.data()), packed.size(), nullptr),
        &op_free);
    if (!file || op_channel_count(file.get(), -1) != channels) return samples;
    std::int16_t part[2 * 5760];  // the longest piece there is
    while (samples.size() < most) {
        const int read = op_read(file.get(), part, std::size(part), nullptr);
        if (read <= 0 || op_channel_count(file.get(), -1) != channels) break;
        const auto count = static_cast<std::size_t>(read * channels);
        samples.insert(samples.end(), part, part + std::min(count, most - samples.size()));
    }
    return samples;
}

}  // namespace engine
