// The lists of clans and members that the clan server has sent, and the hub that requests them.
//
//     ClanData()._clanHub.req_clan_list({this, &ClanUI::OnReceiveReCommanClan});
#pragma once

#include <optional>
#include <vector>

#include "client/social/clan/clan_hub.h"

class Clan_Interwork {
public:
    using ClanInfo = QivServerCommon::ClanProtocol::ClanInfo;
    using ClanMember = QivServerCommon::ClanProtocol::ClanMember;

    static Clan_Interwork& Instance();
    static void ConnectClanHub(int serverUrlIdex);  // the number is ignored, because there is one clan server

    std::vector<ClanMember> sMemberData;       // the members of the player's clan that were fetched so far
    std::int64_t sLastIndex = -1;              // the highest Idx in `sMemberData`
    std::vector<ClanMember> sWaitingUserData;  // players who ask to join the clan
    std::vector<ClanInfo> sRecommandClanData;  // clans that the player could join
    ClanInfo sSignClanInfo;                    // the clan that the player has asked to join
    std::optional<ClanInfo> sSearchClanInfo;   // the result of the last search
    std::optional<ClanMember> sMemberInfo;     // the result of the last search for a member
    ClanHub _clanHub;

    void AddClanMember(const ClanMember& member);  // or replaces the member's old record
    void ClearMembers();
    void AddSignUser(const ClanMember& user);
    void removeSingUser(const std::string& Ukey);
};

inline Clan_Interwork& ClanData() { return Clan_Interwork::Instance(); }
