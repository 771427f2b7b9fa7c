// The JSON text of a few messages, and how positions and rotations with extreme numbers are read.
#include <gtest/gtest.h>

#include <glm/gtc/quaternion.hpp>

#include "client/net/protocol/chat_protocol.h"
#include "client/net/protocol/item_protocol.h"
#include "client/net/protocol/raid_protocol.h"
#include "client/net/protocol/room_protocol.h"

using namespace QivServerCommon;
using engine::FromJson;
using engine::ToJson;

namespace {

TEST(Protocol, MessagesHaveTheFieldsThatServersExpect) {
    using namespace LobbyProtocol;
    const auto text = [](const auto& message) { return ToJson(message); };
    EXPECT_EQ(text(ANS_ROOM_LIST()), R"({"RS":0,"RC":0,"RIL":[]})");
    EXPECT_EQ(text(REQ_ROOM_LIST()), R"({"UKey":"","H":0})");
    EXPECT_EQ(text(InventoryItem()), R"({"UID":0,"ID":0,"C":1,"RemainTime":-1,"IA":false,"EH":-1})");
    EXPECT_EQ(text(SYNC_LEAVE_WAITING_ROOM()), R"({"RN":0,"UKey":"","RMU":""})");
    EXPECT_EQ(text(GameProtocol::SYNC_MONSTER_DIE()).substr(0, 8), R"({"UKey":)");
    EXPECT_EQ(text(ChatProtocol::UPDATE_USER_CHAT()), R"({"UKey":"","CT":0,"_msg":"","UN":""})");
}

TEST(Protocol, AMissingRotationIsReadAsNoRotation) {
    EXPECT_EQ(glm::quat(BaseProtocol::float4()), glm::quat(1, 0, 0, 0));
    const glm::quat rotation = glm::angleAxis(0.5f, glm::vec3(0, 1, 0));
    EXPECT_EQ(glm::quat(BaseProtocol::float4(rotation)), rotation);
}

// A malicious client can send them, and physics and rendering have to survive that.
TEST(Protocol, ExtremeNumbersAreClamped) {
    const auto position = FromJson<BaseProtocol::float3>(R"({"x":3e38,"y":-3e38,"z":7})");
    EXPECT_EQ(glm::vec3(position), glm::vec3(1e5f, -1e5f, 7));
    const auto rotation = FromJson<BaseProtocol::float4>(R"({"x":0,"y":3e38,"z":0,"w":0})");
    EXPECT_EQ(glm::quat(rotation), glm::quat(0, 0, 1, 0));
}

}  // namespace
