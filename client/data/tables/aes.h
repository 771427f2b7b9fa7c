// The cipher of the data files. Their texts travel as Base64 of AES-enciphered UTF-16.
//
// The three texts behind it are settings ("AES_IV", "AES_KEY", "AES_DYNAMIC_KEY") with defaults for local
// hosts. Whoever packs the files must use the same.
#pragma once

#include <string>
#include <string_view>

namespace Utils {

struct AES {
    // Both throw engine::CipherError for what is no such text or key. Only the key's first 5 characters
    // count.
    static std::string Decrypt(std::string_view dynamincKey, std::string_view _text);
    static std::string Encrypt(std::string_view dynamincKey, std::string_view _text);

    static void Decrypt(std::string& _text);  // in place, with the key in the settings
    static void Encrypt(std::string& _text);
};

}  // namespace Utils
