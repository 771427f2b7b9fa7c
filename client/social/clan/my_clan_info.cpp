#include "client/social/clan/my_clan_info.h"

#include "client/social/profile/profile.h"
#include "engine/core/text.h"

// Takes over the details of the player's clan from the server's answer.
void MyClanInfo::SetInfo(const ClanInfo& info) {
    ClanName = info.CN;
    MasterName = info.MN;
    ClanDescription = info.DSC;
    ClanCreateDay = info.DD;
    MarkInfo = info.MI;
    SignUpType = static_cast<eClanJoinType>(info.JT);  // whether new members have to be accepted
    ClanLevel = info.L;
    ClanRank = info.CR;
    ClanPoint = info.CP;
    ClanMemberCount = info.MC;
    MamberMaxCount = info.MMC;
    CombatResult = info.CCR;  // numbers of matches, wins and losses
}

std::string MyClanInfo::GetRecordString() const {
    const int matches = CombatResult.CC, wins = CombatResult.WC, losses = CombatResult.LC;
    return engine::Format("{0} / {1} / {2}", Profile::Count(matches, Profile::kMatchesText),
                          Profile::Count(wins, Profile::kWinsText),
                          Profile::Count(losses, Profile::kLossesText));
}
