#include "client/social/clan/my_clan_info.h"

#include "client/social/profile/profile.h"
#include "engine/core/text.h"

// Copies a record of the clan server, whose fields have short names.
void MyClanInfo::SetInfo(const ClanInfo& info) {
    ClanName = info.CN;                                // name
    MasterName = info.MN;                              // leader's name
    ClanDescription = info.DSC;                        // description
    ClanCreateDay = info.DD;                           // founding day
    MarkInfo = info.MI;                                // clan mark
    SignUpType = static_cast<eClanJoinType>(info.JT);  // whether new members have to be accepted
    ClanLevel = info.L;                                // level
    ClanRank = info.CR;                                // rank
    ClanPoint = info.CP;                               // points
    ClanMemberCount = info.MC;                         // members
    MamberMaxCount = info.MMC;                         // maximum number of members
    CombatResult = info.CCR;                           // numbers of matches, wins and losses
}

std::string MyClanInfo::GetRecordString() const {
    const int matches = CombatResult.CC, wins = CombatResult.WC, losses = CombatResult.LC;
    return engine::Format("{0} / {1} / {2}", Profile::Count(matches, Profile::kMatchesText),
                          Profile::Count(wins, Profile::kWinsText),
                          Profile::Count(losses, Profile::kLossesText));
}
