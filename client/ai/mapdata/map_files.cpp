#include "client/ai/mapdata/map_files.h"

namespace MapTool {

std::filesystem::path RaidMapFolder() { return std::filesystem::current_path() / "Assets/MapData/PVE"; }

namespace {

// Returns whether the bracket at `index` begins an empty list or object, which PrettyPrintJson() writes
// without a line break.
bool BeginsEmptyBlock(const std::string& json, std::size_t index) {
    return json[index + 1] == '}' || json[index + 1] == ']';
}

// Returns whether the bracket at `index` ends an empty list or object.
bool EndsEmptyBlock(const std::string& json, std::size_t index) {
    return json[index - 1] == '{' || json[index - 1] == '[';
}

// Returns the text that begins with the quotation mark at `index`, including both quotation marks.
std::string QuotedTextAt(const std::string& json, std::size_t index) {
    std::string text(1, json[index]);
    for (++index; index < json.size(); ++index) {
        text += json[index];
        if (json[index] == '"') break;
        const bool isEscaped = json[index] == '\\';  // An escaped quotation mark doesn't end the text.
        if (isEscaped) text += json[++index];
    }
    return text;
}

// Returns the text in quotation marks, or else the single character, at `index`.
std::string TokenAt(const std::string& json, std::size_t index) {
    return json[index] == '"' ? QuotedTextAt(json, index) : std::string(1, json[index]);
}

}  // namespace

// Adds line breaks and indentation to JSON, so that people can read it. Outside of texts in quotation marks,
// `json` must not contain spaces or line breaks yet.
std::string PrettyPrintJson(const std::string& json) {
    constexpr std::size_t kIndentation = 4;
    std::string out;
    std::size_t depth = 0;
    const auto startNewLine = [&] { out += '\n' + std::string(depth * kIndentation, ' '); };
    for (std::size_t i = 0; i < json.size();) {
        const std::string token = TokenAt(json, i);
        const bool beginsFilledBlock = (token == "{" || token == "[") && !BeginsEmptyBlock(json, i);
        const bool endsFilledBlock = (token == "}" || token == "]") && !EndsEmptyBlock(json, i);
        if (beginsFilledBlock) ++depth;
        if (endsFilledBlock) {
            --depth;
            startNewLine();
        }
        out += token == ":" ? ": " : token;
        if (beginsFilledBlock || token == ",") startNewLine();
        i += token.size();
    }
    return out;
}

}  // namespace MapTool
