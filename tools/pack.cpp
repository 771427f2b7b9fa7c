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

// Returns a text that changes when the file is written: the file's path, size and date.
std::string PathSizeAndDate(const fs::path& file) {
    std::error_code ignored;  // a missing file is described by impossible numbers
    const auto size = fs::file_size(file, ignored);
    const auto written = fs::last_write_time(file, ignored).time_since_epoch().count();
    return file.string() + " " + std::to_string(size) + " " + std::to_string(written) + "\n";
}

// Returns a hash of the paths, sizes and dates of all sources, all packed files and the program. Reading the
// files' contents would take longer. While the hash stays the same, nothing has to be packed. The hash
// includes the packed files, because a full disk or a power cut may have damaged them.
std::string HashOfSourcesAndPackedFiles(const fs::path& contentFolder, const fs::path& outputFolder) {
    std::error_code ignored;
    const fs::path program = fs::read_symlink("/proc/self/exe", ignored);
    std::vector<std::string> fileStamps{PathSizeAndDate(program), PathSizeAndDate(outputFolder / "host.json"),
                                        PathSizeAndDate(outputFolder / "builtin.bundle")};
    for (const fs::path& folder : {contentFolder, outputFolder / "files"})
        for (const auto& entry : fs::recursive_directory_iterator(folder, ignored))
            if (entry.is_regular_file(ignored)) fileStamps.push_back(PathSizeAndDate(entry.path()));
    // The order of files in a folder is arbitrary, and the hash mustn't depend on it.
    std::sort(fileStamps.begin(), fileStamps.end());
    std::string all;
    for (const std::string& stamp : fileStamps) all += stamp;
    return engine::HashHex(all);
}

// Lets only one process pack at a time. If two games are started on one machine at the same time, the second
// one waits, and then uses what the first one has packed.
class FileLock {
public:
    explicit FileLock(const fs::path& path) {
        std::error_code ignored;
        fs::create_directories(path.parent_path(), ignored);
        file_ = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0644);
        if (file_ >= 0) flock(file_, LOCK_EX);
    }
    ~FileLock() {
        if (file_ >= 0) close(file_);
    }
    FileLock(const FileLock&) = delete;
    FileLock& operator=(const FileLock&) = delete;

private:
    int file_;
};

}  // namespace

// Turns the sources in `contentFolder` into the files that the servers and clients read. Does nothing if
// nothing has changed since the last time.
PackReport Pack(const fs::path& contentFolder, const fs::path& outputFolder) {
    const FileLock lock(outputFolder / "lock");
    const fs::path hashFile = outputFolder / "state";  // has the hash after the last complete packing
    if (engine::ReadFile(hashFile) == HashOfSourcesAndPackedFiles(contentFolder, outputFolder)) return {};

    ContentBuilder builder(contentFolder, outputFolder);
    builder.GenerateWeaponSources();  // first, because it generates sounds, layouts and tables to pack
    PackFonts(builder);
    PackTextures(builder);
    PackAtlases(builder);
    PackMaterials(builder);
    PackSounds(builder);
    PackAnimations(builder);
    PackLayouts(builder);
    PackTables(builder);  // last, because tables refer to all other assets
    builder.PackBundles();
    builder.CheckBundles();
    builder.WriteFiles();  // keeps the old files if there are errors

    // The hash is only stored if nothing is wrong or missing. Otherwise the next run packs again, and so
    // repeats the messages.
    const PackReport& report = builder.report;
    if (report.errors.empty() && report.missing.empty())
        engine::WriteFile(hashFile, HashOfSourcesAndPackedFiles(contentFolder, outputFolder));
    return std::move(builder.report);
}

}  // namespace tools
