// Clans and their members, stored beside the accounts.
#pragma once

#include <optional>
#include <vector>

#include "client/net/protocol/clan_protocol.h"
#include "host/database.h"

namespace host {

// Ranks of a clan's members, and of applicants, whom the clan's leaders haven't accepted yet.
enum ClanRank : int { kApplicant = -1, kMember = 0, kOfficer = 10, kLeader = 250 };

// A member of a clan, or an applicant.
struct ClanMembership {
    // Every new member or applicant gets the next higher number. Lists of members are sorted by it.
    std::int64_t joinNumber = 0;
    std::int64_t accountId = 0, clanId = 0;
    int rank = kApplicant;
    std::int64_t joinedAt = 0, lastSeen = 0;  // seconds since 1970
    int matches = 0;                          // played as a member of this clan

    bool IsApplicant() const { return rank == kApplicant; }
    bool IsMember() const { return !IsApplicant(); }
};

// By what other players recognise a clan.
struct ClanIdentity {
    std::string key, name;
    QivServerCommon::ClanProtocol::ClanMarkInfo emblem;
};

class Clans {
public:
    using Info = QivServerCommon::ClanProtocol::ClanInfo;

    explicit Clans(Database& database);

    std::optional<Info> FindById(std::int64_t id);
    std::optional<Info> FindByName(const std::string& name);
    std::optional<Info> FindByLeader(const std::string& playerName);
    bool IsNameTaken(const std::string& name);  // also by a clan whose name looks the same
    std::vector<Info> ListClansWithSpace();     // for more members, the largest clan first

    std::optional<ClanMembership> MembershipOf(std::int64_t accountId);
    // Returns the clan that the player is a member of, with its key, name and emblem only. Applicants get
    // null.
    std::optional<ClanIdentity> ClanOfMember(std::int64_t accountId);
    std::vector<ClanMembership> MembersOf(std::int64_t clanId);
    std::vector<ClanMembership> ApplicantsOf(std::int64_t clanId);

    std::int64_t Create(const QivServerCommon::ClanProtocol::REQ_CLAN_CREATE& request, std::int64_t now);
    void AddMember(std::int64_t accountId, std::int64_t clanId, int rank, std::int64_t now);
    void SetRank(std::int64_t accountId, int rank);
    void SetLastSeen(std::int64_t accountId, std::int64_t now);
    void AcceptApplicant(std::int64_t accountId) { SetRank(accountId, kMember); }
    // Removes the player from the clan that he belongs to, or withdraws or rejects his application.
    void RemoveMember(std::int64_t accountId);
    void RemoveApplicant(std::int64_t accountId) { RemoveMember(accountId); }
    void Delete(std::int64_t clanId);  // with all memberships

private:
    std::vector<Info> QueryClans(std::string_view sql, const Database::Value& sqlParameter);
    std::vector<ClanMembership> ReadMemberships(std::int64_t clanId, bool areApplicants);

    Database& database_;
};

std::string ClanKey(std::int64_t id);  // the text by which messages identify a clan; players see its name
std::int64_t ClanIdFromKey(const std::string& key);

}  // namespace host
