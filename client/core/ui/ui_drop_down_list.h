// Waits for a layout that names it; what drops down everywhere is `ui_drop_down.h`.
//
// Several headers that share one list: it opens below the header that was pressed.
#pragma once

#include <string>
#include <vector>

#include "client/core/ui/ui_drop_down.h"
#include "engine/ui/button.h"

// One header.
class UIDropDownListElement : public engine::Component {
public:
    engine::Ref<UILabelEx> HoldText;
    engine::Ref<engine::TouchArea> DownButton;
    HAS_FIELDS(UIDropDownListElement)

    int MyIndex = -1;
    engine::Handler<int> onClickNotif;

    void SetValue(const std::string& text) { HoldText->SetText(text); }
    void SetValue(int stringid) { HoldText->SetStringID(stringid); }
    void Clicked() { onClickNotif(MyIndex); }
    void SetInteractable(bool TF) { DownButton->Owner().SetActive(TF); }
};

class UIDropDownList : public engine::Component {
public:
    struct UIDropDwonListValue {
        std::string ListName;
        engine::Ref<UIDropDownListElement> TargetElement;
        std::vector<std::string> Values;
        int CurrentSelectedIdx = 0;
        bool Interactable = true;
        HAS_FIELDS(UIDropDwonListValue)
    };

    std::vector<UIDropDwonListValue> elements;
    engine::Ref<engine::Grid> DropDownGrid;
    engine::Ref<UIDropDownElement> OriginObject;  // what lines are copied from
    engine::Ref<engine::TouchArea> BackButton;    // anywhere else: closes the list
    HAS_FIELDS(UIDropDownList)

    engine::Signal<int /*header*/, int /*line*/> OnValueChangeCallBack;

    void SetValues(int TargetIndex, std::vector<std::string> InValues);
    void SetHoldText(int TargetIdx, const std::string& HoldText);
    int FindByName(const std::string& elementName) const;  // -1 if there is none
    std::string FindByIndex(int idx) const;
    void SetInteractableAll(bool TF);
    void UpdateInteractabel();
    void closeDropdown();

private:
    void OnCreated() override;
    void ClickListner(int idx);
    void ClickDropdownElement(int idx);
    bool IsValidIndex(int idx) const { return idx >= 0 && idx < static_cast<int>(elements.size()); }

    int CurrentSelect = -1;  // the header whose list is open
    std::vector<engine::Ref<UIDropDownElement>> Shows;
};
