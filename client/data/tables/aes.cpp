#include "client/data/tables/aes.h"

#include "engine/assets/settings.h"
#include "engine/core/cipher.h"
#include "engine/core/text.h"

namespace Utils {

namespace {

struct Key {
    std::string key, start;

    explicit Key(std::string_view dynamic) {
        const auto& settings = engine::Settings::Instance();
        if (dynamic.size() < 5) throw engine::CipherError("the key is too short");
        key = std::string(dynamic.substr(0, 5)) + settings.GetString("AES_KEY", "local-files");
        start = settings.GetString("AES_IV", "local-start-text");
    }
};

std::string DynamicKey() { return engine::Settings::Instance().GetString("AES_DYNAMIC_KEY", "table-secret"); }

}  // namespace

std::string AES::Decrypt(std::string_view dynamincKey, std::string_view _text) {
    const Key key(dynamincKey);
    const std::string bytes = engine::DecryptAes(engine::FromBase64(_text), key.key, key.start);
    std::u16string units(bytes.size() / 2, 0);
    for (std::size_t i = 0; i < units.size(); ++i)
        units[i] = static_cast<char16_t>(static_cast<unsigned char>(bytes[2 * i]) |
                                         static_cast<unsigned char>(bytes[2 * i + 1]) << 8);
    return engine::ToUtf8(units);
}

std::string AES::Encrypt(std::string_view dynamincKey, std::string_view _text) {
    const Key key(dynamincKey);
    std::string bytes;
    for (const char16_t unit : engine::ToUtf16(_text)) {
        bytes += static_cast<char>(unit & 0xff);
        bytes += static_cast<char>(unit >> 8);
    }
    return engine::ToBase64(engine::EncryptAes(bytes, key.key, key.start));
}

void AES::Decrypt(std::string& _text) { _text = Decrypt(DynamicKey(), _text); }
void AES::Encrypt(std::string& _text) { _text = Encrypt(DynamicKey(), _text); }

}  // namespace Utils
