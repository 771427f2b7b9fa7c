#include "host/friends.h"

namespace host {

Friends::Friends(Database& database) : database_(database) {}

Friends::State Friends::Of(std::int64_t account, std::int64_t other) {
    State state = State::None;
    database_.Run("SELECT state FROM friend WHERE account = ? AND other = ?", {account, other},
                  [&](const Database::Row& row) { state = State(row.Number(0)); });
    return state;
}

std::vector<Friends::Known> Friends::All(std::int64_t account) {
    std::vector<Known> all;
    database_.Run("SELECT other, state FROM friend WHERE account = ? ORDER BY rowid", {account},
                  [&](const Database::Row& row) {
                      all.push_back({row.Number(0), State(row.Number(1))});
                  });
    return all;
}

int Friends::Count(std::int64_t account, State state) {
    int count = 0;
    database_.Run("SELECT COUNT(*) FROM friend WHERE account = ? AND state = ?",
                  {account, std::int64_t(state)},
                  [&](const Database::Row& row) { count = static_cast<int>(row.Number(0)); });
    return count;
}

std::vector<Friends::Known> Friends::WhoKnow(std::int64_t account) {
    std::vector<Known> all;
    database_.Run("SELECT account, state FROM friend WHERE other = ?", {account},
                  [&](const Database::Row& row) {
                      all.push_back({row.Number(0), State(row.Number(1))});
                  });
    return all;
}

bool Friends::AreStrangers(std::int64_t account, std::int64_t other) {
    const State knows = Of(other, account);
    return account != other && Of(account, other) == State::None && knows != State::Request &&
           knows != State::BlockList;
}

// From any account on, and from the first one if there are too few behind it: nobody has to go through all.
std::vector<std::int64_t> Friends::Strangers(std::int64_t account, int most) {
    std::int64_t last = 0;
    database_.Run("SELECT MAX(id) FROM account", {}, [&](const Database::Row& row) { last = row.Number(0); });
    const std::int64_t from = random_.NextInt(0, static_cast<int>(last) + 1);
    std::vector<std::int64_t> all;
    for (const auto& [first, end] : {std::pair(from, last + 1), std::pair(std::int64_t{0}, from)})
        database_.Run(
            "SELECT id FROM account WHERE id >= ? AND id < ? AND name IS NOT NULL AND id != ?"
            " AND id NOT IN (SELECT other FROM friend WHERE account = ?)"
            " AND id NOT IN (SELECT account FROM friend WHERE other = ? AND state IN (?, ?))"
            " ORDER BY id LIMIT ?",
            {first, end, account, account, account, std::int64_t(State::Request),
             std::int64_t(State::BlockList), most - static_cast<std::int64_t>(all.size())},
            [&](const Database::Row& row) { all.push_back(row.Number(0)); });
    return all;
}

void Friends::Set(std::int64_t account, std::int64_t other, State state) {
    if (state == State::None)
        database_.Run("DELETE FROM friend WHERE account = ? AND other = ?", {account, other});
    else
        database_.Run("INSERT OR REPLACE INTO friend (account, other, state) VALUES (?, ?, ?)",
                      {account, other, std::int64_t(state)});
}

void Friends::Forget(std::int64_t account, State state) {
    database_.Run("DELETE FROM friend WHERE account = ? AND state = ?", {account, std::int64_t(state)});
}

}  // namespace host
