#include "tools/json_node.h"

#include <simdjson.h>

#include <algorithm>
#include <charconv>
#include <optional>

#include "engine/core/fields.h"
#include "engine/core/files.h"
#include "engine/core/text.h"

namespace tools {

namespace {

class Parser {
public:
    Parser(const std::string& file, std::string_view text, DuplicateKeys duplicateKeys)
        : file_(file), json_(text), duplicateKeys_(duplicateKeys) {}

    JsonNode ParseFile() {
        JsonNode root = ParseValue(0);
        SkipWhitespace();
        if (position_ < json_.size()) Fail("the file should end here, after its first value");
        return root;
    }

private:
    [[noreturn]] void Fail(const std::string& text) const { throw SourceError(file_, line_, text); }

    char CurrentChar() const { return position_ < json_.size() ? json_[position_] : '\0'; }

    void SkipWhitespace() {
        constexpr std::string_view kWhitespace = " \t\r\n";
        while (position_ < json_.size() && kWhitespace.find(json_[position_]) != kWhitespace.npos) {
            if (json_[position_] == '\n') ++line_;
            ++position_;
        }
    }

    // Returns the current character, and moves on to the next one.
    char ReadChar() {
        const char c = CurrentChar();
        ++position_;
        return c;
    }

    // Skips the current character if it is `c`. Returns whether it was.
    bool SkipIfPresent(char c) {
        if (CurrentChar() != c) return false;
        ++position_;
        return true;
    }

    void Expect(char c) {
        SkipWhitespace();
        if (!SkipIfPresent(c)) Fail(std::string("expected ") + c);
    }

    // Parses any value. `depth` is the number of lists and objects around it.
    JsonNode ParseValue(int depth) {
        constexpr int kMaxDepth = 200;  // deeper recursion could overflow the stack
        if (depth > kMaxDepth) Fail("too many lists and objects inside each other");
        const int childDepth = depth + 1;
        SkipWhitespace();
        JsonNode value;
        value.line = line_;
        switch (CurrentChar()) {
            case '{':
                value.kind = JsonNode::Kind::Object;
                ParseCommaSeparatedItems('}', [&] { ParseMember(value, childDepth); });
                break;
            case '[':
                value.kind = JsonNode::Kind::List;
                ParseCommaSeparatedItems(']', [&] { value.items.push_back(ParseValue(childDepth)); });
                break;
            case '"':
                value.kind = JsonNode::Kind::Text;
                value.text = ParseString();
                break;
            default:
                ParseNumberOrKeyword(value);
        }
        return value;
    }

    // Parses the items of a list or an object, and both brackets. `parseItem` has to fail at a closing
    // bracket, because a comma after the last item is an error.
    template <class Function>
    void ParseCommaSeparatedItems(char closingBracket, Function&& parseItem) {
        ++position_;  // the opening bracket
        SkipWhitespace();
        if (SkipIfPresent(closingBracket)) return;
        do {
            parseItem();
            SkipWhitespace();
        } while (SkipIfPresent(','));
        if (!SkipIfPresent(closingBracket)) Fail(std::string("expected , or ") + closingBracket);
    }

    // Parses a key and its value, and adds both to the object. `valueDepth` is the number of lists and
    // objects around the value.
    void ParseMember(JsonNode& object, int valueDepth) {
        std::string key = ParseString();
        const bool isInOutermostObject = valueDepth == 1;
        const bool mayRepeat = duplicateKeys_ == DuplicateKeys::Keep && isInOutermostObject;
        if (object.Find(key) && !mayRepeat) Fail("this object has the key \"" + key + "\" twice");
        Expect(':');
        JsonNode value = ParseValue(valueDepth);
        object.members.push_back({std::move(key), std::move(value)});
    }

    // Parses a number, true, false or null.
    void ParseNumberOrKeyword(JsonNode& value) {
        // Accepts more than valid literals contain, so that the error message shows the whole wrong word.
        const auto isPartOfLiteral = [](char c) {
            return std::isalnum(static_cast<unsigned char>(c)) ||
                   std::string_view("+-._").find(c) != std::string_view::npos;
        };
        const std::size_t start = position_;
        while (position_ < json_.size() && isPartOfLiteral(json_[position_])) ++position_;
        value.text = json_.substr(start, position_ - start);
        if (value.text.empty()) Fail("a value is missing");
        if (value.text == "null")
            value.kind = JsonNode::Kind::Null;
        else if (value.text == "true" || value.text == "false")
            value.kind = JsonNode::Kind::Bool;
        else if (IsNumber(value.text))
            value.kind = JsonNode::Kind::Number;
        else
            Fail(value.text +
                 " is no valid value: texts need quotation marks, and numbers look like 7 or 0.5");
    }

    // Returns whether the game's own parser accepts a number. That parser rejects numbers like "007" and
    // "1.".
    bool IsNumber(const std::string& text) {
        double number;
        return !numberParser_.parse(text).get(number);
    }

    // Parses a text in quotation marks.
    std::string ParseString() {
        SkipWhitespace();
        if (!SkipIfPresent('"')) Fail("expected a text in quotation marks");
        std::string text;
        while (!SkipIfPresent('"')) {
            if (position_ >= json_.size()) Fail("the quotation mark at the end of a text is missing");
            if (CurrentChar() == '\n') Fail("a text has to end on the line where it begins");
            if (SkipIfPresent('\\'))
                text += ParseEscapedCharacter();
            else
                text += ReadChar();
        }
        if (!simdjson::validate_utf8(text)) Fail("this text isn't valid UTF-8");
        return text;
    }

    // Returns the character for which an escape sequence like \n or \u00e9 stands. The backslash has been
    // skipped already.
    std::string ParseEscapedCharacter() {
        // The letters after a backslash, and the characters for which they stand, in the same order.
        constexpr std::string_view kLetters = "\"\\/bfnrt", kEscapedCharacters = "\"\\/\b\f\n\r\t";
        const char letter = ReadChar();
        if (letter == 'u') return ParseCodePoint();
        const auto index = kLetters.find(letter);
        if (index == kLetters.npos)
            Fail("\\" + std::string(1, letter) + " has no meaning; write \\\\ for a backslash");
        return std::string(1, kEscapedCharacters[index]);
    }

    // Returns the character whose number follows after \u. Characters beyond U+FFFF, like emojis, can't be
    // escaped; sources contain them directly.
    std::string ParseCodePoint() {
        const auto codePoint = ReadHexDigits(position_);
        if (!codePoint) Fail("\\u has no meaning; write \\\\ for a backslash");
        position_ += kHexDigitCount;
        std::string character;
        engine::AppendCodePoint(character, *codePoint);
        return character;
    }

    // Returns the number that four hexadecimal digits stand for, or null if there aren't four digits.
    std::optional<unsigned> ReadHexDigits(std::size_t start) const {
        if (start + kHexDigitCount > json_.size()) return std::nullopt;
        const char *begin = json_.data() + start, *end = begin + kHexDigitCount;
        unsigned number = 0;
        const char* endOfNumber = std::from_chars(begin, end, number, 16).ptr;
        if (endOfNumber != end) return std::nullopt;
        return number;
    }

    static constexpr std::size_t kHexDigitCount = 4;  // in an escape sequence like \u00e9

    const std::string& file_;
    std::string_view json_;
    std::size_t position_ = 0;
    int line_ = 1;
    simdjson::dom::parser numberParser_;
    const DuplicateKeys duplicateKeys_;
};

// Appends values with commas between them. `appendValue` appends a single value.
template <class Values, class Function>
void AppendWithCommas(const Values& values, std::string& out, Function&& appendValue) {
    bool isFirst = true;
    for (const auto& value : values) {
        if (!isFirst) out += ',';
        isFirst = false;
        appendValue(value);
    }
}

// Appends a value and everything in it as JSON.
void AppendJson(const JsonNode& node, std::string& out) {
    switch (node.kind) {
        case JsonNode::Kind::Null:
            out += "null";
            break;
        case JsonNode::Kind::Bool:
        case JsonNode::Kind::Number:
            out += node.text;
            break;
        case JsonNode::Kind::Text:
            engine::WriteJsonString(node.text, out);  // with quotation marks and escape sequences
            break;
        case JsonNode::Kind::List:
            out += '[';
            AppendWithCommas(node.items, out, [&](const JsonNode& item) { AppendJson(item, out); });
            out += ']';
            break;
        case JsonNode::Kind::Object:
            out += '{';
            AppendWithCommas(node.members, out, [&](const JsonNode::Member& member) {
                engine::WriteJsonString(member.key, out);
                out += ':';
                AppendJson(member.value, out);
            });
            out += '}';
            break;
    }
}

JsonNode MakeNode(JsonNode::Kind kind, std::string text, int line) {
    JsonNode node;
    node.kind = kind;
    node.text = std::move(text);
    node.line = line;
    return node;
}

}  // namespace

JsonNode JsonNode::MakeText(std::string text, int line) {
    return MakeNode(Kind::Text, std::move(text), line);
}

JsonNode JsonNode::MakeBool(bool value, int line) {
    return MakeNode(Kind::Bool, value ? "true" : "false", line);
}

JsonNode JsonNode::MakeNumber(double number, int line) {
    std::string text;
    engine::WriteDouble(number, true, text);
    return MakeNode(Kind::Number, std::move(text), line);
}

JsonNode JsonNode::MakeInteger(int number, int line) {
    return MakeNode(Kind::Number, std::to_string(number), line);
}

JsonNode JsonNode::MakeList(std::vector<JsonNode> items, int line) {
    JsonNode list = MakeNode(Kind::List, "", line);
    list.items = std::move(items);
    return list;
}

const JsonNode* JsonNode::Find(std::string_view key) const {
    for (const auto& [name, value] : members)
        if (name == key) return &value;
    return nullptr;
}

JsonNode& JsonNode::operator[](std::string_view key) {
    for (auto& [name, value] : members)
        if (name == key) return value;
    kind = Kind::Object;
    members.push_back({std::string(key), {}});
    members.back().value.line = line;
    return members.back().value;
}

void JsonNode::Remove(std::string_view key) {
    std::erase_if(members, [&](const auto& member) { return member.key == key; });
}

void JsonNode::AddMissingMembers(const JsonNode* defaults) {
    if (!defaults) return;
    for (const auto& [key, value] : defaults->members)
        if (!Find(key)) (*this)[key] = value;
}

void JsonNode::RejectUnknownKeys(std::initializer_list<std::string_view> known,
                                 const std::string& file) const {
    for (const auto& [key, value] : members)
        if (std::ranges::find(known, key) == known.end())
            throw SourceError(file, value.line, "unknown key \"" + key + "\": check its spelling");
}

std::string JsonNode::Text(std::string_view key, std::string_view fallback) const {
    const JsonNode* value = Find(key);
    return value && value->kind == Kind::Text ? value->text : std::string(fallback);
}

double JsonNode::Number(std::string_view key, double fallback) const {
    const JsonNode* value = Find(key);
    return value && value->kind == Kind::Number ? value->Numbers()[0] : fallback;
}

std::vector<double> JsonNode::Numbers() const {
    std::vector<double> numbers;
    if (kind == Kind::Number) {
        double number = 0;
        std::from_chars(text.data(), text.data() + text.size(), number);
        numbers.push_back(number);
    }
    for (const JsonNode& item : items)
        for (const double number : item.Numbers()) numbers.push_back(number);
    return numbers;
}

std::string JsonNode::ToJson() const {
    std::string out;
    AppendJson(*this, out);
    return out;
}

JsonNode ParseSource(const std::string& file, std::string_view text, DuplicateKeys duplicateKeys) {
    return Parser(file, text, duplicateKeys).ParseFile();
}

std::string ReadFile(const std::filesystem::path& file) {
    auto bytes = engine::ReadFile(file);
    if (!bytes) throw std::runtime_error("can't read the file " + file.string());
    return std::move(*bytes);
}

}  // namespace tools
