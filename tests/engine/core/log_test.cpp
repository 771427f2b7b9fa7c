#include "engine/core/log.h"

#include <gtest/gtest.h>

using namespace engine;

namespace {

TEST(Log, SecretsAreMasked) {
    const std::pair<std::string, std::string> cases[] = {
        {R"({"RS":0,"UKey":"a1","NN":"Anna","XjToken": "x\"y","PW":""})",
         R"({"RS":0,"UKey":"***","NN":"Anna","XjToken": "***","PW":""})"},
        {R"(["{\"HashKey\":\"h\",\"RS\":1}"])", R"(["{\"HashKey\":\"***\",\"RS\":1}"])"},
        {"http://host/hub?ukey=a1&nick=Anna&access_token=t",
         "http://host/hub?ukey=***&nick=Anna&access_token=***"},
        {"_3rdPlayer is null. UKey:a1 Nick:Anna", "_3rdPlayer is null. UKey:*** Nick:Anna"},
        {"UDID = 'no end", "UDID = '***"},
        {"no field key: Sprite", "no field key: Sprite"},
        {"no item with UID : 7", "no item with UID : 7"},
        {"token data is invalid.", "token data is invalid."}};
    for (const auto& [line, masked] : cases) EXPECT_EQ(MaskSecrets(line), masked);
}

}  // namespace
