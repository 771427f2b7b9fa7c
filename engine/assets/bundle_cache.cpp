#include "engine/assets/bundle_cache.h"

#include <algorithm>
#include <chrono>

#include "engine/core/cipher.h"
#include "engine/core/files.h"
#include "engine/core/log.h"

namespace engine {

namespace {

// A bundle's hash becomes the name of a file, so it must consist of 32 hexadecimal digits. Anything else,
// such as "../", could lead to another folder.
bool IsValidHash(const BundleHash& hash) {
    return hash.size() == 32 && hash.find_first_not_of("0123456789abcdef") == hash.npos;
}

// Whether the file is the undamaged version of a bundle that has this hash. The search for damage is slow, so
// it is skipped if the download has already done it.
bool IsIntactBundle(const BundleCache::FetchedFile& file, const BundleHash& hash) {
    return Bundle::ReadHash(file.bytes) == hash && (file.isVerified || Bundle::IsIntact(file.bytes));
}

// Returns all files in the folder and its subfolders.
std::vector<std::filesystem::path> ListFilesRecursively(const std::filesystem::path& folder) {
    std::vector<std::filesystem::path> files;
    std::error_code error;
    for (std::filesystem::recursive_directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        std::error_code ignored;  // another thread may delete the file meanwhile
        if (entry->is_regular_file(ignored)) files.push_back(entry->path());
    }
    return files;
}

// Returns the hashes of all undamaged bundles in the folder and its subfolders, so that OpenStored() can skip
// its own check. The name of each file is the hash that its contents must have.
std::unordered_set<BundleHash> FindIntactBundles(const std::filesystem::path& folder) {
    std::unordered_set<BundleHash> intact;
    for (const std::filesystem::path& file : ListFilesRecursively(folder)) {
        const auto bytes = ReadFile(file);
        const BundleHash expectedHash = file.filename();
        if (bytes && IsIntactBundle(*bytes, expectedHash)) intact.insert(expectedHash);
    }
    return intact;
}

}  // namespace

BundleCache::BundleCache(std::filesystem::path folder, Fetch fetch)
    : folder_(std::move(folder)),
      download_(std::move(fetch)),
      startupCheck_(std::async(std::launch::async, &FindIntactBundles, folder_)) {}

// Returns the folder for the versions of a bundle. The hash of the bundle's name is the folder's name,
// because bundle names come from downloaded tables, and could lead to any path on the device.
std::filesystem::path BundleCache::FolderOf(const std::string& bundleName) const {
    return folder_ / HashHex(bundleName);
}

bool BundleCache::Has(const std::string& bundleName, const BundleHash& hash) const {
    std::error_code ignored;
    return IsValidHash(hash) && std::filesystem::exists(FolderOf(bundleName) / hash, ignored);
}

// Returns null if the version with this hash isn't stored, or if the stored file is damaged. Checking a file
// takes long, so files that have been found intact at the start of the program aren't checked again.
std::shared_ptr<Bundle> BundleCache::OpenStored(const std::string& bundleName, const BundleHash& hash) {
    if (!Has(bundleName, hash)) return nullptr;
    const bool isCheckFinished =
        startupCheck_.valid() && startupCheck_.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    if (isCheckFinished) intactBundles_.merge(startupCheck_.get());
    auto opened = Bundle::OpenFile(bundleName, FolderOf(bundleName) / hash, intactBundles_.contains(hash));
    if (opened && Bundle::ReadHash(opened->Bytes()) == hash) return opened;
    Log("bundle " + bundleName + ": the stored copy is damaged, downloading it again");
    return nullptr;
}

// Opens the version of a bundle that has this hash. A missing version is downloaded and stored first. If it
// can't be stored, the bundle is opened from memory.
void BundleCache::Open(const std::string& bundleName, const BundleHash& hash, int priority,
                       Handler<std::shared_ptr<Bundle>> onDone) {
    if (auto stored = OpenStored(bundleName, hash)) return onDone(std::move(stored));
    FetchVerified(bundleName, hash, priority, [this, bundleName, hash, onDone](const auto& file) {
        if (!file) return onDone(nullptr);
        const bool isStored = Store(bundleName, hash, file->bytes);
        onDone(isStored ? OpenStored(bundleName, hash) : Bundle::Open(bundleName, std::string(file->bytes)));
    });
}

void BundleCache::Prefetch(const std::string& bundleName, const BundleHash& hash, int priority,
                           Handler<bool> onDone) {
    if (Has(bundleName, hash)) return onDone(true);
    FetchVerified(bundleName, hash, priority, [this, bundleName, hash, onDone](const auto& file) {
        if (file) Store(bundleName, hash, file->bytes);
        onDone(file.has_value());
    });
}

// Downloads one version of a bundle. `contentHash` is the hash of that version's contents. Calls `onDone`
// with null if the download fails, or if the file is damaged or another version. If this cache is destroyed
// before the download ends, `onDone` isn't called.
void BundleCache::FetchVerified(const std::string& bundleName, const BundleHash& contentHash, int priority,
                                FetchCallback onDone) {
    if (!IsValidHash(contentHash)) {
        Log("bundle " + bundleName + ": invalid version: " + contentHash);
        return onDone({});
    }
    const auto checkAndPassOn = [weakSelf = Ref<BundleCache>(this), bundleName, contentHash,
                                 onDone](const std::optional<FetchedFile>& file) {
        const bool isCacheDestroyed = !weakSelf;
        if (isCacheDestroyed) return;  // `onDone` uses the cache
        if (!file) return onDone({});
        if (!IsIntactBundle(*file, contentHash)) {
            Log("bundle " + bundleName + ": the downloaded file isn't version " + contentHash);
            return onDone({});
        }
        onDone(file);
    };
    download_(bundleName, contentHash, priority, checkAndPassOn);
}

// Stores a bundle's file, and deletes all other versions of the bundle. Returns false if the file can't be
// written.
bool BundleCache::Store(const std::string& bundleName, const BundleHash& hash, std::string_view bytes) {
    const auto folder = FolderOf(bundleName);
    if (!WriteFile(folder / hash, bytes, false)) return false;
    intactBundles_.insert(hash);
    std::error_code ignored;
    for (const auto& file : std::filesystem::directory_iterator(folder, ignored))
        if (file.path().filename() != hash) std::filesystem::remove(file.path(), ignored);
    return true;
}

}  // namespace engine
