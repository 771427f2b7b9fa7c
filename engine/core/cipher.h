// Enciphered and encoded bytes.
#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

namespace engine {

struct CipherError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// AES in CBC mode, filled up after PKCS7. The key has 16 or 32 bytes, `start` has 16. Bytes that were not
// enciphered so throw a CipherError.
std::string EncryptAes(std::string_view bytes, std::string_view key, std::string_view start);
std::string DecryptAes(std::string_view bytes, std::string_view key, std::string_view start);

std::string ToBase64(std::string_view bytes);
std::string FromBase64(std::string_view text);  // throws a CipherError

std::string HashOf(std::string_view bytes);  // 128 bits as 32 hexadecimal digits
std::string RandomBytes(std::size_t count);  // nobody can guess them

}  // namespace engine
