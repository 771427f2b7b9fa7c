// Masks banned words in chat messages, and checks whether a name is allowed.
//
// Lengths count UTF-16 units, because the servers do so, too.
#pragma once

#include <string>
#include <vector>

namespace TextFilter {

class SlangFilter {
public:
    static constexpr int MIN_NICKNAME_LENGTH = 4, MAX_NICKNAME_LENGTH = 16;  // as GetStringLength counts

    SlangFilter();
    static SlangFilter& Instance();  // the filter that the whole game uses

    std::string ChatFiltering(const std::string& original) const;  // replaces banned words by asterisks
    // Whether a name is allowed: it has only letters and digits, and contains no banned word.
    bool IsVaildWord(const std::string& original) const;

    // ---- allowed characters: digits and the letters a to z, until others are added ----

    void AddValidateDataRange(int min, int max) { _charactorValidateRangeDataList.push_back({min, max}); }
    // Allows one more character, although the name says the opposite.
    void AddUnvalidateData(int charNum) { AddValidateDataRange(charNum, charNum); }
    void ClearValidateData() { _charactorValidateRangeDataList.clear(); }  // allows no character
    bool IsValidateCharacter(int charNum) const;
    bool HasUnvalidatedCharacters(const std::string& str) const;
    std::string RemoveUnvalidatedCharacters(const std::string& str) const;

    static int GetStringLength(const std::string& keyword);  // Hangul and Chinese characters count twice

private:
    struct CharactorValidateRangeData {
        int min, max;
    };

    std::vector<CharactorValidateRangeData> _charactorValidateRangeDataList;  // the allowed characters
};

}  // namespace TextFilter
