// Clans: founding, joining and leading them.
#pragma once

#include "host/methods.h"
#include "host/realm.h"

namespace host {

namespace clan = QivServerCommon::ClanProtocol;

class ClanService {
public:
    ClanService(Realm& realm, Methods& methods);

private:
    clan::ANS_LOGIN LogIn(Connection& from, const clan::REQ_LOGIN& asked);

    // ---- finding one ----
    clan::ANS_CLAN_INFO Info(Player& player, const clan::REQ_CLAN_INFO& asked);
    clan::ANS_RECOMMEND_CLAN_LIST Recommend(Player& player, const clan::REQ_RECOMMEND_CLAN_LIST& asked);
    clan::ANS_CLAN_SEARCH Search(Player& player, const clan::REQ_CLAN_SEARCH& asked);

    // ---- coming and going ----
    clan::ANS_CLAN_CREATE Found(Player& player, const clan::REQ_CLAN_CREATE& asked);
    clan::ANS_CLAN_JOIN Join(Player& player, const clan::REQ_CLAN_JOIN& asked);
    clan::ANS_CLAN_JOIN_CANCEL CancelJoin(Player& player, const clan::REQ_CLAN_JOIN_CANCEL& asked);
    clan::ANS_CLAN_LEAVE Leave(Player& player, const clan::REQ_CLAN_LEAVE& asked);
    clan::ANS_BREAK_CLAN Close(Player& player, const clan::REQ_BREAK_CLAN& asked);

    // ---- its members ----
    clan::ANS_CLAN_MEMBER_LIST Members(Player& player, const clan::REQ_CLAN_MEMBER_LIST& asked);
    clan::ANS_CLAN_FIND_MEMBER FindMember(Player& player, const clan::REQ_CLAN_FIND_MEMBER& asked);
    clan::ANS_CLAN_JOIN_ACCEPT Accept(Player& player, const clan::REQ_CLAN_JOIN_ACCEPT& asked);
    clan::ANS_CLAN_CHANGE_MEMBER_GRADE ChangeGrade(Player& player,
                                                   const clan::REQ_CLAN_CHANGE_MEMBER_GRADE& asked);

    ClanPlace OwnPlace(const Player& player, int leastGrade = kMember);
    ClanPlace PlaceOf(const Player& player, const std::string& key, std::int64_t clan);
    // None whose account can't be read.
    std::optional<clan::ClanMember> Shown(const Player& viewer, const ClanPlace& member);

    // Into the clan box of who isn't asking now: a text about a clan or a player, after its title.
    void Write(std::int64_t account, const std::string& clan, int title, const std::string& about);

    Realm& realm_;
};

}  // namespace host
