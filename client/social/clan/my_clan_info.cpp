#include "client/social/clan/my_clan_info.h"

#include "client/social/profile/profile.h"
#include "engine/core/text.h"

void MyClanInfo::SetInfo(const ClanInfo& info) {
    ClanName = info.CN;
    MasterName = info.MN;
    ClanDescription = info.DSC;
    ClanCreateDay = info.DD;
    MarkInfo = info.MI;
    SignUpType = static_cast<eClanJoinType>(info.JT);
    ClanLevel = info.L;
    ClanRank = info.CR;
    ClanPoint = info.CP;
    ClanMemberCount = info.MC;
    MamberMaxCount = info.MMC;
    CombatResult = info.CCR;
}

std::string MyClanInfo::GetRecordString() const {
    return engine::Format("{0} / {1} / {2}", Profile::Count(CombatResult.CC, 153),
                          Profile::Count(CombatResult.WC, 154), Profile::Count(CombatResult.LC, 155));
}
