// Web addresses: their parts, and the percent-encoding of characters that aren't allowed in them.
#pragma once

#include <map>
#include <string>
#include <string_view>

namespace engine {

struct Url {
    bool isSecure = false;  // https instead of http
    std::string host;       // an IPv6 address has no brackets here
    std::string port;
    std::string target = {};  // path and query, encoded so that they can stand in an HTTP request

    // Throws std::invalid_argument if the text is no http or https address.
    static Url Parse(std::string_view text);

    bool HasSameServer(const Url& other) const;
    std::string HostAndPort() const;  // "example.com:80", or "[::1]:80"
};

using UrlQuery = std::map<std::string, std::string>;  // values by name, both decoded

std::string EscapeUrl(std::string_view value);  // encodes a name or a value for a query
std::string UnescapeUrl(std::string_view text);
UrlQuery ParseQuery(std::string_view pathAndQuery);  // reads what follows the "?"

}  // namespace engine
