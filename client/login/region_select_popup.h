// Asks for the player's region and language when the client runs for the first time.
#pragma once

#include <string>

#include "client/core/ui/localizing_system_manager.h"
#include "client/core/ui/ui_drop_down.h"
#include "engine/ui/button.h"

class RegionSelectPopupUiImpl : public engine::Object {
public:
    using OnConfirm = engine::Handler<eLocalizing, const std::string& /*region*/>;

    RegionSelectPopupUiImpl(OnConfirm confirm, const engine::Ref<engine::SceneObject>& uiRoot);
    void SetActive(bool active) { _uiRoot->SetActive(active); }

private:
    void OnRegionDropdownChange(int index) { _selectedRegion = index; }
    void OnLanguageDropdownChange(int index) { _selectedLanguage = index; }
    void OnClickConfirm();

    OnConfirm _confirm;
    engine::Ref<engine::SceneObject> _uiRoot;
    engine::Ref<UIDropDown> _regionDropdown, _languageDropdown;
    int _selectedLanguage = 0, _selectedRegion = 0;  // indices of the chosen entries in the two lists
};
