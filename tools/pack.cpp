#include "tools/pack.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include "engine/core/cipher.h"
#include "engine/core/files.h"
#include "tools/workshop.h"

namespace fs = std::filesystem;

namespace tools {

namespace {

// Changes with any source and with the program.
std::string StateOf(const fs::path& content) {
    std::error_code none;
    const auto self = fs::last_write_time(fs::read_symlink("/proc/self/exe", none), none);
    std::vector<std::string> files{std::to_string(self.time_since_epoch().count())};
    for (const auto& entry : fs::recursive_directory_iterator(content))
        if (entry.is_regular_file())
            files.push_back(entry.path().string() + " " + std::to_string(entry.file_size()) + " " +
                            std::to_string(entry.last_write_time().time_since_epoch().count()));
    std::sort(files.begin(), files.end());
    std::string all;
    for (const std::string& file : files) all += file + "\n";
    return all;
}

// Two players on one machine may start at the same time: the second finds what the first has made.
class Lock {
public:
    explicit Lock(const fs::path& file) {
        std::error_code none;
        fs::create_directories(file.parent_path(), none);
        file_ = open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0644);
        if (file_ >= 0) flock(file_, LOCK_EX);
    }
    ~Lock() {
        if (file_ >= 0) close(file_);
    }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

private:
    int file_;
};

}  // namespace

PackReport Pack(const fs::path& content, const fs::path& out) {
    const Lock lock(out / "lock");
    Workshop shop(content, out);
    const std::string state = engine::HashOf(StateOf(content));
    if (engine::ReadFile(out / "state") == state) return {};

    shop.ReadWeapons();
    // Tables come last: they name what the others bring.
    for (const auto part : {&PackFonts, &PackPictures, &PackAtlases, &PackMaterials, &PackSounds,
                            &PackAnimations, &PackLayouts, &PackTables})
        part(shop);
    shop.WriteBundles();
    shop.WriteFiles();
    // What is missing is said again next time.
    if (shop.report.mistakes.empty() && shop.report.missing.empty()) engine::WriteFile(out / "state", state);
    return std::move(shop.report);
}

}  // namespace tools
