// The language of the game: it decides about texts, font, images with words, and the format of numbers and
// dates.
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
        const char* SpriteName;  // image with the name of the language
    };

    void Setup();  // restores the language that the player chose in an earlier session

    eLocalizing localizingType() const { return _localizingType; }
    void SetLocalizingType(eLocalizing language);  // leaves the screens as they are

    // Changes the language of all screens. If some of its assets aren't loaded yet, the screens stay as they
    // are, and the names of these assets are returned.
    std::vector<std::string> UpdateLocalizing(eLocalizing language);
    // Names of the language's assets that aren't loaded.
    static std::vector<std::string> MissingAssets(eLocalizing language);
    // Sent when the language has changed, so that texts composed of several parts can be composed anew.
    // Labels with a text id are updated automatically.
    engine::Signal<> onLanguageChanged;

    // The language in the settings, as an eLocalizing. Returns false if none is stored.
    static bool GetUserLocalizeInfomation(int& localizingFlag);
    void SaveUserLocalizeInfomation() const { SaveUserLocalizeInfomation(static_cast<int>(_localizingType)); }
    static void SaveUserLocalizeInfomation(int localizingFlag);  // -1: no language
    bool IsLanguageSelected() const;

    // End of the name of the language's string table, like "ENG". Empty for no language.
    static std::string SuffixOf(eLocalizing language);
    std::string GetStringTableSuffix() const { return SuffixOf(_localizingType); }

    // `defaultFormat` is used by languages without a date format of their own.
    std::string FormatDate(const engine::Date& date, const char* defaultFormat) const;
    std::string FormatDate(const std::string& serverDate) const;  // a date like "2026-12-24"
    std::string FormatDateTime(const engine::Date& dateTime) const;

    // The languages that players can choose.
    static const std::vector<LanguageDPInfomation>& SelectableLanguages();

private:
    void TranslateScreens();

    eLocalizing _localizingType = eLocalizing::none;
};
