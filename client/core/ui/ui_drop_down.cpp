#include "client/core/ui/ui_drop_down.h"

#include <algorithm>

#include "engine/core/process_state.h"
#include "engine/scene/class_info.h"
#include "engine/ui/ui.h"

using namespace engine;

FIELDS(UIDropDownElement, void, NameLable, uiTextureLoader, BG, Clickable, PositionTween, _image, _chosen)
FIELDS(UIDropDown::DropDownValue, void, text, TextID, TexturePath, spriteName, key)
FIELDS(UIDropDown, void, DropDownButton, CurrentHold, DropDownsRoot, _arrow, Values, OpenTime, Interactable)
FIELDS(UIDropDownScroll, UIDropDown, LitView, grid)
METHODS(UIDropDownElement, OnClick)
REGISTER_COMPONENT(UIDropDownElement)
REGISTER_COMPONENT(UIDropDown)
REGISTER_COMPONENT(UIDropDownScroll)

namespace {

struct OpenOne {
    Ref<UIDropDown> _sCurrent;
};
Ref<UIDropDown>& Current() { return ProcessState::Of<OpenOne>()._sCurrent; }

}  // namespace

// ---- a line ----

void UIDropDownElement::OnCreated() {
    if (Clickable) Clickable->onClick.Add({this, &UIDropDownElement::OnClick});
}

void UIDropDownElement::SetValue(const std::string& text, int TextID, const std::string& TexturPath,
                                 const std::string& spriteName) {
    if (NameLable) NameLable->SetText(text);
    if (NameLable && text.empty() && TextID != -1) {
        NameLable->SetStringID(TextID);
        NameLable->text = UILabelEx::GetString(TextID);
    }
    if (uiTextureLoader && !TexturPath.empty()) uiTextureLoader->SetTextureInBundle(TexturPath);
    if (!_image) return;
    _image->name = spriteName;
    if (!spriteName.empty()) _image->SizeToPicture();
}

// ---- the list ----

void UIDropDown::OnCreated() {
    if (std::exchange(isInited, true)) return;
    if (CurrentHold && CurrentHold->Clickable && CurrentHold->Clickable != DropDownButton)
        CurrentHold->Clickable->SetEnabled(false);
    if (DropDowns.empty()) SetLine(Values);  // unless somebody was quicker
    if (DropDownButton) DropDownButton->onClick.Add({this, &UIDropDown::OnClickDownButton});
    SetInteractable(Interactable);
}

// Who is led away from an open list finds it closed when he comes back.
void UIDropDown::OnDeactivated() {
    _backKey.Release();
    if (Current() != this) return;
    Current() = nullptr;
    for (const auto& line : DropDowns)
        if (line) line->Owner().SetActive(false);
}

// A touch beside it closes it.
void UIDropDown::OnFrame() {
    if (_backKey.TryConsumeBackKey()) return Toggle(false);
    if (Current() != this || !Ui::current || Ui::current->Selected() == selectedBefore) return;
    const auto& selected = Ui::current->Selected();
    if (!selected || selected->FindInAncestors<UIDropDown>() != this) Toggle(false);
}

void UIDropDown::SetLine(std::vector<DropDownValue> values) {
    if (!std::exchange(hasCollectedLines, true) && DropDownsRoot)
        pool = DropDownsRoot->FindAllInDescendants<UIDropDownElement>();
    if (Current() == this) Toggle(false);  // it closes
    for (const auto& line : DropDowns) line->Owner().SetActive(false);
    pool.insert(pool.begin(), DropDowns.begin(), DropDowns.end());  // each keeps its place
    DropDowns.clear();
    Values = std::move(values);
    for (const DropDownValue& value : Values) {
        Ref<UIDropDownElement> line;
        if (!pool.empty()) {
            line = pool.front();
            pool.erase(pool.begin());
        } else {
            const auto& like = DropDowns.empty() ? CurrentHold : DropDowns.front();
            line = Copy(&like->Owner(), DropDownsRoot)->Get<UIDropDownElement>();
            if (line->Clickable) line->Clickable->SetEnabled(true);
            line->Owner().SetLocalPosition({0, 0, 0});
            std::string& name = line->Owner().name;  // entry1, entry2, …
            name.resize(name.find_last_not_of("0123456789") + 1);
            name += std::to_string(DropDowns.size() + 1);
        }
        line->Owner().SetActive(false);
        line->idx = static_cast<int>(DropDowns.size());
        line->dele = {this, &UIDropDown::onClickDorpDownElement};
        line->SetValue(value.text, value.TextID, value.TexturePath, value.spriteName);
        DropDowns.push_back(line);
    }
    SetInteractable(Interactable);
}

void UIDropDown::Toggle(bool open) {
    open ? _backKey.Acquire() : _backKey.Release();
    Current() = open ? this : nullptr;
    selectedBefore = open && Ui::current ? Ui::current->Selected() : nullptr;
    for (const auto& line : DropDowns)
        if (line->_chosen) line->_chosen->SetActive(line->ToString() == CurrentHold->ToString());
    ShowDropDown(open);
}

void UIDropDown::OnClickDownButton() {
    const Ref<UIDropDown> before = Current();
    if (before) before->Toggle(false);
    if (before != this) Toggle(true);
}

void UIDropDown::ShowDropDown(bool _show) {
    const float height = CurrentHold && CurrentHold->BG ? CurrentHold->BG->UpdateSize().y : 0;
    for (std::size_t i = 0; i < DropDowns.size(); ++i) {
        const auto& line = DropDowns[i];
        line->Owner().SetActive(true);
        const auto& slide = line->PositionTween;
        if (!slide) continue;
        slide->duration = OpenTime;
        slide->from = slide->Value();
        slide->to = {0, _show ? -height * static_cast<float>(i + 1) : 0, 0};
        slide->finished.Clear();
        if (!_show) slide->finished.Set({line.Get(), [line] { line->Owner().SetActive(false); }});
        slide->Restart();
    }
}

void UIDropDown::onClickDorpDownElement(int idx) {
    if (Current() != this) return;
    ChangeIndex(idx);
    Toggle(false);
    OnValueChange(idx);
}

void UIDropDown::ChangeIndex(int idx) {
    if (idx < 0 || idx >= static_cast<int>(Values.size())) return;
    const DropDownValue& value = Values[idx];
    CurrentHold->SetValue(value.text, value.TextID, value.TexturePath, value.spriteName);
}

void UIDropDown::SetInteractable(bool TF) {
    Interactable = TF;
    if (!TF && Current() == this) Toggle(false);  // nobody could close it any more
    const bool isChoice = TF && Values.size() > 1;
    if (DropDownButton) DropDownButton->SetEnabled(isChoice);
    if (_arrow) _arrow->SetActive(isChoice);
}

int UIDropDown::GetIndexByText(const std::string& text) const {
    const auto found = std::ranges::find_if(DropDowns, [&](auto& line) { return line->ToString() == text; });
    return found == DropDowns.end() ? -1 : static_cast<int>(found - DropDowns.begin());
}

int UIDropDown::GetIndexByTextID(int TID) const {
    const auto found = std::ranges::find_if(
        DropDowns, [&](auto& line) { return line->NameLable && line->NameLable->stringID() == TID; });
    return found == DropDowns.end() ? -1 : static_cast<int>(found - DropDowns.begin());
}

// ---- in a scroll view ----

void UIDropDownScroll::SetLine(std::vector<DropDownValue> values) {
    UIDropDown::SetLine(std::move(values));
    if (grid) grid->LayOutLater();
}

void UIDropDownScroll::ShowDropDown(bool isShow) {
    LitView->Owner().SetActive(isShow);
    for (const auto& line : DropDowns) line->Owner().SetActive(isShow);
    if (grid) grid->LayOut();
    LitView->ToStart();
}
