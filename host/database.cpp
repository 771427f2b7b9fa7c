#include "host/database.h"

#include <sqlite3.h>

#include <stdexcept>

namespace host {

namespace {

void ThrowIfError(sqlite3* handle, int result) {
    if (result == SQLITE_OK || result == SQLITE_DONE || result == SQLITE_ROW) return;
    const std::string message = std::string("accounts database: ") + sqlite3_errmsg(handle);
    if (result == SQLITE_NOTADB || result == SQLITE_CORRUPT) throw DamagedData(message);
    throw std::runtime_error(message);
}

// Sets the value for one of the question marks in a statement. Returns a result code of SQLite.
int Bind(sqlite3_stmt* statement, int parameter, const Database::Value& value) {
    if (const auto* number = std::get_if<std::int64_t>(&value))
        return sqlite3_bind_int64(statement, parameter, *number);
    if (const auto* text = std::get_if<std::string_view>(&value)) {
        const char* characters = text->data() ? text->data() : "";  // a null pointer would be stored as NULL
        return sqlite3_bind_text64(statement, parameter, characters, text->size(), SQLITE_TRANSIENT,
                                   SQLITE_UTF8);
    }
    return sqlite3_bind_null(statement, parameter);
}

// Sets the values for all question marks in a statement.
void BindAll(sqlite3* handle, sqlite3_stmt* statement, std::initializer_list<Database::Value> values) {
    int parameter = 0;
    for (const Database::Value& value : values) {
        ++parameter;  // SQLite counts from 1
        ThrowIfError(handle, Bind(statement, parameter, value));
    }
}

// Runs a statement up to the next row of its result. Returns false if there are no more rows.
bool StepToNextRow(sqlite3* handle, sqlite3_stmt* statement) {
    const int result = sqlite3_step(statement);
    ThrowIfError(handle, result);
    return result == SQLITE_ROW;
}

}  // namespace

std::int64_t Database::Row::Number(int column) const { return sqlite3_column_int64(statement_, column); }

std::string Database::Row::Text(int column) const {
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
    return text ? std::string(text, sqlite3_column_bytes(statement_, column)) : "";
}

// Opens the file, or creates it. Throws DamagedData if it isn't a database.
Database::Database(const std::filesystem::path& file) {
    std::filesystem::create_directories(file.parent_path());
    try {
        if (sqlite3_open(file.c_str(), &handle_) != SQLITE_OK)
            throw std::runtime_error("can't open " + file.string() + ": " + sqlite3_errmsg(handle_));
        // The file contains the secret keys of all players. Therefore other users of this machine must not be
        // able to read it.
        std::filesystem::permissions(
            file, std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
        // The file is locked for other programs. With this journal and synchronisation, a killed program
        // loses nothing, and a power failure only the last moments.
        for (const char* setting :
             {"PRAGMA locking_mode = EXCLUSIVE", "PRAGMA journal_mode = WAL", "PRAGMA synchronous = NORMAL",
              "PRAGMA foreign_keys = ON", "PRAGMA temp_store = MEMORY"})
            Run(setting);
    } catch (const std::exception& error) {
        // The settings above are valid SQL, so that a general error can only come from a damaged file header.
        const bool isDamaged = sqlite3_errcode(handle_) == SQLITE_ERROR;
        Close();
        if (isDamaged) throw DamagedData(error.what());
        throw;
    }
}

Database::~Database() { Close(); }

void Database::CheckIntegrity() {
    Run("PRAGMA quick_check(1)", {}, [](const Row& row) {
        if (row.Text(0) != "ok") throw DamagedData("accounts database is damaged: " + row.Text(0));
    });
}

void Database::Close() {
    for (const auto& [sql, statement] : statements_) sqlite3_finalize(statement);
    sqlite3_close(handle_);
}

// Compiles an SQL text at its first use, and returns the same statement from then on.
sqlite3_stmt* Database::FindOrPrepare(std::string_view sql) {
    sqlite3_stmt*& statement = statements_[sql];
    if (!statement)
        ThrowIfError(handle_, sqlite3_prepare_v3(handle_, sql.data(), static_cast<int>(sql.size()),
                                                 SQLITE_PREPARE_PERSISTENT, &statement, nullptr));
    return statement;
}

// Runs an SQL statement with these values in place of its question marks, and calls `onRow` for each row of
// the result. `onRow` can run other statements, but not the same one, because it is still in use. `sql` must
// be a string constant, because `statements_` goes on using its text as a key.
void Database::Run(std::string_view sql, std::initializer_list<Value> values,
                   const std::function<void(const Row&)>& onRow) {
    sqlite3_stmt* statement = FindOrPrepare(sql);
    struct ResetAtEnd {  // also after an exception, because the statement is used again
        sqlite3_stmt* statement;
        ~ResetAtEnd() { sqlite3_reset(statement); }
    } resetAtEnd{statement};
    BindAll(handle_, statement, values);
    while (StepToNextRow(handle_, statement))
        if (onRow) onRow(Row(statement));
}

std::int64_t Database::LastInsertId() const { return sqlite3_last_insert_rowid(handle_); }
int Database::RowsChangedByLastStatement() const { return sqlite3_changes(handle_); }

// Writes all changes that `work` makes to the file, or none if it throws. Then runs the actions that `work`
// has passed to RunAfterCommit().
//
// Inside another transaction, `work` becomes a part of that one. If it throws there, the outer transaction
// has to fail, too, and must not catch the exception: the changes of `work` can't be undone separately.
void Database::RunInTransaction(const std::function<void()>& work) {
    if (isInTransaction_) return work();
    Run("BEGIN");
    isInTransaction_ = true;
    try {
        work();
        Run("COMMIT");
    } catch (...) {
        isInTransaction_ = false;
        actionsAfterCommit_.clear();
        RollBackIfStillOpen();
        throw;
    }
    isInTransaction_ = false;
    RunActionsAfterCommit();
}

// After some errors, for example if the disk is full, SQLite has already rolled back by itself.
void Database::RollBackIfStillOpen() {
    const bool isOpen = sqlite3_get_autocommit(handle_) == 0;
    if (isOpen) Run("ROLLBACK");
}

// An action must not throw: the caller of RunInTransaction() would think that nothing was written.
void Database::RunActionsAfterCommit() {
    // Empties the list first, because an action may start another transaction, which would run them again.
    const auto actions = std::exchange(actionsAfterCommit_, {});
    for (const auto& action : actions) action();
}

void Database::RunAfterCommit(std::function<void()> action) {
    if (isInTransaction_)
        actionsAfterCommit_.push_back(std::move(action));
    else
        action();
}

}  // namespace host
