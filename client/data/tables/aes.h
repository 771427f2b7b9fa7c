// Encryption of the downloaded data files: Base64 of AES-encrypted UTF-16 text.
//
// The key and the initialisation vector come from the settings "AES_KEY", "AES_DYNAMIC_KEY" and "AES_IV".
// Their defaults are for local servers. The packer has to use the same settings.
#pragma once

#include <string>
#include <string_view>

namespace Utils {

struct AES {
    // Decrypt and encrypt a text. The key consists of the first 5 characters of `dynamicKey` and the setting
    // AES_KEY. Throw an engine::CipherError if `dynamicKey` is shorter than that, or if the text can't be
    // decrypted.
    static std::string Decrypt(std::string_view dynamicKey, std::string_view text);
    static std::string Encrypt(std::string_view dynamicKey, std::string_view text);

    // Replace a text by its decrypted or encrypted form. The first part of the key comes from the settings.
    static void Decrypt(std::string& text);
    static void Encrypt(std::string& text);
};

}  // namespace Utils
