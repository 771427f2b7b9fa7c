#include "engine/ui/text_input.h"

#include <algorithm>
#include <cmath>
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

FIELDS(TextInput, void, text, label, mark, hint, limit, accepts, secret, selectAll, onChange, onSubmit,
       confirm)
METHODS(TextInput, Submit)
REGISTER_COMPONENT(TextInput)

namespace {

constexpr float kHintAlpha = 0.6f;
constexpr double kBlink = 1.06;  // seconds

bool IsBarSeen(double moved) {
    return std::fmod(World::current->clock.realTime - moved, kBlink) < kBlink / 2;
}

bool IsDigit(char32_t letter) { return letter >= '0' && letter <= '9'; }
bool IsLetter(char32_t letter) {
    return (letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z');
}
// Comes along with text from web pages. Nobody sees it, and names would only seem to be equal.
bool IsNothing(char32_t letter) { return letter == 0x200B || letter == 0xFEFF; }
bool IsInWord(char32_t letter) { return ClassOf(letter) != LetterClass::Other; }

std::u32string ToLetters(std::string_view text) {
    std::u32string letters;
    for (std::size_t at = 0; at < text.size();) letters += NextLetter(text, at);
    return letters;
}

std::string ToText(std::u32string_view letters) {
    std::string text;
    for (const char32_t letter : letters) AddLetter(text, letter);
    return text;
}

std::size_t Units(std::u32string_view letters) {
    return std::accumulate(letters.begin(), letters.end(), std::size_t(0),
                           [](std::size_t sum, char32_t letter) { return sum + (letter < 0x10000 ? 1 : 2); });
}

// In the line that is nearest to the point, the letter that begins nearest to it.
std::size_t Nearest(const std::vector<glm::vec2>& places, const glm::vec2& point) {
    const auto apart = [&](const glm::vec2& place) {
        return std::pair(std::abs(place.y - point.y), std::abs(place.x - point.x));
    };
    const auto nearest = std::ranges::min_element(places, {}, apart);
    return static_cast<std::size_t>(nearest - places.begin());
}

}  // namespace

void TextInput::OnCreated() {
    TouchArea& area = TouchArea::GetOrAdd(Owner());
    area.onSelect.Add({this, &TextInput::OnSelect});
    area.onDeselect.Add({this, &TextInput::Decide});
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

bool TextInput::Focused() const { return IsRunning() && Ui::current && Ui::current->Selected() == &Owner(); }
void TextInput::Focus(bool on) {
    if (Ui::current && on != (Ui::current->Selected() == &Owner()))
        Ui::current->Select(on ? &Owner() : nullptr);
}

std::optional<glm::vec2> TextInput::VisibleCentre() const {
    const auto widget = IsRunning() ? Owner().Get<Widget>() : nullptr;
    if (!widget) return std::nullopt;
    widget->UpdateSize();
    const glm::vec2 middle(Owner().Global().FromLocal({widget->Area().At({0.5f, 0.5f}), 0}));
    const auto area = Ui::current->TouchAreaAt(Screen::Instance().ToPixels(middle));
    return Ui::current->AcceptsTouches(area) && &area->Owner() == &Owner() ? std::optional(middle)
                                                                           : std::nullopt;
}

void TextInput::FocusNext(bool back) {
    struct Field {
        Ref<TextInput> input;
        glm::vec2 place;
    };
    std::vector<Field> fields;
    for (const auto& input : World::current->FindAll<TextInput>(ObjectFilter::Active))
        if (const auto place = input->VisibleCentre()) fields.push_back({input, *place});
    constexpr float kRow = 20;  // what is so near in height stands side by side
    std::ranges::sort(fields, {}, [](const Field& field) {
        return std::pair(-std::round(field.place.y / kRow), field.place.x);
    });
    const auto here = std::ranges::find(fields, Ref<TextInput>(this), &Field::input);
    if (here == fields.end()) return;
    const auto count = static_cast<std::ptrdiff_t>(fields.size());
    const auto& next =
        fields[static_cast<std::size_t>((here - fields.begin() + (back ? count - 1 : 1)) % count)];
    next.input->Focus();
    next.input->SelectAll();
}

// ---- the text ----

// Others may have set the text since.
std::u32string TextInput::Letters() {
    std::u32string letters = ToLetters(text);
    if (known_ == text) return letters;
    known_ = text;
    done_.clear(), undone_.clear();
    MoveTo(letters.size(), false);
    return letters;
}

void TextInput::Set(Version version) {
    text = known_ = ToText(version.letters);
    at_ = from_ = version.at;
    moved_ = World::current->clock.realTime;
    UiEvent::Raise(onChange, *this);
}

void TextInput::Change(Version version, bool goesOn) {
    Version before{Letters(), at_};
    if (version.letters == before.letters) return;
    if (!std::exchange(typing_, goesOn) || !goesOn) done_.push_back(std::move(before));
    undone_.clear();
    Set(std::move(version));
}

void TextInput::TakeBack(std::vector<Version>& from, std::vector<Version>& to) {
    Version now{Letters(), at_};
    if (from.empty()) return;
    to.push_back(std::move(now));
    Version before = std::move(from.back());
    from.pop_back();
    typing_ = false;
    Set(std::move(before));
}

char32_t TextInput::Accept(const std::u32string& letters, std::size_t at, char32_t letter) const {
    if (letter < ' ' || letter == 0x7F || IsNothing(letter)) return 0;
    if (accepts == Accepts::Digits && !IsDigit(letter)) return 0;
    if (accepts == Accepts::LettersAndDigits && !IsDigit(letter) && !IsLetter(letter)) return 0;
    return filter ? filter(ToText(letters), ToText(letters.substr(0, at)).size(), letter) : letter;
}

void TextInput::Type(std::string_view letters) {
    composed_.clear();
    Version next{Letters(), std::min(at_, from_)};
    const std::size_t selected = std::max(at_, from_) - next.at;
    next.letters.erase(next.at, selected);
    const std::u32string typed = ToLetters(letters);
    bool isAny = false;
    for (const char32_t one : typed) {
        const char32_t letter = Accept(next.letters, next.at, one);
        const bool isFull =
            limit > 0 && Units(next.letters) + (letter < 0x10000 ? 1 : 2) > static_cast<std::size_t>(limit);
        if (!letter || isFull) continue;
        next.letters.insert(next.at++, 1, letter);
        isAny = true;
    }
    if (isAny) Change(std::move(next), selected == 0 && typed.size() == 1 && IsInWord(typed[0]));
}

void TextInput::Submit() {
    Decide();
    UiEvent::Raise(onSubmit, *this);
    if (confirm && confirm->IsRunning() && Ui::current->AcceptsTouches(confirm))
        UiEvent::Raise(confirm->onClick, *confirm);
}

void TextInput::Press(int key, const Held& held) {
    const std::u32string letters = Letters();
    const auto [first, end] = std::minmax({at_, from_});
    const bool isSelected = first != end;
    const auto erase = [&](std::size_t to) {
        const std::size_t low = isSelected ? first : std::min(at_, to),
                          high = isSelected ? end : std::max(at_, to);
        Version next{letters, low};
        next.letters.erase(low, high - low);
        Change(std::move(next));
    };
    const auto step = [&](int way) {
        if (isSelected && !held.shift && !held.control) return way < 0 ? first : end;
        return NextTo(letters, way, held.control);
    };
    const auto copy = [&] {
        if (isSelected && !secret)
            Application::Instance().SetClipboard(ToText(letters.substr(first, end - first)));
        return isSelected && !secret;
    };
    constexpr float kFar = 1e6f;
    switch (key) {
        case keys::Left:
            return MoveTo(step(-1), held.shift);
        case keys::Right:
            return MoveTo(step(1), held.shift);
        case keys::Up:
            return HasLines() ? MoveTo(Beside({0, 1}), held.shift) : void();
        case keys::Down:
            return HasLines() ? MoveTo(Beside({0, -1}), held.shift) : void();
        case keys::Home:
            return MoveTo(HasLines() && !held.control ? Beside({-kFar, 0}) : 0, held.shift);
        case keys::End:
            return MoveTo(HasLines() && !held.control ? Beside({kFar, 0}) : letters.size(), held.shift);
        case keys::Backspace:
            return erase(NextTo(letters, -1, held.control));
        case keys::Delete:
            return erase(NextTo(letters, 1, held.control));
        default:
            break;
    }
    if (!held.control) return;
    if (key == 'a') SelectAll();
    if (key == 'c') copy();
    if (key == 'x' && copy()) erase(at_);
    if (key == 'v') Type(Application::Instance().Clipboard());
    if (key == 'z') held.shift ? TakeBack(undone_, done_) : TakeBack(done_, undone_);
    if (key == 'y') TakeBack(undone_, done_);
}

void TextInput::SetComposition(std::string_view letters) {
    composed_ = ToLetters(letters);
    moved_ = World::current->clock.realTime;
}

void TextInput::Decide() {
    if (IsComposing()) Type(ToText(composed_));
}

// ---- where the next letter comes ----

void TextInput::MoveTo(std::size_t at, bool selects) {
    at_ = at;
    if (!selects) from_ = at;
    typing_ = false;
    moved_ = World::current->clock.realTime;
}

void TextInput::SelectAll() {
    const std::size_t end = Letters().size();
    MoveTo(0, false);
    MoveTo(end, true);
}

std::size_t TextInput::NextTo(const std::u32string& letters, int way, bool byWord) const {
    std::size_t at = at_;
    const auto next = [&] { return way < 0 ? letters[at - 1] : letters[at]; };
    const auto isEnd = [&] { return at == (way < 0 ? 0 : letters.size()); };
    const auto go = [&] { way < 0 ? --at : ++at; };
    if (!byWord) return isEnd() ? at : (go(), at);
    while (!isEnd() && (secret || !IsInWord(next()))) go();  // no word of a secret can be told
    while (!isEnd() && IsInWord(next())) go();
    return at;
}

// More than one of them: then it isn't moved to where one writes.
bool TextInput::HasLines() const { return label && label->fit != Label::Fit::Free; }

std::size_t TextInput::Beside(const glm::vec2& way) {
    const Seen seen = See();
    const auto places = label->LetterPositions(ToText(seen.letters));
    if (seen.at >= places.size()) return at_;
    const float line = static_cast<float>(label->fontSize) * label->lineHeight;
    return InText(Nearest(places, places[seen.at] + way * glm::vec2(1, line)));
}

std::size_t TextInput::Under(const glm::vec2& pixels) {
    const std::u32string letters = See().letters;
    const std::size_t first = std::min(first_, letters.size());
    const auto places =
        label ? label->LetterPositions(ToText(letters.substr(first))) : std::vector<glm::vec2>();
    if (places.empty()) return InText(letters.size());
    const glm::vec2 point(label->Owner().Global().ToLocal({Screen::Instance().ToUnits(pixels), 0}));
    const float middle = static_cast<float>(label->fontSize) * 0.35f;  // of a letter, above its base line
    return InText(first + Nearest(places, point - glm::vec2(0, middle)));
}

void TextInput::OnSelect() {
    if (selectAll) SelectAll();
    isChosen_ = true;
}

// Who begins to write with a thumb writes on, even if it slides. A mouse, which is finger 0, means the letter
// that it points at.
void TextInput::OnTouch() {
    const bool begins = std::exchange(isChosen_, false);
    marks_ = !begins || (!selectAll && UiEvent::Current().touch == 0);
    if (begins && selectAll) return;
    MoveTo(marks_ ? Under(UiEvent::Current().position) : Letters().size(), false);
}
void TextInput::OnDrag() {
    if (marks_) MoveTo(Under(UiEvent::Current().position), true);
}

void TextInput::SelectWord() {
    const std::u32string letters = Letters();
    std::size_t first = at_, end = at_;
    while (first > 0 && IsInWord(letters[first - 1])) --first;
    while (end < letters.size() && IsInWord(letters[end])) ++end;
    MoveTo(end, false);
    from_ = first;
}

// ---- what is seen ----

TextInput::Seen TextInput::See() {
    Seen seen{Letters(), at_, from_};
    if (secret) seen.letters.assign(seen.letters.size(), U'•');
    if (composed_.empty()) return seen;
    const auto [first, end] = std::minmax({at_, from_});
    seen.letters.replace(first, end - first, composed_);
    seen.at = seen.from = first + composed_.size();
    return seen;
}

std::size_t TextInput::InText(std::size_t seen) const {
    const auto [first, end] = std::minmax({at_, from_});
    if (composed_.empty() || seen <= first) return seen;
    return end + seen - std::min(seen, first + composed_.size());
}

void TextInput::OnLateFrame() {
    const bool writes = Focused();
    isChosen_ = false;
    if (mark) mark->SetActive(writes);
    if (!label) return;
    const std::u32string letters = See().letters;
    const bool showsHint = letters.empty();  // also to who begins to write
    label->markup = false;                   // players write it
    label->alpha = showsHint ? kHintAlpha : 1;
    const float room = Room();
    if (writes && (!showsHint || hint.empty())) return ShowWriting(room);
    label->caret.reset();
    if (writes) label->caret = Label::Caret{.bar = IsBarSeen(moved_)};
    label->maxWidth = room;
    label->text = showsHint ? hint : ToText(letters);
    first_ = 0;
}

void TextInput::ShowWriting(float room) {
    const auto [letters, at, from] = See();
    std::size_t end = letters.size();
    const auto places = room > 0 ? label->LetterPositions(ToText(letters)) : std::vector<glm::vec2>();
    if (!places.empty()) {  // as much as there is room for, with the place where one writes
        const auto fits = [&](std::size_t first, std::size_t last) {
            return places[last].x - places[first].x <= room;
        };
        first_ = std::min(first_, at);
        while (!fits(first_, at)) ++first_;
        while (first_ > 0 && fits(first_ - 1, end)) --first_;
        while (!fits(first_, end)) --end;
    }
    label->caret = {at - first_, std::clamp(from, first_, end) - first_, composed_.size(), IsBarSeen(moved_)};
    label->maxWidth = 0;
    label->text = ToText(letters.substr(first_, end - first_));
}

// For a single line: from where it begins to the field's other side. 0 is as much as it takes.
float TextInput::Room() const {
    constexpr float kMargin = 16;
    const auto field = Owner().Get<Widget>();
    if (!field || label->fit != Label::Fit::Free || label->pivot.x != 0) return 0;
    label->UpdateSize();  // follows its anchors
    const float begin = Owner().Global().ToLocal(label->Owner().Global().position).x;
    return std::max(field->Area().high.x - begin - kMargin, 0.0f);
}

}  // namespace engine
