#include "engine/ui/text_input.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "engine/application/application.h"
#include "engine/core/text.h"
#include "engine/input/keys.h"
#include "engine/render/screen.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"
#include "engine/ui/touch_area.h"
#include "engine/ui/ui.h"
#include "engine/ui/ui_event.h"

namespace engine {

FIELDS(TextInput, void, text, label, focusMark, placeholder, maxLength, accepts, isPassword, selectAll,
       onChange, onSubmit, submitButton)
METHODS(TextInput, Submit)
REGISTER_COMPONENT(TextInput)

namespace {

bool IsBlinkingCaretOn(double moveTime) {
    constexpr double kBlinkPeriod = 1.06;  // seconds
    return std::fmod(World::current->clock.realTime - moveTime, kBlinkPeriod) < kBlinkPeriod / 2;
}

bool IsDigit(char32_t character) { return character >= '0' && character <= '9'; }
bool IsLatinLetter(char32_t character) {
    return (character >= 'a' && character <= 'z') || (character >= 'A' && character <= 'Z');
}
bool IsControlCharacter(char32_t character) { return character < ' ' || character == 0x7F; }
// Text that was copied from web pages can contain invisible characters. They are rejected, because otherwise
// two different player names could look the same.
bool IsInvisible(char32_t character) { return character == 0x200B || character == 0xFEFF; }
bool IsInWord(char32_t character) { return CharacterClassOf(character) != CharacterClass::Other; }

std::u32string ToCharacters(std::string_view text) {
    std::u32string characters;
    for (std::size_t position = 0; position < text.size();) characters += ReadCodePoint(text, position);
    return characters;
}

std::string ToText(std::u32string_view characters) {
    std::string text;
    for (const char32_t character : characters) AppendCodePoint(text, character);
    return text;
}

std::size_t Utf16Units(char32_t character) { return character < 0x10000 ? 1 : 2; }
std::size_t Utf16Units(std::u32string_view characters) {
    return std::accumulate(characters.begin(), characters.end(), std::size_t(0),
                           [](std::size_t sum, char32_t character) { return sum + Utf16Units(character); });
}

// Returns how many UTF-16 units can be added to a text with this limit. 0 stands for no limit.
std::size_t FreeUtf16Units(std::u32string_view characters, int maxLength) {
    if (maxLength <= 0) return std::numeric_limits<std::size_t>::max();
    const auto limit = static_cast<std::size_t>(maxLength);
    return limit - std::min(Utf16Units(characters), limit);
}

// Finds the line that is nearest to the target and, in this line, the character that begins nearest to it.
// Returns the index of the character. `characterPoints` says where each character begins.
std::size_t FindNearestInNearestLine(const std::vector<glm::vec2>& characterPoints, const glm::vec2& target) {
    const auto distance = [&](const glm::vec2& characterPoint) {
        const float toLine = std::abs(characterPoint.y - target.y);
        const float alongLine = std::abs(characterPoint.x - target.x);
        return std::pair(toLine, alongLine);  // the second value only decides between characters of one line
    };
    const auto nearest = std::ranges::min_element(characterPoints, {}, distance);
    return static_cast<std::size_t>(nearest - characterPoints.begin());
}

}  // namespace

void TextInput::OnCreated() {
    TouchArea& area = TouchArea::GetOrAdd(Owner());
    area.onSelect.Add({this, &TextInput::OnSelect});
    area.onDeselect.Add({this, &TextInput::CommitComposition});
    area.onPress.Add({this, &TextInput::OnTouch});
    area.onDrag.Add({this, &TextInput::OnDrag});
    area.onDoubleClick.Add({this, &TextInput::SelectWord});
}

// ---- the focus ----

Ref<TextInput> TextInput::Current() {
    const auto selected = Ui::current ? Ui::current->Selected() : nullptr;
    const auto input = selected ? selected->Get<TextInput>() : nullptr;
    return input && input->IsRunning() ? input : nullptr;
}

bool TextInput::IsFocused() const {
    return IsRunning() && Ui::current && Ui::current->Selected() == &Owner();
}

void TextInput::Focus(bool on) {
    if (!Ui::current) return;
    const bool isSelected = Ui::current->Selected() == &Owner();
    if (on != isSelected) Ui::current->Select(on ? &Owner() : nullptr);
}

// Returns the centre of the field, or null if something covers it or keeps touches from it.
std::optional<glm::vec2> TextInput::VisibleCentre() const {
    const auto widget = IsRunning() ? Owner().Get<Widget>() : nullptr;
    if (!widget) return std::nullopt;
    widget->MeasureSize();
    const glm::vec2 centre(Owner().WorldPose().FromLocal({widget->Area().PointAt({0.5f, 0.5f}), 0}));
    const auto area = Ui::current->TouchAreaAt(Screen::Instance().ToPixels(centre));
    const bool isTouchable = Ui::current->AcceptsTouches(area) && &area->Owner() == &Owner();
    return isTouchable ? std::optional(centre) : std::nullopt;
}

namespace {

struct VisibleField {
    Ref<TextInput> input;
    glm::vec2 centre;
};

// Returns all visible fields, row by row from the top, and from left to right in each row.
std::vector<VisibleField> FieldsInReadingOrder() {
    std::vector<VisibleField> fields;
    for (const auto& input : World::current->FindAll<TextInput>(ObjectFilter::Active))
        if (const auto centre = input->VisibleCentre()) fields.push_back({input, *centre});
    const auto rowAndColumn = [](const VisibleField& field) {
        constexpr float kRowHeight = 20;  // UI units; fields of about the same height are in the same row
        const float rowFromTop = -std::round(field.centre.y / kRowHeight);  // y points upwards
        return std::pair(rowFromTop, field.centre.x);
    };
    std::ranges::sort(fields, {}, rowAndColumn);
    return fields;
}

}  // namespace

// Gives the focus to the next field on the screen, or to the previous one.
void TextInput::MoveFocus(bool backwards) {
    const std::vector<VisibleField> fields = FieldsInReadingOrder();
    const auto current = std::ranges::find(fields, Ref<TextInput>(this), &VisibleField::input);
    if (current == fields.end()) return;
    const auto index = static_cast<std::size_t>(current - fields.begin());
    // The fields form a circle, in which one step back equals `size - 1` steps forward.
    const std::size_t step = backwards ? fields.size() - 1 : 1;
    const auto& next = fields[(index + step) % fields.size()];
    next.input->Focus();
    next.input->SelectAll();
}

// ---- the text ----

// Discards the undo steps if other code has set the text since the player's last change. Also moves the caret
// to the end of the new text.
void TextInput::ClearUndoHistoryIfTextWasReplaced() {
    if (knownText_ == text) return;
    knownText_ = text;
    undoStack_.clear(), redoStack_.clear();
    MoveCaret(ToCharacters(text).size(), /*selects=*/false);
}

// Returns the characters of the text. Callers can rely on the caret: it is always inside of the returned
// text.
std::u32string TextInput::Characters() {
    ClearUndoHistoryIfTextWasReplaced();
    return ToCharacters(text);
}

void TextInput::Restore(EditState state) {
    text = knownText_ = ToText(state.characters);
    caret_ = selectionAnchor_ = state.caret;
    caretMoveTime_ = World::current->clock.realTime;
    UiEvent::Raise(onChange, *this);
}

// Changes the text because of an input of the player: adds an undo step and raises onChange. If the player
// has typed a character of a word, `isWordCharacter` is true, so that all characters of the word share one
// undo step.
void TextInput::ApplyEdit(EditState editState, bool isWordCharacter) {
    EditState previous{Characters(), caret_};
    if (editState.characters == previous.characters) return;
    const bool continuesWord = mergesTypingIntoLastUndoStep_ && isWordCharacter;
    mergesTypingIntoLastUndoStep_ = isWordCharacter;
    if (!continuesWord) undoStack_.push_back(std::move(previous));
    redoStack_.clear();
    Restore(std::move(editState));
}

void TextInput::Undo() { RestoreLast(undoStack_, redoStack_); }
void TextInput::Redo() { RestoreLast(redoStack_, undoStack_); }

// Restores the last state in `from`, and adds the current state to `to`, so that it can be restored, too.
void TextInput::RestoreLast(std::vector<EditState>& from, std::vector<EditState>& to) {
    ClearUndoHistoryIfTextWasReplaced();  // discards all steps if other code has set the text
    if (from.empty()) return;
    to.push_back({Characters(), caret_});
    EditState restored = std::move(from.back());
    from.pop_back();
    mergesTypingIntoLastUndoStep_ = false;  // the next character begins a new undo step
    Restore(std::move(restored));
}

// Returns the character that is inserted when the player types `character`, or 0 if it is rejected.
char32_t TextInput::FilterCharacter(const std::u32string& characters, std::size_t position,
                                    char32_t character) const {
    if (IsControlCharacter(character) || IsInvisible(character)) return 0;
    if (accepts == Accepts::Digits && !IsDigit(character)) return 0;
    if (accepts == Accepts::LettersAndDigits && !IsDigit(character) && !IsLatinLetter(character)) return 0;
    if (!filter) return character;
    const std::size_t bytePosition = ToText(characters.substr(0, position)).size();
    return filter(ToText(characters), bytePosition, character);
}

// Returns the text without the selected characters, and with the caret where they were.
TextInput::EditState TextInput::WithoutSelection() {
    EditState editState{Characters(), 0};
    const auto [first, end] = std::minmax({caret_, selectionAnchor_});
    editState.characters.erase(first, end - first);
    editState.caret = first;
    return editState;
}

// Inserts those of the typed characters that the field accepts, as long as there is space. Returns false if
// no character was inserted.
bool TextInput::InsertAcceptedCharacters(EditState& editState, std::u32string_view typedCharacters) const {
    std::size_t freeUnits = FreeUtf16Units(editState.characters, maxLength);  // servers count in UTF-16 units
    bool isAnyInserted = false;
    for (const char32_t typedCharacter : typedCharacters) {
        // Can be another character than the typed one, or 0 if the field rejects it.
        const char32_t acceptedCharacter =
            FilterCharacter(editState.characters, editState.caret, typedCharacter);
        if (acceptedCharacter == 0) continue;
        const std::size_t neededUnits = Utf16Units(acceptedCharacter);
        if (neededUnits > freeUnits) continue;  // a later character may need fewer units, and fit
        freeUnits -= neededUnits;
        editState.characters.insert(editState.caret, 1, acceptedCharacter);
        ++editState.caret;
        isAnyInserted = true;
    }
    return isAnyInserted;
}

// Replaces the selection with all typed characters that the field accepts. If it accepts none, the selection
// stays. The characters of a word that are typed one by one share one undo step.
void TextInput::Type(std::string_view typedText) {
    // An input method passes the composed characters to this function when they are confirmed.
    imeComposition_.clear();
    EditState editState = WithoutSelection();
    const bool replacesSelection = caret_ != selectionAnchor_;
    const std::u32string typedCharacters = ToCharacters(typedText);
    if (!InsertAcceptedCharacters(editState, typedCharacters)) return;
    const bool isWordCharacter =
        !replacesSelection && typedCharacters.size() == 1 && IsInWord(typedCharacters[0]);
    ApplyEdit(std::move(editState), isWordCharacter);
}

void TextInput::Submit() {
    CommitComposition();
    UiEvent::Raise(onSubmit, *this);
    if (submitButton && submitButton->IsRunning() && Ui::current->AcceptsTouches(submitButton))
        UiEvent::Raise(submitButton->onClick, *submitButton);
}

// Erases the selection or, if nothing is selected, the characters between the caret and this position.
void TextInput::Erase(std::size_t position) {
    EditState editState{Characters(), 0};
    const bool isAnySelected = caret_ != selectionAnchor_;
    const auto [first, end] = std::minmax({caret_, isAnySelected ? selectionAnchor_ : position});
    editState.caret = first;
    editState.characters.erase(first, end - first);
    ApplyEdit(std::move(editState));
}

void TextInput::CopySelection() {
    if (!CanCopySelection()) return;
    const std::u32string characters = Characters();
    const auto [first, end] = std::minmax({caret_, selectionAnchor_});
    Application::Instance().SetClipboard(ToText(characters.substr(first, end - first)));
}

void TextInput::CutSelection() {
    if (!CanCopySelection()) return;
    CopySelection();
    EraseSelection();
}

// Handles a key that moves the caret, erases characters or is a shortcut. Characters come through Type()
// instead.
void TextInput::Press(int key, const ModifierKeys& held) {
    const std::u32string characters = Characters();
    if (const auto position = CaretAfterKey(key, held)) return MoveCaret(*position, held.shift);
    const bool byWord = held.control;
    if (key == keys::Backspace) return Erase(PreviousPosition(characters, byWord));
    if (key == keys::Delete) return Erase(NextPosition(characters, byWord));
    if (held.control) HandleShortcut(key, held.shift);
}

// Handles a key that was pressed together with Control.
void TextInput::HandleShortcut(int key, bool shift) {
    switch (key) {
        case 'a':
            return SelectAll();
        case 'c':
            return CopySelection();
        case 'x':
            return CutSelection();
        case 'v':
            return Type(Application::Instance().Clipboard());
        case 'z':
            return shift ? Redo() : Undo();
        case 'y':
            return Redo();
        default:
            return;
    }
}

void TextInput::SetComposition(std::string_view characters) {
    imeComposition_ = ToCharacters(characters);
    caretMoveTime_ = World::current->clock.realTime;
}

void TextInput::CommitComposition() {
    if (IsComposing()) Type(ToText(imeComposition_));
}

// ---- the caret ----

// Moves the caret. If `selects` is true, the selection is extended to the new position, otherwise it is
// removed.
void TextInput::MoveCaret(std::size_t position, bool selects) {
    caret_ = position;
    if (!selects) selectionAnchor_ = position;
    mergesTypingIntoLastUndoStep_ = false;
    caretMoveTime_ = World::current->clock.realTime;
}

void TextInput::SelectAll() {
    const std::size_t end = Characters().size();
    MoveCaret(0, /*selects=*/false);
    MoveCaret(end, /*selects=*/true);
}

// Returns where a key moves the caret, or null if the key doesn't move the caret.
std::optional<std::size_t> TextInput::CaretAfterKey(int key, const ModifierKeys& held) {
    const std::u32string characters = Characters();
    const auto [selectionStart, selectionEnd] = std::minmax({caret_, selectionAnchor_});
    // If characters are selected, an arrow key alone moves the caret to the edge of the selection. With
    // Control the caret moves by a word, and with Shift the selection is extended.
    const bool collapsesSelection = selectionStart != selectionEnd && !held.shift && !held.control;
    const bool byWord = held.control;
    switch (key) {
        case keys::Left:
            return collapsesSelection ? selectionStart : PreviousPosition(characters, byWord);
        case keys::Right:
            return collapsesSelection ? selectionEnd : NextPosition(characters, byWord);
        case keys::Up:
            return IsMultiLine() ? std::optional(PositionAbove()) : std::nullopt;
        case keys::Down:
            return IsMultiLine() ? std::optional(PositionBelow()) : std::nullopt;
        case keys::Home:
            return held.control ? 0 : LineStart();
        case keys::End:
            return held.control ? characters.size() : LineEnd();
        default:
            return std::nullopt;
    }
}

// Returns the position one character before the caret or, if `byWord` is true, the start of the word before
// it.
std::size_t TextInput::PreviousPosition(const std::u32string& characters, bool byWord) const {
    std::size_t position = caret_;
    if (!byWord) return position > 0 ? position - 1 : 0;
    if (isPassword) return 0;  // the caret mustn't reveal where the words of a password are
    while (position > 0 && !IsInWord(characters[position - 1])) --position;
    while (position > 0 && IsInWord(characters[position - 1])) --position;
    return position;
}

// Returns the position one character behind the caret or, if `byWord` is true, the end of the word behind it.
std::size_t TextInput::NextPosition(const std::u32string& characters, bool byWord) const {
    std::size_t position = caret_;
    if (!byWord) return std::min(position + 1, characters.size());
    if (isPassword) return characters.size();
    while (position < characters.size() && !IsInWord(characters[position])) ++position;
    while (position < characters.size() && IsInWord(characters[position])) ++position;
    return position;
}

// A field has several lines if its label wraps the text. The text of a single line is scrolled instead.
bool TextInput::IsMultiLine() const { return label && label->fit != Label::Fit::NoWrap; }

// Returns the position between two characters that is directly above the caret, in the previous line.
std::size_t TextInput::PositionAbove() {
    return PositionAtOffsetFromCaret(/*unitsRight=*/0, /*linesBelow=*/-1);
}

// Returns the position between two characters that is directly below the caret, in the next line.
std::size_t TextInput::PositionBelow() {
    return PositionAtOffsetFromCaret(/*unitsRight=*/0, /*linesBelow=*/1);
}

constexpr float kLongerThanAnyLine = 1e6f;  // UI units

// Returns the start of the caret's line, because that is the position nearest to a point far to the left.
std::size_t TextInput::LineStart() {
    if (!IsMultiLine()) return 0;
    return PositionAtOffsetFromCaret(/*unitsRight=*/-kLongerThanAnyLine, /*linesBelow=*/0);
}

// Returns the end of the caret's line, because that is the position nearest to a point far to the right.
std::size_t TextInput::LineEnd() {
    if (!IsMultiLine()) return Characters().size();
    return PositionAtOffsetFromCaret(/*unitsRight=*/kLongerThanAnyLine, /*linesBelow=*/0);
}

// Returns the position in the text that is nearest to a point at this distance from the caret. If the point
// is beside a line, that is the start or the end of the line.
std::size_t TextInput::PositionAtOffsetFromCaret(float unitsRight, float linesBelow) {
    const DisplayedText displayed = MakeDisplayedText();
    const std::vector<glm::vec2> characterPoints = label->CharacterPositions(ToText(displayed.characters));
    const bool hasFont = displayed.caret < characterPoints.size();
    if (!hasFont) return caret_;
    const float lineSpacing = label->lineHeight;  // a factor of the font size
    const float unitsPerLine = static_cast<float>(label->fontSize) * lineSpacing;
    const glm::vec2 target =
        characterPoints[displayed.caret] + glm::vec2(unitsRight, -linesBelow * unitsPerLine);
    return DisplayedToTextPosition(FindNearestInNearestLine(characterPoints, target));
}

// Returns the point on the base line that belongs to a touch, relative to the label. Players touch
// characters at their centre, which is above the base line.
glm::vec2 TextInput::ToBaselinePointInLabel(const glm::vec2& screenPoint) const {
    constexpr float kCentreHeight = 0.35f;  // above the base line, as a fraction of the font size
    const glm::vec2 labelPoint(
        label->Owner().WorldPose().ToLocal({Screen::Instance().ToUnits(screenPoint), 0}));
    return labelPoint - glm::vec2(0, static_cast<float>(label->fontSize) * kCentreHeight);
}

// Returns the position in the text that is nearest to a point of the screen, for example to a touch.
std::size_t TextInput::TextPositionAt(const glm::vec2& screenPoint) {
    const std::u32string displayedCharacters = MakeDisplayedText().characters;
    const std::size_t firstInLabel = std::min(firstVisibleCharacter_, displayedCharacters.size());
    const auto characterPoints =
        label ? label->CharacterPositions(ToText(displayedCharacters.substr(firstInLabel)))
              : std::vector<glm::vec2>();
    const bool isAnyTextVisible = !characterPoints.empty();  // false without a label, or without a font
    if (!isAnyTextVisible) return DisplayedToTextPosition(displayedCharacters.size());
    const std::size_t nearestInLabel =
        FindNearestInNearestLine(characterPoints, ToBaselinePointInLabel(screenPoint));
    return DisplayedToTextPosition(firstInLabel + nearestInLabel);
}

void TextInput::OnSelect() {
    if (selectAll) SelectAll();
    wasJustFocused_ = true;
}

// If a finger gives the focus to the field, the caret moves to the end of the text, no matter which character
// the finger hits, because thumbs are imprecise. Later touches, and each click of the mouse, set the caret to
// the character that they hit. With selectAll, the touch or click that gives the focus leaves the whole text
// selected.
void TextInput::OnTouch() {
    const bool getsFocus = wasJustFocused_;
    wasJustFocused_ = false;
    const bool isMouse = UiEvent::Current().fingerId == 0;
    dragSelects_ = !getsFocus || (!selectAll && isMouse);
    if (getsFocus && selectAll) return;
    const std::size_t position =
        dragSelects_ ? TextPositionAt(UiEvent::Current().position) : Characters().size();
    MoveCaret(position, /*selects=*/false);
}

void TextInput::OnDrag() {
    if (dragSelects_) MoveCaret(TextPositionAt(UiEvent::Current().position), /*selects=*/true);
}

// Selects the word around the caret.
void TextInput::SelectWord() {
    if (isPassword) return SelectAll();  // the selection mustn't reveal where the words of a password are
    const std::u32string characters = Characters();
    std::size_t first = caret_, end = caret_;
    while (first > 0 && IsInWord(characters[first - 1])) --first;
    while (end < characters.size() && IsInWord(characters[end])) ++end;
    MoveCaret(end, /*selects=*/false);
    selectionAnchor_ = first;
}

// ---- what the label shows ----

// Returns the text as the label shows it: with dots for a password, and with the characters that are being
// composed.
TextInput::DisplayedText TextInput::MakeDisplayedText() {
    DisplayedText displayed{Characters(), caret_, selectionAnchor_};
    if (isPassword) displayed.characters.assign(displayed.characters.size(), U'•');
    if (imeComposition_.empty()) return displayed;
    const auto [first, end] = std::minmax({caret_, selectionAnchor_});
    displayed.characters.replace(first, end - first, imeComposition_);
    displayed.caret = displayed.selectionAnchor = first + imeComposition_.size();
    return displayed;
}

// Converts a position in the displayed text to one in `text`, which doesn't contain the composed characters.
std::size_t TextInput::DisplayedToTextPosition(std::size_t displayedPosition) const {
    const auto [first, end] = std::minmax({caret_, selectionAnchor_});
    if (imeComposition_.empty() || displayedPosition <= first) return displayedPosition;
    const std::size_t composedEnd = first + imeComposition_.size();
    return displayedPosition <= composedEnd ? end : end + displayedPosition - composedEnd;
}

// Updates the label, and the mark that shows the focus.
void TextInput::OnLateFrame() {
    wasJustFocused_ = false;  // the touch that has given the focus, if any, was handled earlier in this frame
    const bool isFocused = IsFocused();
    if (focusMark) focusMark->SetActive(isFocused);
    if (label) UpdateLabel(isFocused);
}

// Lets the label show the text or, if it is empty, the placeholder. With the focus, also shows the caret.
void TextInput::UpdateLabel(bool isFocused) {
    constexpr float kEmptyFieldAlpha = 0.6f;  // for the placeholder and the caret
    const std::u32string characters = MakeDisplayedText().characters;
    label->markup = false;  // otherwise the brackets that players type would disappear
    label->alpha = characters.empty() ? kEmptyFieldAlpha : 1;
    const float availableWidth = AvailableWidth();
    const bool showsPlaceholder = characters.empty() && !placeholder.empty();
    if (showsPlaceholder) {
        ShowTextWithoutCaret(placeholder, availableWidth);
        if (isFocused) label->caret = Label::Caret{.isVisible = IsBlinkingCaretOn(caretMoveTime_)};
    } else if (isFocused) {
        ShowTextAroundCaret(availableWidth);
    } else {
        ShowTextWithoutCaret(ToText(characters), availableWidth);
    }
}

// Shows the start of a text.
void TextInput::ShowTextWithoutCaret(std::string shownText, float availableWidth) {
    label->caret.reset();
    label->maxWidth = availableWidth;
    label->text = std::move(shownText);
    firstVisibleCharacter_ = 0;
}

// Shows the part of the text that contains the caret and fits into the available width.
void TextInput::ShowTextAroundCaret(float availableWidth) {
    const auto [characters, caret, selectionAnchor] = MakeDisplayedText();
    const CharacterRange visible = FindVisibleRange(characters, caret, availableWidth);
    firstVisibleCharacter_ = visible.first;  // from which FindVisibleRange() scrolls on in the next frame
    // The caret is always in the visible part, but the selection can begin outside of it.
    const std::size_t visibleAnchor = std::clamp(selectionAnchor, visible.first, visible.end);
    // The label only gets the visible characters, so that its positions are counted from the first of them.
    label->caret = Label::Caret{.position = caret - visible.first,
                                .selectionAnchor = visibleAnchor - visible.first,
                                .imeCompositionLength = imeComposition_.size(),
                                .isVisible = IsBlinkingCaretOn(caretMoveTime_)};
    label->maxWidth = 0;  // no limit, because the visible part fits already
    label->text = ToText(characters.substr(visible.first, visible.end - visible.first));
}

// Returns the part of the text that the label shows. A text that is wrapped or centred isn't scrolled.
TextInput::CharacterRange TextInput::FindVisibleRange(const std::u32string& characters, std::size_t caret,
                                                      float availableWidth) const {
    const CharacterRange rangeToTextEnd{.first = firstVisibleCharacter_, .end = characters.size()};
    const bool isScrollable = availableWidth > 0;
    if (!isScrollable) return rangeToTextEnd;
    const auto characterEdges = label->CharacterPositions(ToText(characters));
    const bool hasFont = !characterEdges.empty();
    return hasFont ? FindRangeAroundCaret(characterEdges, caret, availableWidth) : rangeToTextEnd;
}

// Returns the characters of a single line that are visible after scrolling it as little as possible, so that
// the caret is visible and no space behind the text is wasted. `characterEdges` says where each character
// begins and where the last one ends.
TextInput::CharacterRange TextInput::FindRangeAroundCaret(const std::vector<glm::vec2>& characterEdges,
                                                          std::size_t caret, float availableWidth) const {
    const auto fits = [&](std::size_t first, std::size_t end) {
        return characterEdges[end].x - characterEdges[first].x <= availableWidth;
    };
    const std::size_t characterCount = characterEdges.size() - 1;
    // Scrolls from the last position to the left or to the right until the caret is visible.
    std::size_t first = std::min(firstVisibleCharacter_, caret);
    while (!fits(first, caret)) ++first;
    // Scrolls back if there is space at the end.
    while (first > 0 && fits(first - 1, characterCount)) --first;
    std::size_t end = characterCount;
    while (!fits(first, end)) --end;
    return {.first = first, .end = end};
}

// Returns how much space a single line has: from its start to the other side of the field. Returns 0 if the
// text isn't scrolled, because it is wrapped or centred.
float TextInput::AvailableWidth() const {
    constexpr float kMargin = 16;  // UI units
    const auto field = Owner().Get<Widget>();
    if (!field || label->fit != Label::Fit::NoWrap || label->pivot.x != 0) return 0;
    label->MeasureSize();  // also moves the label to its anchors
    const float start = Owner().WorldPose().ToLocal(label->Owner().WorldPose().position).x;
    return std::max(field->Area().max.x - start - kMargin, 0.0f);
}

}  // namespace engine
