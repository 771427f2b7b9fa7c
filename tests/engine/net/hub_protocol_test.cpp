/*
 * Checks that HubPacket::Parse reads messages, call results and tokens from JSON, and that it
 * throws for malformed or wrongly typed input.
 */
#include "engine/net/hub_protocol.h"

#include <gtest/gtest.h>

using namespace engine;
using Texts = std::vector<std::string>;

namespace {

TEST(HubProtocol, ValidFramesAreParsedAndInvalidOnesRejected) {
    const auto packet = HubPacket::Parse(R"({"C":"7","M":[{"H":"a","M":"b","A":["x",{"y":1}]}],"G":"g"})");
    EXPECT_EQ(packet.messageId + packet.groupsToken, "7g");
    // Strings arrive without their quotes, while other values keep their JSON text: "x" becomes x,
    // and the object stays {"y":1}.
    EXPECT_EQ(packet.events.at(0).message.arguments, (Texts{"x", R"({"y":1})"}));
    EXPECT_EQ(HubPacket::Parse(R"({"I":"3","R":"yes"})").events.at(0).callId, 3u);
    EXPECT_TRUE(HubPacket::Parse("{}").events.empty());
    const std::string withoutHub = R"({"news":1})";
    EXPECT_EQ(HubPacket::Parse("{\"M\":[" + withoutHub + "]}").events.at(0).text, withoutHub);

    // The deep nesting must end in an exception, not in a stack overflow. The valid message
    // precedes faulty ones below, which must make the whole packet fail.
    const std::string deeplyNested = std::string(5000, '['), validMessage = R"({"H":"a","M":"b","A":[]})";
    for (const std::string& invalid :
         {std::string(), std::string("{"), std::string("[]"), std::string("null"), std::string("{\"C\":1}"),
          std::string("{\"M\":{}}"), "{\"M\":[" + validMessage + ",{\"H\":\"a\"}]}",
          "{\"M\":[" + validMessage + ",{\"H\":7}]}", std::string("{\"I\":\"x\"}"), std::string("{\"I\":-1}"),
          "{\"M\":" + deeplyNested, std::string("{}{}"), std::string("{\"C\":\"\xff\"}")})
        EXPECT_ANY_THROW(HubPacket::Parse(invalid)) << invalid.substr(0, 80);
}

}  // namespace
