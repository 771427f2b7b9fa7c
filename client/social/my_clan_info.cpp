/*
 * Copies a ClanInfo into the longer-named fields, and formats its combat counts as one line of
 * text.
 */
#include "client/social/my_clan_info.h"

#include "client/core/ui/ui_label_ex.h"
#include "engine/core/text.h"

// Leaves Ukey unchanged; SetClanUkey() sets it separately.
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
    const auto word = [](int id) { return UILabelEx::GetString(id); };
    // Even placeholders take the counts, odd ones the word behind each count.
    return engine::Format("{0} {1} / {2} {3} / {4} {5}", CombatResult.CC, word(153), CombatResult.WC,
                          word(154), CombatResult.LC, word(155));
}
