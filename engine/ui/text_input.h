// A field in which the player writes, with a caret, selection, clipboard and undo. Touching the field gives
// the focus to the field.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "engine/scene/event.h"
#include "engine/ui/label.h"

namespace engine {

class TouchArea;

class TextInput : public Component {
public:
    enum class Accepts : int { Everything, LettersAndDigits, Digits };

    // Gets the text, the byte position at which a character is inserted, and the character. Returns the
    // character that is inserted instead, or 0 to reject it.
    using Filter = std::function<char32_t(const std::string& text, std::size_t position, char32_t character)>;

    std::string text;
    Ref<Label> label;            // shows the text
    Ref<SceneObject> focusMark;  // shown while the field has the focus
    std::string placeholder;     // shown while the text is empty
    int maxLength = 0;           // the maximum length in UTF-16 units, as servers count; 0 is no limit
    Accepts accepts = Accepts::Everything;
    Filter filter;
    bool isPassword = false;  // shows dots instead of characters
    bool selectAll = false;   // selects the whole text when the field gets the focus
    Event onChange, onSubmit;
    Ref<TouchArea> submitButton;  // Submit() also clicks it, for example when the player presses Enter
    HAS_FIELDS(TextInput)

    static Ref<TextInput> Current();  // the field that has the focus, or null
    bool IsFocused() const;
    void Focus(bool on = true);
    void SelectAll();
    void MoveFocus(bool backwards);                  // goes through all visible fields, row by row
    std::optional<glm::vec2> VisibleCentre() const;  // in UI units; null if touches don't reach the centre

    // ---- the keyboard, for the field that has the focus ----

    struct ModifierKeys {
        bool shift, control;
    };
    void Type(std::string_view typedText);  // inserts characters, or replaces the selection with them
    void Press(int key, const ModifierKeys& held = {false, false});
    void Submit();
    // Shows characters that an input method is still composing, for example to write Chinese. They become
    // part of the text when the input method confirms them with Type(), or when the player leaves the field.
    void SetComposition(std::string_view characters);
    bool IsComposing() const { return !imeComposition_.empty(); }

private:
    // A state of the text that can be restored with undo and redo.
    struct EditState {
        std::u32string characters;
        std::size_t caret = 0;
    };

    void OnCreated() override;
    void OnLateFrame() override;
    void OnDeactivated() override { Focus(false); }
    void OnSelect();
    void OnTouch();
    void OnDrag();
    void SelectWord();

    void ClearUndoHistoryIfTextWasReplaced();
    std::u32string Characters();
    void Restore(EditState state);
    void ApplyEdit(EditState editState, bool isWordCharacter = false);
    void Undo();
    void Redo();
    void RestoreLast(std::vector<EditState>& from, std::vector<EditState>& to);
    EditState WithoutSelection();
    bool InsertAcceptedCharacters(EditState& editState, std::u32string_view typedCharacters) const;
    void Erase(std::size_t position);
    void EraseSelection() { Erase(caret_); }
    // Passwords can't be copied.
    bool CanCopySelection() const { return caret_ != selectionAnchor_ && !isPassword; }
    void CopySelection();
    void CutSelection();
    void HandleShortcut(int key, bool shift);
    void CommitComposition();
    char32_t FilterCharacter(const std::u32string& characters, std::size_t position,
                             char32_t character) const;

    void MoveCaret(std::size_t position, bool selects);
    std::optional<std::size_t> CaretAfterKey(int key, const ModifierKeys& held);
    std::size_t PreviousPosition(const std::u32string& characters, bool byWord) const;
    std::size_t NextPosition(const std::u32string& characters, bool byWord) const;
    bool IsMultiLine() const;
    std::size_t PositionAbove();
    std::size_t PositionBelow();
    std::size_t LineStart();
    std::size_t LineEnd();
    std::size_t PositionAtOffsetFromCaret(float unitsRight, float linesBelow);
    glm::vec2 ToBaselinePointInLabel(const glm::vec2& screenPoint) const;
    std::size_t TextPositionAt(const glm::vec2& screenPoint);

    // The text as the label shows it: a password consists of dots, and composed characters replace the
    // selection.
    struct DisplayedText {
        std::u32string characters;
        std::size_t caret, selectionAnchor;
    };
    DisplayedText MakeDisplayedText();
    std::size_t DisplayedToTextPosition(std::size_t displayedPosition) const;
    float AvailableWidth() const;
    void UpdateLabel(bool isFocused);
    void ShowTextWithoutCaret(std::string shownText, float availableWidth);
    void ShowTextAroundCaret(float availableWidth);
    struct CharacterRange {
        std::size_t first, end;
    };
    CharacterRange FindVisibleRange(const std::u32string& characters, std::size_t caret,
                                    float availableWidth) const;
    CharacterRange FindRangeAroundCaret(const std::vector<glm::vec2>& characterEdges, std::size_t caret,
                                        float availableWidth) const;

    // Positions are counted in characters.
    std::size_t caret_ = 0;
    std::size_t selectionAnchor_ = 0;        // the characters between the anchor and the caret are selected
    std::size_t firstVisibleCharacter_ = 0;  // a long text is scrolled horizontally
    std::u32string imeComposition_;  // characters that an input method still composes, see SetComposition
    std::string knownText_;          // the last known value of `text`, which other code can change
    std::vector<EditState> undoStack_, redoStack_;
    bool mergesTypingIntoLastUndoStep_ = false;  // the player is typing a word, which is a single step
    bool wasJustFocused_ = false;                // the current touch has given the focus to the field
    bool dragSelects_ = false;  // whether the current drag selects characters; otherwise it does nothing
    double caretMoveTime_ = 0;  // real time in seconds; the caret blinks from then on
};

}  // namespace engine
