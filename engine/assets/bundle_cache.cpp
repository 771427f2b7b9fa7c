#include "engine/assets/bundle_cache.h"

#include <algorithm>
#include <chrono>

#include "engine/core/cipher.h"
#include "engine/core/files.h"
#include "engine/core/log.h"

namespace engine {

namespace {

// It becomes the name of a file.
bool IsHash(const BundleHash& text) {
    return text.size() == 32 && text.find_first_not_of("0123456789abcdef") == text.npos;
}

std::unordered_set<BundleHash> WholeIn(const std::filesystem::path& folder) {
    std::unordered_set<BundleHash> whole;
    std::error_code error;  // files may go meanwhile
    for (std::filesystem::recursive_directory_iterator file(folder, error), end; !error && file != end;
         file.increment(error)) {
        std::error_code none;
        if (!file->is_regular_file(none)) continue;
        const auto bytes = ReadFile(file->path());
        const std::string version = file->path().filename();
        if (bytes && Bundle::HashIn(*bytes) == version && Bundle::IsIntact(*bytes)) whole.insert(version);
    }
    return whole;
}

}  // namespace

BundleCache::BundleCache(std::filesystem::path folder, Fetch fetch)
    : folder_(std::move(folder)),
      fetch_(std::move(fetch)),
      lookedAt_(std::async(std::launch::async, &WholeIn, folder_)) {}

// Names of bundles come from downloaded tables, so none becomes part of a path.
std::filesystem::path BundleCache::FolderOf(const std::string& bundle) const {
    return folder_ / HashOf(bundle);
}

bool BundleCache::Has(const std::string& bundle, const BundleHash& version) const {
    std::error_code none;
    return IsHash(version) && std::filesystem::exists(FolderOf(bundle) / version, none);
}

std::shared_ptr<Bundle> BundleCache::OpenKept(const std::string& bundle, const BundleHash& version) {
    if (!Has(bundle, version)) return nullptr;
    if (lookedAt_.valid() && lookedAt_.wait_for(std::chrono::seconds(0)) == std::future_status::ready)
        whole_.merge(lookedAt_.get());
    auto open = Bundle::OpenFile(bundle, FolderOf(bundle) / version, whole_.contains(version));
    if (open && Bundle::HashIn(open->Bytes()) == version) return open;
    Log("bundle " + bundle + ": the copy kept here is damaged, so it is fetched again");
    return nullptr;
}

void BundleCache::Open(const std::string& bundle, const BundleHash& version, int priority,
                       Handler<std::shared_ptr<Bundle>> answer) {
    if (auto open = OpenKept(bundle, version)) return answer(std::move(open));
    FetchWhole(bundle, version, priority, [this, bundle, version, answer](const auto& file) {
        if (!file) return answer(nullptr);
        const bool isKept = Store(bundle, version, file->bytes);
        answer(isKept ? OpenKept(bundle, version) : Bundle::Open(bundle, std::string(file->bytes)));
    });
}

void BundleCache::Prefetch(const std::string& bundle, const BundleHash& version, int priority,
                           Handler<bool> answer) {
    if (Has(bundle, version)) return answer(true);
    FetchWhole(bundle, version, priority, [this, bundle, version, answer](const auto& file) {
        if (file) Store(bundle, version, file->bytes);
        answer(file.has_value());
    });
}

void BundleCache::FetchWhole(const std::string& bundle, const BundleHash& version, int priority,
                             Answer answer) {
    if (!IsHash(version)) {
        Log("bundle " + bundle + ": no such version: " + version);
        return answer({});
    }
    const auto take = [self = Ref<BundleCache>(this), bundle, version,
                       answer](const std::optional<Fetched>& file) {
        if (!self) return;
        const bool isRight = file && Bundle::HashIn(file->bytes) == version &&
                             (file->isWhole || Bundle::IsIntact(file->bytes));
        if (file && !isRight) Log("bundle " + bundle + ": what came is not version " + version);
        answer(isRight ? file : std::nullopt);
    };
    fetch_(bundle, version, priority, take);
}

bool BundleCache::Store(const std::string& bundle, const BundleHash& version, std::string_view bytes) {
    const auto folder = FolderOf(bundle);
    if (!WriteFile(folder / version, bytes, false)) return false;
    whole_.insert(version);
    std::error_code ignored;
    for (const auto& file : std::filesystem::directory_iterator(folder, ignored))
        if (file.path().filename() != version) std::filesystem::remove(file.path(), ignored);
    return true;
}

}  // namespace engine
