// What the client knows of clans: the lists and records that the clan server has sent, and who asks it.
//
//     Clan_Interwork::Now()._clanHub.req_clan_list({this, &ClanUI::OnReceiveReCommanClan});
#pragma once

#include <optional>
#include <vector>

#include "client/social/clan/clan_hub.h"

class Clan_Interwork {
public:
    using ClanInfo = QivServerCommon::ClanProtocol::ClanInfo;
    using ClanMember = QivServerCommon::ClanProtocol::ClanMember;

    static Clan_Interwork& Instance();
    static void ConnectClanHub(int serverUrlIdex);  // there is one clan server: the number says nothing

    std::vector<ClanMember> sMemberData;       // of the player's clan, as far as they were fetched
    std::int64_t sLastIndex = -1;              // the highest Idx among them
    std::vector<ClanMember> sWaitingUserData;  // who asks to join it
    std::vector<ClanInfo> sRecommandClanData;  // that he could join
    ClanInfo sSignClanInfo;                    // the clan that the player has asked to join
    std::optional<ClanInfo> sSearchClanInfo;   // found by the last search
    std::optional<ClanMember> sMemberInfo;     // found by the last search among the members
    ClanHub _clanHub;

    void AddClanMember(const ClanMember& member);  // or what is new about him
    void ClearMembers();
    void AddSignUser(const ClanMember& user);
    void removeSingUser(const std::string& Ukey);
};
