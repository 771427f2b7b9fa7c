#include "client/data/text_filter.h"

#include <algorithm>

#include "engine/core/process_state.h"
#include "engine/core/text.h"

namespace TextFilter {

namespace {

// Unit by unit, so that places stay the same.
std::u16string Upper(std::u16string text) {
    for (char16_t& unit : text) unit = static_cast<char16_t>(engine::ToUpper(char32_t{unit}));
    return text;
}

}  // namespace

SlangFilter::SlangFilter() : _charactorValidateRangeDataList{{'0', '9'}, {'a', 'z'}, {'A', 'Z'}} {}

SlangFilter& SlangFilter::Instance() { return engine::ProcessState::Of<SlangFilter>(); }

void SlangFilter::AddSlang(const std::string& slang, SlangContainer& rootNode) {
    if (engine::IsBlank(slang)) return;
    SlangContainer* node = &rootNode;
    for (char16_t unit : Upper(engine::ToUtf16(slang))) {
        auto& child = node->slangDic[unit];
        if (!child) child = std::make_unique<SlangContainer>();
        node = child.get();
    }
    node->isStuff = true;
}

// How long the longest word is that the text begins with.
std::size_t SlangFilter::Match(const SlangContainer& rootNode, std::u16string_view text) {
    std::size_t longest = 0;
    const SlangContainer* node = &rootNode;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const auto child = node->slangDic.find(text[i]);
        if (child == node->slangDic.end()) break;
        node = child->second.get();
        if (node->isStuff) longest = i + 1;
    }
    return longest;
}

std::string SlangFilter::ChatFiltering(const std::string& original) const {
    std::u16string shown = engine::ToUtf16(original);
    const std::u16string upper = Upper(shown);
    for (std::size_t start = 0; start < upper.size();) {
        const std::size_t count = Match(_chatRootNode, std::u16string_view(upper).substr(start));
        std::fill_n(shown.begin() + start, count, u'*');
        start += std::max<std::size_t>(count, 1);
    }
    return engine::ToUtf8(shown);
}

bool SlangFilter::IsVaildWord(const std::string& original) const {
    if (engine::IsBlank(original)) return false;
    const std::u16string upper = Upper(engine::ToUtf16(original));
    for (std::size_t start = 0; start < upper.size(); ++start)
        if (engine::ClassOf(upper[start]) == engine::LetterClass::Other ||
            Match(_nameRootNode, std::u16string_view(upper).substr(start)) > 0)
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
