#include "host/clans.h"

#include <algorithm>
#include <charconv>

#include "engine/core/text.h"
#include "host/accounts.h"

using namespace QivServerCommon::ClanProtocol;

namespace host {

namespace {

constexpr int kHolds = 30;
constexpr int kLevelPoints = 100, kLastLevel = 10;

// What the members of each clan have done for it is counted when one of them changes, not when somebody asks:
// its rank depends on all the others'. Only the members' own numbers are kept in the file.
constexpr std::string_view kRecords[] = {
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
    // Places 1 and 2 of a player's records count matches won and lost.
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

ClanPlace ReadMember(const Database::Row& row) {
    return {row.Number(0),
            row.Number(1),
            row.Number(2),
            static_cast<int>(row.Number(3)),
            row.Number(4),
            row.Number(5),
            static_cast<int>(row.Number(6))};
}

std::optional<ClanInfo> FirstOf(std::vector<ClanInfo> clans) {
    return clans.empty() ? std::nullopt : std::optional(std::move(clans.front()));
}

}  // namespace

std::string ClanKey(std::int64_t id) { return "c" + std::to_string(id); }

std::int64_t ClanOfKey(const std::string& key) {
    std::int64_t id = 0;
    if (key.starts_with('c')) std::from_chars(key.data() + 1, key.data() + key.size(), id);
    return id;
}

Clans::Clans(Database& database) : database_(database) {
    for (const auto step : kRecords) database_.Run(step);
}

std::vector<ClanInfo> Clans::Read(std::string_view sql, const Database::Value& value) {
    std::vector<ClanInfo> clans;
    database_.Run(sql, {value}, [&](const Database::Row& row) {
        ClanInfo& clan = clans.emplace_back();
        const auto number = [&](int column) { return static_cast<int>(row.Number(column)); };
        const auto byte = [&](int column) { return static_cast<std::uint8_t>(row.Number(column)); };
        clan.CU = ClanKey(row.Number(0));
        clan.CN = row.Text(1);
        clan.DSC = row.Text(2);
        clan.JT = byte(3);
        clan.MI = {byte(4), byte(5), byte(6)};
        clan.DD = Day(row.Number(7));
        clan.MC = number(8);
        clan.MN = row.Text(9);
        clan.MMC = kHolds;
        clan.CCR = {number(10) + number(11), number(10), number(11)};
        clan.CP = number(12);
        clan.CR = number(13);
        clan.L = std::min(1 + clan.CP / kLevelPoints, kLastLevel);
    });
    return clans;
}

std::optional<ClanInfo> Clans::Ranked(std::int64_t id) {
    return FirstOf(Read("SELECT * FROM shown_clan WHERE id = ?", id));
}
std::optional<ClanInfo> Clans::Named(const std::string& name) {
    const std::string plain = engine::ToLower(name);
    return FirstOf(Read("SELECT * FROM shown_clan WHERE plain_name = ?", plain));
}
bool Clans::IsTaken(const std::string& name) {
    bool isTaken = Named(name).has_value();
    database_.Run("SELECT name FROM clan", {}, [&](const Database::Row& row) {
        isTaken |= LookalikeKey(row.Text(0)) == LookalikeKey(name);
    });
    return isTaken;
}
std::optional<ClanInfo> Clans::LedBy(const std::string& player) {
    return FirstOf(
        Read("SELECT * FROM shown_clan WHERE id = (SELECT clan FROM clan_member"
             " JOIN account ON account.id = account WHERE plain_name = ? AND grade = 250)",
             engine::ToLower(player)));
}
std::vector<ClanInfo> Clans::WithRoom() {
    return Read("SELECT * FROM shown_clan WHERE members < ? ORDER BY members DESC, id LIMIT 20",
                std::int64_t{kHolds});
}

std::optional<ClanPlace> Clans::Of(std::int64_t account) {
    std::optional<ClanPlace> member;
    database_.Run(
        "SELECT number, account, clan, grade, since, seen, won + lost FROM clan_member WHERE account = ?",
        {account}, [&](const Database::Row& row) { member = ReadMember(row); });
    return member;
}

std::optional<ClanInfo> Clans::Joined(std::int64_t account) {
    std::optional<ClanInfo> clan;
    database_.Run(
        "SELECT id, name, symbol, background, frame FROM clan_member JOIN clan ON id = clan"
        " WHERE account = ? AND grade >= 0",
        {account}, [&](const Database::Row& row) {
            const auto byte = [&](int column) { return static_cast<std::uint8_t>(row.Number(column)); };
            clan.emplace();
            clan->CU = ClanKey(row.Number(0));
            clan->CN = row.Text(1);
            clan->MI = {byte(2), byte(3), byte(4)};
        });
    return clan;
}

std::vector<ClanPlace> Clans::In(std::int64_t clan, bool areWaiting) {
    std::vector<ClanPlace> members;
    database_.Run(
        "SELECT number, account, clan, grade, since, seen, won + lost FROM clan_member"
        " WHERE clan = ? AND (grade < 0) = ? ORDER BY number",
        {clan, std::int64_t{areWaiting}},
        [&](const Database::Row& row) { members.push_back(ReadMember(row)); });
    return members;
}

std::int64_t Clans::Found(const REQ_CLAN_CREATE& wish, std::int64_t now) {
    database_.Run(
        "INSERT INTO clan (name, plain_name, text, join_type, symbol, background, frame, made)"
        " VALUES (?, ?, ?, ?, ?, ?, ?, ?)",
        {wish.CN, engine::ToLower(wish.CN), wish.DSC, std::int64_t{wish.JT}, std::int64_t{wish.MI.M},
         std::int64_t{wish.MI.BG}, std::int64_t{wish.MI.F}, now});
    return database_.NewId();
}

void Clans::Add(std::int64_t account, std::int64_t clan, int grade, std::int64_t now) {
    database_.Run(
        "INSERT OR REPLACE INTO clan_member (account, clan, grade, since, seen) VALUES (?, ?, ?, ?, ?)",
        {account, clan, std::int64_t{grade}, now, now});
}
void Clans::SetGrade(std::int64_t account, int grade) {
    database_.Run("UPDATE clan_member SET grade = ? WHERE account = ?", {std::int64_t{grade}, account});
}
void Clans::Saw(std::int64_t account, std::int64_t now) {
    database_.Run("UPDATE clan_member SET seen = ? WHERE account = ?", {now, account});
}
void Clans::Remove(std::int64_t account) {
    database_.Run("DELETE FROM clan_member WHERE account = ?", {account});
}
void Clans::Close(std::int64_t clan) { database_.Run("DELETE FROM clan WHERE id = ?", {clan}); }

}  // namespace host
