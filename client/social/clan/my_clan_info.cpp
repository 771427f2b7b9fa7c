#include "client/social/clan/my_clan_info.h"

#include "client/social/profile/profile.h"
#include "engine/core/text.h"

// Takes over the details of the player's clan from the server's answer.
void MyClanInfo::SetInfo(const ClanInfo& info) {
    ClanName = info.Name();
    MasterName = info.LeaderName();
    ClanDescription = info.Description();
    ClanCreateDay = info.FoundingDay();
    MarkInfo = info.Mark();
    SignUpType = static_cast<eClanJoinType>(info.JoinType());
    ClanLevel = info.Level();
    ClanRank = info.Rank();
    ClanPoint = info.Points();
    ClanMemberCount = info.MemberCount();
    MamberMaxCount = info.MaxMembers();
    CombatResult = info.Matches();
}

std::string MyClanInfo::GetRecordString() const {
    const int matches = CombatResult.MatchCount(), wins = CombatResult.Wins(), losses = CombatResult.Losses();
    return engine::Format("{0} / {1} / {2}", Profile::Count(matches, Profile::kMatchesText),
                          Profile::Count(wins, Profile::kWinsText),
                          Profile::Count(losses, Profile::kLossesText));
}
