// Banned words, and how to find them in a text.
//
// A word "idiot" is found anywhere, also inside other words. A "|" stands for the beginning or end of a
// word: "|ass|" is found in "my ass", "Ass2" and "BadAss", but not in "Cassandra". A word can also have a
// "|" at one end only.
#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/core/global_objects.h"

namespace TextFilter {

// A text that is prepared for the search. Positions count UTF-16 units.
struct SearchedText {
    explicit SearchedText(const std::string& text);

    std::u16string letters;  // the text in upper case
    // Whether a word begins or ends before each letter, and at the end of the text.
    std::vector<bool> isWordBoundary;
};

// A tree of banned words in upper case. Each node has a child for every letter that can follow.
class SlangContainer {
public:
    void Add(std::u16string_view word);
    // Length of the longest banned word that begins at `start`. 0 if there is none.
    std::size_t Match(const SearchedText& text, std::size_t start) const;

private:
    const SlangContainer* Find(char16_t letter) const;
    bool EndsBannedWord(bool isAtWordEnd) const;
    std::size_t MatchFrom(const SearchedText& text, std::size_t start) const;

    std::unordered_map<char16_t, std::unique_ptr<SlangContainer>> slangDic;  // child nodes by letter
    bool isStuff = false;  // a banned word ends at this node
};

// The client's banned words in chats and in names. GameData adds them when it loads their tables.
struct SlangWords {
    static SlangWords& Instance() { return engine::GlobalObjects::Get<SlangWords>(); }

    void AddSlangChat(const std::string& slang) { AddSlang(slang, _chatRootNode); }
    void AddSlangName(const std::string& slang) { AddSlang(slang, _nameRootNode); }

    SlangContainer _chatRootNode, _nameRootNode;

private:
    static void AddSlang(const std::string& slang, SlangContainer& rootNode);
};

}  // namespace TextFilter
