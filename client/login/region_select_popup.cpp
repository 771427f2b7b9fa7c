#include "client/login/region_select_popup.h"

#include "client/login/service_manager.h"

using namespace engine;

namespace {

// Makes the entries of a drop-down list from regions or languages. Sprites show their names,
// because the texts of the game are not downloaded yet.
template <class Option>
std::vector<UIDropDown::DropDownValue> DropDownEntries(const std::vector<Option>& options) {
    std::vector<UIDropDown::DropDownValue> entries;
    for (const auto& option : options) entries.emplace_back().spriteName = option.SpriteName;
    return entries;
}

}  // namespace

// Fills the lists of regions and languages, and chooses the first entry of each. `confirm` receives the
// player's choice when the button is clicked.
RegionSelectPopupUiImpl::RegionSelectPopupUiImpl(OnConfirm confirm, const Ref<SceneObject>& uiRoot)
    : _confirm(std::move(confirm)),
      _uiRoot(uiRoot),
      _regionDropdown(uiRoot->FindDescendant("db_server")->Get<UIDropDown>()),
      _languageDropdown(uiRoot->FindDescendant("db_language")->Get<UIDropDown>()) {
    uiRoot->FindDescendant("BTNOkay")->Get<Button>()->onClick.Set(
        {this, &RegionSelectPopupUiImpl::OnClickConfirm});
    _regionDropdown->SetLine(DropDownEntries(ServiceManager::GetRegionInfoList()));
    _regionDropdown->ChangeIndex(0);
    _regionDropdown->OnValueChange.Add({this, &RegionSelectPopupUiImpl::OnRegionDropdownChange});
    _languageDropdown->SetLine(DropDownEntries(LocalizingSystemManager::SelectableLanguages()));
    _languageDropdown->ChangeIndex(0);
    _languageDropdown->OnValueChange.Add({this, &RegionSelectPopupUiImpl::OnLanguageDropdownChange});
}

void RegionSelectPopupUiImpl::OnClickConfirm() {
    const auto& language = LocalizingSystemManager::SelectableLanguages().at(_selectedLanguage);
    const std::string regionCode = ServiceManager::GetRegionInfoList().at(_selectedRegion).CC;
    _confirm(language.LocalizingType, regionCode);
}
