// Messages of the clan hub.
#pragma once

#include "client/net/protocol/base_protocol.h"

namespace QivServerCommon::ClanProtocol {

using namespace BaseProtocol;

// The client enters the clan server.
struct REQ_LOGIN : REQ_BASE {
    std::string NN;  // nickname
    HAS_FIELDS(REQ_LOGIN)

    const std::string& Nickname() const { return NN; }
    void SetNickname(const std::string& nickname) { NN = nickname; }
};

struct ANS_LOGIN : ANS_BASE {
    HAS_FIELDS(ANS_LOGIN)
};

// The clan's mark: three images on top of each other, by their numbers.
struct ClanMarkInfo {
    std::uint8_t M = 0;   // symbol
    std::uint8_t BG = 0;  // background
    std::uint8_t F = 0;   // frame
    HAS_FIELDS(ClanMarkInfo)

    std::uint8_t Symbol() const { return M; }
    std::uint8_t Background() const { return BG; }
    std::uint8_t Frame() const { return F; }
    std::uint8_t& Symbol() { return M; }
    std::uint8_t& Background() { return BG; }
    std::uint8_t& Frame() { return F; }
};

// The clan's matches.
struct ClanCombatResult {
    int CC = 0;  // number of matches
    int WC = 0;  // won matches
    int LC = 0;  // lost matches
    HAS_FIELDS(ClanCombatResult)

    int MatchCount() const { return CC; }
    int Wins() const { return WC; }
    int Losses() const { return LC; }
};

// A clan as other players see it.
struct ClanInfo {
    std::string CU;        // key of the clan
    std::string CN;        // name of the clan
    std::string MN;        // nickname of the leader
    std::uint8_t JT = 0;   // how players join, an eClanJoinType
    int CR = 0;            // rank among all clans
    int CP = 0;            // points
    int L = 0;             // level
    int MC = 0;            // number of members
    int MMC = 0;           // number of members that fit
    std::string DD;        // day on which the clan was founded
    std::string DSC;       // description
    ClanMarkInfo MI;       // mark
    ClanCombatResult CCR;  // matches
    HAS_FIELDS(ClanInfo)

    const std::string& Key() const { return CU; }
    const std::string& Name() const { return CN; }
    const std::string& LeaderName() const { return MN; }
    int JoinType() const { return JT; }
    int Rank() const { return CR; }
    int Points() const { return CP; }
    int Level() const { return L; }
    int MemberCount() const { return MC; }
    int MaxMembers() const { return MMC; }
    const std::string& FoundingDay() const { return DD; }
    const std::string& Description() const { return DSC; }
    const ClanMarkInfo& Mark() const { return MI; }
    const ClanCombatResult& Matches() const { return CCR; }

    void SetKey(std::string key) { CU = std::move(key); }
    void SetName(std::string name) { CN = std::move(name); }
    void SetLeaderName(std::string name) { MN = std::move(name); }
    void SetJoinType(std::uint8_t type) { JT = type; }
    void SetRank(int rank) { CR = rank; }
    void SetPoints(int points) { CP = points; }
    void SetLevel(int level) { L = level; }
    void SetMemberCount(int count) { MC = count; }
    void SetMaxMembers(int maxMembers) { MMC = maxMembers; }
    void SetFoundingDay(std::string day) { DD = std::move(day); }
    void SetDescription(std::string description) { DSC = std::move(description); }
    void SetMark(const ClanMarkInfo& mark) { MI = mark; }
    void SetMatches(int wins, int losses) { CCR = {.CC = wins + losses, .WC = wins, .LC = losses}; }
};

// A member of a clan, or a player who wants to become one.
struct ClanMember {
    std::int64_t Idx = 0;  // number in the server's list, from which the client fetches the next members
    std::string UKey;      // the player's key
    std::string NN;        // nickname
    int P = 0;             // the player's total experience, the same number as in TE
    int G = 0;             // grade, an eClanMemberGrade
    std::string JD;        // day on which the player joined, or asked to join
    std::string VD;        // day on which the player was online last
    int CMC = 0;           // matches played as a member
    int TE = 0;            // total experience
    HAS_FIELDS(ClanMember)

    std::int64_t ListNumber() const { return Idx; }
    const std::string& PlayerKey() const { return UKey; }
    const std::string& Nickname() const { return NN; }
    int Experience() const { return P; }
    int Grade() const { return G; }
    const std::string& JoinDay() const { return JD; }
    const std::string& LastVisitDay() const { return VD; }
    int MatchCount() const { return CMC; }

    void SetListNumber(std::int64_t number) { Idx = number; }
    void SetPlayerKey(std::string key) { UKey = std::move(key); }
    void SetNickname(const std::string& nickname) { NN = nickname; }
    void SetExperience(int experience) { P = TE = experience; }
    void SetGrade(int grade) { G = grade; }
    void SetJoinDay(std::string day) { JD = std::move(day); }
    void SetLastVisitDay(std::string day) { VD = std::move(day); }
    void SetMatchCount(int count) { CMC = count; }
};

// The client asks for a clan and for the player's membership in it.
struct REQ_CLAN_INFO : REQ_BASE {
    std::string CU;  // key of the clan
    HAS_FIELDS(REQ_CLAN_INFO)

    void SetClanKey(const std::string& key) { CU = key; }
};

struct ANS_CLAN_INFO : ANS_BASE {
    int S = 0;      // the player's membership, an eClanJoinStatus
    ClanInfo ci;    // the clan
    ClanMember cm;  // the player as a member
    HAS_FIELDS(ANS_CLAN_INFO)

    int JoinStatus() const { return S; }
    const ClanInfo& Clan() const { return ci; }
    const ClanMember& Member() const { return cm; }
    void SetJoinStatus(int status) { S = status; }
    void SetClan(ClanInfo clan) { ci = std::move(clan); }
    void SetMember(ClanMember member) { cm = std::move(member); }
};

// The player founds a clan.
struct REQ_CLAN_CREATE : REQ_BASE {
    std::string CN;       // name
    std::string DSC;      // description
    std::uint8_t JT = 0;  // how players join, an eClanJoinType
    ClanMarkInfo MI;      // mark
    HAS_FIELDS(REQ_CLAN_CREATE)

    const std::string& Name() const { return CN; }
    const std::string& Description() const { return DSC; }
    int JoinType() const { return JT; }
    const ClanMarkInfo& Mark() const { return MI; }

    void SetClan(const ClanInfo& clan) {
        CN = clan.CN;
        DSC = clan.DSC;
        JT = clan.JT;
        MI = clan.MI;
    }
};

struct ANS_CLAN_CREATE : ANS_BASE {
    std::string CU;  // key of the new clan
    HAS_FIELDS(ANS_CLAN_CREATE)

    const std::string& ClanKey() const { return CU; }
    void SetClanKey(std::string key) { CU = std::move(key); }
};

// The client asks for clans that have room for new members.
struct REQ_RECOMMEND_CLAN_LIST : REQ_BASE {
    HAS_FIELDS(REQ_RECOMMEND_CLAN_LIST)
};

struct ANS_RECOMMEND_CLAN_LIST : ANS_BASE {
    std::vector<ClanInfo> cl;  // the clans
    HAS_FIELDS(ANS_RECOMMEND_CLAN_LIST)

    const std::vector<ClanInfo>& Clans() const { return cl; }
    void SetClans(std::vector<ClanInfo> clans) { cl = std::move(clans); }
};

// The player joins a clan, or asks to do so.
struct REQ_CLAN_JOIN : REQ_BASE {
    std::string CU;  // key of the clan
    HAS_FIELDS(REQ_CLAN_JOIN)

    const std::string& ClanKey() const { return CU; }
    void SetClanKey(const std::string& key) { CU = key; }
};

struct ANS_CLAN_JOIN : ANS_BASE {
    int JT = -1;  // eClanJoinType: whether the player is in the clan now, or has to wait
    HAS_FIELDS(ANS_CLAN_JOIN)

    int JoinType() const { return JT; }
    void SetJoinType(int type) { JT = type; }
};

// The player no longer wants to join the clan.
struct REQ_CLAN_JOIN_CANCEL : REQ_BASE {
    std::string CU;  // key of the clan
    HAS_FIELDS(REQ_CLAN_JOIN_CANCEL)
};

struct ANS_CLAN_JOIN_CANCEL : ANS_BASE {
    HAS_FIELDS(ANS_CLAN_JOIN_CANCEL)
};

// The client asks for the next members, or for the players who want to join.
struct REQ_CLAN_MEMBER_LIST : REQ_BASE {
    int T = 0;            // 1: members, 0: players who want to join
    std::string CU;       // key of the clan
    std::int64_t LI = 0;  // ClanMember::Idx of the last player that the client has received
    HAS_FIELDS(REQ_CLAN_MEMBER_LIST)

    int ListType() const { return T; }
    std::int64_t LastListNumber() const { return LI; }
    void SetListType(int type) { T = type; }
    void SetClanKey(const std::string& key) { CU = key; }
    void SetLastListNumber(std::int64_t number) { LI = number; }
};

struct ANS_CLAN_MEMBER_LIST : ANS_BASE {
    std::vector<ClanMember> ml;  // the players
    HAS_FIELDS(ANS_CLAN_MEMBER_LIST)

    const std::vector<ClanMember>& Members() const { return ml; }
    void SetMembers(std::vector<ClanMember> members) { ml = std::move(members); }
};

// The clan accepts or declines a player who wants to join.
struct REQ_CLAN_JOIN_ACCEPT : REQ_BASE {
    std::string CU;  // key of the clan
    std::string MU;  // key of the player
    int T = 0;       // 1 to accept, 0 to decline
    HAS_FIELDS(REQ_CLAN_JOIN_ACCEPT)

    void SetDecision(const std::string& clanKey, const std::string& playerKey, bool accepts) {
        CU = clanKey;
        MU = playerKey;
        T = accepts;
    }
    const std::string& PlayerKey() const { return MU; }
    bool IsAccepted() const { return T != 0; }
};

struct ANS_CLAN_JOIN_ACCEPT : ANS_BASE {
    HAS_FIELDS(ANS_CLAN_JOIN_ACCEPT)
};

// The player leaves the clan, or expels a member.
struct REQ_CLAN_LEAVE : REQ_BASE {
    std::string CU;  // key of the clan
    std::string MU;  // key of the player who leaves
    HAS_FIELDS(REQ_CLAN_LEAVE)

    void SetMember(const std::string& clanKey, const std::string& playerKey) {
        CU = clanKey;
        MU = playerKey;
    }
    const std::string& PlayerKey() const { return MU; }
};

struct ANS_CLAN_LEAVE : ANS_BASE {
    HAS_FIELDS(ANS_CLAN_LEAVE)
};

// The player dissolves the clan.
struct REQ_BREAK_CLAN : REQ_BASE {
    std::string CU;  // key of the clan
    HAS_FIELDS(REQ_BREAK_CLAN)

    void SetClanKey(const std::string& key) { CU = key; }
};

struct ANS_BREAK_CLAN : ANS_BASE {
    HAS_FIELDS(ANS_BREAK_CLAN)
};

// The player searches for a clan.
struct REQ_CLAN_SEARCH : REQ_BASE {
    std::uint8_t ST = 0;  // what is searched, an eClanSearchType
    std::string SS;       // name of the clan, or of its leader
    HAS_FIELDS(REQ_CLAN_SEARCH)

    int SearchType() const { return ST; }
    const std::string& SearchText() const { return SS; }
    void SetSearchType(std::uint8_t type) { ST = type; }
    void SetSearchText(const std::string& text) { SS = text; }
};

struct ANS_CLAN_SEARCH : ANS_BASE {
    ClanInfo ci;  // the clan
    HAS_FIELDS(ANS_CLAN_SEARCH)

    const ClanInfo& Clan() const { return ci; }
    void SetClan(const ClanInfo& clan) { ci = clan; }
};

// This message is unused, and only kept because the protocol has it.
struct REQ_CLAN_CHANGE_CLANMARKINFO : REQ_BASE {
    ClanMarkInfo cmi;
    HAS_FIELDS(REQ_CLAN_CHANGE_CLANMARKINFO)
};

// This message is unused, and only kept because the protocol has it.
struct ANS_CLAN_CHANGE_CLANMARKINFO : ANS_BASE {
    HAS_FIELDS(ANS_CLAN_CHANGE_CLANMARKINFO)
};

// The player promotes or demotes a member.
struct REQ_CLAN_CHANGE_MEMBER_GRADE : REQ_BASE {
    std::string MU;       // key of the member
    std::uint8_t MG = 0;  // new grade, an eClanMemberGrade
    std::string CU;       // key of the clan
    HAS_FIELDS(REQ_CLAN_CHANGE_MEMBER_GRADE)

    const std::string& MemberKey() const { return MU; }
    int Grade() const { return MG; }
    void SetMemberKey(const std::string& key) { MU = key; }
    void SetGrade(std::uint8_t grade) { MG = grade; }
    void SetClanKey(const std::string& key) { CU = key; }
};

struct ANS_CLAN_CHANGE_MEMBER_GRADE : ANS_BASE {
    HAS_FIELDS(ANS_CLAN_CHANGE_MEMBER_GRADE)
};

// The player searches for a member of the clan by name.
struct REQ_CLAN_FIND_MEMBER : REQ_BASE {
    std::string CU;  // key of the clan
    std::string NN;  // nickname
    HAS_FIELDS(REQ_CLAN_FIND_MEMBER)

    const std::string& Nickname() const { return NN; }
    void SetClanKey(const std::string& key) { CU = key; }
    void SetNickname(const std::string& nickname) { NN = nickname; }
};

struct ANS_CLAN_FIND_MEMBER : ANS_BASE {
    ClanMember mu;  // the member
    HAS_FIELDS(ANS_CLAN_FIND_MEMBER)

    const ClanMember& Member() const { return mu; }
    void SetMember(ClanMember member) { mu = std::move(member); }
};

}  // namespace QivServerCommon::ClanProtocol
