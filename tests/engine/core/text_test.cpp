// Unicode texts, and numbers in them.
#include "engine/core/text.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/core/global_objects.h"

using namespace engine;

namespace {

TEST(Texts, CharactersAreDecodedAndInvalidBytesReplaced) {
    for (const char32_t character : {U'a', U'é', U'房', U'😀'}) {
        std::string text = "x";
        AppendCodePoint(text, character);
        std::size_t index = 1;
        EXPECT_EQ(ReadCodePoint(text, index), character);
        EXPECT_EQ(index, text.size());
        EXPECT_EQ(CountCodePoints(text), 2u);
    }
    for (const std::string invalid : {"\xE6\x88", "\x88", "\xFF", "\xF0\x9F\x98"}) {
        std::size_t index = 0;
        while (index < invalid.size()) EXPECT_EQ(ReadCodePoint(invalid, index), U'\uFFFD');
        EXPECT_EQ(index, invalid.size());
    }
}

TEST(Texts, CanBeConvertedToUtf16AndBack) {
    const std::string text = "a\u00e9\uD55C\U00020000";  // the last character takes two UTF-16 units
    EXPECT_EQ(ToUtf16(text).size(), 5u);
    EXPECT_EQ(ToUtf8(ToUtf16(text)), text);
    EXPECT_EQ(Utf16Length(text), 5u);
    EXPECT_EQ(TruncateUtf16(text, 4), "a\u00e9\uD55C") << "a character was cut in half";
    EXPECT_EQ(ToUtf8(std::u16string(1, char16_t(0xD800)) + u"x"), "\uFFFDx");
    std::size_t index = 0;
    EXPECT_EQ(ReadCodePoint("\xC0\xAF", index), 0xFFFDu)
        << "a slash was accepted in two bytes instead of one";
}

TEST(Texts, CharactersOfAllScriptsHaveAClass) {
    EXPECT_EQ(ToUpper("ação ß 한 ж"), "AÇÃO ß 한 Ж");
    constexpr char32_t kInvisibleLetter = 0x3164;
    const std::pair<char32_t, CharacterClass> cases[] = {{U'A', CharacterClass::Upper},
                                                         {U'ж', CharacterClass::Lower},
                                                         {U'한', CharacterClass::Uncased},
                                                         {U'٣', CharacterClass::Digit},
                                                         {U'_', CharacterClass::Other},
                                                         {U' ', CharacterClass::Other},
                                                         {kInvisibleLetter, CharacterClass::Other}};
    for (const auto& [character, expected] : cases)
        EXPECT_EQ(CharacterClassOf(character), expected) << unsigned(character);
    EXPECT_TRUE(IsBlank(" \t\u3000"));
    EXPECT_FALSE(IsBlank(" x"));
}

TEST(Texts, PlaceholdersAreReplacedByFormattedValues) {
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
    for (const auto& [formatted, expected] : cases) EXPECT_EQ(formatted, expected);
    NumberSeparators::Current() = {'.', ','};
    EXPECT_EQ(Format("{0:N0} {1:N2} {1:G} {1}", 1234567, 1234.5), "1.234.567 1.234,50 1234,5 1234.5");
    GlobalObjects::ResetAll();
}

}  // namespace
