// Each run of the tests begins at noon, in a folder of its own for temporary files: several may go on at the
// same time.
#include <cstdlib>
#include <filesystem>

#include "engine/core/date.h"

namespace {

struct TestEnvironment {
    std::string name = (std::filesystem::temp_directory_path() / "tests.XXXXXX").string();

    TestEnvironment() {
        if (mkdtemp(name.data())) setenv("TMPDIR", name.c_str(), 1);
        engine::Date::SetTimeZoneToNoon();
    }
    ~TestEnvironment() {
        std::error_code none;
        std::filesystem::remove_all(name, none);
    }
} place;

}  // namespace
