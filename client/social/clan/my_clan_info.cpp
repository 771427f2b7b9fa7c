#include "client/social/clan/my_clan_info.h"

#include "client/social/profile/profile.h"
#include "engine/core/text.h"

// Copies a record of the clan server, whose fields have short names.
void MyClanInfo::SetInfo(const ClanInfo& info) {
    const std::string &name = info.CN, &leaderName = info.MN, &description = info.DSC, &foundingDay = info.DD;
    const auto& mark = info.MI;
    const auto& matchRecord = info.CCR;                         // numbers of matches, wins and losses
    const auto joinType = static_cast<eClanJoinType>(info.JT);  // whether new members have to be accepted
    const int level = info.L, rank = info.CR, points = info.CP;
    const int memberCount = info.MC, maxMembers = info.MMC;

    ClanName = name;
    MasterName = leaderName;
    ClanDescription = description;
    ClanCreateDay = foundingDay;
    MarkInfo = mark;
    SignUpType = joinType;
    ClanLevel = level;
    ClanRank = rank;
    ClanPoint = points;
    ClanMemberCount = memberCount;
    MamberMaxCount = maxMembers;
    CombatResult = matchRecord;
}

std::string MyClanInfo::GetRecordString() const {
    const int matches = CombatResult.CC, wins = CombatResult.WC, losses = CombatResult.LC;
    return engine::Format("{0} / {1} / {2}", Profile::Count(matches, Profile::kMatchesText),
                          Profile::Count(wins, Profile::kWinsText),
                          Profile::Count(losses, Profile::kLossesText));
}
