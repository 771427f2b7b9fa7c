#include "client/core/ui/ui_drop_down_list.h"

#include <algorithm>

#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(UIDropDownListElement, void, HoldText, DownButton)
FIELDS(UIDropDownList::UIDropDwonListValue, void, ListName, TargetElement, Values, CurrentSelectedIdx,
       Interactable)
FIELDS(UIDropDownList, void, elements, DropDownGrid, OriginObject, BackButton)
METHODS(UIDropDownListElement, Clicked)
REGISTER_COMPONENT(UIDropDownListElement)
REGISTER_COMPONENT(UIDropDownList)

void UIDropDownList::OnCreated() {
    for (std::size_t i = 0; i < elements.size(); ++i) ConnectHeader(static_cast<int>(i));
    if (BackButton) BackButton->onClick.Add({this, &UIDropDownList::closeDropdown});
}

// Makes a click on a header open its list, and shows the first line in the header.
void UIDropDownList::ConnectHeader(int index) {
    const UIDropDwonListValue& list = elements[index];
    const auto& header = list.TargetElement;
    if (!header) return;
    header->MyIndex = index;
    header->onClickNotif = {this, &UIDropDownList::ClickListner};  // Clicked() calls this with the index
    if (header->DownButton) header->DownButton->onClick.Add({header.Get(), &UIDropDownListElement::Clicked});
    if (!list.Values.empty()) header->SetValue(list.Values.front());
}

void UIDropDownList::closeDropdown() {
    for (const auto& line : Shows) line->Owner().SetActive(false);
    if (DropDownGrid) DropDownGrid->Owner().SetActive(false);
    CurrentSelect = -1;
}

// Opens the list of a header, or closes it if it is open.
void UIDropDownList::ToggleList(int headerIndex) {
    const bool wasOpen = headerIndex == CurrentSelect;
    closeDropdown();
    if (wasOpen || !IsValidIndex(headerIndex)) return;
    CurrentSelect = headerIndex;  // the header whose list is open
    const auto& header = elements[headerIndex];
    DropDownGrid->Owner().SetPosition(header.TargetElement->Owner().WorldPose().position);
    DropDownGrid->Owner().SetActive(true);
    ShowLines(header.Values);
    DropDownGrid->LayOut();
}

// Shows a line for each text. Lines of the previous list are reused. closeDropdown() has hidden them all, so
// those that aren't needed now stay hidden.
void UIDropDownList::ShowLines(const std::vector<std::string>& texts) {
    const auto& lines = Shows;
    for (std::size_t i = 0; i < texts.size(); ++i) {
        if (i == lines.size()) AddLine();
        const auto& line = lines[i];
        line->idx = static_cast<int>(i);                             // position in the list
        line->dele = {this, &UIDropDownList::ClickDropdownElement};  // called when the line is clicked
        line->SetValue(texts[i]);
        line->Owner().SetActive(true);
    }
}

void UIDropDownList::AddLine() {
    auto& lines = Shows;
    const auto newLine = Copy(&OriginObject->Owner(), &DropDownGrid->Owner());
    newLine->name = std::to_string(lines.size());
    lines.push_back(newLine->Get<UIDropDownElement>());
}

// Shows the chosen line in its header, and closes the list.
void UIDropDownList::ClickDropdownElement(int lineIndex) {
    const int headerIndex = CurrentSelect;
    if (!IsValidIndex(headerIndex)) return;
    OnValueChangeCallBack(headerIndex, lineIndex);
    auto& header = elements[headerIndex];
    const auto& lines = header.Values;
    if (lineIndex >= 0 && lineIndex < static_cast<int>(lines.size())) {
        header.TargetElement->SetValue(lines[lineIndex]);
        header.CurrentSelectedIdx = lineIndex;
    }
    closeDropdown();
}

void UIDropDownList::SetValues(int headerIndex, std::vector<std::string> lines) {
    if (IsValidIndex(headerIndex)) elements[headerIndex].Values = std::move(lines);
}

void UIDropDownList::SetHoldText(int headerIndex, const std::string& HoldText) {
    if (IsValidIndex(headerIndex)) elements[headerIndex].TargetElement->SetValue(HoldText);
}

int UIDropDownList::FindByName(const std::string& elementName) const {
    const auto found = std::ranges::find(elements, elementName, &UIDropDwonListValue::ListName);
    if (elementName.empty() || found == elements.end()) return -1;
    return static_cast<int>(found - elements.begin());
}

std::string UIDropDownList::FindByIndex(int headerIndex) const {
    return IsValidIndex(headerIndex) ? elements[headerIndex].ListName : "";
}

void UIDropDownList::SetInteractableAll(bool isInteractable) {
    for (auto& element : elements) element.Interactable = isInteractable;
    UpdateInteractabel();
}

void UIDropDownList::UpdateInteractabel() {
    for (const auto& element : elements)
        if (element.TargetElement) element.TargetElement->SetInteractable(element.Interactable);
}
