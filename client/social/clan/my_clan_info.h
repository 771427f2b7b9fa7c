// The local player's clan, as last received from the clan server.
#pragma once

#include <string>

#include "client/core/account_state.h"
#include "client/net/protocol/clan_protocol.h"
#include "client/social/clan/clan_types.h"

class MyClanInfo : public AccountSingleton<MyClanInfo> {
public:
    using ClanInfo = QivServerCommon::ClanProtocol::ClanInfo;

    eClanJoinStatus State = eClanJoinStatus::eJoinWating;
    std::string Ukey;  // the clan's key; empty without a clan
    // The key that names the clan in requests to the clan server: of the clan that the player is in, was in
    // last, or has asked to join. The key stays when the player leaves the clan.
    std::string clanKeyForRequests;
    eClanMemberGrade Grade = eClanMemberGrade::NormalMember;

    std::string ClanName, MasterName, ClanDescription, ClanCreateDay;
    QivServerCommon::ClanProtocol::ClanMarkInfo MarkInfo;
    eClanJoinType SignUpType = eClanJoinType::eAuto;
    int ClanLevel = 0, ClanRank = 0, ClanPoint = 0;
    int ClanMemberCount = 0, MamberMaxCount = 0;
    QivServerCommon::ClanProtocol::ClanCombatResult CombatResult;

    bool IsMember() const { return State == eClanJoinStatus::eJoinClan; }
    bool HasAskedToJoin() const { return State == eClanJoinStatus::eJoinWating; }
    bool IsLeaderOrDeputy() const { return Grade != eClanMemberGrade::NormalMember; }

    void SetInfo(const ClanInfo& info);  // sets everything except the state, the keys and the grade
    void SetClanUkey(const std::string& cu) { Ukey = cu; }
    void SetKey(const std::string& clanKey) { Ukey = clanKeyForRequests = clanKey; }
    void SetGrade(eClanMemberGrade grade) { Grade = grade; }

    std::string GetRecordString() const;  // like "10 matches / 1 won / 9 lost"
};
