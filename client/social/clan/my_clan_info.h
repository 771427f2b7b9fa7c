// The player's own clan, as far as the client has heard of it.
#pragma once

#include <string>

#include "client/core/account_state.h"
#include "client/net/protocol/clan_protocol.h"
#include "client/social/clan/clan_types.h"

class MyClanInfo : public AccountSingleton<MyClanInfo> {
public:
    using ClanInfo = QivServerCommon::ClanProtocol::ClanInfo;

    eClanJoinStatus State = eClanJoinStatus::eJoinWating;
    std::string Ukey;      // the clan's key; empty without a clan
    std::string lastUkey;  // as the servers said it last, also of a clan that he only asks to join
    eClanMemberGrade Grade = eClanMemberGrade::NormalMember;

    std::string ClanName, MasterName, ClanDescription, ClanCreateDay;
    QivServerCommon::ClanProtocol::ClanMarkInfo MarkInfo;
    eClanJoinType SignUpType = eClanJoinType::eAuto;
    int ClanLevel = 0, ClanRank = 0, ClanPoint = 0;
    int ClanMemberCount = 0, MamberMaxCount = 0;
    QivServerCommon::ClanProtocol::ClanCombatResult CombatResult;

    void SetInfo(const ClanInfo& info);  // all but state, key and grade
    void SetClanUkey(const std::string& cu) { Ukey = cu; }
    void SetGrade(eClanMemberGrade grade) { Grade = grade; }

    std::string GetRecordString() const;  // matches, won and lost, in words
};
