// A SQLite file. Changes survive when the program is killed, and an interrupted transaction leaves no trace.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <initializer_list>
#include <stdexcept>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>
#include <vector>

struct sqlite3;
struct sqlite3_stmt;

namespace host {

struct DamagedData : std::runtime_error {
    using std::runtime_error::runtime_error;
};

class Database {
public:
    using Value = std::variant<std::nullptr_t, std::int64_t, std::string_view>;

    class Row {
    public:
        explicit Row(sqlite3_stmt* statement) : statement_(statement) {}
        std::int64_t Number(int column) const;
        std::string Text(int column) const;

    private:
        sqlite3_stmt* statement_;
    };

    explicit Database(const std::filesystem::path& file);  // throws if another program uses the file
    ~Database();
    Database(const Database&) = delete;
    void CheckIntegrity();  // throws DamagedData if any part of the file is damaged

    // `sql` must be a string constant, because the cache of prepared statements refers to it. It has a "?"
    // for each of the values. `onRow` must not run the same statement again.
    void Run(std::string_view sql, std::initializer_list<Value> values = {},
             const std::function<void(const Row&)>& onRow = {});
    std::int64_t LastInsertId() const;
    int RowsChangedByLastStatement() const;

    // Writes all changes that `work` makes, or none of them if it throws. A transaction inside another one
    // becomes a part of it: if the inner one throws, the outer `work` must not catch that, because the
    // changes that were made until then would be written.
    void RunInTransaction(const std::function<void()>& work);
    // Calls `action` when the current transaction is written, or at once if there is none. If the transaction
    // fails, `action` is never called.
    void RunAfterCommit(std::function<void()> action);

private:
    sqlite3_stmt* FindOrPrepare(std::string_view sql);
    void Close();
    void RollBackIfStillOpen();
    void RunActionsAfterCommit();

    sqlite3* handle_ = nullptr;
    std::unordered_map<std::string_view, sqlite3_stmt*> statements_;  // prepared ones, by their text
    bool isInTransaction_ = false;
    std::vector<std::function<void()>> actionsAfterCommit_;  // see RunAfterCommit()
};

}  // namespace host
