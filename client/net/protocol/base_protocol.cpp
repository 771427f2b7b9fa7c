#include "client/net/protocol/base_protocol.h"

#include <cmath>
#include <glm/common.hpp>
#include <glm/gtc/quaternion.hpp>
#include <glm/vec4.hpp>

namespace QivServerCommon::BaseProtocol {

FIELDS(REQ_BASE, void, UKey, H)
FIELDS(ANS_BASE, void, RS)
FIELDS(SYNC_BASE, void)
FIELDS(UPDATE_BASE, void, UKey)
FIELDS(RoomRuleOption, void, GK, GT, GRW, TB, TC, SPW, SPWT, D)
FIELDS(GameInfo, void, LBP, K, D, A, CUID, INM, CU)
FIELDS(QivUserInfo, void, UKey, FBI, NN, LC, GP, CP)
FIELDS(USER_PROFILE, void, UKey, NN, CN, CM, userbaselog, userweaponlog)
FIELDS(NoteBox, void, UID, SN, DES, RD)
FIELDS(MailBox, NoteBox, ID, C, IEH, ERT, IT, TT)
FIELDS(MissionData, void, ID, V, IC)
FIELDS(BagPackItem, void, Idx, UID)
FIELDS(OptionData, void, GQ, BM, FE, BT, GBGM, GS, BMS, AMS)
FIELDS(EquipWeaponInfo, void, ES, WID, CMA, MG)
FIELDS(EventContent, void, Key, Value)
FIELDS(EventInfo, void, ID, T, TS, TE, contents)
FIELDS(float3, void, x, y, z)
FIELDS(stPlayerPos, void, pos, vel)
FIELDS(float4, void, x, y, z, w)
FIELDS(SYNC_MISSION_DATA, SYNC_BASE, MD)
FIELDS(UPDATE_MISSION_DATA, UPDATE_BASE, MD)
FIELDS(UPDATE_CLIENT_LOG, UPDATE_BASE, A, D)
FIELDS(UPDATE_GAME_OPTION, UPDATE_BASE, OD)
FIELDS(UPDATE_APP_BACKGROUND_NOTIFY, UPDATE_BASE, IsBG)
FIELDS(SYNC_PING, SYNC_BASE, T)
FIELDS(UPDATE_PONG, UPDATE_BASE, T)
FIELDS(SYNC_NOTICE, SYNC_BASE, NID, NT, M, I, ClosingRemain, PlayCnt)

// What another client has said goes into physics and drawing: no number may be so wild that they end in none.
constexpr float kFarthest = 1e5f;

float3::float3(const glm::vec3& vector) : x(vector.x), y(vector.y), z(vector.z) {}
float3::operator glm::vec3() const { return glm::clamp(glm::vec3(x, y, z), -kFarthest, kFarthest); }

float4::float4(const glm::quat& rotation) : x(rotation.x), y(rotation.y), z(rotation.z), w(rotation.w) {}
float4::operator glm::quat() const {
    const glm::vec4 parts = glm::clamp(glm::vec4(x, y, z, w), -kFarthest, kFarthest);
    const float length = glm::length(parts);
    if (length < 1e-3f) return {1, 0, 0, 0};
    const bool isRotation = std::abs(length - 1) < 0.01f;  // others are brought into shape
    return isRotation ? glm::quat(w, x, y, z) : glm::normalize(glm::quat(parts.w, parts.x, parts.y, parts.z));
}

}  // namespace QivServerCommon::BaseProtocol

namespace QivServerCommon::ServerProtocol {

FIELDS(UPDATE_EMERGENCY_NOTICE, void, UID, M, RT)
FIELDS(UPDATE_CANCLE_EMERGENCY_NOTICE, void)
FIELDS(UPDATE_NOTICE, void, M)
FIELDS(UPDATE_CANCEL_NOTICE, void)

}  // namespace QivServerCommon::ServerProtocol
