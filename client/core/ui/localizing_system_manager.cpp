#include "client/core/ui/localizing_system_manager.h"

#include "client/core/define.h"
#include "client/core/ui/atlas_manager.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/data/qiv_data_loader.h"
#include "engine/assets/font.h"
#include "engine/assets/material.h"
#include "engine/assets/settings.h"
#include "engine/assets/template.h"
#include "engine/core/text.h"
#include "engine/scene/world.h"
#include "engine/ui/atlas.h"
#include "engine/ui/shared_font.h"

using namespace engine;

namespace {

constexpr const char* LOCALIZING_INFO_NAME = "USER_LOCALIZING";
constexpr const char* kTargetFont = "dynamicfonttype2";
constexpr const char* kIsoDateFormat = "yyyy-MM-dd";

// The properties of a language.
struct LocalizingSystem {
    const char* StringTableSuffix;
    const char* font;
    const char* rankMaterial;           // material of the atlas with the rank badges
    NumberSeparators numberMarks = {};  // how numbers are written
    const char* dateFormat = nullptr;   // pattern for Date::Format; null: the default of the caller
};
// Indexed by eLocalizing.
constexpr LocalizingSystem kSystems[] = {
    {"", "", ""},
    {"KOR", "sdswaggerttf", "atlas_rank_ko_mat"},
    {"ENG", "sdswaggerttf", "atlas_rank_ko_mat"},
    {"CN", "notosanscjksc-regular", "atlas_rank_cn_mat"},
    {"PTBR", "bebasneue-regular", "atlas_rank_ko_mat", {'.', ','}, "dd/MM/yyyy"},
};

const LocalizingSystem& SettingsOf(eLocalizing language) {
    const bool isLanguage = language > eLocalizing::none && language < eLocalizing::max;
    return kSystems[isLanguage ? static_cast<int>(language) : 0];
}

// Returns an asset if it is loaded, otherwise null.
template <class T>
std::shared_ptr<T> FindLoaded(const char* name) {
    const auto* loader = Define::QivDataLoader();
    return loader && loader->IsLoaded(name) ? loader->GetAsset<T>(name) : nullptr;
}

// Changes the font of all texts. The font must be loaded.
void UseFont(const char* fontName) {
    const auto sharedFont = FindLoaded<Template>(kTargetFont)->root->Get<SharedFont>();
    if (!sharedFont) return;
    sharedFont->font = FindLoaded<Font>(fontName);
    SharedFont::defaultFont = sharedFont;
}

// Changes the images of all rank badges to those of a language. The atlas of the badges must be loaded.
void UseRankBadges(const char* materialName) {
    const auto rankAtlas = FindLoaded<Template>(AtlasManager::kRankAtlas)->root->Get<Atlas>();
    const auto rankMaterial = FindLoaded<Material>(materialName);
    if (rankAtlas && rankMaterial) rankAtlas->material = rankMaterial;
}

}  // namespace

void LocalizingSystemManager::Setup() {
    int storedLanguage;
    if (_localizingType == eLocalizing::none && GetUserLocalizeInfomation(storedLanguage))
        SetLocalizingType(static_cast<eLocalizing>(storedLanguage));
}

void LocalizingSystemManager::SetLocalizingType(eLocalizing language) {
    _localizingType = language;
    NumberSeparators::Current() = SettingsOf(language).numberMarks;
}

std::vector<std::string> LocalizingSystemManager::MissingAssets(eLocalizing language) {
    const LocalizingSystem& settings = SettingsOf(language);
    std::vector<std::string> missing;
    for (const char* name : {kTargetFont, settings.font, AtlasManager::kRankAtlas, settings.rankMaterial})
        if (!FindLoaded<Asset>(name)) missing.push_back(name);
    return missing;
}

// Changes the language. If some of its assets aren't loaded yet, the screens stay as they are, and the names
// of these assets are returned. The caller then loads them and calls this function again.
std::vector<std::string> LocalizingSystemManager::UpdateLocalizing(eLocalizing language) {
    SetLocalizingType(language);
    auto missingAssets = MissingAssets(language);
    if (missingAssets.empty()) TranslateScreens();
    return missingAssets;
}

// Shows texts, font and rank badges in the current language. The language's assets must be loaded.
void LocalizingSystemManager::TranslateScreens() {
    for (const auto& label : World::current->FindAll<UILabelEx>(ObjectFilter::Active))
        label->UpdateStringFromID();
    onLanguageChanged();
    const auto& settings = SettingsOf(_localizingType);
    UseFont(settings.font);
    UseRankBadges(settings.rankMaterial);
}

bool LocalizingSystemManager::GetUserLocalizeInfomation(int& localizingFlag) {
    localizingFlag = Settings::Instance().GetInt(LOCALIZING_INFO_NAME, -1);
    return localizingFlag > static_cast<int>(eLocalizing::none) &&
           localizingFlag < static_cast<int>(eLocalizing::max);
}

void LocalizingSystemManager::SaveUserLocalizeInfomation(int localizingFlag) {
    Settings::Instance().Set(LOCALIZING_INFO_NAME, localizingFlag);
    Settings::Instance().Save();
}

bool LocalizingSystemManager::IsLanguageSelected() const {
    const bool isSet = _localizingType != eLocalizing::none && _localizingType != eLocalizing::max;
    int storedLanguage;
    return isSet || GetUserLocalizeInfomation(storedLanguage);
}

std::string LocalizingSystemManager::SuffixOf(eLocalizing language) {
    return SettingsOf(language).StringTableSuffix;
}

std::string LocalizingSystemManager::FormatDate(const Date& date, const char* defaultFormat) const {
    const char* const languageFormat = SettingsOf(_localizingType).dateFormat;
    return date.Format(languageFormat ? languageFormat : defaultFormat);
}

std::string LocalizingSystemManager::FormatDateTime(const Date& dateTime) const {
    return FormatDate(dateTime, kIsoDateFormat) + dateTime.Format(" HH:mm");
}

std::string LocalizingSystemManager::FormatDate(const std::string& serverDate) const {
    const auto date = Date::Parse(serverDate, kIsoDateFormat);
    return date ? FormatDate(*date, kIsoDateFormat) : serverDate;
}

const std::vector<LocalizingSystemManager::LanguageDPInfomation>&
LocalizingSystemManager::SelectableLanguages() {
    static const std::vector<LanguageDPInfomation> languages{{eLocalizing::en, "label_english"},
                                                             {eLocalizing::br, "label_portugues"}};
    return languages;
}
