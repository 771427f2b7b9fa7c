#include "client/data/tables/slang_words.h"

#include <algorithm>

#include "engine/core/text.h"

using engine::LetterClass;

namespace TextFilter {

namespace {

constexpr char16_t kWordBoundary = u'|';

bool IsWordBoundary(char16_t before, char16_t after) {
    const LetterClass left = engine::ClassOf(before), right = engine::ClassOf(after);
    const auto kindOf = [](LetterClass letter) {
        return letter == LetterClass::Upper ? LetterClass::Lower : letter;
    };
    return kindOf(left) != kindOf(right) || (left == LetterClass::Lower && right == LetterClass::Upper);
}

}  // namespace

SearchedText::SearchedText(const std::string& text)
    : letters(engine::ToUtf16(text)), isWordBoundary(letters.size() + 1, true) {
    for (std::size_t i = 1; i < letters.size(); ++i)
        isWordBoundary[i] = IsWordBoundary(letters[i - 1], letters[i]);
    // Unit by unit, so that places stay the same.
    for (char16_t& unit : letters) unit = static_cast<char16_t>(engine::ToUpper(char32_t{unit}));
}

void SlangContainer::Add(std::u16string_view word) {
    SlangContainer* node = this;
    for (const char16_t unit : word) {
        auto& child = node->slangDic[unit];
        if (!child) child = std::make_unique<SlangContainer>();
        node = child.get();
    }
    node->isStuff = true;
}

const SlangContainer* SlangContainer::Find(char16_t letter) const {
    const auto child = slangDic.find(letter);
    return child == slangDic.end() ? nullptr : child->second.get();
}

std::size_t SlangContainer::Match(const SearchedText& text, std::size_t start) const {
    const SlangContainer* beginning = text.isWordBoundary[start] ? Find(kWordBoundary) : nullptr;
    return std::max(MatchFrom(text, start), beginning ? beginning->MatchFrom(text, start) : 0);
}

std::size_t SlangContainer::MatchFrom(const SearchedText& text, std::size_t start) const {
    std::size_t longest = 0;
    const SlangContainer* node = this;
    for (std::size_t end = start; end < text.letters.size();) {
        node = node->Find(text.letters[end++]);
        if (!node) break;
        const SlangContainer* ending = text.isWordBoundary[end] ? node->Find(kWordBoundary) : nullptr;
        if (node->isStuff || (ending && ending->isStuff)) longest = end - start;
    }
    return longest;
}

void SlangWords::AddSlang(const std::string& slang, SlangContainer& rootNode) {
    if (!engine::IsBlank(slang)) rootNode.Add(SearchedText(slang).letters);
}

}  // namespace TextFilter
