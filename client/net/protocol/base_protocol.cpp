/*
 * Lists the fields of the structs that travel as JSON, and converts float3 and float4 from and to
 * glm types. Filling a message stores the numbers as given; limits apply when they are converted
 * back to glm, so code that reads x, y, z or w directly gets the raw numbers.
 */
#include "client/net/protocol/base_protocol.h"

#include <cmath>
#include <glm/common.hpp>
#include <glm/gtc/quaternion.hpp>
#include <glm/vec4.hpp>

namespace QivServerCommon::BaseProtocol {

// The second argument is the base struct, or void for none: MailBox lists just its own fields and
// names NoteBox for the rest.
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

// Positions and rotations come from other players' clients and go into physics and rendering. Clamping them
// keeps calculations from ending in infinity or NaN.
constexpr float kLargestCoordinate = 1e5f;

float3::float3(const glm::vec3& vector) : x(vector.x), y(vector.y), z(vector.z) {}

float3::operator glm::vec3() const {
    // Each component is limited by itself, so (3e6, 5, 0) becomes (1e5, 5, 0).
    return glm::clamp(glm::vec3(x, y, z), -kLargestCoordinate, kLargestCoordinate);
}

float4::float4(const glm::quat& rotation) : x(rotation.x), y(rotation.y), z(rotation.z), w(rotation.w) {}

// Returns a unit quaternion whatever the message contains, and no rotation if all components are 0.
float4::operator glm::quat() const {
    constexpr float kShortestLength = 1e-3f, kLengthTolerance = 0.01f;
    // Limiting comes before measuring so that the sum of squares stays at or below about 4e10; a
    // component of 1e20 would overflow a float when squared.
    const glm::vec4 clamped = glm::clamp(glm::vec4(x, y, z, w), -kLargestCoordinate, kLargestCoordinate);
    const float length = glm::length(clamped);
    if (length < kShortestLength) return {1, 0, 0, 0};  // no rotation
    // No component can exceed 1.01 here, so clamping has changed nothing and the received values
    // pass through exactly. The constructor takes w first.
    if (std::abs(length - 1) < kLengthTolerance) return {w, x, y, z};
    return glm::normalize(glm::quat(clamped.w, clamped.x, clamped.y, clamped.z));
}

}  // namespace QivServerCommon::BaseProtocol

namespace QivServerCommon::ServerProtocol {

// These have no base, so unlike the UPDATE_ messages above they carry no UKey.
FIELDS(UPDATE_EMERGENCY_NOTICE, void, UID, M, RT)
FIELDS(UPDATE_CANCLE_EMERGENCY_NOTICE, void)
FIELDS(UPDATE_NOTICE, void, M)
FIELDS(UPDATE_CANCEL_NOTICE, void)

}  // namespace QivServerCommon::ServerProtocol
