#include "client/data/text_filter.h"

#include <algorithm>

#include "client/data/tables/slang_words.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"

namespace TextFilter {

SlangFilter::SlangFilter() : _charactorValidateRangeDataList{{'0', '9'}, {'a', 'z'}, {'A', 'Z'}} {}

// Returns the filter for banned words, which the whole game shares.
SlangFilter& SlangFilter::Instance() { return engine::GlobalObjects::Get<SlangFilter>(); }

// Replaces each character of a banned word by an asterisk. Capital and small letters count as equal.
std::string SlangFilter::ChatFiltering(const std::string& original) const {
    const SearchedText upperCaseText(original);
    std::u16string filtered = engine::ToUtf16(original);  // has the same positions as `upperCaseText`
    const SlangContainer& bannedWords = SlangWords::Instance()._chatRootNode;
    std::size_t position = 0;
    while (position < filtered.size()) {
        const std::size_t wordLength = bannedWords.Match(upperCaseText, position);
        if (wordLength == 0) {  // no banned word begins here
            ++position;
            continue;
        }
        std::fill_n(filtered.begin() + position, wordLength, u'*');
        position += wordLength;
    }
    return engine::ToUtf8(filtered);
}

// Tells whether a name consists of letters and digits only, and contains no banned word.
bool SlangFilter::IsVaildWord(const std::string& original) const {
    if (engine::IsBlank(original)) return false;
    const SearchedText text(original);
    const SlangContainer& bannedWords = SlangWords::Instance()._nameRootNode;
    for (std::size_t i = 0; i < text.letters.size(); ++i) {
        const bool isLetterOrDigit =
            engine::CharacterClassOf(text.letters[i]) != engine::CharacterClass::Other;
        if (!isLetterOrDigit || bannedWords.Match(text, i) > 0) return false;
    }
    return true;
}

bool SlangFilter::IsValidateCharacter(int charNum) const {
    return std::ranges::any_of(_charactorValidateRangeDataList, [&](const CharactorValidateRangeData& range) {
        return range.min <= charNum && charNum <= range.max;
    });
}

// Tells whether a text has characters that aren't allowed.
bool SlangFilter::HasUnvalidatedCharacters(const std::string& str) const {
    for (std::size_t position = 0; position < str.size();) {
        const char32_t character = engine::ReadCodePoint(str, position);  // moves the position on
        if (!IsValidateCharacter(static_cast<int>(character))) return true;
    }
    return false;
}

std::string SlangFilter::RemoveUnvalidatedCharacters(const std::string& str) const {
    std::string allowedText;
    for (std::size_t position = 0; position < str.size();) {
        const char32_t character = engine::ReadCodePoint(str, position);  // moves the position on
        if (IsValidateCharacter(static_cast<int>(character))) engine::AppendCodePoint(allowedText, character);
    }
    return allowedText;
}

// Measures how wide a text is. Characters beyond Latin ones, such as Hangul, are as wide as two letters.
int SlangFilter::GetStringLength(const std::string& keyword) {
    constexpr char16_t kLastLatinCharacter = 255;
    int length = 0;
    for (const char16_t character : engine::ToUtf16(keyword))
        length += character > kLastLatinCharacter ? 2 : 1;
    return length;
}

}  // namespace TextFilter
