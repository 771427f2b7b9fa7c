#include "engine/core/log.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <optional>

#include "engine/core/date.h"
#include "engine/core/text.h"

namespace engine {

namespace {

// Values are secret if their name ends with one of these, in upper or lower case.
constexpr std::string_view kSecretNames[] = {
    "key", "rmu", "token", "tokennew", "pw", "password", "uuid", "appleuid", "udid", "scid", "couponnumber"};

bool IsNameCharacter(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; }

// Returns the index after the name that begins at `begin`.
std::size_t EndOfName(std::string_view line, std::size_t begin) {
    std::size_t end = begin;
    while (end < line.size() && IsNameCharacter(line[end])) ++end;
    return end;
}

bool IsSecret(std::string_view name) {
    const std::string lowerCase = ToLower(name);
    if (lowerCase == "key") return false;  // mostly the key of a JSON value, as in "no field key: Sprite"
    return std::ranges::any_of(kSecretNames, [&](auto secret) { return lowerCase.ends_with(secret); });
}

// Returns the index after the value that begins at `begin`. The value ends at the quotation mark `quote`. If
// that's empty, the value has no quotes, and ends at a space or a separator.
std::size_t EndOfValue(std::string_view line, std::size_t begin, std::string_view quote) {
    if (quote.empty()) return std::min(line.find_first_of(" \t\n,;&}])\"'", begin), line.size());
    for (std::size_t end = begin;; ++end) {
        end = line.find(quote, end);
        if (end == line.npos) return line.size();
        std::size_t backslashes = 0;
        while (line[end - 1 - backslashes] == '\\') ++backslashes;
        const bool isEscaped = backslashes % 2 == 1;  // an escaped quote is part of the value
        if (!isEscaped) return end;
    }
}

struct Range {
    std::size_t begin, end;
};

// Finds the value that follows a name and ":" or "=", without its quotes, so that MaskSecrets() can hide it.
// Returns null if there is none.
std::optional<Range> FindValue(std::string_view line, std::size_t nameEnd) {
    // In JSON, the name's closing quotation mark comes before the separator.
    const auto separator = line.find_first_not_of(" \\\"'", nameEnd);
    if (separator == line.npos || (line[separator] != ':' && line[separator] != '=')) return std::nullopt;
    std::size_t begin = std::min(line.find_first_not_of(' ', separator + 1), line.size());
    std::string_view quote;
    // JSON inside a JSON string has a backslash before each quotation mark.
    for (const std::string_view possibleQuote : {"\\\"", "\"", "'"})
        if (line.substr(begin).starts_with(possibleQuote)) quote = possibleQuote;
    begin += quote.size();
    return Range{begin, EndOfValue(line, begin, quote)};
}

// Finds the next value that follows a secret name. Returns null if there is none.
std::optional<Range> FindNextSecret(std::string_view line, std::size_t position) {
    while (position < line.size()) {
        const std::size_t nameEnd = EndOfName(line, position);
        const bool isName = nameEnd > position;
        if (isName && IsSecret(line.substr(position, nameEnd - position)))
            if (const auto value = FindValue(line, nameEnd)) return value;
        position = isName ? nameEnd : position + 1;
    }
    return std::nullopt;
}

}  // namespace

// Hides passwords and other secrets in a log line: "UKey:a1 Nick:Anna" becomes "UKey:*** Nick:Anna".
std::string MaskSecrets(std::string_view line) {
    std::string masked;
    std::size_t position = 0;
    while (const auto secret = FindNextSecret(line, position)) {
        masked += line.substr(position, secret->begin - position);
        if (secret->end > secret->begin) masked += "***";
        position = secret->end;
    }
    masked += line.substr(position);
    return masked;
}

void LogToStderr(const std::string& line) {
    std::fprintf(stderr, "%s %s\n", Date::LocalNow().Format("yyyy-MM-dd HH:mm:ss").c_str(),
                 MaskSecrets(line).c_str());
}

}  // namespace engine
