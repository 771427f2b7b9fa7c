#include "host/clans.h"

#include <algorithm>
#include <charconv>

#include "engine/core/text.h"
#include "host/accounts.h"

using namespace QivServerCommon::ClanProtocol;

namespace host {

namespace {

constexpr int kMaxMembers = 30;
constexpr int kPointsPerLevel = 100, kMaxLevel = 10;

// The rank of a clan depends on the won and lost matches of all clans' members. Triggers keep their sums in
// the temporary table `clan_record`, so that they needn't be added up for each request. The database file
// contains only the matches of each member.
constexpr std::string_view kCreateRankings[] = {
    "CREATE TEMP VIEW counted_clan AS SELECT clan AS id, COUNT(*) AS members,"
    " MAX(CASE WHEN grade = 250 THEN account.name END) AS leader, SUM(won) AS won, SUM(lost) AS lost"
    " FROM clan_member JOIN account ON account.id = account AND json_valid(state) WHERE grade >= 0"
    " GROUP BY clan",
    "CREATE TEMP TABLE clan_record (id INTEGER PRIMARY KEY, members, leader, won, lost,"
    " points AS (3 * won + lost))",
    "CREATE INDEX temp.clan_points ON clan_record (points)",
    "INSERT INTO clan_record SELECT * FROM counted_clan",
    "CREATE TEMP TRIGGER member_came AFTER INSERT ON clan_member BEGIN"
    " REPLACE INTO clan_record SELECT * FROM counted_clan WHERE id = NEW.clan; END",
    "CREATE TEMP TRIGGER member_changed AFTER UPDATE OF grade, won ON clan_member BEGIN"
    " REPLACE INTO clan_record SELECT * FROM counted_clan WHERE id = NEW.clan; END",
    "CREATE TEMP TRIGGER member_left AFTER DELETE ON clan_member BEGIN"
    " DELETE FROM clan_record WHERE id = OLD.clan;"
    " INSERT INTO clan_record SELECT * FROM counted_clan WHERE id = OLD.clan; END",
    // baseLog[1] and baseLog[2] are the matches that a player has won and lost, in all clans and without one.
    "CREATE TEMP TRIGGER account_changed AFTER UPDATE OF name, state ON account"
    " WHEN NEW.name IS NOT OLD.name"
    " OR json_extract(NEW.state, '$.baseLog') IS NOT json_extract(OLD.state, '$.baseLog') BEGIN"
    " UPDATE clan_member SET"
    " won = won + COALESCE(json_extract(NEW.state, '$.baseLog[1]'), 0)"
    " - COALESCE(json_extract(OLD.state, '$.baseLog[1]'), 0),"
    " lost = lost + COALESCE(json_extract(NEW.state, '$.baseLog[2]'), 0)"
    " - COALESCE(json_extract(OLD.state, '$.baseLog[2]'), 0)"
    " WHERE account = NEW.id AND grade >= 0; END",
    "CREATE TEMP VIEW shown_clan AS SELECT id, name, text, join_type, symbol, background, frame, made,"
    " members, leader, won, lost, points,"
    " (SELECT COUNT(*) + 1 FROM clan_record AS better WHERE better.points > clan_record.points) AS rank,"
    " plain_name FROM clan JOIN clan_record USING (id)",
};

// Reads the columns `number`, `account`, `clan`, `grade`, `since` and `seen`, followed by the number of
// matches.
ClanMembership ReadMembership(const Database::Row& row) {
    return {.joinNumber = row.Number(0),
            .accountId = row.Number(1),
            .clanId = row.Number(2),
            .rank = static_cast<int>(row.Number(3)),
            .joinedAt = row.Number(4),
            .lastSeen = row.Number(5),
            .matches = static_cast<int>(row.Number(6))};
}

// Reads a row of the view `shown_clan`, which contains what clients show of a clan.
ClanInfo ReadClan(const Database::Row& row) {
    // The columns of the view in their order. The last one, `plain_name`, is only for searching.
    enum Column : int {
        Id,
        Name,
        Description,
        JoinType,
        Symbol,
        Background,
        Frame,
        FoundedAt,
        MemberCount,
        LeaderName,
        WonMatches,
        LostMatches,
        Points,
        LeaderboardRank
    };
    const auto number = [&](Column column) { return static_cast<int>(row.Number(column)); };
    const auto byte = [&](Column column) { return static_cast<std::uint8_t>(row.Number(column)); };
    const int won = number(WonMatches), lost = number(LostMatches), points = number(Points);
    ClanInfo clan;
    clan.SetKey(ClanKey(row.Number(Id)));
    clan.SetName(row.Text(Name));
    clan.SetDescription(row.Text(Description));
    clan.SetJoinType(byte(JoinType));
    clan.SetMark({byte(Symbol), byte(Background), byte(Frame)});
    clan.SetFoundingDay(FormatDay(row.Number(FoundedAt)));
    clan.SetMemberCount(number(MemberCount));
    clan.SetMaxMembers(kMaxMembers);
    clan.SetLeaderName(row.Text(LeaderName));
    clan.SetMatches(won, lost);
    clan.SetPoints(points);
    clan.SetRank(number(LeaderboardRank));
    clan.SetLevel(std::min(1 + points / kPointsPerLevel, kMaxLevel));
    return clan;
}

std::optional<ClanInfo> FirstOrNull(std::vector<ClanInfo> clans) {
    return clans.empty() ? std::nullopt : std::optional(std::move(clans.front()));
}

}  // namespace

std::string ClanKey(std::int64_t id) { return "c" + std::to_string(id); }

// Returns 0, which no clan has, if the key isn't valid.
std::int64_t ClanIdFromKey(const std::string& key) {
    std::int64_t id = 0;
    if (key.starts_with('c')) std::from_chars(key.data() + 1, key.data() + key.size(), id);
    return id;
}

Clans::Clans(Database& database) : database_(database) {
    for (const auto statement : kCreateRankings) database_.Run(statement);
}

// Runs an SQL query that selects all columns of the view `shown_clan`. `sqlParameter` is the value for the
// "?" in the query.
std::vector<ClanInfo> Clans::QueryClans(std::string_view sql, const Database::Value& sqlParameter) {
    std::vector<ClanInfo> clans;
    database_.Run(sql, {sqlParameter}, [&](const Database::Row& row) { clans.push_back(ReadClan(row)); });
    return clans;
}

std::optional<ClanInfo> Clans::FindById(std::int64_t id) {
    return FirstOrNull(QueryClans("SELECT * FROM shown_clan WHERE id = ?", id));
}
std::optional<ClanInfo> Clans::FindByName(const std::string& name) {
    const std::string lowerCaseName = engine::ToLower(name);
    return FirstOrNull(QueryClans("SELECT * FROM shown_clan WHERE plain_name = ?", lowerCaseName));
}
std::optional<ClanInfo> Clans::FindByLeader(const std::string& playerName) {
    return FirstOrNull(
        QueryClans("SELECT * FROM shown_clan WHERE id = (SELECT clan FROM clan_member"
                   " JOIN account ON account.id = account WHERE plain_name = ? AND grade = 250)",
                   engine::ToLower(playerName)));
}

// Whether a clan has this name or one that looks the same.
bool Clans::IsNameTaken(const std::string& name) {
    bool isTaken = FindByName(name).has_value();
    database_.Run("SELECT name FROM clan", {}, [&](const Database::Row& row) {
        isTaken |= LookalikeKey(row.Text(0)) == LookalikeKey(name);
    });
    return isTaken;
}

std::vector<ClanInfo> Clans::ListClansWithSpace() {
    return QueryClans("SELECT * FROM shown_clan WHERE members < ? ORDER BY members DESC, id LIMIT 20",
                      std::int64_t{kMaxMembers});
}

std::optional<ClanMembership> Clans::MembershipOf(std::int64_t accountId) {
    std::optional<ClanMembership> membership;
    database_.Run(
        "SELECT number, account, clan, grade, since, seen, won + lost FROM clan_member WHERE account = ?",
        {accountId}, [&](const Database::Row& row) { membership = ReadMembership(row); });
    return membership;
}

// Returns the key, name and emblem of the player's clan, or null if he is in none. Applicants, who have a
// negative value in the column `grade`, are in none.
std::optional<ClanIdentity> Clans::ClanOfMember(std::int64_t accountId) {
    std::optional<ClanIdentity> found;
    database_.Run(
        "SELECT id, name, symbol, background, frame FROM clan_member JOIN clan ON clan.id = clan_member.clan"
        " WHERE account = ? AND grade >= 0",
        {accountId}, [&](const Database::Row& row) {
            enum Column : int { Id, Name, Symbol, Background, Frame };
            const auto byte = [&](Column column) { return static_cast<std::uint8_t>(row.Number(column)); };
            found = {.key = ClanKey(row.Number(Id)),
                     .name = row.Text(Name),
                     .emblem = {byte(Symbol), byte(Background), byte(Frame)}};
        });
    return found;
}

std::vector<ClanMembership> Clans::MembersOf(std::int64_t clanId) {
    return ReadMemberships(clanId, /*areApplicants=*/false);
}
std::vector<ClanMembership> Clans::ApplicantsOf(std::int64_t clanId) {
    return ReadMemberships(clanId, /*areApplicants=*/true);
}

// Returns either the members of a clan or its applicants, in the order in which they came. Applicants have a
// negative value in the column `grade`.
std::vector<ClanMembership> Clans::ReadMemberships(std::int64_t clanId, bool areApplicants) {
    std::vector<ClanMembership> memberships;
    database_.Run(
        "SELECT number, account, clan, grade, since, seen, won + lost FROM clan_member"
        " WHERE clan = ? AND (grade < 0) = ? ORDER BY number",
        {clanId, std::int64_t{areApplicants}},
        [&](const Database::Row& row) { memberships.push_back(ReadMembership(row)); });
    return memberships;
}

// Adds a clan without members to the database, and returns its id, with which the caller can add the leader.
std::int64_t Clans::Create(const REQ_CLAN_CREATE& request, std::int64_t now) {
    const std::string &name = request.Name(), &description = request.Description();
    const std::int64_t joinPolicy = request.JoinType();
    const ClanMarkInfo& emblem = request.Mark();
    const std::int64_t symbol = emblem.Symbol(), background = emblem.Background(), frame = emblem.Frame();
    database_.Run(
        "INSERT INTO clan (name, plain_name, text, join_type, symbol, background, frame, made)"
        " VALUES (?, ?, ?, ?, ?, ?, ?, ?)",
        {name, engine::ToLower(name), description, joinPolicy, symbol, background, frame, now});
    return database_.LastInsertId();
}

void Clans::AddMember(std::int64_t accountId, std::int64_t clanId, int rank, std::int64_t now) {
    database_.Run(
        "INSERT OR REPLACE INTO clan_member (account, clan, grade, since, seen) VALUES (?, ?, ?, ?, ?)",
        {accountId, clanId, std::int64_t{rank}, now, now});
}
void Clans::SetRank(std::int64_t accountId, int rank) {
    database_.Run("UPDATE clan_member SET grade = ? WHERE account = ?", {std::int64_t{rank}, accountId});
}
void Clans::SetLastSeen(std::int64_t accountId, std::int64_t now) {
    database_.Run("UPDATE clan_member SET seen = ? WHERE account = ?", {now, accountId});
}
void Clans::RemoveMember(std::int64_t accountId) {
    database_.Run("DELETE FROM clan_member WHERE account = ?", {accountId});
}
void Clans::Delete(std::int64_t clanId) { database_.Run("DELETE FROM clan WHERE id = ?", {clanId}); }

}  // namespace host
