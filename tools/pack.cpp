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

// Returns all files in a folder and its subfolders. The folder may be missing.
std::vector<fs::path> FilesBelow(const fs::path& folder) {
    std::vector<fs::path> files;
    std::error_code ignored;
    for (const auto& entry : fs::recursive_directory_iterator(folder, ignored))
        if (entry.is_regular_file(ignored)) files.push_back(entry.path());
    return files;
}

// Returns the files for clients and servers, without the packer's own files, like the lock and the cache.
std::vector<fs::path> PackedFiles(const fs::path& outputFolder) {
    std::vector<fs::path> files = FilesBelow(outputFolder / "files");
    files.push_back(outputFolder / "host.json");
    files.push_back(outputFolder / "builtin.bundle");
    return files;
}

// Returns a hash that changes when something has to be packed again: when a source has changed, when the
// program has, which may pack differently now, or when a full disk or a power cut has damaged packed files.
// Only uses the files' paths, sizes and dates, because reading all files would take longer.
std::string HashOfSourcesAndPackedFiles(const fs::path& contentFolder, const fs::path& outputFolder) {
    std::error_code ignored;
    const fs::path program = fs::read_symlink("/proc/self/exe", ignored);
    std::vector<std::string> fileStamps{PathSizeAndDate(program)};
    for (const fs::path& file : FilesBelow(contentFolder)) fileStamps.push_back(PathSizeAndDate(file));
    for (const fs::path& file : PackedFiles(outputFolder)) fileStamps.push_back(PathSizeAndDate(file));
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
    PackTables(builder);  // after all assets, because tables refer to them
    PackLegalTexts(builder);
    builder.PackBundles();
    builder.CheckBundles();
    builder.WriteFiles();  // keeps the old files if there are errors

    // The hash is only stored if nothing is wrong or missing. Otherwise the next run packs again, and so
    // repeats the messages.
    const PackReport& report = builder.report;
    if (report.errors.empty() && report.warnings.empty())
        engine::WriteFile(hashFile, HashOfSourcesAndPackedFiles(contentFolder, outputFolder));
    return std::move(builder.report);
}

}  // namespace tools
