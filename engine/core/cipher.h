// Encryption, Base64, hashes, and random numbers for keys.
#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

namespace engine {

struct CipherError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// AES in CBC mode with PKCS7 padding. The key has 16 or 32 bytes, the initialization vector `iv` has 16.
// DecryptAes throws a CipherError if the data wasn't encrypted with this key.
std::string EncryptAes(std::string_view bytes, std::string_view key, std::string_view iv);
std::string DecryptAes(std::string_view bytes, std::string_view key, std::string_view iv);

std::string ToBase64(std::string_view bytes);
std::string FromBase64(std::string_view text);  // throws a CipherError if the text isn't valid Base64

std::string HashHex(std::string_view bytes);  // the first half of the SHA-256 hash as 32 hexadecimal digits
std::string RandomBytes(std::size_t count);   // unpredictable, so they can serve as keys

}  // namespace engine
