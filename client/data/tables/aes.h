// Encryption of the downloaded data files: Base64 of AES-encrypted UTF-16 text.
//
// The key and the initialisation vector come from the settings "AES_KEY", "AES_DYNAMIC_KEY" and "AES_IV".
// Their defaults are for local servers. The packer has to use the same settings.
#pragma once

#include <string>
#include <string_view>

namespace Utils {

struct AES {
    // `dynamincKey` is the first part of the key. It needs at least 5 characters, and only those are used.
    // These two throw an engine::CipherError if the key is too short or the text can't be decrypted.
    static std::string Decrypt(std::string_view dynamincKey, std::string_view _text);
    static std::string Encrypt(std::string_view dynamincKey, std::string_view _text);

    // Both replace the text itself, and take the first part of the key from the settings.
    static void Decrypt(std::string& _text);
    static void Encrypt(std::string& _text);
};

}  // namespace Utils
