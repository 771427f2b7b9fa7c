#include "engine/net/url.h"

#include <algorithm>
#include <stdexcept>

namespace engine {

namespace {

constexpr std::string_view kHex = "0123456789ABCDEF";

bool IsLetterOrDigit(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
}

int HexDigit(char c) {
    const auto at = kHex.find(c >= 'a' && c <= 'f' ? static_cast<char>(c - 'a' + 'A') : c);
    return at == kHex.npos ? -1 : static_cast<int>(at);
}

bool IsEscape(std::string_view text, std::size_t at) {
    return at + 2 < text.size() && HexDigit(text[at + 1]) >= 0 && HexDigit(text[at + 2]) >= 0;
}

void AddEscaped(char c, std::string& out) {
    const auto byte = static_cast<unsigned char>(c);
    out += {'%', kHex[byte >> 4], kHex[byte & 15]};
}

}  // namespace

Url Url::Read(std::string_view text) {
    Url url;
    const std::invalid_argument wrong("no web address: " + std::string(text.substr(0, text.find('?'))));
    if (text.starts_with("https://"))
        url.secure = true;
    else if (!text.starts_with("http://"))
        throw wrong;
    text.remove_prefix(url.secure ? 8 : 7);
    text = text.substr(0, text.find('#'));

    const auto end = std::min(text.find_first_of("/?"), text.size());
    std::string_view server = text.substr(0, end);
    const auto bracket = server.find(']');  // [::1] holds colons of its own
    const auto colon = server.find(':', bracket == server.npos ? 0 : bracket);
    if (colon != server.npos) {
        url.port = server.substr(colon + 1);
        server = server.substr(0, colon);
    } else {
        url.port = url.secure ? "443" : "80";
    }
    if (server.starts_with('[') && server.ends_with(']')) server = server.substr(1, server.size() - 2);
    url.host = server;
    const auto fits = [](char c) {
        return IsLetterOrDigit(c) || c == '.' || c == '-' || c == '_' || c == ':';
    };
    const auto digit = [](char c) { return c >= '0' && c <= '9'; };
    if (url.host.empty() || !std::all_of(url.host.begin(), url.host.end(), fits) || url.port.empty() ||
        url.port.size() > 5 || !std::all_of(url.port.begin(), url.port.end(), digit))
        throw wrong;

    text.remove_prefix(end);
    if (!text.starts_with('/')) url.target = "/";
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        const bool bad =
            c <= ' ' || c > '~' || std::string_view("\"<>\\^`{|}").find(c) != std::string_view::npos;
        if (bad || (c == '%' && !IsEscape(text, i)))
            AddEscaped(c, url.target);
        else
            url.target += c;
    }
    return url;
}

std::string Url::Server() const {
    return (host.find(':') == host.npos ? host : "[" + host + "]") + ":" + port;
}

bool Url::SameServer(const Url& other) const {
    return secure == other.secure && host == other.host && port == other.port;
}

std::string EscapeUrl(std::string_view value) {
    std::string out;
    for (char c : value) {
        if (IsLetterOrDigit(c) || c == '-' || c == '_' || c == '.' || c == '~')
            out += c;
        else
            AddEscaped(c, out);
    }
    return out;
}

std::string UnescapeUrl(std::string_view text) {
    std::string out;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '%' && IsEscape(text, i)) {
            out += static_cast<char>(HexDigit(text[i + 1]) * 16 + HexDigit(text[i + 2]));
            i += 2;
        } else {
            out += text[i];
        }
    }
    return out;
}

UrlQuery ReadQuery(std::string_view target) {
    UrlQuery query;
    const auto mark = target.find('?');
    std::string text(mark == target.npos ? std::string_view() : target.substr(mark + 1));
    std::replace(text.begin(), text.end(), '+', ' ');
    target = text;
    while (!target.empty()) {
        const auto end = std::min(target.find('&'), target.size());
        const auto pair = target.substr(0, end);
        const auto is = std::min(pair.find('='), pair.size());
        query[UnescapeUrl(pair.substr(0, is))] = UnescapeUrl(pair.substr(std::min(is + 1, pair.size())));
        target.remove_prefix(std::min(end + 1, target.size()));
    }
    return query;
}

}  // namespace engine
