#include "client/core/ui/localizing_system_manager.h"

#include "client/core/define.h"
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
constexpr const char* kRankAtlas = "atlas_rank_ko_obj";

struct LocalizingSystem {
    const char* StringTableSuffix;
    const char* font;
    const char* rankMaterial;
    NumberMarks numbers = {};
    const char* day = nullptr;  // as Date::Format takes it; none: as everywhere
};
constexpr LocalizingSystem kSystems[] = {
    {"", "", ""},
    {"KOR", "sdswaggerttf", "atlas_rank_ko_mat"},
    {"ENG", "sdswaggerttf", "atlas_rank_ko_mat"},
    {"CN", "notosanscjksc-regular", "atlas_rank_cn_mat"},
    {"PTBR", "bebasneue-regular", "atlas_rank_ko_mat", {'.', ','}, "dd/MM/yyyy"},
};

const LocalizingSystem& SystemOf(eLocalizing type) {
    return type > eLocalizing::none && type < eLocalizing::max ? kSystems[static_cast<int>(type)]
                                                               : kSystems[0];
}

template <class T>
std::shared_ptr<T> Loaded(const char* name) {
    const auto* loader = Define::QivDataLoader();
    return loader && loader->IsLoaded(name) ? loader->GetAsset<T>(name) : nullptr;
}

}  // namespace

void LocalizingSystemManager::Setup() {
    int stored;
    if (_localizingType == eLocalizing::none && GetUserLocalizeInfomation(stored))
        SetLocalizingType(static_cast<eLocalizing>(stored));
}

void LocalizingSystemManager::SetLocalizingType(eLocalizing toType) {
    _localizingType = toType;
    NumberMarks::Current() = SystemOf(toType).numbers;
}

std::vector<std::string> LocalizingSystemManager::MissingAssets(eLocalizing type) {
    const LocalizingSystem& system = SystemOf(type);
    std::vector<std::string> missing;
    for (const char* name : {kTargetFont, system.font, kRankAtlas, system.rankMaterial})
        if (!Loaded<Asset>(name)) missing.push_back(name);
    return missing;
}

std::vector<std::string> LocalizingSystemManager::UpdateLocalizing(eLocalizing _type) {
    SetLocalizingType(_type);
    const LocalizingSystem& system = SystemOf(_type);
    auto missing = MissingAssets(_type);
    if (!missing.empty()) return missing;

    for (const auto& label : World::current->FindAll<UILabelEx>(ObjectFilter::Active))
        label->UpdateStringFromID();
    onLanguageChanged();
    if (const auto shared = Loaded<Template>(kTargetFont)->root->Get<SharedFont>()) {
        shared->font = Loaded<Font>(system.font);
        SharedFont::defaultFont = shared;
    }
    const auto ranks = Loaded<Template>(kRankAtlas)->root->Get<Atlas>();
    if (const auto material = Loaded<Material>(system.rankMaterial); ranks && material)
        ranks->material = material;
    return missing;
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
    int stored;
    return (_localizingType != eLocalizing::none && _localizingType != eLocalizing::max) ||
           GetUserLocalizeInfomation(stored);
}

std::string LocalizingSystemManager::SuffixOf(eLocalizing type) { return SystemOf(type).StringTableSuffix; }

std::string LocalizingSystemManager::FormatDate(const Date& day, const char* usual) const {
    const char* const own = SystemOf(_localizingType).day;
    return day.Format(own ? own : usual);
}

std::string LocalizingSystemManager::FormatDateTime(const Date& moment) const {
    return FormatDate(moment, "yyyy-MM-dd") + moment.Format(" HH:mm");
}

std::string LocalizingSystemManager::FormatDate(const std::string& day) const {
    constexpr const char* kServers = "yyyy-MM-dd";
    const auto known = Date::Parse(day, kServers);
    return known ? FormatDate(*known, kServers) : day;
}

const std::vector<LocalizingSystemManager::LanguageDPInfomation>&
LocalizingSystemManager::SelectableLanguages() {
    static const std::vector<LanguageDPInfomation> languages{{eLocalizing::en, "label_english"},
                                                             {eLocalizing::br, "label_portugues"}};
    return languages;
}
