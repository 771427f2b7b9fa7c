// The database from each version of the game to the next: what players have outlives them all.
#pragma once

#include <filesystem>
#include <stdexcept>

#include "host/database.h"

namespace host {

struct NewerData : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// All steps that are still to be done, or none: if one fails, the file is as it was, and a copy stands beside
// it. Throws NewerData if a later version has written it.
void MigrateDatabase(Database& database, const std::filesystem::path& file);

}  // namespace host
