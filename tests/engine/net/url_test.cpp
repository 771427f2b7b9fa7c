/*
 * Checks that addresses as people write them are split into host, port and encoded target, and
 * that a query value survives escaping and parsing.
 */
#include "engine/net/url.h"

#include <gtest/gtest.h>

using namespace engine;

namespace {

TEST(Url, AddressesAreParsedAndEncoded) {
    // A `%` before two hexadecimal digits is kept and any other is escaped, so `%20%zz%` becomes
    // `%20%25zz%25`.
    struct {
        const char *text, *host, *port, *target;
    } const cases[] = {
        {"http://a.b/c d?v=1 2/3", "a.b", "80", "/c%20d?v=1%202/3"},
        {"https://a.b:81/%20%zz%", "a.b", "81", "/%20%25zz%25"},
        {"http://[::1]:9?x#y", "::1", "9", "/?x"},
        {"http://a/\r\nHost: b", "a", "80", "/%0D%0AHost:%20b"},
        {"https://a", "a", "443", "/"},
    };
    for (const auto& [text, host, port, target] : cases) {
        const auto url = Url::Parse(text);
        EXPECT_EQ(url.host + " " + url.port + " " + url.target,
                  std::string(host) + " " + port + " " + target);
    }
    EXPECT_EQ(Url::Parse("http://[::1]:9?x").HostAndPort(), "[::1]:9");
    const std::string specialCharacters = "a&b=c d+%\"ü";
    EXPECT_EQ(ParseQuery("/x?k=" + EscapeUrl(specialCharacters) + "&e&=").at("k"), specialCharacters);
}

}  // namespace
