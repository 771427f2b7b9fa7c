// Clans: founding, joining and leading them.
#pragma once

#include "host/methods.h"
#include "host/server_context.h"

namespace host {

namespace clan = QivServerCommon::ClanProtocol;

// Answers the clients' clan requests: each handler takes a typed request and returns the matching
// answer. LogIn works on the connection, whose player is null until the client has signed in,
// while the other handlers need a Player. The constructor is the only public member, so other
// classes can't call a handler directly.
class ClanService {
public:
    ClanService(ServerContext& server, Methods& methods);

private:
    clan::ANS_LOGIN LogIn(Connection& connection, const clan::REQ_LOGIN& request);

    // ---- finding clans ----
    clan::ANS_CLAN_INFO Info(Player& player, const clan::REQ_CLAN_INFO& request);
    clan::ANS_RECOMMEND_CLAN_LIST Recommend(Player& player, const clan::REQ_RECOMMEND_CLAN_LIST& request);
    clan::ANS_CLAN_SEARCH Search(Player& player, const clan::REQ_CLAN_SEARCH& request);

    // ---- founding, joining and leaving ----
    clan::ANS_CLAN_CREATE Create(Player& player, const clan::REQ_CLAN_CREATE& request);
    clan::ANS_CLAN_JOIN Join(Player& player, const clan::REQ_CLAN_JOIN& request);
    // Clans::RemoveApplicant() deletes the membership whatever its rank, so the rank has to be
    // checked before.
    clan::ANS_CLAN_JOIN_CANCEL CancelJoin(Player& player, const clan::REQ_CLAN_JOIN_CANCEL& request);
    clan::ANS_CLAN_LEAVE LeaveOrRemove(Player& player, const clan::REQ_CLAN_LEAVE& request);
    // Clans::Delete() also ends all memberships, so whoever must be told has to be looked up
    // first.
    clan::ANS_BREAK_CLAN Disband(Player& player, const clan::REQ_BREAK_CLAN& request);

    // ---- members ----
    clan::ANS_CLAN_MEMBER_LIST ListMembers(Player& player, const clan::REQ_CLAN_MEMBER_LIST& request);
    clan::ANS_CLAN_FIND_MEMBER FindMember(Player& player, const clan::REQ_CLAN_FIND_MEMBER& request);
    // Clans::AcceptApplicant() only changes the rank from -1 to 0, so the new member keeps the
    // join number of his application.
    clan::ANS_CLAN_JOIN_ACCEPT DecideApplication(Player& player, const clan::REQ_CLAN_JOIN_ACCEPT& request);
    clan::ANS_CLAN_CHANGE_MEMBER_GRADE ChangeRank(Player& player,
                                                  const clan::REQ_CLAN_CHANGE_MEMBER_GRADE& request);

    void CheckIsInNoClan(const Player& player);
    // ClanIdFromKey() turns an invalid key into 0, which no clan has.
    Clans::Info RequireJoinableClan(const Player& player, std::int64_t clanId);
    void CheckNewClan(const clan::REQ_CLAN_CREATE& request);
    void AddApplicant(const Player& player, std::int64_t clanId, const std::string& clanName);
    void RejectOneIfFull(std::int64_t clanId, const std::string& clanName);
    void RequireFreeOfficerPlace(std::int64_t clanId);
    std::string ClanNameOf(const ClanMembership& member);
    // Ranks compare as numbers: for kOfficer (10), a leader (250) is high enough, but a member (0)
    // or applicant (-1) isn't.
    ClanMembership RequireClanRank(const Player& player, int minRank);
    ClanMembership FindMemberOrApplicant(const Player& player, const std::string& key, std::int64_t clanId);
    ClanMembership RequireApplicant(const Player& player, const std::string& key, std::int64_t clanId);
    std::optional<clan::ClanMember> MakeMemberInfo(const Player& viewer, const ClanMembership& member);
    // Sends a mail in the clan's name. `mentioned` is inserted into its title and text: the name of a player
    // or, without this argument, the clan's name.
    void SendClanMail(std::int64_t accountId, const std::string& clanName, int titleId,
                      const std::string& mentioned);
    // An overload, because a default argument can't refer to another parameter.
    void SendClanMail(std::int64_t accountId, const std::string& clanName, int titleId) {
        SendClanMail(accountId, clanName, titleId, /*mentioned=*/clanName);
    }

    ServerContext& server_;
};

}  // namespace host
