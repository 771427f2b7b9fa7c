#include "client/data/text_filter.h"

#include <algorithm>

#include "client/data/tables/slang_words.h"
#include "engine/core/process_state.h"
#include "engine/core/text.h"

namespace TextFilter {

SlangFilter::SlangFilter() : _charactorValidateRangeDataList{{'0', '9'}, {'a', 'z'}, {'A', 'Z'}} {}

SlangFilter& SlangFilter::Instance() { return engine::ProcessState::Of<SlangFilter>(); }

std::string SlangFilter::ChatFiltering(const std::string& original) const {
    std::u16string shown = engine::ToUtf16(original);
    const SearchedText text(original);
    const SlangContainer& words = SlangWords::Instance()._chatRootNode;
    for (std::size_t start = 0; start < shown.size();) {
        const std::size_t count = words.Match(text, start);
        std::fill_n(shown.begin() + start, count, u'*');
        start += std::max<std::size_t>(count, 1);
    }
    return engine::ToUtf8(shown);
}

bool SlangFilter::IsVaildWord(const std::string& original) const {
    if (engine::IsBlank(original)) return false;
    const SearchedText text(original);
    const SlangContainer& words = SlangWords::Instance()._nameRootNode;
    for (std::size_t start = 0; start < text.letters.size(); ++start)
        if (engine::ClassOf(text.letters[start]) == engine::LetterClass::Other ||
            words.Match(text, start) > 0)
            return false;
    return true;
}

bool SlangFilter::IsValidateCharacter(int charNum) const {
    return std::ranges::any_of(_charactorValidateRangeDataList, [&](const CharactorValidateRangeData& range) {
        return range.min <= charNum && charNum <= range.max;
    });
}

bool SlangFilter::HasUnvalidatedCharacters(const std::string& str) const {
    for (std::size_t at = 0; at < str.size();)
        if (!IsValidateCharacter(static_cast<int>(engine::NextLetter(str, at)))) return true;
    return false;
}

std::string SlangFilter::RemoveUnvalidatedCharacters(const std::string& str) const {
    std::string kept;
    for (std::size_t at = 0; at < str.size();)
        if (const char32_t letter = engine::NextLetter(str, at);
            IsValidateCharacter(static_cast<int>(letter)))
            engine::AddLetter(kept, letter);
    return kept;
}

int SlangFilter::GetStringLength(const std::string& keyword) {
    int length = 0;
    for (char16_t unit : engine::ToUtf16(keyword)) length += unit > 255 ? 2 : 1;
    return length;
}

}  // namespace TextFilter
