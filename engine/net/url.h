// Addresses of the web and what may stand in them.
#pragma once

#include <map>
#include <string>
#include <string_view>

namespace engine {

struct Url {
    bool secure = false;
    std::string host;  // of IPv6 without its brackets
    std::string port;
    std::string target = {};  // path and query, with nothing in it that may not be there

    // Throws std::invalid_argument for what is no http or https address.
    static Url Read(std::string_view text);

    bool SameServer(const Url& other) const;
    std::string Server() const;  // "host:port", as it stands in an address
};

using UrlQuery = std::map<std::string, std::string>;

std::string EscapeUrl(std::string_view value);  // so that it can stand in a query
std::string UnescapeUrl(std::string_view text);
UrlQuery ReadQuery(std::string_view target);  // what follows the "?"

}  // namespace engine
