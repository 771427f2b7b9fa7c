// Messages about the bomb of a match: carrying, planting and defusing it.
#pragma once

#include "client/net/protocol/drop_item.h"

namespace QivServerCommon::GameProtocol {

using namespace BaseProtocol;

// The player starts to plant the bomb.
struct UPDATE_START_SETUP_C4 : UPDATE_BASE {
    int SI = 0;  // bomb site, an eBombSite
    float3 Pos;  // position of the bomb
    float3 Rot;  // rotation of the bomb
    HAS_FIELDS(UPDATE_START_SETUP_C4)

    int BombSite() const { return SI; }
    void SetBombSite(int site) { SI = site; }
};

struct SYNC_START_SETUP_C4 : SYNC_BASE {
    std::int16_t CI = 0;  // the player's index in the match
    int SI = 0;           // bomb site, an eBombSite
    float ST = 0;         // seconds that planting takes
    HAS_FIELDS(SYNC_START_SETUP_C4)

    void SetPlayerIndex(int index) { CI = static_cast<std::int16_t>(index); }
    void SetBombSite(int site) { SI = site; }
    void SetPlantTime(double seconds) { ST = static_cast<float>(seconds); }
};

// The player stops planting the bomb.
struct UPDATE_CANCEL_SETUP_C4 : UPDATE_BASE {
    int SI = 0;  // bomb site, an eBombSite
    HAS_FIELDS(UPDATE_CANCEL_SETUP_C4)

    void SetBombSite(int site) { SI = site; }
};

// The player has planted the bomb.
struct UPDATE_FINISH_SETUP_C4 : UPDATE_BASE {
    int SI = 0;  // bomb site, an eBombSite
    float3 Pos;  // position of the bomb
    float3 Rot;  // rotation of the bomb
    HAS_FIELDS(UPDATE_FINISH_SETUP_C4)

    int BombSite() const { return SI; }
    void SetBombSite(int site) { SI = site; }
};

struct SYNC_FINISH_SETUP_C4 : SYNC_BASE {
    std::int16_t CI = 0;  // the player's index in the match
    int SI = 0;           // bomb site, an eBombSite
    float bombTime = 0;   // seconds until the bomb explodes
    float3 Pos;           // position of the bomb
    float3 Rot;           // rotation of the bomb
    HAS_FIELDS(SYNC_FINISH_SETUP_C4)

    int BombSite() const { return SI; }
    void SetPlayerIndex(int index) { CI = static_cast<std::int16_t>(index); }
    void SetBombSite(int site) { SI = site; }
};

// The player starts to defuse the bomb.
struct UPDATE_START_DEFUSE_C4 : UPDATE_BASE {
    int SI = 0;  // bomb site, an eBombSite
    HAS_FIELDS(UPDATE_START_DEFUSE_C4)

    int BombSite() const { return SI; }
    void SetBombSite(int site) { SI = site; }
};

struct SYNC_START_DEFUSE_C4 : SYNC_BASE {
    std::int16_t CI = 0;   // the player's index in the match
    int SI = 0;            // bomb site, an eBombSite
    float defuseTime = 0;  // seconds that defusing takes
    HAS_FIELDS(SYNC_START_DEFUSE_C4)

    void SetPlayerIndex(int index) { CI = static_cast<std::int16_t>(index); }
    void SetBombSite(int site) { SI = site; }
};

// The player stops defusing the bomb.
struct UPDATE_CANCEL_DEFUSE_C4 : UPDATE_BASE {
    int SI = 0;  // bomb site, an eBombSite
    HAS_FIELDS(UPDATE_CANCEL_DEFUSE_C4)

    void SetBombSite(int site) { SI = site; }
};

struct SYNC_CANCEL_DEFUSE_C4 : SYNC_BASE {
    HAS_FIELDS(SYNC_CANCEL_DEFUSE_C4)
};

// The player has defused the bomb.
struct UPDATE_FINISH_DEFUSE_C4 : UPDATE_BASE {
    int SI = 0;  // bomb site, an eBombSite
    HAS_FIELDS(UPDATE_FINISH_DEFUSE_C4)

    int BombSite() const { return SI; }
    void SetBombSite(int site) { SI = site; }
};

struct SYNC_FINISH_DEFUSE_C4 : SYNC_BASE {
    std::int16_t CI = 0;  // the player's index in the match
    int SI = 0;           // bomb site, an eBombSite
    HAS_FIELDS(SYNC_FINISH_DEFUSE_C4)

    void SetPlayerIndex(int index) { CI = static_cast<std::int16_t>(index); }
    void SetBombSite(int site) { SI = site; }
};

// The player picks up the bomb.
struct UPDATE_GET_DROP_C4 : UPDATE_BASE {
    HAS_FIELDS(UPDATE_GET_DROP_C4)
};

// A player carries the bomb now.
struct SYNC_GET_DROP_C4 : SYNC_BASE {
    std::int16_t CI = 0;  // the player's index in the match
    HAS_FIELDS(SYNC_GET_DROP_C4)

    int CarrierIndex() const { return CI; }
    void SetCarrierIndex(int index) { CI = static_cast<std::int16_t>(index); }
};

// A defender has seen the planted bomb, so that the whole team sees its marker.
struct UPDATE_FIND_OUT_C4 : UPDATE_BASE {
    int SI = 0;  // bomb site, an eBombSite
    float3 Pos;  // position of the bomb
    float3 Rot;  // rotation of the bomb
    HAS_FIELDS(UPDATE_FIND_OUT_C4)

    int BombSite() const { return SI; }
    void SetBombSite(int site) { SI = site; }
};

struct SYNC_FIND_OUT_C4 : SYNC_BASE {
    std::int16_t CI = 0;  // the player's index in the match
    int SI = 0;           // bomb site, an eBombSite
    float3 Pos;           // position of the bomb
    float3 Rot;           // rotation of the bomb
    HAS_FIELDS(SYNC_FIND_OUT_C4)

    void SetPlayerIndex(int index) { CI = static_cast<std::int16_t>(index); }
    void SetBombSite(int site) { SI = site; }
};

// The bomb's state, for a player who joins the match late.
struct SYNC_BLASTING_MODE_STATE_INFO {
    int RBT = 0;            // seconds until the bomb explodes, 0 if it isn't planted
    std::uint8_t BS = 0;    // where the bomb is planted, an eBombSite
    std::int16_t HBCI = 0;  // index of the player who carries the bomb, -1 for nobody
    float PX = 0;           // the bomb's position, unless a player carries it
    float PY = 0;
    float PZ = 0;
    bool FO = false;  // the defenders have found the planted bomb
    HAS_FIELDS(SYNC_BLASTING_MODE_STATE_INFO)

    int SecondsUntilExplosion() const { return RBT; }
    int BombSite() const { return BS; }
    int CarrierIndex() const { return HBCI; }
    glm::vec3 Position() const { return {PX, PY, PZ}; }
    bool IsDiscovered() const { return FO; }
    void SetSecondsUntilExplosion(int seconds) { RBT = seconds; }
    void SetBombSite(int site) { BS = static_cast<std::uint8_t>(site); }
    void SetCarrierIndex(int index) { HBCI = static_cast<std::int16_t>(index); }
    void SetPosition(const glm::vec3& position) {
        PX = position.x;
        PY = position.y;
        PZ = position.z;
    }
    void SetDiscovered(bool isDiscovered) { FO = isDiscovered; }
};

// The player drops the bomb.
struct UPDATE_DROP_C4_POS : UPDATE_BASE {
    std::int16_t CI = 0;  // the player's index in the match
    InGamePos Pos;        // where the bomb starts to fall, and its velocity
    HAS_FIELDS(UPDATE_DROP_C4_POS)

    void SetPlayerIndex(int index) { CI = static_cast<std::int16_t>(index); }
};

struct SYNC_DROP_C4_POS : SYNC_BASE {
    std::int16_t CI = 0;  // the player's index in the match
    InGamePos Pos;        // where the bomb starts to fall, and its velocity
    HAS_FIELDS(SYNC_DROP_C4_POS)

    int PlayerIndex() const { return CI; }
    void SetPlayerIndex(int index) { CI = static_cast<std::int16_t>(index); }
};

}  // namespace QivServerCommon::GameProtocol
