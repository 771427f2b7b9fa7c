// The language of the screens: its texts, the letters they are written in, and the pictures with words on
// them.
#pragma once

#include <string>
#include <vector>

#include "engine/core/date.h"
#include "engine/core/signal.h"

enum class eLocalizing : int { none, ko, en, cn, br, max };

class LocalizingSystemManager {
public:
    struct LanguageDPInfomation {
        eLocalizing LocalizingType;
        const char* SpriteName;  // shows the language's name
    };

    void Setup();  // takes the language that was chosen on this machine before

    eLocalizing localizingType() const { return _localizingType; }
    void SetLocalizingType(eLocalizing toType);  // nothing is loaded

    // Makes the language current. As long as some of its assets are not loaded, nothing changes on screen;
    // their names are the answer.
    std::vector<std::string> UpdateLocalizing(eLocalizing _type);
    static std::vector<std::string> MissingAssets(
        eLocalizing type);  // the same names; nothing changes at all
    engine::Signal<>
        onLanguageChanged;  // for texts that are put together; labels with a text's id see to themselves

    static bool GetUserLocalizeInfomation(int& localizingFlag);
    void SaveUserLocalizeInfomation() const { SaveUserLocalizeInfomation(static_cast<int>(_localizingType)); }
    static void SaveUserLocalizeInfomation(int localizingFlag);  // -1: none
    bool IsLanguageSelected() const;

    static std::string SuffixOf(eLocalizing type);  // "ENG"; empty without a language
    std::string GetStringTableSuffix() const { return SuffixOf(_localizingType); }
    std::string FormatDate(const engine::Date& day, const char* usual) const;  // usual: where nothing else is
    std::string FormatDate(const std::string& day) const;  // one that a server wrote, "2026-12-24"
    std::string FormatDateTime(const engine::Date& moment) const;
    static const std::vector<LanguageDPInfomation>& SelectableLanguages();  // what pickers offer

private:
    eLocalizing _localizingType = eLocalizing::none;
};
