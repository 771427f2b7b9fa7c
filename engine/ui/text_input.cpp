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

bool IsDigit(char32_t letter) { return letter >= '0' && letter <= '9'; }
bool IsLatinLetter(char32_t letter) {
    return (letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z');
}
bool IsControlCharacter(char32_t letter) { return letter < ' ' || letter == 0x7F; }
// Text that was copied from web pages can contain invisible characters. They are rejected, because otherwise
// two different player names could look the same.
bool IsInvisible(char32_t letter) { return letter == 0x200B || letter == 0xFEFF; }
bool IsInWord(char32_t letter) { return CharacterClassOf(letter) != CharacterClass::Other; }

std::u32string ToLetters(std::string_view text) {
    std::u32string letters;
    for (std::size_t position = 0; position < text.size();) letters += ReadCodePoint(text, position);
    return letters;
}

std::string ToText(std::u32string_view letters) {
    std::string text;
    for (const char32_t letter : letters) AppendCodePoint(text, letter);
    return text;
}

std::size_t Utf16Units(char32_t letter) { return letter < 0x10000 ? 1 : 2; }
std::size_t Utf16Units(std::u32string_view letters) {
    return std::accumulate(letters.begin(), letters.end(), std::size_t(0),
                           [](std::size_t sum, char32_t letter) { return sum + Utf16Units(letter); });
}

// Returns how many UTF-16 units can be added to a text with this limit. 0 stands for no limit.
std::size_t FreeUtf16Units(std::u32string_view letters, int maxLength) {
    if (maxLength <= 0) return std::numeric_limits<std::size_t>::max();
    const auto limit = static_cast<std::size_t>(maxLength);
    return limit - std::min(Utf16Units(letters), limit);
}

// Finds the line that is nearest to the target and, in this line, the letter that begins nearest to it.
// Returns the index of the letter. `letterPoints` says where each letter begins.
std::size_t FindNearestInNearestLine(const std::vector<glm::vec2>& letterPoints, const glm::vec2& target) {
    const auto distance = [&](const glm::vec2& letterPoint) {
        const float toLine = std::abs(letterPoint.y - target.y);
        const float alongLine = std::abs(letterPoint.x - target.x);
        return std::pair(toLine, alongLine);  // the second value only decides between letters of one line
    };
    const auto nearest = std::ranges::min_element(letterPoints, {}, distance);
    return static_cast<std::size_t>(nearest - letterPoints.begin());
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
void TextInput::ResetEditingIfTextWasReplaced() {
    if (knownText_ == text) return;
    knownText_ = text;
    undoStack_.clear(), redoStack_.clear();
    MoveCaret(ToLetters(text).size(), /*selects=*/false);
}

// Returns the letters of the text. Callers can rely on the caret: it is always inside of the returned text.
std::u32string TextInput::Letters() {
    ResetEditingIfTextWasReplaced();
    return ToLetters(text);
}

void TextInput::Restore(EditState state) {
    text = knownText_ = ToText(state.letters);
    caret_ = selectionAnchor_ = state.caret;
    caretMoveTime_ = World::current->clock.realTime;
    UiEvent::Raise(onChange, *this);
}

// Changes the text because of an input of the player: adds an undo step and raises onChange. If the player
// has typed a letter of a word, `isWordLetter` is true, so that all letters of the word share one undo step.
void TextInput::ApplyEdit(EditState edited, bool isWordLetter) {
    EditState previous{Letters(), caret_};
    if (edited.letters == previous.letters) return;
    const bool continuesWord = isTypingWord_ && isWordLetter;
    isTypingWord_ = isWordLetter;
    if (!continuesWord) undoStack_.push_back(std::move(previous));
    redoStack_.clear();
    Restore(std::move(edited));
}

void TextInput::Undo() { RestoreLast(undoStack_, redoStack_); }
void TextInput::Redo() { RestoreLast(redoStack_, undoStack_); }

// Restores the last state in `from`, and adds the current state to `to`, so that it can be restored, too.
void TextInput::RestoreLast(std::vector<EditState>& from, std::vector<EditState>& to) {
    ResetEditingIfTextWasReplaced();  // discards all steps if other code has set the text
    if (from.empty()) return;
    to.push_back({Letters(), caret_});
    EditState restored = std::move(from.back());
    from.pop_back();
    isTypingWord_ = false;  // the next letter begins a new undo step
    Restore(std::move(restored));
}

// Returns the letter that is inserted when the player types `letter`, or 0 if it is rejected.
char32_t TextInput::FilterLetter(const std::u32string& letters, std::size_t position, char32_t letter) const {
    if (IsControlCharacter(letter) || IsInvisible(letter)) return 0;
    if (accepts == Accepts::Digits && !IsDigit(letter)) return 0;
    if (accepts == Accepts::LettersAndDigits && !IsDigit(letter) && !IsLatinLetter(letter)) return 0;
    if (!filter) return letter;
    const std::size_t bytePosition = ToText(letters.substr(0, position)).size();
    return filter(ToText(letters), bytePosition, letter);
}

// Returns the text without the selected letters, and with the caret where they were.
TextInput::EditState TextInput::WithoutSelection() {
    EditState edited{Letters(), 0};
    const auto [first, end] = std::minmax({caret_, selectionAnchor_});
    edited.letters.erase(first, end - first);
    edited.caret = first;
    return edited;
}

// Inserts those of the typed letters that the field accepts, as long as there is space. Returns false if no
// letter was inserted.
bool TextInput::InsertAcceptedLetters(EditState& edited, std::u32string_view typedLetters) const {
    std::size_t freeUnits = FreeUtf16Units(edited.letters, maxLength);  // servers count in UTF-16 units
    bool isAnyInserted = false;
    for (const char32_t typedLetter : typedLetters) {
        // Can be another letter than the typed one, or 0 if the field rejects it.
        const char32_t acceptedLetter = FilterLetter(edited.letters, edited.caret, typedLetter);
        if (acceptedLetter == 0) continue;
        const std::size_t neededUnits = Utf16Units(acceptedLetter);
        if (neededUnits > freeUnits) continue;  // a later letter may need fewer units, and fit
        freeUnits -= neededUnits;
        edited.letters.insert(edited.caret, 1, acceptedLetter);
        ++edited.caret;
        isAnyInserted = true;
    }
    return isAnyInserted;
}

// Replaces the selection with all typed letters that the field accepts. If it accepts none, the selection
// stays. The letters of a word that are typed one by one share one undo step.
void TextInput::Type(std::string_view typedText) {
    // An input method passes the composed letters to this function when they are confirmed.
    composedLetters_.clear();
    EditState edited = WithoutSelection();
    const bool replacesSelection = caret_ != selectionAnchor_;
    const std::u32string typedLetters = ToLetters(typedText);
    if (!InsertAcceptedLetters(edited, typedLetters)) return;
    const bool isWordLetter = !replacesSelection && typedLetters.size() == 1 && IsInWord(typedLetters[0]);
    ApplyEdit(std::move(edited), isWordLetter);
}

void TextInput::Submit() {
    CommitComposition();
    UiEvent::Raise(onSubmit, *this);
    if (submitButton && submitButton->IsRunning() && Ui::current->AcceptsTouches(submitButton))
        UiEvent::Raise(submitButton->onClick, *submitButton);
}

// Erases the selection or, if nothing is selected, the letters between the caret and this position.
void TextInput::Erase(std::size_t position) {
    EditState edited{Letters(), 0};
    const bool isAnySelected = caret_ != selectionAnchor_;
    const auto [first, end] = std::minmax({caret_, isAnySelected ? selectionAnchor_ : position});
    edited.caret = first;
    edited.letters.erase(first, end - first);
    ApplyEdit(std::move(edited));
}

void TextInput::CopySelection() {
    if (!CanCopySelection()) return;
    const std::u32string letters = Letters();
    const auto [first, end] = std::minmax({caret_, selectionAnchor_});
    Application::Instance().SetClipboard(ToText(letters.substr(first, end - first)));
}

void TextInput::CutSelection() {
    if (!CanCopySelection()) return;
    CopySelection();
    EraseSelection();
}

// Handles a key that moves the caret, erases letters or is a shortcut. Letters come through Type() instead.
void TextInput::Press(int key, const ModifierKeys& held) {
    const std::u32string letters = Letters();
    if (const auto position = CaretAfterKey(key, held)) return MoveCaret(*position, held.shift);
    const bool byWord = held.control;
    if (key == keys::Backspace) return Erase(PreviousPosition(letters, byWord));
    if (key == keys::Delete) return Erase(NextPosition(letters, byWord));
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

void TextInput::SetComposition(std::string_view letters) {
    composedLetters_ = ToLetters(letters);
    caretMoveTime_ = World::current->clock.realTime;
}

void TextInput::CommitComposition() {
    if (IsComposing()) Type(ToText(composedLetters_));
}

// ---- the caret ----

// Moves the caret. If `selects` is true, the selection is extended to the new position, otherwise it is
// removed.
void TextInput::MoveCaret(std::size_t position, bool selects) {
    caret_ = position;
    if (!selects) selectionAnchor_ = position;
    isTypingWord_ = false;
    caretMoveTime_ = World::current->clock.realTime;
}

void TextInput::SelectAll() {
    const std::size_t end = Letters().size();
    MoveCaret(0, /*selects=*/false);
    MoveCaret(end, /*selects=*/true);
}

// Returns where a key moves the caret, or null if the key doesn't move the caret.
std::optional<std::size_t> TextInput::CaretAfterKey(int key, const ModifierKeys& held) {
    const std::u32string letters = Letters();
    const auto [selectionStart, selectionEnd] = std::minmax({caret_, selectionAnchor_});
    // If letters are selected, an arrow key alone moves the caret to the edge of the selection. With Control
    // the caret moves by a word, and with Shift the selection is extended.
    const bool collapsesSelection = selectionStart != selectionEnd && !held.shift && !held.control;
    const bool byWord = held.control;
    switch (key) {
        case keys::Left:
            return collapsesSelection ? selectionStart : PreviousPosition(letters, byWord);
        case keys::Right:
            return collapsesSelection ? selectionEnd : NextPosition(letters, byWord);
        case keys::Up:
            return IsMultiLine() ? std::optional(PositionAbove()) : std::nullopt;
        case keys::Down:
            return IsMultiLine() ? std::optional(PositionBelow()) : std::nullopt;
        case keys::Home:
            return held.control ? 0 : LineStart();
        case keys::End:
            return held.control ? letters.size() : LineEnd();
        default:
            return std::nullopt;
    }
}

// Returns the position one letter before the caret or, if `byWord` is true, the start of the word before it.
std::size_t TextInput::PreviousPosition(const std::u32string& letters, bool byWord) const {
    std::size_t position = caret_;
    if (!byWord) return position > 0 ? position - 1 : 0;
    if (isPassword) return 0;  // the caret mustn't reveal where the words of a password are
    while (position > 0 && !IsInWord(letters[position - 1])) --position;
    while (position > 0 && IsInWord(letters[position - 1])) --position;
    return position;
}

// Returns the position one letter behind the caret or, if `byWord` is true, the end of the word behind it.
std::size_t TextInput::NextPosition(const std::u32string& letters, bool byWord) const {
    std::size_t position = caret_;
    if (!byWord) return std::min(position + 1, letters.size());
    if (isPassword) return letters.size();
    while (position < letters.size() && !IsInWord(letters[position])) ++position;
    while (position < letters.size() && IsInWord(letters[position])) ++position;
    return position;
}

// A field has several lines if its label wraps the text. The text of a single line is scrolled instead.
bool TextInput::IsMultiLine() const { return label && label->fit != Label::Fit::NoWrap; }

// Returns the position between two letters that is directly above the caret, in the previous line.
std::size_t TextInput::PositionAbove() {
    return PositionAtOffsetFromCaret(/*unitsRight=*/0, /*linesBelow=*/-1);
}

// Returns the position between two letters that is directly below the caret, in the next line.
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
    if (!IsMultiLine()) return Letters().size();
    return PositionAtOffsetFromCaret(/*unitsRight=*/kLongerThanAnyLine, /*linesBelow=*/0);
}

// Returns the position in the text that is nearest to a point at this distance from the caret. If the point
// is beside a line, that is the start or the end of the line.
std::size_t TextInput::PositionAtOffsetFromCaret(float unitsRight, float linesBelow) {
    const DisplayedText displayed = MakeDisplayedText();
    const std::vector<glm::vec2> letterPoints = label->LetterPositions(ToText(displayed.letters));
    const bool hasFont = displayed.caret < letterPoints.size();
    if (!hasFont) return caret_;
    const float lineSpacing = label->lineHeight;  // a factor of the font size
    const float unitsPerLine = static_cast<float>(label->fontSize) * lineSpacing;
    const glm::vec2 target =
        letterPoints[displayed.caret] + glm::vec2(unitsRight, -linesBelow * unitsPerLine);
    return DisplayedToTextPosition(FindNearestInNearestLine(letterPoints, target));
}

// Returns the point on the base line that belongs to a touch, relative to the label. Players touch letters at
// their centre, which is above the base line.
glm::vec2 TextInput::ToBaselinePointInLabel(const glm::vec2& screenPoint) const {
    constexpr float kCentreHeight = 0.35f;  // above the base line, as a fraction of the font size
    const glm::vec2 labelPoint(
        label->Owner().WorldPose().ToLocal({Screen::Instance().ToUnits(screenPoint), 0}));
    return labelPoint - glm::vec2(0, static_cast<float>(label->fontSize) * kCentreHeight);
}

// Returns the position in the text that is nearest to a point of the screen, for example to a touch.
std::size_t TextInput::TextPositionAt(const glm::vec2& screenPoint) {
    const std::u32string displayedLetters = MakeDisplayedText().letters;
    const std::size_t firstInLabel = std::min(firstVisibleLetter_, displayedLetters.size());
    const auto letterPoints = label ? label->LetterPositions(ToText(displayedLetters.substr(firstInLabel)))
                                    : std::vector<glm::vec2>();
    const bool isAnyTextVisible = !letterPoints.empty();  // false without a label, or without a font
    if (!isAnyTextVisible) return DisplayedToTextPosition(displayedLetters.size());
    const std::size_t nearestInLabel =
        FindNearestInNearestLine(letterPoints, ToBaselinePointInLabel(screenPoint));
    return DisplayedToTextPosition(firstInLabel + nearestInLabel);
}

void TextInput::OnSelect() {
    if (selectAll) SelectAll();
    wasJustFocused_ = true;
}

// If a finger gives the focus to the field, the caret moves to the end of the text, no matter which letter
// the finger hits, because thumbs are imprecise. Later touches, and each click of the mouse, set the caret to
// the letter that they hit. With selectAll, the touch or click that gives the focus leaves the whole text
// selected.
void TextInput::OnTouch() {
    const bool getsFocus = wasJustFocused_;
    wasJustFocused_ = false;
    const bool isMouse = UiEvent::Current().fingerId == 0;
    dragSelects_ = !getsFocus || (!selectAll && isMouse);
    if (getsFocus && selectAll) return;
    const std::size_t position =
        dragSelects_ ? TextPositionAt(UiEvent::Current().position) : Letters().size();
    MoveCaret(position, /*selects=*/false);
}

void TextInput::OnDrag() {
    if (dragSelects_) MoveCaret(TextPositionAt(UiEvent::Current().position), /*selects=*/true);
}

// Selects the word around the caret.
void TextInput::SelectWord() {
    if (isPassword) return SelectAll();  // the selection mustn't reveal where the words of a password are
    const std::u32string letters = Letters();
    std::size_t first = caret_, end = caret_;
    while (first > 0 && IsInWord(letters[first - 1])) --first;
    while (end < letters.size() && IsInWord(letters[end])) ++end;
    MoveCaret(end, /*selects=*/false);
    selectionAnchor_ = first;
}

// ---- what the label shows ----

// Returns the text as the label shows it: with dots for a password, and with the letters that are being
// composed.
TextInput::DisplayedText TextInput::MakeDisplayedText() {
    DisplayedText displayed{Letters(), caret_, selectionAnchor_};
    if (isPassword) displayed.letters.assign(displayed.letters.size(), U'•');
    if (composedLetters_.empty()) return displayed;
    const auto [first, end] = std::minmax({caret_, selectionAnchor_});
    displayed.letters.replace(first, end - first, composedLetters_);
    displayed.caret = displayed.selectionAnchor = first + composedLetters_.size();
    return displayed;
}

// Converts a position in the displayed text to one in `text`, which doesn't contain the composed letters.
std::size_t TextInput::DisplayedToTextPosition(std::size_t displayedPosition) const {
    const auto [first, end] = std::minmax({caret_, selectionAnchor_});
    if (composedLetters_.empty() || displayedPosition <= first) return displayedPosition;
    const std::size_t composedEnd = first + composedLetters_.size();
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
    const std::u32string letters = MakeDisplayedText().letters;
    label->markup = false;  // otherwise the brackets that players type would disappear
    label->alpha = letters.empty() ? kEmptyFieldAlpha : 1;
    const float availableWidth = AvailableWidth();
    const bool showsPlaceholder = letters.empty() && !placeholder.empty();
    if (isFocused && !showsPlaceholder) return ShowTextAroundCaret(availableWidth);
    ShowUnscrolledText(showsPlaceholder ? placeholder : ToText(letters), availableWidth);
    if (isFocused)
        label->caret = Label::Caret{.isVisible = IsBlinkingCaretOn(caretMoveTime_)};
    else
        label->caret.reset();
}

// Shows the start of a text, and leaves the caret as it is.
void TextInput::ShowUnscrolledText(std::string shownText, float availableWidth) {
    label->maxWidth = availableWidth;
    label->text = std::move(shownText);
    firstVisibleLetter_ = 0;
}

// Shows the part of the text that contains the caret and fits into the available width.
void TextInput::ShowTextAroundCaret(float availableWidth) {
    const auto [letters, caret, selectionAnchor] = MakeDisplayedText();
    const LetterRange visible = FindVisibleRange(letters, caret, availableWidth);
    firstVisibleLetter_ = visible.first;  // from which FindVisibleRange() scrolls on in the next frame
    // The caret is always in the visible part, but the selection can begin outside of it.
    const std::size_t visibleAnchor = std::clamp(selectionAnchor, visible.first, visible.end);
    // The label only gets the visible letters, so that its positions are counted from the first of them.
    label->caret = Label::Caret{.position = caret - visible.first,
                                .selectionAnchor = visibleAnchor - visible.first,
                                .composedLetterCount = composedLetters_.size(),
                                .isVisible = IsBlinkingCaretOn(caretMoveTime_)};
    label->maxWidth = 0;  // no limit, because the visible part fits already
    label->text = ToText(letters.substr(visible.first, visible.end - visible.first));
}

// Returns the part of the text that the label shows. A text that is wrapped or centred isn't scrolled.
TextInput::LetterRange TextInput::FindVisibleRange(const std::u32string& letters, std::size_t caret,
                                                   float availableWidth) const {
    const LetterRange rangeToTextEnd{.first = firstVisibleLetter_, .end = letters.size()};
    const bool isScrollable = availableWidth > 0;
    if (!isScrollable) return rangeToTextEnd;
    const auto letterEdges = label->LetterPositions(ToText(letters));
    const bool hasFont = !letterEdges.empty();
    return hasFont ? FindRangeAroundCaret(letterEdges, caret, availableWidth) : rangeToTextEnd;
}

// Returns the letters of a single line that are visible after scrolling it as little as possible, so that the
// caret is visible and no space behind the text is wasted. `letterEdges` says where each letter begins and
// where the last one ends.
TextInput::LetterRange TextInput::FindRangeAroundCaret(const std::vector<glm::vec2>& letterEdges,
                                                       std::size_t caret, float availableWidth) const {
    const auto fits = [&](std::size_t first, std::size_t end) {
        return letterEdges[end].x - letterEdges[first].x <= availableWidth;
    };
    const std::size_t letterCount = letterEdges.size() - 1;
    std::size_t first = std::min(firstVisibleLetter_, caret);   // scrolls left until the caret is visible
    while (!fits(first, caret)) ++first;                        // scrolls right until the caret is visible
    while (first > 0 && fits(first - 1, letterCount)) --first;  // scrolls back if there is space at the end
    std::size_t end = letterCount;
    while (!fits(first, end)) --end;  // cuts off the letters that don't fit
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
