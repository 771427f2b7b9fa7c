#include "engine/core/cipher.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <climits>
#include <memory>

namespace engine {

namespace {

const unsigned char* Bytes(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}
unsigned char* Bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

std::string Run(bool encipher, std::string_view bytes, std::string_view key, std::string_view start) {
    const EVP_CIPHER* kind = key.size() == 32 ? EVP_aes_256_cbc() : EVP_aes_128_cbc();
    if (key.size() != 16 && key.size() != 32) throw CipherError("a key has 16 or 32 bytes");
    if (start.size() != 16) throw CipherError("the start has 16 bytes");
    if (bytes.size() > INT_MAX - 16) throw CipherError("too long");
    const std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> run(EVP_CIPHER_CTX_new(),
                                                                         &EVP_CIPHER_CTX_free);
    std::string out(bytes.size() + 16, '\0');
    int length = 0, rest = 0;
    const bool good =
        EVP_CipherInit_ex(run.get(), kind, nullptr, Bytes(key), Bytes(start), encipher) &&
        EVP_CipherUpdate(run.get(), Bytes(out), &length, Bytes(bytes), static_cast<int>(bytes.size())) &&
        EVP_CipherFinal_ex(run.get(), Bytes(out) + length, &rest);
    if (!good) throw CipherError("not enciphered with this key");
    out.resize(static_cast<std::size_t>(length + rest));
    return out;
}

}  // namespace

std::string EncryptAes(std::string_view bytes, std::string_view key, std::string_view start) {
    return Run(true, bytes, key, start);
}
std::string DecryptAes(std::string_view bytes, std::string_view key, std::string_view start) {
    return Run(false, bytes, key, start);
}

std::string ToBase64(std::string_view bytes) {
    std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0');  // OpenSSL ends it with a zero
    EVP_EncodeBlock(Bytes(text), Bytes(bytes), static_cast<int>(bytes.size()));
    text.pop_back();
    return text;
}

std::string FromBase64(std::string_view text) {
    while (!text.empty() && (text.back() == '\n' || text.back() == '\r')) text.remove_suffix(1);
    const std::size_t filled = text.size() - (text.find_last_not_of('=') + 1);
    std::string bytes(text.size() / 4 * 3, '\0');
    const bool good =
        text.size() % 4 == 0 && filled <= 2 && text.size() < INT_MAX &&
        text.find('=') >= text.size() - filled &&
        (text.empty() || EVP_DecodeBlock(Bytes(bytes), Bytes(text), static_cast<int>(text.size())) >= 0);
    if (!good) throw CipherError("no Base64");
    bytes.resize(bytes.size() - filled);
    return bytes;
}

std::string HashOf(std::string_view bytes) {
    unsigned char hash[EVP_MAX_MD_SIZE];
    if (!EVP_Digest(bytes.data(), bytes.size(), hash, nullptr, EVP_sha256(), nullptr))
        throw CipherError("no hash");
    std::string text;
    for (int i = 0; i < 16; ++i)
        for (const int digit : {hash[i] >> 4, hash[i] & 15}) text += "0123456789abcdef"[digit];
    return text;
}

std::string RandomBytes(std::size_t count) {
    std::string bytes(count, '\0');
    if (RAND_bytes(Bytes(bytes), static_cast<int>(count)) != 1) throw CipherError("no chance to be had");
    return bytes;
}

}  // namespace engine
