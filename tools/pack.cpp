#include "tools/pack.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include "engine/core/cipher.h"
#include "engine/core/files.h"
#include "tools/content_builder.h"

namespace fs = std::filesystem;

namespace tools {

namespace {

// Changes with any source, with the program, and with what was made of them: a full disk, a power cut or a
// tidy hand may have taken some of that.
std::string StateOf(const fs::path& content, const fs::path& out) {
    std::vector<std::string> files;
    const auto add = [&](const fs::path& file) {
        std::error_code none;
        const auto size = fs::file_size(file, none);
        const auto written = fs::last_write_time(file, none).time_since_epoch().count();
        files.push_back(file.string() + " " + std::to_string(size) + " " + std::to_string(written));
    };
    std::error_code none;
    for (const fs::path& file :
         {fs::read_symlink("/proc/self/exe", none), out / "host.json", out / "builtin.bundle"})
        add(file);
    for (const fs::path& folder : {content, out / "files"})
        for (const auto& entry : fs::recursive_directory_iterator(folder, none))
            if (entry.is_regular_file(none)) add(entry.path());
    std::sort(files.begin(), files.end());
    std::string all;
    for (const std::string& file : files) all += file + "\n";
    return engine::HashOf(all);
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
    ContentBuilder shop(content, out);
    if (engine::ReadFile(out / "state") == StateOf(content, out)) return {};

    shop.ReadWeapons();
    // Tables come last: they name what the others bring.
    for (const auto part : {&PackFonts, &PackPictures, &PackAtlases, &PackMaterials, &PackSounds,
                            &PackAnimations, &PackLayouts, &PackTables})
        part(shop);
    shop.WriteBundles();
    shop.OpenBundles();
    shop.WriteFiles();
    // What is missing is said again next time.
    if (shop.report.errors.empty() && shop.report.missing.empty())
        engine::WriteFile(out / "state", StateOf(content, out));
    return std::move(shop.report);
}

}  // namespace tools
