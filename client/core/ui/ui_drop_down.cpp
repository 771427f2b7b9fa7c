#include "client/core/ui/ui_drop_down.h"

#include <algorithm>

#include "engine/core/global_objects.h"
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

struct State {
    Ref<UIDropDown> _sCurrent;
};
Ref<UIDropDown>& OpenList() { return GlobalObjects::Get<State>()._sCurrent; }  // null if all are closed

}  // namespace

// ---- lines ----

void UIDropDownElement::OnCreated() {
    if (Clickable) Clickable->onClick.Add({this, &UIDropDownElement::OnClick});
}

// Shows the line's text, texture and sprite, as far as the line has widgets for them.
void UIDropDownElement::SetValue(const std::string& text, int textId, const std::string& textureName,
                                 const std::string& spriteName) {
    if (NameLable) ShowText(text, textId);
    if (uiTextureLoader && !textureName.empty()) uiTextureLoader->SetTextureInBundle(textureName);
    if (!_image) return;
    _image->name = spriteName;  // shows this sprite of the atlas
    if (!spriteName.empty()) _image->SizeToImage();
}

// Shows a text, or the one with the number `textId` if `text` is empty.
void UIDropDownElement::ShowText(const std::string& text, int textId) {
    constexpr int kNoTextId = -1;
    NameLable->SetText(text);
    if (!text.empty() || textId == kNoTextId) return;
    NameLable->SetStringID(textId);
    // The label itself sets its text only when it is visible, but the text is needed to compare lines.
    NameLable->text = UILabelEx::GetString(textId);
}

// ---- the list ----

// Fills the list with the lines of the layout, unless other code has set lines before.
void UIDropDown::OnCreated() {
    const auto& header = CurrentHold;
    if (isInited) return;
    isInited = true;
    if (header && header->Clickable && header->Clickable != DropDownButton)
        header->Clickable->SetEnabled(false);
    if (DropDowns.empty()) SetLine(Values);
    if (DropDownButton) DropDownButton->onClick.Add({this, &UIDropDown::OnClickDownButton});
    UpdateCanOpen();
}

// Closes the list at once, without an animation, when its page is hidden.
void UIDropDown::OnDeactivated() {
    _issueToken.Release();
    if (OpenList() != this) return;
    OpenList() = nullptr;
    for (const auto& line : DropDowns)
        if (line) line->Owner().SetActive(false);
}

// The back key closes the list, and so does a touch outside of it. Such a touch moves the focus to another
// object.
void UIDropDown::OnFrame() {
    if (_issueToken.TryConsumeBackKey()) return SetOpen(false);
    if (OpenList() != this || !Ui::current) return;
    const Ref<SceneObject> selected = Ui::current->Selected();
    if (selected == selectedBefore) return;
    const bool isInsideList = selected && selected->FindInAncestors<UIDropDown>() == this;
    if (!isInsideList) SetOpen(false);
}

// Replaces all lines of the list.
void UIDropDown::SetLine(std::vector<DropDownValue> values) { ReplaceLines(std::move(values)); }

// Replaces all lines of the list, and closes it. The objects of the old lines are reused for the new ones.
void UIDropDown::ReplaceLines(std::vector<DropDownValue> values) {
    CollectLinesOfLayout();
    if (OpenList() == this) SetOpen(false);
    ReturnLinesToPool();
    Values = std::move(values);
    for (const DropDownValue& value : Values) AppendLine(value);
    UpdateCanOpen();
}

// Adds a line at the end of the list. The line stays hidden until the list opens.
void UIDropDown::AppendLine(const DropDownValue& value) {
    const LineRef line = TakeLineFromPool();
    line->Owner().SetActive(false);
    line->idx = static_cast<int>(DropDowns.size());            // position in the list
    line->dele = {this, &UIDropDown::onClickDorpDownElement};  // called when the line is clicked
    line->SetValue(value.text, value.TextID, value.TexturePath, value.spriteName);
    DropDowns.push_back(line);
}

// Adds the lines that the layout contains to the pool, so that they are used before new ones are created.
// Only the first call does anything.
void UIDropDown::CollectLinesOfLayout() {
    if (!hasCollectedLines && DropDownsRoot) pool = DropDownsRoot->FindAllInDescendants<UIDropDownElement>();
    hasCollectedLines = true;
}

// Removes all lines from the list. Their objects are kept for new lines, because creating objects is slow.
void UIDropDown::ReturnLinesToPool() {
    for (const LineRef& line : DropDowns) line->Owner().SetActive(false);
    pool.insert(pool.begin(), DropDowns.begin(), DropDowns.end());
    DropDowns.clear();
}

UIDropDown::LineRef UIDropDown::TakeLineFromPool() {
    if (pool.empty()) return CreateLine();
    const LineRef line = pool.front();
    pool.erase(pool.begin());
    return line;
}

namespace {

// Returns "line3" for "line1" and 3.
std::string ReplaceNumberAtEnd(std::string name, std::size_t number) {
    const std::size_t lengthWithoutNumber = name.find_last_not_of("0123456789") + 1;
    name.resize(lengthWithoutNumber);
    return name + std::to_string(number);
}

}  // namespace

// Copies the first line, or the header if there are no lines.
UIDropDown::LineRef UIDropDown::CreateLine() {
    const auto& header = CurrentHold;
    const LineRef& original = DropDowns.empty() ? header : DropDowns.front();
    const LineRef line = Copy(&original->Owner(), DropDownsRoot)->Get<UIDropDownElement>();
    if (line->Clickable) line->Clickable->SetEnabled(true);  // the header's area may be disabled
    line->Owner().SetLocalPosition({0, 0, 0});
    line->Owner().name = ReplaceNumberAtEnd(line->Owner().name, DropDowns.size() + 1);
    return line;
}

// Opens or closes the list.
void UIDropDown::SetOpen(bool isOpen) {
    if (isOpen)
        _issueToken.Acquire();  // from now on, the back key closes this list
    else
        _issueToken.Release();
    OpenList() = isOpen ? this : nullptr;
    // When another object gets the focus, the player has touched something else, and OnFrame closes the list.
    selectedBefore = isOpen && Ui::current ? Ui::current->Selected() : nullptr;
    MarkChosenLine();
    ShowDropDown(isOpen);
}

// Marks the chosen line in the list. That is the line whose text the header shows.
void UIDropDown::MarkChosenLine() {
    const auto& header = CurrentHold;
    for (const LineRef& line : DropDowns)
        if (line->_chosen) line->_chosen->SetActive(line->ToString() == header->ToString());
}

void UIDropDown::OnClickDownButton() {
    const Ref<UIDropDown> previousList = OpenList();
    if (previousList) previousList->SetOpen(false);
    if (previousList != this) SetOpen(true);
}

namespace {

// Shows a line and moves it to this height within `duration` seconds. If `hidesAtEnd`, hides the line
// afterwards. A line without a tween can't move, and stays visible.
void SlideLineTo(const Ref<UIDropDownElement>& line, float height, float duration, bool hidesAtEnd) {
    line->Owner().SetActive(true);
    const auto& slideTween = line->PositionTween;
    if (!slideTween) return;
    slideTween->finished.Clear();
    if (hidesAtEnd) slideTween->finished.Set({line.Get(), [line] { line->Owner().SetActive(false); }});
    slideTween->duration = duration;
    slideTween->from = slideTween->Value();
    slideTween->to = {0, height, 0};
    slideTween->Restart();
}

}  // namespace

// Opens or closes the list: the lines slide out below the header, or back behind it, where they are hidden.
void UIDropDown::ShowDropDown(bool isOpening) {
    const auto& header = CurrentHold;
    const auto headerBackground = header ? header->BG : nullptr;
    const float lineHeight = headerBackground ? headerBackground->MeasureSize().y : 0;
    for (std::size_t i = 0; i < DropDowns.size(); ++i) {
        const float heightWhenOpen = -lineHeight * static_cast<float>(i + 1);
        SlideLineTo(DropDowns[i], isOpening ? heightWhenOpen : 0, OpenTime, /*hidesAtEnd=*/!isOpening);
    }
}

void UIDropDown::onClickDorpDownElement(int lineIndex) {
    if (OpenList() != this) return;
    ChangeIndex(lineIndex);
    SetOpen(false);
    OnValueChange(lineIndex);
}

void UIDropDown::ChangeIndex(int lineIndex) {
    if (lineIndex < 0 || lineIndex >= static_cast<int>(Values.size())) return;
    const DropDownValue& value = Values[lineIndex];
    CurrentHold->SetValue(value.text, value.TextID, value.TexturePath, value.spriteName);
}

void UIDropDown::SetInteractable(bool isInteractable) {
    Interactable = isInteractable;
    UpdateCanOpen();
}

// Lets the player open the list if it is interactable and there is something to choose.
void UIDropDown::UpdateCanOpen() {
    const bool isOpen = OpenList() == this;
    if (!Interactable && isOpen) SetOpen(false);  // otherwise the player couldn't close it any more
    const bool canOpen = Interactable && Values.size() > 1;
    if (DropDownButton) DropDownButton->SetEnabled(canOpen);
    if (_arrow) _arrow->SetActive(canOpen);
}

int UIDropDown::GetIndexByText(const std::string& text) const {
    const auto showsText = [&](const LineRef& line) { return line->ToString() == text; };
    const auto found = std::ranges::find_if(DropDowns, showsText);
    return found == DropDowns.end() ? -1 : static_cast<int>(found - DropDowns.begin());
}

int UIDropDown::GetIndexByTextID(int textId) const {
    const auto showsText = [&](const LineRef& line) {
        return line->NameLable && line->NameLable->stringID() == textId;
    };
    const auto found = std::ranges::find_if(DropDowns, showsText);
    return found == DropDowns.end() ? -1 : static_cast<int>(found - DropDowns.begin());
}

// ---- in a scroll view ----

void UIDropDownScroll::SetLine(std::vector<DropDownValue> values) {
    UIDropDown::SetLine(std::move(values));
    if (grid) grid->LayOutLater();
}

void UIDropDownScroll::ShowDropDown(bool isOpening) {
    const auto& scrollView = LitView;
    scrollView->Owner().SetActive(isOpening);
    for (const auto& line : DropDowns) line->Owner().SetActive(isOpening);
    if (grid) grid->LayOut();
    scrollView->ScrollToStart();
}
