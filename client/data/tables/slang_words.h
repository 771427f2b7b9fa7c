// Words that aren't allowed, and where they count.
//
// "idiot" is found in every text that holds it. "|ass|" is found where a word begins and ends: in "my ass",
// "Ass2" and "BadAss", not in "Cassandra". One mark alone holds for its own end.
#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/core/process_state.h"

namespace TextFilter {

// Places count in UTF-16 units.
struct SearchedText {
    explicit SearchedText(const std::string& text);

    std::u16string letters;  // in upper case
    std::vector<bool>
        isWordBoundary;  // whether a word begins or ends before that letter; one more for the end
};

// A tree of letters, in upper case.
class SlangContainer {
public:
    void Add(std::u16string_view word);
    std::size_t Match(const SearchedText& text,
                      std::size_t start) const;  // how long the longest word there is

private:
    const SlangContainer* Find(char16_t letter) const;
    std::size_t MatchFrom(const SearchedText& text, std::size_t start) const;

    std::unordered_map<char16_t, std::unique_ptr<SlangContainer>> slangDic;
    bool isStuff = false;  // a word ends here
};

// Those of the client. Their tables bring them, its filter looks for them.
struct SlangWords {
    static SlangWords& Instance() { return engine::ProcessState::Of<SlangWords>(); }

    void AddSlangChat(const std::string& slang) { AddSlang(slang, _chatRootNode); }
    void AddSlangName(const std::string& slang) { AddSlang(slang, _nameRootNode); }

    SlangContainer _chatRootNode, _nameRootNode;

private:
    static void AddSlang(const std::string& slang, SlangContainer& rootNode);
};

}  // namespace TextFilter
