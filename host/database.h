// A SQLite file. What was written is there after the program was killed; what a crash interrupted isn't.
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

    explicit Database(const std::filesystem::path& file);  // throws if another program uses it
    ~Database();
    Database(const Database&) = delete;
    void Check();  // throws DamagedData if any of it is

    // `sql` is a constant: values come by "?" only. `onRow` may not start another statement of the same text.
    void Run(std::string_view sql, std::initializer_list<Value> values = {},
             const std::function<void(const Row&)>& onRow = {});
    std::int64_t NewId() const;  // of the row inserted last
    int Changed() const;         // how many rows the last statement changed

    // All that the work writes, or nothing if it throws. May stand in another one.
    void Transaction(const std::function<void()>& work);
    void AfterCommit(std::function<void()> act);  // what is being written; never, if that fails

private:
    sqlite3_stmt* Prepared(std::string_view sql);
    void Close();

    sqlite3* handle_ = nullptr;
    std::unordered_map<std::string_view, sqlite3_stmt*> statements_;
    bool isWhole_ = false;
    std::vector<std::function<void()>> onceWritten_;
};

}  // namespace host
