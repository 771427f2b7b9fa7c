// Brings the accounts database of an older version of the game up to date, so that players keep what they
// own.
#pragma once

#include <filesystem>
#include <stdexcept>

#include "host/database.h"

namespace host {

struct NewerData : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Runs all migrations that the file lacks. If one fails, the file stays as it was, and a copy of it is kept
// beside it. Throws NewerData if a later version of the game has written the file.
void MigrateDatabase(Database& database, const std::filesystem::path& file);

}  // namespace host
