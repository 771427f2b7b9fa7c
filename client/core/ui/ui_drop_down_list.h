// Several drop-down headers that share one list, which opens below the header that was pressed. No layout
// uses it yet. Ordinary drop-down lists are in `ui_drop_down.h`.
#pragma once

#include <string>
#include <vector>

#include "client/core/ui/ui_drop_down.h"
#include "engine/ui/button.h"

// A header that opens a drop-down list. Several headers share one list object, and each fills the list with
// lines of its own.
class UIDropDownListElement : public engine::Component {
public:
    engine::Ref<UILabelEx> HoldText;
    engine::Ref<engine::TouchArea> DownButton;
    HAS_FIELDS(UIDropDownListElement)

    int MyIndex = -1;                   // position among the headers
    engine::Handler<int> onClickNotif;  // called with MyIndex when the player presses the header

    void SetValue(const std::string& text) { HoldText->SetText(text); }
    void SetValue(int textId) { HoldText->SetStringID(textId); }
    void Clicked() { onClickNotif(MyIndex); }
    void SetInteractable(bool isInteractable) { DownButton->Owner().SetActive(isInteractable); }
};

class UIDropDownList : public engine::Component {
public:
    // A header with the lines that it can show.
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
    engine::Ref<UIDropDownElement> OriginObject;  // the line that all lines are copied from
    engine::Ref<engine::TouchArea> BackButton;  // covers the screen behind the list; a touch there closes it
    HAS_FIELDS(UIDropDownList)

    engine::Signal<int /*header*/, int /*line*/> OnValueChangeCallBack;

    void SetValues(int headerIndex, std::vector<std::string> lines);
    void SetHoldText(int headerIndex, const std::string& HoldText);
    int FindByName(const std::string& elementName) const;  // index of a header; -1 if there is none
    std::string FindByIndex(int headerIndex) const;
    void SetInteractableAll(bool isInteractable);
    void UpdateInteractabel();
    void closeDropdown();

private:
    void OnCreated() override;
    void ConnectHeader(int index);
    void ClickListner(int headerIndex) { ToggleList(headerIndex); }
    void ToggleList(int headerIndex);
    void ShowLines(const std::vector<std::string>& texts);
    void AddLine();
    void ClickDropdownElement(int lineIndex);
    bool IsValidIndex(int headerIndex) const {
        return headerIndex >= 0 && headerIndex < static_cast<int>(elements.size());
    }

    int CurrentSelect = -1;                             // index of the header whose list is open; -1: none
    std::vector<engine::Ref<UIDropDownElement>> Shows;  // lines that were created so far
};
