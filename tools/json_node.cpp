#include "tools/json_node.h"

#include <simdjson.h>

#include <algorithm>
#include <charconv>

#include "engine/core/fields.h"
#include "engine/core/files.h"
#include "engine/core/text.h"

namespace tools {

namespace {

class Parser {
public:
    Parser(const std::string& file, std::string_view text, bool keepsDoubles)
        : file_(file), text_(text), keepsDoubles_(keepsDoubles) {}

    JsonNode ParseAll() {
        JsonNode all = Value(0);
        if (Next() != '\0' || at_ < text_.size()) Fail("more than one value");
        return all;
    }

private:
    static constexpr int kDeepest = 200;

    [[noreturn]] void Fail(const std::string& text) const { throw SourceError(file_, line_, text); }

    char Next() {
        for (; at_ < text_.size(); ++at_) {
            const char c = text_[at_];
            if (c == '\n')
                ++line_;
            else if (c != ' ' && c != '\t' && c != '\r')
                return c;
        }
        return '\0';
    }
    void Expect(char c) {
        if (Next() != c) Fail(std::string("here should be ") + c);
        ++at_;
    }

    JsonNode Value(int depth) {
        if (depth > kDeepest) Fail("too deep");
        JsonNode value;
        const char first = Next();
        value.line = line_;
        if (first == '{') {
            value.kind = JsonNode::Kind::Object;
            All('}', [&] {
                std::string key = Text();
                if (value.Find(key) && !(keepsDoubles_ && depth == 0))
                    Fail("\"" + key + "\" stands here twice");
                Expect(':');
                JsonNode member = Value(depth + 1);
                value.members.push_back({std::move(key), std::move(member)});
            });
        } else if (first == '[') {
            value.kind = JsonNode::Kind::List;
            All(']', [&] { value.items.push_back(Value(depth + 1)); });
        } else if (first == '"') {
            value.kind = JsonNode::Kind::Text;
            value.text = Text();
        } else {
            value.text = Word();
            value.kind = value.text == "null"                            ? JsonNode::Kind::Null
                         : value.text == "true" || value.text == "false" ? JsonNode::Kind::Bool
                                                                         : JsonNode::Kind::Number;
            if (value.kind == JsonNode::Kind::Number && !IsNumber(value.text))
                Fail(value.text.empty() ? "a value is missing" : "no value: " + value.text);
        }
        return value;
    }

    template <class Function>
    void All(char end, Function&& each) {
        ++at_;
        if (Next() == end) return void(++at_);
        for (;;) {
            each();
            const char c = Next();
            if (c != ',' && c != end) Fail(std::string("here should be , or ") + end);
            ++at_;
            if (c == end) return;
        }
    }

    std::string Word() {
        const std::size_t start = at_;
        while (at_ < text_.size() && (std::isalnum(static_cast<unsigned char>(text_[at_])) ||
                                      std::string_view("+-._").find(text_[at_]) != std::string_view::npos))
            ++at_;
        return std::string(text_.substr(start, at_ - start));
    }

    // As the game reads it, which takes no "007" or "1.".
    bool IsNumber(const std::string& text) {
        double number;
        return !parser_.parse(text).get(number);
    }

    std::string Text() {
        if (Next() != '"') Fail("here should be a text in \"\"");
        std::string text;
        for (++at_; at_ < text_.size(); ++at_) {
            const char c = text_[at_];
            if (c == '"') {
                if (!simdjson::validate_utf8(text)) Fail("the text isn't UTF-8");
                return ++at_, text;
            }
            if (c == '\n') Fail("the text does not end on its line");
            if (c == '\\')
                Escaped(text);
            else
                text += c;
        }
        Fail("the text does not end");
    }

    void Escaped(std::string& text) {
        constexpr std::string_view kNames = "\"\\/bfnrt", kMeant = "\"\\/\b\f\n\r\t";
        const char c = ++at_ < text_.size() ? text_[at_] : '\0';
        if (const auto name = kNames.find(c); name != kNames.npos) {
            text += kMeant[name];
            return;
        }
        unsigned unit = 0;
        const char* digits = text_.data() + at_ + 1;
        if (c != 'u' || at_ + 4 >= text_.size() ||
            std::from_chars(digits, digits + 4, unit, 16).ptr != digits + 4)
            Fail("no such sign: \\" + std::string(1, c));
        at_ += 4;
        engine::AddLetter(text, unit);  // sources write what lies beyond as it is
    }

    const std::string& file_;
    std::string_view text_;
    std::size_t at_ = 0;
    int line_ = 1;
    simdjson::dom::parser parser_;
    const bool keepsDoubles_;  // of the outermost object
};

void Write(const JsonNode& value, std::string& out) {
    switch (value.kind) {
        case JsonNode::Kind::Text:
            return engine::WriteText(value.text, out);
        case JsonNode::Kind::List:
            out += '[';
            for (const JsonNode& item : value.items) {
                if (&item != value.items.data()) out += ',';
                Write(item, out);
            }
            out += ']';
            return;
        case JsonNode::Kind::Object:
            out += '{';
            for (const auto& member : value.members) {
                if (&member != value.members.data()) out += ',';
                engine::WriteText(member.key, out);
                out += ':';
                Write(member.value, out);
            }
            out += '}';
            return;
        case JsonNode::Kind::Null:
            out += "null";
            return;
        default:
            out += value.text;
    }
}

}  // namespace

JsonNode JsonNode::OfText(std::string text, int line) {
    JsonNode value;
    value.kind = Kind::Text;
    value.text = std::move(text);
    value.line = line;
    return value;
}

JsonNode JsonNode::OfBool(bool value, int line) {
    JsonNode source = OfText(value ? "true" : "false", line);
    source.kind = Kind::Bool;
    return source;
}

JsonNode JsonNode::OfNumber(double number, int line) {
    JsonNode value;
    value.kind = Kind::Number;
    engine::WriteDouble(number, true, value.text);
    value.line = line;
    return value;
}

JsonNode JsonNode::OfList(std::vector<JsonNode> items, int line) {
    JsonNode value;
    value.kind = Kind::List;
    value.items = std::move(items);
    value.line = line;
    return value;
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

void JsonNode::RefuseOthersThan(std::initializer_list<std::string_view> known,
                                const std::string& file) const {
    for (const auto& [key, value] : members)
        if (std::ranges::find(known, key) == known.end())
            throw SourceError(file, value.line, "nothing reads \"" + key + '"');
}

std::string JsonNode::Text(std::string_view key, std::string_view usual) const {
    const JsonNode* value = Find(key);
    return std::string(value && value->kind == Kind::Text ? std::string_view(value->text) : usual);
}

double JsonNode::Number(std::string_view key, double usual) const {
    const JsonNode* value = Find(key);
    return value && value->kind == Kind::Number ? value->Numbers()[0] : usual;
}

std::vector<double> JsonNode::Numbers() const {
    std::vector<double> numbers;
    if (kind == Kind::Number) std::from_chars(text.data(), text.data() + text.size(), numbers.emplace_back());
    for (const JsonNode& item : items)
        for (const double number : item.Numbers()) numbers.push_back(number);
    return numbers;
}

std::string JsonNode::Json() const {
    std::string out;
    Write(*this, out);
    return out;
}

JsonNode ParseSource(const std::string& file, std::string_view text, bool keepsDoubles) {
    return Parser(file, text, keepsDoubles).ParseAll();
}

std::string ReadFile(const std::filesystem::path& file) {
    auto bytes = engine::ReadFile(file);
    if (!bytes) throw std::runtime_error("no file " + file.string());
    return std::move(*bytes);
}

}  // namespace tools
