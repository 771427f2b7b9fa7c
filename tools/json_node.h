// Reads the JSON sources in content/ into a tree whose nodes know their line, so that error messages can name
// the line.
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
    std::string text;             // the value of a text, number or bool
    std::vector<JsonNode> items;  // the values in a list
    std::vector<Member> members;  // the keys and values of an object, in the file's order

    static JsonNode MakeText(std::string text, int line = 0);
    static JsonNode MakeBool(bool value, int line = 0);
    static JsonNode MakeNumber(double number, int line = 0);
    static JsonNode MakeInteger(int number, int line = 0);
    static JsonNode MakeList(std::vector<JsonNode> items, int line = 0);

    const JsonNode* Find(std::string_view key) const;  // null if this is no object or has no such key
    JsonNode& operator[](std::string_view key);        // adds the key at the end if it is missing
    void Remove(std::string_view key);
    void AddMissingMembers(const JsonNode* defaults);  // `defaults` may be null

    // Throws a SourceError if this object has a key that isn't in `known`, because that key is probably
    // misspelt.
    void RejectUnknownKeys(std::initializer_list<std::string_view> known, const std::string& file) const;

    // Return `fallback` if the key is missing or its value is of another kind.
    std::string Text(std::string_view key, std::string_view fallback = "") const;
    double Number(std::string_view key, double fallback = 0) const;

    std::vector<double> Numbers() const;  // this number, or all numbers in this list

    std::string ToJson() const;  // without line breaks
};

struct JsonNode::Member {
    std::string key;
    JsonNode value;
};

// An error in a source file. The message has the form "FILE:LINE: text".
struct SourceError : std::runtime_error {
    SourceError(const std::string& file, int line, const std::string& text)
        : std::runtime_error(file + ":" + std::to_string(line) + ": " + text) {}
};

// Whether the outermost object may have the same key twice. With Keep, the object has both members, and the
// caller has to report the duplicate key.
enum class DuplicateKeys { Reject, Keep };

// Parses a JSON text. Throws a SourceError if it isn't valid. `file` is only the name in the error's message.
JsonNode ParseSource(const std::string& file, std::string_view text,
                     DuplicateKeys duplicateKeys = DuplicateKeys::Reject);

std::string ReadFile(const std::filesystem::path& file);  // throws if the file can't be read

}  // namespace tools
