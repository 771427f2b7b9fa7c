// A readable JSON file as a tree that knows its lines, so that a mistake can be shown where it stands.
#pragma once

#include <filesystem>
#include <initializer_list>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace tools {

class JsonNode {
public:
    struct Member;
    enum class Kind { Null, Bool, Number, Text, List, Object };

    Kind kind = Kind::Null;
    int line = 0;
    std::string text;             // of texts, numbers and bools
    std::vector<JsonNode> items;  // of lists
    std::vector<Member> members;  // of objects, in order

    static JsonNode OfText(std::string text, int line = 0);
    static JsonNode OfBool(bool value, int line = 0);
    static JsonNode OfNumber(double number, int line = 0);
    static JsonNode OfList(std::vector<JsonNode> items, int line = 0);

    const JsonNode* Find(std::string_view key) const;  // none if it is no object or has no such key
    JsonNode& operator[](std::string_view key);        // made at the end if it is missing
    void Remove(std::string_view key);
    // What nobody reads is a slip of the pen.
    void RefuseOthersThan(std::initializer_list<std::string_view> known, const std::string& file) const;

    // What is missing or of another kind reads as `usual`.
    std::string Text(std::string_view key, std::string_view usual = "") const;
    double Number(std::string_view key, double usual = 0) const;
    std::vector<double> Numbers() const;  // of a list of them, or a single one

    std::string Json() const;  // in one line
};

struct JsonNode::Member {
    std::string key;
    JsonNode value;
};

// Says "FILE:LINE: what is wrong".
struct SourceError : std::runtime_error {
    SourceError(const std::string& file, int line, const std::string& text)
        : std::runtime_error(file + ":" + std::to_string(line) + ": " + text) {}
};

// `file` is for messages. Whoever has a better word for a key that stands there twice keeps both.
JsonNode ParseSource(const std::string& file, std::string_view text, bool keepsDoubles = false);
std::string ReadFile(const std::filesystem::path& file);  // throws if there is none

}  // namespace tools
