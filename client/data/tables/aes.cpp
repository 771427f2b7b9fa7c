#include "client/data/tables/aes.h"

#include "engine/assets/settings.h"
#include "engine/core/cipher.h"
#include "engine/core/text.h"

namespace Utils {

namespace {

struct CipherKey {
    std::string key, initialisationVector;

    explicit CipherKey(std::string_view dynamicKey) {
        constexpr std::size_t kDynamicLength = 5;
        const auto& settings = engine::Settings::Instance();
        if (dynamicKey.size() < kDynamicLength) throw engine::CipherError("the key is too short");
        key =
            std::string(dynamicKey.substr(0, kDynamicLength)) + settings.GetString("AES_KEY", "local-files");
        initialisationVector = settings.GetString("AES_IV", "local-start-text");
    }
};

std::string DynamicKey() { return engine::Settings::Instance().GetString("AES_DYNAMIC_KEY", "table-secret"); }

}  // namespace

// Decrypts Base64 text to bytes, which are UTF-16 with the low byte first, and converts those to UTF-8.
std::string AES::Decrypt(std::string_view dynamicKey, std::string_view text) {
    const CipherKey cipher(dynamicKey);
    const std::string bytes =
        engine::DecryptAes(engine::FromBase64(text), cipher.key, cipher.initialisationVector);
    std::u16string units(bytes.size() / 2, 0);
    for (std::size_t i = 0; i < units.size(); ++i) {
        const auto lowByte = static_cast<unsigned char>(bytes[2 * i]);
        const auto highByte = static_cast<unsigned char>(bytes[2 * i + 1]);
        units[i] = static_cast<char16_t>(lowByte | highByte << 8);
    }
    return engine::ToUtf8(units);
}

// Encrypts a text so that Decrypt can read it: as UTF-16 with the low byte first, and the result in Base64.
std::string AES::Encrypt(std::string_view dynamicKey, std::string_view text) {
    const CipherKey cipher(dynamicKey);
    std::string bytes;
    for (const char16_t unit : engine::ToUtf16(text)) {
        bytes += static_cast<char>(unit & 0xff);
        bytes += static_cast<char>(unit >> 8);
    }
    return engine::ToBase64(engine::EncryptAes(bytes, cipher.key, cipher.initialisationVector));
}

void AES::Decrypt(std::string& text) { text = Decrypt(DynamicKey(), text); }
void AES::Encrypt(std::string& text) { text = Encrypt(DynamicKey(), text); }

}  // namespace Utils
