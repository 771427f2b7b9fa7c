#include "client/data/tables/slang_words.h"

#include <algorithm>

#include "engine/core/text.h"

using engine::CharacterClass;

namespace TextFilter {

namespace {

constexpr char16_t kWordBoundary = u'|';

// Whether a word ends between two characters. It does where the kind of character changes (letter, digit or
// other), and before a capital letter that follows a small one, as in "BadWord".
bool IsWordBoundary(char16_t before, char16_t after) {
    const CharacterClass left = engine::CharacterClassOf(before), right = engine::CharacterClassOf(after);
    const auto ignoreCase = [](CharacterClass letter) {
        return letter == CharacterClass::Upper ? CharacterClass::Lower : letter;
    };
    const bool isCapitalInWord = left == CharacterClass::Lower && right == CharacterClass::Upper;
    return ignoreCase(left) != ignoreCase(right) || isCapitalInWord;
}

}  // namespace

SearchedText::SearchedText(const std::string& text)
    : letters(engine::ToUtf16(text)), isWordBoundary(letters.size() + 1, true) {
    for (std::size_t i = 1; i < letters.size(); ++i)
        isWordBoundary[i] = IsWordBoundary(letters[i - 1], letters[i]);
    // Each unit is converted on its own, so that positions stay the same as in the original text.
    for (char16_t& unit : letters) unit = static_cast<char16_t>(engine::ToUpper(char32_t{unit}));
}

// Adds a banned word to the tree that MatchFrom searches: one node for each letter. `isStuff` marks the node
// where a word ends.
void SlangContainer::Add(std::u16string_view word) {
    SlangContainer* node = this;
    for (const char16_t letter : word) {
        auto& child = node->slangDic[letter];
        if (!child) child = std::make_unique<SlangContainer>();
        node = child.get();
    }
    node->isStuff = true;
}

const SlangContainer* SlangContainer::Find(char16_t letter) const {
    const auto child = slangDic.find(letter);
    return child == slangDic.end() ? nullptr : child->second.get();
}

// Searches for the longest banned word that begins at `start`, including those that are only banned at the
// beginning of a word.
std::size_t SlangContainer::Match(const SearchedText& text, std::size_t start) const {
    const std::size_t length = MatchFrom(text, start);
    const SlangContainer* wordBeginning = text.isWordBoundary[start] ? Find(kWordBoundary) : nullptr;
    return wordBeginning ? std::max(length, wordBeginning->MatchFrom(text, start)) : length;
}

// Tells whether the letters on the way to this node are a banned word. Some are only banned at the end of
// a word. In the tree, kWordBoundary follows their last letter.
bool SlangContainer::EndsBannedWord(bool isAtWordEnd) const {
    if (isStuff) return true;
    const SlangContainer* boundaryNode = isAtWordEnd ? Find(kWordBoundary) : nullptr;
    return boundaryNode && boundaryNode->isStuff;
}

// Returns the length of the longest banned word that begins at `start`, or 0 if there is none. The banned
// words form a tree with a letter at each node: from this node, the search follows the letters of the text
// down the tree.
std::size_t SlangContainer::MatchFrom(const SearchedText& text, std::size_t start) const {
    std::size_t longest = 0;
    const SlangContainer* node = this;
    for (std::size_t position = start; position < text.letters.size(); ++position) {
        node = node->Find(text.letters[position]);
        if (!node) break;
        const std::size_t end = position + 1;
        if (node->EndsBannedWord(text.isWordBoundary[end])) longest = end - start;
    }
    return longest;
}

void SlangWords::AddSlang(const std::string& slang, SlangContainer& rootNode) {
    if (!engine::IsBlank(slang)) rootNode.Add(SearchedText(slang).letters);
}

}  // namespace TextFilter
