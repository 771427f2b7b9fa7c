// Sounds are smooth: the next sample is guessed from the last ones, and only how far the guess is off is
// written. Small numbers take few bits: the lowest of them as they are, for the rest a row of zeros and a
// one.
#include "engine/audio/sample_packing.h"

#include <algorithm>
#include <array>
#include <bit>
#include <climits>
#include <cstring>

namespace engine {

namespace {

// Both directions step by this, so packed bytes can only be read with the value they were written
// with. Each block costs 8 extra bits per channel for its way; the last block may be shorter.
constexpr std::size_t kBlock = 256;  // samples that are guessed and written in the same way
// 24 zeros and the 32 bits after them make 56, exactly what BitReader::Fill() guarantees. A higher
// limit would need a second Fill() within one number.
constexpr int kMostZeros = 24;       // after so many the number follows as it is

// Going on level, straight, in a bow...: what the last four samples count for, the latest first.
constexpr int kGuesses[][4] = {{0, 0, 0, 0}, {1, 0, 0, 0}, {2, -1, 0, 0}, {3, -3, 1, 0}, {4, -6, 4, -1}};
// Both limits have to fit the block's header, which has 3 bits for the guess and 5 for the low
// bits.
constexpr std::uint32_t kMostGuess = std::size(kGuesses) - 1, kMostLowBits = 20;

// One channel, or what two have in common, or in what they differ. Damaged bytes may make it wrap around.
struct Voice {
    std::array<std::uint32_t, 4> last{};

    // Unsigned numbers wrap around instead of overflowing, and a negative factor still subtracts.
    // With 30, 20, 10 as the latest samples, {2, -1, 0, 0} gives 60 - 20 = 40.
    std::uint32_t Guess(const int (&guess)[4]) const {
        std::uint32_t next = 0;
        for (std::size_t i = 0; i < 4; ++i) next += static_cast<std::uint32_t>(guess[i]) * last[i];
        return next;
    }
    void Follow(std::uint32_t sample) { last = {sample, last[0], last[1], last[2]}; }
};

// Numbers near zero, below it too, as small ones.
std::uint32_t Fold(std::uint32_t off) { return off << 1 ^ (off >> 31 ? ~0u : 0u); }
// The lowest bit holds the sign: 0, 1, 2, 3 become 0, -1, 1, -2.
std::uint32_t Unfold(std::uint32_t folded) { return folded >> 1 ^ (folded & 1 ? ~0u : 0u); }

class BitWriter {
public:
    void Put(std::uint32_t value, int bits) {
        for (int i = bits - 1; i >= 0; --i) {
            byte_ = byte_ << 1 | (value >> i & 1);
            if (++filled_ % 8 == 0) bytes.push_back(static_cast<char>(byte_));
        }
    }
    // With 2 low bits, 13 is written as 000101: 13 >> 2 = 3 zeros, a one, then the low bits 01.
    void PutNumber(std::uint32_t number, int lowBits) {
        const std::uint32_t zeros = number >> lowBits;
        if (zeros >= kMostZeros) return Put(0, kMostZeros), Put(number, 32);
        Put(1, static_cast<int>(zeros) + 1);
        Put(number, lowBits);
    }
    // Fills the last byte with zeros. Without this, up to 7 bits would be missing from `bytes`.
    void End() {
        while (filled_ % 8) Put(0, 1);
    }
    std::string bytes;

private:
    std::uint32_t byte_ = 0;
    std::size_t filled_ = 0;
};

class BitReader {
public:
    explicit BitReader(std::string_view bytes) : bytes_(bytes) {}

    std::uint32_t Take(int bits) {
        Fill();
        return TakeReady(bits);
    }
    std::uint32_t TakeNumber(int lowBits) {
        Fill();
        const int zeros = std::countl_zero(next_);
        if (zeros >= kMostZeros) return TakeReady(kMostZeros), TakeReady(32);
        TakeReady(zeros + 1);
        return static_cast<std::uint32_t>(zeros) << lowBits | TakeReady(lowBits);
    }

private:
    // At least 56 bits are ready then; after the end come zeros.
    void Fill() {
        // `at_` never passes the end, so this difference can't wrap around.
        if (bytes_.size() - at_ >= 8) {
            std::uint64_t eight;
            std::memcpy(&eight, bytes_.data() + at_, 8);
            // The first byte has to become the highest. Bits that don't fit into whole bytes land
            // below the `ready_` ones; the next Fill() puts the same bits there again, which
            // changes nothing.
            next_ |= __builtin_bswap64(eight) >> ready_;
            // Counts only whole bytes: with 5 bits ready, (63 - 5) / 8 = 7 bytes are added, and 5
            // | 56 = 61 bits are ready.
            at_ += static_cast<std::size_t>(63 - ready_) / 8;
            ready_ |= 56;
            return;
        }
        for (; ready_ < 56; ready_ += 8) {
            const std::uint64_t byte = at_ < bytes_.size() ? static_cast<unsigned char>(bytes_[at_++]) : 0;
            next_ |= byte << (56 - ready_);
        }
    }
    std::uint32_t TakeReady(int bits) {
        // Shifts in two steps, because `bits` can be 0 and a shift by 64 is undefined.
        const auto value = static_cast<std::uint32_t>(next_ >> 1 >> (63 - bits));
        next_ <<= bits;
        ready_ -= bits;
        return value;
    }

    std::string_view bytes_;
    std::size_t at_ = 0;
    std::uint64_t next_ = 0;
    int ready_ = 0;
};

struct Way {
    std::uint32_t guess = 0;
    int lowBits = 0;
    std::size_t size = SIZE_MAX;  // in bits
    std::vector<std::uint32_t> numbers;
};

// Tries each guess with each number of low bits and counts the bits PutNumber() would write, so
// the two have to agree. On a tie the earlier way stays. `before` is left unchanged.
Way ShortestWay(const Voice& before, std::span<const std::uint32_t> samples) {
    Way best;
    for (std::uint32_t guess = 0; guess <= kMostGuess; ++guess) {
        Voice voice = before;
        std::vector<std::uint32_t> numbers;
        for (const std::uint32_t sample : samples) {
            numbers.push_back(Fold(sample - voice.Guess(kGuesses[guess])));
            voice.Follow(sample);
        }
        for (int lowBits = 0; lowBits <= static_cast<int>(kMostLowBits); ++lowBits) {
            std::size_t size = 0;
            for (const std::uint32_t number : numbers) {
                const std::uint32_t zeros = number >> lowBits;
                size +=
                    zeros < kMostZeros ? zeros + 1 + static_cast<std::uint32_t>(lowBits) : kMostZeros + 32;
            }
            if (size < best.size) best = {guess, lowBits, size, numbers};
        }
    }
    return best;
}

}  // namespace

// The number of samples has to be a multiple of `channels`. The voices carry on from block to
// block, so a block can only be unpacked after those before it.
std::string PackSamples(std::span<const std::int16_t> samples, int channels) {
    const auto count = static_cast<std::size_t>(channels);
    BitWriter out;
    std::array<Voice, 2> voices;
    for (std::size_t from = 0; from < samples.size(); from += kBlock * count) {
        const auto block = samples.subspan(from, std::min(kBlock * count, samples.size() - from));
        std::array<std::vector<std::uint32_t>, 2> parts;
        for (std::size_t i = 0; i < block.size(); i += count) {
            const int left = block[i], apart = channels == 2 ? block[i + 1] - left : 0;
            // Halving rounds down, but `apart` keeps the lost bit. Left 10 and right 7 give apart
            // -3 and 10 + (-2) = 8; unpacking gets 8 - (-2) = 10 and 10 + (-3) = 7.
            parts[0].push_back(static_cast<std::uint32_t>(left + (apart >> 1)));
            parts[1].push_back(static_cast<std::uint32_t>(apart));
        }
        for (std::size_t part = 0; part < count; ++part) {
            const Way way = ShortestWay(voices[part], parts[part]);
            out.Put(way.guess, 3);
            out.Put(static_cast<std::uint32_t>(way.lowBits), 5);
            for (const std::uint32_t number : way.numbers) out.PutNumber(number, way.lowBits);
            // ShortestWay() has only moved a copy of the voice on.
            for (const std::uint32_t sample : parts[part]) voices[part].Follow(sample);
        }
    }
    out.End();
    return std::move(out.bytes);
}

// Makes room for `count` samples before reading a byte, so a count from a file has to be checked
// against MostSamplesIn() first. If the bytes end too early, zeros are read: the current block
// goes on as guessed, and later blocks are silent.
std::vector<std::int16_t> UnpackSamples(std::string_view packed, int channels, std::size_t count) {
    std::vector<std::int16_t> samples(count);
    BitReader in(packed);
    std::array<Voice, 2> voices;
    // With one channel the second part stays zero, so `apart` is 0 below and the first part is the
    // sample itself.
    std::array<std::array<std::uint32_t, kBlock>, 2> parts{};
    const auto step = static_cast<std::size_t>(channels);
    for (std::size_t from = 0; from < count; from += kBlock * step) {
        const std::size_t length = std::min(kBlock, (count - from) / step);
        for (std::size_t part = 0; part < step; ++part) {
            // Three bits can also say 5 to 7, which would be outside the table.
            const auto& guess = kGuesses[std::min(in.Take(3), kMostGuess)];
            const int lowBits = static_cast<int>(std::min(in.Take(5), kMostLowBits));
            Voice voice = voices[part];
            for (std::size_t i = 0; i < length; ++i) {
                parts[part][i] = Unfold(in.TakeNumber(lowBits)) + voice.Guess(guess);
                voice.Follow(parts[part][i]);
            }
            voices[part] = voice;
        }
        for (std::size_t i = 0; i < length; ++i) {
            // Has to be signed, so that the shift rounds down as in PackSamples().
            const int apart = static_cast<int>(parts[1][i]);
            const std::uint32_t left = parts[0][i] - static_cast<std::uint32_t>(apart >> 1);
            samples[from + i * step] = static_cast<std::int16_t>(left);
            if (channels == 2)
                samples[from + i * step + 1] =
                    static_cast<std::int16_t>(left + static_cast<std::uint32_t>(apart));
        }
    }
    return samples;
}

}  // namespace engine
