#include "engine/assets/bundle_cache.h"

#include <algorithm>
#include <chrono>

#include "engine/core/cipher.h"
#include "engine/core/files.h"
#include "engine/core/log.h"

namespace engine {

namespace {

// A version becomes the name of a file, so it must consist of 32 hexadecimal digits. Anything else, such as
// "../", could lead to another folder.
bool IsValidHash(const BundleHash& version) {
    return version.size() == 32 && version.find_first_not_of("0123456789abcdef") == version.npos;
}

// Returns the versions of all undamaged bundles in the folder. A version is the hash of a bundle's contents,
// and also the name of its file. Other threads may delete files at the same time.
std::unordered_set<BundleHash> FindIntactBundles(const std::filesystem::path& folder) {
    std::unordered_set<BundleHash> intact;
    std::error_code error;
    for (std::filesystem::recursive_directory_iterator file(folder, error), end; !error && file != end;
         file.increment(error)) {
        std::error_code ignored;
        if (!file->is_regular_file(ignored)) continue;
        const auto bytes = ReadFile(file->path());
        const std::string version = file->path().filename();
        if (bytes && Bundle::ReadHash(*bytes) == version && Bundle::IsIntact(*bytes)) intact.insert(version);
    }
    return intact;
}

}  // namespace

BundleCache::BundleCache(std::filesystem::path folder, Fetch fetch)
    : folder_(std::move(folder)),
      download_(std::move(fetch)),
      startupCheck_(std::async(std::launch::async, &FindIntactBundles, folder_)) {}

// The folder is called by the hash of the bundle's name. Names come from downloaded tables, and could
// otherwise lead to any path on the device.
std::filesystem::path BundleCache::FolderOf(const std::string& bundle) const {
    return folder_ / HashHex(bundle);
}

bool BundleCache::Has(const std::string& bundle, const BundleHash& version) const {
    std::error_code ignored;
    return IsValidHash(version) && std::filesystem::exists(FolderOf(bundle) / version, ignored);
}

// Returns null if this version isn't stored, or if the stored file is damaged. Checking a file takes long, so
// files that have been found intact at the start of the program aren't checked again.
std::shared_ptr<Bundle> BundleCache::OpenStored(const std::string& bundle, const BundleHash& version) {
    if (!Has(bundle, version)) return nullptr;
    const bool isCheckFinished =
        startupCheck_.valid() && startupCheck_.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    if (isCheckFinished) intactBundles_.merge(startupCheck_.get());
    auto opened = Bundle::OpenFile(bundle, FolderOf(bundle) / version, intactBundles_.contains(version));
    if (opened && Bundle::ReadHash(opened->Bytes()) == version) return opened;
    Log("bundle " + bundle + ": the stored copy is damaged, downloading it again");
    return nullptr;
}

// Opens the stored version, or downloads, stores and opens it. If it can't be stored, the bundle is
// opened from memory.
void BundleCache::Open(const std::string& bundle, const BundleHash& version, int priority,
                       Handler<std::shared_ptr<Bundle>> onDone) {
    if (auto stored = OpenStored(bundle, version)) return onDone(std::move(stored));
    FetchVerified(bundle, version, priority, [this, bundle, version, onDone](const auto& file) {
        if (!file) return onDone(nullptr);
        const bool isStored = Store(bundle, version, file->bytes);
        onDone(isStored ? OpenStored(bundle, version) : Bundle::Open(bundle, std::string(file->bytes)));
    });
}

void BundleCache::Prefetch(const std::string& bundle, const BundleHash& version, int priority,
                           Handler<bool> onDone) {
    if (Has(bundle, version)) return onDone(true);
    FetchVerified(bundle, version, priority, [this, bundle, version, onDone](const auto& file) {
        if (file) Store(bundle, version, file->bytes);
        onDone(file.has_value());
    });
}

// Downloads a bundle. Calls `onDone` with null if the download has failed, or if the file is damaged or
// another version. If this cache is destroyed before the download ends, `onDone` isn't called.
void BundleCache::FetchVerified(const std::string& bundle, const BundleHash& version, int priority,
                                FetchCallback onDone) {
    if (!IsValidHash(version)) {
        Log("bundle " + bundle + ": invalid version: " + version);
        return onDone({});
    }
    const auto verify = [weakSelf = Ref<BundleCache>(this), bundle, version,
                         onDone](const std::optional<FetchedFile>& file) {
        const bool isCacheDestroyed = !weakSelf;
        if (isCacheDestroyed) return;
        const bool isRightVersion = file && Bundle::ReadHash(file->bytes) == version;
        // The search for damage is slow, so it is skipped if the download has already done it.
        const bool isValid = isRightVersion && (file->isVerified || Bundle::IsIntact(file->bytes));
        if (file && !isValid) Log("bundle " + bundle + ": the downloaded file isn't version " + version);
        onDone(isValid ? file : std::nullopt);
    };
    download_(bundle, version, priority, verify);
}

// Writes the file and deletes all other versions of the bundle. Returns false if the file can't be written.
bool BundleCache::Store(const std::string& bundle, const BundleHash& version, std::string_view bytes) {
    const auto folder = FolderOf(bundle);
    if (!WriteFile(folder / version, bytes, false)) return false;
    intactBundles_.insert(version);
    std::error_code ignored;
    for (const auto& file : std::filesystem::directory_iterator(folder, ignored))
        if (file.path().filename() != version) std::filesystem::remove(file.path(), ignored);
    return true;
}

}  // namespace engine
