// Prepares each run of the tests: the clock shows noon, so that no test runs into midnight, and temporary
// files get a folder of their own, because several runs may go on at the same time.
#include <cstdlib>
#include <filesystem>

#include "engine/core/date.h"

namespace {

struct TestEnvironment {
    std::string folder = (std::filesystem::temp_directory_path() / "tests.XXXXXX").string();

    TestEnvironment() {
        if (mkdtemp(folder.data())) setenv("TMPDIR", folder.c_str(), 1);
        engine::Date::UseTimeZoneWhereItIsNoon();
    }
    ~TestEnvironment() {
        std::error_code ignored;
        std::filesystem::remove_all(folder, ignored);
    }
} environment;  // is created before the first test, and destroyed after the last one

}  // namespace
