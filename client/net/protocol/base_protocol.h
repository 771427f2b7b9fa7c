// What all protocols share: the bases of every message, and records that several carry.
#pragma once

#include <cstdint>
#include <glm/fwd.hpp>
#include <string>
#include <vector>

#include "engine/core/fields.h"

namespace QivServerCommon::BaseProtocol {

// ---- every message starts from one of these ----

// What the client asks; the server answers with the ANS_ of that name.
struct REQ_BASE {
    std::string UKey;  // the sender's account; the hub layer fills it in
    int H = 0;
    HAS_FIELDS(REQ_BASE)
};

struct ANS_BASE {
    int RS = 0;  // an eReturnType, 0 is success
    HAS_FIELDS(ANS_BASE)
};

// What the server tells without being asked.
struct SYNC_BASE {
    HAS_FIELDS(SYNC_BASE)
};

// What the client tells without wanting an answer.
struct UPDATE_BASE {
    std::string UKey;  // the sender's account; the hub layer fills it in
    HAS_FIELDS(UPDATE_BASE)
};

// ---- records ----

struct RoomRuleOption {
    int GK = 0;            // kills to win
    int GT = 0;            // seconds
    std::int16_t GRW = 0;  // rounds to win
    bool TB = false, TC = false;
    bool SPW = false;       // one kind of weapon only
    std::uint8_t SPWT = 0;  // and which
    std::uint8_t D = 0;     // difficulty
    HAS_FIELDS(RoomRuleOption)
};

struct GameInfo {
    int LBP = 0;            // the bag chosen last
    int K = 0;              // kills
    int D = 0;              // deaths
    int A = 0;              // assists
    std::int64_t CUID = 0;  // the character chosen last
    int INM = 0;            // 1: there is new mail
    std::string CU;         // the clan's key
    HAS_FIELDS(GameInfo)
};

enum UserLocation : int { Lobby = 0, Room = 1 };

struct QivUserInfo {
    std::string UKey, FBI;
    std::string NN;  // nickname
    std::int16_t LC = 0;
    int GP = 0, CP = 0;
    HAS_FIELDS(QivUserInfo)
};

struct USER_PROFILE {
    std::string UKey;
    std::string NN;       // nickname
    std::string CN;       // clan name
    std::uint8_t CM = 0;  // clan mark
    std::vector<int> userbaselog = std::vector<int>(24);
    std::vector<int> userweaponlog = std::vector<int>(15);
    HAS_FIELDS(USER_PROFILE)
};

struct NoteBox {
    int UID = 0;
    std::string SN;   // who sent it
    std::string DES;  // the text
    std::string RD;   // when it came
    HAS_FIELDS(NoteBox)
};

struct MailBox : NoteBox {
    int ID = 0;           // the item attached, 0 is none
    int C = 0;            // how many
    int IEH = 0;          // for how many hours, -1 is for good
    int ERT = 0;          // seconds until the mail goes
    std::uint8_t IT = 0;  // 1: taken
    std::string TT;       // title
    HAS_FIELDS(MailBox)
};

struct MissionData {
    int ID = 0;
    int V = 0;        // how far it is
    bool IC = false;  // whether it is complete
    HAS_FIELDS(MissionData)
};

struct BagPackItem {
    int Idx = 0;
    std::vector<std::int64_t> UID = std::vector<std::int64_t>(9);  // the items of one bag, by slot
    HAS_FIELDS(BagPackItem)
};

// The options that the server keeps. Levels run from 0, high; volumes and sensitivities are percentages.
struct OptionData {
    std::uint8_t GQ = 0;    // picture quality
    std::uint8_t BM = 0;    // bullet marks; 255: nothing was saved yet
    std::uint8_t FE = 0;    // muzzle flash
    std::uint8_t BT = 0;    // bullet trails
    std::uint8_t GBGM = 0;  // music
    std::uint8_t GS = 0;    // sounds
    std::uint8_t BMS = 0;   // turning
    std::uint8_t AMS = 0;   // turning while aiming
    HAS_FIELDS(OptionData)
};

struct EquipWeaponInfo {
    int ES = 0;   // slot
    int WID = 0;  // weapon
    int CMA = 0;  // bullets beside the magazine
    int MG = 0;   // bullets in the magazine
    HAS_FIELDS(EquipWeaponInfo)
};

struct EventContent {
    std::uint8_t Key = 0;
    int Value = 0;
    HAS_FIELDS(EventContent)
};

struct EventInfo {
    std::string ID;
    std::uint8_t T = 0;   // kind
    std::int64_t TS = 0;  // begins
    std::int64_t TE = 0;  // ends
    std::vector<EventContent> contents;
    HAS_FIELDS(EventInfo)
};

// A place or direction.
struct float3 {
    float x = 0, y = 0, z = 0;

    float3() = default;
    float3(const glm::vec3& vector);
    operator glm::vec3() const;

    HAS_FIELDS(float3)
};

struct stPlayerPos {
    float3 pos, vel;
    HAS_FIELDS(stPlayerPos)
};

// A rotation. All zeros, as a sender leaves it that sets none, reads as no rotation.
struct float4 {
    float x = 0, y = 0, z = 0, w = 0;

    float4() = default;
    float4(const glm::quat& rotation);
    operator glm::quat() const;

    HAS_FIELDS(float4)
};

// ---- messages of several hubs ----

struct SYNC_MISSION_DATA : SYNC_BASE {
    std::vector<MissionData> MD;
    HAS_FIELDS(SYNC_MISSION_DATA)
};

struct UPDATE_MISSION_DATA : UPDATE_BASE {
    std::vector<MissionData> MD;
    HAS_FIELDS(UPDATE_MISSION_DATA)
};

struct UPDATE_CLIENT_LOG : UPDATE_BASE {
    std::string A, D;
    HAS_FIELDS(UPDATE_CLIENT_LOG)
};

struct UPDATE_GAME_OPTION : UPDATE_BASE {
    OptionData OD;
    HAS_FIELDS(UPDATE_GAME_OPTION)
};

struct UPDATE_APP_BACKGROUND_NOTIFY : UPDATE_BASE {
    bool IsBG = false;
    HAS_FIELDS(UPDATE_APP_BACKGROUND_NOTIFY)
};

struct SYNC_PING : SYNC_BASE {
    std::int64_t T = 0;
    HAS_FIELDS(SYNC_PING)
};

struct UPDATE_PONG : UPDATE_BASE {
    std::int64_t T = 0;
    HAS_FIELDS(UPDATE_PONG)
};

struct SYNC_NOTICE : SYNC_BASE {
    std::int64_t NID = 0;
    int NT = 0;
    std::string M;
    int I = 0, ClosingRemain = 0, PlayCnt = 0;
    HAS_FIELDS(SYNC_NOTICE)
};

}  // namespace QivServerCommon::BaseProtocol

// Notices that operators send through the servers; the client knows their form only.
namespace QivServerCommon::ServerProtocol {

struct UPDATE_EMERGENCY_NOTICE {
    int UID = 0;
    std::string M;
    int RT = 0;
    HAS_FIELDS(UPDATE_EMERGENCY_NOTICE)
};

struct UPDATE_CANCLE_EMERGENCY_NOTICE {
    HAS_FIELDS(UPDATE_CANCLE_EMERGENCY_NOTICE)
};

struct UPDATE_NOTICE {
    std::string M;
    HAS_FIELDS(UPDATE_NOTICE)
};

struct UPDATE_CANCEL_NOTICE {
    HAS_FIELDS(UPDATE_CANCEL_NOTICE)
};

}  // namespace QivServerCommon::ServerProtocol
