#include "engine/core/cipher.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <climits>
#include <memory>

namespace engine {

namespace {

constexpr std::size_t kAesBlockSize = 16;  // bytes

const unsigned char* AsUnsignedChars(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}
unsigned char* AsUnsignedChars(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

enum class AesOperation { Encrypt, Decrypt };

// Checks the result of an OpenSSL function, which is 0 if the function has failed.
void ThrowIfAesFailed(int result) {
    if (result == 0) throw CipherError("the data isn't encrypted with this key");
}

// Encrypts or decrypts `input` with AES in CBC mode: with AES-128 if the key has 16 bytes, and with AES-256
// if it has 32. The game's downloaded tables are encrypted like this, so the mode and padding must stay.
std::string RunAes(AesOperation operation, std::string_view input, std::string_view key,
                   std::string_view iv) {
    if (key.size() != 16 && key.size() != 32) throw CipherError("the key must have 16 or 32 bytes");
    if (iv.size() != kAesBlockSize) throw CipherError("the initialization vector must have 16 bytes");
    if (input.size() > INT_MAX - kAesBlockSize) throw CipherError("too much data at once");
    const EVP_CIPHER* cipher = key.size() == 32 ? EVP_aes_256_cbc() : EVP_aes_128_cbc();
    const std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> context(EVP_CIPHER_CTX_new(),
                                                                             &EVP_CIPHER_CTX_free);
    // Padding makes the output longer, by one block at most.
    std::string output(input.size() + kAesBlockSize, '\0');
    int length = 0, lastBlockLength = 0;
    ThrowIfAesFailed(EVP_CipherInit_ex(context.get(), cipher, nullptr, AsUnsignedChars(key),
                                       AsUnsignedChars(iv), operation == AesOperation::Encrypt));
    ThrowIfAesFailed(EVP_CipherUpdate(context.get(), AsUnsignedChars(output), &length, AsUnsignedChars(input),
                                      static_cast<int>(input.size())));
    ThrowIfAesFailed(EVP_CipherFinal_ex(context.get(), AsUnsignedChars(output) + length, &lastBlockLength));
    output.resize(static_cast<std::size_t>(length + lastBlockLength));
    return output;
}

}  // namespace

std::string EncryptAes(std::string_view bytes, std::string_view key, std::string_view iv) {
    return RunAes(AesOperation::Encrypt, bytes, key, iv);
}
std::string DecryptAes(std::string_view bytes, std::string_view key, std::string_view iv) {
    return RunAes(AesOperation::Decrypt, bytes, key, iv);
}

std::string ToBase64(std::string_view bytes) {
    const std::size_t length = (bytes.size() + 2) / 3 * 4;  // 4 characters for each 3 bytes, rounded up
    std::string text(length + 1, '\0');                     // OpenSSL appends a null character
    EVP_EncodeBlock(AsUnsignedChars(text), AsUnsignedChars(bytes), static_cast<int>(bytes.size()));
    text.pop_back();
    return text;
}

namespace {

// Returns how many "=" fill up the last group of 4 characters: at most two. Throws if this character appears
// anywhere else, because OpenSSL doesn't check that.
std::size_t CountBase64Padding(std::string_view text) {
    const std::string_view withoutPadding = text.substr(0, text.find_last_not_of('=') + 1);
    const std::size_t padding = text.size() - withoutPadding.size();
    const bool isValid = padding <= 2 && withoutPadding.find('=') == withoutPadding.npos;
    if (!isValid) throw CipherError("invalid Base64");
    return padding;
}

}  // namespace

// Decodes Base64, which represents each 3 bytes by 4 characters. Line breaks at the end are ignored.
std::string FromBase64(std::string_view text) {
    while (!text.empty() && (text.back() == '\n' || text.back() == '\r')) text.remove_suffix(1);
    if (text.empty()) return "";

    const bool hasValidLength = text.size() % 4 == 0 && text.size() < INT_MAX;
    if (!hasValidLength) throw CipherError("invalid Base64");
    const std::size_t padding = CountBase64Padding(text);
    std::string bytes(text.size() / 4 * 3, '\0');
    const int decodedLength =
        EVP_DecodeBlock(AsUnsignedChars(bytes), AsUnsignedChars(text), static_cast<int>(text.size()));
    if (decodedLength < 0) throw CipherError("invalid Base64");
    bytes.resize(bytes.size() - padding);  // OpenSSL has written a zero byte for each "="
    return bytes;
}

// Returns the first half of the SHA-256 hash as hexadecimal digits.
std::string HashHex(std::string_view bytes) {
    constexpr int kUsedBytes = 16;  // half of the hash is enough to tell files apart
    unsigned char hash[EVP_MAX_MD_SIZE];
    if (!EVP_Digest(bytes.data(), bytes.size(), hash, nullptr, EVP_sha256(), nullptr))
        throw CipherError("can't calculate a hash");
    std::string text;
    for (int i = 0; i < kUsedBytes; ++i)
        for (const int digit : {hash[i] >> 4, hash[i] & 15}) text += "0123456789abcdef"[digit];
    return text;
}

std::string RandomBytes(std::size_t count) {
    std::string bytes(count, '\0');
    if (RAND_bytes(AsUnsignedChars(bytes), static_cast<int>(count)) != 1)
        throw CipherError("the system has no random numbers");
    return bytes;
}

}  // namespace engine
