#include "client/login/region_select_popup.h"

#include "client/login/service_manager.h"

using namespace engine;

namespace {

template <class Entry>
std::vector<UIDropDown::DropDownValue> Lines(const std::vector<Entry>& entries) {
    std::vector<UIDropDown::DropDownValue> lines;
    for (const auto& entry : entries) lines.emplace_back().spriteName = entry.SpriteName;
    return lines;
}

}  // namespace

RegionSelectPopupUiImpl::RegionSelectPopupUiImpl(OnConfirm confirm, const Ref<SceneObject>& uiRoot)
    : _confirm(std::move(confirm)),
      _uiRoot(uiRoot),
      _regionDropdown(uiRoot->Find("db_server")->Get<UIDropDown>()),
      _languageDropdown(uiRoot->Find("db_language")->Get<UIDropDown>()) {
    uiRoot->Find("BTNOkay")->Get<Button>()->onClick.Set({this, &RegionSelectPopupUiImpl::OnClickConfirm});
    _regionDropdown->SetLine(Lines(ServiceManager::GetRegionInfoList()));
    _regionDropdown->ChangeIndex(0);
    _regionDropdown->OnValueChange.Add({this, &RegionSelectPopupUiImpl::OnRegionDropdownChange});
    _languageDropdown->SetLine(Lines(LocalizingSystemManager::SelectableLanguages()));
    _languageDropdown->ChangeIndex(0);
    _languageDropdown->OnValueChange.Add({this, &RegionSelectPopupUiImpl::OnLanguageDropdownChange});
}

void RegionSelectPopupUiImpl::OnClickConfirm() {
    _confirm(LocalizingSystemManager::SelectableLanguages().at(_selectedLanguage).LocalizingType,
             ServiceManager::GetRegionInfoList().at(_selectedRegion).CC);
}
