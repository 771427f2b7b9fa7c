#include "host/friends.h"

namespace host {

Friends::Friends(Database& database) : database_(database) {}

Friends::State Friends::StateOf(std::int64_t accountId, std::int64_t otherId) {
    State state = State::None;
    database_.Run("SELECT state FROM friend WHERE account = ? AND other = ?", {accountId, otherId},
                  [&](const Database::Row& row) { state = State(row.Number(0)); });
    return state;
}

std::vector<Friends::Relation> Friends::ReadRelations(std::string_view sql, std::int64_t accountId) {
    std::vector<Relation> relations;
    database_.Run(sql, {accountId}, [&](const Database::Row& row) {
        relations.push_back({.accountId = row.Number(0), .state = State(row.Number(1))});
    });
    return relations;
}

std::vector<Friends::Relation> Friends::RelationsFrom(std::int64_t accountId) {
    return ReadRelations("SELECT other, state FROM friend WHERE account = ? ORDER BY rowid", accountId);
}

std::vector<Friends::Relation> Friends::RelationsTo(std::int64_t accountId) {
    return ReadRelations("SELECT account, state FROM friend WHERE other = ?", accountId);
}

int Friends::Count(std::int64_t accountId, State state) {
    int count = 0;
    database_.Run("SELECT COUNT(*) FROM friend WHERE account = ? AND state = ?",
                  {accountId, std::int64_t(state)},
                  [&](const Database::Row& row) { count = static_cast<int>(row.Number(0)); });
    return count;
}

bool Friends::CanRecommend(std::int64_t accountId, std::int64_t otherId) {
    const State stateForOther = StateOf(otherId, accountId);
    const bool hasAskedOrIsBlocked = stateForOther == State::Request || stateForOther == State::BlockList;
    return accountId != otherId && StateOf(accountId, otherId) == State::None && !hasAskedOrIsBlocked;
}

// Returns random players who can be recommended to this one as friends. Searches from a random account on,
// and then from the first account up to there. That way, only as many accounts are read as are needed.
std::vector<std::int64_t> Friends::RandomRecommendablePlayers(std::int64_t accountId, int maxCount) {
    std::int64_t lastId = 0;
    database_.Run("SELECT MAX(id) FROM account", {},
                  [&](const Database::Row& row) { lastId = row.Number(0); });
    const std::int64_t start = random_.NextInt(0, static_cast<int>(lastId) + 1);
    std::vector<std::int64_t> players = FindRecommendablePlayers(accountId, start, lastId + 1, maxCount);
    const int missingCount = maxCount - static_cast<int>(players.size());
    const std::vector<std::int64_t> others = FindRecommendablePlayers(accountId, 0, start, missingCount);
    players.insert(players.end(), others.begin(), others.end());
    return players;
}

// Returns up to `maxCount` players who can be recommended to a player as new friends. Only ids from `firstId`
// to below `endId` are searched: the caller begins at a random id, so that the recommendations change.
std::vector<std::int64_t> Friends::FindRecommendablePlayers(std::int64_t accountId, std::int64_t firstId,
                                                            std::int64_t endId, int maxCount) {
    const auto requestReceived = std::int64_t(State::Request), blocked = std::int64_t(State::BlockList);
    std::vector<std::int64_t> players;
    // In the table `friend`, `account` is the owner of a list, and `other` a player in it.
    database_.Run(
        // not those who haven't chosen a nickname yet
        "SELECT id FROM account WHERE id >= ?2 AND id < ?3 AND name IS NOT NULL AND id != ?1"
        // not those who are in one of the player's own lists
        " AND id NOT IN (SELECT other FROM friend WHERE account = ?1)"
        // not those who have blocked the player, or got a friend request from him
        " AND id NOT IN (SELECT account FROM friend WHERE other = ?1 AND state IN (?4, ?5))"
        " ORDER BY id LIMIT ?6",
        {accountId, firstId, endId, requestReceived, blocked, std::int64_t{maxCount}},
        [&](const Database::Row& row) { players.push_back(row.Number(0)); });
    return players;
}

void Friends::SetState(std::int64_t accountId, std::int64_t otherId, State state) {
    if (state == State::None)
        database_.Run("DELETE FROM friend WHERE account = ? AND other = ?", {accountId, otherId});
    else
        database_.Run("INSERT OR REPLACE INTO friend (account, other, state) VALUES (?, ?, ?)",
                      {accountId, otherId, std::int64_t(state)});
}

void Friends::RemoveAllWithState(std::int64_t accountId, State state) {
    database_.Run("DELETE FROM friend WHERE account = ? AND state = ?", {accountId, std::int64_t(state)});
}

}  // namespace host
