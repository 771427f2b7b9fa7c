#include "host/clan_service.h"

#include <charconv>

#include "client/net/protocol/mail_protocol.h"
#include "engine/core/text.h"

using namespace engine;
using namespace QivServerCommon::ClanProtocol;

namespace host {

namespace {

// Lengths in UTF-16 units.
constexpr std::size_t kMinNameLength = 2, kMaxNameLength = 12;
constexpr std::size_t kMinDescriptionLength = 10, kMaxDescriptionLength = 200;

constexpr std::size_t kMembersPerPage = 50, kMaxApplicants = 50;
constexpr RateLimit kApplicationLimit{.burst = 20, .secondsPerUse = 30};  // each one causes several mails

// The values of some fields in messages.
enum ClanState : int { kApplied = 0, kJoined = 1, kNoClan = 100 };  // ANS_CLAN_INFO::JoinStatus()
enum JoinType : int { kOpen, kOnApproval };                         // ClanInfo::JoinType()
constexpr int kSearchByName = 0;                                    // REQ_CLAN_SEARCH::SearchType()
constexpr int kListApplicants = 0;                                  // REQ_CLAN_MEMBER_LIST::ListType()

// Ids of the titles of clan mails. The text of each mail has the next id.
enum MailTitle : int {
    kNewApplicant = 110712,
    kApplicationAccepted = 110714,
    kApplicationRejected = 110716,
    kRemovedFromClan = 110718,
    kBecameLeader = 110727
};

bool IsValidName(const std::string& name) {
    for (std::size_t position = 0; position < name.size();)
        if (CharacterClassOf(ReadCodePoint(name, position)) == CharacterClass::Other) return false;
    const std::size_t length = Utf16Length(name);
    return length >= kMinNameLength && length <= kMaxNameLength;
}

// The field of the message is unsigned, so that only the upper limit has to be checked.
bool IsValidJoinPolicy(int value) { return value <= kOnApproval; }

bool IsClanFull(const ClanInfo& clan) { return clan.MemberCount() >= clan.MaxMembers(); }

int MaxOfficers(int clanLevel) {
    if (clanLevel < 3) return 2;
    return clanLevel < 7 ? 3 : 4;
}

}  // namespace

ClanService::ClanService(ServerContext& server, Methods& methods) : server_(server) {
    methods.Add(Hub::Clan, *this, &ClanService::LogIn, &ClanService::Info, &ClanService::Recommend,
                &ClanService::Search, &ClanService::Create, &ClanService::Join, &ClanService::CancelJoin,
                &ClanService::LeaveOrRemove, &ClanService::Disband, &ClanService::ListMembers,
                &ClanService::FindMember, &ClanService::DecideApplication, &ClanService::ChangeRank);
}

ANS_LOGIN ClanService::LogIn(Connection& connection, const REQ_LOGIN& request) {
    const std::string &playerKey = request.UKey, &name = request.Nickname();
    Player& player = JoinHub(server_.players, connection, Hub::Clan, playerKey, name);
    server_.TryChangeAccount(player, "can't save when a clan member was last seen",
                             [&] { server_.clans.SetLastSeen(player.account.id, server_.UnixTime()); });
    return {};
}

// ---- finding clans ----

// Describes the clan that the player belongs to, or has applied to.
ANS_CLAN_INFO ClanService::Info(Player& player, const REQ_CLAN_INFO&) {
    ANS_CLAN_INFO answer;
    answer.SetJoinStatus(kNoClan);
    const auto membership = server_.clans.MembershipOf(player.account.id);
    if (!membership) return answer;
    answer.SetJoinStatus(membership->IsMember() ? kJoined : kApplied);
    answer.SetClan(server_.clans.FindById(membership->clanId).value_or(ClanInfo()));
    answer.SetMember(MakeMemberInfo(player, *membership).value());
    if (membership->IsMember()) server_.missions.AddProgress(player, {{eMissionConditionType::eClan}});
    return answer;
}

ANS_RECOMMEND_CLAN_LIST ClanService::Recommend(Player&, const REQ_RECOMMEND_CLAN_LIST&) {
    ANS_RECOMMEND_CLAN_LIST answer;
    answer.SetClans(server_.clans.ListClansWithSpace());
    return answer;
}

// Finds a clan by its name, or by that of its leader.
ANS_CLAN_SEARCH ClanService::Search(Player&, const REQ_CLAN_SEARCH& request) {
    const std::string& searchText = request.SearchText();
    const bool isByName = request.SearchType() == kSearchByName;
    const auto found =
        isByName ? server_.clans.FindByName(searchText) : server_.clans.FindByLeader(searchText);
    if (!found) throw RequestError{eRtn_DB_Clan_Dont_Exist};
    ANS_CLAN_SEARCH answer;
    answer.SetClan(*found);
    return answer;
}

// ---- founding, joining and leaving ----

// Throws if the player is a member of a clan. An applicant is in no clan yet, and may still choose another
// one.
void ClanService::CheckIsInNoClan(const Player& player) {
    const auto membership = server_.clans.MembershipOf(player.account.id);
    if (membership && membership->IsMember()) throw RequestError{eRtn_Clan_Another_Join};
}

// Throws if a new clan can't have this name, description, emblem or join policy. Only the name is checked for
// forbidden words.
void ClanService::CheckNewClan(const REQ_CLAN_CREATE& request) {
    const std::string &name = request.Name(), &description = request.Description();
    const ClanMarkInfo& emblem = request.Mark();
    const std::size_t descriptionLength = Utf16Length(description);
    const bool isNameValid = IsValidName(name) && !server_.tables.IsForbiddenName(name);
    const bool isDescriptionValid =
        descriptionLength >= kMinDescriptionLength && descriptionLength <= kMaxDescriptionLength;
    const bool hasEmblem = emblem.Symbol() && emblem.Background() && emblem.Frame();
    if (!isNameValid || !isDescriptionValid || !hasEmblem || !IsValidJoinPolicy(request.JoinType()))
        throw RequestError{eRtn_NameInvalid};  // the other parts have no result code of their own
    if (server_.clans.IsNameTaken(name)) throw RequestError{eRtn_Clan_Name_Already_Use};
}

// Founds a clan, with the player as its leader.
ANS_CLAN_CREATE ClanService::Create(Player& player, const REQ_CLAN_CREATE& request) {
    CheckIsInNoClan(player);
    CheckNewClan(request);
    ANS_CLAN_CREATE answer;
    server_.accounts.RunInTransaction([&] {
        const std::int64_t now = server_.UnixTime();
        const std::int64_t clanId = server_.clans.Create(request, now);
        server_.clans.AddMember(player.account.id, clanId, kLeader, now);
        answer.SetClanKey(ClanKey(clanId));
    });
    return answer;
}

// Returns the clan. Throws if it doesn't exist or is full, or if the player is a member of a clan.
Clans::Info ClanService::RequireJoinableClan(const Player& player, std::int64_t clanId) {
    const std::optional<ClanInfo> clan = server_.clans.FindById(clanId);
    if (!clan) throw RequestError{eRtn_DB_Clan_Dont_Exist};
    CheckIsInNoClan(player);
    if (IsClanFull(*clan)) throw RequestError{eRtn_DB_Clan_User_Max};
    return *clan;
}

// Lets a player join a clan, or apply to it. Players join an open clan at once. Other clans get an
// application, which their leader or an officer accepts or rejects.
ANS_CLAN_JOIN ClanService::Join(Player& player, const REQ_CLAN_JOIN& request) {
    const std::int64_t clanId = ClanIdFromKey(request.ClanKey()), playerId = player.account.id;
    const ClanInfo clan = RequireJoinableClan(player, clanId);
    const int joinPolicy = clan.JoinType();  // whether the clan is open, or approves new members
    const bool isWithinRateLimit =
        server_.TryCountMessageTo(clan.Key(), player, kApplicationLimit, "clan applications");
    if (!isWithinRateLimit) throw RequestError{eRtn_DB_Too_Many_Request};

    server_.clans.RemoveApplicant(playerId);  // withdraws his application to another clan
    if (joinPolicy == kOpen)
        server_.clans.AddMember(playerId, clanId, kMember, server_.UnixTime());
    else
        AddApplicant(player, clanId, clan.Name());
    ANS_CLAN_JOIN answer;
    answer.SetJoinType(joinPolicy);  // tells the client whether the player has joined, or waits for approval
    return answer;
}

// Adds the player to those who wait for the clan's approval, and tells its leader and officers by mail.
void ClanService::AddApplicant(const Player& player, std::int64_t clanId, const std::string& clanName) {
    RejectOneIfFull(clanId, clanName);
    server_.clans.AddMember(player.account.id, clanId, kApplicant, server_.UnixTime());
    for (const ClanMembership& member : server_.clans.MembersOf(clanId))
        if (member.rank >= kOfficer)
            SendClanMail(member.accountId, clanName, kNewApplicant, player.account.name);
}

// If too many players have applied to a clan, rejects one of them, so that there is always space for a new
// application.
void ClanService::RejectOneIfFull(std::int64_t clanId, const std::string& clanName) {
    const auto applicants = server_.clans.ApplicantsOf(clanId);
    if (applicants.size() < kMaxApplicants) return;
    const std::int64_t rejected = server_.RequestToDrop(applicants);
    server_.clans.RemoveApplicant(rejected);
    SendClanMail(rejected, clanName, kApplicationRejected);
}

ANS_CLAN_JOIN_CANCEL ClanService::CancelJoin(Player& player, const REQ_CLAN_JOIN_CANCEL&) {
    CheckIsInNoClan(player);  // the clan may have accepted the player in the meantime
    server_.clans.RemoveApplicant(player.account.id);
    return {};
}

// Removes a member from the clan: the player himself, or another member, who must have a lower rank. The
// leader can't leave.
ANS_CLAN_LEAVE ClanService::LeaveOrRemove(Player& player, const REQ_CLAN_LEAVE& request) {
    const ClanMembership ownMembership = RequireClanRank(player, kMember);
    const ClanMembership removed = FindMemberOrApplicant(player, request.PlayerKey(), ownMembership.clanId);
    const bool leavesHimself = removed.accountId == ownMembership.accountId;
    if (leavesHimself && ownMembership.rank == kLeader) throw RequestError{eRtn_DB_Clan_Dont_Leave};
    if (!leavesHimself && removed.rank >= ownMembership.rank) throw RequestError{eRtn_DB_Clan_Dont_Have_Auth};
    server_.clans.RemoveMember(removed.accountId);
    if (!leavesHimself) SendClanMail(removed.accountId, ClanNameOf(ownMembership), kRemovedFromClan);
    return {};
}

// Disbands the clan, which is only possible when the leader is the last member.
ANS_BREAK_CLAN ClanService::Disband(Player& player, const REQ_BREAK_CLAN&) {
    const ClanMembership ownMembership = RequireClanRank(player, kLeader);
    if (server_.clans.MembersOf(ownMembership.clanId).size() > 1) throw RequestError{eRtn_DB_Clan_Dont_Break};
    // Reads the name and the applicants before the clan is deleted, because the mails below need them.
    const std::string clanName = ClanNameOf(ownMembership);
    const auto applicants = server_.clans.ApplicantsOf(ownMembership.clanId);
    server_.clans.Delete(ownMembership.clanId);
    for (const ClanMembership& applicant : applicants)
        SendClanMail(applicant.accountId, clanName, kApplicationRejected);
    return {};
}

// Sends a mail in the clan's name. `mentioned` is the name of the clan or player that is inserted into the
// title and the text. The id of the text is `titleId` + 1.
void ClanService::SendClanMail(std::int64_t accountId, const std::string& clanName, int titleId,
                               const std::string& mentioned) {
    server_.accounts.SendMail(accountId,
                              {.sender = clanName,
                               .title = text_id::WithArgument(text_id::IdOf(titleId), mentioned),
                               .text = text_id::WithArgument(text_id::IdOf(titleId + 1), mentioned),
                               .box = kClanMail},
                              server_.UnixTime());
    if (const PlayerPtr receiver = server_.players.FindById(accountId))
        receiver->Send(Hub::Lobby, QivServerCommon::LobbyProtocol::SYNC_NEW_MAIL());
}

// ---- members ----

// Returns the player's membership in his clan. Throws if he is in no clan, or has a lower rank than the one
// that his request needs.
ClanMembership ClanService::RequireClanRank(const Player& player, int minRank) {
    const auto membership = server_.clans.MembershipOf(player.account.id);
    if (!membership || !membership->IsMember()) throw RequestError{eRtn_DB_Clan_User_Dont_Exist};
    if (membership->rank < minRank) throw RequestError{eRtn_DB_Clan_Dont_Have_Auth};
    return *membership;
}

std::string ClanService::ClanNameOf(const ClanMembership& member) {
    return server_.clans.ClanOfMember(member.accountId)->name;
}

// Finds a member or applicant by the key that the player's client knows: see Player::KeyShownTo().
ClanMembership ClanService::FindMemberOrApplicant(const Player& player, const std::string& key,
                                                  std::int64_t clanId) {
    std::int64_t accountId = 0;
    if (key == player.account.secretKey)
        accountId = player.account.id;
    else if (key.starts_with('p'))  // another player's key: see PublicKey()
        std::from_chars(key.data() + 1, key.data() + key.size(), accountId);
    const auto membership = server_.clans.MembershipOf(accountId);
    if (!membership || membership->clanId != clanId) throw RequestError{eRtn_DB_Clan_User_Dont_Exist};
    return *membership;
}

// Describes a member or applicant for a client. Returns null if his account can't be read.
std::optional<clan::ClanMember> ClanService::MakeMemberInfo(const Player& viewer,
                                                            const ClanMembership& member) {
    const auto account = server_.accounts.FindById(member.accountId);
    if (!account) return std::nullopt;
    const int experience = account->Balance(eFixedItem::Exp);
    clan::ClanMember message;
    message.SetListNumber(member.joinNumber);
    // Only the player himself gets his secret key.
    message.SetPlayerKey(Player::KeyShownTo(viewer, member.accountId));
    message.SetNickname(account->name);
    message.SetExperience(experience);
    message.SetGrade(member.IsApplicant() ? kMember : member.rank);  // clients know no rank for applicants
    message.SetJoinDay(FormatDay(member.joinedAt));
    message.SetLastVisitDay(FormatDay(member.lastSeen));
    message.SetMatchCount(member.matches);
    return message;
}

// Returns the next page of the clan's members or applicants, in the order in which they have joined or
// applied. The page begins after the last member that the client has got. Only leaders and officers can see
// the applicants.
ANS_CLAN_MEMBER_LIST ClanService::ListMembers(Player& player, const REQ_CLAN_MEMBER_LIST& request) {
    const bool listsApplicants = request.ListType() == kListApplicants;
    const std::int64_t lastSentJoinNumber =
        request.LastListNumber();  // the last member that the client has got
    const int requiredRank = listsApplicants ? kOfficer : kMember;
    const ClanMembership ownMembership = RequireClanRank(player, requiredRank);
    const std::vector<ClanMembership> members = listsApplicants
                                                    ? server_.clans.ApplicantsOf(ownMembership.clanId)
                                                    : server_.clans.MembersOf(ownMembership.clanId);
    std::vector<clan::ClanMember> page;
    for (const ClanMembership& member : members) {
        if (page.size() >= kMembersPerPage) break;
        if (member.joinNumber <= lastSentJoinNumber) continue;
        const std::optional<clan::ClanMember> memberInfo = MakeMemberInfo(player, member);
        if (memberInfo) page.push_back(*memberInfo);  // otherwise his account can't be read
    }
    ANS_CLAN_MEMBER_LIST answer;
    answer.SetMembers(std::move(page));
    return answer;
}

// Finds a member of the player's clan by name. The answer is empty if there is none.
ANS_CLAN_FIND_MEMBER ClanService::FindMember(Player& player, const REQ_CLAN_FIND_MEMBER& request) {
    const ClanMembership ownMembership = RequireClanRank(player, kMember);
    const auto account = server_.accounts.FindIdByName(request.Nickname());
    const auto found = account ? server_.clans.MembershipOf(*account) : std::nullopt;
    const bool isInOwnClan = found && found->clanId == ownMembership.clanId && found->IsMember();
    ANS_CLAN_FIND_MEMBER answer;
    if (isInOwnClan) answer.SetMember(MakeMemberInfo(player, *found).value());
    return answer;
}

// Finds a player who has applied to the clan. Throws if he was accepted already, or has never applied.
ClanMembership ClanService::RequireApplicant(const Player& player, const std::string& key,
                                             std::int64_t clanId) {
    const ClanMembership applicant = FindMemberOrApplicant(player, key, clanId);
    if (applicant.IsMember()) throw RequestError{eRtn_DB_Clan_User_Dont_Exist};
    return applicant;
}

// Accepts or rejects a player who has applied to the clan, as its leader or an officer has decided. The
// applicant gets a mail.
ANS_CLAN_JOIN_ACCEPT ClanService::DecideApplication(Player& player, const REQ_CLAN_JOIN_ACCEPT& request) {
    const ClanMembership ownMembership = RequireClanRank(player, kOfficer);
    const ClanMembership applicant = RequireApplicant(player, request.PlayerKey(), ownMembership.clanId);
    const ClanInfo clan = server_.clans.FindById(ownMembership.clanId).value();
    if (!request.IsAccepted()) {
        server_.clans.RemoveApplicant(applicant.accountId);
        SendClanMail(applicant.accountId, clan.Name(), kApplicationRejected);
        return {};
    }
    if (IsClanFull(clan)) throw RequestError{eRtn_DB_Clan_User_Max};
    server_.clans.AcceptApplicant(applicant.accountId);
    SendClanMail(applicant.accountId, clan.Name(), kApplicationAccepted);
    return {};
}

// Throws if the clan can't have one more officer.
void ClanService::RequireFreeOfficerPlace(std::int64_t clanId) {
    const auto members = server_.clans.MembersOf(clanId);
    const auto officers = std::ranges::count(members, kOfficer, &ClanMembership::rank);
    const int clanLevel = server_.clans.FindById(clanId)->Level();
    if (officers >= MaxOfficers(clanLevel)) throw RequestError{eRtn_DB_Clan_SubReader_Count_Over};
}

// Changes the rank of a member. Only the leader can do this. If he makes another member the leader, he
// becomes a normal member himself.
ANS_CLAN_CHANGE_MEMBER_GRADE ClanService::ChangeRank(Player& player,
                                                     const REQ_CLAN_CHANGE_MEMBER_GRADE& request) {
    const int newRank = request.Grade();
    const ClanMembership ownMembership = RequireClanRank(player, kLeader);
    const ClanMembership target = FindMemberOrApplicant(player, request.MemberKey(), ownMembership.clanId);
    const bool isValidRank = newRank == kMember || newRank == kOfficer || newRank == kLeader;
    const bool isOtherMember = target.IsMember() && target.accountId != ownMembership.accountId;
    if (!isValidRank || !isOtherMember) throw RequestError{eRtn_DB_Clan_Dont_Have_Auth};
    if (newRank == kOfficer) RequireFreeOfficerPlace(ownMembership.clanId);
    server_.accounts.RunInTransaction([&] {
        if (newRank == kLeader) server_.clans.SetRank(ownMembership.accountId, kMember);
        server_.clans.SetRank(target.accountId, newRank);
    });
    if (newRank == kLeader) SendClanMail(target.accountId, ClanNameOf(ownMembership), kBecameLeader);
    return {};
}

}  // namespace host
