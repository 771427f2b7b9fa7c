#include "engine/core/cipher.h"

#include <gtest/gtest.h>

using namespace engine;

namespace {

TEST(Ciphers, DecryptionNeedsTheRightKeyAndWholeBlocks) {
    const std::string key = "0123456789abcdef", iv = "fedcba9876543210", text = "tables \0 and texts";
    const std::string encrypted = EncryptAes(text, key, iv);
    EXPECT_EQ(DecryptAes(encrypted, key, iv), text);
    const std::string longKey = key + key;  // for AES-256 instead of AES-128
    EXPECT_EQ(DecryptAes(EncryptAes(text, longKey, iv), longKey, iv), text);
    EXPECT_THROW(DecryptAes(encrypted, "0123456789abcdeX", iv), CipherError);
    EXPECT_THROW(DecryptAes(encrypted.substr(1), key, iv), CipherError);
    EXPECT_THROW(EncryptAes(text, "short", iv), CipherError);
    for (const std::string bytes : {"", "a", "ab", "abc", "\xff\x01"})
        EXPECT_EQ(FromBase64(ToBase64(bytes)), bytes);
    for (const char* invalid : {"abc", "ab=c", "====", "ab!d"})
        EXPECT_THROW(FromBase64(invalid), CipherError);
    EXPECT_EQ(HashHex("abc"), "ba7816bf8f01cfea414140de5dae2223");
}

}  // namespace
