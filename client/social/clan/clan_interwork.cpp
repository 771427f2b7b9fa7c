#include "client/social/clan/clan_interwork.h"

#include <algorithm>

#include "engine/core/global_objects.h"

// ---- members ----

// Adds a member to the fetched members, or replaces the old record of the same member.
void Clan_Interwork::AddClanMember(const ClanMember& member) {
    const auto known = std::ranges::find(sMemberData, member.PlayerKey(), &ClanMember::PlayerKey);
    if (known == sMemberData.end())
        sMemberData.push_back(member);
    else
        *known = member;
    sLastIndex = std::max(sLastIndex, member.ListNumber());
}

void Clan_Interwork::ClearMembers() {
    sMemberData.clear();
    sLastIndex = -1;
}

// ---- players who ask to join ----

void Clan_Interwork::AddSignUser(const ClanMember& user) {
    if (std::ranges::count(sWaitingUserData, user.PlayerKey(), &ClanMember::PlayerKey) == 0)
        sWaitingUserData.push_back(user);
}

void Clan_Interwork::removeSingUser(const std::string& Ukey) {
    std::erase_if(sWaitingUserData, [&](const ClanMember& user) { return user.PlayerKey() == Ukey; });
}

// ---- the instance and its connection ----

Clan_Interwork& Clan_Interwork::Instance() { return engine::GlobalObjects::Get<Clan_Interwork>(); }

void Clan_Interwork::ConnectClanHub(int) { Instance()._clanHub.Connect(); }
