// A line to write in, once it has been touched.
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

    // Gets the text, the place of the new letter in it, and the letter. Answers the one to take, 0 for none.
    using Filter = std::function<char32_t(const std::string& text, std::size_t at, char32_t letter)>;

    std::string text;
    Ref<Label> label;       // shows it
    Ref<SceneObject> mark;  // active while it has the focus
    std::string hint;       // shown while there is no text
    int limit = 0;          // in UTF-16 units, as servers count; 0 is none
    Accepts accepts = Accepts::Everything;
    Filter filter;
    bool secret = false;     // shows dots
    bool selectAll = false;  // with the focus: what is typed next replaces the text
    Event onChange, onSubmit;
    Ref<TouchArea> confirm;  // the button that Return presses, too
    HAS_FIELDS(TextInput)

    static Ref<TextInput> Current();  // that somebody writes in
    bool Focused() const;
    void Focus(bool on = true);
    void SelectAll();
    void FocusNext(bool back);                       // of those in sight, by rows
    std::optional<glm::vec2> VisibleCentre() const;  // none if touches don't reach it

    // What the keyboard does to the focused one.
    struct Held {
        bool shift, control;
    };
    void Type(std::string_view letters);  // in place of what is selected
    void Press(int key, const Held& held = {false, false});
    void Submit();
    // Shown, but not typed yet: an input method may change them. Whoever goes on meanwhile means what he
    // sees.
    void SetComposition(std::string_view letters);
    bool IsComposing() const { return !composed_.empty(); }

private:
    struct Version {
        std::u32string letters;
        std::size_t at = 0;
    };

    void OnCreated() override;
    void OnLateFrame() override;
    void OnDeactivated() override { Focus(false); }
    void OnSelect();
    void Decide();
    void OnTouch();
    void OnDrag();
    void SelectWord();

    std::u32string Letters();
    void Set(Version version);
    void Change(Version version, bool goesOn = false);  // `goesOn`: is taken back with what came before
    void TakeBack(std::vector<Version>& from, std::vector<Version>& to);
    char32_t Accept(const std::u32string& letters, std::size_t at, char32_t letter) const;

    void MoveTo(std::size_t at, bool selects);
    std::size_t NextTo(const std::u32string& letters, int way, bool byWord) const;
    bool HasLines() const;
    std::size_t Beside(const glm::vec2& way);  // in units to the right, and lines up
    std::size_t Under(const glm::vec2& pixels);

    // What there is to see of the text: dots for a secret, and what is composed in place of what is selected.
    struct Seen {
        std::u32string letters;
        std::size_t at, from;
    };
    Seen See();
    std::size_t InText(std::size_t seen) const;  // the same place there

    float Room() const;
    void ShowWriting(float room);

    // Places are counted in letters.
    std::size_t at_ = 0, from_ = 0;  // where the next one comes, and the other end of what is selected
    std::size_t first_ = 0;          // in sight
    std::u32string composed_;
    std::string known_;  // the text as it was left here
    std::vector<Version> done_, undone_;
    bool typing_ = false;    // a word
    bool isChosen_ = false;  // by the present touch
    bool marks_ = false;     // that touch, what it goes over
    double moved_ = 0;       // when, in real time
};

}  // namespace engine
