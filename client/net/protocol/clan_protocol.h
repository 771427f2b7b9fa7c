// The clan hub.
#pragma once

#include "client/net/protocol/base_protocol.h"

namespace QivServerCommon::ClanProtocol {

using namespace BaseProtocol;

struct REQ_LOGIN : REQ_BASE {
    std::string NN;
    HAS_FIELDS(REQ_LOGIN)
};

struct ANS_LOGIN : ANS_BASE {
    HAS_FIELDS(ANS_LOGIN)
};

struct ClanMarkInfo {
    std::uint8_t M = 0, BG = 0, F = 0;
    HAS_FIELDS(ClanMarkInfo)
};

struct ClanCombatResult {
    int CC = 0, WC = 0, LC = 0;
    HAS_FIELDS(ClanCombatResult)
};

struct ClanInfo {
    std::string CU, CN, MN;
    std::uint8_t JT = 0;
    int CR = 0, CP = 0, L = 0, MC = 0, MMC = 0;
    std::string DD, DSC;
    ClanMarkInfo MI;
    ClanCombatResult CCR;
    HAS_FIELDS(ClanInfo)
};

struct ClanMember {
    std::int64_t Idx = 0;
    std::string UKey, NN;
    int P = 0, G = 0;
    std::string JD, VD;
    int CMC = 0, TE = 0;
    HAS_FIELDS(ClanMember)
};

struct REQ_CLAN_INFO : REQ_BASE {
    std::string CU;
    HAS_FIELDS(REQ_CLAN_INFO)
};

struct ANS_CLAN_INFO : ANS_BASE {
    int S = 0;
    ClanInfo ci;
    ClanMember cm;
    HAS_FIELDS(ANS_CLAN_INFO)
};

struct REQ_CLAN_CREATE : REQ_BASE {
    std::string CN, DSC;
    std::uint8_t JT = 0;
    ClanMarkInfo MI;
    HAS_FIELDS(REQ_CLAN_CREATE)
};

struct ANS_CLAN_CREATE : ANS_BASE {
    std::string CU;
    HAS_FIELDS(ANS_CLAN_CREATE)
};

struct REQ_RECOMMEND_CLAN_LIST : REQ_BASE {
    HAS_FIELDS(REQ_RECOMMEND_CLAN_LIST)
};

struct ANS_RECOMMEND_CLAN_LIST : ANS_BASE {
    std::vector<ClanInfo> cl;
    HAS_FIELDS(ANS_RECOMMEND_CLAN_LIST)
};

struct REQ_CLAN_JOIN : REQ_BASE {
    std::string CU;
    HAS_FIELDS(REQ_CLAN_JOIN)
};

struct ANS_CLAN_JOIN : ANS_BASE {
    int JT = -1;
    HAS_FIELDS(ANS_CLAN_JOIN)
};

struct REQ_CLAN_JOIN_CANCEL : REQ_BASE {
    std::string CU;
    HAS_FIELDS(REQ_CLAN_JOIN_CANCEL)
};

struct ANS_CLAN_JOIN_CANCEL : ANS_BASE {
    HAS_FIELDS(ANS_CLAN_JOIN_CANCEL)
};

struct REQ_CLAN_MEMBER_LIST : REQ_BASE {
    int T = 0;
    std::string CU;
    std::int64_t LI = 0;
    HAS_FIELDS(REQ_CLAN_MEMBER_LIST)
};

struct ANS_CLAN_MEMBER_LIST : ANS_BASE {
    std::vector<ClanMember> ml;
    HAS_FIELDS(ANS_CLAN_MEMBER_LIST)
};

struct REQ_CLAN_JOIN_ACCEPT : REQ_BASE {
    std::string CU, MU;
    int T = 0;
    HAS_FIELDS(REQ_CLAN_JOIN_ACCEPT)
};

struct ANS_CLAN_JOIN_ACCEPT : ANS_BASE {
    HAS_FIELDS(ANS_CLAN_JOIN_ACCEPT)
};

struct REQ_CLAN_LEAVE : REQ_BASE {
    std::string CU, MU;
    HAS_FIELDS(REQ_CLAN_LEAVE)
};

struct ANS_CLAN_LEAVE : ANS_BASE {
    HAS_FIELDS(ANS_CLAN_LEAVE)
};

struct REQ_BREAK_CLAN : REQ_BASE {
    std::string CU;
    HAS_FIELDS(REQ_BREAK_CLAN)
};

struct ANS_BREAK_CLAN : ANS_BASE {
    HAS_FIELDS(ANS_BREAK_CLAN)
};

struct REQ_CLAN_SEARCH : REQ_BASE {
    std::uint8_t ST = 0;
    std::string SS;
    HAS_FIELDS(REQ_CLAN_SEARCH)
};

struct ANS_CLAN_SEARCH : ANS_BASE {
    ClanInfo ci;
    HAS_FIELDS(ANS_CLAN_SEARCH)
};

struct REQ_CLAN_CHANGE_CLANMARKINFO : REQ_BASE {
    ClanMarkInfo cmi;
    HAS_FIELDS(REQ_CLAN_CHANGE_CLANMARKINFO)
};

struct ANS_CLAN_CHANGE_CLANMARKINFO : ANS_BASE {
    HAS_FIELDS(ANS_CLAN_CHANGE_CLANMARKINFO)
};

struct REQ_CLAN_CHANGE_MEMBER_GRADE : REQ_BASE {
    std::string MU;
    std::uint8_t MG = 0;
    std::string CU;
    HAS_FIELDS(REQ_CLAN_CHANGE_MEMBER_GRADE)
};

struct ANS_CLAN_CHANGE_MEMBER_GRADE : ANS_BASE {
    HAS_FIELDS(ANS_CLAN_CHANGE_MEMBER_GRADE)
};

struct REQ_CLAN_FIND_MEMBER : REQ_BASE {
    std::string CU, NN;
    HAS_FIELDS(REQ_CLAN_FIND_MEMBER)
};

struct ANS_CLAN_FIND_MEMBER : ANS_BASE {
    ClanMember mu;
    HAS_FIELDS(ANS_CLAN_FIND_MEMBER)
};

}  // namespace QivServerCommon::ClanProtocol
