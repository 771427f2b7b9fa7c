#include "engine/net/url.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

namespace engine {

namespace {

constexpr std::string_view kHexDigits = "0123456789ABCDEF";

bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsLetterOrDigit(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || IsDigit(c); }
bool IsHostCharacter(char c) { return IsLetterOrDigit(c) || c == '.' || c == '-' || c == '_' || c == ':'; }

// Returns -1 if the character is no hexadecimal digit.
int HexValue(char c) {
    const char upper = c >= 'a' && c <= 'f' ? static_cast<char>(c - 'a' + 'A') : c;
    const auto value = kHexDigits.find(upper);
    return value == kHexDigits.npos ? -1 : static_cast<int>(value);
}

// Whether the "%" at this index begins an escape sequence like "%20".
bool IsPercentEncoded(std::string_view text, std::size_t index) {
    return index + 2 < text.size() && HexValue(text[index + 1]) >= 0 && HexValue(text[index + 2]) >= 0;
}

void AppendPercentEncoded(char c, std::string& out) {
    const auto byte = static_cast<unsigned char>(c);
    out += {'%', kHexDigits[byte >> 4], kHexDigits[byte & 15]};
}

// Reads "host" or "host:port". Without a port, the default port of HTTP or HTTPS is used.
void ParseServer(std::string_view server, Url& url) {
    const auto bracket = server.find(']');  // the colons inside an IPv6 address like [::1] don't begin a port
    const auto colon = server.find(':', bracket == server.npos ? 0 : bracket);
    if (colon == server.npos)
        url.port = url.isSecure ? "443" : "80";
    else
        url.port = server.substr(colon + 1);
    url.host = server.substr(0, colon);
    if (url.host.starts_with('[') && url.host.ends_with(']'))
        url.host = url.host.substr(1, url.host.size() - 2);
}

bool HasValidServer(const Url& url) {
    constexpr std::size_t kMaxPortDigits = 5;
    const bool isHostValid = !url.host.empty() && std::ranges::all_of(url.host, IsHostCharacter);
    const bool isPortValid = !url.port.empty() && url.port.size() <= kMaxPortDigits;
    return isHostValid && isPortValid && std::ranges::all_of(url.port, IsDigit);
}

// Returns the path and query as an HTTP request contains them: with a "/" at the beginning, and with "%20"
// instead of a space. Characters that are encoded already stay as they are.
std::string EncodePathAndQuery(std::string_view pathAndQuery) {
    constexpr std::string_view kForbidden = "\"<>\\^`{|}";
    std::string encoded = pathAndQuery.starts_with('/') ? "" : "/";
    for (std::size_t i = 0; i < pathAndQuery.size(); ++i) {
        const char c = pathAndQuery[i];
        const bool isVisibleAscii = c > ' ' && c <= '~';
        const bool isForbidden = !isVisibleAscii || kForbidden.find(c) != kForbidden.npos;
        const bool isUnencodedPercent = c == '%' && !IsPercentEncoded(pathAndQuery, i);
        if (isForbidden || isUnencodedPercent)
            AppendPercentEncoded(c, encoded);
        else
            encoded += c;
    }
    return encoded;
}

// The message leaves out the query, because that can contain secrets.
[[noreturn]] void ThrowInvalidUrl(std::string_view url) {
    throw std::invalid_argument("no web address: " + std::string(url.substr(0, url.find('?'))));
}

}  // namespace

// Splits an address like "http://host:port/path?query#fragment". The fragment is left out, because it isn't
// meant for the server.
Url Url::Parse(std::string_view text) {
    constexpr std::string_view kHttp = "http://", kHttps = "https://";
    Url url;
    url.isSecure = text.starts_with(kHttps);
    if (!url.isSecure && !text.starts_with(kHttp)) ThrowInvalidUrl(text);
    std::string_view rest = text.substr(url.isSecure ? kHttps.size() : kHttp.size());
    rest = rest.substr(0, rest.find('#'));

    const auto serverEnd = std::min(rest.find_first_of("/?"), rest.size());
    ParseServer(rest.substr(0, serverEnd), url);
    if (!HasValidServer(url)) ThrowInvalidUrl(text);
    url.target = EncodePathAndQuery(rest.substr(serverEnd));
    return url;
}

std::string Url::HostAndPort() const {
    const bool isIpV6 = host.find(':') != host.npos;
    return (isIpV6 ? "[" + host + "]" : host) + ":" + port;
}

bool Url::HasSameServer(const Url& other) const {
    return isSecure == other.isSecure && host == other.host && port == other.port;
}

// Encodes a text for a place inside a URL, such as a value in its query. All characters that could have a
// meaning there become escape sequences like "%26".
std::string EscapeUrl(std::string_view value) {
    std::string escaped;
    for (char c : value) {
        if (IsLetterOrDigit(c) || c == '-' || c == '_' || c == '.' || c == '~')
            escaped += c;
        else
            AppendPercentEncoded(c, escaped);
    }
    return escaped;
}

// Decodes escape sequences like "%20".
std::string UnescapeUrl(std::string_view text) {
    std::string unescaped;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '%' && IsPercentEncoded(text, i)) {
            unescaped += static_cast<char>(HexValue(text[i + 1]) * 16 + HexValue(text[i + 2]));
            i += 2;
        } else {
            unescaped += text[i];
        }
    }
    return unescaped;
}

namespace {

// Divides a text at the first separator, and leaves that one out. The second part may contain further ones.
// Without a separator, the second part is empty.
std::pair<std::string_view, std::string_view> SplitAtFirst(std::string_view text, char separator) {
    const auto position = text.find(separator);
    if (position == text.npos) return {text, {}};
    return {text.substr(0, position), text.substr(position + 1)};
}

}  // namespace

// Reads the names and values that follow the "?" in a URL, like "/page?name=value&other=value".
UrlQuery ParseQuery(std::string_view pathAndQuery) {
    UrlQuery query;
    const auto questionMark = pathAndQuery.find('?');
    if (questionMark == pathAndQuery.npos) return query;
    std::string text(pathAndQuery.substr(questionMark + 1));
    std::ranges::replace(text, '+', ' ');  // in a query, "+" stands for a space
    std::string_view unread = text;
    while (!unread.empty()) {
        const auto [parameter, rest] = SplitAtFirst(unread, '&');
        const auto [name, value] = SplitAtFirst(parameter, '=');
        query[UnescapeUrl(name)] = UnescapeUrl(value);
        unread = rest;
    }
    return query;
}

}  // namespace engine
