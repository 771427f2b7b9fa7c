#include "engine/core/log.h"

#include <algorithm>
#include <cctype>
#include <cstdio>

#include "engine/core/date.h"
#include "engine/core/text.h"

namespace engine {

namespace {

constexpr std::string_view kSecrets[] = {"key",  "rmu",      "token", "tokennew", "pw",          "password",
                                         "uuid", "appleuid", "udid",  "scid",     "couponnumber"};

bool IsOfName(char letter) { return std::isalnum(static_cast<unsigned char>(letter)) || letter == '_'; }

// A word such as "key" alone may be anything's, and is followed by what it opens.
bool IsSecret(std::string_view name) {
    const std::string plain = ToLower(name);
    return plain != "key" && std::ranges::any_of(kSecrets, [&](auto end) { return plain.ends_with(end); });
}

// Where the value ends that begins at `at`.
std::size_t EndOfValue(std::string_view line, std::size_t at, std::string_view quote) {
    if (quote.empty()) return std::min(line.find_first_of(" \t\n,;&}])\"'", at), line.size());
    for (;; ++at) {
        at = line.find(quote, at);
        if (at == line.npos) return line.size();
        std::size_t strokes = 0;  // an odd number of them makes the quote part of the value
        while (line[at - 1 - strokes] == '\\') ++strokes;
        if (strokes % 2 == 0) return at;
    }
}

}  // namespace

std::string MaskSecrets(std::string_view line) {
    std::string shown;
    for (std::size_t at = 0; at < line.size();) {
        if (!IsOfName(line[at])) {
            shown += line[at++];
            continue;
        }
        const auto end = static_cast<std::size_t>(
            std::find_if_not(line.begin() + static_cast<long>(at), line.end(), IsOfName) - line.begin());
        const auto name = line.substr(at, end - at);
        shown += name;
        at = end;
        if (!IsSecret(name)) continue;

        const auto sign = line.find_first_not_of(" \\\"'", at);
        if (sign == line.npos || (line[sign] != ':' && line[sign] != '=')) continue;
        auto value = std::min(line.find_first_not_of(' ', sign + 1), line.size());
        // JSON within JSON has a stroke before each of its quotes.
        std::string_view quote;
        for (const std::string_view known : {"\\\"", "\"", "'"})
            if (line.substr(value).starts_with(known)) quote = known;
        value += quote.size();
        const auto behind = EndOfValue(line, value, quote);
        shown += line.substr(at, value - at);
        if (behind > value) shown += "***";
        at = behind;
    }
    return shown;
}

void PrintLine(const std::string& line) {
    std::fprintf(stderr, "%s %s\n", Date::LocalNow().Format("yyyy-MM-dd HH:mm:ss").c_str(),
                 MaskSecrets(line).c_str());
}

}  // namespace engine
