// Each run of the tests has a folder of its own for temporary files: several may go on at the same time.
#include <cstdlib>
#include <filesystem>

namespace {

struct OwnFolder {
    std::string name = (std::filesystem::temp_directory_path() / "tests.XXXXXX").string();

    OwnFolder() {
        if (mkdtemp(name.data())) setenv("TMPDIR", name.c_str(), 1);
    }
    ~OwnFolder() {
        std::error_code none;
        std::filesystem::remove_all(name, none);
    }
} folder;

}  // namespace
