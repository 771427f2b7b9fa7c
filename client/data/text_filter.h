// Masks banned words in what players write, and tells which names are fit.
//
// Lengths and places count in UTF-16 units, as the servers do.
#pragma once

#include <string>
#include <vector>

namespace TextFilter {

class SlangFilter {
public:
    static constexpr int MIN_NICKNAME_LENGTH = 4, MAX_NICKNAME_LENGTH = 16;  // by GetStringLength

    SlangFilter();
    static SlangFilter& Instance();  // the client's own

    std::string ChatFiltering(const std::string& original) const;  // banned words become asterisks
    bool IsVaildWord(const std::string& original) const;  // letters and digits only, and no banned word

    // ---- which letters the language allows: digits and a to z, and what is added ----

    void AddValidateDataRange(int min, int max) { _charactorValidateRangeDataList.push_back({min, max}); }
    void AddUnvalidateData(int charNum) { AddValidateDataRange(charNum, charNum); }
    void ClearValidateData() { _charactorValidateRangeDataList.clear(); }  // from now on none is allowed
    bool IsValidateCharacter(int charNum) const;
    bool HasUnvalidatedCharacters(const std::string& str) const;
    std::string RemoveUnvalidatedCharacters(const std::string& str) const;

    static int GetStringLength(const std::string& keyword);  // Hangul and the like count twice

private:
    struct CharactorValidateRangeData {
        int min, max;
    };

    std::vector<CharactorValidateRangeData> _charactorValidateRangeDataList;
};

}  // namespace TextFilter
