// Texts, dates, chance, ciphers and rotations.
#include "engine/core/text.h"

#include <gtest/gtest.h>

#include "engine/core/cipher.h"
#include "engine/core/date.h"
#include "engine/core/log.h"
#include "engine/core/maths.h"
#include "engine/core/process_state.h"
#include "engine/core/random.h"

using namespace engine;

namespace {

TEST(Texts, SurviveUtf16) {
    const std::string text = "a\u00e9\uD55C\U00020000";
    EXPECT_EQ(ToUtf16(text).size(), 5u);
    EXPECT_EQ(ToUtf8(ToUtf16(text)), text);
    EXPECT_EQ(Utf16Length(text), 5u);
    EXPECT_EQ(TruncateUtf16(text, 4), "a\u00e9\uD55C") << "no half of a pair";
    EXPECT_EQ(ToUtf8(std::u16string(1, char16_t(0xD800)) + u"x"), "\uFFFDx");
    std::size_t at = 0;
    EXPECT_EQ(ReadCodePoint("\xC0\xAF", at), 0xFFFDu) << "a slash in disguise";
}

TEST(Texts, HideSecretsInTheLog) {
    const std::pair<std::string, std::string> cases[] = {
        {R"({"RS":0,"UKey":"a1","NN":"Anna","XjToken": "x\"y","PW":""})",
         R"({"RS":0,"UKey":"***","NN":"Anna","XjToken": "***","PW":""})"},
        {R"(["{\"HashKey\":\"h\",\"RS\":1}"])", R"(["{\"HashKey\":\"***\",\"RS\":1}"])"},
        {"http://host/hub?ukey=a1&nick=Anna&access_token=t",
         "http://host/hub?ukey=***&nick=Anna&access_token=***"},
        {"_3rdPlayer is null. UKey:a1 Nick:Anna", "_3rdPlayer is null. UKey:*** Nick:Anna"},
        {"UDID = 'no end", "UDID = '***"},
        {"no field key: Sprite", "no field key: Sprite"},
        {"no item with UID : 7", "no item with UID : 7"},
        {"token data is invalid.", "token data is invalid."}};
    for (const auto& [line, shown] : cases) EXPECT_EQ(MaskSecrets(line), shown);
}

TEST(Texts, KnowLettersOfAllPlayers) {
    EXPECT_EQ(ToUpper("ação ß 한 ж"), "AÇÃO ß 한 Ж");
    const std::pair<char32_t, CharacterClass> cases[] = {
        {U'A', CharacterClass::Upper},  {U'ж', CharacterClass::Lower}, {U'한', CharacterClass::Uncased},
        {U'٣', CharacterClass::Digit},  {U'_', CharacterClass::Other}, {U' ', CharacterClass::Other},
        {0x3164, CharacterClass::Other}};  // an invisible name
    for (const auto& [letter, expected] : cases)
        EXPECT_EQ(CharacterClassOf(letter), expected) << unsigned(letter);
    EXPECT_TRUE(IsBlank(" \t\u3000"));
    EXPECT_FALSE(IsBlank(" x"));
}

TEST(Texts, ShowNumbersAsPatternsSay) {
    const std::pair<std::string, std::string> cases[] = {
        {Format("{0} of {1}", 3, "five"), "3 of five"},
        {Format("{0:00}:{1:00}", 7, 123), "07:123"},
        {Format("{0:0000}", -12), "-0012"},
        {Format("{0:n0} {1:N0}", 1234567, -999.5), "1,234,567 -1,000"},
        {Format("{0:N2}", 1234.5f), "1,234.50"},
        {Format("{0:F2} {0:F0} {0:F02}", 2.675f), "2.68 3 2.68"},
        {Format("{0:F2}", -0.001), "0.00"},
        {Format("{0} {0:F0}", 0.002f), "0.002 0"},
        {Format("{0}", 0.1f * 3), "0.3"},
        {Format("{0}", 12345678.0f), "12345680"},
        {Format("{0}", std::nan("")), "0"},
        {Format("{1} left", "one"), " left"},
        {Format("100% %s {x} {0", 1), "100% %s {x} {0"},
        {Format("{{{0}}}", 1), "{1}"},
        {Format("{99999999999999999999}", 1), "{99999999999999999999}"},
        {Format("{0:N99999999}{0:?}", 1), "11"},
    };
    for (const auto& [shown, expected] : cases) EXPECT_EQ(shown, expected);
    NumberSeparators::Current() = {'.', ','};
    EXPECT_EQ(Format("{0:N0} {1:N2} {1:G} {1}", 1234567, 1234.5), "1.234.567 1.234,50 1234,5 1234.5");
    ProcessState::ResetAll();
}

TEST(Dates, AreReadOnlyWhenTheyExist) {
    constexpr auto kPattern = "yyyy-MM-dd HH:mm:ss";
    const auto date = Date::Parse("2024-02-29 23:59:01", kPattern);
    ASSERT_TRUE(date);
    EXPECT_EQ(date->Format("yyyy.MM.dd"), "2024.02.29");
    EXPECT_EQ(date->ticks, 638448479410000000) << "counted from the year 1";
    EXPECT_EQ(date->StartOfDay().Format(kPattern), "2024-02-29 00:00:00");
    EXPECT_EQ(date->ToLocal().ToUtc(), *date);
    for (const char* wrong : {"2023-02-29 00:00:00", "2024-02-29", "2024-02-29 24:00:00",
                              "2024-2-29 00:00:00", "2024-02-29 00:00:00 ", "0000-01-01 00:00:00", ""})
        EXPECT_FALSE(Date::Parse(wrong, kPattern)) << wrong;
    Date::SetFixedTime(date);
    EXPECT_EQ(Date::UtcNow(), *date);
    ProcessState::ResetAll();
    EXPECT_NE(Date::UtcNow(), *date);
}

TEST(Dates, DontChangeWhereItIsNoon) {
    for (const char* now : {"2024-02-29 00:00:00", "2024-02-29 12:00:00", "2024-02-29 23:59:59"}) {
        Date::SetFixedTime(Date::Parse(now, "yyyy-MM-dd HH:mm:ss"));
        Date::SetTimeZoneToNoon();
        EXPECT_EQ(Date::LocalNow().Format("yyyy-MM-dd HH:mm:ss"), "2024-02-29 12:00:00") << now;
    }
    Date::SetFixedTime({});
    Date::SetTimeZoneToNoon();
}

TEST(Chance, FollowsItsSeedAndStaysInItsRange) {
    Random first(7), second(7);
    for (int i = 0; i < 1000; ++i) {
        const int whole = first.NextInt(-2, 3);
        EXPECT_EQ(whole, second.NextInt(-2, 3));
        EXPECT_TRUE(whole >= -2 && whole < 3);
    }
    EXPECT_EQ(first.NextInt(5, 5), 5);
    EXPECT_GE(first.Next(), 0);
    EXPECT_LE(glm::length(first.PointInUnitSphere()), 1.0001f);
}

TEST(Ciphers, OpenOnlyWhatFits) {
    const std::string key = "0123456789abcdef", start = "fedcba9876543210", text = "tables \0 and texts";
    const std::string closed = EncryptAes(text, key, start);
    EXPECT_EQ(DecryptAes(closed, key, start), text);
    EXPECT_EQ(DecryptAes(EncryptAes(text, key + key, start), key + key, start), text);
    EXPECT_THROW(DecryptAes(closed, "0123456789abcdeX", start), CipherError);
    EXPECT_THROW(DecryptAes(closed.substr(1), key, start), CipherError);
    EXPECT_THROW(EncryptAes(text, "short", start), CipherError);
    for (const std::string bytes : {"", "a", "ab", "abc", "\xff\x01"})
        EXPECT_EQ(FromBase64(ToBase64(bytes)), bytes);
    for (const char* wrong : {"abc", "ab=c", "====", "ab!d"}) EXPECT_THROW(FromBase64(wrong), CipherError);
    EXPECT_EQ(HashHex("abc"), "ba7816bf8f01cfea414140de5dae2223");
}

TEST(Rotations, LookWhereTheyShould) {
    const glm::vec3 up(0, 1, 0), forward(0, 0, 1);
    for (const glm::vec3 way : {glm::vec3(1, 0, 0), glm::vec3(0, 0, -2), glm::vec3(1, 2, -3), up, -up}) {
        EXPECT_LT(AngleBetween(RotationFacing(way) * forward, way), 0.1f);
        EXPECT_LT(AngleBetween(RotationBetween(forward, way) * forward, way), 0.1f);
    }
    EXPECT_EQ(RotationFacing({0, 0, 0}), glm::quat(1, 0, 0, 0));
    EXPECT_LT(AngleBetween(AxisAngle(up, 90) * forward, {1, 0, 0}), 0.1f) << "to the right";
    EXPECT_FLOAT_EQ(AngleDifference(350, 10), 20);
    EXPECT_FLOAT_EQ(Lerp(1.0f, 3.0f, 7.0f), 3);
    EXPECT_FLOAT_EQ(Clamp01(std::nanf("")), 0);
}

}  // namespace
