#include "host/database.h"

#include <sqlite3.h>

#include <stdexcept>

namespace host {

namespace {

void Expect(sqlite3* handle, int result) {
    if (result == SQLITE_OK || result == SQLITE_DONE || result == SQLITE_ROW) return;
    const std::string why = std::string("the accounts can't be used: ") + sqlite3_errmsg(handle);
    if (result == SQLITE_NOTADB || result == SQLITE_CORRUPT) throw DamagedData(why);
    throw std::runtime_error(why);
}

}  // namespace

std::int64_t Database::Row::Number(int column) const { return sqlite3_column_int64(statement_, column); }

std::string Database::Row::Text(int column) const {
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
    return text ? std::string(text, sqlite3_column_bytes(statement_, column)) : "";
}

Database::Database(const std::filesystem::path& file) {
    std::filesystem::create_directories(file.parent_path());
    try {
        if (sqlite3_open(file.c_str(), &handle_) != SQLITE_OK)
            throw std::runtime_error(file.string() + " can't be used: " + sqlite3_errmsg(handle_));
        std::filesystem::permissions(
            file, std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
        // One program at a time. The log is synced when it is folded in: a lost power supply can cost the
        // last moments, a killed program nothing.
        for (const char* setting :
             {"PRAGMA locking_mode = EXCLUSIVE", "PRAGMA journal_mode = WAL", "PRAGMA synchronous = NORMAL",
              "PRAGMA foreign_keys = ON", "PRAGMA temp_store = MEMORY"})
            Run(setting);
    } catch (const std::exception& error) {
        // The settings are right: it is the file's head that isn't.
        const bool isDamaged = sqlite3_errcode(handle_) == SQLITE_ERROR;
        Close();
        if (isDamaged) throw DamagedData(error.what());
        throw;
    }
}

Database::~Database() { Close(); }

void Database::Check() {
    Run("PRAGMA quick_check(1)", {}, [](const Row& row) {
        if (row.Text(0) != "ok") throw DamagedData("the accounts are damaged: " + row.Text(0));
    });
}

void Database::Close() {
    for (const auto& [sql, statement] : statements_) sqlite3_finalize(statement);
    sqlite3_close(handle_);
}

sqlite3_stmt* Database::Prepared(std::string_view sql) {
    sqlite3_stmt*& statement = statements_[sql];
    if (!statement)
        Expect(handle_, sqlite3_prepare_v3(handle_, sql.data(), static_cast<int>(sql.size()),
                                           SQLITE_PREPARE_PERSISTENT, &statement, nullptr));
    return statement;
}

void Database::Run(std::string_view sql, std::initializer_list<Value> values,
                   const std::function<void(const Row&)>& onRow) {
    sqlite3_stmt* statement = Prepared(sql);
    struct Reset {
        sqlite3_stmt* statement;
        ~Reset() { sqlite3_reset(statement); }
    } reset{statement};
    int place = 0;
    for (const Value& value : values) {
        ++place;
        if (const auto* number = std::get_if<std::int64_t>(&value))
            Expect(handle_, sqlite3_bind_int64(statement, place, *number));
        else if (const auto* text = std::get_if<std::string_view>(&value))
            Expect(handle_, sqlite3_bind_text64(statement, place, text->data() ? text->data() : "",
                                                text->size(), SQLITE_TRANSIENT, SQLITE_UTF8));
        else
            Expect(handle_, sqlite3_bind_null(statement, place));
    }
    int result;
    while ((result = sqlite3_step(statement)) == SQLITE_ROW)
        if (onRow) onRow(Row(statement));
    Expect(handle_, result);
}

std::int64_t Database::NewId() const { return sqlite3_last_insert_rowid(handle_); }
int Database::Changed() const { return sqlite3_changes(handle_); }

void Database::Transaction(const std::function<void()>& work) {
    if (isWhole_) return work();
    Run("BEGIN");
    isWhole_ = true;
    try {
        work();
        isWhole_ = false;
        Run("COMMIT");
    } catch (...) {
        isWhole_ = false;
        onceWritten_.clear();
        if (!sqlite3_get_autocommit(handle_)) Run("ROLLBACK");
        throw;
    }
    for (const auto& act : std::exchange(onceWritten_, {})) act();
}

void Database::AfterCommit(std::function<void()> act) {
    isWhole_ ? onceWritten_.push_back(std::move(act)) : act();
}

}  // namespace host
